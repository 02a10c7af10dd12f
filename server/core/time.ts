/** The machine's hour may be wrong: after a start it may take a while to learn it, and some never do. */

const minute = 60_000
/** Minutes that a machine may take after its start to learn the time: before, nothing is taken back. */
export const patience = 10

/**
 * Tells a clock that is suddenly ahead of the time that has really passed, as after a start with a wrong date: whoever
 * leaves in some days mustn't be gone by now. It is believed when it stays so for `patience` minutes.
 */
export const openLeaps = (begun: number, wall = Date.now, real = () => performance.now()) => {
  let trusted = { wall: begun, real: real() }
  let waited = 0
  const read = () => {
    const now = { wall: wall(), real: real() }
    const expected = trusted.wall + now.real - trusted.real
    return { now, expected, isAhead: now.wall - expected > 60 * minute }
  }
  return {
    /** Asked once a minute. */
    isLeap(): boolean {
      const { now, isAhead } = read()
      if (isAhead && ++waited <= patience) return true
      waited = 0
      trusted = now
      return false
    },
    /** As long as it isn't believed, the time that it was, with what has passed since. */
    now(): number {
      const { now, expected, isAhead } = read()
      return isAhead ? expected : now.wall
    },
  }
}

/** From here a login lasts: after weeks without the office it would end as soon as the machine's hour is believed. */
export const laterOf = (time: () => number) => Math.max(time(), Date.now())

/** Tells the operator when the clock is behind the newest message, and when it has caught up. */
export const openDelayWarning = () => {
  let isBehind = false
  return (newest: number, now: number) => {
    const ahead = newest - now
    if (ahead > minute === isBehind) return
    isBehind = !isBehind
    console.warn(
      isBehind
        ? `The clock is ${Math.round(ahead / minute)} minutes behind the newest message: it was ahead when that was written, or is slow now. Check it (timedatectl).`
        : 'The clock has caught up with the newest message.',
    )
  }
}
