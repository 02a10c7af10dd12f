import { type IDBPDatabase, openDB } from 'idb'
import { type Kept, type Mirror, order, type Shelf, type Talk } from './mirror'
import { elsewhere } from './tabs'

const shelves: Shelf[] = ['messages', 'talks', 'users', 'groups', 'members', 'settings', 'reads', 'state']
/** Messages lie in blocks by their local id: a start reads a few hundred values, not thousands. */
const block = 64
/** So many messages stay on a device, but these of each conversation always; older ones come from the office again. */
const most = 20_000
const always = 200

type Key = string | number

/**
 * Writes behind the mirror: all changes of 50 ms in one transaction, the sync position with its
 * messages, so that a crash only repeats a part of the sync.
 */
export const createKeeper = (mirror: Mirror, filled: () => void) => {
  let database: IDBPDatabase | undefined
  let dirty = new Map<Shelf, Set<Key>>()
  let timer: ReturnType<typeof setTimeout> | undefined
  let opened = Promise.resolve()

  const mark = (shelf: Shelf, key: Key) => {
    const keys = dirty.get(shelf)
    if (keys) keys.add(key)
    else dirty.set(shelf, new Set([key]))
  }
  mirror.touch = (shelf, key) => {
    mark(shelf, shelf === 'messages' ? Math.floor(Number(key) / block) : key)
    timer ??= setTimeout(write, 50)
  }

  const valueOf = (shelf: Shelf, key: Key): unknown => {
    if (shelf === 'messages') {
      const first = Number(key) * block
      const kept = Array.from({ length: block }, (_, at) => mirror.messages.get(first + at)).filter(it => it && !it.apart)
      return kept.length ? kept : undefined
    }
    if (shelf === 'state') return mirror[key as 'place' | 'friends' | 'gone']
    const value = mirror[shelf].get(key as string)
    return shelf === 'talks' && value ? { ...value, list: [] } : value
  }

  const write = async () => {
    clearTimeout(timer)
    timer = undefined
    if (!database || !dirty.size || elsewhere.is) return
    mark('state', 'place')
    const round = dirty
    dirty = new Map()
    try {
      const change = database.transaction([...round.keys()], 'readwrite')
      const puts = [...round].flatMap(([shelf, keys]) => {
        const place = change.objectStore(shelf)
        return [...keys].map(key => {
          const value = valueOf(shelf, key)
          return value === undefined ? place.delete(key) : place.put(value, key)
        })
      })
      // A page that goes away hears of no end: the transaction must not wait for it.
      change.commit()
      await Promise.all([...puts, change.done])
    } catch (error) {
      console.error('messages are not saved', error)
      // With the next change, or the sync position would run ahead of its messages.
      for (const [shelf, keys] of round) for (const key of keys) mark(shelf, key)
    }
  }

  const fill = async (from: IDBPDatabase, isWanted: () => boolean) => {
    const all = from.transaction(shelves)
    const read = async (shelf: Shelf) => {
      const [keys, values] = await Promise.all([shelf === 'messages' ? [] : all.objectStore(shelf).getAllKeys(), all.objectStore(shelf).getAll()])
      return { keys, values }
    }
    const [messages, ...records] = await Promise.all(shelves.map(read))
    if (!isWanted()) return
    records.forEach(({ keys, values }, at) => {
      const shelf = shelves[at + 1] as Exclude<Shelf, 'messages'>
      if (shelf === 'state') keys.forEach((key, of) => Object.assign(mirror, { [String(key)]: values[of] }))
      else keys.forEach((key, of) => mirror[shelf].set(String(key), values[of]))
    })
    for (const kept of messages.values.flat() as Kept[]) {
      const talk = mirror.talks.get(kept.talk)
      if (!talk) continue
      talk.list.push(kept)
      mirror.index(kept)
    }
    for (const { list } of mirror.talks.values()) if (list.length > 1) list.sort(order)
    trim()
  }

  const trim = () => {
    let over = mirror.messages.size - most
    if (over <= 0) return
    const byLength = (a: Talk, b: Talk) => b.list.length - a.list.length
    for (const { list } of [...mirror.talks.values()].sort(byLength))
      for (const kept of list.slice(0, Math.max(0, Math.min(over, list.length - always)))) {
        mirror.displace(kept)
        over--
      }
  }

  globalThis.addEventListener?.('pagehide', write)
  globalThis.document?.addEventListener('visibilitychange', write)

  return {
    write,
    opened: () => opened,

    /** Empties the mirror at once, and fills it from this user's database. */
    open(userId: string) {
      void write()
      database?.close()
      database = undefined
      dirty = new Map()
      mirror.clear(userId)
      const { users } = mirror
      // Whoever opens another one in the meantime replaces all records.
      const isWanted = () => mirror.users === users
      const load = async () => {
        if (!('indexedDB' in globalThis)) return
        const found = await openDB(`messages ${userId}`, 1, { upgrade: created => shelves.forEach(shelf => created.createObjectStore(shelf)) })
        await fill(found, isWanted)
        if (!isWanted()) return found.close()
        database = found
        filled()
      }
      return (opened = load().catch(error => console.error('messages are not at hand', error)))
    },

    /** Takes everything off this device but the marks of what was deleted here, which must not come back. */
    async erase() {
      const old = database
      database = undefined
      dirty = new Map()
      mirror.clear()
      if (!old) return
      const change = old.transaction(shelves, 'readwrite')
      const state = change.objectStore('state')
      const gone = await state.get('gone')
      for (const shelf of shelves) void change.objectStore(shelf).clear()
      if (gone) void state.put(gone, 'gone')
      await change.done
      old.close()
    },
  }
}

export type Keeper = ReturnType<typeof createKeeper>
