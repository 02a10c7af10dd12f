import { Refusal } from '../refusal'

/** At most `times` per `span` ms for a key; the one after is refused with `text`. */
export type RateLimit = [key: string, times: number, span: number, text: string]

const day = 86_400_000

/** By the time since the start: a machine's clock may jump. What is refused leaves nothing behind. */
export const openRateLimits = () => {
  const uses = new Map<string, { end: number }[]>()
  let swept = 0
  const counted = (key: string) => {
    const now = performance.now()
    return (uses.get(key) ?? []).filter(({ end }) => end > now)
  }

  const told = (key: string) => `told ${key}`

  const it = {
    isReached: (key: string, times: number) => counted(key).length >= times,
    /** Has the operator read of it within a day? */
    isTold: ([key]: RateLimit) => it.isReached(told(key), 1),

    /** The answer takes it back. */
    count(span: number, ...keys: string[]): () => void {
      const now = performance.now()
      if (now > swept + 60_000) {
        swept = now
        for (const key of uses.keys()) if (!counted(key).length) uses.delete(key)
      }
      const use = { end: now + span }
      for (const key of keys) uses.set(key, [...counted(key), use])
      return () => {
        for (const key of keys)
          uses.set(
            key,
            counted(key).filter(other => other !== use),
          )
      }
    },

    /** Takes back for one key what was counted for another one with it. */
    forgive(key: string, of: string) {
      const both = new Set(counted(of))
      uses.set(
        key,
        counted(key).filter(use => !both.has(use)),
      )
    },

    check(...limits: RateLimit[]) {
      for (const [key, times, , text] of limits) if (it.isReached(key, times)) throw new Refusal(text)
    },
    /** The operator reads once a day that so many were counted. */
    tell(limit: RateLimit, text: (most: number) => string) {
      const [key, most] = limit
      if (!it.isReached(key, most) || it.isTold(limit)) return
      it.count(day, told(key))
      console.warn(text(most))
    },
    /** Reached or not; the answer takes it back. */
    add(...limits: RateLimit[]): () => void {
      const back = limits.map(([key, , span]) => it.count(span, key))
      return () => back.forEach(undo => undo())
    },
    /** Counts for all of them or, when one is reached, for none. */
    use(...limits: RateLimit[]): () => void {
      it.check(...limits)
      return it.add(...limits)
    },
  }
  return it
}
