import { h, render } from 'vue'
import { officeTime } from '~/app/common/officeTime'
import { ownBuild } from '~/app/frame/appVersion'
import { storage } from '~/app/frame/storage'
import ConversationRow from './ConversationRow.vue'
import type { ChatRow } from './savedChatRows'

declare module '~/app/frame/storage' {
  interface StorageKeys {
    /** The first tab as HTML: it looks like this in one build, and on the day on which it was made. */
    sight: { build?: string; made: number; html: string }
  }
}

/** Those of the first tab come with its code. */
const styles = () =>
  [...document.styleSheets]
    .filter(({ href }) => href?.includes('/afterLogin-'))
    .flatMap(({ cssRules }) => [...cssRules])
    .map(({ cssText }) => cssText)
    .join('')

const clone = (selector: string) => document.querySelector(selector)?.cloneNode(true) as HTMLElement | undefined

/** The next start shows this before any of the app's code has come: see `sight.js` among the public files. */
export const keepSight = (lines: ChatRow[]) => {
  const [page, bar] = [clone('.page[data-route="/pages/index/index"]'), clone('.tab-bar')]
  const list = page?.querySelector('.messages-list')
  if (!page || !bar || !list || !import.meta.env.PROD) return storage.remove('sight')
  page.classList.remove('covered', 'asks')
  // What comes a moment after the start would be gone in between.
  for (const late of [page, bar].flatMap(it => [
    ...it.querySelectorAll('.badge, .notice-row .soft, .messages-list ~ *'),
  ]))
    late.remove()
  list.replaceChildren()
  render(
    h(
      'div',
      lines.map(line => h('button', { class: 'messages-open' }, h(ConversationRow, { line }))),
    ),
    list,
  )
  const html = `<main class="screen" inert><style>${styles()}</style>${page.outerHTML}${bar.outerHTML}</main>`
  render(null, list)
  storage.set('sight', { build: ownBuild(), made: officeTime.moment(), html })
}
