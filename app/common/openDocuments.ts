// Its rules must come before the preview's own.
import 'vant/es/popup/style'
import { fileKindOf } from '~/model/rules/fileKinds'
import { failureText, reportFault } from '~/app/frame/appFaults'
import { here } from '~/app/frame/whilePageShows'
import { closeOnBackKey } from '~/app/frame/backKey'
import { fetchCode } from '~/app/frame/appVersion'
import { handOver } from '~/app/frame/handOver'
import { isLocal, keepFile, fileAtHand, shown } from '~/app/frame/files'
import { choose, showLoading, toast } from '~/app/frame/dialogs'
import { openPage, topPage } from '~/app/frame/pages'
import { type FinishedLesson, sendFinishedLesson } from './finishedLesson'
import { type Cache, type FileRecord, openedFiles } from './openedFiles'
import { download } from './request'
import { turnPictures } from './turnPictures'
import { pictureUrl, serverUrl } from './buildSettings'

const large = 20 * 1024 * 1024

/** Addresses come from other people: only these may be opened or fetched. */
export const isWebAddress = (address: string) => /^(https?:\/\/|\/(?!\/))/i.test(address)

const originOf = (address: string) => {
  try {
    return new URL(address, new URL(serverUrl, location.href)).origin
  } catch {
    return ''
  }
}
/** A picture elsewhere would tell its sender when and from where each phone shows it: only a tap may fetch it. */
export const isOurs = (address: string) =>
  [location.origin, serverUrl, pictureUrl].some(own => originOf(own) === originOf(address))

export const ending = (name: string) => /\.(\w{1,8})$/.exec(name)?.[1].toLowerCase() ?? ''
/** How a file ends: whoever renamed it may have left that out or written a date with dots, but its address still says it. */
export const formatOf = ({ url = '', name = '' }: Partial<Source>) => ending(url.split(/[?#]/)[0]) || ending(name)
/** One that every browser draws. */
export const isPicture = (file: Partial<Pick<FileRecord, 'url' | 'name' | 'contentType'>>) =>
  [file.contentType ?? '', formatOf(file)].some(type => /^(image\/)?(png|jpe?g|gif|webp|bmp)$/.test(type))

/** Shows a saved file, by another name if it has got one since; false when it is gone. */
export const openDocument = (path: string, name?: string) => {
  if (isLocal(path) && !fileAtHand(path)) return false
  void openPage('/pages/misc/DocumentPage', { path, ...(name && { name }) })
  return true
}

const refuse = (status: number) => toast(status === 404 ? '文件已移除或无权查看' : '文件下载失败')

export const fetchPreview = () =>
  fetchCode(() => Promise.all([import('vant/es/image-preview'), import('vant/es/image-preview/style')]))

let isOnItsWay = false
/** `saving`: a held picture can be saved, and what is said meanwhile. `first`: what the page shows of a single one, until all of it has come. */
export const previewImages = async (
  addresses: string[],
  at = 0,
  { saving, first }: { saving?: string; first?: string } = {},
) => {
  // All previews are one: a second one would end alone, and the first keep the whole app from being touched.
  if (isOnItsWay) return
  isOnItsWay = true
  const hide = showLoading()
  // The back key may come before the first preview has loaded.
  let isOver = false
  let close = () => void (isOver = true)
  const closed = closeOnBackKey(() => close(), { isFleeting: true })
  const page = topPage()
  const found = await fetchPreview()
    .catch(failureText)
    .finally(() => {
      hide()
      isOnItsWay = false
    })
  if (isOver) return
  if (typeof found === 'string') {
    closed()
    return toast(found)
  }
  // It would lie over another page.
  if (topPage() !== page) return closed()
  const [{ showImagePreview }] = found
  /** A picture that can't be drawn leaves the screen black: when it has come, other apps may know its kind. */
  const check = (at: number) => {
    const address = addresses[at]
    const picture = new Image()
    picture.onload = () => first && !isOver && preview?.open({ images: [picture.src] })
    picture.onerror = async () => {
      if (first) return
      const status = isLocal(address)
        ? 200
        : await fetch(address, { method: 'HEAD' }).then(
            reply => reply.status,
            () => 0,
          )
      if (isOver) return
      if (status !== 200) refuse(status)
      if (status === 200 || addresses.length === 1) close()
      if (status === 200) await openElsewhere({ url: address })
    }
    picture.src = shown(address)
  }
  check(at)
  const turn = (by: number) => preview?.open({ startPosition: (at + by + addresses.length) % addresses.length })
  const turned = turnPictures(addresses.length === 1, turn)
  const preview = showImagePreview({
    images: first ? [first] : addresses.map(shown),
    startPosition: at,
    closeable: true,
    closeOnPopstate: false,
    showIndex: addresses.length > 1,
    teleport: '#app',
    onClose() {
      isOver = true
      closed()
      turned()
    },
    onChange: (now: number) => check((at = now)),
    ...(saving && {
      className: 'holds',
      onLongPress: async ({ index }: { index: number }) =>
        (await choose(['保存相册'])) === 0 && saveToPhone({ url: addresses[index], contentType: 'image' }, saving),
    }),
  })
  close = () => preview?.close()
}

type Source = Pick<FileRecord, 'url' | 'name'>

/** What a file is called on this phone. */
export const savedName = (
  { url, name }: Source,
  served = decodeURIComponent(url.split(/[?#]/)[0].split('/').at(-1) || 'file'),
) => {
  if (!name) return served
  // Whoever renames a file may leave its ending out or write a date with dots, but it says what opens it.
  const end = ending(served)
  return !end || ending(name) === end ? name : `${name}.${end}`
}

/** What lies at the address; undefined, and said so, when it doesn't arrive and nobody has given it up. */
export const loadFile = async (file: Source, coming = download(file.url), signal?: AbortSignal) => {
  const reply = await coming.catch(reportFault)
  if (reply?.status === 200) return { data: reply.data, name: savedName(file, reply.name) }
  if (!reply?.isSaid && !signal?.aborted) refuse(reply?.status ?? 0)
}

/** Downloads to a file of this device. */
export const saveFile = async (file: Source, onProgress?: (percent: number) => void) => {
  const found = await loadFile(file, download(file.url, { onProgress }))
  return found && keepFile(found.data, found.name)
}

/** Where the phone's other apps find it. */
export const saveToPhone = async (
  file: Pick<FileRecord, 'url' | 'name' | 'contentType'>,
  saying = '文件下载中请勿退出',
) => {
  const hide = showLoading(saying)
  const found = await loadFile(file).finally(hide)
  if (!found) return
  if (!(await handOver(new File([found.data], found.name, { type: found.data.type })))) return
  setTimeout(() => toast(fileKindOf(file.contentType).opens === 'picture' ? '图片已保存相册' : '文件已保存本地'), 100)
}

/** On its way to a page: a second download would take half of its line. */
const coming = new Set<string>()
/** Opens a document, from this device when it was opened before. What is learned by it counts once it is really shown. */
export const checkFile = async (file: FileRecord, cache: Cache = 'recordFileList', section?: FinishedLesson) => {
  const copy = openedFiles.find(file.id, cache)?.url
  if (isLocal(copy) && openDocument(copy, savedName(file, fileAtHand(copy)?.name))) openedFiles.note(file, cache)
  else {
    // Large ones come on a page of their own, which a phone may have to open anew.
    if ((file.size ?? 0) >= large)
      return void openPage('/subpkg1/pages/previewFile/downLoadFile', {
        data: file,
        cache,
        ...(section && { section }),
      })
    const way = `${topPage()?.id} ${file.url}`
    if (coming.has(way)) return
    coming.add(way)
    const hide = showLoading('文件加载中')
    const found = await here(loadFile(file).finally(hide)).finally(() => coming.delete(way))
    if (!found) return
    openDocument(await here(openedFiles.keep(file, cache, found)))
  }
  if (section) sendFinishedLesson(section)
}

/** What the app can't show opens as a document all the same: from there it goes on to other apps. */
export const openElsewhere = async (file: Source & Partial<FileRecord>) => {
  if (isLocal(file.url)) return void openDocument(file.url)
  if (file.id !== undefined) return checkFile({ ...file, id: file.id })
  const hide = showLoading('文件加载中')
  const path = await here(saveFile(file).finally(hide))
  if (path) openDocument(path)
}

/** Opens what somebody has put on the disk, each kind its own way. */
export const openFile = async (
  file: FileRecord,
  { cache = 'micFileList' as Cache, zip = '暂不支持此类文件预览' } = {},
) => {
  const { opens } = fileKindOf(file.contentType)
  if (opens === 'nothing') toast(zip)
  if (opens === 'nothing' || opens === 'document') return checkFile(file, cache)
  openedFiles.note(file, cache)
  if (opens === 'picture') await previewImages([file.url], 0, { saving: '文件下载中请勿退出' })
  else await openPage('/subpkg1/pages/previewFile/preViewVideo', { data: file })
}
