import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { stat, truncate } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import { z } from 'zod'
import type { UserId } from '~/model/records/ids'
import { id, maybeId, text } from '~/model/records/wire'
import { largestUpload, uploadTooLarge } from '~/model/rules/uploadLimits'
import type { FeatureContext } from '../../core/featureContext'
import type { Attachment } from '../../core/data/attachment'
import type { About } from '../../core/data/uploadedFiles'
import { explain } from '../../core/requests/replies'
import { whoAsks } from '../../core/requests/whoAsks'
import type { Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'

const begun = z.object({
  /** Tells the file from others of the same phone: name, size, time of its last change. */
  mark: text(1000, '请选择文件'),
  fileName: text(1000),
  size: id.refine(size => size > 0, '请选择文件').refine(size => size < largestUpload, uploadTooLarge),
  bizCode: text(40),
  organizationId: maybeId,
})

interface Half {
  about: About
  size: number
  /** Ends the request that brings the rest. */
  cut?: () => void
  /** Settles when nobody works with the half any more. */
  quiet?: Promise<void>
}

/** So long the phone may ask again for an answer that was lost. */
const remembered = 10 * 60_000

/** Large files go on where they broke off: the office says how much it has, then all of the rest comes in one request. */
export const serveRests = ({ uploads, office }: FeatureContext, shown: (saved: Stored<Attachment>) => object) => {
  const { files } = office
  const halves = new Map<string, Half>()

  /** A phone that changed its network leaves a silent request behind: that one ends before the next looks or writes. */
  const alone = <T>(half: Half, work: () => Promise<T>): Promise<T> => {
    half.cut?.()
    const mine = (half.quiet ?? Promise.resolve()).then(work)
    const quiet = mine.then(
      () => {},
      () => {},
    )
    half.quiet = quiet
    void quiet.then(() => {
      // A phone may never come back: nothing of its request stays.
      if (half.quiet === quiet) half.quiet = half.cut = undefined
    })
    return mine
  }

  const sizeOf = (key: string) =>
    stat(files.arriving(key)).then(
      ({ size }) => size,
      () => 0,
    )

  const finished = async (key: string, userId: UserId) => {
    const saved = files.attachments.first({ userId, upload: key }, '-id')
    const time =
      saved &&
      (await stat(files.path(saved)).then(
        ({ mtimeMs }) => mtimeMs,
        () => 0,
      ))
    return time && time > Date.now() - remembered ? saved : undefined
  }

  /** What the phone is told: from where to go on, or that all is there. */
  const standing = async (key: string, { about, size }: Half) => {
    const from = await sizeOf(key)
    if (from < size) return { code: 0, msg: '', data: { key, from } }
    const saved = await files.keep(files.arriving(key), about).finally(() => halves.delete(key))
    return { code: 0, msg: '上传成功', data: shown(saved) }
  }

  uploads.post('/api/v1/attachment/rest', async request => {
    const asked = whoAsks(office, request, { anybody: true })
    const userId = asked.user.id
    // They have room for small files only: those come in one piece.
    if (!office.staff.worksHere(userId)) refuse('', codes.notFound)
    const read = begun.safeParse(request.body)
    if (!read.success) return refuse(explain(read.error))
    const { mark, fileName, size, bizCode, organizationId } = read.data
    const about = {
      fileName,
      bizCode,
      bizId: '',
      organizationId: organizationId ? asked.belongs(organizationId) : null,
      userId,
    }
    const key = createHash('sha256')
      .update(JSON.stringify([userId, mark, size, bizCode, organizationId]))
      .digest('base64url')
    const known = halves.get(key)
    const half = known ?? { about: { ...about, upload: key }, size }
    halves.set(key, half)
    if (halves.size > 1000) for (const [old, { quiet }] of halves) if (!quiet && old !== key) halves.delete(old)
    return alone(half, async () => {
      const saved = await finished(key, userId)
      if (saved) return { code: 0, msg: '上传成功', data: shown(saved) }
      // After a power cut the disk may know its length, but not all of its last bytes.
      if (!known) await truncate(files.arriving(key), Math.max(0, (await sizeOf(key)) - 65_536)).catch(() => {})
      const from = await sizeOf(key)
      await files.checkRoom(size - from, !from)
      return standing(key, half)
    })
  })

  uploads.patch<{ Params: { key: string }; Querystring: { from?: string } }>(
    '/api/v1/attachment/rest/:key',
    async request => {
      const { raw, params, query } = request
      const half = halves.get(params.key)
      const userId = whoAsks(office, request).user.id
      if (half?.about.userId !== userId) return refuse('请重新上传', codes.notFound)
      const answer = alone(half, async () => {
        const from = await sizeOf(params.key)
        if (from === Number(query.from)) {
          if (!(Number(raw.headers['content-length']) <= half.size - from)) refuse('文件已改变，请重新选择')
          // Never at the end of what lies there: that would double bytes if anything had come in between.
          const file = createWriteStream(files.arriving(params.key), {
            flags: from ? 'r+' : 'w',
            start: from,
            flush: true,
          })
          const closed = new Promise<void>(resolve => file.once('close', () => resolve()))
          try {
            // Not ended with the file: on a full disk the phone still reads why.
            await pipeline(files.paced(userId, raw.iterator({ destroyOnReturn: false })), file)
          } finally {
            await closed
          }
        }
        return standing(params.key, half)
      })
      half.cut = () => raw.destroy(Object.assign(new Error('another request goes on'), { code: 'ECONNRESET' }))
      return answer
    },
  )
}
