import { scrollerOf } from '~/app/frame/scroller'

/**
 * Canvases are drawn as they come near and wiped when they are far: a long document opens at once, and a phone has room
 * for a hundred pictures at most. `far` says that one isn't wanted any more. Answers what ends it.
 */
export const drawNear = (
  place: HTMLElement,
  canvases: HTMLCanvasElement[],
  draw: (canvas: HTMLCanvasElement, far: AbortSignal) => unknown,
) => {
  const drawn = new Map<Element, AbortController>()
  const near = new IntersectionObserver(
    entries => {
      for (const { isIntersecting, target } of entries) {
        const canvas = target as HTMLCanvasElement
        if (isIntersecting) {
          const far = new AbortController()
          drawn.set(canvas, far)
          void draw(canvas, far.signal)
        } else if (drawn.has(canvas)) {
          drawn.get(canvas)!.abort()
          canvas.width = canvas.height = 0
        }
      }
    },
    { root: scrollerOf(place), rootMargin: '800px 0px' },
  )
  for (const canvas of canvases) near.observe(canvas)
  return () => {
    near.disconnect()
    for (const far of drawn.values()) far.abort()
  }
}
