import { vi } from 'vitest'
import './clock.mjs'

/** Else the machine's own would come back. */
const [morning, { useRealTimers }] = [Date, vi]
vi.useRealTimers = () => {
  useRealTimers()
  globalThis.Date = morning
  return vi
}
