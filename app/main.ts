import { createApp, h } from 'vue'
import { Config } from '~/model/im/config'
import './style.css'
import './state.css'
import './common/request'
import { countOpening } from './common/countOpenings'
import { tellFault } from './common/appFaults'
import { linkOfQuery, queryOfLink } from './common/queryOfLink'
import { colourPhone } from './common/theme'
import { isForOthers, isLoggedIn, whose } from './common/session'
import './features/chat/tappedNotices'
import { login } from './features/login'
import LoginPage from './features/login/LoginPage.vue'
import { fetchCode, fetchEarly } from './frame/appVersion'
import { systemInfo, watchVisibility } from './frame/device'
import { watchEscape } from './frame/backKey'
import { reportFault, watchFaults } from './frame/appFaults'
import { keepAppSoon } from './frame/keepApp'
import { watchKeyboard } from './frame/keyboard'
import { describePages, fileFailed, notesWhose, startPages, tell, topPage } from './frame/pages'
import { afterPaint } from './frame/afterPaint'
// It learns late which windows are open, and the first form must know.
import './frame/openWindows'
import Screen from './frame/Screen.vue'
import { wakeSound } from './frame/sound'
import { storage, tabStorage } from './frame/storage'
import { dropDoubleTaps } from './frame/doubleTaps'

const home = '/pages/index/index'

watchFaults(error => {
  // It must not tell of itself.
  void tellFault(error).catch(console.error)
  fileFailed(error)
})

Config.device = systemInfo

let afterLogin: Promise<unknown> | undefined
/** A login form needs nothing of what lies behind it. */
const enter = () =>
  (afterLogin ??= fetchCode(() => import('./afterLogin')).catch(error => {
    afterLogin = undefined
    throw error
  }))
describePages(
  { [login.path]: login },
  { [login.path]: () => Promise.resolve({ default: LoginPage }) },
  { others: enter },
)

notesWhose({ now: whose, isOver: isForOthers })

declare module '~/app/frame/storage' {
  interface StorageKeys {
    windowWidth: number
  }
}
const keepWidth = () => storage.set('windowWidth', innerWidth)
watchVisibility(
  () => {
    countOpening()
    keepWidth()
    tell(topPage(), 'show')
  },
  () => tell(topPage(), 'hide'),
)
watchEscape()
wakeSound()
dropDoubleTaps()
addEventListener('resize', keepWidth)
// Without it, iPhones show nothing of `:active`: people press again.
addEventListener('touchstart', () => {}, { passive: true })

/** Whoever is logged in isn't asked to log in again because of a weak line. */
const offerAgain = () => {
  const again = () => location.reload()
  addEventListener('online', again)
  createApp(() => h('button', { class: 'page-waits', onClick: again }, '加载失败，点击重试')).mount('#app')
}

const start = async () => {
  // Its styles tell of most old browsers; each request needs this one.
  if (!('timeout' in AbortSignal)) return document.querySelector('.outdated')!.setAttribute('style', 'display: block')
  const settled = isLoggedIn() && (!storage.get('ifBelongToEnterprise') || !!storage.get('OrganizingId'))
  if (isLoggedIn()) {
    // The first tab comes with what it stands on.
    const tab =
      settled && ['/', home].includes(location.pathname) && fetchEarly(() => import('./features/chat/MessagesPage.vue'))
    try {
      await enter()
      await tab
    } catch (error) {
      reportFault(error)
      return offerAgain()
    }
  }
  countOpening()
  colourPhone()
  // A notice names its chat; only after a reload the tab knows better.
  if (!history.state) tabStorage.remove('conversation')
  void startPages(login.path, home, { maySkip: settled, read: queryOfLink, write: linkOfQuery })
  const app = createApp(Screen)
  app.config.errorHandler = reportFault
  app.mount('#app')
  await afterPaint()
  // Asked for its size before, the browser would first lay out the empty page.
  watchKeyboard()
  keepWidth()
  // What lies behind the form stands ready by the time it is filled in.
  setTimeout(() => enter().catch(reportFault), 300)
}
// Asked for something by this file itself, browsers read all of it once more to tell the place.
queueMicrotask(() => void start())

void afterPaint().then(keepAppSoon)
