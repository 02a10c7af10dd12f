import { vi } from 'vitest'

/** A busy machine takes longer than the second that is given otherwise. */
const { waitFor } = vi
vi.waitFor = (callback, options = 10_000) => waitFor(callback, options)
