import { existsSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import sharp from 'sharp'

sharp.concurrency(1)
// A drawing of 1 KB can copy itself into hours of work: such files are given whole.
const drawings = { operation: ['VipsForeignLoadSvg', 'VipsForeignLoadPdf'] }
sharp.block(drawings)
let drawing: Promise<unknown> = Promise.resolve()
/** One of the office's own, as a picture. */
export const drawn = (svg: string): Promise<Buffer> => {
  const one = drawing.then(async () => {
    sharp.unblock(drawings)
    return sharp(Buffer.from(svg)).jpeg().toBuffer().finally(() => sharp.block(drawings))
  })
  drawing = one.catch(() => {})
  return one
}
const [side, quality, atOnce] = [320, 70, 2]
/** A few bytes can claim to be a picture of any size. */
const largest = 1e8

const under = new Map<string, Promise<string>>()
const queue: (() => void)[] = []
let busy = 0
const turn = () => (busy < atOnce ? (busy++, undefined) : new Promise<void>(go => queue.push(go)))
const done = () => {
  const next = queue.shift()
  if (next) next()
  else busy--
}

const make = async (path: string, small: string) => {
  await turn()
  try {
    const half = `${small}.half`
    await sharp(path, { limitInputPixels: largest }).rotate().resize(side, side, { fit: 'cover' }).webp({ quality }).timeout({ seconds: 5 }).toFile(half)
    await rename(half, small)
    return small
  } finally {
    done()
  }
}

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
