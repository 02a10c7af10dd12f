import { type CellObject, read, type WorkSheet } from '@e965/xlsx'
import { strFromU8, strToU8, zipSync } from 'fflate'
import { format, isDateFormat } from 'numfmt'
import { unpacked } from './unpackLimits'

/** What others lie under, because they are merged, is left out. */
export interface Cell {
  text: string
  wide?: number
  high?: number
}
export interface Sheet {
  name: string
  /** Of each column, in em. */
  widths: number[]
  /** A long table is drawn in parts. */
  parts: Cell[][][]
  isCut: boolean
}

/** More would hold up a phone: the last is for letters, with some for each cell. */
const [mostRows, mostColumns, mostText] = [2000, 200, 3_000_000]
/** Rows that a filter hides stand between the others. */
const mostRead = 5000
export const partSize = 50
const mostUnpacked = 100_000_000
const widest = 16

/** The reader goes wherever a sheet leads, through a billion columns, too: only its first rows and no links are given to it. */
const tamed = (text: string) => {
  const rows = /<\/(?:[\w.-]+:)?row\s*>/g
  for (let at = 0; at < mostRead && rows.exec(text); at++);
  const end = text.search(/<\/(?:[\w.-]+:)?sheetData\s*>/)
  const kept = rows.lastIndex && end > rows.lastIndex ? text.slice(0, rows.lastIndex) + text.slice(end) : text
  return kept
    .replace(/<(?:[\w.-]+:)?hyperlink\b[^>]*>/g, '')
    .replace(/<(?:[\w.-]+:)?col\b[^>]*>/g, column => column.replace(/\d{4,}/g, '999'))
}
const isZip = (bytes: Uint8Array) => strFromU8(bytes.subarray(0, 2)) === 'PK'
const isOldBook = (bytes: Uint8Array) => bytes[0] === 0xd0 && bytes[1] === 0xcf
/** In bytes: office programs write no more than 32,767 letters into a cell. */
const longestText = 200_000
const isEndless = (part: Uint8Array) => {
  for (let [at, next] = [0, 0]; at < part.length; at = next) {
    next = part.indexOf(60, at + 1)
    if (next < 0) next = part.length
    if (next - at > longestText) return true
  }
  return false
}
const repacked = (bytes: Uint8Array) => {
  const parts = unpacked(bytes, mostUnpacked, name =>
    /^(?!.*(worksheets\/_rels|pivot|external|drawings|charts)).*\.(xml|rels)$/i.test(name),
  )
  for (const [name, part] of Object.entries(parts)) {
    // Of queries, which nobody reads here, or made to fill a phone.
    if (isEndless(part)) delete parts[name]
    // A book may keep its sheets anywhere. No program writes a longer format, and each cell would be as long.
    else parts[name] = strToU8(tamed(strFromU8(part)).replace(/formatCode="[^"]{1000,}"/g, 'formatCode="General"'))
  }
  return zipSync(parts, { level: 0 })
}

const how = { locale: 'zh-CN', nbsp: false }
const day = 'yyyy"年"m"月"d"日"'
/** As its author's program shows it. */
const textOf = ({ t: type, v: value, w: written = '', z, f: formula }: CellObject, is1904: boolean) => {
  // Programs that write sheets for others leave the working out to whoever opens them.
  if (type === 'z') return formula ? `=${formula}` : ''
  if (value === undefined || type === 'e') return written
  if (type === 'b') return value ? 'TRUE' : 'FALSE'
  // Days that only Chinese programs know by their number have no format here.
  const code = String(z ?? (/^\d+\/\d+\/\d+$/.test(written) ? day : ''))
  if (!code) return written.trim()
  // General shortens long numbers, which a phone's column needn't.
  if (code === 'General' && Number.isInteger(value)) return String(value)
  const pattern = code
    .replace(/^m\/d\/yy\b/, 'yyyy/m/d')
    .replace('上午/下午', 'AM/PM')
    .replace(/"[^"]*"|\\.|!/g, part => (part === '!' ? '\\' : part))
  const number = typeof value === 'number' && is1904 && isDateFormat(pattern) ? value + 1462 : value
  try {
    return format(pattern, number, how).trim()
  } catch {
    return String(value)
  }
}

const widthOf = (text: string) =>
  Math.max(
    ...text
      .split('\n')
      .map(line =>
        [...line].reduce((sum, letter) => sum + (letter > '\u2e7f' ? 1 : /[A-Z@%]/.test(letter) ? 0.72 : 0.58), 0),
      ),
  )

/** Where each row or column stands once the hidden ones are gone. */
const places = (count: number, all: ({ hidden?: boolean } | undefined)[] = []) => {
  const places = [0]
  for (let at = 0; at < count; at++) places.push(places[at] + (all[at]?.hidden ? 0 : 1))
  return places
}

const lastOf = (row: CellObject[] = []) => {
  let last = Math.min(row.length, mostColumns)
  while (last && !row[last - 1]) last--
  return last
}

const widthsOf = (rows: Cell[][], count: number) => {
  const widths = Array<number>(count).fill(0)
  const merged: [at: number, cell: Cell][] = []
  for (const row of rows)
    row.forEach((cell, at) => {
      if (cell.wide! > 1) merged.push([at, cell])
      else widths[at] = Math.max(widths[at], Math.min(widest, widthOf(cell.text)))
    })
  for (const [at, { text, wide = 1 }] of merged) {
    const missing = Math.min(widest, widthOf(text)) - widths.slice(at, at + wide).reduce((sum, width) => sum + width, 0)
    if (missing > 0) for (let column = at; column < at + wide; column++) widths[column] += missing / wide
  }
  return widths
}

/** What somebody sees who opens it in an office program: nothing that is hidden, and of formulas what they come to. */
export const readBook = (bytes: Uint8Array): Sheet[] => {
  if (!isZip(bytes) && !isOldBook(bytes)) throw new Error('No workbook')
  const book = read(isZip(bytes) ? repacked(bytes) : bytes, {
    type: 'array',
    dense: true,
    cellStyles: true,
    cellNF: true,
    cellHTML: false,
    sheetRows: mostRead,
  })
  let room = mostText
  const textAt = (sheet: WorkSheet, row: number, column: number) => {
    const cell: CellObject | undefined = sheet['!data']?.[row]?.[column]
    const text = cell ? textOf(cell, !!book.Workbook?.WBProps?.date1904) : ''
    room -= 50 + text.length
    return text
  }
  const drawn = (name: string): Sheet => {
    const sheet = book.Sheets[name]
    const data: (CellObject[] | undefined)[] = sheet['!data'] ?? []
    const width = data.reduce((most, row) => Math.max(most, lastOf(row)), 0)
    const [rowPlaces, columnPlaces] = [places(data.length, sheet['!rows']), places(width, sheet['!cols'])]
    const columns = [...Array(width).keys()].filter(at => columnPlaces[at + 1] > columnPlaces[at])
    const rows: Cell[][] = []
    for (let at = 0; at < data.length && rows.length < mostRows && room > 0; at++)
      if (rowPlaces[at + 1] > rowPlaces[at]) rows.push(columns.map(column => ({ text: textAt(sheet, at, column) })))

    for (const { s: first, e: last } of sheet['!merges'] ?? []) {
      const [top, bottom] = [first.r, last.r + 1].map(at => Math.min(rowPlaces[Math.min(at, data.length)], rows.length))
      const [left, right] = [first.c, last.c + 1].map(at => columnPlaces[Math.min(at, width)])
      const text = textAt(sheet, first.r, first.c)
      for (let row = top; row < bottom && left < right; row++) {
        for (let column = left; column < right; column++) delete rows[row][column]
        const high = Math.min(bottom - row, partSize - (row % partSize))
        if (row === top || row % partSize === 0)
          rows[row][left] = { text: row === top ? text : '', wide: right - left, high }
      }
    }
    return {
      name,
      widths: widthsOf(rows, columns.length),
      parts: Array.from({ length: Math.ceil(rows.length / partSize) }, (_, part) =>
        rows.slice(part * partSize, (part + 1) * partSize).map(row => row.filter(Boolean)),
      ),
      isCut:
        rows.length < rowPlaces[data.length] ||
        data.length >= mostRead ||
        data.some(row => row && row.length > mostColumns),
    }
  }
  return book.SheetNames.filter((_, at) => !book.Workbook?.Sheets?.[at]?.Hidden).map(drawn)
}
