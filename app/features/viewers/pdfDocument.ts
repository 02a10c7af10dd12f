/*
 * Opens a PDF and shows it as one canvas for each page. The canvases are appended empty, in the
 * shape of the first page, and `drawNear` then decides when `draw` fills one, fills it again more
 * sharply or gives it up. The loading task's end is registered before the observer's, so closing
 * must run them in reverse.
 */
import { mostDots } from '~/model/rules/fileKinds'
import { reportFault } from '~/app/frame/appFaults'
import { drawNear } from './drawNear'
import { loadPdf } from './loadPdf'

/** No phone draws a larger page. */
const mostDrawn = 16_000_000
/** What was handed to `whenClosed` last ends first. */
export const drawPdf = async (file: File, place: HTMLElement, whenClosed: (stop: () => void) => void) => {
  const pdf = await loadPdf()
  const root = new URL('/pdf/', location.href).href
  const task = pdf.getDocument({
    data: await file.arrayBuffer(),
    cMapUrl: `${root}cmaps/`,
    cMapPacked: true,
    maxImageSize: mostDots,
    standardFontDataUrl: `${root}fonts/`,
  })
  // Registered before the wait, so that closing ends a document that is still loading, too.
  whenClosed(() => void task.destroy())
  const document = await task.promise
  const width = place.clientWidth
  const draw = async (canvas: HTMLCanvasElement, far: AbortSignal, sharpness: number) => {
    const page = await document.getPage(Number(canvas.dataset.page))
    // It may have been wiped while the page was fetched, and would be filled again.
    if (far.aborted) return
    const whole = page.getViewport({ scale: 1 })
    // A page of 600 by 800 in a place 400 wide, at sharpness 2, gets the scale 1.33 and a canvas
    // 800 wide; the limit would be 5.77.
    const viewport = page.getViewport({
      scale: Math.min((width / whole.width) * sharpness, Math.sqrt(mostDrawn / whole.width / whole.height)),
    })
    // What stands there already stays until the sharper one is ready.
    const target = canvas.width ? window.document.createElement('canvas') : canvas
    const size = { width: viewport.width, height: viewport.height }
    Object.assign(target, size)
    canvas.style.aspectRatio = `${viewport.width} / ${viewport.height}`
    const painting = page.render({ canvas: target, viewport })
    // Cancelling rejects the promise below, which the caller ignores once `far` is aborted.
    far.addEventListener('abort', () => painting.cancel())
    await painting.promise
    if (target !== canvas) {
      // A new size empties a canvas, so the copy follows in the same step.
      Object.assign(canvas, size)
      canvas.getContext('2d')!.drawImage(target, 0, 0)
      target.width = target.height = 0
    }
    page.cleanup()
  }
  const first = (await document.getPage(1)).getViewport({ scale: 1 })
  const pages = Array.from({ length: document.numPages }, (_, at) => {
    const canvas = window.document.createElement('canvas')
    canvas.dataset.page = String(at + 1)
    canvas.width = canvas.height = 0
    canvas.style.aspectRatio = `${first.width} / ${first.height}`
    return canvas
  })
  place.append(...pages)
  const end = drawNear(place, pages, (canvas, far, sharpness) =>
    draw(canvas, far, sharpness).catch(error => far.aborted || reportFault(error)),
  )
  // Before the document itself goes: what is cut off is no fault then.
  whenClosed(end)
}
