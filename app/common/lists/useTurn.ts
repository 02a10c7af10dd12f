import { onWatcherCleanup, ref, type Ref, watch } from 'vue'
import { scrollerOf } from '~/app/frame/scroller'

const waiting = new Set<() => void>()
let clock: ReturnType<typeof setTimeout> | undefined
/** Each time the browser looks through the whole page: a few together, and not so many that a slow phone stops. */
const callNext = () => {
  for (const come of [...waiting].slice(0, 3)) {
    waiting.delete(come)
    come()
  }
  clock = waiting.size ? setTimeout(callNext, 100) : undefined
}

/**
 * Says when a part of a long page is to be drawn: at once in sight, before somebody scrolls there, and else bit by bit
 * while the page can already be used: a search in the page and screen readers find all of them.
 */
export const useTurn = (place: Readonly<Ref<HTMLElement | null>>) => {
  const hasCome = ref(false)
  const come = () => (hasCome.value = true)
  watch(
    () => !hasCome.value && place.value,
    part => {
      if (!part) return
      const root = scrollerOf(part)
      if (part.getBoundingClientRect().top < (root?.getBoundingClientRect().bottom ?? innerHeight)) return come()
      const near = new IntersectionObserver(moves => moves.some(({ isIntersecting }) => isIntersecting) && come(), {
        root,
        rootMargin: '800px 0px',
      })
      near.observe(part)
      waiting.add(come)
      clock ??= setTimeout(callNext, 500)
      onWatcherCleanup(() => {
        near.disconnect()
        waiting.delete(come)
      })
    },
    { flush: 'post' },
  )
  return hasCome
}
