/** Each window holds a lock of its own as long as it lives, so that the others know it is open. Over plain http they know of none. */
export const ownWindow = `window ${crypto.getRandomValues(new Uint32Array(2)).join('-')}`
let open = new Set<string | undefined>([ownWindow])
export const isOpenWindow = (name: string | undefined) => open.has(name)

const locks = globalThis.navigator?.locks as LockManager | undefined
const look = async () => {
  const { held = [] } = await locks!.query()
  open = new Set([ownWindow, ...held.map(({ name }) => name)])
}
if (locks && globalThis.document) {
  // A window that closes just then gets neither.
  locks.request(ownWindow, () => new Promise(() => {})).catch(() => {})
  const lookAgain = () => void look().catch(() => {})
  lookAgain()
  document.addEventListener('visibilitychange', lookAgain)
  addEventListener('focus', lookAgain)
}
