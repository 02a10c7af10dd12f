import { nowWorkingFor } from './blockedThread'

/** So many ms may pass before others have their turn. */
export const turn = 20
/** How many fit into the next turn, going by how long the last ones took. */
export const fitting = (last: number, took: number, most: number) =>
  Math.max(1, Math.min(most, Math.floor((last * turn) / took)))

/** Lets everybody else have their turn. */
export const nextTurn = async (name: string) => {
  await new Promise(resolve => setImmediate(resolve))
  nowWorkingFor(name)
}

/** At most so many at a time, the first quarter of them at once, with the others' turns in between: for long reads, and for what a closed office may forget. */
export const inTurns = async <T, Found>(
  name: string,
  all: T[],
  size: number,
  work: (some: T[]) => Found[],
): Promise<Found[]> => {
  const found: Found[] = []
  // How long one takes shows with the first: after a start all is slower.
  for (let at = 0, many = Math.ceil(size / 4); at < all.length;) {
    if (at) await nextTurn(name)
    const begun = performance.now()
    const some = all.slice(at, at + many)
    found.push(...work(some))
    at += some.length
    many = fitting(some.length, performance.now() - begun, size)
  }
  // To answer with thousands takes one of its own.
  if (all.length > size) await nextTurn(name)
  return found
}
