import { Conversation, MessageConfig, type Names, NullGroupInfo, NullUserInfo } from '~/model/im'
import { friendAliasScope, PersistFlag, UserSettingScope as Scope } from '~/model/im/constants'
import type { MessagePayload } from '~/model/im/content'
import { summaryOf } from '~/model/im/summary'
import type { ConversationKey } from '~/model/im/wire'
import { inTurns } from '../../core/jobs/inTurns'
import type { Store } from '../../core/data/database'
import type { Said, Told } from '../../core/notices/notices'
import type { Push } from '../../core/notices/pushDelivery'
import type { Staff } from '../../core/people/staff'
import type { Ring } from '../calls/calls'
import type { GroupStore } from '../groups/groupStore'
import { conversationOf, groupIdOf, partnersOf } from '../messages/chatIds'
import type { StoredMessage, MessageStore } from '../messages/messageStore'
import type { People } from '../people/people'
import type { UserSettings } from '../people/userSettings'
import type { ConnectedPhones } from './connectedPhones'

interface Parts {
  store: Store
  push: Push
  staff: Staff
  messageStore: MessageStore
  people: People
  groupStore: GroupStore
  userSettings: UserSettings
  devices: ConnectedPhones
}

const slice = 100
const hiddenText = '新消息来了'
const noticePage = '/pages/index/noticeDetails'

const read = (content: StoredMessage['content']) => {
  const messageContent = new (MessageConfig.getMessageContentClazz(content.type))()
  messageContent.decode(content as MessagePayload)
  return messageContent
}
/** A long message to a large group is read once. */
const contents = new WeakMap<StoredMessage, ReturnType<typeof read>>()

const digestOf = (message: StoredMessage, { type, target, line }: ConversationKey, names: Names) => {
  try {
    const messageContent = contents.get(message) ?? read(message.content)
    contents.set(message, messageContent)
    return summaryOf({ conversation: new Conversation(type, target, line), direction: 1, messageContent }, names, () =>
      names.getUserDisplayName(message.sender),
    )
  } catch {
    return hiddenText
  }
}

/** Pushes for people who look at none of their devices: of messages, notices and calls. */
export const openPushes = ({ store, push, staff, messageStore, people, groupStore, userSettings, devices }: Parts) => {
  /** Nothing reaches who has allowed no notices, or is locked out. */
  const reachable = (person: string) => {
    const account = staff.accounts.first({ imId: person })
    return account?.state === 'active' && push.reaches(account.id) ? account.id : undefined
  }
  const nameFor = (person: string) => (other: string) =>
    userSettings.value(person, friendAliasScope, other) || people.find(other)?.displayName || '用户'
  const namesFor = (person: string): Names => {
    const getUserDisplayName = nameFor(person)
    const getUserInfo = (id: string) => Object.assign(new NullUserInfo(id), { displayName: getUserDisplayName(id) })
    return {
      getUserId: () => person,
      getUserInfo,
      getUserInfos: ids => ids.map(getUserInfo),
      getUserDisplayName,
      getGroupMemberDisplayName: (_, id) => getUserDisplayName(id),
      getGroupInfo: id => Object.assign(new NullGroupInfo(id), groupStore.find(id)),
    }
  }
  const isOn = (person: string, scope: number, key = '') => userSettings.value(person, scope, key) === '1'
  const chatPage = ({ type, target, line }: ConversationKey) =>
    `/pages/conversation/ConversationPage?${new URLSearchParams({ type: String(type), target, line: String(line) })}`

  const isAway = (person: string) => devices.of(person).every(({ hidden }) => hidden)
  const hasSilenced = (person: string, { type, line, target }: ConversationKey) =>
    isOn(person, Scope.GlobalSilent) || isOn(person, Scope.ConversationSilent, `${type}-${line}-${target}`)

  const pushMessage = (person: string, message: StoredMessage) => {
    const userId = reachable(person)
    const { chatId, time } = message
    const key = conversationOf(person, chatId)
    if (!userId || hasSilenced(person, key)) return
    const isHidden = isOn(person, Scope.HiddenNotificationDetail)
    const title = key.type === 1 ? groupStore.find(key.target)?.name || '群聊' : nameFor(person)(key.target)
    const opens = chatPage(key)
    push.tell(userId, {
      title: isHidden ? hiddenText : title,
      text: isHidden ? '' : digestOf(message, key, namesFor(person)),
      tag: opens,
      opens,
      isRead: () => (messageStore.readTime(person, chatId) ?? 0) >= time,
    })
  }

  /** What fails for one keeps nobody else from hearing of it. */
  const each = <T>(receivers: T[], tell: (receiver: T) => void) =>
    void inTurns('pushes', receivers, slice, some => {
      for (const receiver of some)
        try {
          // The office may close in between.
          if (store.sql.open) tell(receiver)
        } catch (error) {
          console.error('a push failed:', error)
        }
      return []
    })

  return {
    /** A new message, to everybody who looks at none of their devices. */
    message(message: StoredMessage, receivers: Iterable<string>) {
      if (message.flag !== PersistFlag.Persist_And_Count) return
      each(
        [...receivers].filter(
          person => person !== message.sender && messageStore.isFor(person, message) && isAway(person),
        ),
        person => pushMessage(person, message),
      )
    },

    /** A notice of the office, to the same people; who works for several companies reads which one it is. */
    notice(receivers: Iterable<number>, said: Said, { about }: Told) {
      // Who leaves does so at midnight, and all that waited for them goes to others: it has time until the morning.
      const canWait = !!said.canWait && new Date().getHours() < 7
      const company = staff.organizations.get(said.organizationId)?.name
      each([...receivers], userId => {
        const person = staff.accounts.get(userId)?.imId
        if (!person || !reachable(person) || isOn(person, Scope.GlobalSilent) || !isAway(person)) return
        const isHidden = isOn(person, Scope.HiddenNotificationDetail)
        const name = company && staff.memberships.count({ userId }) > 1 ? `${company}：${said.name}` : said.name
        push.tell(userId, {
          title: '智慧办公通知消息',
          text: isHidden ? '' : name,
          tag: `${noticePage} ${about}`,
          opens: noticePage,
          quiet: !said.asks || canWait,
          isUrgent: said.isUrgent,
        })
      })
    },

    ring(person: string, { callId, from, chatId, audioOnly, until, isMissed }: Ring, only?: string[]): string[] {
      const userId = reachable(person)
      // Whom a call names needn't be in its conversation.
      const groupId = groupIdOf(chatId)
      const isThere = groupId ? groupStore.members(groupId).has(person) : partnersOf(chatId).includes(person)
      if (!userId || !isThere) return []
      const looksAt = new Set(devices.of(person).flatMap(({ hidden, clientId }) => (hidden ? [] : clientId)))
      const kind = audioOnly ? '[语音通话]' : '[视频通话]'
      return push.tell(
        userId,
        {
          title: nameFor(person)(from),
          text: until ? kind : `${kind} ${isMissed ? '未接听' : '已结束'}`,
          tag: callId,
          // The app itself rings as soon as it is open.
          opens: until ? '/' : chatPage(conversationOf(person, chatId)),
          until,
          quiet: !until,
        },
        clientId => !looksAt.has(clientId) && (!only || only.includes(clientId)),
      )
    },
  }
}
