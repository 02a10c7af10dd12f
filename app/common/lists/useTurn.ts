import { onMounted, onUnmounted, ref, type Ref } from 'vue'
import { scrollerOf } from '~/app/frame/scroller'

const waiting = new Set<() => void>()
let clock: ReturnType<typeof setTimeout> | undefined
const callNext = () => {
  const [next] = waiting
  next?.()
  clock = waiting.size ? setTimeout(callNext, 50) : undefined
}

/**
 * Says when a part of a long page is to be drawn: at once in sight, before somebody scrolls there, and else one by one
 * while the page can already be used: a search in the page and screen readers find all of them.
 */
export const useTurn = (place: Readonly<Ref<HTMLElement | null>>) => {
  const hasCome = ref(false)
  let near: IntersectionObserver | undefined
  const leave = () => {
    waiting.delete(come)
    near?.disconnect()
  }
  const come = () => {
    leave()
    hasCome.value = true
  }
  onMounted(() => {
    const part = place.value!
    if (part.getBoundingClientRect().top < innerHeight) return come()
    near = new IntersectionObserver(moves => moves.some(({ isIntersecting }) => isIntersecting) && come(), {
      root: scrollerOf(part),
      rootMargin: '800px 0px',
    })
    near.observe(part)
    waiting.add(come)
    clock ??= setTimeout(callNext, 500)
  })
  onUnmounted(leave)
  return hasCome
}
