const tick = 1000
/** What was written so long ago nobody expects to leave any more. */
const longest = 3_600_000

/** Runs out only while the app is awake: asleep it can try nothing. */
export const createPatience = (ms: number, since: number) => {
  let left = ms
  const ticking = setInterval(() => (left -= tick), tick)
  return {
    renew() {
      left = ms
      since = Date.now()
    },
    isOver: () => left <= 0 || Date.now() - since > longest,
    end: () => clearInterval(ticking),
  }
}
export type Patience = ReturnType<typeof createPatience>
