import { flagOf, MessageContentType as Type, PersistFlag } from '~/model/im/constants'
import {
  type Answer,
  type AskName,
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
import type { Measure } from '../../core/requests/accountLimits'
import type { Answers } from '../phones/requestHandlers'
import { type Device, type Devices, Written } from '../phones/connectedPhones'
import { isSignal } from '../calls/calls'
import { gather } from '../phones/tellTogether'
import { allowed, type Groups, manager, muted, owner } from '../groups/groups'
import { keyOf, type Letter, type Mail, talkOf } from './messageStore'
import type { Media } from './messageFiles'
import type { People } from '../people/people'
import { refuse } from '../phones/refusedRequest'
import type { Rounds } from './groupedWrites'
import type { OwnSettings } from '../people/userSettings'

interface Parts {
  measure: Measure
  mail: Mail
  media: Media
  people: People
  groups: Groups
  settings: OwnSettings
  devices: Devices
  rounds: Rounds
  atomic: Store['atomic']
  /** Hears of a new message once it is on disk and told. */
  sent(letter: Letter, device: Device): void
}

const recallWindow = 70_000
/** Says in the end how long the call was. */
const callRecord = 400
const isFresh = ({ time }: Letter) => Date.now() - time < recallWindow
const largestPayload = 256 * 1024
/** Whoever has had their measure must still get out of a call. */
const hangsUp = 2000

export type Reply<Name extends AskName> = (answer: Answer<Name> | { error: number }) => void

/** Messages: how they are written, who hears of them, and what may become of them. */
export const openTalk = ({ measure, mail, media, people, groups, settings, devices, rounds, atomic, sent }: Parts) => {
  const receivers = (letter: Pick<Letter, 'talk'>): Iterable<string> =>
    letter.talk.startsWith('g ') ? groups.members(letter.talk.slice(2)).keys() : mail.people(letter.talk)

  const batch = (message: WireMessage, uid: number) => new Written({ say: 'batch', messages: [message], changes: [], position: uid, more: false })

  /** To everybody who may see it; the many in a group get the same bytes. */
  const deliver = (letter: Letter, also: Iterable<string> = []) => {
    let shared: Written | undefined
    for (const person of new Set([...receivers(letter), ...also])) {
      const connected = devices.all.get(person)
      if (!connected || !mail.maySee(person, letter)) continue
      const isOwn = person === letter.sender
      const told =
        isOwn || !letter.talk.startsWith('g ') || letter.content.type === 80
          ? batch(mail.seen(person, letter), letter.uid)
          : (shared ??= batch(mail.seen(person, letter), letter.uid))
      for (const device of connected) if (!device.catching) devices.tell(device, told)
    }
  }

  /** Nobody hears of what they never saw; who is still catching up finds the change in its turn. */
  const tellChange = (letter: Letter, id: number, change: (person: string) => WireChange) => {
    for (const person of new Set([...receivers(letter), letter.sender])) {
      const told = [...(devices.all.get(person) ?? [])].filter(device => !device.catching)
      if (!told.length || !mail.sees(person, letter)) continue
      const text = JSON.stringify({ say: 'batch', messages: [], changes: [change(person)], position: id, more: false } satisfies Say)
      for (const device of told) devices.tell(device, text)
    }
  }

  /** Chats of two whose places are on disk. */
  const begun = new Set<string>()

  /** Made as it is written, so that uids rise in the order in which devices hear of them. */
  const write = (sender: string, conversation: ConversationKey, content: WirePayload, more: Partial<Letter> = {}): Letter => {
    const uid = mail.nextUid()
    const letter: Letter = { uid, talk: talkOf(sender, conversation), sender, time: mail.timeOf(uid), content, flag: flagOf(content.type), ...more }
    if (conversation.type === 0 && letter.flag !== PersistFlag.Transparent && !begun.has(letter.talk))
      for (const person of mail.people(letter.talk)) if (!mail.place(person, letter.talk)) mail.enter(person, letter.talk)
    mail.write(letter)
    if (letter.flag !== PersistFlag.Transparent) media.name(letter)
    return letter
  }

  /** Everybody reads a new message within moments: the group hears of all of them at once. */
  const readInGroup = gather(all => {
    const marks = new Map<string, string[]>()
    for (const [id, reader] of [...all].map(it => it.split(' '))) marks.set(id, [...(marks.get(id) ?? []), reader])
    for (const [id, readers] of marks)
      devices.tellEach(groups.members(id).keys(), {
        say: 'reads',
        conversation: { type: 1, target: id, line: 0 },
        reads: readers.map(reader => [reader, mail.place(reader, `g ${id}`)?.readTime ?? 0]),
      })
  })

  /** Batch by batch; until the last one, live messages wait their turn. */
  const missed = function* (device: Device, position: number): Generator<Say, void> {
    for (let from = position; device.catching; ) {
      const batch = mail.missed(device.person, from)
      device.catching = batch.more
      from = batch.position
      yield { say: 'batch', ...batch }
    }
  }

  const mayTalk = (person: string, conversation: ConversationKey, content?: WirePayload) => {
    if (conversation.type === 1) {
      const { type } = groups.memberOf(conversation.target, person)
      const isMuted = type === muted || (groups.groupOf(conversation.target).mute && ![manager, owner, allowed].includes(type))
      // They couldn't even hang up.
      if (isMuted && !(content && isSignal(content.type))) refuse(refusal.muted)
    } else if (conversation.type !== 0) refuse(refusal.notSupported)
    else if (!people.reaches(person, conversation.target) || (!people.isColleague(conversation.target) && !people.find(conversation.target))) refuse(refusal.notFound)
  }

  const visible = (person: string, uid: string): Letter => {
    const letter = mail.find(uid)
    return letter && mail.sees(person, letter) ? letter : refuse(refusal.notFound)
  }
  /** What the office itself says stays as it was said, and who has left a group changes nothing in it. */
  const changeable = (person: string, uid: string): Letter => {
    const letter = visible(person, uid)
    if (letter.talk.startsWith('g ')) groups.memberOf(letter.talk.slice(2), person)
    return isServerOnly(letter.content.type) ? refuse(refusal.noRight) : letter
  }
  const takeBack = (...change: Parameters<Mail['change']>) =>
    atomic(() => {
      media.forget(change[0].uid)
      return mail.change(...change)
    })
  const fits = (content: WirePayload, to?: string[]) => {
    const text = JSON.stringify([content, to])
    if ((content.searchableContent?.length ?? 0) > longestText || text.length > largestPayload) refuse(refusal.tooLarge)
    return Buffer.byteLength(text)
  }
  /** The day's measure: whoever reaches it reads so, once, where they wrote. */
  const pay = ({ userId, person }: Device, conversation: ConversationKey, { type }: WirePayload, bytes: number) => {
    const left = measure.take(userId, 'written', bytes)
    if (left >= 0 || (isSignal(type) && bytes < hangsUp)) return
    let tip: Letter
    if (left + bytes >= 0)
      rounds.soon({
        person,
        write: () => void (tip = write(person, conversation, { type: Type.Tip_Notification, content: measure.text('written') }, { receivers: [person] })),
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
      const letter = mail.find(uid)
      if (!letter || letter.content.type === 80) return
      const content = change(letter.content)
      if (JSON.stringify(content) === JSON.stringify(letter.content)) return
      const id = atomic(() => mail.change(letter, 'updated', letter.sender, content))
      tellChange(letter, id, other => ({ kind: 'updated', message: mail.seen(other, { ...letter, content }) }))
    },
    missed,

    /** Asked all the time: these share their way to the disk, and answer once they are there. */
    often: {
      send({ key, conversation, content, to }: Question<'send'>, device: Device, reply: Reply<'send'>) {
        const { person } = device
        if (isServerOnly(content.type)) refuse(refusal.badRequest)
        const bytes = fits(content, to)
        mayTalk(person, conversation, content)
        const inTalk = conversation.type === 1 ? groups.members(conversation.target) : new Set([person, conversation.target])
        if (to?.some(receiver => !inTalk.has(receiver))) refuse(refusal.notMember)
        pay(device, conversation, content, bytes)
        let letter: Letter
        let isNew = false
        rounds.soon({
          person,
          write() {
            const known = mail.byKey(person, key)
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
        const time = Math.min(asked, mail.now())
        let before: number | undefined
        rounds.soon({
          person,
          write() {
            before = mail.place(person, talk)?.readTime
            mail.markRead(person, talk, time)
          },
          done() {
            reply({})
            if (before === undefined || before === time) return
            devices.tellPerson(person, { say: 'reads', conversation: keyOf(person, talk), reads: [[person, time]] }, device)
            // Going back marks the conversation unread, on the user's own devices only.
            if (time < before || !settings.showsReads(person)) return
            if (conversation.type === 1) readInGroup(`${conversation.target} ${person}`)
            else for (const other of mail.people(talk)) if (other !== person) devices.tellPerson(other, { say: 'reads', conversation: keyOf(other, talk), reads: [[person, time]] })
          },
          failed: () => reply({ error: refusal.serverFault }),
        })
      },
    },

    answers: {
      recall({ uid }, { person }) {
        const found = visible(person, uid)
        // Asked again after a lost answer.
        if (found.content.type === 80 && found.content.content === person) return { message: mail.seen(person, found) }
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
          extra: JSON.stringify({ s: letter.sender, t: content.type, ts: letter.time, sc: content.searchableContent, c: content.content, e: content.extra }),
        }
        const id = takeBack(letter, 'recalled', person, content80)
        const recalled = { ...letter, content: content80 }
        tellChange(letter, id, other => ({ kind: 'recalled', operator: person, message: mail.seen(other, recalled) }))
        return { message: mail.seen(person, recalled) }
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
        const id = atomic(() => mail.change(letter, 'updated', person, content))
        tellChange(letter, id, other => ({ kind: 'updated', message: mail.seen(other, { ...letter, content }) }))
        return {}
      },

      history({ conversation, before, count, types }, { person }) {
        const letters = mail.history(person, talkOf(person, conversation), Number(before), Math.min(count, 200), types)
        return { messages: letters.map(letter => mail.seen(person, letter)) }
      },
      message: ({ uid }, { person }) => ({ message: mail.seen(person, visible(person, uid)) }),
    } satisfies Partial<Answers>,
  }
}

export type Talk = ReturnType<typeof openTalk>
