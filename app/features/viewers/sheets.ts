import { strFromU8, unzip } from 'fflate'
import { formattedTime } from '~/model/rules/dates'
import { timeOf } from '~/model/rules/meetingTimes'

export interface Sheet {
  name: string
  rows: string[][]
}

const parse = (text: string) => new DOMParser().parseFromString(text || '<x/>', 'application/xml')
const textOf = (bytes: Uint8Array | undefined) => (bytes ? strFromU8(bytes) : '')
/** Some programs put a prefix before each name. */
const all = (node: Element | Document | undefined, name: string) => [...(node?.getElementsByTagNameNS('*', name) ?? [])]
const texts = (node: Element) =>
  all(node, 't')
    .map(part => part.textContent)
    .join('')
const column = (cell: string) =>
  [...cell.replace(/\d+/, '')].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1

/** Formats that every workbook knows by their number: 9 and 10 are rates, 46 sums of hours, the others days and times. */
const builtIn = (id: number) =>
  id === 9
    ? '0%'
    : id === 10
      ? '0.00%'
      : id === 46
        ? '[h]:mm:ss'
        : (id >= 14 && id <= 22) || (id >= 27 && id <= 36) || (id >= 45 && id <= 58 && id !== 48 && id !== 49)
          ? 'y'
          : ''
/** Rates and days are stored as plain numbers: those of days count from the end of 1899, with hours as their fractions. */
export const written = (value: string, format: string) => {
  const number = Number(value)
  const code = format.replace(/"[^"]*"|\[[^\]]*\]|\\./g, '')
  if (!value || isNaN(number)) return value
  if (code.includes('%')) return `${Number((number * 100).toFixed(/\.(0+)%/.exec(code)?.[1].length ?? 0))}%`
  // Sums of hours go on beyond a day.
  if (/\[h+\]/i.test(format)) return timeOf(Math.round(number * 1440))
  if (!/[ymdhs]/i.test(code)) return value
  const [day, time] = formattedTime(Math.round((number - 25569) * 86_400) * 1000).split(' ')
  return [number >= 1 && day, (number < 1 || number % 1) && time.slice(0, 5)].filter(Boolean).join(' ')
}

/** The first elements of a name with all around them closed: a sheet of a hundred thousand rows as a whole holds a phone up for half a minute. */
export const beginning = (text: string, name: string, most: number) => {
  const end = new RegExp(`</([\\w.-]+:)?${name}\\s*>`, 'g')
  for (let at = 0; at < most; at++) if (!end.exec(text)) return text
  const open: string[] = []
  for (const [tag, isEnd, opened] of text.slice(0, end.lastIndex).matchAll(/<(\/?)([\w.:-]+)[^>]*>/g)) {
    if (isEnd) open.pop()
    else if (!tag.endsWith('/>')) open.push(opened)
  }
  return (
    text.slice(0, end.lastIndex) +
    open
      .reverse()
      .map(opened => `</${opened}>`)
      .join('')
  )
}

/** More would hold up a phone. */
export const mostRows = 2000
/** How wide each column is, in em: a long table is drawn in parts, and theirs stand below each other. */
export const widthsOf = (rows: string[][]) => {
  const widths: number[] = []
  for (const row of rows)
    for (const [at, text] of row.entries())
      widths[at] = Math.max(
        widths[at] ?? 0,
        [...text].reduce((sum, letter) => sum + (letter > '\u2e7f' ? 1 : /[A-Z@%]/.test(letter) ? 0.72 : 0.58), 0),
      )
  return widths
}

/** What the cells of a workbook say; other looks and formulas stay behind. */
export const readSheets = async (file: Blob): Promise<Sheet[]> => {
  const bytes = new Uint8Array(await file.arrayBuffer())
  const parts = await new Promise<Record<string, Uint8Array>>((resolve, reject) =>
    unzip(
      bytes,
      { filter: ({ name }) => /^xl\/(workbook|_rels\/|sharedStrings|styles|worksheets\/)/.test(name) },
      (error, found) => (error ? reject(error) : resolve(found)),
    ),
  )
  const styles = parse(textOf(parts['xl/styles.xml']))
  const own = new Map(
    all(styles, 'numFmt').map(it => [it.getAttribute('numFmtId'), it.getAttribute('formatCode') ?? '']),
  )
  const formats = all(all(styles, 'cellXfs')[0], 'xf').map(it => {
    const id = it.getAttribute('numFmtId')
    return own.get(id) ?? builtIn(Number(id))
  })
  // Sheets that were moved or removed leave the numbers of their files out of order.
  const places = new Map(
    all(parse(textOf(parts['xl/_rels/workbook.xml.rels'])), 'Relationship').map(it => [
      it.getAttribute('Id'),
      it.getAttribute('Target') ?? '',
    ]),
  )
  const placeOf = (sheet: Element) =>
    new URL(
      places.get([...sheet.attributes].find(({ localName }) => localName === 'id')?.value ?? null) ?? '',
      'file:///xl/',
    ).pathname.slice(1)
  const sheets = all(parse(textOf(parts['xl/workbook.xml'])), 'sheet').map(sheet => ({
    name: sheet.getAttribute('name') ?? '',
    rows: all(parse(beginning(textOf(parts[placeOf(sheet)]), 'row', mostRows)), 'row')
      .slice(0, mostRows)
      .map(row =>
        all(row, 'c').map(cell => ({
          cell,
          type: cell.getAttribute('t'),
          value: all(cell, 'v')[0]?.textContent ?? '',
        })),
      ),
  }))
  const last = sheets.reduce(
    (most, { rows }) =>
      rows.flat().reduce((most, { type, value }) => (type === 's' ? Math.max(most, Number(value)) : most), most),
    -1,
  )
  const shared = all(parse(beginning(textOf(parts['xl/sharedStrings.xml']), 'si', last + 1)), 'si').map(texts)
  return sheets.map(({ name, rows }) => ({
    name,
    rows: rows.map(row => {
      const cells: string[] = []
      for (const { cell, type, value } of row)
        cells[column(cell.getAttribute('r') ?? 'A1')] =
          type === 's'
            ? shared[Number(value)]
            : type === 'inlineStr'
              ? texts(cell)
              : type && type !== 'n'
                ? value
                : written(value, formats[Number(cell.getAttribute('s'))] ?? '')
      return Array.from(cells, text => text ?? '')
    }),
  }))
}
