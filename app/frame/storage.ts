/**
 * The app's key-value store: synchronous, values keep their type, an absent key answers undefined.
 * `clear` empties it, but touches nothing that other drawers of the browser's storage hold.
 */
const drawer = (prefix: string) => {
  const cache = new Map<string, unknown>()
  globalThis.addEventListener?.('storage', event => {
    if (event.key === null) cache.clear()
    else if (event.key.startsWith(prefix)) cache.delete(event.key.slice(prefix.length))
  })
  return {
    get<T>(key: string): T | undefined {
      if (!cache.has(key)) {
        const text = localStorage.getItem(prefix + key)
        cache.set(key, text === null ? undefined : JSON.parse(text))
      }
      return cache.get(key) as T | undefined
    },
    /** False on a full phone: it holds until the app closes. Then no older value comes back, unless it is better than none. */
    set(key: string, value: unknown, { olderStays = false } = {}): boolean {
      if (value === undefined) {
        this.remove(key)
        return true
      }
      // A copy, as any other page will read it: later changes of the record must not seep in.
      const text = JSON.stringify(value)
      cache.set(key, JSON.parse(text))
      try {
        // Writing costs a slow phone more than all the rest, and mostly nothing has changed.
        if (localStorage.getItem(prefix + key) !== text) localStorage.setItem(prefix + key, text)
        return true
      } catch {
        if (!olderStays) localStorage.removeItem(prefix + key)
        return false
      }
    },
    /** Those that begin so. */
    keys(start: string): string[] {
      const written = Object.keys(localStorage).flatMap(key => (key.startsWith(prefix) ? key.slice(prefix.length) : []))
      return [...new Set([...written, ...cache.keys()])].filter(
        key => key.startsWith(start) && this.get(key) !== undefined,
      )
    },
    remove(key: string) {
      cache.delete(key)
      localStorage.removeItem(prefix + key)
    },
    clear() {
      for (const key of Object.keys(localStorage)) if (key.startsWith(prefix)) localStorage.removeItem(key)
      cache.clear()
    },
  }
}

export const storage = drawer('office.')
/** What outlives every logout: consent, the installation's own id. */
export const lasting = drawer('device.')

/** An id of this installation that a server knows it by: made once, never changed. */
export const ownId = (name: string) => {
  const known = lasting.get<string>(name)
  if (known) return known
  const made = crypto.getRandomValues(new Uint32Array(4)).join('')
  lasting.set(name, made)
  return made
}
