import { strFromU8, unzip } from 'fflate'
import { formattedTime } from '~/model/rules/days'
import { timeOf } from '~/model/rules/slots'

export interface Sheet {
  name: string
  rows: string[][]
}

const parse = (bytes: Uint8Array | undefined) => new DOMParser().parseFromString(bytes ? strFromU8(bytes) : '<x/>', 'application/xml')
/** Some programs put a prefix before each name. */
const all = (node: Element | Document | undefined, name: string) => [...(node?.getElementsByTagNameNS('*', name) ?? [])]
const texts = (node: Element) => all(node, 't').map(part => part.textContent).join('')
const column = (cell: string) => [...cell.replace(/\d+/, '')].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1

/** Formats that every workbook knows by their number: 9 and 10 are rates, 46 sums of hours, the others days and times. */
const builtIn = (id: number) => (id === 9 ? '0%' : id === 10 ? '0.00%' : id === 46 ? '[h]:mm:ss' : (id >= 14 && id <= 22) || (id >= 27 && id <= 36) || (id >= 45 && id <= 58 && id !== 48 && id !== 49) ? 'y' : '')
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

/** More would hold up a phone. */
export const mostRows = 2000
/** What the cells of a workbook say; other looks and formulas stay behind. */
export const readSheets = async (file: Blob): Promise<Sheet[]> => {
  const bytes = new Uint8Array(await file.arrayBuffer())
  const parts = await new Promise<Record<string, Uint8Array>>((resolve, reject) =>
    unzip(bytes, { filter: ({ name }) => /^xl\/(workbook|_rels\/|sharedStrings|styles|worksheets\/)/.test(name) }, (error, found) => (error ? reject(error) : resolve(found))),
  )
  const shared = all(parse(parts['xl/sharedStrings.xml']), 'si').map(texts)
  const styles = parse(parts['xl/styles.xml'])
  const own = new Map(all(styles, 'numFmt').map(it => [it.getAttribute('numFmtId'), it.getAttribute('formatCode') ?? '']))
  const formats = all(all(styles, 'cellXfs')[0], 'xf').map(it => {
    const id = it.getAttribute('numFmtId')
    return own.get(id) ?? builtIn(Number(id))
  })
  // Sheets that were moved or removed leave the numbers of their files out of order.
  const places = new Map(all(parse(parts['xl/_rels/workbook.xml.rels']), 'Relationship').map(it => [it.getAttribute('Id'), it.getAttribute('Target') ?? '']))
  const placeOf = (sheet: Element) => new URL(places.get([...sheet.attributes].find(({ localName }) => localName === 'id')?.value ?? null) ?? '', 'file:///xl/').pathname.slice(1)
  return all(parse(parts['xl/workbook.xml']), 'sheet').map(sheet => ({
    name: sheet.getAttribute('name') ?? '',
    rows: all(parse(parts[placeOf(sheet)]), 'row').slice(0, mostRows).map(row => {
      const cells: string[] = []
      for (const cell of all(row, 'c')) {
        const value = all(cell, 'v')[0]?.textContent ?? ''
        const type = cell.getAttribute('t')
        cells[column(cell.getAttribute('r') ?? 'A1')] = type === 's' ? shared[Number(value)] : type === 'inlineStr' ? texts(cell) : type && type !== 'n' ? value : written(value, formats[Number(cell.getAttribute('s'))] ?? '')
      }
      return Array.from(cells, text => text ?? '')
    }),
  }))
}
