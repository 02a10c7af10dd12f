import { MessageContentType as Type } from '~/model/im/constants'
import { type ConversationKey, type Question, refusal, type Say, type Welcome, type WirePayload } from '~/model/im/wire'
import type { UserId } from '~/model/records/ids'
import type { Store } from '../core/data/database'
import type { Files } from '../core/data/uploadedFiles'
import type { ReadThread } from '../core/jobs/readThread'
import type { ResumableWork } from '../core/jobs/resumableWork'
import type { Push } from '../core/notices/pushDelivery'
import type { Staff } from '../core/people/staff'
import type { AccountLimits } from '../core/requests/accountLimits'
import { openCalls } from './calls/calls'
import { openPushToTalk } from './calls/pushToTalk'
import { openGroups } from './groups/groups'
import { openGroupStore } from './groups/groupStore'
import { chatIdOf, conversationOf, groupIdOf } from './messages/chatIds'
import { openFirstLoad } from './messages/firstLoad'
import { openBatchedWrites } from './messages/batchedWrites'
import { openMessageChanges } from './messages/messageChanges'
import { openMessageFiles } from './messages/messageFiles'
import { openMessages } from './messages/messages'
import { openMessageSearch } from './messages/messageSearch'
import { openMessageStore, type StoredMessage } from './messages/messageStore'
import { openReadMarks } from './messages/readMarks'
import { openColleagueNews } from './people/colleagueNews'
import { openNames } from './people/names'
import { openPeople } from './people/people'
import { openPeopleRequests } from './people/peopleRequests'
import { openUserSettings } from './people/userSettings'
import { openPushes } from './phones/whoIsPushed'
import { type Device, openConnectedPhones } from './phones/connectedPhones'
import { openConnections } from './phones/connections'
import { refuse } from './phones/refusedRequest'
import { type LateHandlers, openAnswers, type Reply, type RequestHandlers } from './phones/answerRequests'
import type { Tokens } from './phones/tokens'
import { openWelcomes } from './phones/welcome'

interface Parts {
  store: Store
  staff: Staff
  accountLimits: AccountLimits
  files: Files
  inReadThread: ReadThread
  resumableWork: ResumableWork
  push: Push
  tokens: Tokens
  ice(): Welcome['ice']
}

/** Joins the parts of the message service. */
export const openService = ({
  store,
  staff,
  accountLimits,
  files,
  inReadThread,
  resumableWork,
  push,
  tokens,
  ice,
}: Parts) => {
  const userSettings = openUserSettings(store)
  const messageStore = openMessageStore(store)
  const messageFiles = openMessageFiles({ store, staff, files, resumableWork })
  const people = openPeople({ store, staff })
  const groupStore = openGroupStore(store)
  const names = openNames({ people, groupStore, userSettings })
  const devices = openConnectedPhones(people.friends)
  const batchedWrites = openBatchedWrites({ store, together: devices.together })
  const messages = openMessages({
    accountLimits,
    messageStore,
    messageFiles,
    people,
    names,
    groupStore,
    devices,
    batchedWrites,
    sent: (message, device) => told(message, device.clientId),
  })
  const messageChanges = openMessageChanges({ messageStore, messageFiles, messages, groupStore, devices, store })
  const groups = openGroups({
    accountLimits,
    staff,
    messageStore,
    people,
    groupStore,
    devices,
    messages,
    store,
  })
  const { isClosedTo } = groups
  const pushed = openPushes({ store, push, staff, messageStore, names, groupStore, userSettings, devices, isClosedTo })

  /** A message that the office itself sends: part of its transaction, told once that is on disk. */
  const send = (sender: string, conversation: ConversationKey, content: WirePayload) => {
    const message = store.atomic(() => messages.write(sender, conversation, content))
    store.after(() => {
      messages.deliver(message)
      told(message)
    })
    return message
  }
  const calls = openCalls({
    recent: messageStore.callMessages,
    isHere: (person, clientId) => devices.of(person).some(device => !clientId || device.clientId === clientId),
    belongs(person, chatId) {
      const groupId = groupIdOf(chatId)
      return people.isColleague(person) && (!groupId || groupStore.members(groupId).has(person))
    },
    hasLeft: (person, clientId) => !tokens.isGood(staff.accounts.first({ imId: person })?.id ?? 0, clientId),
    record: messageChanges.rewrite,
    say: (person, chatId, content) => void send(person, conversationOf(person, chatId), content),
    ring: pushed.ring,
  })
  /** Beside the connected phones, calls and closed phones hear of each message. */
  const told = (message: StoredMessage, clientId?: string) => {
    calls.hear(message, clientId)
    pushed.message(message, messages.receivers(message.chatId))
  }

  const readMarks = openReadMarks({ store, messageStore, groupStore, userSettings, devices, batchedWrites })
  const lateHandlers: LateHandlers = {
    ...messages.lateHandlers,
    read: readMarks.read,
    send(asked: Question<'send'>, device: Device, reply: Reply<'send'>) {
      const { content, conversation } = asked
      if (
        content.type === Type.VOIP_CONTENT_TYPE_ADD_PARTICIPANT &&
        !calls.mayAdd(device.person, chatIdOf(device.person, conversation), content.content)
      )
        refuse(refusal.noRight)
      messages.lateHandlers.send(asked, device, reply)
    },
    setting(asked, device, reply) {
      if (!userSettings.hasRoom(device.person, asked)) refuse(refusal.tooLarge)
      batchedWrites.soon({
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
  const search = openMessageSearch({ messageStore, inReadThread })
  const handlers: RequestHandlers = {
    ...messages.handlers,
    search({ word, conversation, before, without }, device) {
      const chatOf = (key: ConversationKey) => chatIdOf(device.person, key)
      const asked = {
        word,
        without: without && {
          uids: without.uids.map(Number),
          chats: Object.fromEntries(without.conversations.map(it => [chatOf(it.conversation), it.until])),
        },
      }
      if (!conversation) return search.conversations(device, asked)
      return search.messages(device, { ...asked, chatId: chatOf(conversation), before: Number(before) || undefined })
    },
    history(asked, device) {
      const { conversation, types, before, count } = asked
      if (!types?.length) return messages.handlers.history(asked, device)
      // There may be none of them among a million others.
      const chatId = chatIdOf(device.person, conversation)
      return search.messages(device, { types, chatId, before: Number(before) || undefined, count })
    },
    ...messageChanges.handlers,
    ...groups.handlers,
    ...openPeopleRequests({ people, groupStore, messageStore, devices }),
    ...openPushToTalk({ accountLimits, devices, ...messages }),
    ping(_, { token }) {
      tokens.keep(token)
      return { serverTime: Date.now() }
    },
    ice: () => ({ ice: ice() }),
    device({ hidden, deviceToken, call }, device) {
      if (call !== undefined) calls.isIn(device, call)
      const since = device.hidden
      if (hidden) device.hidden ??= Date.now()
      else if (hidden === false && since) {
        device.hidden = undefined
        devices.woke(device, since)
        readMarks.tellMissed(device, since)
      }
      if (deviceToken) push.put(device, deviceToken)
      return {}
    },
  }

  const colleagueNews = openColleagueNews({ store, staff, people, devices })
  const welcomes = openWelcomes({
    staff,
    tokens,
    push,
    devices,
    messageStore,
    messages,
    firstLoad: openFirstLoad({ messageStore, people, groupStore }),
    people,
    colleagues: colleagueNews.everybody,
    groupStore,
    userSettings,
    calls,
    ice,
  })
  const answer = openAnswers({
    accountLimits,
    batchedWrites,
    handlers,
    lateHandlers,
    changesGroup: ask => Object.hasOwn(groups.handlers, ask),
  })

  return {
    connect: openConnections({ tokens, devices, welcomes, answer }),
    notice: pushed.notice,
    people,
    groupStore,
    enter: messageStore.enter,
    createGroup: groups.handlers.createGroup,
    markRead: messageStore.markRead,
    messageFiles,
    send,
    /** Tells all devices of somebody. */
    say: (userId: UserId, frame: Say) => devices.tellPerson(staff.accounts.get(userId)?.imId ?? '', frame),
    /** Ends somebody's messaging, on one device or on all. */
    end(userId: UserId, clientId?: string) {
      tokens.end(userId, clientId)
      const person = staff.accounts.get(userId)?.imId ?? ''
      store.after(() => {
        for (const device of devices.of(person))
          if (clientId === undefined || device.clientId === clientId) devices.close(device, -1)
      })
    },
  }
}
