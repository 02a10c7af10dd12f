import { toast } from '~/app/frame/dialogs'
import { backPages, openFromOutside, openPage, stack } from '~/app/frame/pages'

/** What every page may call. */
export const $tip = (text: string | undefined | null, duration = 2500) => toast(text, duration)

/** Opens a page by its whole address, and hands it the options over the line between the two. */
export const $navigateToPage = async (url: string, options?: unknown) => {
  const opened = await openFromOutside(url)
  if (opened instanceof Object && options !== undefined) opened.channel.emit('options', options)
}

const chat = '/pages/conversation/ConversationPage'

/** Brings the chat forward; it shows the conversation that the store holds as current. */
export const $go2ConversationPage = () => {
  const at = stack.findLastIndex(page => page.route.path === chat)
  if (at < 0) void openPage(chat)
  else if (at < stack.length - 1) backPages(stack.length - 1 - at)
}
