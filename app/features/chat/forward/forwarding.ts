import { openPage } from '~/app/frame/pages'
import type { ShownMessage } from '~/app/im/store'

export interface ForwardOptions {
  forwardType: number
  messages: ShownMessage[]
}

/** Lets the user choose who gets these messages. */
export const $forward = async (options: ForwardOptions) => {
  const opened = await openPage('/pages/conversation/message/forward/ForwardMessagePage')
  opened?.channel.emit('forwardOptions', options)
}
