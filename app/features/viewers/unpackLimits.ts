import { unzipSync } from 'fflate'

/** A file of some KB may unpack to more than a phone has. */
export const unpacked = (bytes: Uint8Array, most: number, isWanted = (_name: string) => true) => {
  let size = 0
  return unzipSync(bytes, {
    filter({ name, originalSize }) {
      if (!isWanted(name)) return false
      if ((size += originalSize) > most) throw new Error('It unpacks to too much')
      return true
    },
  })
}

/** How many dots a picture has: browsers know before they unpack it. None where it can't be drawn. */
export const dotsOf = (address: string) =>
  new Promise<number>(resolve => {
    const picture = new Image()
    picture.onload = () => resolve(picture.naturalWidth * picture.naturalHeight)
    picture.onerror = () => resolve(0)
    picture.src = address
  })
