import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import { type AskName, type ConversationKey, type Question, refusal, type Say, type Welcome, type WirePayload } from '~/model/im/wire'
import type { Store } from '../core/database'
import type { Staff } from '../core/staff'
import type { Answers } from './answers'
import { type Device, openDevices } from './devices'
import { gather } from './gather'
import { openGroups } from './groups'
import { openMail, talkOf } from './mail'
import { openGroupWork } from './groupWork'
import { openPeople } from './people'
import { questions } from './questions'
import { Refused, refuse } from './refused'
import { openRounds } from './rounds'
import { openSettings } from './settings'
import { openTalk, type Reply } from './talk'
import type { ImToken, openTokens } from './tokens'

interface Parts {
  store: Store
  staff: Staff
  tokens: ReturnType<typeof openTokens>
  /** One transaction; what `after` collects follows once it is on disk. */
  atomic<T>(work: () => T): T
  after(tell: () => void): void
  ice(): Welcome['ice']
}

const kindOf = (platform: number) => (platform === 8 || platform === 9 ? 'pad' : 'phone')

export const openService = ({ store, staff, tokens, atomic, after, ice }: Parts) => {
  const settings = openSettings(store)
  const mail = openMail(store)
  const people = openPeople(store, staff)
  const groups = openGroups(store)
  const devices = openDevices(people.isColleague)
  const rounds = openRounds({ store, atomic, together: devices.together })
  const talk = openTalk({ mail, people, groups, settings, devices, rounds })
  const groupWork = openGroupWork({ mail, people, groups, devices, rounds, talk, after })

  const welcome = (socket: WebSocket, line: Duplex, token: ImToken, asked: Question<'hello'>): [Device, Welcome] | number => {
    const account = staff.accounts.get(token.userId)
    if (!account || account.state !== 'active') return -3
    if (tokens.isReplaced(token)) return -7
    const person = account.imId
    for (const other of devices.of(person)) {
      if (other.clientId === token.clientId) devices.close(other)
      else if (kindOf(other.platform) === kindOf(token.platform)) {
        tokens.end(token.userId, other.clientId)
        devices.close(other, -7)
      }
    }
    const device: Device = {
      socket,
      line,
      person,
      userId: account.id,
      clientId: token.clientId,
      platform: token.platform,
      token: asked.token,
      heard: Date.now(),
      catching: true,
      watched: new Map(),
    }
    devices.add(device)
    rounds.flush()
    const anew = !asked.position || mail.missedTooMuch(person, asked.position)
    const since = anew ? 0 : asked.records
    const mine = groups.of(person).filter(group => Math.max(group.updateDt, group.memberUpdateDt) > since)
    return [
      device,
      {
        userId: person,
        serverTime: Date.now(),
        position: anew ? mail.last() : asked.position,
        receipts: true,
        ice: ice(),
        users: people.since(person, since),
        groups: mine,
        members: Object.fromEntries(mine.map(({ target }) => [target, [...groups.members(target).values()]])),
        friends: people.friends(person),
        settings: settings.of(person),
        reads: mail.reads(person, since),
        conversations: anew ? mail.snapshot(person) : undefined,
        more: !anew,
      },
    ]
  }

  const often = {
    ...talk.often,
    setting(asked: Question<'setting'>, device: Device, reply: Reply<'setting'>) {
      rounds.soon({
        write: () => settings.put(device.person, asked),
        done() {
          reply({})
          devices.tellPerson(device.person, { say: 'setting', settings: [asked] }, device)
        },
        failed: () => reply({ error: refusal.serverFault }),
      })
    },
  }

  const answers: Answers = {
    ...talk.answers,
    ...groupWork.answers,
    ping: () => ({ serverTime: Date.now() }),

    users: ({ ids }, { person }) => ({ users: ids.slice(0, 500).flatMap(id => people.find(id) ?? []).map(user => people.shownTo(person, user)) }),
    /** Also those that the asker has left: the conversation still bears the name. */
    groups: ({ ids }, { person }) => ({ groups: ids.slice(0, 500).flatMap(id => (mail.place(person, `g ${id}`) ? (groups.find(id) ?? []) : [])) }),
    members: ({ groupId }, { person }) => (groups.memberOf(groupId, person), { members: [...groups.members(groupId).values()] }),
    searchUsers: ({ word, page }, { person }) => ({ users: word.trim() ? people.search(person, word.trim(), page) : [] }),

    modifyMe: () => refuse(refusal.notSupported),

    watch({ users, groups: ids, seconds }, { person, watched }) {
      const mates = ids.flatMap(id => (groups.members(id).has(person) ? [...groups.members(id).keys()] : []))
      const known = users.filter(user => people.isColleague(person) || mail.place(person, talkOf(person, { type: 0, target: user, line: 0 })))
      const wanted = [...known, ...mates].slice(0, 1000)
      for (const user of wanted) {
        if (seconds) watched.set(user, Date.now() + seconds * 1000)
        else watched.delete(user)
      }
      return { states: seconds ? wanted.map(devices.state) : [] }
    },
  }

  const connect = (socket: WebSocket, line: Duplex) => {
    let device: Device | undefined
    const strangers = setTimeout(() => !device && socket.close(), 10_000)
    socket.on('message', data => {
      let frame: { n: number; ask: AskName } | null
      try {
        frame = JSON.parse(String(data))
      } catch {
        return socket.close()
      }
      if (!frame) return socket.close()
      const { n, ask } = frame
      const reply = (answer: object) => {
        const text = JSON.stringify({ re: n, ...answer })
        if (device) devices.tell(device, text)
        else if (socket.readyState === 1) socket.send(text)
      }
      try {
        if (!Object.hasOwn(questions, ask)) return reply({ error: refusal.notSupported })
        const question = questions[ask].safeParse(frame)
        if (!question.success) return reply({ error: refusal.badRequest })
        if (ask === 'hello') {
          const asked = question.data as Question<'hello'>
          const token = tokens.find(asked.token)
          const met = token && token.clientId === asked.clientId ? welcome(socket, line, token, asked) : -1
          if (typeof met === 'number') {
            socket.send(JSON.stringify({ say: 'bye', status: met } satisfies Say))
            return socket.close()
          }
          clearTimeout(strangers)
          device = met[0]
          reply(met[1])
          if (met[1].more) talk.catchUp(device, asked.position)
          else device.catching = false
          return
        }
        if (!device) return socket.close()
        device.heard = Date.now()
        if (Object.hasOwn(often, ask)) return (often[ask as keyof typeof often] as (asked: unknown, device: Device, reply: (answer: object) => void) => void)(question.data, device, reply)
        if (ask === 'goodbye') {
          if ((question.data as Question<'goodbye'>).session) tokens.end(device.userId, device.clientId)
          return devices.close(device)
        }
        const answer = answers[ask as keyof Answers] as (asked: unknown, device: Device) => object
        reply(answer(question.data, device))
      } catch (error) {
        if (!(error instanceof Refused)) console.error('im', ask, error)
        reply({ error: error instanceof Refused ? error.code : refusal.serverFault })
      }
    })
    socket.on('close', () => {
      clearTimeout(strangers)
      if (device) devices.close(device)
    })
    socket.on('error', () => socket.terminate())
  }

  let toldFriends = ''
  const tellOfPeople = gather(changed => {
    const users = [...changed].flatMap(person => people.find(person) ?? [])
    const text = Buffer.from(JSON.stringify({ say: 'users', users } satisfies Say))
    // One list for everybody, but for their own name in it.
    const friends = people.colleagues().map(uid => `,"${uid}"`).join('')
    for (const [person, connected] of devices.all)
      for (const device of connected)
        if (people.isColleague(person)) {
          devices.tell(device, text)
          if (friends !== toldFriends) devices.tell(device, `{"say":"friends","friends":[${friends.replace(`,"${person}"`, '').slice(1)}]}`)
        } else if (changed.has(person)) {
          devices.tell(device, { say: 'users', users: users.filter(({ uid }) => uid === person) })
          devices.tell(device, { say: 'friends', friends: [] })
        }
    toldFriends = friends
  })

  staff.onChange(userId => {
    const { imId, state } = staff.accounts.get(userId) ?? {}
    const wasColleague = !!imId && people.isColleague(imId)
    const person = people.changed(userId)
    if (!person) return
    if (state !== 'active') for (const device of devices.of(person)) devices.close(device, -3)
    // Who is only locked out keeps their groups.
    if (state === 'left' || (state === 'active' && wasColleague && !people.isColleague(person))) groupWork.quitAll(person)
    tellOfPeople(person)
  })

  return {
    connect,
    people,
    groups,
    /** A message that the office itself sends: part of its transaction, told once that is on disk. */
    send(sender: string, conversation: ConversationKey, content: WirePayload) {
      const letter = atomic(() => talk.write(sender, conversation, content))
      after(() => talk.deliver(letter))
    },
    /** Tells all devices of somebody. */
    say: (userId: number, frame: Say) => devices.tellPerson(staff.accounts.get(userId)?.imId ?? '', frame),
    /** Ends somebody's messaging, on one device or on all. */
    end(userId: number, clientId?: string) {
      tokens.end(userId, clientId)
      const person = staff.accounts.get(userId)?.imId ?? ''
      for (const device of devices.of(person)) if (clientId === undefined || device.clientId === clientId) devices.close(device, -1)
    },
  }
}
