/** What must not happen twice beside each other: other windows of this browser wait for their turn. Over plain http they know nothing of each other. */
export const oneWindow = <T>(what: string, work: () => Promise<T>): Promise<T> =>
  globalThis.navigator?.locks ? (navigator.locks.request(what, work) as Promise<T>) : work()
