import { onUnmounted, ref } from 'vue'
import { onPageHide, onPageShow } from '~/app/frame/moments'

/** The time by the second, while the page is seen. */
export const useNow = () => {
  const now = ref(Date.now())
  let tick: ReturnType<typeof setInterval> | undefined
  const stop = () => clearInterval(tick)
  const start = () => {
    stop()
    now.value = Date.now()
    tick = setInterval(() => (now.value = Date.now()), 1000)
  }
  onPageShow(start)
  onPageHide(stop)
  onUnmounted(stop)
  return now
}
