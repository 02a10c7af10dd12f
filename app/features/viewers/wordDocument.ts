import { zipSync } from 'fflate'
import { mostDots } from '~/model/rules/fileKinds'
import { fetchCode } from '~/app/frame/appVersion'
import { reportFault } from '~/app/frame/appFaults'
import { countClauses } from './numberedClauses'
import { dotsOf, unpacked } from './unpackLimits'
import { drawNear } from './drawNear'
import { withSigns } from './symbolFonts'

const how = { ignoreWidth: true, breakPages: false, renderAltChunks: false, inWrapper: false }
const circles = [...'①②③④⑤⑥⑦⑧⑨⑩⑪⑫⑬⑭⑮⑯⑰⑱⑲⑳'].join(' ')
/** The margins of a sheet of paper leave no room for text on a phone; what is wider than that scrolls, and no figure is broken. Chinese letters fill a single line to its edges. */
const ownStyle = `
  :host { --width: calc(min(100vw, 768px) - 32px) }
  section { padding: 16px !important; overflow-x: auto !important; word-break: normal }
  header, footer { margin: 0 !important; min-height: 0 !important }
  span { line-height: 1.35 }
  td { min-width: 2em }
  div:has(> img, > canvas) { max-width: 100% }
  img, canvas { max-width: var(--width) }
  @counter-style decimalEnclosedCircle { system: fixed; symbols: ${circles} }
  @counter-style decimalEnclosedCircleChinese { system: extends decimalEnclosedCircle }`

/** Some 400 pages; a phone stands still while it draws them. Letters are counted in bytes. */
const [mostTags, mostText] = [300_000, 5_000_000]
/** A tag may hold text, too. */
const longestTag = 1000
const weightOf = (part: Uint8Array) => {
  let [tags, text, end] = [0, 0, 0]
  for (let at = part.indexOf(60); at >= 0; at = part.indexOf(60, end)) {
    const before = end
    end = part.indexOf(62, at) + 1 || part.length
    tags++
    text += at - before + Math.max(0, end - at - longestTag)
  }
  return { tags, text }
}

/** As it came, without pictures that no phone could unpack. */
const harmless = async (file: Blob) => {
  const parts = unpacked(new Uint8Array(await file.arrayBuffer()), 100_000_000)
  let [tags, text] = [0, 0]
  for (const [name, part] of Object.entries(parts)) {
    const address = URL.createObjectURL(new Blob([part as Uint8Array<ArrayBuffer>]))
    const dots = await dotsOf(address)
    URL.revokeObjectURL(address)
    if (dots > mostDots) delete parts[name]
    if (dots) continue
    const weight = weightOf(part)
    tags += weight.tags
    if (name.endsWith('.xml')) text += weight.text
    if (tags > mostTags || text > mostText) throw new Error('It is too long')
  }
  return new Blob([zipSync(parts, { level: 0 }) as Uint8Array<ArrayBuffer>])
}

const fontOf = ({ fontFamily }: CSSStyleDeclaration) => fontFamily.split(',')[0].replaceAll('"', '')

/** More dots than these a phone can't hold at once: then it unpacks one picture after the other, and keeps of each what it shows. */
const mostHeld = 2 * mostDots
const tamePictures = async (elements: HTMLElement[]) => {
  const pictures = elements.flatMap(element => [...element.querySelectorAll('img')])
  let dots = 0
  for (const { src } of pictures) dots += await dotsOf(src)
  const addresses = new Map<HTMLCanvasElement, string>()
  if (dots > mostHeld)
    for (const picture of pictures) {
      const canvas = document.createElement('canvas')
      canvas.style.cssText = picture.style.cssText
      addresses.set(canvas, picture.src)
      picture.replaceWith(canvas)
    }
  let last: Promise<unknown> = Promise.resolve()
  const draw = async (canvas: HTMLCanvasElement, far: AbortSignal, sharpness: number) => {
    if (far.aborted) return
    const bitmap = await createImageBitmap(await (await fetch(addresses.get(canvas)!)).blob())
    const { clientWidth, clientHeight } = canvas
    if (!far.aborted) {
      Object.assign(canvas, { width: clientWidth * sharpness, height: clientHeight * sharpness })
      canvas.getContext('2d')!.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
    }
    bitmap.close()
  }
  return (place: HTMLElement) =>
    drawNear(place, [...addresses.keys()], (canvas, far, sharpness) => {
      last = last.then(() => draw(canvas, far, sharpness)).catch(reportFault)
    })
}

/** Its styles are those of a stranger: they end at the edge of the document. */
export const drawWord = async (file: Blob, place: HTMLElement, whenClosed: (stop: () => void) => void) => {
  const { parseAsync, renderDocument } = await fetchCode(() => import('docx-preview'))
  const paper = await parseAsync(await harmless(file), how)
  const parts = await renderDocument(paper, how)
  const elements = parts.filter(part => part instanceof HTMLElement)
  if (paper.numberingPart) countClauses(elements, paper.numberingPart)
  for (const element of elements) {
    // Within a shadow there is no root: pictures used as bullets would be missing.
    // Nor do items need marks of their own beside the counted ones: a browser would stand still over thousands.
    if (element instanceof HTMLStyleElement)
      element.textContent = element
        .textContent!.replaceAll(':root', ':host')
        .replace(/display: list-item;(?=[^}]*list-style-type: none)/g, '')
    // A picture that is wider than the phone gets smaller as a whole.
    for (const picture of element.querySelectorAll('img')) {
      const [{ style }, box] = [picture, picture.parentElement!.style]
      Object.assign(style, { aspectRatio: `${parseFloat(style.width)} / ${parseFloat(style.height)}`, height: 'auto' })
      if (parseFloat(box.width)) box.height = 'auto'
      else {
        // A seal lies over its paragraph, in a box without any size.
        picture.closest('p')!.style.position = 'relative'
        Object.assign(box, { position: 'absolute', left: `min(${box.left || '0px'}, var(--width) - ${style.width})` })
      }
    }
    for (const said of element.querySelectorAll<HTMLElement>('[style*=font-family]')) {
      const font = fontOf(said.style)
      for (const text of said.childNodes) if (text instanceof Text) text.data = withSigns(text.data, font)
    }
  }
  const drawPictures = await tamePictures(elements)
  const shadow = place.appendChild(document.createElement('div')).attachShadow({ mode: 'open' })
  shadow.append(...parts, Object.assign(document.createElement('style'), { textContent: ownStyle }))
  for (const { cssRules } of shadow.styleSheets)
    for (const rule of cssRules)
      if (rule instanceof CSSStyleRule && !rule.style.content.includes('counter('))
        rule.style.content = withSigns(rule.style.content, fontOf(rule.style))
  whenClosed(drawPictures(place))
}
