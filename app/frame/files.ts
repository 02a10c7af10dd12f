import { hasDatabases, openDatabase } from './databases'
import { NoFault, reportFault } from './appFaults'

/**
 * Files of this device under texts that stay good after a reload (`local://<n>/<name>`), so that
 * drafts, failed sends and saved documents can keep them. Whatever shows one has it at once: the handles of
 * all files are loaded before the pages that may need them; the bytes stay with the browser.
 */
interface Kept {
  blob: Blob
  /** Asked at once: Chromium looks when it is asked first, and a file that is gone by then counts as an empty one. */
  size?: number
  name: string
  time?: number
  /** A copy of what can be fetched again. */
  spare?: boolean
  /** It must still go out, whatever room it takes. */
  owed?: boolean
  address?: string
}

const kept = new Map<string, Kept>()
const shelf = 'files'
const database = openDatabase('files', [shelf], () => void readAgain().catch(reportFault))
const forget = (path: string) => {
  if (hasDatabases()) void database.write([[shelf, path]]).catch(reportFault)
}

/** A start lets go of the oldest files beyond this, and of whatever lies here for so long; copies have limits of their own. */
const most = 200 * 1024 * 1024
const day = 86_400_000
const longest = 30 * day

const scheme = 'local://'
export const isLocal = (path: string | undefined): path is string => !!path?.startsWith(scheme)

/** Drafts, lists and what still waits name their files in the browser's storage. */
const naming = () => {
  const { localStorage = {}, sessionStorage = {} } = globalThis
  const texts = Object.values({ ...localStorage, ...sessionStorage }).join('\n')
  return (path: string) => texts.includes(path.slice(0, path.indexOf('/', scheme.length) + 1))
}

/** At the start, and when another window has kept some meanwhile. */
export const loadFiles = async () => {
  if (!hasDatabases()) return
  const found = (await database.entries(shelf)) as [string, Kept][]
  let size = 0
  let isNamed: ReturnType<typeof naming> | undefined
  /** Other tabs have drafts of their own: those go on within a day, or never. */
  const isForgotten = (path: string, { owed, time = 0 }: Kept) =>
    owed && time < Date.now() - day && !(isNamed ??= naming())(path)
  for (const [path, file] of found.sort(([, a], [, b]) => (b.time ?? 0) - (a.time ?? 0))) {
    if (!kept.has(path)) kept.set(path, file)
    if (file.spare) continue
    const weight = file.owed ? 0 : file.blob.size
    const isOld = !!file.time && file.time < Date.now() - longest
    if (size + weight > most || isOld || isForgotten(path, file)) dropFile(path)
    else size += weight
  }
}

/** Whether each has found its place: a full phone keeps it only until the app closes. */
const writes = new Map<string, Promise<boolean>>()
const write = (path: string, file: Kept) => {
  if (!writes.size) void globalThis.navigator?.storage?.persist?.()
  const work = database.write([[shelf, path, file]]).then(
    () => true,
    error => {
      reportFault(error)
      return false
    },
  )
  writes.set(path, work)
}
export const isKept = (path: string) => writes.get(path) ?? Promise.resolve(true)

/** Usable at once; with `lasting` it is also there after a reload, unless it is too large to lie here twice. */
export const keepFile = (blob: Blob, name: string, lasting: boolean | 'spare' | 'owed' = true): string => {
  const path = `${scheme}${crypto.getRandomValues(new Uint32Array(2)).join('')}/${name}`
  const spare = lasting === 'spare'
  const file = {
    blob,
    size: blob.size,
    name,
    time: Date.now(),
    ...(typeof lasting === 'string' ? { [lasting]: true } : {}),
  }
  kept.set(path, { ...file })
  if (spare || (lasting && blob.size <= most)) write(path, file)
  return path
}

/** Something lighter stands under the same text: whoever has noted that finds one or the other at any moment. */
export const changeFile = (path: string, blob: Blob, name: string) => {
  const before = kept.get(path)
  if (!before) return
  const { address, ...file } = { ...before, blob, size: blob.size, name }
  kept.set(path, { ...file })
  // It may still be on the screen.
  if (address) setTimeout(() => URL.revokeObjectURL(address), 60_000)
  write(path, file)
}

export const spareFiles = () =>
  [...kept].flatMap(([path, { spare, blob }]) => (spare ? [{ path, size: blob.size }] : []))

/** What this window has in memory, for showing it: whoever sends a file asks `fileOf`. */
export const fileAtHand = (path: string): File | undefined => {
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

/** The phone has let go of it: whoever sends it tells its user. */
export class FileGone extends NoFault {
  constructor(readonly path: string) {
    super(`${path.split('/').at(-1)} is gone`)
  }
}
/**
 * One that was moved or deleted meanwhile has a name, but no content; nor has any that was in memory when the databases
 * were lost. To read it fails, or it is empty without an error, as is each file made of it.
 */
const isWhole = (file?: Kept) =>
  file?.blob
    .slice(0, 1)
    .arrayBuffer()
    .then(
      ({ byteLength }) => !!byteLength || !file.size,
      () => false,
    )
/** What was only shown from here comes from the office then. */
const readAgain = async () => {
  const found = new Map((await database.entries(shelf)) as [string, Kept][])
  const renew = async ([path, file]: [string, Kept]) => {
    if ((await isWhole(file)) || kept.get(path) !== file) return
    const again = found.get(path)
    if (again) kept.set(path, again)
    else kept.delete(path)
  }
  await Promise.all([...kept].map(renew))
}
/** Never "nothing": it waits until what was kept has been read, by whichever window, and throws `FileGone` when it isn't there any more. */
export const fileOf = async (path: string): Promise<File> => {
  const before = kept.get(path)
  if (!(await isWhole(before)) && hasDatabases()) {
    const found = await database.get(shelf, path)
    if (found && kept.get(path) === before) kept.set(path, found as Kept)
  }
  const file = (await isWhole(kept.get(path))) && fileAtHand(path)
  if (!file) throw new FileGone(path)
  return file
}

export const dropFile = (path: string) => {
  const file = kept.get(path)
  if (file?.address) URL.revokeObjectURL(file.address)
  kept.delete(path)
  writes.delete(path)
  // Another window may have kept it.
  forget(path)
}

/** Somebody has left this phone: with them goes whatever nothing names any more. */
export const dropUnnamed = async () => {
  await loadFiles()
  const isNamed = naming()
  for (const path of [...kept.keys()]) if (!isNamed(path)) dropFile(path)
}

/** What an img, video or audio element can show: a kept file's object address, any other address as it is. */
export const shown = (path: string | undefined): string => {
  const file = path ? kept.get(path) : undefined
  return file ? (file.address ??= URL.createObjectURL(file.blob)) : isLocal(path) ? '' : (path ?? '')
}

export const readBase64 = async (path: string): Promise<string> => {
  const bytes = new Uint8Array(await (await fileOf(path)).arrayBuffer())
  let text = ''
  for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000))
  return btoa(text)
}
