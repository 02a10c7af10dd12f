const tints = ['#C4934A', '#4C7DD9', '#3C9D72', '#D96459', '#8067C9', '#2E9AA8', '#B5703C', '#5B7F95']

const escape = (text: string) => text.replace(/[&<>"']/g, letter => `&#${letter.charCodeAt(0)};`)

const han = /\p{Script=Han}/u

/** The last two characters of a Chinese name, the initials of any other. */
const short = (name: string) => {
  // What stands in brackets is a note, behind the dot the father's name.
  const own = name.replace(/[（(【[].*?[）)】\]]/g, ' ').trim() || name
  const word = own
    .replace(/(?<=\p{Script=Han})\s+(?=\p{Script=Han})/gu, '')
    .match(/[\p{L}\p{N}]+/gu)
    ?.find(part => han.test(part))
  if (word) return [...word].slice(-2).join('')
  return own
    .trim()
    .split(/\s+/)
    .slice(0, 2)
    .map(part => [...part][0] ?? '')
    .join('')
    .toUpperCase()
}

const tint = (name: string) =>
  tints[[...name].reduce((sum, letter) => (sum * 31 + letter.codePointAt(0)!) >>> 0, 7) % tints.length]

const face = (name: string, size: number) =>
  `<rect width="${size}" height="${size}" fill="${tint(name)}"/><text x="50%" y="51%" text-anchor="middle" dominant-baseline="central" fill="#fff" font-family="sans-serif" font-size="${size * 0.36}">${escape(short(name))}</text>`

export const namePortrait = (name: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="128" height="128" viewBox="0 0 128 128">${face(name, 128)}</svg>`

export interface Tile {
  /** A data address. */
  picture?: string
  name: string
}

/** Up to nine members side by side. */
export const groupPortrait = (tiles: Tile[]) => {
  const size = 128
  const gap = 4
  const columns = tiles.length > 4 ? 3 : tiles.length > 1 ? 2 : 1
  const rows = Math.ceil(tiles.length / columns) || 1
  const side = (size - gap * (columns + 1)) / columns
  const top = (size - rows * side - (rows - 1) * gap) / 2
  const drawn = tiles.map(({ picture, name }, at) => {
    const row = Math.floor(at / columns)
    const inRow = row === rows - 1 ? tiles.length - row * columns : columns
    const x = (size - inRow * side - (inRow - 1) * gap) / 2 + (at % columns) * (side + gap)
    const inside = picture
      ? `<image href="${picture}" width="${side}" height="${side}" preserveAspectRatio="xMidYMid slice"/>`
      : face(name, side)
    return `<svg x="${x}" y="${top + row * (side + gap)}" width="${side}" height="${side}">${inside}</svg>`
  })
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 ${size} ${size}"><rect width="100%" height="100%" fill="#ddd8cf"/>${drawn.join('')}</svg>`
}
