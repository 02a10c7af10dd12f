import { type Change, type Database, hasDatabases, openDatabase } from '~/app/frame/databases'
import { reportFault } from '~/app/frame/appFaults'
import { loadFiles } from '~/app/frame/files'
import { createGuestWindow } from './guestWindow'
import { type KeptChat, type KeptMessage, type LocalRecords, order, type Shelf } from './localRecords'
import { packMessages, together, unpackMessages } from './messageColumns'
import { createUnsentNotes } from './unsentNotes'

const shelves: Shelf[] = ['messages', 'talks', 'users', 'groups', 'members', 'settings', 'reads', 'state']
type Key = string | number

/** A start reads a few hundred blocks, not thousands of records: messages lie together by local id, the others by the last letter of their key. */
const blockOf = (shelf: Shelf, key: Key): Key =>
  shelf === 'messages' ? Math.floor(Number(key) / together) : shelf === 'state' ? key : String(key).slice(-1)

const databaseOf = (userId: string) => openDatabase(`messages ${userId}`, shelves)

/** So many messages stay on a device, but these of each conversation always; older ones come from the office again. */
const most = 20_000
const always = 200

/**
 * Writes behind the records in memory: all changes of 50 ms in one transaction, the position in the inbox
 * with its messages, so that a crash only repeats a part of what was missed.
 */
export const createLocalDatabase = (local: LocalRecords, filled: () => void) => {
  let database: Database | undefined
  let dirty = new Map<Shelf, Set<Key>>()
  let timer: ReturnType<typeof setTimeout> | undefined
  let opened = Promise.resolve()
  let openings = 0
  const notes = createUnsentNotes(local)
  const guest = createGuestWindow(local)

  const mark = (shelf: Shelf, key: Key) => {
    const keys = dirty.get(shelf)
    if (keys) keys.add(key)
    else dirty.set(shelf, new Set([key]))
  }
  local.markChanged = (shelf, key) => {
    mark(shelf, blockOf(shelf, key))
    timer ??= setTimeout(write, 50)
  }

  const valueOf = (shelf: Shelf, block: Key): unknown => {
    if (shelf === 'state') return { [block]: local[block as 'place' | 'friends' | 'gone'] }
    if (shelf === 'messages') {
      const ids = Array.from({ length: together }, (_, at) => Number(block) * together + at)
      const kept = ids.flatMap(id => local.messages.get(id) ?? []).filter(({ fetchedAlone }) => !fetchedAlone)
      return kept.length ? packMessages(kept) : undefined
    }
    const inBlock = ([key]: [string, unknown]) => blockOf(shelf, key) === block
    const records =
      shelf === 'talks'
        ? [...local.chats].filter(inBlock).map(([id, chat]) => [id, { ...chat, list: [] }])
        : [...local[shelf]].filter(inBlock)
    return records.length ? records : undefined
  }

  const write = async () => {
    clearTimeout(timer)
    timer = undefined
    if (dirty.has('messages')) notes.write(({ id }) => guest.mayWrite(id))
    if (guest.isGuest()) {
      const own = [...(dirty.get('messages') ?? [])].filter(block => guest.mayWrite(Number(block) * together))
      dirty = new Map(own.length ? [['messages', new Set(own)]] : [])
    }
    if (!database || !dirty.size) return
    if (!guest.isGuest()) mark('state', 'place')
    const round = dirty
    dirty = new Map()
    try {
      await database.write(
        [...round].flatMap(([shelf, keys]) => [...keys].map((key): Change => [shelf, key, valueOf(shelf, key)])),
      )
    } catch (error) {
      reportFault(error)
      // With the next change, or the position would run ahead of its messages.
      for (const [shelf, keys] of round) for (const key of keys) mark(shelf, key)
    }
  }

  const fill = async (from: Database, isWanted: () => boolean, addWritten: () => void) => {
    let messages: KeptMessage[] = []
    const [, chats, users, groups, members, settings, reads, state] = await from.read(shelves, (blocks, shelf) => {
      // Unpacked while the browser looks for the rest.
      if (shelf === 'messages') messages = (blocks as Parameters<typeof unpackMessages>[0][]).flatMap(unpackMessages)
      return blocks
    })
    if (!isWanted()) return
    const addLatest = guest.takeWritten()
    local.clear(local.userId)
    const map = (blocks: unknown[]) => new Map(blocks.flat() as [string, never][])
    const records = {
      chats: map(chats),
      users: map(users),
      groups: map(groups),
      members: map(members),
      settings: map(settings),
      reads: map(reads),
    }
    Object.assign(local, records, ...state)
    for (const kept of messages) {
      // Another window may have begun the chat.
      local.chatOf(kept.chatId).list.push(kept)
      local.messages.set(kept.id, kept)
      if (kept.key) local.unsent.set(kept.key, kept)
    }
    for (const { list } of local.chats.values()) if (list.length > 1) list.sort(order)
    trim()
    addWritten()
    addLatest()
    guest.settle()
    if (!guest.isGuest()) {
      for (const kept of notes.missing()) {
        local.chatOf(kept.chatId)
        // By its id an answer that waits with it names what it quotes.
        local.addMessage({ ...kept, id: local.messages.has(kept.id) ? local.newId() : kept.id })
      }
      notes.write(() => true)
      // What was deleted here while another window had it mustn't leave.
      for (const kept of local.unsent.values()) if (local.withdrawn.has(kept.key!)) local.takeOut(kept)
    }
    filled()
  }

  const trim = () => {
    let over = local.messages.size - most
    if (over <= 0) return
    const byLength = (a: KeptChat, b: KeptChat) => b.list.length - a.list.length
    for (const { list } of [...local.chats.values()].sort(byLength))
      for (const kept of list.slice(0, Math.max(0, Math.min(over, list.length - always)))) {
        local.takeOut(kept)
        over--
      }
  }

  globalThis.addEventListener?.('pagehide', write)
  globalThis.document?.addEventListener('visibilitychange', write)

  let erasing: Promise<void> = Promise.resolve()
  const localDatabase = {
    write,
    opened: () => opened,

    /** Goes on from what the other window has written; only what the user wrote here meanwhile comes along. */
    reopen: (): Promise<void> => localDatabase.open(local.userId, guest.takeWritten(), loadFiles),

    /** Empties the records in memory at once, and fills it from this user's database. */
    open(userId: string, addWritten = () => {}, bringFiles?: () => Promise<void>) {
      void write()
      notes.leave()
      database?.close()
      database = undefined
      guest.beginAnew()
      dirty = new Map()
      local.clear(userId)
      const own = ++openings
      const isWanted = () => own === openings
      const load = async () => {
        if (!hasDatabases()) return
        const found = (database = databaseOf(userId))
        // Whoever logs in again at once mustn't find what is just being taken off.
        await Promise.all([erasing, bringFiles?.().catch(reportFault)])
        if (isWanted()) await fill(found, isWanted, addWritten)
      }
      return (opened = load().catch(error => {
        if (!isWanted()) return
        database = undefined
        reportFault(error)
      }))
    },

    /** Takes everything off this device but what hasn't left yet, and the marks of what was deleted here, which must not come back. */
    async erase(userId = local.userId) {
      if (userId === local.userId) {
        void write()
        notes.leave()
        openings++
        database?.close()
        database = undefined
        dirty = new Map()
        local.clear()
      }
      if (!userId || !hasDatabases()) return
      const empty = async () => {
        const old = databaseOf(userId)
        await old.write([['state', 'gone', await old.get('state', 'gone')]], shelves)
        old.close()
      }
      const erased = empty()
      erasing = erased.catch(() => {})
      await erased
    },
  }
  return localDatabase
}

export type LocalDatabase = ReturnType<typeof createLocalDatabase>
