import { deleteDB, type IDBPDatabase, openDB } from 'idb'
import type { Kept, Mirror, Talk } from './mirror'

/** What is kept of each kind, and where it stands in the mirror. */
type Store = 'messages' | 'talks' | 'users' | 'groups' | 'members' | 'settings' | 'reads' | 'state'
const stores: Store[] = ['messages', 'talks', 'users', 'groups', 'members', 'settings', 'reads', 'state']

/** So many messages stay on a device; older ones come from the server again. */
const most = 20_000
const always = 200

const name = (userId: string) => `im ${userId}`

/**
 * Writes behind the mirror: all changes of 50 ms in one transaction, the sync position with its
 * messages, so that a crash only repeats a part of the sync.
 */
export const createKeeper = (mirror: Mirror) => {
  let database: IDBPDatabase | undefined
  let dirty = new Map<Store, Set<string | number>>()
  let timer: ReturnType<typeof setTimeout> | undefined

  const valueOf = (store: Store, key: string | number): unknown => {
    switch (store) {
      case 'messages':
        return mirror.messages.get(key as number)
      case 'talks': {
        const talk = mirror.talks.get(key as string)
        return talk && { ...talk, list: [] }
      }
      case 'users':
        return mirror.users.get(key as string)
      case 'groups':
        return mirror.groups.get(key as string)
      case 'members':
        return mirror.members.get(key as string)
      case 'settings':
        return mirror.settings.get(key as string)
      case 'reads':
        return mirror.reads.get(key as string)
      case 'state': {
        const { friends, deleted, nextId, position, records, lastConnection } = mirror
        return { friends, deleted, nextId, position, records, lastConnection }
      }
    }
  }

  const write = () => {
    clearTimeout(timer)
    timer = undefined
    if (!database || !dirty.size) return
    const round = dirty
    dirty = new Map()
    const change = database.transaction([...round.keys()], 'readwrite')
    for (const [store, keys] of round) {
      const place = change.objectStore(store)
      for (const key of keys) {
        const value = valueOf(store, key)
        if (value === undefined) void place.delete(key)
        else void place.put(value, key)
      }
    }
    change.done.catch(error => console.error('messages are not saved', error))
  }

  const keeper = {
    touch(store: Store, ...keys: (string | number)[]) {
      const known = dirty.get(store) ?? new Set()
      for (const key of keys) known.add(key)
      dirty.set(store, known)
      if (store !== 'state') dirty.set('state', new Set(['state']))
      timer ??= setTimeout(write, 50)
    },
    write,

    /** Opens a user's database and fills the mirror from it. */
    async open(userId: string) {
      write()
      database?.close()
      database = undefined
      mirror.clear()
      mirror.userId = userId
      if (!('indexedDB' in globalThis)) return
      database = await openDB(name(userId), 1, { upgrade: created => stores.forEach(store => created.createObjectStore(store)) })
      const all = database.transaction(stores)
      const read = (store: Store) => all.objectStore(store).getAll()
      const [messages, talks, users, groups, members, settings, reads, [state]] = (await Promise.all(stores.map(read))) as [
        Kept[],
        Talk[],
        ...[never[], never[], never[], never[], never[], object[]],
      ]
      const keys = await Promise.all((['members', 'reads'] as const).map(store => all.objectStore(store).getAllKeys()))
      Object.assign(mirror, state)
      for (const talk of talks) mirror.talks.set(talk.id, talk)
      for (const user of users as { uid: string }[]) mirror.users.set(user.uid, user as never)
      for (const group of groups as { target: string }[]) mirror.groups.set(group.target, group as never)
      members.forEach((value, at) => mirror.members.set(String(keys[0][at]), value))
      reads.forEach((value, at) => mirror.reads.set(String(keys[1][at]), value))
      for (const setting of settings) mirror.putSetting(setting)
      for (const kept of messages) {
        const talk = mirror.talks.get(kept.talk)
        if (!talk) continue
        talk.list.push(kept)
        mirror.messages.set(kept.id, kept)
        if (kept.uid) mirror.uids.set(kept.uid, kept)
        // Nobody waits for it any more; the user may send it again.
        if (kept.status === 0) kept.status = 2
      }
      for (const talk of mirror.talks.values())
        if (talk.list.length > 1) talk.list.sort((a, b) => a.time - b.time || (a.uid && b.uid ? (BigInt(a.uid) < BigInt(b.uid) ? -1 : 1) : a.id - b.id))
      keeper.trim()
    },

    trim() {
      let over = mirror.messages.size - most
      for (const talk of [...mirror.talks.values()].sort((a, b) => b.list.length - a.list.length)) {
        if (over <= 0) return
        const gone = talk.list.slice(0, Math.min(over, Math.max(0, talk.list.length - always)))
        if (!gone.length) return
        for (const kept of gone) {
          mirror.messages.delete(kept.id)
          mirror.uids.delete(kept.uid)
        }
        talk.list = talk.list.slice(gone.length)
        talk.complete = false
        over -= gone.length
        keeper.touch('messages', ...gone.map(kept => kept.id))
        keeper.touch('talks', talk.id)
      }
    },

    async close(erase: boolean) {
      write()
      const { userId } = mirror
      database?.close()
      database = undefined
      mirror.clear()
      if (erase && userId) await deleteDB(name(userId)).catch(() => {})
    },
  }
  globalThis.addEventListener?.('pagehide', write)
  globalThis.document?.addEventListener('visibilitychange', write)
  return keeper
}

export type Keeper = ReturnType<typeof createKeeper>
