import { Conversation, MessageConfig, type Names } from '~/model/im'
import { PersistFlag, UserSettingScope as Scope } from '~/model/im/constants'
import type { MessagePayload } from '~/model/im/content'
import { summaryOf } from '~/model/im/summary'
import type { ConversationKey, Say } from '~/model/im/wire'
import type { UserId } from '~/model/records/ids'
import { inTurns } from '../../core/jobs/inTurns'
import type { Store } from '../../core/data/database'
import { type Said, type Told, waitsForMorning } from '../../core/notices/notices'
import type { Push } from '../../core/notices/pushDelivery'
import type { Notice } from '../../core/notices/pushLine'
import type { Staff } from '../../core/people/staff'
import type { Ring } from '../calls/calls'
import type { GroupStore } from '../groups/groupStore'
import { conversationOf, groupIdOf, partnersOf } from '../messages/chatIds'
import type { StoredMessage, MessageStore } from '../messages/messageStore'
import type { NamesOf } from '../people/names'
import type { UserSettings } from '../people/userSettings'
import type { ConnectedPhones } from './connectedPhones'

interface Parts {
  store: Store
  push: Push
  staff: Staff
  messageStore: MessageStore
  names: NamesOf
  groupStore: GroupStore
  userSettings: UserSettings
  devices: ConnectedPhones
  /** Whether it belongs to a company that they have left. */
  isClosedTo(userId: UserId, groupId: string): boolean
}

const slice = 100
const hiddenText = '新消息来了'
const noticePage = '/pages/index/noticeDetails'
const longestSilence = 30_000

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
    const conversation = new Conversation(type, target, line)
    return summaryOf({ conversation, direction: 1, from: message.sender, messageContent }, names, () =>
      names.getUserDisplayName(message.sender),
    )
  } catch {
    return hiddenText
  }
}

/** Pushes for people who look at none of their devices: of messages, notices and calls. */
export const openPushes = ({
  store,
  push,
  staff,
  messageStore,
  names,
  groupStore,
  userSettings,
  devices,
  isClosedTo,
}: Parts) => {
  /** Nothing reaches who has allowed no notices, or is locked out. */
  const reachable = (person: string) => {
    const account = staff.accounts.first({ imId: person })
    return account?.state === 'active' && push.reaches(account.id) ? account.id : undefined
  }
  /** Messages and calls are for who works here, those of a group for who hasn't left its company. */
  const hears = (person: string, chatId: string) => {
    const userId = reachable(person)
    const groupId = groupIdOf(chatId)
    return userId && staff.worksHere(userId) && !(groupId && isClosedTo(userId, groupId)) ? userId : undefined
  }
  const isOn = (person: string, scope: number, key = '') => userSettings.value(person, scope, key) === '1'
  const chatPage = ({ type, target, line }: ConversationKey) =>
    `/pages/conversation/ConversationPage?${new URLSearchParams({ type: String(type), target, line: String(line) })}`

  const isAway = (person: string) => devices.of(person).every(({ hidden }) => hidden)
  const hasSilenced = (person: string, { type, line, target }: ConversationKey) =>
    isOn(person, Scope.GlobalSilent) || isOn(person, Scope.ConversationSilent, `${type}-${line}-${target}`)

  const pushMessage = (person: string, message: StoredMessage) => {
    const { chatId, time } = message
    const userId = hears(person, chatId)
    const key = conversationOf(person, chatId)
    if (!userId || hasSilenced(person, key)) return
    const isHidden = isOn(person, Scope.HiddenNotificationDetail)
    const title =
      key.type === 1 ? groupStore.find(key.target)?.name || '群聊' : names(person).getUserDisplayName(key.target)
    const opens = chatPage(key)
    push.tell(userId, {
      title: isHidden ? hiddenText : title,
      text: isHidden ? '' : digestOf(message, key, names(person)),
      tag: opens,
      opens,
      isRead: () => (messageStore.readTime(person, chatId) ?? 0) >= time,
    })
  }

  /**
   * Above any page where the app is open; the owner's other devices get a push. Who is there says so at least each 20
   * seconds: what looked open, and was dead, is told once more.
   */
  const alert = (person: string, frame: Extract<Say, { say: 'alarm' }>, notice: Notice, only?: Set<string>) => {
    const isWanted = (clientId: string) => !only || only.has(clientId)
    const inFront = devices.of(person).filter(({ hidden, clientId }) => !hidden && isWanted(clientId))
    for (const device of inFront) devices.tell(device, frame)
    const isThere = (clientId: string) => inFront.some(device => device.clientId === clientId)
    const userId = frame.isSilent ? undefined : reachable(person)
    if (userId) push.tell(userId, notice, clientId => isWanted(clientId) && !isThere(clientId))
    const told = Date.now()
    const look = () => {
      const unheard = inFront.filter(({ lastHeard }) => lastHeard < told).map(({ clientId }) => clientId)
      if (unheard.length && store.sql.open && !notice.isRead?.()) alert(person, frame, notice, new Set(unheard))
    }
    if (inFront.length) setTimeout(look, longestSilence).unref()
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

    /** A notice of the office, to the same people; an alarm to every device. Who works for several companies reads which one it is. */
    notice(receivers: Iterable<UserId>, said: Said, { id, about, isOpen }: Told & { isOpen(userId: UserId): boolean }) {
      // It is told in the morning.
      if (waitsForMorning(said)) return
      const { alarm, asks, until, typeCode, organizationId } = said
      const where = new URLSearchParams({ typeCode })
      if (organizationId) where.set('organizationId', String(organizationId))
      const company = staff.organizations.get(organizationId)?.name
      each([...receivers], userId => {
        const person = staff.accounts.get(userId)?.imId
        if (!person || (!alarm && !isAway(person))) return
        const isSilent = alarm !== 'fire' && isOn(person, Scope.GlobalSilent)
        const isNamed = !!company && staff.memberships.count({ userId }) > 1
        const name = isNamed ? `${company}：${said.name}` : said.name
        const opens = isNamed || alarm ? `${noticePage}?${where}` : noticePage
        const notice = {
          title: '智慧办公通知消息',
          text: isOn(person, Scope.HiddenNotificationDetail) ? '' : name,
          tag: `${alarm ? 'alarm' : noticePage} ${about}`,
          opens,
          quiet: !asks,
          until,
          isUrgent: !!alarm,
          isRead: () => !isOpen(userId),
        }
        if (alarm) alert(person, { say: 'alarm', id, name, opens, isSilent }, notice)
        else if (!isSilent && reachable(person)) push.tell(userId, notice)
      })
    },

    ring(person: string, { callId, from, chatId, audioOnly, until, isMissed }: Ring, only?: string[]): string[] {
      // Whom a call names needn't be in its conversation.
      const groupId = groupIdOf(chatId)
      const isThere = groupId ? groupStore.members(groupId).has(person) : partnersOf(chatId).includes(person)
      const userId = isThere && hears(person, chatId)
      if (!userId) return []
      const looksAt = new Set(devices.of(person).flatMap(({ hidden, clientId }) => (hidden ? [] : clientId)))
      const kind = audioOnly ? '[语音通话]' : '[视频通话]'
      return push.tell(
        userId,
        {
          title: names(person).getUserDisplayName(from),
          text: until ? kind : `${kind} ${isMissed ? '未接听' : '已结束'}`,
          tag: callId,
          // The app itself rings as soon as it is open.
          opens: until ? '/' : chatPage(conversationOf(person, chatId)),
          until,
          isUrgent: !!until,
          quiet: !until,
        },
        clientId => !looksAt.has(clientId) && (!only || only.includes(clientId)),
      )
    },
  }
}
