/** So long a person may keep the office at a stretch, and so much rest they may put off, in ms. */
const [stretch, putOff] = [2, 2000]

interface Queue<Who> {
  who: Who
  works: (() => void)[]
  isBusy: boolean
  /** When their rests will have made good what they took. */
  even: number
}

/**
 * What one person asks is answered one after the other: others come between. `restAfter` says for how long they rest when
 * they have kept the thread for so many ms. Answers false when more than `longest` wait already.
 */
export const openPersonQueues = <Who>(restAfter: (who: Who, ms: number) => number, longest = Infinity) => {
  const queues = new Map<Who, Queue<Who>>()

  setInterval(() => {
    const now = performance.now()
    for (const [who, { isBusy, even }] of queues) if (!isBusy && even < now) queues.delete(who)
  }, 10_000).unref()

  const next = (queue: Queue<Who>) => {
    const [begun, used] = [performance.now(), process.cpuUsage()]
    let now = begun
    try {
      for (let work = queue.works.shift(); work; work = now - begun < stretch ? queue.works.shift() : undefined) {
        work()
        now = performance.now()
      }
    } finally {
      // On a busy machine the clock also counts what other programs take, and the processor what other threads do.
      const { user, system } = process.cpuUsage(used)
      queue.even = Math.max(queue.even, begun) + restAfter(queue.who, Math.min(now - begun, (user + system) / 1000))
      const rest = queue.even - now - putOff
      if (rest > 0) setTimeout(go, rest, queue)
      else setImmediate(go, queue)
    }
  }
  const go = (queue: Queue<Who>) => {
    if (queue.works.length) next(queue)
    else queue.isBusy = false
  }

  return (who: Who, work: () => void): boolean => {
    const queue = queues.get(who) ?? { who, works: [], isBusy: false, even: 0 }
    if (queue.works.length >= longest) return false
    queue.works.push(work)
    if (queue.isBusy) return true
    queues.set(who, queue)
    queue.isBusy = true
    next(queue)
    return true
  }
}
