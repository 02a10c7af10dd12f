import { watchEffect } from 'vue'
import { badgeText } from '~/app/common/badges'
import { waitsHere } from '~/app/common/unreadNotices'
import { tabBar } from '~/app/frame/TabBar.vue'
import { state } from './store'

// Whoever stands on another tab sees on the first one what waits for them. What is silenced counts only where it names them.
watchEffect(() => {
  const all = state.conversation.conversationInfoList
  const chats = all.reduce((sum, { isSilent, _unread, _mentions }) => sum + (isSilent ? _mentions : _unread), 0)
  const sum = chats + waitsHere.value
  if (sum) tabBar.badges[0] = badgeText(sum)
  else delete tabBar.badges[0]
})
