import { MessageContentType as Type } from '~/model/im/constants'
import { type ConversationKey, type Question, refusal, type Say, type Welcome, type WirePayload } from '~/model/im/wire'
import type { Store } from '../core/data/database'
import type { Files } from '../core/data/files'
import type { ReadThread } from '../core/jobs/readThread'
import type { Push } from '../core/notices/push'
import type { Staff } from '../core/people/staff'
import type { AccountLimits } from '../core/requests/accountLimits'
import { openCalls } from './calls/calls'
import { openPushToTalk } from './calls/pushToTalk'
import { openGroupChanges } from './groups/groupChanges'
import { openGroups } from './groups/groups'
import { openFirstLoad } from './messages/firstLoad'
import { openGroupedWrites } from './messages/groupedWrites'
import { openMessageFiles } from './messages/messageFiles'
import { openMessages } from './messages/messages'
import { openMessageSearch } from './messages/messageSearch'
import { keyOf, openMessageStore, type StoredMessage, talkOf } from './messages/messageStore'
import { openColleagueNews } from './people/colleagueNews'
import { openPeople } from './people/people'
import { openPeopleRequests } from './people/peopleRequests'
import { openUserSettings } from './people/userSettings'
import { openClosedPhones } from './phones/closedPhones'
import { type Device, openConnectedPhones, pushOwnerOf } from './phones/connectedPhones'
import { openConnections } from './phones/connections'
import { refuse } from './phones/refusedRequest'
import { type LateHandlers, openAnswers, type Reply, type RequestHandlers } from './phones/requestHandlers'
import type { Tokens } from './phones/tokens'
import { openWelcomes } from './phones/welcome'

interface Parts {
  store: Store
  staff: Staff
  accountLimits: AccountLimits
  files: Files
  inReadThread: ReadThread
  push: Push
  tokens: Tokens
  /** One transaction; what `after` collects follows once it is on disk. */
  atomic<T>(work: () => T): T
  after(tell: () => void): void
  ice(): Welcome['ice']
}

/** Joins the parts of the message service. */
export const openService = ({
  store,
  staff,
  accountLimits,
  files,
  inReadThread,
  push,
  tokens,
  atomic,
  after,
  ice,
}: Parts) => {
  const userSettings = openUserSettings(store)
  const messageStore = openMessageStore(store)
  const messageFiles = openMessageFiles({ store, staff, files })
  const people = openPeople({ store, staff, messageStore })
  const groups = openGroups(store)
  const devices = openConnectedPhones(people.isColleague)
  const groupedWrites = openGroupedWrites({ store, together: devices.together })
  const messages = openMessages({
    accountLimits,
    messageStore,
    messageFiles,
    people,
    groups,
    userSettings,
    devices,
    groupedWrites,
    atomic,
    sent: (letter, device) => told(letter, device.clientId),
  })
  const groupChanges = openGroupChanges({ messageStore, people, groups, devices, atomic, messages, after })
  const closedPhones = openClosedPhones({ push, staff, messageStore, people, groups, userSettings, devices })

  /** A message that the office itself sends: part of its transaction, told once that is on disk. */
  const send = (sender: string, conversation: ConversationKey, content: WirePayload) => {
    const letter = atomic(() => messages.write(sender, conversation, content))
    after(() => {
      messages.deliver(letter)
      told(letter)
    })
  }
  const calls = openCalls({
    recent: messageStore.calls,
    isHere: (person, clientId) => devices.of(person).some(device => !clientId || device.clientId === clientId),
    belongs: (person, place) =>
      people.isActive(person) && (!place.startsWith('g ') || groups.members(place.slice(2)).has(person)),
    hasLeft: (person, clientId) => !tokens.isGood(staff.accounts.first({ imId: person })?.id ?? 0, clientId),
    record: messages.rewrite,
    say: (person, place, content) => send(person, keyOf(person, place), content),
    ring: closedPhones.ring,
  })
  /** Beside the connected phones, calls and closed phones hear of each message. */
  const told = (letter: StoredMessage, clientId?: string) => {
    calls.hear(letter, clientId)
    closedPhones.message(letter, messages.receivers(letter))
  }

  const lateHandlers: LateHandlers = {
    ...messages.lateHandlers,
    send(asked: Question<'send'>, device: Device, reply: Reply<'send'>) {
      const { content, conversation } = asked
      if (
        content.type === Type.VOIP_CONTENT_TYPE_ADD_PARTICIPANT &&
        !calls.mayAdd(device.person, talkOf(device.person, conversation), content.content)
      )
        refuse(refusal.noRight)
      messages.lateHandlers.send(asked, device, reply)
    },
    search: openMessageSearch({ accountLimits, messageStore, inReadThread }),
    setting(asked, device, reply) {
      if (!userSettings.hasRoom(device.person, asked)) refuse(refusal.tooLarge)
      groupedWrites.soon({
        person: device.person,
        write: () => userSettings.put(device.person, asked),
        done() {
          reply({})
          devices.tellPerson(device.person, { say: 'setting', settings: [asked] }, device)
        },
        failed: () => reply({ error: refusal.serverFault }),
      })
    },
  }
  const handlers: RequestHandlers = {
    ...messages.handlers,
    ...groupChanges.handlers,
    ...openPeopleRequests({ people, groups, messageStore, devices }),
    ...openPushToTalk({ devices, peopleIn: place => messages.receivers({ talk: place }), mayTalk: messages.mayTalk }),
    ping(_, { token }) {
      tokens.keep(token)
      return { serverTime: Date.now() }
    },
    ice: () => ({ ice: ice() }),
    device({ hidden, deviceToken, call }, device) {
      if (call !== undefined) calls.isIn(device, call)
      device.hidden = hidden ?? device.hidden
      if (deviceToken) push.put(pushOwnerOf(device), deviceToken)
      return {}
    },
  }

  const colleagueNews = openColleagueNews({ staff, people, devices, hasLeft: groupChanges.quitAll })
  const welcomes = openWelcomes({
    staff,
    tokens,
    push,
    devices,
    messageStore,
    messages,
    firstLoad: openFirstLoad({ messageStore, people, groups }),
    people,
    colleagues: colleagueNews.everybody,
    groups,
    userSettings,
    calls,
    ice,
  })
  const answer = openAnswers({
    accountLimits,
    groupedWrites,
    handlers,
    lateHandlers,
    changesGroup: ask => Object.hasOwn(groupChanges.handlers, ask),
  })

  return {
    connect: openConnections({ tokens, accountLimits, devices, welcomes, answer }),
    tellClosed: closedPhones.notice,
    people,
    groups,
    enter: messageStore.enter,
    messageFiles,
    send,
    /** Tells all devices of somebody. */
    say: (userId: number, frame: Say) => devices.tellPerson(staff.accounts.get(userId)?.imId ?? '', frame),
    /** Ends somebody's messaging, on one device or on all. */
    end(userId: number, clientId?: string) {
      tokens.end(userId, clientId)
      const person = staff.accounts.get(userId)?.imId ?? ''
      for (const device of devices.of(person))
        if (clientId === undefined || device.clientId === clientId) devices.close(device, -1)
    },
  }
}
