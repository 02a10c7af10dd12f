import { createHmac, randomBytes } from 'node:crypto'
import { createWriteStream, existsSync, mkdirSync, statSync } from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { FastifyInstance } from 'fastify'
import type { Store } from './database'
import { kind } from './records'
import { Refusal } from './refusal'
import type { Settings } from './settings'

export interface Attachment {
  /** Part of the address: long enough that nobody guesses it. */
  key: string
  fileName: string
  contentType: string
  size: number
  bizCode: string
  bizId: string
  organizationId: number | null
  userId: number
  /** Opens only by a signed address that expires. */
  secret?: boolean
}

export const largest = 1_048_576_000

/** What browsers may show in place; everything else is handed over as a download. */
const shownTypes: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
  heic: 'image/heic',
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  wav: 'audio/wav',
  ogg: 'audio/ogg',
  mp4: 'video/mp4',
  mov: 'video/quicktime',
  webm: 'video/webm',
  pdf: 'application/pdf',
  txt: 'text/plain; charset=utf-8',
}

const ending = (name: string) => /\.(\w{1,8})$/.exec(name)?.[1].toLowerCase() ?? ''

export const openFiles = (store: Store, settings: Settings) => {
  const attachments = kind<Attachment>(store, 'attachment', ['key', 'userId'])
  const folder = settings.data === ':memory:' ? join('.cache', `files-${process.pid}`) : join(settings.data, 'files')
  const place = (key: string) => join(folder, key.slice(0, 2), key)
  const sign = (key: string, until: number) =>
    createHmac('sha256', settings.secret).update(`${key}.${until}`).digest('base64url').slice(0, 27)

  const files = {
    attachments,

    /** Writes what arrives to disk as it comes; half a file leaves nothing behind. */
    async receive(stream: Readable & { truncated?: boolean }, about: Omit<Attachment, 'key' | 'size' | 'contentType'>) {
      const key = randomBytes(18).toString('base64url')
      const partial = join(folder, 'arriving', key)
      mkdirSync(join(folder, 'arriving'), { recursive: true })
      try {
        await pipeline(stream, createWriteStream(partial))
        if (stream.truncated) throw new Refusal('文件最大支持1GB')
        mkdirSync(join(folder, key.slice(0, 2)), { recursive: true })
        await rename(partial, place(key))
      } catch (error) {
        await rm(partial, { force: true })
        throw error
      }
      const fileName = basename(about.fileName).slice(-200) || 'file'
      return attachments.add({
        ...about,
        fileName,
        key,
        size: statSync(place(key)).size,
        contentType: shownTypes[ending(fileName)] ?? 'application/octet-stream',
      })
    },

    /** Where the app finds it; a secret one for half an hour. */
    address(attachment: Pick<Attachment, 'key' | 'fileName' | 'secret'>) {
      const path = `/files/${attachment.key}/${encodeURIComponent(attachment.fileName)}`
      if (!attachment.secret) return path
      const until = Date.now() + 30 * 60_000
      return `${path}?until=${until}&sign=${sign(attachment.key, until)}`
    },

    path: (attachment: Pick<Attachment, 'key'>) => place(attachment.key),

    async remove(id: unknown) {
      const found = attachments.get(id)
      if (!found) return
      attachments.remove(id)
      await rm(place(found.key), { force: true })
    },

    serve(app: FastifyInstance) {
      app.get<{ Params: { key: string; name: string }; Querystring: { until?: string; sign?: string } }>(
        '/files/:key/:name',
        async (request, reply) => {
          const { key } = request.params
          const { until, sign: given } = request.query
          const found = attachments.first({ key })
          const allowed = found && (!found.secret || (Number(until) > Date.now() && given === sign(key, Number(until))))
          if (!allowed || !existsSync(place(key))) return reply.code(404).send('')
          const inline = found.contentType !== 'application/octet-stream'
          reply.headers({
            'x-content-type-options': 'nosniff',
            'content-security-policy': "default-src 'none'; media-src 'self'; img-src 'self'; style-src 'unsafe-inline'; sandbox",
            'content-disposition': `${inline ? 'inline' : 'attachment'}; filename*=UTF-8''${encodeURIComponent(found.fileName)}`,
            'cache-control': found.secret ? 'private, no-store' : 'private, max-age=31536000, immutable',
          })
          return reply.type(found.contentType).sendFile(`${key.slice(0, 2)}/${key}`, resolve(folder), { contentType: false, cacheControl: false })
        },
      )
    },
  }
  return files
}

export type Files = ReturnType<typeof openFiles>
