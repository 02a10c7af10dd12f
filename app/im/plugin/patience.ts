const tick = 1000
/** What was written so long ago nobody expects to leave any more. */
const longest = 3_600_000

/** Runs out only while the app is awake: asleep it can try nothing. Nor does it where somebody `mayWait`. */
export const createPatience = (ms: number, since: number, mayWait = () => false) => {
  let left = ms
  const ticking = setInterval(() => {
    if (!mayWait()) left -= tick
  }, tick)
  return {
    renew() {
      left = ms
      since = Date.now()
    },
    isOver: () => left <= 0 || Date.now() - since > longest,
    end: () => clearInterval(ticking),
  }
}
