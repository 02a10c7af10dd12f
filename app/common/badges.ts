import { ref, watch } from 'vue'
import { tabBar } from '~/app/frame/TabBar.vue'

/** As a red number says it. */
export const badgeText = (count: number) => (count > 99 ? '99+' : String(count))

/** What waits for the user in their other companies shows on the way there. */
export const waitsElsewhere = ref(0)
watch(waitsElsewhere, count => {
  const at = tabBar.tabs.findIndex(({ route }) => route === '/pages/my/my')
  if (count) tabBar.badges[at] = badgeText(count)
  else delete tabBar.badges[at]
})
