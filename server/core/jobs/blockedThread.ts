export const blockedThread = {
  /** So long everybody's pages stand still: the operator reads who it was. */
  noticeable: 500,
  now: () => performance.now(),
  told(holder: string, ms: number) {
    if (ms > blockedThread.noticeable) console.warn(`${holder} blocked the server for ${(ms / 1000).toFixed(1)} s`)
  },
}

let holder = ''
let since = 0
let isWatched = false

/** The turn of `next` begins, and that of the one before is over. */
const pass = (next: string) => {
  const now = blockedThread.now()
  if (holder) blockedThread.told(holder, now - since)
  holder = next
  since = now
}

/**
 * The thread, which is everybody's, works for this request or task until another one begins or its turn is over;
 * what goes on after waiting for something says so again. Names only, no content.
 */
export const nowWorkingFor = (name: string) => {
  pass(name)
  if (isWatched) return
  isWatched = true
  setImmediate(() => {
    isWatched = false
    pass('')
  })
}
