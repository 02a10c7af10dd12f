/*
 * Answers the app's questions about conversations from the records in memory, and carries out its
 * changes to them. Nothing is kept here between calls: a key is parsed, its chat is looked up in
 * the records, and the result mostly goes back as JSON text. Pins, silence, drafts and read marks
 * go through the user's settings, while hiding and timestamps are written straight to the chat.
 */
import { UserSettingScope as Scope } from '~/model/im/constants'
import type { ConversationKey } from '~/model/im/wire'
import { otherWindow } from './activeWindow'
import type { Done, PluginContext } from './context'
import { chatIdOf } from './localRecords'
import type { UserSettings } from './userSettings'

/** The operations on conversations; one travels as the JSON text of its key. */
export const conversationOperations = ({ local, connection }: PluginContext, userSettings: UserSettings) => {
  const json = JSON.stringify
  const keyOf = (conv: string) => JSON.parse(conv) as ConversationKey
  // Callers use the result unchecked, so this serves where a chat is needed for whatever key
  // comes; removeConversation takes findChat instead, which may find none.
  const chatOf = (conv: string) => local.chat(keyOf(conv))

  // Search and unread sums skip this filter, so they also cover chats that are not listed.
  const listed = (types: number[], lines: number[]) => local.chatsOf(types, lines).filter(local.isListed)

  return {
    getConversationInfos: (types: number[], lines: number[]) =>
      json(
        listed(types, lines)
          .map(local.entryOf)
          .sort((a, b) => b.isTop - a.isTop || b.timestamp - a.timestamp),
      ),
    getConversationRanks: (types: number[], lines: number[]) =>
      json(
        listed(types, lines)
          .map(local.rankOf)
          .sort((a, b) => b.top - a.top || b.timestamp - a.timestamp),
      ),
    getConversationInfo: (conv: string) => json(local.entryOf(chatOf(conv))),
    searchConversation(word: string, types: number[], lines: number[]) {
      const matches = local.matcher(word)
      const alone = local.allFetchedAlone().filter(matches)
      // Results from beyond this device belong to one word; those of another word are ignored.
      const beyond = local.found.word === word ? local.found.chats : undefined
      return json(
        local
          .chatsOf(types, lines)
          .map(chat => {
            const hits = [...chat.list.filter(matches), ...alone.filter(kept => kept.chatId === chat.id)]
            const { count = 0, time = 0 } = beyond?.get(chat.id) ?? {}
            // Both counts may cover the same messages, so the larger one is taken, not the sum: 5
            // found beyond and 2 hits here give 5. A message is shown only if the count is 1 and
            // the hit is here.
            return { chat, hits, count: Math.max(count, hits.length), time }
          })
          .filter(({ count }) => count)
          .map(({ chat, hits, count, time }) => ({
            conversation: local.entryOf(chat).conversation,
            marchedCount: count,
            marchedMessage: count === 1 && hits.length ? local.messageOf(hits[0]) : undefined,
            timestamp: Math.max(time, ...hits.map(hit => hit.time)),
          }))
          .sort((a, b) => b.timestamp - a.timestamp),
      )
    },
    removeConversation(conv: string, alsoMessages: boolean) {
      const chat = local.findChat(keyOf(conv))
      if (!chat) return
      // Read before clearChat, which needs it as its limit.
      const last = chat.list.at(-1)?.time ?? 0
      userSettings.readAll(chat)
      // A draft or a new timestamp writes 0 to bring the chat back, so a chat without messages
      // gets 1 to be hidden at all.
      local.updateChat(chat, { timestamp: 0, hidden: Math.max(last, 1) })
      // By this it comes along when the messages do.
      if (otherWindow.isActive) chat.untold = true
      if (alsoMessages) local.clearChat(chat, last)
      connection.bringHere()
    },
    // An empty value takes the setting back: 0 is stored as '', 1 as '1'.
    setConversationTop: (conv: string, top: number, success?: Done, _fail?: Done) =>
      userSettings.put(Scope.ConversationTop, chatIdOf(keyOf(conv)), top ? String(top) : '', success),
    setConversationSlient: (conv: string, silent: boolean, success?: Done, _fail?: Done) =>
      userSettings.put(Scope.ConversationSilent, chatIdOf(keyOf(conv)), silent ? '1' : '', success),
    setConversationDraft(conv: string, draft: string) {
      const chat = chatOf(conv)
      // Only a draft with text brings a hidden chat back; emptying one leaves it hidden.
      local.updateChat(chat, draft ? { hidden: 0 } : {})
      userSettings.put(Scope.ConversationDraft, chat.id, draft)
    },
    setConversationTimestamp: (conv: string, time: string) =>
      local.updateChat(chatOf(conv), { timestamp: Number(time), hidden: 0 }),

    getUnreadCount: (types: number[], lines: number[]) => {
      const sum = { unread: 0, unreadMention: 0, unreadMentionAll: 0 }
      for (const counts of local.chatsOf(types, lines).map(local.unread))
        for (const name of Object.keys(sum) as (keyof typeof sum)[]) sum[name] += counts[name]
      return json(sum)
    },
    getConversationUnreadCount: (conv: string) => json(local.unread(chatOf(conv))),
    clearUnreadStatus: (conv: string) => userSettings.readAll(chatOf(conv)),
    clearAllUnreadStatus: () => [...local.chats.values()].forEach(userSettings.readAll),
    /** From this message on; without one, from the last that the user received. */
    setLastReceivedMessageUnRead(conv: string, uid: string, _time: string) {
      const chat = chatOf(conv)
      const from = chat.list.findLast(kept => local.counter(kept) && (uid === '0' || kept.uid === uid))
      // Unread is what is later than the read mark, so for a message at 90 the mark goes to 89.
      if (from) userSettings.readUntil(chat, from.time - 1)
      return !!from
    },
    getConversationFirstUnreadMessageId(conv: string) {
      const { list, readTime } = chatOf(conv)
      return list.find(kept => kept.time > readTime && local.counter(kept))?.id ?? 0
    },
    /** Up to when each of the others has read; in a group the user counts, too, and has read what they wrote. */
    getConversationRead(conv: string) {
      const key = keyOf(conv)
      // A copy, so that the user's own entry added below stays out of the records.
      const reads = new Map(local.reads.get(chatIdOf(key)))
      const chat = key.type === 1 ? local.findChat(key) : undefined
      const sent = chat?.list.findLast(({ uid, direction }) => uid && !direction)
      // With a read mark of 50 and an own message sent at 91, the user has read up to 91. If both
      // are 0, they get no entry.
      const time = Math.max(chat?.readTime ?? 0, sent?.time ?? 0)
      if (time) reads.set(local.userId, time)
      return json([...reads].map(([key, value]) => ({ key, value })))
    },
  }
}
