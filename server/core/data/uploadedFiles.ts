import { randomBytes } from 'node:crypto'
import { createWriteStream, existsSync, mkdirSync, mkdtempSync, readdirSync, statfsSync } from 'node:fs'
import { readdir, rename, rm, stat, statfs } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join, resolve } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { setImmediate } from 'node:timers/promises'
import type { FastifyInstance } from 'fastify'
import type { Taken } from '~/model/records/files'
import type { GivenId, UserId } from '~/model/records/ids'
import { mostDots } from '~/model/rules/fileKinds'
import { uploadTooLarge } from '~/model/rules/uploadLimits'
import type { Store } from './database'
import type { Attachment } from './attachment'
import { sentAs } from './fileTypes'
import type { AccountLimits } from '../requests/accountLimits'
import { roomForUploads } from './roomForUploads'
import { openSentFiles } from './sentFiles'
import { isFileShown } from './whatShowsFiles'
import { fileRights } from './whoOpensFiles'
import { kind, type Stored } from './records'
import { codes, refuse } from '../refusal'
import { StartError } from '../startErrors'
import type { Settings } from '../settings'
import { copyPaths, dotsOf } from './thumbnails'
import type { Staff } from '../people/staff'

export type About = Omit<Attachment, 'key' | 'size' | 'contentType'>

interface Parts {
  store: Store
  settings: Settings
  staff: Staff
  accountLimits: AccountLimits
}

const isBare = (folder: string) => !existsSync(folder) || !readdirSync(folder).length

export const openFiles = ({ store, settings, staff, accountLimits }: Parts) => {
  const attachments = kind<Attachment>(store, 'attachment', ['key', 'userId size key'])
  const isKept = settings.data !== ':memory:'
  const folder = isKept ? join(settings.data, 'files') : mkdtempSync(join(tmpdir(), 'files-'))
  const arriving = join(folder, 'arriving')
  // Each start leaves that folder there: without it the disk of the uploads may be missing.
  if (isKept && isBare(folder) && attachments.first({}))
    throw new StartError(
      `The uploads are missing in ${resolve(folder)}: mount their disk or put the backup back (see "Backup" in docs/running.md). To go on without them, make the folder ${resolve(arriving)}.`,
    )
  mkdirSync(arriving, { recursive: true })
  const place = (key: string) => join(folder, key.slice(0, 2), key)
  const drop = (path: string) =>
    void rm(path, { force: true }).catch(error => console.error('could not delete an unused file:', error))

  const rights = fileRights({ store, staff })
  const { businesses } = rights
  /** Whose turn it is when pictures get small: strangers share one, for anybody has several accounts. */
  const uploader = ({ userId }: Pick<Attachment, 'userId'>) => (staff.worksHere(userId) ? `${userId}` : 'strangers')
  const sent = openSentFiles({ settings, attachments, rights, folder, place, uploader })
  const files = Object.assign(rights, {
    ...roomForUploads({ store, staff, accountLimits, attachments }),
    attachments,
    uploader,
    address: sent.address,

    arriving: (key: string) => join(arriving, key),
    freeShare() {
      const { bavail, blocks } = statfsSync(folder)
      return bavail / blocks
    },

    /** Bytes that are free, and how many of them are for messages and records alone. */
    async room() {
      const { bavail, blocks, bsize } = await statfs(folder)
      return { free: bavail * bsize, kept: Math.min(blocks * bsize * 0.05, 2e9) }
    },

    /** A file that has begun may still end. */
    async checkRoom(bytes = 0, isNew = true) {
      const { free, kept } = await files.room()
      if (free < bytes || (isNew && free < kept)) refuse('服务器存储空间不足，请联系管理员', codes.noRoom)
    },

    /** Writes what arrives to disk as it comes; half a file leaves nothing behind. */
    async receive(stream: Readable & { truncated?: boolean }, about: About, size?: number) {
      await files.checkRoom(size, size === undefined)
      const partial = join(arriving, randomBytes(18).toString('base64url'))
      try {
        await pipeline(stream, chunks => files.paced(about.userId, chunks), createWriteStream(partial, { flush: true }))
        if (stream.truncated) refuse(uploadTooLarge)
        return await files.keep(partial, about)
      } catch (error) {
        drop(partial)
        throw error
      }
    },

    /** What the office brings itself, such as papers of its demo, may lie on the last of the disk. */
    bring: (bytes: Buffer, about: About) => files.receive(Readable.from([bytes]), about, bytes.length),

    /** What has arrived whole gets its place and its record. */
    async keep(partial: string, about: About): Promise<Stored<Attachment>> {
      if (((await dotsOf(partial)) ?? 0) > mostDots) {
        drop(partial)
        refuse('图片尺寸过大，请压缩后上传')
      }
      const key = randomBytes(18).toString('base64url')
      const { size } = await stat(partial)
      mkdirSync(join(folder, key.slice(0, 2)), { recursive: true })
      await rename(partial, place(key))
      const fileName = [...basename(about.fileName)].slice(-200).join('') || 'file'
      try {
        files.checkRoomOf(about.userId, size)
        return attachments.add({
          ...about,
          ...(businesses.has(about.bizCode) ? { secret: true } : {}),
          fileName,
          key,
          size,
          contentType: sentAs(fileName),
        })
      } catch (error) {
        drop(place(key))
        throw error
      }
    },

    path: (attachment: Pick<Attachment, 'key'>) => place(attachment.key),

    /** What a record keeps of files that its form names: one's own uploads, or those that the record has already. */
    taken: (
      wanted: { id: number; name?: string }[],
      userId: UserId,
      known: { id: number; fileName: string }[] = [],
    ): Taken[] =>
      wanted.map(({ id, name }) => {
        const found = attachments.get(id)
        const before = known.find(other => other.id === id)
        if (!found || (found.userId !== userId && !before) || found.secret) return refuse('附件不存在，请重新上传')
        const fileName = name || before?.fileName || found.fileName
        return {
          id: found.id,
          url: files.address(found),
          name: fileName,
          fileName,
          contentType: found.contentType,
          size: found.size,
        }
      }),

    /** The bytes go once the record is gone for good. */
    remove(id: GivenId) {
      const found = attachments.get(id)
      if (!found) return
      attachments.remove(id)
      store.after(() => [place(found.key), ...copyPaths(place(found.key))].forEach(drop))
    },

    /** What held them is gone: nobody opens them by their address any more, unless something else shows them. */
    removeUnshown(held: { id: number }[]) {
      for (const { id } of held) {
        const found = attachments.get(id)
        if (found && !isFileShown(store, found.key)) files.remove(id)
      }
    },

    /** Halves that nobody went on with for a day, and after a month what no record shows: forms that were never sent. */
    async tidy(isClosing: () => boolean = () => false) {
      const isOlder = (path: string, days: number) =>
        stat(path).then(
          ({ mtimeMs }) => mtimeMs < Date.now() - days * 86_400_000,
          () => false,
        )
      for (const key of await readdir(arriving)) if (await isOlder(join(arriving, key), 1)) drop(join(arriving, key))
      const guarded = JSON.stringify([...businesses.keys()])
      const isShown = (key: string) =>
        isFileShown(store, key) || [...businesses.values()].some(({ keeps }) => keeps?.(key))
      // Other secret ones are named by their ids.
      const some = store.query<{ id: number; key: string }>(
        `SELECT id, data ->> 'key' key FROM ${attachments.table} WHERE id > ?
         AND (data ->> 'secret' IS NULL OR data ->> 'bizCode' IN (SELECT value FROM json_each(?))) ORDER BY id LIMIT 500`,
      )
      for (let next = some.all(0, guarded); next.length && !isClosing(); next = some.all(next.at(-1)!.id, guarded)) {
        for (const { id, key } of next)
          if (!isShown(key) && (await isOlder(place(key), 30)) && !isShown(key)) files.remove(id)
        await setImmediate()
      }
    },

    serve(app: FastifyInstance) {
      if (!isKept) app.addHook('onClose', () => rm(folder, { recursive: true, force: true }))
      sent.serve(app)
    },
  })
  return files
}

export type Files = ReturnType<typeof openFiles>
