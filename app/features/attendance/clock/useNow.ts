import { onUnmounted, ref } from 'vue'
import { formatDate } from '~/model/rules/dates'
import { officeTime } from '~/app/common/officeTime'
import { onPageHide, onPageShow } from '~/app/frame/pageEvents'

/** A day has surely begun at the office a minute after midnight. */
const dayAt = (moment: number) => formatDate(new Date(moment - 60_000))

/** The office's time by the second, while the page is seen; tells of a day that begins meanwhile. */
export const useNow = (onNewDay: () => unknown) => {
  const now = ref(officeTime.now())
  let tick: ReturnType<typeof setInterval> | undefined
  const stop = () => clearInterval(tick)
  const start = () => {
    stop()
    now.value = officeTime.now()
    tick = setInterval(() => {
      const before = dayAt(now.value)
      now.value = officeTime.now()
      if (dayAt(now.value) !== before) onNewDay()
    }, 1000)
  }
  onPageShow(start)
  onPageHide(stop)
  onUnmounted(stop)
  return now
}
