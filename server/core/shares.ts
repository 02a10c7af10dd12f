/** For work that takes a thread, which files need too: a few at once, and the many of one hold up nobody else's. */
export const openShares = (atOnce: number) => {
  const waiting = new Map<string, (() => void)[]>()
  let busy = 0

  const next = () => {
    const [first] = waiting
    if (!first || busy >= atOnce) return
    const [who, queue] = first
    const go = queue.shift()!
    // Behind all others.
    waiting.delete(who)
    if (queue.length) waiting.set(who, queue)
    busy++
    go()
  }

  return async <T>(who: string, work: () => Promise<T>): Promise<T> => {
    await new Promise<void>(go => {
      const queue = waiting.get(who)
      if (queue) queue.push(go)
      else waiting.set(who, [go])
      next()
    })
    try {
      return await work()
    } finally {
      busy--
      next()
    }
  }
}
