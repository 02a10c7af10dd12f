/*
 * Keeps a queue of downloads and a list of arrivals in storage, one key for each entry. What is
 * added goes to the queue, and next starts up to three; arrive fetches one, saves its file and
 * moves the entry to done, after which next fills the free place. The lists in kept mirror storage
 * and are refreshed by look, so a change to storage must be followed by it. Progress stays in
 * running and is laid over the entries when they are grouped. Lists under the older keys are split
 * into entries on loading.
 */
import { computed, reactive, shallowReactive } from 'vue'
import type { PmArchiveFile } from '~/model/records/projects'
import { sizeText } from '~/model/rules/fileKinds'
import { savedName } from '~/app/common/openDocuments'
import { officeTime } from '~/app/common/officeTime'
import { download } from '~/app/common/request'
import { reportFault } from '~/app/frame/appFaults'
import { fetchEarly } from '~/app/frame/appVersion'
import { dropFile, keepFile } from '~/app/frame/files'
import { oneWindow } from '~/app/frame/oneWindow'
import { storage } from '~/app/frame/storage'

/** Documents on their way to this phone, and those that have arrived: they go on whatever page is open. */
export interface DownloadEntry {
  /**
   * Stays the same when the entry moves from the queue to done.
   */
  key: string
  fileName: string
  contentType: string
  /** The file's address; once it is here, its path on this phone. */
  url: string
  percent: number
  isAccomplish: boolean
  /**
   * The number 0 when added, then a text from sizeText.
   */
  totalBytesWritten: number | string
  totalBytesExpectedToWrite: number | string
  date?: number
}
export interface DownloadGroup {
  projectName: string
  projectId: number
  unfold: boolean
  arr: DownloadEntry[]
  /**
   * Set by a group's first arrival and copied by later ones, so a new file doesn't move its group
   * up.
   */
  updateTime?: number
}

const places = { queue: 'fileList', done: 'accomplishList' } as const
type List = keyof typeof places
/** With what its group says. */
interface Kept extends DownloadEntry, Omit<DownloadGroup, 'arr'> {
  added: number
}

declare module '~/app/frame/storage' {
  interface StorageKeys {
    [each: `fileList ${string}` | `accomplishList ${string}`]: Kept
    /** Of an earlier version. */
    fileList: DownloadGroup[]
    accomplishList: DownloadGroup[]
  }
}

/** Each lies by itself: what one window writes takes nothing of another's away. */
const place = (list: List, key: string) => `${places[list]} ${key}` as const
/**
 * Asks storage and not kept, so that arrive also notices what another window has removed.
 */
const read = (key: string) => storage.get(place('queue', key))

const kept = shallowReactive({ queue: [] as Kept[], done: [] as Kept[] })
const look = () => {
  // With an empty key, place gives "fileList " with its space, which the older bare key doesn't
  // start with.
  for (const list of ['queue', 'done'] as const)
    kept[list] = storage
      .keys(place(list, ''))
      .map(key => storage.get(key)!)
      .sort((one, other) => (other.date ?? other.added) - (one.date ?? one.added))
}
// Browsers send this event to the other windows only, which is why write calls look itself.
addEventListener('storage', look)
const write = (list: List, entry: Kept) => {
  storage.set(place(list, entry.key), entry)
  look()
}
for (const list of ['queue', 'done'] as const) {
  // The old list is removed after its entries are written, so a stop halfway loses none of them.
  const groups = storage.get(places[list]) ?? []
  const entries = groups.flatMap(({ arr, ...group }) => arr.map(entry => ({ ...group, ...entry })))
  // Places 0, 1 and 2 become 0, -1 and -2: sorted downwards they keep their order, below what is
  // added later with a time.
  for (const [at, entry] of entries.entries()) write(list, { ...entry, added: -at })
  storage.remove(places[list])
}
look()

const most = 3
/** How far those have come that this window fetches. */
const running = reactive(new Map<string, Partial<DownloadEntry>>())
/**
 * Keeps next from trying the same one again and again; resume and retry lift it.
 */
const failed = new Set<string>()

/** The newest of a project says how its group stands. */
const grouped = (entries: Kept[]) => {
  const found = new Map<number, DownloadGroup>()
  for (const { projectName, projectId, unfold, updateTime, ...entry } of entries) {
    const group = found.get(projectId) ?? { projectName, projectId, unfold, updateTime, arr: [] }
    group.arr.push({ ...entry, ...running.get(entry.key) })
    found.set(projectId, group)
  }
  // Groups without a time count as 0 and keep the order of their entries, since the sort is
  // stable.
  return [...found.values()].sort((one, other) => (other.updateTime ?? 0) - (one.updateTime ?? 0))
}
const state = reactive({ queue: computed(() => grouped(kept.queue)), done: computed(() => grouped(kept.done)) })

/** Whether it needs no further try. */
const arrive = async (key: string) => {
  const waiting = read(key)
  if (!waiting) return true
  const { url, fileName } = waiting
  const onProgress = (percent: number, loaded: number, total: number) =>
    running.set(key, {
      percent,
      totalBytesWritten: sizeText(loaded, 'kb'),
      totalBytesExpectedToWrite: sizeText(total, 'kb'),
    })
  const reply = await download(url, { onProgress }).catch(reportFault)
  // Removed meanwhile, or its user has left this phone.
  if (!read(key)) return true
  // Read again because fold may have rewritten the entry during the download.
  const entry = { ...read(key)!, ...running.get(key) }
  if (reply?.status !== 200) {
    write('queue', reply ? { ...entry, percent: 0 } : entry)
    return false
  }
  const date = officeTime.now()
  const group = kept.done.find(({ projectId }) => projectId === entry.projectId)
  write('done', {
    ...entry,
    unfold: group?.unfold ?? entry.unfold,
    updateTime: group?.updateTime ?? date,
    url: keepFile(reply.data, savedName({ url, name: fileName }, reply.name)),
    percent: 100,
    isAccomplish: true,
    date,
  })
  // Done already holds the entry here: a stop in between leaves it in both lists, not in neither.
  storage.remove(place('queue', key))
  if (entry.contentType === 'application/pdf')
    void fetchEarly(() => import('~/app/features/viewers/loadPdf').then(({ keepViewer }) => keepViewer()))
  return true
}
const fetchOne = async (key: string) => {
  // Set before anything is awaited, so that the loop in next counts this place as taken.
  running.set(key, {})
  failed.delete(key)
  // What another window fetches comes by itself.
  const isDone = await oneWindow(place('queue', key), () => arrive(key)).catch(reportFault)
  if (!isDone) failed.add(key)
  running.delete(key)
  // Must come before next: a finished key is no longer in running or failed, and would be fetched
  // again if kept still had it.
  look()
  next()
}
const next = () => {
  for (const { key } of kept.queue) if (running.size < most && !running.has(key) && !failed.has(key)) void fetchOne(key)
}

export const downloads = {
  state,
  add(rows: Pick<PmArchiveFile, 'fileName' | 'contentType' | 'url'>[], projectId: number, projectName: string) {
    // Three rows at a time of 1000 get 1003, 1002 and 1001 as added.
    const now = officeTime.now()
    for (const [at, { fileName, contentType, url }] of rows.entries())
      write('queue', {
        key: crypto.getRandomValues(new Uint32Array(2)).join(''),
        fileName,
        contentType,
        url,
        percent: 0,
        isAccomplish: false,
        totalBytesWritten: 0,
        totalBytesExpectedToWrite: 0,
        projectName,
        projectId,
        unfold: true,
        // In their order, before the older ones.
        added: now + rows.length - at,
      })
    next()
  },
  /** All that waits, also what has failed before. */
  resume() {
    look()
    failed.clear()
    next()
  },
  retry(key: string) {
    // Starts at once without asking next, so the limit of three doesn't hold it back.
    if (!running.has(key)) void fetchOne(key)
  },
  remove(list: List, { key, url }: DownloadEntry) {
    // A download under way isn't stopped; arrive finds the entry gone and saves no file.
    storage.remove(place(list, key))
    // Only in done is the url a path on this phone.
    if (list === 'done') dropFile(url)
    look()
  },
  fold(list: List, { projectId, unfold }: DownloadGroup) {
    // Each entry is written, so the group stays folded whichever of them is the newest. The loop
    // keeps to the old array while look puts new ones in its place.
    for (const entry of kept[list]) if (entry.projectId === projectId) write(list, { ...entry, unfold: !unfold })
  },
}
