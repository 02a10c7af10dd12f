/** So many works run at once, the others in their turn. Those of one person (`who`) hold up nobody else's, and only `each` of them run together. */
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

  return async <T>(work: () => Promise<T>, who = ''): Promise<T> => {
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
