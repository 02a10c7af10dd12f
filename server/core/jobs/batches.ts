import { nowWorkingFor } from './slowWork'

/** Work for thousands leaves the others a turn after so many. */
export const inBatches = <T>(all: T[], size: number, work: (one: T) => void) => {
  for (const one of all.splice(0, size)) work(one)
  if (all.length) setImmediate(inBatches, all, size, work)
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
