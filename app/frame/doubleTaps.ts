import { afterPaint } from './afterPaint'

const pause = 400
const near = 30

/** A wheel turns under the thumb: who taps its next entry again and again means each of them. */
const thingAt = (element: Element) => element.closest('a, button, label, .van-picker-column') ?? element

/**
 * Thumbs tap twice, and quicker than a phone shows what the first tap did: the second one finds the page below, the next
 * question or the next row in its place, and nobody means those.
 */
export const dropDoubleTaps = () => {
  let last = { thing: document.documentElement as Element, x: 0, y: 0, until: 0 }
  const isAgain = ({ pointerType, detail, timeStamp, clientX, clientY }: PointerEvent) =>
    // A mouse counts by itself.
    timeStamp < last.until &&
    (pointerType === 'mouse' ? detail > 1 : Math.hypot(clientX - last.x, clientY - last.y) < near)
  const hear = (event: PointerEvent) => {
    // By a key, or by the app itself.
    if (!event.isTrusted || !event.detail) return
    if (isAgain(event) && !last.thing.contains(document.elementFromPoint(last.x, last.y))) {
      event.preventDefault()
      return event.stopImmediatePropagation()
    }
    const tap = { thing: thingAt(event.target as Element), x: event.clientX, y: event.clientY, until: Infinity }
    last = tap
    void afterPaint().then(() => (tap.until = Math.max(event.timeStamp + pause, performance.now())))
  }
  addEventListener('click', hear, { capture: true })
}
