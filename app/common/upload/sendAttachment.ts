import type { Envelope, Id } from '~/model/api/service'
import { concurrencyLimit } from '~/model/rules/concurrencyLimit'
import { part, upload } from '~/app/common/request'
import { fileOf } from '~/app/frame/files'
import { TransferError } from '~/app/frame/http'
import { untilItWorks } from '~/app/frame/untilItWorks'

export interface Sent {
  id: Id
  url: string
  fileName: string
  size?: number
}
type Half = { key: string; from: number }

export interface How {
  onProgress: (percent: number) => void
  /** The network is gone. */
  onWait: () => void
  signal: AbortSignal
}

/** Smaller files are sent in one piece, and again from the start. */
const large = 8 * 1024 * 1024
const silence = 20_000
/** Where a false alarm costs the whole way, the line gets more time. */
const longSilence = 60_000
/** A short question tells sooner that its line is dead. */
const shortSilence = 8000
const longest = 30_000
/** What a proxy answers while the office is away. */
const away = [502, 503, 504]

/** The same file may be chosen twice: each is one of its own. */
const marks = new Set<string>()
const markOf = ({ name, size, lastModified }: File) => {
  const own = `${size} ${lastModified} ${name}`
  let mark = own
  for (let more = 2; marks.has(mark); more++) mark = `${own} ${more}`
  marks.add(mark)
  return mark
}

/** Phones open few lines to one address: some stay free for everything else. */
const inTurn = concurrencyLimit(3)

const attachment = 'api/v1/attachment/'

/** Again and again until the office has answered, however long that takes. */
export const untilAnswered = <T extends { code: number } | undefined>(
  { onWait, signal }: Pick<How, 'onWait' | 'signal'>,
  send: (moved: () => void) => Promise<T>,
): Promise<T> =>
  untilItWorks(
    async moved => {
      signal.throwIfAborted()
      const reply = await send(moved)
      if (reply && away.includes(reply.code)) throw new TransferError('network')
      return reply
    },
    {
      mayPass: error => error instanceof TransferError && error.reason !== 'cancelled',
      longest,
      onWait,
      signal,
    },
  )
/** Goes on after each cut where the office says that it broke off. */
const sendOn = (
  path: string,
  { size, name: fileName }: File,
  fields: Record<string, unknown>,
  mark: string,
  how: How,
) => {
  const { onProgress, signal } = how
  const begun = JSON.stringify({ ...fields, mark, size, fileName })
  let reached = -1
  return untilAnswered(how, async moved => {
    let reply = await part<Half | Sent>('POST', `${attachment}rest`, 'application/json', begun, {
      silence: shortSilence,
      signal,
    })
    // An office that takes files in one piece only.
    if (reply.code === 404) return undefined
    while (reply.code === 0 && 'key' in reply.data) {
      const { key, from } = reply.data
      if (from > reached) moved()
      reached = from
      const progress = (percent: number) => onProgress(Math.floor((from * 100 + percent * (size - from)) / size))
      progress(0)
      const file = await fileOf(path)
      reply = await part(
        'PATCH',
        `${attachment}rest/${key}?from=${from}`,
        'application/octet-stream',
        file.slice(from),
        { silence, signal, onProgress: progress },
      )
    }
    // The office has forgotten what it had.
    if (reply.code === 404) throw new TransferError('network')
    return reply as Envelope<Sent>
  })
}

/** Throws `FileGone` when the phone has lost it: that is no matter of the network. */
export const sendAttachment = async (
  path: string,
  fields: Record<string, unknown>,
  how: How,
): Promise<Envelope<Sent>> => {
  const whole = () =>
    untilAnswered(how, async () =>
      upload<Sent>(`${attachment}upload`, await fileOf(path), fields, { ...how, waits: true, silence: longSilence }),
    )
  const file = await fileOf(path)
  if (file.size < large) return whole()
  const mark = markOf(file)
  const reply = await inTurn(() => sendOn(path, file, fields, mark, how)).catch(error => {
    marks.delete(mark)
    throw error
  })
  if (reply?.code !== 0) marks.delete(mark)
  return reply ?? whole()
}
