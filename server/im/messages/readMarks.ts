import { refusal } from '~/model/im/wire'
import type { GroupStore } from '../groups/groupStore'
import type { UserSettings } from '../people/userSettings'
import type { ConnectedPhones } from '../phones/connectedPhones'
import type { LateHandlers } from '../phones/answerRequests'
import { tellTogether } from '../phones/tellTogether'
import { chatIdOf, conversationOf, groupChatId, partnersOf } from './chatIds'
import type { BatchedWrites } from './batchedWrites'
import type { MessageStore } from './messageStore'

interface Parts {
  messageStore: MessageStore
  groupStore: GroupStore
  userSettings: UserSettings
  devices: ConnectedPhones
  batchedWrites: BatchedWrites
}

/** Up to when people have read a chat, and who hears of it. */
export const openReadMarks = ({
  messageStore,
  groupStore,
  userSettings,
  devices,
  batchedWrites,
}: Parts): Pick<LateHandlers, 'read'> => {
  /** Everybody reads a new message within moments: the group hears of all of them at once. */
  const tellGroup = tellTogether(all => {
    const readersOf = new Map<string, string[]>()
    for (const [groupId, reader] of [...all].map(it => it.split(' ')))
      readersOf.set(groupId, [...(readersOf.get(groupId) ?? []), reader])
    for (const [groupId, readers] of readersOf)
      devices.tellEach(groupStore.members(groupId).keys(), {
        say: 'reads',
        conversation: { type: 1, target: groupId, line: 0 },
        reads: readers.map(reader => [reader, messageStore.readTime(reader, groupChatId(groupId)) ?? 0]),
      })
  })

  return {
    read({ conversation, time: asked }, device, reply) {
      const { person } = device
      const chatId = chatIdOf(person, conversation)
      const time = Math.min(asked, messageStore.now())
      const tell = (other: string, except?: typeof device) =>
        devices.tellPerson(
          other,
          { say: 'reads', conversation: conversationOf(other, chatId), reads: [[person, time]] },
          except,
        )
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
          tell(person, device)
          // Going back marks the conversation unread, on the user's own devices only.
          if (time < before || !userSettings.showsReads(person)) return
          if (conversation.type === 1) return tellGroup(`${conversation.target} ${person}`)
          for (const other of partnersOf(chatId)) if (other !== person) tell(other)
        },
        failed: () => reply({ error: refusal.serverFault }),
      })
    },
  }
}
