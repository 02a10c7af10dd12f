import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import type { Question, Say, Welcome } from '~/model/im/wire'
import type { Push } from '../../core/notices/pushDelivery'
import { replaces } from '../../core/notices/replacedLogins'
import type { Staff } from '../../core/people/staff'
import type { OfficeCalls } from '../calls/calls'
import type { GroupStore } from '../groups/groupStore'
import type { FirstLoad } from '../messages/firstLoad'
import type { Messages } from '../messages/messages'
import type { MessageStore } from '../messages/messageStore'
import type { People } from '../people/people'
import type { UserSettings } from '../people/userSettings'
import type { ConnectedPhones, Device, Written } from './connectedPhones'
import type { ImToken, Tokens } from './tokens'

interface Parts {
  staff: Staff
  tokens: Tokens
  push: Push
  devices: ConnectedPhones
  messageStore: MessageStore
  messages: Messages
  firstLoad: FirstLoad
  people: People
  /** The records of all colleagues, in frames. */
  colleagues(): Written[]
  groupStore: GroupStore
  userSettings: UserSettings
  calls: OfficeCalls
  ice(): Welcome['ice']
}

/** Of so many members of changed groups the welcome itself tells; the others follow, group by group. */
const mostAtOnce = 2000
/** By so much a right clock may be set back. */
const clockSteps = 60_000

/** What a phone is told when it connects: the welcome says what has changed since it was last here, the rest follows frame by frame. */
export const openWelcomes = ({
  staff,
  tokens,
  push,
  devices,
  messageStore,
  messages,
  firstLoad,
  people,
  colleagues,
  groupStore,
  userSettings,
  calls,
  ice,
}: Parts) => {
  /** One phone and one pad of somebody are connected, each with a tab at most; the one that comes last stays. */
  const replaceOthers = (person: string, token: ImToken) => {
    for (const other of devices.of(person)) {
      if (other.clientId === token.clientId) devices.close(other)
      else if (replaces(token, other)) {
        tokens.end(token.userId, other.clientId)
        devices.close(other, -7)
      }
    }
  }

  /** Whatever a stranger has missed waits for the day on which they work here. */
  const nothingFor = ({ person, clientId }: Device, { position, records, rest }: Question<'hello'>): Welcome => ({
    userId: person,
    serverTime: Date.now(),
    records,
    position,
    receipts: true,
    ice: [],
    users: people.since(person, 0),
    groups: [],
    members: {},
    settings: userSettings.of(person),
    reads: [],
    rest,
    calls: [],
    pushKey: push.keyFor(clientId),
    more: false,
  })

  const welcomeOf = (device: Device, said: Question<'hello'>): Welcome => {
    const { person } = device
    // Told by a clock that was ahead: nobody knows what has changed since.
    const asked = said.records > Date.now() + clockSteps ? { ...said, records: 0 } : said
    const anew = !asked.position || messageStore.missedTooMuch(person, asked.position)
    // What a device was told of before its records were all there is as old as its first conversations.
    const since = asked.records || (asked.rest ? messageStore.timeOf(asked.rest.upTo) : 0)
    const changed = anew && !since ? [] : groupStore.of(person, since)
    const isNew = people.isNew(person, asked.records)
    const members: Welcome['members'] = {}
    let room = asked.records ? mostAtOnce : Infinity
    for (const { target } of changed) {
      const all = [...groupStore.members(target).values()]
      room -= all.length
      if (room < 0) break
      members[target] = all
    }
    device.isCatchingUp = !anew
    return {
      userId: person,
      serverTime: Date.now(),
      records: isNew ? undefined : room < 0 ? asked.records : Date.now(),
      position: anew ? messageStore.last() : asked.position,
      receipts: true,
      ice: ice(),
      users: people.since(person, asked.records),
      groups: changed,
      members,
      // Thousands of ids, and each phone connects many times a day.
      friends: isNew ? [] : asked.keepsFriends && !people.haveChanged(asked.records) ? undefined : people.friends(),
      settings: userSettings.of(person),
      reads: anew && !since ? [] : messageStore.reads(person, since),
      rest: anew ? firstLoad.all() : asked.rest,
      calls: calls.of(person).map(message => messageStore.shownTo(person, message)),
      pushKey: push.keyFor(device.clientId),
      more: true,
    }
  }

  return {
    /** Answers the status of the goodbye where the account or its login has ended. */
    greet(
      socket: WebSocket,
      line: Duplex,
      given: ImToken,
      asked: Question<'hello'>,
    ): { device: Device; welcome: Welcome } | number {
      const token = asked.inTab === undefined ? given : tokens.openIn(given, asked)
      const account = staff.accounts.get(token.userId)
      if (!account || account.state !== 'active') return -3
      if (tokens.isReplaced(token)) return -7
      replaceOthers(account.imId, token)
      const device: Device = {
        socket,
        line,
        ...token,
        person: account.imId,
        token: asked.token,
        lastHeard: Date.now(),
        isCatchingUp: true,
        isStranger: !staff.worksHere(account.id),
        unpacks: !!asked.unpacks,
      }
      devices.add(device)
      push.came(device)
      if (asked.deviceToken) push.put(device, asked.deviceToken)
      return { device, welcome: device.isStranger ? nothingFor(device, asked) : welcomeOf(device, asked) }
    },

    /** What follows the welcome: first what the user looks at, then all the rest. */
    *introduce(device: Device, welcome: Welcome): Generator<Say | Written, void> {
      if (device.isStranger) return
      const { person } = device
      const { position, records, rest, serverTime } = welcome
      const late = welcome.groups.filter(({ target }) => !welcome.members[target])
      for (const { target } of late)
        yield { say: 'members', groupId: target, members: [...groupStore.members(target).values()] }
      if (late.length && records) yield { say: 'friends', friends: people.friends(), records: serverTime }
      if (device.isCatchingUp) yield* messages.missed(device, position)
      let hasFriends = false
      const pages = rest && firstLoad.tell(person, rest, uid => hasFriends && people.isColleague(uid))
      const first = pages?.next()
      if (first?.value) yield first.value
      if (!records) {
        yield* colleagues()
        yield { say: 'friends', friends: people.friends(), records: serverTime }
      }
      hasFriends = true
      if (pages) yield* pages
    },
  }
}

export type Welcomes = ReturnType<typeof openWelcomes>
