export interface Notice {
  title: string
  text: string
  /** A newer notice takes the place of an older one with the same tag. */
  tag: string
  /** The page to which a tap leads. */
  opens: string
  /** Makes no sound. */
  quiet?: boolean
  /** Wakes a sleeping phone, and goes before others. */
  isUrgent?: boolean
  /** After this time it doesn't come at all. */
  until?: number
  /** Asked at its turn: what waited long may have been read meanwhile. */
  isRead?(): boolean
}

/** So many phones are told at once. After so many tries in a row without an answer the service rests, and gets one a minute. */
const [atOnce, patience, rest] = [50, 5, 60_000]
/** Of one phone. */
const mostWaiting = 30
/** For what gets no answer while others do. */
const mostTries = 3

export interface Waiting {
  notice: Notice
  since: number
  tries: number
}
interface Queue<Phone> {
  phone: Phone
  /** By tag: a newer notice takes the place of an older one, as it would at the service. */
  notices: Map<string, Waiting>
  isBusy: boolean
  isUrgent: boolean
}

const isUrgent = ({ notice }: Waiting) => !!notice.isUrgent

/**
 * What waits for one push service; each phone is told one thing after the other. `send` says whether the service has
 * answered, and nothing when there was no need to ask it.
 */
export const openPushLine = <Phone>(
  origin: string,
  send: (phone: Phone, waiting: Waiting) => Promise<boolean | undefined>,
) => {
  const queues = new Map<string, Queue<Phone>>()
  let busy = 0
  let unanswered = 0
  let isResting = false

  const next = () => {
    let first: [string, Queue<Phone>] | undefined
    for (const entry of queues) {
      const [, queue] = entry
      if (queue.isBusy) continue
      if (queue.isUrgent) return entry
      first ??= entry
    }
    return first
  }
  const go = () => {
    while (!isResting && busy < (unanswered < patience ? atOnce : 1)) {
      const found = next()
      if (!found) return
      void serve(...found)
    }
  }
  const serve = async (key: string, queue: Queue<Phone>) => {
    const { phone, notices } = queue
    const all = [...notices.values()]
    const waiting = all.find(isUrgent) ?? all[0]
    const { tag } = waiting.notice
    notices.delete(tag)
    busy++
    queue.isBusy = true
    const isAnswered = await send(phone, waiting).catch(error => void console.error('push', error))
    busy--
    queue.isBusy = false
    if (isAnswered === false) fail(waiting, notices)
    else if (isAnswered) unanswered = 0
    // After a try in vain it's another phone's turn.
    queue.isUrgent = isAnswered !== false && [...notices.values()].some(isUrgent)
    queues.delete(key)
    if (notices.size) queues.set(key, queue)
    go()
  }
  const fail = (waiting: Waiting, notices: Queue<Phone>['notices']) => {
    unanswered++
    waiting.tries++
    const isSilent = unanswered >= patience
    const { tag } = waiting.notice
    if ((isSilent || waiting.tries < mostTries) && !notices.has(tag)) notices.set(tag, waiting)
    if (unanswered === patience)
      console.warn(
        `${origin} doesn't answer: until it does, phones whose browser uses it get no notices while the app is closed.`,
      )
    if (!isSilent || isResting) return
    isResting = true
    setTimeout(() => {
      isResting = false
      go()
    }, rest).unref()
  }

  return {
    add(key: string, phone: Phone, notice: Notice) {
      const queue = queues.get(key) ?? { phone, notices: new Map<string, Waiting>(), isBusy: false, isUrgent: false }
      queues.set(key, queue)
      const { notices } = queue
      const waiting = { notice, since: Date.now(), tries: 0 }
      notices.delete(notice.tag)
      notices.set(notice.tag, waiting)
      if (notices.size > mostWaiting) {
        const [oldest] = [...notices.values()].sort((one, other) => Number(isUrgent(one)) - Number(isUrgent(other)))
        notices.delete(oldest.notice.tag)
      }
      queue.isUrgent ||= isUrgent(waiting)
      go()
    },
    isSilent: () => unanswered > 0,
    isIdle: () => !queues.size && !unanswered,
  }
}
