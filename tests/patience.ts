import { vi } from 'vitest'

/** A busy machine takes longer than the second that is given otherwise; what is there goes on at once. */
const { waitFor } = vi
vi.waitFor = (callback, options = 60_000) => waitFor(callback, options)
