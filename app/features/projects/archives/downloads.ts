import { reactive } from 'vue'
import type { Id } from '~/model/api/service'
import type { PmArchiveFile } from '~/model/records/projects'
import { savedName } from '~/app/common/openDocuments'
import { officeTime } from '~/app/common/officeTime'
import { download } from '~/app/common/request'
import { reportFault } from '~/app/frame/appFaults'
import { dropFile, keepFile } from '~/app/frame/files'
import { storage } from '~/app/frame/storage'

/** Documents on their way to this phone, and those that have arrived: they go on whatever page is open. */
export interface DownloadEntry {
  key: string
  fileName: string
  contentType: string
  /** The file's address; once it is here, its path on this phone. */
  url: string
  percent: number
  isAccomplish: boolean
  totalBytesWritten: number | string
  totalBytesExpectedToWrite: number | string
  date?: number
}
export interface DownloadGroup {
  projectName: string
  projectId: number
  unfold: boolean
  arr: DownloadEntry[]
  updateTime?: number
}

declare module '~/app/frame/storage' {
  interface StorageKeys {
    fileList: DownloadGroup[]
    accomplishList: DownloadGroup[]
  }
}

/** Groups of one project become one: the earlier one takes the entries. */
const arrMerge = (...lists: DownloadGroup[][]): DownloadGroup[] => {
  const found: DownloadGroup[] = []
  for (const group of lists.flat()) {
    const known = found.find(({ projectId }) => projectId === group.projectId)
    if (known) known.arr = [...known.arr, ...group.arr]
    else found.push({ ...group })
  }
  return found
}
const newestFirst = (groups: DownloadGroup[]) =>
  groups
    .map(group => ({ ...group, arr: group.arr.toSorted((one, other) => (other.date ?? 0) - (one.date ?? 0)) }))
    .sort((one, other) => (other.updateTime ?? 0) - (one.updateTime ?? 0))
const kilobytes = (bytes: number) => `${Math.trunc(bytes / 1024)}kb`

const most = 3
const state = reactive({ queue: [] as DownloadGroup[], done: [] as DownloadGroup[] })
const running = new Set<string>()
const failed = new Set<string>()
let owner: Id | undefined

const write = () => {
  storage.set('fileList', state.queue)
  storage.set('accomplishList', state.done)
}
/** Another user, or another start: what their storage holds counts. */
const read = () => {
  const now = storage.get('userId')
  if (owner === now && storage.get('fileList')) return
  owner = now
  state.queue = storage.get('fileList') ?? []
  state.done = storage.get('accomplishList') ?? []
}
const find = (key: string) => state.queue.flatMap(({ arr }) => arr).find(entry => entry.key === key)
const without = (groups: DownloadGroup[], key: string) =>
  groups.map(group => ({ ...group, arr: group.arr.filter(entry => entry.key !== key) })).filter(({ arr }) => arr.length)

const fetchOne = async (key: string) => {
  const mine = owner
  const entry = find(key)!
  const { url, fileName } = entry
  running.add(key)
  failed.delete(key)
  const onProgress = (percent: number, loaded: number, total: number) =>
    Object.assign(find(key) ?? {}, {
      percent,
      totalBytesWritten: kilobytes(loaded),
      totalBytesExpectedToWrite: kilobytes(total),
    })
  const reply = await download(url, { onProgress }).catch(reportFault)
  running.delete(key)
  // Somebody else has logged in.
  if (mine !== storage.get('userId')) return
  // Removed meanwhile: another one has its place.
  if (!find(key)) return next()
  if (reply?.status === 200) {
    const group = state.queue.find(({ arr }) => arr.some(other => other.key === key))!
    const date = officeTime.now()
    const arrived = {
      ...find(key)!,
      url: keepFile(reply.data, savedName({ url, name: fileName }, reply.name)),
      percent: 100,
      isAccomplish: true,
      date,
    }
    state.done = newestFirst(arrMerge(state.done, [{ ...group, arr: [arrived], updateTime: date }]))
    state.queue = without(state.queue, key)
    if (arrived.contentType === 'application/pdf')
      void import('~/app/features/viewers/pdf').then(({ keepViewer }) => keepViewer()).catch(reportFault)
  } else {
    failed.add(key)
    if (reply) find(key)!.percent = 0
  }
  write()
  next()
}
const next = () => {
  for (const { key } of state.queue.flatMap(({ arr }) => arr))
    if (running.size < most && !running.has(key) && !failed.has(key)) void fetchOne(key)
}

export const downloads = {
  state,
  isRunning: (key: string) => running.has(key),
  add(rows: Pick<PmArchiveFile, 'fileName' | 'contentType' | 'url'>[], projectId: number, projectName: string) {
    read()
    if (!rows.length) return
    const arr = rows.map(({ fileName, contentType, url }) => ({
      key: crypto.getRandomValues(new Uint32Array(2)).join(''),
      fileName,
      contentType,
      url,
      percent: 0,
      isAccomplish: false,
      totalBytesWritten: 0,
      totalBytesExpectedToWrite: 0,
    }))
    state.queue = arrMerge([{ projectName, projectId, unfold: true, arr }], state.queue)
    write()
    next()
  },
  /** All that waits, also what has failed before. */
  resume() {
    read()
    failed.clear()
    next()
  },
  retry(key: string) {
    if (!running.has(key)) void fetchOne(key)
  },
  remove(list: 'queue' | 'done', { key, url }: DownloadEntry) {
    state[list] = without(state[list], key)
    if (list === 'done') dropFile(url)
    write()
  },
  fold(group: DownloadGroup) {
    group.unfold = !group.unfold
    write()
  },
}
