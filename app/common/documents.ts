// Its rules must come before the preview's own.
import 'vant/es/popup/style'
import type { Id } from '~/model/api/service'
import { getDate } from '~/model/rules/days'
import { openAbove } from '~/app/frame/above'
import { dropFile, isLocal, keepFile, readFile, shown } from '~/app/frame/files'
import { showLoading, toast } from '~/app/frame/messages'
import { openPage } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'
import { download } from './request'

/** A file as a list names it; `size` in bytes. */
export interface FileRecord {
  id: Id
  url: string
  size?: number
  name?: string
}

interface Opened {
  url: string
  date: string
  data: FileRecord
}
interface OpenedBy {
  userId: Id
  list: Opened[]
}

const large = 20 * 1024 * 1024
const same = (a: Id, b: Id) => String(a) === String(b)

/** Addresses come from other people: only these may be opened or fetched. */
export const isWebAddress = (address: string) => /^(https?:\/\/|\/(?!\/))/i.test(address)

export const ending = (name: string) => /\.(\w{1,8})(?:$|[?#])/.exec(name)?.[1].toLowerCase() ?? ''

/** Shows a saved file; false when it is gone. */
export const openDocument = (path: string) => {
  if (isLocal(path) && !readFile(path)) return false
  void openPage('/pages/misc/DocumentPage', { path })
  return true
}

export const previewImages = async (addresses: string[], at = 0) => {
  // The back key may come before the first preview has loaded.
  let isOver = false
  let close = () => void (isOver = true)
  const closed = openAbove(() => close())
  const [{ showImagePreview }] = await Promise.all([import('vant/es/image-preview'), import('vant/es/image-preview/style')]).catch(error => {
    closed()
    throw error
  })
  if (isOver) return
  const preview = showImagePreview({
    images: addresses.map(shown),
    startPosition: at,
    closeable: true,
    closeOnPopstate: false,
    showIndex: addresses.length > 1,
    teleport: '#app',
    onClose: closed,
  })
  close = () => preview?.close()
}

/** Downloads to a file of this device; undefined, and said so, when that fails. */
export const saveFile = async (file: Pick<FileRecord, 'url' | 'name'>, onProgress?: (percent: number) => void) => {
  const { status, data, name } = await download(file.url, { onProgress }).catch(() => ({ status: 0, data: undefined, name: undefined }))
  if (status !== 200 || !data) return void toast('文件下载失败')
  return keepFile(data, file.name ?? name ?? decodeURIComponent(file.url.split(/[?#]/)[0].split('/').at(-1) || 'file'))
}

const mine = (key: string) => {
  const all = storage.get<OpenedBy[]>(key) ?? []
  const userId = storage.get<Id>('userId') ?? -1
  const entry = all.find(it => same(it.userId, userId)) ?? { userId, list: [] }
  return { all, entry, item: (file: FileRecord) => entry.list.find(it => same(it.data.id, file.id)) }
}

const write = (key: string, file: FileRecord, url: string | undefined) => {
  const { all, entry, item } = mine(key)
  const known = item(file)
  if (url === undefined) entry.list = entry.list.filter(it => it !== known)
  else if (known) Object.assign(known, { url, date: getDate() })
  else entry.list.push({ url, date: getDate(), data: file })
  storage.set(key, all.includes(entry) ? all : [...all, entry])
}

/** Notes that the user has opened a file that is shown from its own address. */
export const checkMicFile = (file: FileRecord, key = 'micFileList') => write(key, file, mine(key).item(file)?.url ?? file.url)

/** Opens a document, from this device when it was opened before. */
export const checkFile = async (file: FileRecord, key = 'micFileList') => {
  const saved = mine(key).item(file)
  if (saved && isLocal(saved.url)) {
    if (openDocument(saved.url)) return write(key, file, saved.url)
    write(key, file, undefined)
  }
  if ((file.size ?? 0) >= large) return void openPage('/subpkg1/pages/previewFile/downLoadFile', { data: JSON.stringify(file) })
  const hide = showLoading('文件加载中')
  const path = await saveFile(file).finally(hide)
  if (!path) return
  write(key, file, path)
  if (!openDocument(path)) dropFile(path)
}
