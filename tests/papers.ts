import { strToU8, zipSync } from 'fflate'

/** Office papers as their programs write them, part by part. */
const package_ = 'http://schemas.openxmlformats.org/package/2006'
const office = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const namespaces = `xmlns:r="${office}" xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" xmlns:pic="http://schemas.openxmlformats.org/drawingml/2006/picture" xmlns:wp="http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing"`

type Parts = Record<string, string | Uint8Array>
const pack = (parts: Parts) =>
  Buffer.from(
    zipSync(
      Object.fromEntries(
        Object.entries(parts).map(([name, part]) => [name, typeof part === 'string' ? strToU8(part) : part]),
      ),
    ),
  )
const relations = (targets: Record<string, string>) =>
  `<Relationships xmlns="${package_}/relationships">${Object.entries(targets)
    .map(([type, target]) => `<Relationship Id="${type}" Type="${office}/${type}" Target="${target}"/>`)
    .join('')}</Relationships>`
const types = (overrides: Record<string, string>) =>
  `<Types xmlns="${package_}/content-types"><Default Extension="xml" ContentType="application/xml"/><Default Extension="png" ContentType="image/png"/>${Object.entries(
    overrides,
  )
    .map(
      ([part, type]) =>
        `<Override PartName="/${part}" ContentType="application/vnd.openxmlformats-officedocument.${type}+xml"/>`,
    )
    .join('')}</Types>`

/** `parts` by what they are to the document: `numbering`, `styles`, `image`. */
export const wordPaper = (
  body: string,
  parts: Partial<Record<string, [name: string, part: string | Uint8Array]>> = {},
) =>
  pack({
    '[Content_Types].xml': types({}),
    '_rels/.rels': relations({ officeDocument: 'word/document.xml' }),
    'word/_rels/document.xml.rels': relations(
      Object.fromEntries(Object.entries(parts).map(([type, part]) => [type, part![0]])),
    ),
    'word/document.xml': `<w:document ${namespaces}><w:body>${body}</w:body></w:document>`,
    ...Object.fromEntries(Object.values(parts).map(part => [`word/${part![0]}`, part![1]])),
  })
export const wordPart = (name: string, inside: string) => `<w:${name} ${namespaces}>${inside}</w:${name}>`

/** Each sheet is the inside of its part; `state` may hide it. */
export const sheetPaper = (
  sheets: { name: string; state?: string; inside: string }[],
  { formats = [] as string[], settings = '', more = {} as Parts } = {},
) => {
  const spreadsheet = 'xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"'
  const escaped = (text: string) => text.replace(/&/g, '&amp;').replace(/"/g, '&quot;').replace(/</g, '&lt;')
  return pack({
    '[Content_Types].xml': types({
      'xl/workbook.xml': 'spreadsheetml.sheet.main',
      'xl/styles.xml': 'spreadsheetml.styles',
      ...Object.fromEntries(sheets.map((_, at) => [`xl/worksheets/sheet${at}.xml`, 'spreadsheetml.worksheet'])),
    }),
    '_rels/.rels': relations({ officeDocument: 'xl/workbook.xml' }),
    'xl/_rels/workbook.xml.rels': `<Relationships xmlns="${package_}/relationships"><Relationship Id="styles" Type="${office}/styles" Target="styles.xml"/>${sheets
      .map((_, at) => `<Relationship Id="r${at}" Type="${office}/worksheet" Target="worksheets/sheet${at}.xml"/>`)
      .join('')}</Relationships>`,
    'xl/workbook.xml': `<workbook ${spreadsheet} xmlns:r="${office}">${settings}<sheets>${sheets
      .map(
        ({ name, state = 'visible' }, at) =>
          `<sheet name="${name}" sheetId="${at + 1}" state="${state}" r:id="r${at}"/>`,
      )
      .join('')}</sheets></workbook>`,
    // The formats follow each other from 1 on.
    'xl/styles.xml': `<styleSheet ${spreadsheet}><numFmts>${formats
      .map((format, at) => `<numFmt numFmtId="${200 + at}" formatCode="${escaped(format)}"/>`)
      .join('')}</numFmts><fills><fill/></fills><cellXfs><xf numFmtId="0"/>${formats
      .map((_, at) => `<xf numFmtId="${200 + at}"/>`)
      .join('')}</cellXfs></styleSheet>`,
    ...Object.fromEntries(
      sheets.map(({ inside }, at) => [
        `xl/worksheets/sheet${at}.xml`,
        `<worksheet ${spreadsheet}>${inside}</worksheet>`,
      ]),
    ),
    ...more,
  })
}
