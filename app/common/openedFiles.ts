import type { Id } from '~/model/api/service'
import { nowText } from '~/model/rules/dates'
import { dropFile, isLocal, keepFile, spareFiles } from '~/app/frame/files'
import { storage } from '~/app/frame/storage'

/** A file as a list names it; `size` in bytes. */
export interface FileRecord {
  id: Id
  url: string
  size?: number
  name?: string
  contentType?: string
}

/** What the user has opened: documents lie on this phone, pictures and videos are shown from their address. */
export interface Opened<T extends FileRecord = FileRecord> {
  url: string
  date: string
  data: T
}
interface OpenedBy {
  userId: Id
  list: Opened[]
}

const caches = ['micFileList', 'recordFileList', 'partyBuildingFile', 'partyFormFile', 'courseStudyList'] as const
/** Each part of the office remembers its own. */
export type Cache = (typeof caches)[number]
type Caches = Record<Cache, OpenedBy[]>
declare module '~/app/frame/storage' {
  interface StorageKeys extends Caches {}
}

const same = (a: Id, b: Id) => String(a) === String(b)
const mine = (cache: Cache) => {
  const all = storage.get(cache) ?? []
  const userId = storage.get('userId') ?? -1
  return { userId, all, list: all.find(by => same(by.userId, userId))?.list ?? [] }
}
const write = (cache: Cache, list: Opened[]) => {
  const { all, userId } = mine(cache)
  const now = { userId, list }
  storage.set(
    cache,
    all.some(by => same(by.userId, userId)) ? all.map(by => (same(by.userId, userId) ? now : by)) : [...all, now],
  )
}

/** Copies on this phone take no more than this, and no more than a fifth of what the browser gives. */
const most = 2 * 1024 ** 3

/** The longest unopened ones give way, and first of all what no list names any more, as after a forced logout. */
const makeRoom = async (size: number) => {
  const copies = spareFiles()
  const { quota = Infinity } = (await navigator.storage?.estimate?.()) ?? {}
  const room = Math.min(most, quota / 5)
  const dates = new Map(
    caches.flatMap(cache => storage.get(cache) ?? []).flatMap(({ list }) => list.map(({ url, date }) => [url, date])),
  )
  const opened = (path: string) => dates.get(path) ?? ''
  let used = copies.reduce((sum, copy) => sum + copy.size, size)
  for (const copy of copies.sort((one, other) => (opened(one.path) < opened(other.path) ? -1 : 1))) {
    if (dates.has(copy.path) && used <= room) break
    dropFile(copy.path)
    used -= copy.size
  }
  return used <= room
}

export const openedFiles = {
  list: <T extends FileRecord>(cache: Cache = 'micFileList') => mine(cache).list as Opened<T>[],
  find: (id: Id, cache: Cache) => mine(cache).list.find(({ data }) => same(data.id, id)),

  /** Opened just now: it keeps its place in the list, and goes by the name that it has by now. */
  note(file: FileRecord, cache: Cache, url = openedFiles.find(file.id, cache)?.url ?? file.url) {
    const { list } = mine(cache)
    const now = { url, date: nowText() }
    const named = (data: FileRecord) => ({ ...data, name: file.name ?? data.name })
    write(
      cache,
      list.some(({ data }) => same(data.id, file.id))
        ? list.map(entry => (same(entry.data.id, file.id) ? { ...now, data: named(entry.data) } : entry))
        : [...list, { ...now, data: file }],
    )
  },

  /** Puts a copy on this phone: from now on the file opens without a network. */
  async keep(file: FileRecord, cache: Cache, { data, name }: { data: Blob; name: string }) {
    const fits = await makeRoom(data.size)
    const path = keepFile(data, name, fits && 'spare')
    openedFiles.note(file, cache, path)
    return path
  },

  forget(id: Id, cache: Cache) {
    const url = openedFiles.find(id, cache)?.url
    if (isLocal(url)) dropFile(url)
    write(
      cache,
      mine(cache).list.filter(({ data }) => !same(data.id, id)),
    )
  },
}
