import { createApp } from 'vue'
import { Config } from '~/model/im/config'
import './style.css'
import './common/request'
import { countShow } from './common/lifecycle'
import NotThere from './common/NotThere.vue'
import { isLoggedIn } from './common/session'
import { util } from './common/util'
import { systemInfo, watchVisibility } from './frame/device'
import { loadFiles } from './frame/files'
import { describePages, startPages, tell, topPage } from './frame/pages'
import Screen from './frame/Screen.vue'
import { storage } from './frame/storage'
import { pages } from './pages'
import { routes, tabs } from './routes'

const entry = '/pages/login/login'
const home = '/pages/index/index'

Config.device = systemInfo
describePages(routes, pages, NotThere)

const shown = () => {
  countShow()
  storage.set('windowWidth', innerWidth)
}
watchVisibility(
  () => {
    shown()
    tell(topPage(), 'show')
  },
  () => tell(topPage(), 'hide'),
)
addEventListener('resize', () => storage.set('windowWidth', innerWidth))

const start = async () => {
  const settled = isLoggedIn() && (!storage.get('ifBelongToEnterprise') || !!storage.get('OrganizingId'))
  // Whoever is logged in needs their chats and saved files at once; a login form waits for nothing.
  if (settled) await loadFiles()
  else void loadFiles()
  shown()
  void startPages(entry, home, settled)
  createApp(Screen, {
    tabs: tabs.map(tab => ({ ...tab, picture: util.BASEImage_URL + tab.picture, chosen: util.BASEImage_URL + tab.chosen })),
  }).mount('#app')
}
void start()

if ('serviceWorker' in navigator && import.meta.env.PROD) void navigator.serviceWorker.register('/worker.js')
