/** Reads what a film in fragments is made of, as it comes: its head, then pieces of which some begin with a whole picture. */

interface Box {
  type: string
  /** Behind its size and name. */
  from: number
  to: number
}
const boxesIn = (bytes: Buffer, from = 0, to = bytes.length) => {
  const found: Box[] = []
  for (let at = from; at + 8 <= to;) {
    const size = bytes.readUInt32BE(at)
    if (size < 8 || at + size > to) break
    found.push({ type: bytes.toString('latin1', at + 4, at + 8), from: at + 8, to: at + size })
    at += size
  }
  return found
}
const find = (
  bytes: Buffer,
  path: string[],
  { from = 0, to = bytes.length }: { from?: number; to?: number } = {},
): Box | undefined => {
  const box = boxesIn(bytes, from, to).find(({ type }) => type === path[0])
  return !box || path.length === 1 ? box : find(bytes, path.slice(1), { from: box.from, to: box.to })
}

const isDependent = 0x10000
/** Does the picture track begin this fragment with a picture that needs no other one? */
const beginsWhole = (moof: Buffer) => {
  const traf = find(moof, ['moof', 'traf'])
  if (!traf) return false
  const tfhd = find(moof, ['tfhd'], { from: traf.from, to: traf.to })!
  // A slow picture leaves some to the sound alone.
  if (moof.readUInt32BE(tfhd.from + 4) !== 1) return false
  const trun = find(moof, ['trun'], { from: traf.from, to: traf.to })
  if (!trun) return false
  const runs = moof.readUInt32BE(trun.from) & 0xffffff
  const own = trun.from + 8 + (runs & 1 ? 4 : 0)
  if (runs & 4) return !(moof.readUInt32BE(own) & isDependent)
  if (runs & 0x400) return !(moof.readUInt32BE(own + (runs & 0x100 ? 4 : 0) + (runs & 0x200 ? 4 : 0)) & isDependent)
  const defaults = moof.readUInt32BE(tfhd.from) & 0xffffff
  if (!(defaults & 0x20)) return false
  const at =
    tfhd.from + 8 + (defaults & 1 ? 8 : 0) + (defaults & 2 ? 4 : 0) + (defaults & 8 ? 4 : 0) + (defaults & 0x10 ? 4 : 0)
  return !(moof.readUInt32BE(at) & isDependent)
}

/** As browsers want to hear it before they take a film. */
export const typeOf = (head: Buffer) => {
  const at = head.indexOf('avcC')
  const picture = at < 0 ? '' : `avc1.${head.toString('hex', at + 5, at + 8)}`
  const sound = head.includes('mp4a') ? ',mp4a.40.2' : ''
  return picture && `video/mp4; codecs="${picture}${sound}"`
}

export interface Fragment {
  bytes: Buffer
  isWhole: boolean
}

/** No camera's piece is so large: what says so is no film. */
const largest = 20_000_000

/** Answers false when the film can't go on. */
export const openFragments = (onHead: (head: Buffer) => void, onFragment: (fragment: Fragment) => void) => {
  /** What has come of the box that is under way; joined once all of it is there. */
  let chunks: Buffer[] = []
  let [come, wanted] = [0, 8]
  let head: Buffer[] | undefined = []
  let moof: Buffer | undefined
  return (chunk: Buffer): boolean => {
    chunks.push(chunk)
    come += chunk.length
    if (come < wanted) return true
    let rest = Buffer.concat(chunks)
    wanted = 8
    while (rest.length >= 8) {
      const size = rest.readUInt32BE(0)
      if (size < 8 || size > largest) return false
      if (rest.length < size) {
        wanted = size
        break
      }
      const [box, type] = [rest.subarray(0, size), rest.toString('latin1', 4, 8)]
      rest = rest.subarray(size)
      if (type === 'moof') moof = box
      else if (type === 'mdat' && moof) {
        onFragment({ bytes: Buffer.concat([moof, box]), isWhole: beginsWhole(moof) })
        moof = undefined
      } else if (head) {
        head.push(box)
        if (type !== 'moov') continue
        onHead(Buffer.concat(head))
        head = undefined
      }
    }
    chunks = [rest]
    come = rest.length
    return true
  }
}
