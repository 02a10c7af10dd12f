import { strFromU8, unzip } from 'fflate'

export interface Sheet {
  name: string
  rows: string[][]
}

const parse = (bytes: Uint8Array | undefined) => new DOMParser().parseFromString(bytes ? strFromU8(bytes) : '<x/>', 'application/xml')
const texts = (node: Element) => [...node.getElementsByTagName('t')].map(part => part.textContent).join('')
const column = (cell: string) => [...cell.replace(/\d+/, '')].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1

/** More would hold up a phone. */
export const mostRows = 2000
/** What the cells of a workbook say; looks and formulas stay behind. */
export const readSheets = async (file: Blob): Promise<Sheet[]> => {
  const bytes = new Uint8Array(await file.arrayBuffer())
  const parts = await new Promise<Record<string, Uint8Array>>((resolve, reject) =>
    unzip(bytes, { filter: ({ name }) => /^xl\/(workbook|sharedStrings|worksheets\/)/.test(name) }, (error, found) => (error ? reject(error) : resolve(found))),
  )
  const shared = [...parse(parts['xl/sharedStrings.xml']).getElementsByTagName('si')].map(texts)
  const names = [...parse(parts['xl/workbook.xml']).getElementsByTagName('sheet')].map(sheet => sheet.getAttribute('name') ?? '')
  return names.map((name, at) => ({
    name,
    rows: [...parse(parts[`xl/worksheets/sheet${at + 1}.xml`]).getElementsByTagName('row')].slice(0, mostRows).map(row => {
      const cells: string[] = []
      for (const cell of row.getElementsByTagName('c')) {
        const value = cell.getElementsByTagName('v')[0]?.textContent ?? ''
        const type = cell.getAttribute('t')
        cells[column(cell.getAttribute('r') ?? 'A1')] = type === 's' ? shared[Number(value)] : type === 'inlineStr' ? texts(cell) : value
      }
      return Array.from(cells, text => text ?? '')
    }),
  }))
}
