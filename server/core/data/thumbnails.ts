import { existsSync } from 'node:fs'
import { open, rename } from 'node:fs/promises'
import sharp from 'sharp'
import { concurrencyLimit } from '~/model/rules/concurrencyLimit'

sharp.concurrency(1)
const quality = 70
/** Of older pictures, too, which nobody has measured. */
const mostRead = 1e8
/** A phone unpacks a whole picture only up to here. */
const mostUnpacked = 4e6
/** Trying again would take as long, but the office may only have been busy. */
const pause = 10 * 60_000

/** Copies of a picture: cut for a row, or a tile; whole for a bubble, for the width of a page, and for whoever taps on it. */
const copies = {
  row: { width: 160, height: 160, fit: 'cover' },
  small: { width: 320, height: 320, fit: 'cover' },
  chat: { width: 720, height: 900, fit: 'inside', withoutEnlargement: true },
  page: { width: 1080, height: 3600, fit: 'inside', withoutEnlargement: true },
  screen: { width: 2000, height: 2000, fit: 'inside' },
} as const
export type Copy = keyof typeof copies
export const copyNames = Object.keys(copies) as Copy[]
export const copyPaths = (path: string) => copyNames.map(copy => `${path}.${copy}`)

/** JPEG, PNG, GIF, TIFF, WebP: a drawing of 1 KB or an AVIF of 2, whatever it is called, can hold hours of work. */
const isPhoto = /^(\xff\xd8|\x89PNG|GIF8|II\*\0|MM\0\*|RIFF....WEBP)/s
/** AVIF and HEIC: only their size is read. */
const isPacked = /^....ftyp(avi|hei|hev|mif|msf)/s
const startOf = async (path: string) => {
  const file = await open(path)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(26), 0, 26, 0).finally(() => file.close())
  return buffer.toString('latin1', 0, bytesRead)
}

/** How many dots browsers unpack of it, whatever its name says; undefined of what is no picture, or a broken one. */
export const dotsOf = async (path: string): Promise<number | undefined> => {
  const start = await startOf(path)
  if (/^BM.{24}/s.test(start)) {
    const head = Buffer.from(start, 'latin1')
    return Math.abs(head.readInt32LE(18) * head.readInt32LE(22))
  }
  if (!isPhoto.test(start) && !isPacked.test(start)) return
  return sharp(path, { limitInputPixels: false, failOn: 'none' })
    .metadata()
    .then(
      ({ width, height }) => width * height,
      () => undefined,
    )
}

/** One uploader's pictures never take both. */
const inTurn = concurrencyLimit(2, 1)
const under = new Map<string, Promise<string | undefined>>()
const notMade = new Map<string, number>()

/** A copy would stand still. */
const moves = async (path: string) => ((await sharp(path, { failOn: 'none' }).metadata()).pages ?? 1) > 1

const make = async (path: string, copy: Copy, uploader: string) => {
  const isLight = ((await dotsOf(path).catch(() => undefined)) ?? Infinity) <= mostUnpacked
  if (isLight && copy === 'screen') return path
  const whole = isLight ? path : undefined
  const made = `${path}.${copy}`
  if (performance.now() < (notMade.get(made) ?? 0) || !isPhoto.test(await startOf(path))) return whole
  try {
    if (isLight && copies[copy].fit === 'inside' && (await moves(path))) return path
    await inTurn(
      () =>
        sharp(path, { limitInputPixels: mostRead })
          .rotate()
          .resize(copies[copy])
          .webp({ quality })
          .timeout({ seconds: 20 })
          .toFile(`${made}.half`),
      uploader,
    )
    await rename(`${made}.half`, made)
    return made
  } catch {
    if (notMade.size > 10_000) notMade.clear()
    notMade.set(made, performance.now() + pause)
    return whole
  }
}

/** One of the office's own drawings, as a picture. */
export const drawnAsJpeg = (svg: string): Promise<Buffer> => sharp(Buffer.from(svg)).jpeg().toBuffer()

/** Where a copy of a picture lies; made when it is first asked for. A light one may stand for it, a heavy one never. */
export const copyOf = async (path: string, copy: Copy, uploader: string): Promise<string | undefined> => {
  const made = `${path}.${copy}`
  if (existsSync(made)) return made
  const making = under.get(made) ?? make(path, copy, uploader)
  under.set(made, making)
  void making.finally(() => under.delete(made)).catch(() => {})
  return making
}

const tiny = new Map<string, Promise<string | undefined>>()
const mostTiny = 2000

/** 1 KB as a data address, for drawings that hold several; undefined of what can't be read. The app's own pictures have no uploader. */
export const tinyThumbnail = (path: string, uploader?: string) => {
  const known = tiny.get(path)
  if (known) return known
  const shrink = (from: string) =>
    inTurn(() => sharp(from).resize(64, 64, { fit: 'cover' }).webp({ quality }).toBuffer(), uploader)
  const making = (
    uploader === undefined
      ? shrink(path)
      : copyOf(path, 'row', uploader).then(small => (small && small !== path ? shrink(small) : undefined))
  )
    .then(bytes => bytes && `data:image/webp;base64,${bytes.toString('base64')}`)
    .catch(() => undefined)
  tiny.set(path, making)
  void making.then(made => made ?? tiny.delete(path))
  if (tiny.size > mostTiny) tiny.delete(tiny.keys().next().value!)
  return making
}
