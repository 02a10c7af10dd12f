import { MessageContentType as Type } from '~/model/im/constants'
import { editableFor, recallableFor, writtenAt } from '~/model/im/messageTimeLimits'
import { isServerOnly, refusal, type WireChange, type WirePayload } from '~/model/im/wire'
import type { Store } from '../../core/data/database'
import { type GroupStore, manager, owner } from '../groups/groupStore'
import type { ConnectedPhones } from '../phones/connectedPhones'
import { refuse } from '../phones/refusedRequest'
import type { RequestHandlers } from '../phones/answerRequests'
import { conversationOf, groupIdOf } from './chatIds'
import type { MessageFiles } from './messageFiles'
import type { Messages } from './messages'
import type { MessageStore, StoredMessage } from './messageStore'

interface Parts {
  messageStore: MessageStore
  messageFiles: MessageFiles
  messages: Messages
  groupStore: GroupStore
  devices: ConnectedPhones
  store: Store
}

/** What was tapped at the last moment may take a while to arrive. */
const onItsWay = 10_000
const isWithin = (limit: number, message: StoredMessage) => Date.now() - writtenAt(message) < limit + onItsWay

/** What a recalled message leaves in its place; its sender gets the text back. */
const recallNotice = ({ uid, sender, time, content }: StoredMessage, operator: string): WirePayload => ({
  type: Type.RecallMessage_Notification,
  content: operator,
  binaryContent: Buffer.from(String(uid)).toString('base64'),
  extra: JSON.stringify({
    s: sender,
    t: content.type,
    ts: time,
    sc: content.searchableContent,
    c: content.content,
    e: content.extra,
  }),
})

/** Messages are recalled, deleted and changed: in the store, with their files, and on all phones that have them. */
export const openMessageChanges = ({ messageStore, messageFiles, messages, groupStore, devices, store }: Parts) => {
  const { atomic } = store
  /** Nobody hears of what they never saw; who is still catching up finds the change among what they missed. */
  const tellChange = (message: StoredMessage, id: number, change: (person: string) => WireChange) => {
    const tell = messages.teller(message, person => ({
      say: 'batch',
      messages: [],
      changes: [change(person)],
      position: id,
      more: false,
    }))
    for (const person of new Set([...messages.receivers(message.chatId), message.sender])) {
      const told = devices.of(person).filter(device => !device.isCatchingUp)
      if (told.length && messageStore.sees(person, message)) tell(person, told)
    }
  }

  /** What the office itself says stays as it was said, and who has left a group changes nothing in it. */
  const changeable = (person: string, uid: string): StoredMessage => {
    const message = messages.visible(person, uid)
    const groupId = groupIdOf(message.chatId)
    if (groupId) groupStore.memberOf(groupId, person)
    return isServerOnly(message.content.type) ? refuse(refusal.noRight) : message
  }
  const leadsGroupOf = (person: string, { chatId }: StoredMessage) => {
    const groupId = groupIdOf(chatId)
    return !!groupId && [manager, owner].includes(groupStore.memberOf(groupId, person).type)
  }

  const replaceContent = (message: StoredMessage, content: WirePayload, operator: string) => {
    const id = atomic(() => messageStore.change(message, 'updated', operator, content))
    tellChange(message, id, person => ({
      kind: 'updated',
      message: messageStore.shownTo(person, { ...message, content }),
    }))
  }

  return {
    /** The office itself changes what a message says. */
    rewrite(uid: string, change: (content: WirePayload) => WirePayload) {
      const message = messageStore.find(uid)
      if (!message || message.content.type === Type.RecallMessage_Notification) return
      const content = change(message.content)
      if (JSON.stringify(content) !== JSON.stringify(message.content)) replaceContent(message, content, message.sender)
    },

    handlers: {
      recall({ uid }, { person }) {
        const found = messages.visible(person, uid)
        // Asked again after a lost answer.
        if (found.content.type === Type.RecallMessage_Notification && found.content.content === person)
          return { message: messageStore.shownTo(person, found) }
        const message = changeable(person, uid)
        const isOwn = message.sender === person
        if (!(isOwn && isWithin(recallableFor, message)) && !leadsGroupOf(person, message))
          refuse(isOwn ? refusal.tooLate : refusal.noRight)
        const recalled = { ...message, content: recallNotice(message, person) }
        const id = atomic(() => {
          messageFiles.dropFilesOf(message.uid)
          return messageStore.change(message, 'recalled', person, recalled.content)
        })
        tellChange(message, id, other => ({
          kind: 'recalled',
          operator: person,
          message: messageStore.shownTo(other, recalled),
        }))
        return { message: messageStore.shownTo(person, recalled) }
      },

      delete({ uid }, { person }) {
        const message = changeable(person, uid)
        if (message.sender !== person) refuse(refusal.noRight)
        const id = atomic(() => {
          messageFiles.dropFilesOf(message.uid)
          return messageStore.change(message, 'deleted', person)
        })
        tellChange(message, id, () => ({ kind: 'deleted', uid }))
        return {}
      },

      update({ uid, content }, device) {
        const { person } = device
        const message = changeable(person, uid)
        const conversation = conversationOf(person, message.chatId)
        messages.weigh(device, content, message.receivers)
        messages.checkMayWrite(person, conversation)
        if (message.sender !== person || content.type !== message.content.type) refuse(refusal.noRight)
        // That of a call says in the end how long it was.
        if (content.type !== Type.VOIP_CONTENT_TYPE_START && !isWithin(editableFor, message)) refuse(refusal.tooLate)
        replaceContent(message, messages.withTrueQuote(person, message.chatId, content), person)
        return {}
      },
    } satisfies Partial<RequestHandlers>,
  }
}
