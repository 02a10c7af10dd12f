import { flagOf, MessageContentType as Type, PersistFlag } from '~/model/im/constants'
import {
  type ConversationKey,
  isServerOnly,
  longestText,
  type Question,
  refusal,
  type Say,
  type WireChange,
  type WireMessage,
  type WirePayload,
} from '~/model/im/wire'
import type { Store } from '../../core/data/database'
import type { AccountLimits } from '../../core/requests/accountLimits'
import type { LateHandlers, Reply, RequestHandlers } from '../phones/requestHandlers'
import { type Device, type ConnectedPhones, Written } from '../phones/connectedPhones'
import { isSignal } from '../calls/calls'
import { tellTogether } from '../phones/tellTogether'
import { allowed, type Groups, manager, muted, owner } from '../groups/groups'
import { keyOf, type StoredMessage, type MessageStore, talkOf } from './messageStore'
import type { MessageFiles } from './messageFiles'
import type { People } from '../people/people'
import { refuse } from '../phones/refusedRequest'
import type { GroupedWrites } from './groupedWrites'
import type { UserSettings } from '../people/userSettings'

interface Parts {
  accountLimits: AccountLimits
  messageStore: MessageStore
  messageFiles: MessageFiles
  people: People
  groups: Groups
  userSettings: UserSettings
  devices: ConnectedPhones
  groupedWrites: GroupedWrites
  atomic: Store['atomic']
  /** Hears of a new message once it is on disk and told. */
  sent(letter: StoredMessage, device: Device): void
}

const recallWindow = 70_000
/** Says in the end how long the call was. */
const callRecord = 400
const isFresh = ({ time }: StoredMessage) => Date.now() - time < recallWindow
const largestPayload = 256 * 1024
/** Whoever has had their measure must still get out of a call. */
const hangsUp = 2000

/** Messages: how they are written, who hears of them, and what may become of them. */
export const openMessages = ({
  accountLimits,
  messageStore,
  messageFiles,
  people,
  groups,
  userSettings,
  devices,
  groupedWrites,
  atomic,
  sent,
}: Parts) => {
  const receivers = (letter: Pick<StoredMessage, 'talk'>): Iterable<string> =>
    letter.talk.startsWith('g ') ? groups.members(letter.talk.slice(2)).keys() : messageStore.people(letter.talk)

  const batch = (message: WireMessage, uid: number) =>
    new Written({ say: 'batch', messages: [message], changes: [], position: uid, more: false })

  /** To everybody who may see it; the many in a group get the same bytes. */
  const deliver = (letter: StoredMessage, also: Iterable<string> = []) => {
    let shared: Written | undefined
    for (const person of new Set([...receivers(letter), ...also])) {
      const connected = devices.all.get(person)
      if (!connected || !messageStore.maySee(person, letter)) continue
      const isOwn = person === letter.sender
      const told =
        isOwn || !letter.talk.startsWith('g ') || letter.content.type === 80
          ? batch(messageStore.seen(person, letter), letter.uid)
          : (shared ??= batch(messageStore.seen(person, letter), letter.uid))
      for (const device of connected) if (!device.catching) devices.tell(device, told)
    }
  }

  /** Nobody hears of what they never saw; who is still catching up finds the change in its turn. */
  const tellChange = (letter: StoredMessage, id: number, change: (person: string) => WireChange) => {
    for (const person of new Set([...receivers(letter), letter.sender])) {
      const told = [...(devices.all.get(person) ?? [])].filter(device => !device.catching)
      if (!told.length || !messageStore.sees(person, letter)) continue
      const text = JSON.stringify({
        say: 'batch',
        messages: [],
        changes: [change(person)],
        position: id,
        more: false,
      } satisfies Say)
      for (const device of told) devices.tell(device, text)
    }
  }

  /** Chats of two whose places are on disk. */
  const begun = new Set<string>()

  /** Made as it is written, so that uids rise in the order in which devices hear of them. */
  const write = (
    sender: string,
    conversation: ConversationKey,
    content: WirePayload,
    more: Partial<StoredMessage> = {},
  ): StoredMessage => {
    const uid = messageStore.nextUid()
    const letter: StoredMessage = {
      uid,
      talk: talkOf(sender, conversation),
      sender,
      time: messageStore.timeOf(uid),
      content,
      flag: flagOf(content.type),
      ...more,
    }
    if (conversation.type === 0 && letter.flag !== PersistFlag.Transparent && !begun.has(letter.talk))
      for (const person of messageStore.people(letter.talk))
        if (!messageStore.place(person, letter.talk)) messageStore.enter(person, letter.talk)
    messageStore.write(letter)
    if (letter.flag !== PersistFlag.Transparent) messageFiles.name(letter)
    return letter
  }

  /** Everybody reads a new message within moments: the group hears of all of them at once. */
  const readInGroup = tellTogether(all => {
    const marks = new Map<string, string[]>()
    for (const [id, reader] of [...all].map(it => it.split(' '))) marks.set(id, [...(marks.get(id) ?? []), reader])
    for (const [id, readers] of marks)
      devices.tellEach(groups.members(id).keys(), {
        say: 'reads',
        conversation: { type: 1, target: id, line: 0 },
        reads: readers.map(reader => [reader, messageStore.place(reader, `g ${id}`)?.readTime ?? 0]),
      })
  })

  /** Batch by batch; until the last one, live messages wait their turn. */
  const missed = function* (device: Device, position: number): Generator<Say, void> {
    for (let from = position; device.catching;) {
      const batch = messageStore.missed(device.person, from)
      device.catching = batch.more
      from = batch.position
      yield { say: 'batch', ...batch }
    }
  }

  const mayTalk = (person: string, conversation: ConversationKey, content?: WirePayload) => {
    if (conversation.type === 1) {
      const { type } = groups.memberOf(conversation.target, person)
      const isMuted =
        type === muted || (groups.groupOf(conversation.target).mute && ![manager, owner, allowed].includes(type))
      // They couldn't even hang up.
      if (isMuted && !(content && isSignal(content.type))) refuse(refusal.muted)
    } else if (conversation.type !== 0) refuse(refusal.notSupported)
    else if (
      !people.reaches(person, conversation.target) ||
      (!people.isColleague(conversation.target) && !people.find(conversation.target))
    )
      refuse(refusal.notFound)
  }

  const visible = (person: string, uid: string): StoredMessage => {
    const letter = messageStore.find(uid)
    return letter && messageStore.sees(person, letter) ? letter : refuse(refusal.notFound)
  }
  /** What the office itself says stays as it was said, and who has left a group changes nothing in it. */
  const changeable = (person: string, uid: string): StoredMessage => {
    const letter = visible(person, uid)
    if (letter.talk.startsWith('g ')) groups.memberOf(letter.talk.slice(2), person)
    return isServerOnly(letter.content.type) ? refuse(refusal.noRight) : letter
  }
  const takeBack = (...change: Parameters<MessageStore['change']>) =>
    atomic(() => {
      messageFiles.forget(change[0].uid)
      return messageStore.change(...change)
    })
  const fits = (content: WirePayload, to?: string[]) => {
    const text = JSON.stringify([content, to])
    if ((content.searchableContent?.length ?? 0) > longestText || text.length > largestPayload) refuse(refusal.tooLarge)
    return Buffer.byteLength(text)
  }
  /** The day's measure: whoever reaches it reads so, once, where they wrote. */
  const pay = ({ userId, person }: Device, conversation: ConversationKey, { type }: WirePayload, bytes: number) => {
    const left = accountLimits.take(userId, 'written', bytes)
    if (left >= 0 || (isSignal(type) && bytes < hangsUp)) return
    let tip: StoredMessage
    if (left + bytes >= 0)
      groupedWrites.soon({
        person,
        write: () =>
          void (tip = write(
            person,
            conversation,
            { type: Type.Tip_Notification, content: accountLimits.text('written') },
            { receivers: [person] },
          )),
        done: () => deliver(tip),
        failed() {},
      })
    refuse(refusal.tooMuch)
  }

  return {
    write,
    deliver,
    receivers,
    mayTalk,
    /** The office itself changes what a message says. */
    rewrite(uid: string, change: (content: WirePayload) => WirePayload) {
      const letter = messageStore.find(uid)
      if (!letter || letter.content.type === 80) return
      const content = change(letter.content)
      if (JSON.stringify(content) === JSON.stringify(letter.content)) return
      const id = atomic(() => messageStore.change(letter, 'updated', letter.sender, content))
      tellChange(letter, id, other => ({ kind: 'updated', message: messageStore.seen(other, { ...letter, content }) }))
    },
    missed,

    /** Asked all the time: these share their way to the disk. */
    lateHandlers: {
      send({ key, conversation, content, to }: Question<'send'>, device: Device, reply: Reply<'send'>) {
        const { person } = device
        if (isServerOnly(content.type)) refuse(refusal.badRequest)
        const bytes = fits(content, to)
        mayTalk(person, conversation, content)
        const inTalk =
          conversation.type === 1 ? groups.members(conversation.target) : new Set([person, conversation.target])
        if (to?.some(receiver => !inTalk.has(receiver))) refuse(refusal.notMember)
        pay(device, conversation, content, bytes)
        let letter: StoredMessage
        let isNew = false
        groupedWrites.soon({
          person,
          write() {
            const known = messageStore.byKey(person, key)
            isNew = !known
            letter = known ?? write(person, conversation, content, { key, receivers: to?.length ? to : undefined })
          },
          done() {
            if (begun.size > 100_000) begun.clear()
            if (letter.flag !== PersistFlag.Transparent) begun.add(letter.talk)
            reply({ uid: String(letter.uid), time: letter.time })
            if (!isNew) return
            deliver(letter)
            sent(letter, device)
          },
          failed: () => reply({ error: refusal.serverFault }),
        })
      },

      read({ conversation, time: asked }: Question<'read'>, device: Device, reply: Reply<'read'>) {
        const { person } = device
        const talk = talkOf(person, conversation)
        const time = Math.min(asked, messageStore.now())
        let before: number | undefined
        groupedWrites.soon({
          person,
          write() {
            before = messageStore.place(person, talk)?.readTime
            messageStore.markRead(person, talk, time)
          },
          done() {
            reply({})
            if (before === undefined || before === time) return
            devices.tellPerson(
              person,
              { say: 'reads', conversation: keyOf(person, talk), reads: [[person, time]] },
              device,
            )
            // Going back marks the conversation unread, on the user's own devices only.
            if (time < before || !userSettings.showsReads(person)) return
            if (conversation.type === 1) readInGroup(`${conversation.target} ${person}`)
            else
              for (const other of messageStore.people(talk))
                if (other !== person)
                  devices.tellPerson(other, { say: 'reads', conversation: keyOf(other, talk), reads: [[person, time]] })
          },
          failed: () => reply({ error: refusal.serverFault }),
        })
      },
    } satisfies Partial<LateHandlers>,

    handlers: {
      recall({ uid }, { person }) {
        const found = visible(person, uid)
        // Asked again after a lost answer.
        if (found.content.type === 80 && found.content.content === person)
          return { message: messageStore.seen(person, found) }
        const letter = changeable(person, uid)
        const inGroup = letter.talk.startsWith('g ')
        const own = letter.sender === person && isFresh(letter)
        if (!own && !(inGroup && [manager, owner].includes(groups.memberOf(letter.talk.slice(2), person).type)))
          refuse(letter.sender === person ? refusal.tooLate : refusal.noRight)
        const { content } = letter
        const content80: WirePayload = {
          type: 80,
          content: person,
          binaryContent: Buffer.from(uid).toString('base64'),
          extra: JSON.stringify({
            s: letter.sender,
            t: content.type,
            ts: letter.time,
            sc: content.searchableContent,
            c: content.content,
            e: content.extra,
          }),
        }
        const id = takeBack(letter, 'recalled', person, content80)
        const recalled = { ...letter, content: content80 }
        tellChange(letter, id, other => ({
          kind: 'recalled',
          operator: person,
          message: messageStore.seen(other, recalled),
        }))
        return { message: messageStore.seen(person, recalled) }
      },

      delete({ uid }, { person }) {
        const letter = changeable(person, uid)
        if (letter.sender !== person) refuse(refusal.noRight)
        const id = takeBack(letter, 'deleted', person)
        tellChange(letter, id, () => ({ kind: 'deleted', uid }))
        return {}
      },

      update({ uid, content }, device) {
        const { person } = device
        const letter = changeable(person, uid)
        const bytes = fits(content, letter.receivers)
        mayTalk(person, keyOf(person, letter.talk))
        if (letter.sender !== person || content.type !== letter.content.type) refuse(refusal.noRight)
        if (content.type !== callRecord && !isFresh(letter)) refuse(refusal.tooLate)
        pay(device, keyOf(person, letter.talk), content, bytes)
        const id = atomic(() => messageStore.change(letter, 'updated', person, content))
        tellChange(letter, id, other => ({
          kind: 'updated',
          message: messageStore.seen(other, { ...letter, content }),
        }))
        return {}
      },

      history({ conversation, before, count, types }, { person }) {
        const letters = messageStore.history(
          person,
          talkOf(person, conversation),
          Number(before),
          Math.min(count, 200),
          types,
        )
        return { messages: letters.map(letter => messageStore.seen(person, letter)) }
      },
      message: ({ uid }, { person }) => ({ message: messageStore.seen(person, visible(person, uid)) }),
    } satisfies Partial<RequestHandlers>,
  }
}

export type Messages = ReturnType<typeof openMessages>
