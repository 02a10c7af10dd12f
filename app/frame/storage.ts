try {
  void globalThis.localStorage
} catch (error) {
  // Already to ask for it fails where all cookies are blocked: nobody could log in.
  document.querySelector('.blocked')!.removeAttribute('hidden')
  throw error
}

/** What lies under each key until the logout: every feature names its own, as an older version may have left it, too. */
// eslint-disable-next-line @typescript-eslint/no-empty-object-type
export interface StorageKeys {}
/** The same for what outlives every logout. */
export interface LastingKeys {
  /** Others know this installation by them. */
  clientId: string
  pushId: string
}
/** The same for what only this tab remembers, through its reloads. */
// eslint-disable-next-line @typescript-eslint/no-empty-object-type
export interface TabKeys {}

/**
 * The app's key-value store: synchronous, values keep their type, an absent key answers undefined.
 * `clear` touches nothing that other drawers of the browser's storage hold.
 */
const drawer = <Keys extends object>(prefix: string) => {
  type Key = keyof Keys & string
  const cache = new Map<string, unknown>()
  /** What a full phone holds only until the app closes. */
  const unwritten = new Set<string>()
  globalThis.addEventListener?.('storage', event => {
    if (event.key === null) cache.clear()
    else if (event.key.startsWith(prefix)) cache.delete(event.key.slice(prefix.length))
  })
  return {
    get<K extends Key>(key: K): Keys[K] | undefined {
      if (!cache.has(key)) {
        const text = localStorage.getItem(prefix + key)
        cache.set(key, text === null ? undefined : JSON.parse(text))
      }
      return cache.get(key) as Keys[K] | undefined
    },
    /** False on a full phone: it holds until the app closes. Then no older value comes back, unless it is better than none. */
    set<K extends Key>(key: K, value: Keys[K] | undefined, { olderStays = false } = {}): boolean {
      if (value === undefined) {
        this.remove(key)
        return true
      }
      // A copy, as any other page will read it: later changes of the record must not seep in.
      const text = JSON.stringify(value)
      // Reading and writing anew cost a slow phone much, and mostly nothing has changed.
      const isWritten = localStorage.getItem(prefix + key) === text
      if (isWritten && cache.has(key) && !unwritten.has(key)) return true
      cache.set(key, JSON.parse(text))
      unwritten.delete(key)
      try {
        if (!isWritten) localStorage.setItem(prefix + key, text)
        return true
      } catch {
        unwritten.add(key)
        if (!olderStays) localStorage.removeItem(prefix + key)
        return false
      }
    },
    /** The browser had this page asleep, and it heard of nothing that others wrote. */
    readAnew() {
      for (const key of cache.keys()) if (!unwritten.has(key)) cache.delete(key)
    },
    /** Those that begin so. */
    keys<Start extends string>(start: Start) {
      const written = Object.keys(localStorage).flatMap(key => (key.startsWith(prefix) ? key.slice(prefix.length) : []))
      return ([...new Set([...written, ...cache.keys()])] as Key[]).filter(
        (key): key is Key & `${Start}${string}` => key.startsWith(start) && this.get(key) !== undefined,
      )
    },
    remove(...keys: Key[]) {
      for (const key of keys) {
        cache.delete(key)
        localStorage.removeItem(prefix + key)
      }
    },
    clear({ except = [] as Key[] } = {}) {
      const left = except.map(key => [key, this.get(key)] as const)
      for (const key of Object.keys(localStorage)) if (key.startsWith(prefix)) localStorage.removeItem(key)
      cache.clear()
      for (const [key, value] of left) this.set(key, value)
    },
    /** As the browser knows it. */
    nameOf: (key: Key) => prefix + key,
  }
}

export const storage = drawer<StorageKeys>('office.')
/** What outlives every logout: consent, the installation's own id. */
export const lasting = drawer<LastingKeys>('device.')

/** An id of this installation that a server knows it by: made once, never changed. */
export const ownId = (name: 'clientId' | 'pushId') => {
  const known = lasting.get(name)
  if (known) return known
  const made = crypto.getRandomValues(new Uint32Array(4)).join('')
  lasting.set(name, made)
  return made
}

const inTab = () => globalThis.sessionStorage as Storage | undefined
/** What a full tab holds only until the app closes. */
const beside = new Map<string, string>()
/** Phones end the browser behind other apps: whoever comes back finds these where they left them. */
export const tabStorage = {
  get<K extends keyof TabKeys & string>(key: K): TabKeys[K] | undefined {
    const text = beside.get(key) ?? inTab()?.getItem(key)
    if (!text) return
    try {
      return JSON.parse(text)
    } catch {
      // An earlier version left it bare.
      return text as TabKeys[K]
    }
  },
  set<K extends keyof TabKeys & string>(key: K, value: TabKeys[K]) {
    this.remove(key)
    const text = JSON.stringify(value)
    try {
      inTab()?.setItem(key, text)
    } catch {
      beside.set(key, text)
    }
  },
  remove(key: keyof TabKeys & string) {
    beside.delete(key)
    inTab()?.removeItem(key)
  },
  keys: () => [...beside.keys(), ...Object.keys(inTab() ?? {})],
  clear() {
    beside.clear()
    inTab()?.clear()
  },
}
