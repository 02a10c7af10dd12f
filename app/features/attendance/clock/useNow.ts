import { onUnmounted, ref } from 'vue'
import { formatDate } from '~/model/rules/days'
import { onPageHide, onPageShow } from '~/app/frame/moments'

/** The office's clock may lie behind the phone's: a day has begun for both a minute after midnight. */
const dayAt = (moment: number) => formatDate(new Date(moment - 60_000))

/** The time by the second, while the page is seen; tells of a day that begins meanwhile. */
export const useNow = (onNewDay: () => unknown) => {
  const now = ref(Date.now())
  let tick: ReturnType<typeof setInterval> | undefined
  const stop = () => clearInterval(tick)
  const start = () => {
    stop()
    now.value = Date.now()
    tick = setInterval(() => {
      const before = dayAt(now.value)
      now.value = Date.now()
      if (dayAt(now.value) !== before) onNewDay()
    }, 1000)
  }
  onPageShow(start)
  onPageHide(stop)
  onUnmounted(stop)
  return now
}
