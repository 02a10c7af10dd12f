/*
 * Builds the table of routes, keyed by path, from the list of pages, and names the tabs of the
 * bar. Each page gets a look, by name or from its path, and its own settings are laid over that.
 * The login route, which its feature brings along, is set last and would replace an entry of the
 * same path.
 */
import xiaoxi from 'drawn:tabber/xiaoxi.png'
import checkedXiaoxi from 'drawn:tabber/checkedXiaoxi.png'
import work from 'drawn:tabber/work.png'
import checkedWork from 'drawn:tabber/checkedWork.png'
import address from 'drawn:tabber/address.png'
import checkedAddress from 'drawn:tabber/checkedAddress.png'
import my from 'drawn:tabber/my.png'
import checkedMy from 'drawn:tabber/checkedMy.png'
import { barButtons } from './barButtons'
import { themeStyle } from './common/theme'
import { login } from './features/login'
import type { Route } from './frame/pages'
import type { Tab } from './frame/TabBar.vue'
import { pages } from './pages'

/** The bar: gold and themed ones have white text; a themed one takes its colour from the page. */
const looks = {
  gold: { background: '#C49D62', light: true },
  white: { background: '#fff', light: false },
  themed: { background: '#C49D62', light: true },
}
/**
 * Asked only where a page names no look: `/pages/my/my` and `/subpkgProject2/a` come out white,
 * `/subpkgProject3/a` gold.
 */
const isWhite = /^\/(pages|subpkgProject2?)\//

export const routes: Record<string, Route> = Object.fromEntries(
  Object.entries(pages).map(([path, [title, , { look, button, ...window } = {}]]) => {
    // Goes by the beginning of the path alone, whatever look was chosen.
    const style = path.startsWith('/subpkgProject') ? themeStyle : undefined
    // The order counts: `window` comes last, so a page may overrule the background of its look.
    return [
      path,
      {
        path,
        title,
        ...looks[look ?? (isWhite.test(path) ? 'white' : 'gold')],
        style,
        button: button && barButtons[button],
        ...window,
      },
    ]
  }),
)
routes[login.path] = login

export const tabs: Tab[] = [
  { route: '/pages/index/index', text: '消息', picture: xiaoxi, chosen: checkedXiaoxi },
  { route: '/pages/work/work', text: '工作台', picture: work, chosen: checkedWork },
  { route: '/pages/addressList/addressList', text: '通讯录', picture: address, chosen: checkedAddress },
  { route: '/pages/my/my', text: '个人中心', picture: my, chosen: checkedMy },
]
