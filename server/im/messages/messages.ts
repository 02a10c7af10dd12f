import { flagOf, MessageContentType as Type, PersistFlag } from '~/model/im/constants'
import {
  type ConversationKey,
  isServerOnly,
  longestText,
  type Question,
  refusal,
  type Say,
  type WirePayload,
} from '~/model/im/wire'
import type { AccountLimits } from '../../core/requests/accountLimits'
import { isFollowed, isSignal, longestOfCall } from '../calls/calls'
import { allowed, type GroupStore, manager, muted, owner } from '../groups/groupStore'
import type { NamesOf } from '../people/names'
import type { People } from '../people/people'
import { type Device, type ConnectedPhones, Written } from '../phones/connectedPhones'
import { refuse } from '../phones/refusedRequest'
import type { LateHandlers, Reply, RequestHandlers } from '../phones/answerRequests'
import { chatIdOf, groupIdOf, partnersOf } from './chatIds'
import type { BatchedWrites } from './batchedWrites'
import type { MessageFiles } from './messageFiles'
import type { StoredMessage, MessageStore } from './messageStore'
import { openQuotes } from './quotes'

interface Parts {
  accountLimits: AccountLimits
  messageStore: MessageStore
  messageFiles: MessageFiles
  people: People
  names: NamesOf
  groupStore: GroupStore
  devices: ConnectedPhones
  batchedWrites: BatchedWrites
  /** Hears of a new message once it is on disk and told. */
  sent(message: StoredMessage, device: Device): void
}

/** A small picture, which is 180 dots wide at most. */
const largestPreview = 30 * 1024
/** A record of a chat, or the offer of a film. */
const largestPayload = 256 * 1024
const large: Record<number, number> = {
  [Type.Image]: largestPreview,
  [Type.Location]: largestPreview,
  [Type.Video]: largestPreview,
  [Type.Link]: largestPreview,
  [Type.Composite_Message]: largestPayload,
  [Type.VOIP_CONTENT_TYPE_SIGNAL]: largestPayload,
}
/** All others are their words and little else: each reader pays for what comes to their phone. */
const besideWords = 4096
const largest = ({ type, searchableContent = '' }: WirePayload) =>
  large[type] ?? JSON.stringify(searchableContent).length + besideWords

/** Phones show them without their writer, as if the office spoke. Those that were sent before can still be taken back. */
const anonymous = new Set<number>([Type.Rich_Notification, Type.Articles, Type.StartSecretChat_Notification])

/** Messages: who may write where, how they reach the disk, and who hears of them. */
export const openMessages = ({
  accountLimits,
  messageStore,
  messageFiles,
  people,
  names,
  groupStore,
  devices,
  batchedWrites,
  sent,
}: Parts) => {
  const withTrueQuote = openQuotes({ messageStore, names })

  const receivers = (chatId: string): Iterable<string> => {
    const groupId = groupIdOf(chatId)
    return groupId ? groupStore.members(groupId).keys() : partnersOf(chatId)
  }

  /** Tells people of a chat what somebody does there: the many in a group get the same bytes, the one who does it more. */
  const teller = ({ sender, chatId }: Pick<StoredMessage, 'sender' | 'chatId'>, say: (person: string) => Say) => {
    let shared: Written | undefined
    return (person: string, told: Device[]) => {
      const isOneOfMany = !!groupIdOf(chatId) && person !== sender
      const frame = isOneOfMany ? (shared ??= new Written(say(person))) : new Written(say(person))
      for (const device of told) devices[isOneOfMany ? 'tellInTurn' : 'tell'](device, frame)
    }
  }

  /** To everybody who may see it. */
  const deliver = (message: StoredMessage, also: Iterable<string> = []) => {
    const tell = teller(message, person => ({
      say: 'batch',
      messages: [messageStore.shownTo(person, message)],
      changes: [],
      position: message.uid,
      more: false,
    }))
    for (const person of new Set([...receivers(message.chatId), ...also])) {
      const told = devices.of(person).filter(device => !device.isCatchingUp)
      if (told.length && messageStore.isFor(person, message)) tell(person, told)
    }
  }

  /** Made as it is written, so that uids rise in the order in which devices hear of them. */
  const write = (
    sender: string,
    conversation: ConversationKey,
    content: WirePayload,
    more: Partial<StoredMessage> = {},
  ): StoredMessage => {
    const message: StoredMessage = {
      ...messageStore.place(),
      chatId: chatIdOf(sender, conversation),
      sender,
      content,
      flag: flagOf(content.type),
      ...more,
    }
    if (conversation.type === 0 && message.flag !== PersistFlag.Transparent)
      for (const person of partnersOf(message.chatId))
        if (!messageStore.hasChat(person, message.chatId)) messageStore.enter([person], message.chatId)
    messageStore.write(message)
    if (message.flag !== PersistFlag.Transparent) messageFiles.noteFilesOf(message)
    return message
  }

  /** Batch by batch; until the last one, live messages wait. */
  const missed = function* (device: Device, position: number): Generator<Say, void> {
    for (let from = position; device.isCatchingUp;) {
      const batch = messageStore.missed(device.person, from)
      device.isCatchingUp = batch.more
      from = batch.position
      yield { say: 'batch', ...batch }
    }
  }

  /** Refuses those whom the group has muted, and what nobody would read; whoever hangs up is always heard. */
  const checkMayWrite = (person: string, conversation: ConversationKey, content?: WirePayload) => {
    const hangsUp = content && isSignal(content.type)
    if (conversation.type === 1) {
      const { type } = groupStore.memberOf(conversation.target, person)
      const isMuted =
        type === muted || (groupStore.groupOf(conversation.target).mute && ![manager, owner, allowed].includes(type))
      if (isMuted && !hangsUp) refuse(refusal.muted)
    } else if (conversation.type !== 0) refuse(refusal.notSupported)
    else if (!hangsUp && !people.takesMessages(conversation.target)) refuse(refusal.notFound)
  }

  /** A message that somebody asks for by its uid. */
  const visible = (person: string, uid: string): StoredMessage => {
    const message = messageStore.find(uid)
    return message && messageStore.sees(person, message) ? message : refuse(refusal.notFound)
  }
  /** Refuses what is too large, or too much for one day. */
  const weigh = ({ userId }: Device, content: WirePayload, to?: string[]) => {
    const [text, all] = [JSON.stringify(content), JSON.stringify([content, to])]
    const isTooLarge = isFollowed(content.type) ? all.length > longestOfCall : text.length > largest(content)
    if ((content.searchableContent?.length ?? 0) > longestText || isTooLarge) refuse(refusal.tooLarge)
    accountLimits.writes(userId, Buffer.byteLength(all))
  }

  return {
    write,
    teller,
    deliver,
    receivers,
    checkMayWrite,
    weigh,
    withTrueQuote,
    visible,
    missed,

    /** Asked all the time: these share their way to the disk. */
    lateHandlers: {
      send({ key, conversation, content, to }: Question<'send'>, device: Device, reply: Reply<'send'>) {
        const { person } = device
        if (isServerOnly(content.type) || anonymous.has(content.type)) refuse(refusal.badRequest)
        weigh(device, content, to)
        checkMayWrite(person, conversation, content)
        const inChat =
          conversation.type === 1 ? groupStore.members(conversation.target) : new Set([person, conversation.target])
        if (to?.some(receiver => !inChat.has(receiver))) refuse(refusal.notMember)
        let known: ReturnType<typeof messageStore.byKey>
        let message: StoredMessage
        batchedWrites.soon({
          person,
          write() {
            known = messageStore.byKey(person, key)
            if (known) return
            const said = withTrueQuote(person, chatIdOf(person, conversation), content)
            message = write(person, conversation, said, { key, receivers: to?.length ? to : undefined })
          },
          done() {
            const { uid, time, clock } = known ?? message
            const place = { uid: String(uid), time, clock: clock ?? undefined }
            if (known) return reply(place)
            reply(message.content === content ? place : { ...place, content: message.content })
            deliver(message)
            sent(message, device)
          },
          failed: () => reply({ error: refusal.serverFault }),
        })
      },
    } satisfies Partial<LateHandlers>,

    handlers: {
      history({ conversation, before, count }, { person }) {
        const messages = messageStore.history(person, chatIdOf(person, conversation), {
          before: Number(before),
          count: Math.min(count, 200),
        })
        return { messages: messages.map(message => messageStore.shownTo(person, message)) }
      },
      message({ uid }, { person }) {
        const found = messageStore.find(uid)
        // Who has come later reads what answers quote, so they may know that it was taken back.
        const isTakenBack =
          found?.content.type === Type.RecallMessage_Notification && messageStore.hasChat(person, found.chatId)
        return { message: messageStore.shownTo(person, isTakenBack ? found : visible(person, uid)) }
      },
    } satisfies Partial<RequestHandlers>,
  }
}

export type Messages = ReturnType<typeof openMessages>
