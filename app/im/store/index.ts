import * as conversations from './conversations'
import { init } from './events'
import * as currentChat from './currentChat'
import * as people from './people'
import * as selectedMessages from './selectedMessages'
import * as search from './search'
import * as sending from './sending'
import { state } from './state'

export * from './format'
export { ForwardType } from './sending'
export * from './state'

/** The state of all chat screens, and what they do with it: each room has its part. */
export const store = {
  state,
  init,
  ...conversations,
  ...currentChat,
  ...people,
  ...search,
  ...selectedMessages,
  ...sending,
}
export default store
