import { scrollerOf } from '~/app/frame/scroller'

/** Several larger ones are near at the same time, and phones give all canvases together little room. */
const mostZoomed = 4_000_000
/** Dots for each that the page counts: more for whoever draws a plan closer with two fingers. */
const sharpnessOf = ({ clientWidth, clientHeight }: HTMLCanvasElement, zoom: number) => {
  const plain = Math.min(devicePixelRatio, 2)
  const most = Math.sqrt(mostZoomed / clientWidth / clientHeight)
  return zoom > 1 ? Math.max(plain, Math.min(devicePixelRatio * zoom, most)) : plain
}

/**
 * Canvases are drawn as they come near and wiped when they are far: a long document opens at once, and a phone has room
 * for a hundred pictures at most. `far` says that one isn't wanted any more. Answers what ends it.
 */
export const drawNear = (
  place: HTMLElement,
  canvases: HTMLCanvasElement[],
  draw: (canvas: HTMLCanvasElement, far: AbortSignal, sharpness: number) => unknown,
) => {
  const screen = window.visualViewport
  const zoomNow = () => Math.round((screen?.scale ?? 1) * 2) / 2
  let zoom = zoomNow()
  const drawn = new Map<HTMLCanvasElement, AbortController>()
  const begin = (canvas: HTMLCanvasElement) => {
    drawn.get(canvas)?.abort()
    const far = new AbortController()
    drawn.set(canvas, far)
    void draw(canvas, far.signal, sharpnessOf(canvas, zoom))
  }
  const near = new IntersectionObserver(
    entries => {
      for (const { isIntersecting, target } of entries) {
        const canvas = target as HTMLCanvasElement
        if (isIntersecting) begin(canvas)
        else if (drawn.has(canvas)) {
          drawn.get(canvas)!.abort()
          drawn.delete(canvas)
          canvas.width = canvas.height = 0
        }
      }
    },
    { root: scrollerOf(place), rootMargin: '800px 0px' },
  )
  for (const canvas of canvases) near.observe(canvas)

  let settled: ReturnType<typeof setTimeout> | undefined
  const look = () => {
    clearTimeout(settled)
    settled = setTimeout(() => {
      if (zoom === zoomNow()) return
      zoom = zoomNow()
      for (const canvas of drawn.keys()) begin(canvas)
    }, 200)
  }
  screen?.addEventListener('resize', look)
  return () => {
    screen?.removeEventListener('resize', look)
    clearTimeout(settled)
    near.disconnect()
    for (const far of drawn.values()) far.abort()
  }
}
