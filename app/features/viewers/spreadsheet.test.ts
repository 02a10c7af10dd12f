/*
 * Builds small workbooks with `sheetPaper`, reads them with `readBook` and compares what `shown`
 * makes of the result: the sheets, their rows and the texts of the cells. The parts of a sheet are
 * joined there, so only the last test, which calls `readBook` itself, sees where a table is
 * divided.
 */
import { read, write } from '@e965/xlsx'
import { expect, test } from 'vitest'
import { sheetPaper } from '~/tests/papers'
import { partSize, readBook } from './spreadsheet'

const text = (text: string) => `<c t="inlineStr"><is><t>${text}</t></is></c>`
/**
 * Strings become inline texts and numbers plain values. No cell bears an address, so its place in
 * the row decides its column.
 */
const row = (...cells: (string | number)[]) =>
  `<row>${cells.map(cell => (typeof cell === 'string' ? text(cell) : `<c><v>${cell}</v></c>`)).join('')}</row>`
const data = (...rows: string[]) => `<sheetData>${rows.join('')}</sheetData>`
/** The texts of all rows; merged cells with how far they go. */
const shown = (bytes: Uint8Array) =>
  readBook(bytes).map(({ parts }) =>
    parts
      .flat()
      .map(cells => cells.map(({ text, wide = 1, high = 1 }) => (wide * high > 1 ? `${text}(${wide}x${high})` : text))),
  )

// In `0!.0,"万"` the comma divides by a thousand and the `!` makes the point a mere sign: 123456
// becomes 123, then 12.3万. A format that can't be read leaves the number as it is.
test.each([
  // How it is stored, the format, and what its author sees.
  ['0.30000000000000004', 'General', '0.3'],
  ['6901234567892', 'General', '6901234567892'],
  ['8123.4500000000007', '#,##0.00', '8,123.45'],
  ['12345.678901', '¥#,##0.00', '¥12,345.68'],
  ['12345.678901', '_ "¥"* #,##0.00_ ;_ "¥"* -#,##0.00_ ', '¥12,345.68'],
  ['123456', '0!.0,"万"', '12.3万'],
  ['138', '00000', '00138'],
  ['0.66666', '0.00%', '66.67%'],
  ['-5', '[Red]0.00;[Red]-0.00', '-5.00'],
  ['46381', '[$-804]aaaa;@', '星期五'],
  ['46381', 'yyyy"年"m"月"d"日"', '2026年12月25日'],
  ['46381.375', 'yyyy\\-mm\\-dd hh:mm', '2026-12-25 09:00'],
  ['0.75', '上午/下午h"时"', '下午6时'],
  ['1.6875', '[h]:mm', '40:30'],
  ['46381', 'nonsense[', '46381'],
])('%s in a cell of the format %s reads %s', (value, format, read) => {
  // Style 1 is the first of `formats`; a cell without `s` has none of them.
  const inside = data(`<row><c s="1"><v>${value}</v></c></row>`)
  expect(shown(sheetPaper([{ name: '一', inside }], { formats: [format] }))).toEqual([[[read]]])
})

test('what its author hid stays hidden, whatever is merged across it', () => {
  const inside = `<cols><col min="2" max="2" width="9" hidden="1"/></cols>${data(
    row('十二月值班表'),
    row('日期', '底薪', '姓名', '电话'),
    row('一日', 9000, '马骏', 1),
    '<row hidden="1"><c><v>7</v></c></row>',
    row('二日', 9100, '', 2),
  )}<mergeCells><mergeCell ref="A1:D1"/><mergeCell ref="C3:C5"/></mergeCells>`
  const book = [
    { name: '值班', inside },
    { name: '工资', state: 'hidden', inside },
    { name: '底稿', state: 'veryHidden', inside },
  ]
  // Column B is hidden, so A1:D1 is three wide; the fourth row is hidden, so C3:C5 is two high.
  // The empty name in the last row lies under that cell and is left out.
  const rows = [['十二月值班表(3x1)'], ['日期', '姓名', '电话'], ['一日', '马骏(1x2)', '1'], ['二日', '2']]
  expect(shown(sheetPaper(book))).toEqual([rows])
  // The title takes no more than its columns have.
  const [first, ...others] = readBook(sheetPaper(book))[0].widths
  // The title needs 6 em, and its three columns have 2 em each from their own texts, so nothing is
  // added to them.
  expect(first).toBeLessThan(4)
  expect(others).toHaveLength(2)
})

test('books of the older kind read the same', () => {
  const inside = `${data(row('值班表'), row('姓名', '日期'), `<row>${text('马骏')}<c s="1"><v>46381</v></c></row>`)}<mergeCells><mergeCell ref="A1:B1"/></mergeCells>`
  const book = sheetPaper([{ name: '值班', inside }], { formats: ['yyyy"年"m"月"d"日"'] })
  // `cellNF` keeps the formats, without which the day would be written as a bare number. The
  // result isn't a zip, so `readBook` gives it to the reader without repacking it.
  const old = write(read(book, { cellNF: true }), { type: 'array', bookType: 'xls' })
  expect(shown(new Uint8Array(old))).toEqual([[['值班表(2x1)'], ['姓名', '日期'], ['马骏', '2026年12月25日']]])
})

test('what a book holds beside its sheets, such as long queries, keeps nobody from reading them', () => {
  // 300,000 letters without a new tag are over `longestText`, so the part is dropped before the
  // workbook is read.
  const more = { 'customXml/item1.xml': `<DataMashup>${'x'.repeat(3e5)}</DataMashup>` }
  expect(shown(sheetPaper([{ name: '一', inside: data(row('马骏', 3)) }], { more }))).toEqual([[['马骏', '3']]])
})

test('days count from 1904 in books of old Macs; true and false are words', () => {
  const inside = data(
    '<row><c s="1"><v>44919</v></c><c><v>44919</v></c><c t="b"><v>1</v></c><c t="e"><v>#N/A</v></c></row>',
  )
  const book = sheetPaper([{ name: '一', inside }], {
    formats: ['yyyy-mm-dd'],
    settings: '<workbookPr date1904="1"/>',
  })
  // 44919 + 1462 = 46381, the same day counted from 1900. Its neighbour has no format for days and
  // must not be moved.
  expect(shown(book)).toEqual([[['2026-12-25', '44919', 'TRUE', '#N/A']]])
})

test('a formula that nobody has worked out yet stands there itself', () => {
  // Only a formula without a stored value is shown as such; the other shows its 4.
  const inside = data('<row><c><v>2</v></c><c><f>SUM(A1:A1)</f></c><c><f>A1*2</f><v>4</v></c></row>')
  expect(shown(sheetPaper([{ name: '一', inside }]))).toEqual([[['2', '=SUM(A1:A1)', '4']]])
})

test('a long table comes in parts, with merged cells cut at their edges, and says where it ends', () => {
  const rows = Array.from({ length: 2100 }, (_, at) => row('技术部', at))
  // The merged cell ends at row 52: 50 rows fall into the first part, and an empty cell carries
  // the other 2 into the second.
  const inside = `${data(...rows)}<mergeCells><mergeCell ref="A1:A${partSize + 2}"/></mergeCells>`
  const [{ parts, isCut }] = readBook(sheetPaper([{ name: '一', inside }]))
  // Of 2100 rows 2000 are kept, which makes 40 parts of 50 and sets `isCut`.
  expect(parts.map(part => part.length)).toEqual(Array(2000 / partSize).fill(partSize))
  expect([parts[0][0][0], parts[1][0][0], isCut]).toEqual([
    { text: '技术部', wide: 1, high: partSize },
    { text: '', wide: 1, high: 2 },
    true,
  ])
})
