import { createApp, watch } from 'vue'
import { Config } from '~/model/im/config'
import './style.css'
import './common/request'
import { countShow } from './common/lifecycle'
import './common/me'
import NotThere from './common/NotThere.vue'
import './common/otherWindows'
import { connectMessages, isLoggedIn, messaging } from './common/session'
import { util } from './common/util'
import { systemInfo, watchVisibility } from './frame/device'
import { loadFiles } from './frame/files'
import { watchKeyboard } from './frame/keyboard'
import { describePages, stack, startPages, tell, topPage } from './frame/pages'
import { fetchPictures } from './frame/pictures'
import Screen from './frame/Screen.vue'
import { lasting, storage } from './frame/storage'
import { pages } from './pages'
import { routes, tabs } from './routes'

const entry = '/pages/login/login'
const home = '/pages/index/index'
const chat = '/pages/conversation/ConversationPage'

Config.device = systemInfo
describePages(routes, pages, NotThere)

const shown = () => {
  countShow()
  storage.set('windowWidth', innerWidth)
}
const hideMessages = (hidden: boolean) => void messaging().then(client => client.setHidden(hidden))
watchVisibility(
  () => {
    shown()
    hideMessages(false)
    tell(topPage(), 'show')
  },
  () => {
    hideMessages(true)
    tell(topPage(), 'hide')
  },
)
watchKeyboard()
addEventListener('resize', () => storage.set('windowWidth', innerWidth))

const shownTabs = tabs.map(tab => ({ ...tab, picture: util.BASEImage_URL + tab.picture, chosen: util.BASEImage_URL + tab.chosen }))

/** Tabs and chats open without a network, too, when their code and pictures have come before. */
const fetchAhead = async () => {
  fetchPictures(shownTabs.flatMap(({ picture, chosen }) => [picture, chosen]))
  void import('./im/store/format').then(({ fileIcons }) => fetchPictures(fileIcons), () => {})
  for (const path of [chat, ...tabs.map(({ route }) => route)]) await pages[path]?.().catch(() => {})
  // Whoever patrols may stand in a cellar when they next look, on the day after an update too.
  if (storage.get<{ rows: unknown[] }>('patrolTasks')?.rows.length) await import('./features/inspection/walk/ahead').then(it => it.fetchParts()).catch(() => {})
}
watch(
  () => stack[0]?.route.isTabBar,
  isInside => isInside && setTimeout(fetchAhead, 3000),
)

/** Without these a lost line stays lost, and no call shows. */
const attendMessages = () =>
  void Promise.all([import('./im/reconnect'), import('./features/calls/screens')]).then(
    ([it]) => it.keepConnected(),
    () => setTimeout(attendMessages, 5000),
  )

/** What was learned or found without a network may still wait for the office. */
const sendKept = () => {
  if (lasting.get<unknown[]>('outbox')?.length) void import('./common/outbox').catch(() => {})
}

const start = async () => {
  // The first page's code is on its way while the messages are read.
  void pages[location.pathname]?.()
  const settled = isLoggedIn() && (!storage.get('ifBelongToEnterprise') || !!storage.get('OrganizingId'))
  // Whoever is logged in needs their chats and saved files at once; a login form waits for nothing.
  if (settled) await Promise.all([loadFiles(), messaging().then(client => client.ready())]).catch(console.error)
  else void loadFiles()
  shown()
  void startPages(entry, home, settled)
  createApp(Screen, { tabs: shownTabs }).mount('#app')
  // What is known shows first; news come right after.
  if (isLoggedIn()) requestAnimationFrame(() => setTimeout(connectMessages, 100))
  setTimeout(attendMessages, isLoggedIn() ? 0 : 1000)
  setTimeout(sendKept, 5000)
}
void start()

if ('serviceWorker' in navigator && import.meta.env.PROD) {
  void navigator.serviceWorker.register('/worker.js')
  const loaded = () => performance.getEntriesByType('resource').map(({ name }) => name)
  const keep = ({ active }: ServiceWorkerRegistration) => active?.postMessage(['/', ...loaded().filter(name => /\/(assets|static)\//.test(name))])
  setTimeout(() => void navigator.serviceWorker.ready.then(keep), 3000)
}
