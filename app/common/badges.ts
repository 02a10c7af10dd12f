import { watch } from 'vue'
import { noticeApi } from '~/model/api'
import { reportFault } from '~/app/frame/appFaults'
import { tabBar } from '~/app/frame/TabBar.vue'
import { noticeTypes } from './buildSettings'
import { whenChanged } from './changeSignals'
import { companyOfRequest } from './companyOfRequest'
import { isLoggedIn } from './session'
import { unreadNotices, waitsElsewhere, waitsHere } from './unreadNotices'

/** As a red number says it. */
export const badgeText = (count: number) => (count > 99 ? '99+' : String(count))

watch(waitsElsewhere, count => {
  const at = tabBar.tabs.findIndex(({ route }) => route === '/pages/my/my')
  if (count) tabBar.badges[at] = badgeText(count)
  else delete tabBar.badges[at]
})

export const readNotices = async () => {
  const { code, data } = await noticeApi.getUnreadMessage({ type: noticeTypes, ...companyOfRequest() })
  if (code) return
  const { unreadCount: count, open = count, message: newest } = data
  unreadNotices.value = { count, open, newest }
  waitsHere.value = data.here ?? 0
  waitsElsewhere.value = data.elsewhere ?? 0
}
// Whatever page they look at: papers wait for them, and others for the papers.
whenChanged('notices', () => isLoggedIn() && readNotices().catch(reportFault))
