import { computed, inject, onScopeDispose, reactive, ref, watch } from 'vue'
import { applicationApi } from '~/model/api'
import type { AttachmentRecord } from '~/model/records/files'
import { useSendingAround } from '~/app/common/form/sendForm'
import { companyOfRequest } from '~/app/common/companyOfRequest'
import { reportFault } from '~/app/frame/appFaults'
import { changeFile, dropFile, fileOf, keepFile } from '~/app/frame/files'
import { toast } from '~/app/frame/dialogs'
import { onPageClose } from '~/app/frame/pageEvents'
import { pageKey } from '~/app/frame/pages'
import { makeSmaller, scaledDown } from '~/app/frame/lighterPhotos'
import { sendAttachment } from './sendAttachment'

/** In the order of choosing; without an `id` it is on its way. */
export interface UploadItem extends AttachmentRecord {
  /** How far it is, or what it waits for. */
  progress?: string
  failed?: boolean
  /** A small picture of it: whole photos side by side are too much for a phone. */
  preview?: string
}
/** What others are told of it. */
export const recordOf = ({ progress: _, failed: __, preview: ___, ...record }: UploadItem): AttachmentRecord => record

const tile = 300
const waiting = '0%'

interface How {
  bizCode: number | string
  parentId: number
  deletes: boolean
  areImages: boolean
  /** Photos go out at the size at which they are looked at. */
  lightens: boolean
}

/** Files that a page sends as they are chosen. What a reload interrupts goes on afterwards. */
export const useUploads = (
  start: AttachmentRecord[],
  how: () => How,
  changed: (items: AttachmentRecord[], what: 'sent' | 'removed') => void,
) => {
  const isSent = (item: AttachmentRecord) => (item.id ?? item.attachmentId) !== undefined
  const items = ref<UploadItem[]>(
    start.map(record => ({
      ...record,
      uuid: record.uuid ?? String(record.id),
      progress: isSent(record) ? undefined : waiting,
    })),
  )
  const finished = () => items.value.filter(isSent).map(recordOf)
  const aborts = new Map<string, AbortController>()

  const sending = useSendingAround()
  const state = reactive({ running: false, failed: false })
  sending?.add(state)
  onScopeDispose(() => {
    sending?.delete(state)
    for (const item of items.value) if (isSent(item) && item.localUrl) dropFile(item.localUrl)
  })
  let isClosed = false
  /** What hasn't arrived by then waits in the form's draft. */
  const close = () => {
    isClosed = true
    for (const abort of aborts.values()) abort.abort()
  }
  // A sheet lies above the pages, and ends by itself.
  if (inject(pageKey, undefined)) onPageClose(close)
  else onScopeDispose(close)
  watch(
    items,
    now => {
      state.failed = now.some(({ failed }) => failed)
      state.running = now.some(item => !isSent(item) && !item.failed)
    },
    { deep: true, immediate: true, flush: 'sync' },
  )

  const gone = new Set<string>()
  /** undefined once it was removed, and when the phone has lost it: then its user reads what to choose again. */
  const fileFor = async (uuid: string) => {
    const find = () => items.value.find(item => item.uuid === uuid)
    const path = find()?.localUrl
    if (!path) return
    const file = await fileOf(path).catch(reportFault)
    const item = find()
    if (!item || file) return item && file
    Object.assign(item, { failed: true, progress: undefined })
    toast(`请重新选择${[...gone.add(`“${item.name}”`)].join('、')}`, 4000)
  }

  const send = async (uuid: string) => {
    const find = () => items.value.find(item => item.uuid === uuid)
    Object.assign(find() ?? {}, { failed: false, progress: waiting })
    if (!(await fileFor(uuid))) return
    const abort = new AbortController()
    aborts.set(uuid, abort)
    const { bizCode, parentId } = how()
    const tell = (progress: string) => Object.assign(find() ?? {}, { progress })
    const reply = await sendAttachment(
      find()!.localUrl!,
      { bizCode, ...companyOfRequest() },
      { onProgress: percent => tell(`${percent}%`), onWait: () => tell('等待网络'), signal: abort.signal },
    ).catch(reportFault)
    aborts.delete(uuid)
    if (isClosed) return
    const now = find()
    // Removed while it was on its way.
    if (!now) return reply?.code === 0 ? void applicationApi.delAttachment(reply.data.id).catch(reportFault) : undefined
    if (reply?.code !== 0) {
      now.failed = true
      return toast(reply?.msg || '文件上传失败')
    }
    const { id, url, fileName, size } = reply.data
    Object.assign(now, { id, attachmentId: id, url, name: fileName, size, isDir: 0, parentId, progress: undefined })
    changed(finished(), 'sent')
  }

  /** One after the other: a phone hasn't room for nine whole photos. */
  const sendPictures = async (uuids: string[]) => {
    for (const uuid of uuids) {
      const file = await fileFor(uuid)
      if (!file) continue
      // One that this browser can't read goes out as it is.
      // eslint-disable-next-line no-restricted-syntax
      const made = await makeSmaller(file).catch(() => undefined)
      const item = items.value.find(item => item.uuid === uuid)
      if (isClosed) return
      if (!item) continue
      if (made) {
        const { canvas, light } = made
        item.preview = scaledDown(canvas, { width: canvas.width, height: canvas.height, most: tile }).toDataURL(
          'image/jpeg',
          0.7,
        )
        if (how().lightens && light !== file) changeFile(item.localUrl!, light, light.name)
      }
      void send(uuid)
    }
  }
  const begin = (uuids: string[]) => {
    if (how().areImages) void sendPictures(uuids)
    else for (const uuid of uuids) void send(uuid)
  }

  const remove = async (item: UploadItem) => {
    const at = items.value.indexOf(item)
    items.value = items.value.filter(it => it !== item)
    aborts.get(item.uuid!)?.abort()
    if (isSent(item) && how().deletes) {
      const reply = await applicationApi.delAttachment(item.id ?? item.attachmentId!).catch(reportFault)
      // Gone already: the answer to the first try got lost.
      if (reply?.code !== 0 && reply?.code !== 404) {
        // It is still there, so the form still has it.
        items.value = items.value.toSpliced(at, 0, item)
        return toast(reply?.msg)
      }
      toast('删除成功')
    }
    if (item.localUrl) dropFile(item.localUrl)
    if (isSent(item)) changed(finished(), 'removed')
  }

  begin(items.value.filter(item => !isSent(item)).map(({ uuid }) => uuid!))

  return {
    items,
    finished: computed(finished),
    add(files: File[]) {
      const made = files.map(file => ({
        uuid: crypto.getRandomValues(new Uint32Array(2)).join(''),
        name: file.name,
        url: '',
        localUrl: keepFile(file, file.name, 'owed'),
        size: file.size,
        progress: waiting,
      }))
      items.value = [...items.value, ...made]
      begin(made.map(({ uuid }) => uuid))
    },
    retry: (item: UploadItem) => void send(item.uuid!),
    remove,
  }
}
