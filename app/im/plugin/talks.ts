/*
 * Answers what the app asks about conversations out of the mirror and carries its changes back in.
 * A key arrives as text, keyOf parses it, and talkOf or mirror.find looks up the talk behind it;
 * lists, search results and counts leave as JSON text. Pins, mutes, drafts and read marks go
 * through own, while hiding, emptying and the timestamp are set on the mirror directly.
 */
import { UserSettingScope as Scope } from '~/model/im/constants'
import type { ConversationKey } from '~/model/im/wire'
import type { Done, Engine } from './engine'
import { talkId } from './mirror'
import type { Own } from './own'

/** The operations on conversations; one travels as the JSON text of its key. */
export const talkOperations = ({ mirror }: Engine, own: Own) => {
  const json = JSON.stringify
  const keyOf = (conv: string) => JSON.parse(conv) as ConversationKey
  const talkOf = (conv: string) => mirror.talk(keyOf(conv))

  return {
    getConversationInfos: (types: number[], lines: number[]) =>
      json(
        mirror
          .talksOf(types, lines)
          .filter(mirror.isListed)
          .map(mirror.entryOf)
          .sort((a, b) => b.isTop - a.isTop || b.timestamp - a.timestamp),
      ),
    getConversationInfo: (conv: string) => json(mirror.entryOf(talkOf(conv))),
    searchConversation(word: string, types: number[], lines: number[]) {
      const matches = mirror.matcher(word)
      // Messages held apart are matched once here, then joined to their talk by its id. Talks
      // without hits drop out before Math.max, which would give -Infinity for them.
      const apart = mirror.apart().filter(matches)
      return json(
        mirror
          .talksOf(types, lines)
          .map(talk => ({ talk, hits: [...talk.list.filter(matches), ...apart.filter(kept => kept.talk === talk.id)] }))
          .filter(({ hits }) => hits.length)
          .map(({ talk, hits }) => ({
            conversation: mirror.entryOf(talk).conversation,
            marchedCount: hits.length,
            marchedMessage: hits.length === 1 ? mirror.messageOf(hits[0]) : undefined,
            timestamp: Math.max(...hits.map(({ time }) => time)),
          }))
          .sort((a, b) => b.timestamp - a.timestamp),
      )
    },
    removeConversation(conv: string, alsoMessages: boolean) {
      // A conversation that isn't found is left alone.
      const talk = mirror.find(keyOf(conv))
      if (!talk) return
      const last = talk.list.at(-1)?.time ?? 0
      own.readAll(talk)
      // Hidden is at least 1, even without messages, because 0 is what a draft or a new timestamp
      // writes to undo it: a last message at 700 gives 700, an empty list gives 1.
      mirror.change(talk, { timestamp: 0, hidden: Math.max(last, 1) })
      if (alsoMessages) mirror.empty(talk, last)
    },
    setConversationTop: (conv: string, top: number, success?: Done, _fail?: Done) =>
      own.put(Scope.ConversationTop, talkId(keyOf(conv)), top ? String(top) : '', success),
    setConversationSlient: (conv: string, silent: boolean, success?: Done, _fail?: Done) =>
      own.put(Scope.ConversationSilent, talkId(keyOf(conv)), silent ? '1' : '', success),
    setConversationDraft(conv: string, draft: string) {
      const talk = talkOf(conv)
      // A text brings a hidden conversation back; clearing the draft leaves hidden as it is.
      mirror.change(talk, draft ? { hidden: 0 } : {})
      own.put(Scope.ConversationDraft, talk.id, draft)
    },
    setConversationTimestamp: (conv: string, time: string) =>
      mirror.change(talkOf(conv), { timestamp: Number(time), hidden: 0 }),

    getUnreadCount: (types: number[], lines: number[]) => {
      // The keys of sum decide what is added: talks with 2, 1, 0 and 3, 0, 1 give 5, 1, 1.
      const sum = { unread: 0, unreadMention: 0, unreadMentionAll: 0 }
      for (const counts of mirror.talksOf(types, lines).map(mirror.unread))
        for (const name of Object.keys(sum) as (keyof typeof sum)[]) sum[name] += counts[name]
      return json(sum)
    },
    getConversationUnreadCount: (conv: string) => json(mirror.unread(talkOf(conv))),
    clearUnreadStatus: (conv: string) => own.readAll(talkOf(conv)),
    clearAllUnreadStatus: () => [...mirror.talks.values()].forEach(own.readAll),
    /** From this message on; without one, from the last that the user received. */
    setLastReceivedMessageUnRead(conv: string, uid: string, _time: string) {
      const talk = talkOf(conv)
      const from = talk.list.findLast(kept => mirror.counter(kept) && (uid === '0' || kept.uid === uid))
      // Unread is what lies past the mark, so the mark goes 1 ms before the message: for one at
      // 500 it becomes 499, and later ones turn unread with it.
      if (from) own.readUntil(talk, from.time - 1)
      return !!from
    },
    getConversationFirstUnreadMessageId(conv: string) {
      const { list, readTime } = talkOf(conv)
      // The oldest counted message past the read mark; 0 means there is none.
      return list.find(kept => kept.time > readTime && mirror.counter(kept))?.id ?? 0
    },
    /** Up to when each of the others has read. */
    getConversationRead: (conv: string) =>
      json([...(mirror.reads.get(talkId(keyOf(conv))) ?? [])].map(([key, value]) => ({ key, value }))),
  }
}
