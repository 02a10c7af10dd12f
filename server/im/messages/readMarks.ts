import type { Store } from '../../core/data/database'
import { type ConversationKey, type ReadMark, refusal, type Say } from '~/model/im/wire'
import type { GroupStore } from '../groups/groupStore'
import type { UserSettings } from '../people/userSettings'
import type { ConnectedPhones, Device } from '../phones/connectedPhones'
import type { LateHandlers } from '../phones/answerRequests'
import { tellTogether } from '../phones/tellTogether'
import { chatIdOf, conversationOf, groupChatId, partnersOf } from './chatIds'
import type { BatchedWrites } from './batchedWrites'
import type { MessageStore } from './messageStore'

interface Parts {
  store: Store
  messageStore: MessageStore
  groupStore: GroupStore
  userSettings: UserSettings
  devices: ConnectedPhones
  batchedWrites: BatchedWrites
}

/** A mark is told so much later than it is written, at most. */
const longestWay = 5000

/** Up to when people have read a chat, and who hears of it: whoever looks at a phone, and on their own ones all. */
export const openReadMarks = ({ store, messageStore, groupStore, userSettings, devices, batchedWrites }: Parts) => {
  /** Everybody reads a new message within moments: the group hears of all of them at once. */
  const tellGroup = tellTogether(store, all => {
    const readersOf = new Map<string, string[]>()
    for (const [groupId, reader] of [...all].map(it => it.split(' ')))
      readersOf.set(groupId, [...(readersOf.get(groupId) ?? []), reader])
    for (const [groupId, readers] of readersOf)
      devices.tellWhoLooks(groupStore.members(groupId).keys(), {
        say: 'reads',
        conversation: { type: 1, target: groupId, line: 0 },
        reads: readers.map(reader => [reader, messageStore.readTime(reader, groupChatId(groupId)) ?? 0]),
      })
  })

  const read: LateHandlers['read'] = ({ conversation, time: asked }, device, reply) => {
    const { person } = device
    const chatId = chatIdOf(person, conversation)
    const time = Math.min(asked, messageStore.now())
    const frameFor = (other: string): Say => ({
      say: 'reads',
      conversation: conversationOf(other, chatId),
      reads: [[person, time]],
    })
    let before: number | undefined
    batchedWrites.soon({
      person,
      write() {
        before = messageStore.readTime(person, chatId)
        messageStore.markRead(person, chatId, time)
      },
      done() {
        reply({})
        if (before === undefined || before === time) return
        devices.tellPerson(person, frameFor(person), device)
        // Going back marks the conversation unread, on the user's own devices only.
        if (time < before || !userSettings.showsReads(person)) return
        if (conversation.type === 1) return tellGroup(`${conversation.target} ${person}`)
        for (const other of partnersOf(chatId)) if (other !== person) devices.tellWhoLooks([other], frameFor(other))
      },
      failed: () => reply({ error: refusal.serverFault }),
    })
  }

  return {
    read,
    /** What others have read since nobody looked at this device. */
    tellMissed(device: Device, since: number) {
      const chats = new Map<string, { conversation: ConversationKey; reads: ReadMark[] }>()
      for (const { conversation, userId, time } of messageStore.reads(device.person, since - longestWay)) {
        if (userId === device.person) continue
        const key = `${conversation.type} ${conversation.target}`
        const chat = chats.get(key) ?? { conversation, reads: [] }
        chats.set(key, chat)
        chat.reads.push([userId, time])
      }
      for (const chat of chats.values()) devices.tell(device, { say: 'reads', ...chat })
    },
  }
}
