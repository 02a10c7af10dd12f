/** So long a person may keep the office at a stretch, and so much in all, in ms: after that they rest longer than each answer took. */
const [stretch, atOnce] = [2, 300]
const longestRest = 60_000

interface Queue {
  who: unknown
  works: (() => void)[]
  isBusy: boolean
  spent: number
  at: number
  rest: number
}

/** What one person asks is answered one after the other: others come between. Answers false when more than `longest` wait already. `restOf` hears for how many ms each kept the office, and says how many times longer they rest. */
export const openPersonQueues = (longest = Infinity, restOf: (who: unknown, ms: number) => number = () => 4) => {
  const queues = new Map<unknown, Queue>()
  /** What their rests so far haven't made good. */
  const owed = ({ spent, at, rest }: Queue, now: number) => Math.max(0, spent - (now - at) / rest)

  setInterval(() => {
    const now = performance.now()
    for (const [who, queue] of queues) if (!queue.isBusy && !owed(queue, now)) queues.delete(who)
  }, 10_000).unref()

  const next = (queue: Queue) => {
    const begun = performance.now()
    let now = begun
    try {
      for (let work = queue.works.shift(); work; work = now - begun < stretch ? queue.works.shift() : undefined) {
        work()
        now = performance.now()
      }
    } finally {
      queue.spent = owed(queue, begun) + now - begun
      queue.at = now
      queue.rest = restOf(queue.who, now - begun)
      if (queue.spent < atOnce) setImmediate(go, queue)
      else setTimeout(go, Math.min((now - begun) * queue.rest, longestRest), queue)
    }
  }
  const go = (queue: Queue) => {
    if (queue.works.length) next(queue)
    else queue.isBusy = false
  }

  return (who: unknown, work: () => void): boolean => {
    const queue = queues.get(who) ?? { who, works: [], isBusy: false, spent: 0, at: 0, rest: 1 }
    if (queue.works.length >= longest) return false
    queue.works.push(work)
    if (queue.isBusy) return true
    queues.set(who, queue)
    queue.isBusy = true
    next(queue)
    return true
  }
}
