import { computed, onUnmounted, ref } from 'vue'
import { formatDate } from '~/model/rules/dates'
import { officeTime } from '~/app/common/officeTime'
import { onPageShow } from '~/app/frame/pageEvents'

/** The office's day, and its minute of the day: pages stand open over hours, and over midnight. */
export const useClock = () => {
  const now = ref(new Date(officeTime.now()))
  const tick = () => (now.value = new Date(officeTime.now()))
  const ticking = setInterval(tick, 60_000)
  onUnmounted(() => clearInterval(ticking))
  onPageShow(tick)
  return {
    today: computed(() => formatDate(now.value)),
    minute: computed(() => now.value.getHours() * 60 + now.value.getMinutes()),
  }
}
