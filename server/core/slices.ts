/** Work for thousands leaves the others a turn after so many. */
export const inSlices = <T>(all: T[], size: number, work: (one: T) => void) => {
  for (const one of all.splice(0, size)) work(one)
  if (all.length) setImmediate(inSlices, all, size, work)
}
