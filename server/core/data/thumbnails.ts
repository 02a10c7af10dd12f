import { existsSync } from 'node:fs'
import { open, rename } from 'node:fs/promises'
import sharp from 'sharp'
import { concurrencyLimit } from '../jobs/concurrencyLimit'

sharp.concurrency(1)
const [side, quality] = [320, 70]
/** A few bytes can claim to be a picture of any size. */
const largest = 1e8

/** JPEG, PNG, GIF, TIFF, WebP: a drawing of 1 KB or an AVIF of 2, whatever it is called, can hold hours of work. */
const isPhoto = /^(\xff\xd8|\x89PNG|GIF8|II\*\0|MM\0\*|RIFF....WEBP)/s
const startOf = async (path: string) => {
  const file = await open(path)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(16), 0, 16, 0).finally(() => file.close())
  return buffer.toString('latin1', 0, bytesRead)
}

/** One uploader's pictures never take both. */
const inTurn = concurrencyLimit(2, 1)
const under = new Map<string, Promise<string>>()
/** Tried once: it would only take as long again. */
const unreadable = new Set<string>()

const make = async (path: string, small: string, uploader: string) => {
  if (!isPhoto.test(await startOf(path))) return path
  const half = `${small}.half`
  await inTurn(uploader, () =>
    sharp(path, { limitInputPixels: largest })
      .rotate()
      .resize(side, side, { fit: 'cover' })
      .webp({ quality })
      .timeout({ seconds: 5 })
      .toFile(half),
  )
  await rename(half, small)
  return small
}

/** One of the office's own drawings, as a picture. */
export const drawnAsJpeg = (svg: string): Promise<Buffer> => sharp(Buffer.from(svg)).jpeg().toBuffer()

export const thumbnailPath = (path: string) => `${path}.small`

/** Where a picture lies in a size for lists; made when it is first asked for. What can't be read is given whole. */
export const thumbnailOf = async (path: string, uploader: string): Promise<string> => {
  const small = thumbnailPath(path)
  if (unreadable.has(path)) return path
  if (existsSync(small)) return small
  const fail = () => {
    if (unreadable.size > 10_000) unreadable.clear()
    unreadable.add(path)
    return path
  }
  const making = under.get(path) ?? make(path, small, uploader).catch(fail)
  under.set(path, making)
  void making.then(() => under.delete(path))
  return making
}

const tiny = new Map<string, Promise<string | undefined>>()
const mostTiny = 2000

/** A few KB as a data address, for drawings that hold several; undefined of what can't be read. */
export const tinyThumbnail = (path: string, uploader: string) => {
  const known = tiny.get(path)
  if (known) return known
  const making = thumbnailOf(path, uploader)
    .then(small =>
      small === path
        ? undefined
        : inTurn(uploader, () => sharp(small).resize(96, 96, { fit: 'cover' }).webp({ quality }).toBuffer()),
    )
    .then(bytes => bytes && `data:image/webp;base64,${bytes.toString('base64')}`)
    .catch(() => undefined)
  tiny.set(path, making)
  void making.then(made => made ?? tiny.delete(path))
  if (tiny.size > mostTiny) tiny.delete(tiny.keys().next().value!)
  return making
}
