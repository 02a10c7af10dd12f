import { ref, watch } from 'vue'
import { noticeApi } from '~/model/api'
import { reportFault } from '~/app/frame/appFaults'
import { tabBar } from '~/app/frame/TabBar.vue'
import { noticeTypes } from './buildSettings'
import { whenChanged } from './changeSignals'
import { companyOfRequest } from './companyOfRequest'
import { isLoggedIn } from './session'

/** As a red number says it. */
export const badgeText = (count: number) => (count > 99 ? '99+' : String(count))

/** All notices that are unread, and what the newest says. */
export const unreadNotices = ref({ count: 0, newest: '' })
/** How many of them concern the user themselves: on every page the first tab counts these, too. */
export const waitsHere = ref(0)
/** The same of their other companies shows on the way there. */
export const waitsElsewhere = ref(0)
watch(waitsElsewhere, count => {
  const at = tabBar.tabs.findIndex(({ route }) => route === '/pages/my/my')
  if (count) tabBar.badges[at] = badgeText(count)
  else delete tabBar.badges[at]
})

export const readNotices = async () => {
  const { code, data } = await noticeApi.getUnreadMessage({ type: noticeTypes, ...companyOfRequest() })
  if (code) return
  unreadNotices.value = { count: data.unreadCount, newest: data.message }
  waitsHere.value = data.here ?? 0
  waitsElsewhere.value = data.elsewhere ?? 0
}
// Whatever page they look at: papers wait for them, and others for the papers.
whenChanged('notices', () => isLoggedIn() && readNotices().catch(reportFault))
