/*
 * Builds the address of an attachment and answers requests for it. Both ends share `sign`, so a
 * secret address proves itself by key and end time, without a cookie; otherwise `rights` decides
 * by the cookie. A request passes the check first, then gets its headers, and last either a copy
 * of the picture or the file itself.
 */
import { createHmac } from 'node:crypto'
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import type { FastifyInstance } from 'fastify'
import type { UserId } from '~/model/records/ids'
import type { Settings } from '../settings'
import type { Attachment } from './attachment'
import { download } from './fileTypes'
import type { Kind } from './records'
import { type Copy, copyNames, copyOf } from './thumbnails'
import type { FileRights } from './whoOpensFiles'

interface Parts {
  settings: Settings
  attachments: Kind<Attachment>
  rights: FileRights
  /**
   * `serve` looks here for the first two characters of a key, then the key; `place` has to lead to
   * the same file.
   */
  folder: string
  /** Of a file within the folder. */
  place(key: string): string
  uploader(file: { userId: UserId }): string
}

/** Names are cut by others, too, maybe within a character. */
const encoded = (name: string) => encodeURIComponent(name.replace(/\p{Surrogate}/gu, '\ufffd'))

/** Where the app finds a file, and how it gets there. */
export const openSentFiles = ({ settings, attachments, rights, folder, place, uploader }: Parts) => {
  // The end time is signed along with the key, so neither can be changed alone. The name is not
  // part of it.
  const sign = (key: string, until: number) =>
    createHmac('sha256', settings.secret).update(`${key}.${until}`).digest('base64url').slice(0, 27)
  return {
    /** A secret one has its address for half an hour. */
    address(attachment: Pick<Attachment, 'key' | 'fileName' | 'secret'>): string {
      const path = `/files/${attachment.key}/${encoded(attachment.fileName)}`
      if (!attachment.secret) return path
      const until = Date.now() + 30 * 60_000
      return `${path}?until=${until}&sign=${sign(attachment.key, until)}`
    },

    serve(app: FastifyInstance) {
      app.get<{
        Params: { key: string; name: string }
        Querystring: { until?: string; sign?: string } & Partial<Record<Copy, string>>
      }>('/files/:key/:name', async (request, reply) => {
        const { key } = request.params
        const { until, sign: given } = request.query
        const found = attachments.first({ key })
        // Without `until` this compares NaN, which is false, and the cookie has to do.
        const isSigned = Number(until) > Date.now() && given === sign(key, Number(until))
        const allowed = found && (isSigned || rights.mayOpen(found, request.headers.cookie ?? ''))
        // No record, no right and no file on the disk get the same answer, so it doesn't tell
        // which it was.
        if (!allowed || !existsSync(place(key))) return reply.code(404).send('')
        const inline = found.contentType !== download
        reply.headers({
          'x-content-type-options': 'nosniff',
          'content-security-policy':
            "default-src 'none'; media-src 'self'; img-src 'self'; style-src 'unsafe-inline'; sandbox",
          'content-disposition': `${inline ? 'inline' : 'attachment'}; filename*=UTF-8''${encoded(found.fileName)}`,
          // A right may end: browsers ask again each time.
          'cache-control':
            found.secret && isSigned
              ? 'private, no-store'
              : rights.mayEnd(found)
                ? 'private, no-cache'
                : 'private, max-age=31536000, immutable',
        })
        // With several names the first in the order of `copies` wins; an empty value, as in
        // `?small=`, counts as not asked.
        const copy = copyNames.find(name => request.query[name])
        if (copy) {
          const given = await copyOf(place(key), copy, uploader(found))
          // This replaces the cache header set above: a copy that failed now may be made later, so
          // browsers must not keep the refusal for a year.
          if (!given) return reply.code(404).header('cache-control', 'no-cache').send('')
          // When the path itself comes back, the picture is light enough to stand for its copy and
          // is sent below under its own type.
          if (given !== place(key))
            return reply.type('image/webp').sendFile(`${key.slice(0, 2)}/${key}.${copy}`, resolve(folder), {
              contentType: false,
              cacheControl: false,
            })
        }
        // Both options are off so that `sendFile` leaves the type and the cache header as they
        // were set here.
        return reply
          .type(found.contentType)
          .sendFile(`${key.slice(0, 2)}/${key}`, resolve(folder), { contentType: false, cacheControl: false })
      })
    },
  }
}
