import type { ObjectDirective } from 'vue'
import { scrollerOf } from './scroller'

/** On a wide window half of it lies beside the app: there a mouse wheel moves what stands at its height. */
export const watchWheel = () => {
  const app = document.getElementById('app')!
  addEventListener('wheel', ({ target, clientY, deltaY, ctrlKey }) => {
    if (ctrlKey || app.contains(target as Node)) return
    const { left, width } = app.getBoundingClientRect()
    const beside = document.elementFromPoint(left + width / 2, clientY)
    const scroller = beside && scrollerOf(beside)
    scroller?.scrollBy({ top: deltaY })
  })
}

const roll = (event: WheelEvent) => {
  const strip = event.currentTarget as HTMLElement
  if (event.ctrlKey || event.deltaX || strip.scrollWidth <= strip.clientWidth) return
  event.preventDefault()
  const isSnapping = getComputedStyle(strip).scrollSnapType !== 'none'
  if (!isSnapping) return strip.scrollBy({ left: event.deltaY })
  // On its way already.
  if (strip.scrollLeft % strip.clientWidth) return
  strip.scrollBy({ left: Math.sign(event.deltaY) * strip.clientWidth, behavior: 'smooth' })
}
/** For a strip that only moves sideways, as a mouse wheel doesn't. */
export const vStrip: ObjectDirective<HTMLElement> = {
  mounted: strip => strip.addEventListener('wheel', roll, { passive: false }),
}
