import { zipSync } from 'fflate'
import { mostDots } from '~/model/rules/fileKinds'
import { fetchCode } from '~/app/frame/appVersion'
import { dotsOf, unpacked } from './limits'

const how = { ignoreWidth: true, breakPages: false, renderAltChunks: false, inWrapper: false }
const pictures = 'img, div:has(> img)'
/** The margins of a sheet of paper leave no room for text on a phone; what is wider than that scrolls. */
const ownStyle = `
  section { padding: 16px !important; overflow-x: auto !important }
  ${pictures} { max-width: 100% }`

/** Some 400 pages; a phone stands still while it draws them. */
const mostTags = 300_000
const tagsIn = (part: Uint8Array) => {
  let tags = 0
  for (let at = part.indexOf(60); at >= 0; at = part.indexOf(60, at + 1)) tags++
  return tags
}

/** As it came, without pictures that no phone could unpack. */
const harmless = async (file: Blob) => {
  const parts = unpacked(new Uint8Array(await file.arrayBuffer()), 100_000_000)
  let tags = 0
  for (const [name, part] of Object.entries(parts)) {
    const address = URL.createObjectURL(new Blob([part as Uint8Array<ArrayBuffer>]))
    const dots = await dotsOf(address)
    URL.revokeObjectURL(address)
    if (dots > mostDots) delete parts[name]
    if (!dots && (tags += tagsIn(part)) > mostTags) throw new Error('It is too long')
  }
  return new Blob([zipSync(parts, { level: 0 }) as Uint8Array<ArrayBuffer>])
}

/** Its styles are those of a stranger: they end at the edge of the document. */
export const drawWord = async (file: Blob, place: HTMLElement) => {
  const { parseAsync, renderDocument } = await fetchCode(() => import('docx-preview'))
  const parts = await renderDocument(await parseAsync(await harmless(file), how), how)
  for (const part of parts) {
    // Within a shadow there is no root: numbers would all begin anew.
    if (part instanceof HTMLStyleElement) part.textContent = part.textContent!.replaceAll(':root', ':host')
    // A picture that is wider than the phone gets smaller as a whole.
    if (part instanceof HTMLElement)
      for (const { style } of part.querySelectorAll<HTMLElement>(pictures))
        if (style.width && style.height)
          Object.assign(style, {
            aspectRatio: `${parseFloat(style.width)} / ${parseFloat(style.height)}`,
            height: 'auto',
          })
  }
  place
    .appendChild(document.createElement('div'))
    .attachShadow({ mode: 'open' })
    .append(...parts, Object.assign(document.createElement('style'), { textContent: ownStyle }))
}
