import { vi } from 'vitest'

/** A busy machine takes longer than the second that is given otherwise; what is there goes on at once. */
const { waitFor } = vi
vi.waitFor = (callback, options = 60_000) => waitFor(callback, options)

/** The faked `Date` takes forty times as long as the real one, and the office makes many. */
const { useFakeTimers } = vi
const RealDate = Date
vi.useFakeTimers = config => {
  useFakeTimers(config)
  const { now } = Date
  if (now === RealDate.now) return vi
  globalThis.Date = class extends RealDate {
    constructor(...given: []) {
      if (given.length) super(...given)
      else super(now())
    }
    static override now = now
    /** Else the real one wouldn't come back. */
    static hadOwnProperty = true
    static override [Symbol.hasInstance] = (it: unknown) => it instanceof RealDate
  } as never
  return vi
}
