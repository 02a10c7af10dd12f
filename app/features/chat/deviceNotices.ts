import { Conversation } from '~/model/im'
import { isLoggedIn } from '~/app/common/session'
import { openPage, topPage } from '~/app/frame/pages'
import { openChat } from './openChat'

// A tap on a notice of the device brings the app forward and says which page it leads to.
globalThis.navigator?.serviceWorker?.addEventListener('message', ({ data }: MessageEvent<{ opens?: string }>) => {
  const [path, query] = data.opens?.split('?') ?? []
  // A call rings by itself.
  if (!path || path === '/' || !isLoggedIn()) return
  const { type, target, line } = Object.fromEntries(new URLSearchParams(query))
  if (target) openChat(new Conversation(Number(type), target, Number(line)))
  else if (topPage()?.route.path !== path) void openPage(path)
})
