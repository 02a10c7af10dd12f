import type { ChildProcess } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { gunzipSync } from 'node:zlib'
import { WebSocket } from 'ws'
import { CallAddParticipantNotification, CallStartMessageContent } from '~/model/im/callContents'
import { MessageContentType as Type } from '~/model/im/constants'
import type { Answer, AskName, Question, WirePayload } from '~/model/im/wire'
import { tell } from './asker'
import type { Held } from './office'

/** All that a phone may say over its line, at its worst, with so many others connected, and so often in a row. */
const connected = 500
const times = 10

interface Login {
  im: { id: string; token: string }
}
const open = async (port: number, { im }: Login, position = Date.now() * 1000, unpacks = true) => {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/im`, { maxPayload: 1e9 })
  const waiting = new Map<number, (answer: never) => void>()
  let [n, bytes] = [0, 0]
  let started = () => {}
  const start = new Promise<void>(resolve => (started = resolve))
  socket.on('message', (sent: Buffer) => {
    // Of the crowd nobody reads on.
    if (unpacks && !waiting.size) return
    const data = sent[0] === 0x1f ? gunzipSync(sent) : sent
    bytes += data.length
    const [begin, end] = [data.subarray(0, 30), data.subarray(-300)].map(String)
    const isLast = /^{"say":"batch"/.test(begin) ? end.includes('"more":false') : /^{"say":"chats"/.test(begin)
    if (isLast && !end.includes('"rest":{')) started()
    if (!begin.startsWith('{"re"')) return
    const { re, ...answer } = JSON.parse(String(data)) as { re: number }
    waiting.get(re)?.(answer as never)
    waiting.delete(re)
  })
  await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject))
  const ask = <Name extends AskName>(name: Name, question: Question<Name>) =>
    new Promise<Answer<Name> & { error?: number }>(answered => {
      waiting.set(++n, answered)
      socket.send(JSON.stringify({ n, ask: name, ...question }))
    })
  await ask('hello', {
    token: im.token,
    clientId: im.id,
    platform: 2,
    position,
    records: position && Math.floor(position / 1000),
    unpacks,
  })
  return { ask, start: () => start.then(() => bytes), close: () => socket.close() }
}
type Phone = Awaited<ReturnType<typeof open>>

interface Scene extends Pick<Phone, 'ask'> {
  id: string
  mates: string[]
  files: string[]
  /** A group of them all. */
  group: string
  /** Sends it to the group; answers its uid. */
  say(content: WirePayload): Promise<string>
  call: string
}
/** No packing makes it shorter. */
const noise = (letters: number) => randomBytes(letters).toString('base64').slice(0, letters)
const all = ({ group }: Scene) => ({ type: 1, target: group, line: 0 })
const long = (): WirePayload => ({ type: Type.Text, searchableContent: noise(50_000), extra: noise(4000) })
const record = ({ files }: Scene): WirePayload => ({
  type: Type.Composite_Message,
  content: files.map(key => `/files/${key}/a.jpg`).join(),
})
const found = ({ ask, mates }: Scene, members = mates, extra = '') =>
  ask('createGroup', { name: '大家', portrait: '', extra, type: 0, members }).then(({ groupId }) => groupId)
const invitation = (callId: string, targetIds: string[], pin = '') =>
  Object.assign(new CallStartMessageContent(), { callId, targetIds, pin }).encode() as WirePayload

/** Several leave together. */
type Asked<Name extends AskName> = Question<Name> | Question<Name>[] | Promise<Question<Name>>
type Worst = { [Name in AskName]: Record<string, (it: Scene, at: number) => Asked<Name>> }
const key = () => crypto.randomUUID()
const ids = () => Array.from({ length: 2000 }, () => key())
const worst: Worst = {
  // Those of others are measured after each.
  hello: {},
  goodbye: {},
  send: {
    'a long text': it => ({ key: key(), conversation: all(it), content: long() }),
    'many short ones': it =>
      Array.from({ length: 100 }, () => ({
        key: key(),
        conversation: all(it),
        content: { type: Type.Text, searchableContent: noise(100) },
      })),
    'a record with 2,000 files': it => ({ key: key(), conversation: all(it), content: record(it) }),
    'an invitation to a call': it => ({
      key: key(),
      conversation: all(it),
      content: invitation(key(), it.mates.slice(0, 8), noise(2000)),
    }),
    'another one for the call': it => ({
      key: key(),
      conversation: all(it),
      content: Object.assign(new CallAddParticipantNotification(), {
        callId: it.call,
        participants: it.mates.slice(-8),
        existParticipants: [],
        pin: noise(2000),
      }).encode() as WirePayload,
    }),
    'a signal': it => ({
      key: key(),
      conversation: all(it),
      content: { type: Type.VOIP_CONTENT_TYPE_SIGNAL, binaryContent: noise(240_000) },
      to: [it.id],
    }),
  },
  recall: { 'a record with 2,000 files': async it => ({ uid: await it.say(record(it)) }) },
  delete: { 'a record with 2,000 files': async it => ({ uid: await it.say(record(it)) }) },
  update: {
    'a long text': async it => ({ uid: await it.say({ type: Type.Text, searchableContent: '?' }), content: long() }),
  },
  read: { 'back and forth': (it, at) => ({ conversation: all(it), time: at % 2 ? Date.now() : 0 }) },
  history: {
    'of a type that there is none of': it => ({ conversation: all(it), before: '0', count: 200, types: [999] }),
    'all of it': it => ({ conversation: all(it), before: '0', count: 200 }),
  },
  message: { 'a long one': async it => ({ uid: await it.say(long()) }) },
  search: { 'what nobody has said': () => ({ word: noise(100) }) },
  users: { everybody: it => ({ ids: it.mates }), nobody: () => ({ ids: ids() }) },
  groups: { none: () => ({ ids: ids() }) },
  members: { 'of all': it => ({ groupId: it.group }) },
  searchUsers: {
    nobody: () => ({ word: noise(2000), type: 0, page: 0 }),
    everybody: () => ({ word: '1', type: 0, page: 99 }),
  },
  createGroup: {
    'with everybody': ({ mates }) => ({
      name: noise(2000),
      portrait: `/files/${key()}/${'x'.repeat(1900)}`,
      extra: noise(2000),
      type: 0,
      members: mates,
      notice: { type: 0, extra: noise(2000) },
    }),
  },
  addMembers: {
    everybody: async it => ({
      groupId: await found(it, it.mates.slice(0, 1)),
      members: it.mates.slice(1),
      extra: noise(100),
    }),
  },
  removeMembers: { everybody: async it => ({ groupId: await found(it), members: it.mates }) },
  quitGroup: { 'of everybody': async it => ({ groupId: await found(it) }) },
  dismissGroup: { 'of everybody': async it => ({ groupId: await found(it) }) },
  modifyGroup: {
    name: it => ({ groupId: it.group, field: 0, value: noise(2000) }),
    extra: it => ({ groupId: it.group, field: 2, value: noise(2000) }),
  },
  transferGroup: { 'to another one': async it => ({ groupId: await found(it), owner: it.mates[0] }) },
  setMemberType: { everybody: (it, at) => ({ groupId: it.group, members: it.mates, role: at % 2 ? 3 : 0 }) },
  memberAlias: {
    'of another one each time': (it, at) => ({
      groupId: it.group,
      memberId: it.mates[at],
      alias: noise(2000),
      extra: noise(100),
    }),
  },
  setting: { 'a long one': () => ({ scope: 31, key: key(), value: noise(20_000) }) },
  modifyMe: { name: () => ({ field: 0, value: noise(200_000) }) },
  watch: {
    'who does not exist': () => Array.from({ length: 3 }, () => ({ users: ids(), groups: ids(), seconds: 1e9 })),
    everybody: it => ({ users: it.mates, groups: Array.from({ length: 100 }, () => it.group), seconds: 1e9 }),
  },
  ping: { '': () => ({}) },
  ice: { '': () => ({}) },
  talk: { 'on and off': (it, at) => ({ conversation: all(it), on: !(at % 2) }) },
  sound: {
    'to everybody': async it => {
      await it.ask('talk', { conversation: all(it), on: true })
      return { conversation: all(it), data: noise(2000) }
    },
  },
  device: {
    'reached elsewhere each time': () => ({
      call: noise(2000),
      deviceToken: JSON.stringify({
        endpoint: `https://${randomBytes(8).toString('hex')}.notify.windows.com/${noise(900)}`,
        keys: { p256dh: noise(87), auth: noise(22) },
      }),
    }),
  },
}

export interface Said {
  what: string
  /** The longest stretch of the thread, of the next start of somebody else's phone, too. */
  ms: number
  /** For each ask: bytes that this start takes more, and that the office keeps. */
  start: number
  kept: number
  refused?: number
}

export const saidAtWorst = async (office: ChildProcess, port: number, company: number, people: number[], some = '') => {
  const logins = await tell<Login[]>(office, {
    open: people.slice(0, connected + 2).map(userId => ({ userId, organizationId: company })),
  })
  const [mine, absent, ...others] = logins
  await tell(office, { look: true })
  const phones: Phone[] = []
  for (const login of others) phones.push(await open(port, login))
  const phone = await open(port, mine, undefined, false)
  const mates = [absent, ...others].map(({ im }) => im.id).slice(0, 499)
  const files = await tell<string[]>(office, { files: { userId: people[0], many: 2000 } })
  const it: Scene = {
    id: mine.im.id,
    ask: phone.ask,
    mates,
    files,
    group: '',
    call: key(),
    say: content => phone.ask('send', { key: key(), conversation: all(it), content }).then(({ uid }) => uid),
  }
  it.group = await found(it)
  const started = async (position: number) => {
    const one = await open(port, absent, position, false)
    const bytes = await one.start()
    one.close()
    return bytes
  }
  /** Once all phones have taken what they were told. */
  const heap = async () => {
    for (const one of phones) await one.ask('ping', {})
    const found: number[] = []
    // Large pieces go a while after they are let go.
    for (let at = 0; at < 4; at++) {
      await sleep(400)
      found.push(await tell<number>(office, { heap: true }))
    }
    return Math.min(...found)
  }

  // What the office tells everybody it remembers from the first time on.
  await started(0)

  const measured: Said[] = []
  for (const [name, variants] of Object.entries(worst))
    for (const [variant, make] of Object.entries(variants)) {
      const what = `${name} ${variant}`.trim()
      if (!what.includes(some)) continue
      if (what.includes('for the call')) await it.say(invitation(it.call, mates.slice(0, 2)))
      const asked: Question<'send'>[][] = []
      for (let at = 0; at < times; at++) asked.push([(await make(it, at)) as Question<'send'>].flat())
      const since = Date.now() * 1000
      const before = await heap()
      const [anew, again] = [await started(0), await started(since)]
      await tell(office, { held: true })
      let refused: number | undefined
      for (const together of asked)
        for (const { error } of await Promise.all(together.map(one => phone.ask(name as 'send', one))))
          refused ??= error
      const start = Math.max((await started(0)) - anew, (await started(since)) - again) / times
      const held = await tell<Held[]>(office, { held: true })
      const kept = ((await heap()) - before) / times
      measured.push({ what, ms: Math.max(0, ...held.map(({ ms }) => ms)), start, kept, refused })
    }
  phone.close()
  for (const other of phones) other.close()
  return measured
}
