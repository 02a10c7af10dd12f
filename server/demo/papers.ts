import type { OrganizationId, UserId } from '~/model/records/ids'
import type { Office } from '../core/office'

/** Readers bring this font along: a page says only what stands where. */
const hex = (text: string) => `<${Buffer.from(text, 'utf16le').swap16().toString('hex')}>`
/** In signs; Latin ones take half the room. */
const widthOf = (text: string) => [...text].reduce((sum, sign) => sum + (sign > '\u024f' ? 1 : 0.5), 0)
/** A sign that no line begins with. */
const closing = /[，。；：、！？）》”]/

const broken = (text: string, most: number) => {
  const lines = ['']
  for (const sign of text) {
    const line = lines.at(-1)!
    if (widthOf(line + sign) > most && !closing.test(sign)) lines.push(sign)
    else lines[lines.length - 1] = line + sign
  }
  return lines
}

const [width, height, margin, size] = [595, 842, 64, 12.5]

/** A printed page as a PDF: a title, paragraphs, and who stands for it at the foot. */
export const paper = (title: string, paragraphs: string[], signed = '海澜演艺有限公司') => {
  const line = (text: string, x: number, y: number, points = size) =>
    `BT /F1 ${points} Tf 1 0 0 1 ${x.toFixed(1)} ${y.toFixed(1)} Tm ${hex(text)} Tj ET`
  const most = (width - 2 * margin) / size
  let y = height - 150
  const text = [
    line(title, (width - widthOf(title) * 20) / 2, height - 96, 20),
    `0.6 w ${margin} ${height - 116} m ${width - margin} ${height - 116} l S`,
  ]
  for (const paragraph of paragraphs) {
    for (const part of broken(paragraph, most)) {
      text.push(line(part, margin, y))
      y -= size * 1.8
    }
    y -= 8
  }
  text.push(line(signed, width - margin - widthOf(signed) * size, Math.min(y - 40, 190)))
  const content = text.join('\n')
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 ${width} ${height}]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>>`,
    `<</Length ${content.length}>>stream\n${content}\nendstream`,
    '<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UCS2-H/DescendantFonts[6 0 R]>>',
    '<</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 2>>/DW 1000/W[1 95 500]/FontDescriptor 7 0 R>>',
    '<</Type/FontDescriptor/FontName/STSong-Light/Flags 6/FontBBox[-25 -254 1000 880]/ItalicAngle 0/Ascent 880/Descent -120/CapHeight 880/StemV 93>>',
  ]
  let page = '%PDF-1.4\n'
  const places = objects.map((object, at) => {
    const place = page.length
    page += `${at + 1} 0 obj${object}endobj\n`
    return `${String(place).padStart(10, '0')} 00000 n \n`
  })
  const all = objects.length + 1
  return Buffer.from(
    `${page}xref\n0 ${all}\n0000000000 65535 f \n${places.join('')}trailer<</Size ${all}/Root 1 0 R>>\nstartxref\n${page.length}\n%%EOF`,
  )
}

/** Hands in files as their owners would. */
export const uploads =
  ({ files }: Office, organizationId: OrganizationId, bizCode = '') =>
  async (userId: UserId, fileName: string, bytes: Buffer | Promise<Buffer>) =>
    files.bring(await bytes, { fileName, bizCode, bizId: '', organizationId, userId })
