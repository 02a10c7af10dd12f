/** What must not happen twice beside each other: undefined while another window of this browser is at it. Over plain http they know nothing of each other. */
export const oneWindow = <T>(what: string, work: () => Promise<T>): Promise<T | undefined> =>
  globalThis.navigator?.locks
    ? (navigator.locks.request(what, { ifAvailable: true }, lock => (lock ? work() : undefined)) as Promise<
        T | undefined
      >)
    : work()
