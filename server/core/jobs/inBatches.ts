import { nowWorkingFor } from './blockedThread'

/**
 * For what a closed office may forget, such as pushes, which wait in memory: after so many the others have a turn. Whoever
 * began it hears only of the first ones.
 */
export const inBatches = <T>(all: T[], size: number, work: (one: T) => void) => {
  const next = () => all.splice(0, size)
  const goOn = () => {
    for (const one of next())
      try {
        work(one)
      } catch (error) {
        // The office has closed meanwhile.
        if (error instanceof TypeError && error.message === 'The database connection is not open') return
        // Nobody else would catch it, and the office would end.
        console.error('could not finish one part of a longer task; the others go on:', error)
      }
    if (all.length) setImmediate(goOn)
  }
  for (const one of next()) work(one)
  if (all.length) setImmediate(goOn)
}

/** A long read of many parts, with the others' turns in between. */
export const readInBatches = async <T, Found>(
  name: string,
  all: T[],
  size: number,
  read: (some: T[]) => Found[],
): Promise<Found[]> => {
  const found = read(all.slice(0, size))
  for (let at = size; at < all.length; at += size) {
    await new Promise(resolve => setImmediate(resolve))
    nowWorkingFor(name)
    found.push(...read(all.slice(at, at + size)))
  }
  return found
}
