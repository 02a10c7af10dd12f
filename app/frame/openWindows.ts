/** Each window holds a lock of its own as long as it lives, so that the others know it is open. Over plain http they know of none. */
export const ownWindow = `window ${crypto.getRandomValues(new Uint32Array(2)).join('-')}`
let open = new Set<string | undefined>([ownWindow])
export const isOpenWindow = (name: string | undefined) => open.has(name)

const locks = globalThis.navigator?.locks as LockManager | undefined
if (locks && globalThis.document) {
  /** The browser may keep a page that was left: it is open no more, unless somebody comes back to it. */
  const hold = () => {
    const left = () => new Promise(resolve => addEventListener('pagehide', resolve, { once: true }))
    locks.request(ownWindow, left).catch(() => {})
  }
  const look = async () => {
    const { held = [] } = await locks.query().catch(() => ({}) as LockManagerSnapshot)
    open = new Set([ownWindow, ...held.map(({ name }) => name)])
  }
  hold()
  void look()
  addEventListener('pageshow', ({ persisted }) => persisted && hold())
  addEventListener('focus', look)
  document.addEventListener('visibilitychange', look)
}
