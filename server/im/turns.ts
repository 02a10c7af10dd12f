/** Who has kept the office busy for a while waits so many times longer for the next answer. */
const rest = 4

/** The asks of one person are answered one after the other, each in a turn of the loop of its own. */
export const openTurns = () => {
  const queues = new Map<string, (() => void)[]>()

  const next = (person: string) => {
    const work = queues.get(person)!.shift()
    if (!work) return void queues.delete(person)
    const begun = performance.now()
    work()
    const spent = performance.now() - begun
    if (spent < 2) setImmediate(next, person)
    else setTimeout(next, spent * rest, person)
  }

  return (person: string, work: () => void) => {
    const queue = queues.get(person)
    if (queue) return void queue.push(work)
    queues.set(person, [work])
    next(person)
  }
}
