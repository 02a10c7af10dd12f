import { nowWorkingFor } from './blockedThread'

/** Lets everybody else have their turn. */
export const nextTurn = async (name: string) => {
  await new Promise(resolve => setImmediate(resolve))
  nowWorkingFor(name)
}

/** Some of many at a time, the first at once, with the others' turns in between: for long reads, and for what a closed office may forget. */
export const inTurns = async <T, Found>(
  name: string,
  all: T[],
  size: number,
  work: (some: T[]) => Found[],
): Promise<Found[]> => {
  const found = work(all.slice(0, size))
  for (let at = size; at < all.length; at += size) {
    await nextTurn(name)
    found.push(...work(all.slice(at, at + size)))
  }
  return found
}
