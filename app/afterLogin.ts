import { watch } from 'vue'
import './frame/cramped.css'
import { savedDataReady } from './common/savedDataReady'
import { alarms } from './common/alarms'
import './common/badges'
import './common/currentUser'
import PageNotThere from './common/PageNotThere.vue'
import './common/otherWindows'
import { inStorage } from './common/form/dropDrafts'
import { connectMessages, isLoggedIn } from './common/session'
import { reportFault } from './frame/appFaults'
import { fetchCode, fetchEarly } from './frame/appVersion'
import { openQuestions } from './frame/http'
import { watchWheel } from './frame/mouseWheel'
import { describePages, fetchPage, firstPageStands, stack, topPage } from './frame/pages'
import { afterPaint, whenIdle } from './frame/afterPaint'
import { fetchPictures } from './frame/pictures'
import { showAbovePages } from './frame/showAbovePages'
import { lasting, storage } from './frame/storage'
import { tabBar } from './frame/TabBar.vue'
import { fileIcons } from './im/store/format'
import { fetchSpelling } from './im/store/pinyin'
import { pages } from './pages'
import { routes, tabs } from './routes'

const [home] = tabs
const isStart = isLoggedIn()
/** A browser whose databases don't answer still shows pages, without what lies there. */
const patience = () => new Promise(done => setTimeout(done, 8000))
/** At a start the first tab shows what it knows; other pages find chats and saved files in their place. */
const contents = Object.entries(pages).map(([path, [, load]]): [string, typeof load] => [
  path,
  isStart && path !== home.route
    ? async () => (await Promise.all([load(), Promise.race([savedDataReady().catch(reportFault), patience()])]))[0]
    : load,
])
describePages(routes, Object.fromEntries(contents), { notThere: PageNotThere })

tabBar.tabs = tabs
watchWheel()

const chat = '/pages/conversation/ConversationPage'

const isWaiting = () => !topPage()?.mounted || openQuestions.value > 0
/** What somebody waits for has the line to itself. */
const nobodyWaits = async () => {
  while (isWaiting()) await new Promise(done => watch(isWaiting, done, { once: true }))
}

/** Tabs and chats open without a network, too, when their code and pictures have come before. */
const fetchAhead = async () => {
  await nobodyWaits()
  fetchPictures(fileIcons)
  fetchSpelling()
  for (const path of [chat, ...tabs.map(({ route }) => route)]) {
    await nobodyWaits()
    await fetchPage(path).catch(reportFault)
  }
  // So do photos in them.
  await fetchEarly(() => import('./common/openDocuments').then(it => it.fetchPreview()))
  // Whoever patrols may stand in a cellar when they next look, on the day after an update too.
  if (storage.get('patrolTasks')?.rows.length)
    await fetchEarly(() => import('./features/inspection/patrol/prepareOffline').then(it => it.fetchParts()))
}
watch(
  () => stack[0]?.route.isTabBar,
  isInside => isInside && setTimeout(() => whenIdle(fetchAhead), 3000),
  { immediate: true },
)

/** Without these nothing connects, no call shows, and nobody on another tab learns of a message. */
const attendMessages = () =>
  void fetchCode(() => Promise.all([import('./im/unreadChatsBadge'), import('./features/calls/callPages')])).then(
    connectMessages,
    error => {
      reportFault(error)
      setTimeout(attendMessages, 5000)
    },
  )
void firstPageStands
  .then(afterPaint)
  .then(() => isStart && savedDataReady())
  .catch(reportFault)
  .then(() => {
    if (isStart) connectMessages()
    attendMessages()
  })

/** Wherever its reader is. */
const showAlarms = () => fetchCode(() => import('./features/notices/AlarmsAbovePages.vue'))
watch(
  () => alarms.length,
  length => length && showAlarms().then(it => showAbovePages(it.default), reportFault),
)

/** What was too personal to wait for long, or is for nothing any more. */
const dropOverdue = () => {
  if (inStorage(localStorage).length) void fetchEarly(() => import('./common/form/drafts').then(it => it.dropOverdue()))
}
setTimeout(dropOverdue, 5000)

/** What was learned or found without a network may still wait for the office. */
const sendKept = () => {
  if (lasting.keys('outbox').length) void fetchEarly(() => import('./common/offlineOutbox'))
}
setTimeout(sendKept, 5000)
