import { createHmac, randomBytes } from 'node:crypto'
import { createWriteStream, existsSync, mkdirSync, mkdtempSync, readdirSync, statfsSync } from 'node:fs'
import { readdir, rename, rm, stat, statfs } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join, resolve } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { setImmediate, setTimeout as sleep } from 'node:timers/promises'
import type { FastifyInstance } from 'fastify'
import type { Taken } from '~/model/records/files'
import type { GivenId, OrganizationId, RecordId, UserId } from '~/model/records/ids'
import { mostDots } from '~/model/rules/fileKinds'
import { uploadTooLarge } from '~/model/rules/uploadLimits'
import type { Store } from './database'
import { shares } from '../requests/accountLimits'
import { companyOf, holding, isFileIn, isFileShown, unshownBy } from './whatShowsFiles'
import { kind, type Stored } from './records'
import { codes, refuse } from '../refusal'
import { StartError } from '../startErrors'
import type { Settings } from '../settings'
import { type Copy, copyNames, copyOf, copyPaths, dotsOf } from './thumbnails'
import type { Staff } from '../people/staff'

export interface Attachment {
  /** Part of the address: long enough that nobody guesses it. */
  key: string
  fileName: string
  contentType: string
  size: number
  bizCode: string
  bizId: string
  organizationId: OrganizationId | null
  userId: UserId
  /** Opens only by a signed address that expires. */
  secret?: boolean
  /** By which a phone asks for it again when the answer to its upload was lost. */
  upload?: string
}

export type About = Omit<Attachment, 'key' | 'size' | 'contentType'>

/** Room that the smallest file takes, since thousands of empty ones are a burden, too; at work people sign thousands of papers. */
const [smallest, smallestAtWork] = [250_000, 25_000]
/** What one account may send at once, and after that in a millisecond: it waits, but nothing is refused. */
const atOnce = 256_000_000
const perMs = 20_000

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
  m4v: 'video/mp4',
  mov: 'video/quicktime',
  webm: 'video/webm',
  pdf: 'application/pdf',
  txt: 'text/plain; charset=utf-8',
}

/** What browsers don't show, but pages tell apart. */
const otherTypes: Record<string, string> = {
  zip: 'application/zip',
  doc: 'application/msword',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xls: 'application/vnd.ms-excel',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  ppt: 'application/vnd.ms-powerpoint',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
}

const ending = (name: string) => /\.(\w{1,8})$/.exec(name)?.[1].toLowerCase() ?? ''

/** By the ending of its name; "" for what nobody knows. */
export const typeOf = (name: string) => shownTypes[ending(name)] ?? otherTypes[ending(name)] ?? ''

/** Names are cut by others, too, maybe within a character. */
const encoded = (name: string) => encodeURIComponent(name.replace(/\p{Surrogate}/gu, '\ufffd'))

interface Parts {
  store: Store
  settings: Settings
  staff: Staff
}

/** Files of a kind that open by a right of their own. */
interface Business {
  opens(file: Stored<Attachment>, userId: UserId): boolean
  /** Whether one that no record shows is still needed. Such files end with what needs them, and a right to them never does. */
  keeps?(key: string): boolean
}

const isBare = (folder: string) => !existsSync(folder) || !readdirSync(folder).length

export const openFiles = ({ store, settings, staff }: Parts) => {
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
  const sign = (key: string, until: number) =>
    createHmac('sha256', settings.secret).update(`${key}.${until}`).digest('base64url').slice(0, 27)
  const drop = (path: string) =>
    void rm(path, { force: true }).catch(error => console.error('could not delete an unused file:', error))

  const flows = new Map<number, { left: number; at: number }>()
  const pace = async (userId: UserId, bytes: number) => {
    const now = performance.now()
    const flow = flows.get(userId) ?? { left: atOnce, at: now }
    flow.left = Math.min(atOnce, flow.left + (now - flow.at) * perMs) - bytes
    flow.at = now
    flows.set(userId, flow)
    if (flow.left < 0) await sleep(-flow.left / perMs)
  }

  /** Bytes that are on their way. */
  const underWay = new Map<number, number>()
  const looked = new Map<number, { room: number; at: number }>()
  /** How much more an account may keep here: without a company of all that it has sent, with one of what nothing shows yet. */
  const roomOf = (userId: UserId) => {
    const known = looked.get(userId)
    // Whoever has sent or deleted some, as they were told, goes on at once.
    if (known && performance.now() < known.at + 3000) return known.room
    if (staff.worksHere(userId)) {
      const room = shares.employee.stored - unshownBy(store, attachments.table, { userId, smallest: smallestAtWork })
      looked.set(userId, { room, at: performance.now() })
      return room
    }
    // What a leaver has uploaded at work doesn't count: ids of all records come one after the other.
    const id = { from: staff.left.first({ userId }, '-id')?.id }
    return (
      shares.stranger.stored -
      attachments.find({ userId, id }).reduce((sum, { size }) => sum + Math.max(size, smallest), 0)
    )
  }

  const businesses = new Map<string, Business>()
  const mayEnd = ({ bizCode }: Attachment) => businesses.has(bizCode) && !businesses.get(bizCode)!.keeps

  const files = {
    attachments,
    /** Whom the cookies that a browser sends along name. */
    visitor: (_cookies: string): number | undefined => undefined,
    business: (code: string, business: Business) => void businesses.set(code, business),
    /** Portraits are for everybody. */
    isPortrait: ({ key }: Pick<Attachment, 'key'>) =>
      isFileIn(store, key, { table: staff.accounts.table, field: 'avatar' }),
    /** Whether somebody reads a record that isn't for every colleague of a sister company; undefined for all others. */
    readers: [] as ((userId: UserId, id: RecordId) => boolean | undefined)[],
    reads: (userId: UserId, id: RecordId) =>
      files.readers.map(reads => reads(userId, id)).find(answer => answer !== undefined),
    /** Besides whom a signed address lets in: files of forms are for colleagues, as long as they may read what holds them. */
    mayOpen(file: Stored<Attachment>, cookies: string): boolean {
      if (!file.secret && files.isPortrait(file)) return true
      const userId = files.visitor(cookies)
      if (!userId || !staff.isActive(userId)) return false
      if (file.secret) return !!businesses.get(file.bizCode)?.opens(file, userId)
      if (file.userId === userId) return true
      if (!staff.worksHere(userId)) return false
      const left = staff.leftBy(userId)
      const hasLeft = (id?: RecordId) =>
        !!left.length && left.includes((id && companyOf(store, id)) || (file.organizationId ?? 0))
      const records = holding(store, file.key)
      return records.length ? records.some(id => files.reads(userId, id) ?? !hasLeft(id)) : !hasLeft()
    },
    /** Forms take back what they have brought. */
    mayDelete: (file: Attachment) => !file.secret || mayEnd(file),
    arriving: (key: string) => join(arriving, key),
    /** Whose turn it is when pictures get small: strangers share one, for anybody has several accounts. */
    uploader: ({ userId }: Pick<Attachment, 'userId'>) => (staff.worksHere(userId) ? `${userId}` : 'strangers'),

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

    /** The bytes at the pace that one account may have. */
    async *paced(userId: UserId, stream: AsyncIterable<Buffer>) {
      const room = roomOf(userId)
      let [mine, come] = [0, 0]
      const weigh = (bytes: number) => {
        mine += bytes
        const all = (underWay.get(userId) ?? 0) + bytes
        underWay.set(userId, all)
        if (all > room)
          refuse(
            staff.worksHere(userId) ? '未提交的附件过多，请先提交或删除' : '存储空间不足，加入组织机构后可上传更多文件',
          )
      }
      try {
        weigh(smallest)
        for await (const chunk of stream) {
          come += chunk.length
          if (come > mine) weigh(come - mine)
          await pace(userId, chunk.length)
          yield chunk
        }
      } finally {
        const others = (underWay.get(userId) ?? 0) - mine
        if (others) underWay.set(userId, others)
        else underWay.delete(userId)
      }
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
        return attachments.add({
          ...about,
          ...(businesses.has(about.bizCode) ? { secret: true } : {}),
          fileName,
          key,
          size,
          contentType: shownTypes[ending(fileName)] ?? 'application/octet-stream',
        })
      } catch (error) {
        drop(place(key))
        throw error
      }
    },

    /** Where the app finds it; a secret one for half an hour. */
    address(attachment: Pick<Attachment, 'key' | 'fileName' | 'secret'>) {
      const path = `/files/${attachment.key}/${encoded(attachment.fileName)}`
      if (!attachment.secret) return path
      const until = Date.now() + 30 * 60_000
      return `${path}?until=${until}&sign=${sign(attachment.key, until)}`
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

    /** Halves that nobody went on with for a day, and after a month what no record shows: forms that were never sent. */
    async tidy(isClosing = () => false) {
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
      app.get<{
        Params: { key: string; name: string }
        Querystring: { until?: string; sign?: string } & Partial<Record<Copy, string>>
      }>('/files/:key/:name', async (request, reply) => {
        const { key } = request.params
        const { until, sign: given } = request.query
        const found = attachments.first({ key })
        const isSigned = Number(until) > Date.now() && given === sign(key, Number(until))
        const allowed = found && (isSigned || files.mayOpen(found, request.headers.cookie ?? ''))
        if (!allowed || !existsSync(place(key))) return reply.code(404).send('')
        const inline = found.contentType !== 'application/octet-stream'
        reply.headers({
          'x-content-type-options': 'nosniff',
          'content-security-policy':
            "default-src 'none'; media-src 'self'; img-src 'self'; style-src 'unsafe-inline'; sandbox",
          'content-disposition': `${inline ? 'inline' : 'attachment'}; filename*=UTF-8''${encoded(found.fileName)}`,
          // A right may end: browsers ask again each time.
          'cache-control':
            found.secret && isSigned
              ? 'private, no-store'
              : mayEnd(found)
                ? 'private, no-cache'
                : 'private, max-age=31536000, immutable',
        })
        const copy = copyNames.find(name => request.query[name])
        if (copy) {
          const given = await copyOf(place(key), copy, files.uploader(found))
          if (!given) return reply.code(404).header('cache-control', 'no-cache').send('')
          if (given !== place(key))
            return reply.type('image/webp').sendFile(`${key.slice(0, 2)}/${key}.${copy}`, resolve(folder), {
              contentType: false,
              cacheControl: false,
            })
        }
        return reply
          .type(found.contentType)
          .sendFile(`${key.slice(0, 2)}/${key}`, resolve(folder), { contentType: false, cacheControl: false })
      })
    },
  }
  return files
}

export type Files = ReturnType<typeof openFiles>
