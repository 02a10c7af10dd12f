/** For work that takes a thread, which files need too: a few at once, `each` of one person, and the many of one hold up nobody else's. */
export const concurrencyLimit = (atOnce: number, each = atOnce) => {
  const waiting = new Map<string, (() => void)[]>()
  const working = new Map<string, number>()
  let busy = 0

  const next = () => {
    const first = [...waiting].find(([who]) => (working.get(who) ?? 0) < each)
    if (!first || busy >= atOnce) return
    const [who, queue] = first
    const go = queue.shift()!
    // Behind all others.
    waiting.delete(who)
    if (queue.length) waiting.set(who, queue)
    busy++
    working.set(who, (working.get(who) ?? 0) + 1)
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
      const others = working.get(who)! - 1
      if (others) working.set(who, others)
      else working.delete(who)
      next()
    }
  }
}
