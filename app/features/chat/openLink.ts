import { Conversation } from '~/model/im'
import { isWebAddress, openDocument, saveFile } from '~/app/common/openDocuments'
import { here } from '~/app/frame/whilePageShows'
import { showLoading, toast } from '~/app/frame/dialogs'
import { queryOfLink } from '~/app/common/queryOfLink'
import { openLinked, topPage } from '~/app/frame/pages'
import { openChat } from './openChat'

/** An address of the office, opened within the app: a file, a chat or any other page. */
const openHere = async ({ pathname, search }: URL) => {
  if (/\.\w+$/.test(pathname)) {
    const path = await here(saveFile({ url: pathname + search }).finally(showLoading()))
    return path && openDocument(path)
  }
  const query = queryOfLink(search)
  const { type, target, line } = query ?? {}
  if (target && pathname.endsWith('/ConversationPage')) openChat(new Conversation(Number(type), target, Number(line)))
  else if (topPage()?.route.path !== pathname) {
    const path = pathname === '/' ? '/pages/index/index' : pathname
    await openLinked(path, query)
    if (topPage()?.route.path !== path) toast('无法打开该地址')
  }
}

/** Pages of others stand beside the app: many refuse to stand in it, and nobody is told. */
export const openAddress = (address: string) => {
  if (!isWebAddress(address)) return
  const url = new URL(address, location.href)
  if (url.origin === location.origin) void openHere(url)
  else open(url.href, '_blank', 'noopener,noreferrer')
}

/** For a box of messages: the browser opens the links of others by itself. */
export const followLink = (event: MouseEvent) => {
  const link = (event.target as HTMLElement).closest('a')
  if (link?.origin !== location.origin) return
  event.preventDefault()
  openAddress(link.href)
}
