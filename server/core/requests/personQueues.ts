/** So long a person may keep the office at a stretch, and so much rest they may put off, in ms. */
const [stretch, putOff] = [2, 2000]

interface Queue<Who> {
  who: Who
  works: (() => void)[]
  /** Being served, or to be served by a timer. */
  isBusy: boolean
  /** The turn of the thread in which they were served last: the next one is for others. */
  turn: number
  /** So many ms of the thread were theirs since their last rest was reckoned. */
  taken: number
  /** When their rests will have made good what they took. */
  even: number
}

/** On a busy machine the clock also counts what other programs take, and the processor what other threads do. */
const worked = (ms: number, before: NodeJS.CpuUsage) => {
  if (ms < 1) return ms
  const { user, system } = process.cpuUsage(before)
  return Math.min(ms, (user + system) / 1000)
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

  /** Asking for it takes as long as a short answer does, so it is asked once for all that begin close together. */
  let lastUsed = { at: -Infinity, usage: process.cpuUsage() }

  // One timer ends the turn for all who were served in it.
  let turn = 1
  let isEnding = false
  const endTurn = () => {
    isEnding = false
    turn++
  }

  const next = (queue: Queue<Who>) => {
    queue.isBusy = true
    const begun = performance.now()
    if (begun - lastUsed.at > stretch) lastUsed = { at: begun, usage: process.cpuUsage() }
    const { usage } = lastUsed
    let now = begun
    try {
      for (let work = queue.works.shift(); work; work = now - begun < stretch ? queue.works.shift() : undefined) {
        work()
        now = performance.now()
      }
    } finally {
      queue.taken += worked(now - begun, usage)
      // Most answers take less than to reckon their rest.
      if (queue.taken >= 1) {
        queue.even = Math.max(queue.even, begun) + restAfter(queue.who, queue.taken)
        queue.taken = 0
      }
      const rest = queue.even - now - putOff
      if (rest > 0) setTimeout(go, rest, queue)
      else if (queue.works.length) setImmediate(go, queue)
      else {
        queue.isBusy = false
        queue.turn = turn
        if (!isEnding) setImmediate(endTurn)
        isEnding = true
      }
    }
  }
  const go = (queue: Queue<Who>) => {
    if (queue.works.length) next(queue)
    else queue.isBusy = false
  }

  return (who: Who, work: () => void): boolean => {
    let queue = queues.get(who)
    if (!queue) queues.set(who, (queue = { who, works: [], isBusy: false, turn: 0, taken: 0, even: 0 }))
    if (queue.works.length >= longest) return false
    queue.works.push(work)
    if (queue.isBusy) return true
    if (queue.turn < turn) next(queue)
    else {
      queue.isBusy = true
      setImmediate(go, queue)
    }
    return true
  }
}
