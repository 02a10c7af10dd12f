import { existsSync } from 'node:fs'
import { open, rename } from 'node:fs/promises'
import sharp from 'sharp'

sharp.concurrency(1)
const [side, quality, atOnce] = [320, 70, 2]
/** A few bytes can claim to be a picture of any size. */
const largest = 1e8

/** JPEG, PNG, GIF, TIFF, WebP, HEIF: a drawing of 1 KB, whatever it is called, can copy itself into hours of work. */
const isPhoto = /^(\xff\xd8|\x89PNG|GIF8|II\*\0|MM\0\*|RIFF....WEBP|\0...ftyp)/s
const startOf = async (path: string) => {
  const file = await open(path)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(16), 0, 16, 0).finally(() => file.close())
  return buffer.toString('latin1', 0, bytesRead)
}

const under = new Map<string, Promise<string>>()
const queue: (() => void)[] = []
let busy = 0
const turn = () => (busy < atOnce ? (busy++, undefined) : new Promise<void>(go => queue.push(go)))
const done = () => {
  const next = queue.shift()
  if (next) next()
  else busy--
}

const inTurn = async <T>(work: () => Promise<T>) => {
  await turn()
  try {
    return await work()
  } finally {
    done()
  }
}

const make = async (path: string, small: string) => {
  if (!isPhoto.test(await startOf(path))) return path
  const half = `${small}.half`
  await inTurn(() => sharp(path, { limitInputPixels: largest }).rotate().resize(side, side, { fit: 'cover' }).webp({ quality }).timeout({ seconds: 5 }).toFile(half))
  await rename(half, small)
  return small
}

/** One of the office's own drawings, as a picture. */
export const drawn = (svg: string): Promise<Buffer> => sharp(Buffer.from(svg)).jpeg().toBuffer()

export const smallOf = (path: string) => `${path}.small`

/** Where a picture lies in a size for lists; made when it is first asked for. What can't be read is given whole. */
export const smallPicture = async (path: string): Promise<string> => {
  const small = smallOf(path)
  if (existsSync(small)) return small
  const making = under.get(path) ?? make(path, small).catch(() => path)
  under.set(path, making)
  void making.then(() => under.delete(path))
  return making
}

const tiny = new Map<string, Promise<string | undefined>>()
const mostTiny = 2000

/** A few KB as a data address, for drawings that hold several; undefined of what can't be read. */
export const tinyPicture = (path: string) => {
  const known = tiny.get(path)
  if (known) return known
  const making = smallPicture(path)
    .then(small => (small === path ? undefined : inTurn(() => sharp(small).resize(96, 96, { fit: 'cover' }).webp({ quality }).toBuffer())))
    .then(bytes => bytes && `data:image/webp;base64,${bytes.toString('base64')}`)
    .catch(() => undefined)
  tiny.set(path, making)
  void making.then(made => made ?? tiny.delete(path))
  if (tiny.size > mostTiny) tiny.delete(tiny.keys().next().value!)
  return making
}
