import { openDB, type IDBPDatabase } from 'idb'

/**
 * Files of this device under texts that stay good after a reload (`local://<n>/<name>`), so that
 * drafts, failed sends and saved documents can keep them. Reads are synchronous: the handles of all
 * files are loaded before the first page opens; the bytes stay with the browser.
 */
interface Kept {
  blob: Blob
  name: string
  time?: number
  /** A copy of what can be fetched again. */
  spare?: boolean
  /** It must still go out, whatever room it takes. */
  owed?: boolean
  address?: string
}

const kept = new Map<string, Kept>()
let database: Promise<IDBPDatabase> | undefined

const open = () => (database ??= openDB('files', 1, { upgrade: created => void created.createObjectStore('files') }))

/** A start lets go of the oldest files beyond this, and of whatever lies here for so long; copies have limits of their own. */
const most = 200 * 1024 * 1024
const longest = 30 * 86_400_000

/** At the start, and when another window has kept some meanwhile. */
export const loadFiles = async () => {
  if (!('indexedDB' in globalThis)) return
  const store = (await open()).transaction('files').store
  const [paths, files] = await Promise.all([store.getAllKeys(), store.getAll()])
  const found: [string, Kept][] = paths.map((path, at) => [String(path), files[at]])
  let size = 0
  for (const [path, file] of found.sort(([, a], [, b]) => (b.time ?? 0) - (a.time ?? 0))) {
    if (!kept.has(path)) kept.set(path, file)
    if (file.spare) continue
    const weight = file.owed ? 0 : file.blob.size
    if (size + weight > most || (file.time && file.time < Date.now() - longest)) dropFile(path)
    else size += weight
  }
}

/** A full phone keeps these until the app closes. */
const brief = new Set<string>()
export const isBrief = (path: string | undefined) => !!path && brief.has(path)

const scheme = 'local://'
export const isLocal = (path: string | undefined): path is string => !!path?.startsWith(scheme)

/** Usable at once; with `lasting` it is also there after a reload, unless it is too large to lie here twice. */
export const keepFile = (blob: Blob, name: string, lasting: boolean | 'spare' | 'owed' = true): string => {
  const path = `${scheme}${crypto.getRandomValues(new Uint32Array(2)).join('')}/${name}`
  const spare = lasting === 'spare'
  const file = { blob, name, time: Date.now(), ...(typeof lasting === 'string' ? { [lasting]: true } : {}) }
  kept.set(path, { ...file })
  const hold = (error: unknown) => {
    console.warn(error)
    brief.add(path)
  }
  if (spare || (lasting && blob.size <= most))
    void open()
      .then(it => it.put('files', file, path))
      .catch(hold)
  return path
}

export const spareFiles = () =>
  [...kept].flatMap(([path, { spare, blob }]) => (spare ? [{ path, size: blob.size }] : []))

export const readFile = (path: string): File | undefined => {
  const file = kept.get(path)
  // An upload goes on where it broke off only with the same time.
  return (
    file &&
    new File([file.blob], file.name, {
      type: file.blob.type,
      lastModified: (file.blob as Partial<File>).lastModified ?? file.time,
    })
  )
}

/** It has found its place elsewhere: from now on it lasts no longer than the app. */
export const onlyNow = (path: string) => void open().then(it => it.delete('files', path))

export const dropFile = (path: string) => {
  const file = kept.get(path)
  if (file?.address) URL.revokeObjectURL(file.address)
  if (kept.delete(path)) void open().then(it => it.delete('files', path))
}

/** What an img, video or audio element can show: a kept file's object address, any other address as it is. */
export const shown = (path: string | undefined): string => {
  const file = path ? kept.get(path) : undefined
  return file ? (file.address ??= URL.createObjectURL(file.blob)) : isLocal(path) ? '' : (path ?? '')
}

export const readBase64 = async (path: string): Promise<string> => {
  const bytes = new Uint8Array(await (kept.get(path)?.blob ?? new Blob()).arrayBuffer())
  let text = ''
  for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000))
  return btoa(text)
}
