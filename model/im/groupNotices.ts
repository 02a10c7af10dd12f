/*
 * Makes a message class for each kind of group notice out of a table row, through one factory. The
 * row drives everything: the constructor fills the fields by position, encode packs them under
 * short keys, and decode reads them back through a checker built from the same row. The text is
 * never sent; formatNotification makes it from the fields, the given name lookups and whether the
 * user is the sender. A received notice therefore has to be decoded before its text is asked for.
 */
import { type InConversation, GroupNotificationContent, type MessagePayload } from './content'
import { anything, list, record, text } from './fields'
import { pack, unpack } from './long'
import type { Names } from './people'

/**
 * What happened in a group. Each kind is a row: its type, the fields in the order in which it is
 * built, the key under which each field travels, and its text.
 */
type Notice<Fields> = GroupNotificationContent & Fields

/** How a notice speaks of people: by their names in its group. */
const wordsOf = (it: GroupNotificationContent & { operator?: string }, names: Names) => {
  const member = (userId = '') => names.getGroupMemberDisplayName(it.groupId ?? '', userId)
  // Prefers the alias, then the display name, then the bare id, so an unknown person still shows
  // as something. An empty alias is skipped too.
  const plainName = (userId = '', groupId?: string) => {
    const { friendAlias, displayName } = names.getUserInfo(userId, false, groupId)
    return friendAlias || displayName || userId
  }
  return {
    names,
    member,
    // Each name brings its own leading space: x and y give " 名x 名y". Rows that add a space before
    // the list end up with two.
    plainNames: (userIds: string[]) =>
      names
        .getUserInfos(userIds, it.groupId)
        .map(({ displayName }) => ` ${displayName}`)
        .join(''),
    // Keeps the order of the ids and uses names in the group, whereas plainNames uses display
    // names.
    members: (userIds: string[] = []) => userIds.map(id => ` ${member(id)}`).join(''),
    /** Who did it. */
    actor: () => (it.fromSelf ? '您' : member(it.operator)),
    // Says 你 where actor says 您, and asks for the user's info instead of the member name.
    plainActor: () => (it.fromSelf ? '你' : plainName(it.operator, it.groupId)),
    /** Whose it is, where it isn't the actor's own. */
    of: (userId: string) => (userId ? `${plainName(userId)}的` : ''),
  }
}
type Words = ReturnType<typeof wordsOf>

/**
 * A field's name decides how it is handled. A new list field has to be added here, or it would be
 * read as text and an array in it refused.
 */
const lists = ['invitees', 'kickedMembers', 'memberIds']
/** Small integers that travel as decimal text. */
const numbers = ['muteType', 'joinType', 'privateChatType', 'setManagerType', 'allowType']

/**
 * `built` gives the order of the constructor arguments; `keys` maps each travelling key to its
 * field. A field in `keys` but not in `built`, such as memberId, starts empty and is filled by
 * decoding or by hand.
 */
const notice = <Fields extends object>(
  type: number,
  built: (keyof Fields & string)[],
  keys: Record<string, keyof Fields & string>,
  says: (it: Notice<Fields>, words: Words) => string,
) => {
  // Numbers pass with any kind of value, since parseInt later takes "1" and 1 alike. Everything
  // else must be text or a list of texts.
  const kinds = Object.entries(keys).map(([key, name]) => [
    key,
    lists.includes(name) ? list(text) : numbers.includes(name) ? anything : text,
  ])
  // Made once per kind and shared by its instances. The key g is reserved for the group id: it
  // comes last and would replace a row's own g.
  const read = record({ ...Object.fromEntries(kinds), g: text })
  class GroupNotice extends GroupNotificationContent {
    constructor(...given: unknown[]) {
      super(type)
      const fields = this as Record<string, unknown>
      // Defaults go in before the arguments. Each instance gets a new array, so filling one
      // notice's list can't change another's.
      for (const name of Object.values(keys))
        fields[name] = lists.includes(name) ? [] : numbers.includes(name) ? undefined : ''
      built.forEach((name, at) => {
        // An argument left undefined keeps the default; null would replace it.
        if (given[at] !== undefined) fields[name] = given[at]
      })
    }
    override encode() {
      const fields = this as Record<string, unknown>
      const given: Record<string, unknown> = { g: this.groupId }
      // An unset number stays undefined, as String would turn it into the text "undefined". A
      // muteType of 0 goes out as "0".
      for (const [key, name] of Object.entries(keys))
        given[key] = numbers.includes(name) && fields[name] !== undefined ? String(fields[name]) : fields[name]
      return Object.assign(super.encode(), { binaryContent: pack(given) })
    }
    override decode(payload: MessagePayload) {
      super.decode(payload)
      // Everything is read before the fields below are set, so a value refused here leaves them
      // untouched.
      const given: Record<string, unknown> = unpack(payload.binaryContent, read)
      const fields = this as Record<string, unknown>
      this.groupId = given.g as string | undefined
      // "0" becomes 0, while a missing number becomes NaN, which equals neither 0 nor 1 in the
      // texts below. Other missing fields keep what they held.
      for (const [key, name] of Object.entries(keys))
        fields[name] = numbers.includes(name) ? parseInt(given[key] as string, 10) : (given[key] ?? fields[name])
    }
    /**
     * Made on each call, so a changed name shows the next time.
     */
    formatNotification(_message: InConversation | undefined, names: Names) {
      return says(this as unknown as Notice<Fields>, wordsOf(this, names))
    }
  }
  // Fields are set by name at run time, so the cast is what gives them types. Constructor
  // arguments stay unchecked: a wrong order in a call compiles.
  return GroupNotice as unknown as new (...given: unknown[]) => Notice<Fields>
}

interface By {
  operator: string
}

/**
 * The creator isn't stored as `operator`, so `actor` would find no name here.
 */
export const CreateGroupNotification = notice<{ creator: string; groupName: string }>(
  104,
  ['creator', 'groupName'],
  { n: 'groupName', o: 'creator' },
  (it, words) =>
    it.fromSelf
      ? `您创建了群组 ${it.groupName}`
      : `${words.names.getUserDisplayName(it.creator)}创建了群组 ${it.groupName}`,
)

export const AddGroupMemberNotification = notice<{ invitor: string; invitees: string[] }>(
  105,
  ['invitor', 'invitees'],
  { o: 'invitor', ms: 'invitees' },
  (it, words) => {
    // Someone whose only invitee is themselves has joined: x with [x] gives "群x 加入了群组", while x
    // with [x, y] reads as an invitation of both.
    if (it.invitees.length === 1 && it.invitees[0] === it.invitor)
      return it.fromSelf ? '您加入了群组' : `${words.member(it.invitor)} 加入了群组`
    return `${it.fromSelf ? '您' : words.member(it.invitor)}邀请:${words.plainNames(it.invitees)}加入了群组`
  },
)

/**
 * Two types share one row; each call makes a separate class.
 */
const kickedOut = (type: number) =>
  notice<By & { kickedMembers: string[] }>(
    type,
    ['operator', 'kickedMembers'],
    { ms: 'kickedMembers', o: 'operator' },
    (it, words) => {
      const { names } = words
      // The user's own id becomes 您 among the kicked, whoever the actor is: y and me give " 名y 您".
      const kicked = names
        .getUserInfos(it.kickedMembers, it.groupId)
        .map(({ uid, displayName }) => (uid === names.getUserId() ? ' 您' : ` ${displayName}`))
      return `${words.actor()}把 ${kicked.join('')} 移除了群组`
    },
  )
export const KickoffGroupMemberNotification = kickedOut(106)
export const KickoffGroupMemberVisibleNotification = kickedOut(120)

const left = (type: number) =>
  notice<By>(type, ['operator'], { o: 'operator' }, (_, words) => `${words.actor()}退出了群组`)
export const QuitGroupNotification = left(107)
export const QuitGroupVisibleNotification = left(121)

export const DismissGroupNotification = notice<By>(
  108,
  ['operator'],
  { o: 'operator' },
  (_, words) => `${words.actor()}解散了群组`,
)

export const TransferGroupOwnerNotification = notice<By & { newOwner: string }>(
  109,
  ['operator', 'newOwner'],
  { o: 'operator', m: 'newOwner' },
  (it, words) => `${words.actor()}把群转让给了 ${words.member(it.newOwner)}`,
)

export const ChangeGroupNameNotification = notice<By & { name: string }>(
  110,
  ['operator', 'name'],
  { n: 'name', o: 'operator' },
  (it, words) => `${words.actor()}修改群名称为：${it.name}`,
)

/**
 * memberId isn't a constructor argument. While it is empty the text speaks of the actor's own
 * alias; once set, "名y的" stands before 群昵称.
 */
export const ModifyGroupAliasNotification = notice<By & { alias: string; memberId: string }>(
  111,
  ['operator', 'alias'],
  { n: 'alias', o: 'operator', m: 'memberId' },
  (it, words) => `${words.plainActor()}修改${words.of(it.memberId)}群昵称为${it.alias}`,
)

/**
 * The two sentences differ by more than the name, 修改 against 修改了, so `actor` alone wouldn't do.
 */
export const ChangeGroupPortraitNotification = notice<By>(112, ['operator'], { o: 'operator' }, (it, words) =>
  it.fromSelf ? '您修改群头像' : `${words.member(it.operator)}修改了群头像`,
)

/**
 * Only 0 reads as switched off; any other value, even a missing one, reads as switched on.
 */
export const GroupMuteNotificationContent = notice<By & { muteType?: number }>(
  113,
  ['operator', 'muteType'],
  { o: 'operator', n: 'muteType' },
  (it, words) => `${words.actor()}${it.muteType === 0 ? ' 关闭了全员禁言' : ' 开启了全员禁言'}`,
)

/**
 * A type without an entry, such as 3 or NaN, adds nothing, and the notice is just the actor's
 * name.
 */
const joinTexts: Record<number, string> = {
  0: ' 开放了加入群组功能',
  1: ' 仅允许群成员邀请加入群组',
  2: ' 关闭了加入群组功能',
}
export const GroupJoinTypeNotificationContent = notice<By & { joinType: number }>(
  114,
  ['operator', 'joinType'],
  { o: 'operator', n: 'joinType' },
  (it, words) => `${words.actor()}${joinTexts[it.joinType] ?? ''}`,
)

/**
 * Here 0 means allowed, so the opening text belongs to 0, the reverse of the group mute above.
 */
export const GroupPrivateChatNotificationContent = notice<By & { privateChatType?: number }>(
  115,
  ['operator', 'privateChatType'],
  { o: 'operator', n: 'privateChatType' },
  (it, words) => `${words.actor()}${it.privateChatType === 0 ? ' 开启了成员私聊' : ' 关闭了成员私聊'}`,
)

interface Some extends By {
  memberIds: string[]
}
/**
 * Arguments go operator, type, members; the type stands before the list, as in the two rows below.
 */
export const GroupSetManagerNotificationContent = notice<Some & { setManagerType?: number }>(
  117,
  ['operator', 'setManagerType', 'memberIds'],
  { o: 'operator', n: 'setManagerType', ms: 'memberIds' },
  (it, words) =>
    `${words.actor()}把 ${words.members(it.memberIds)} ${it.setManagerType === 0 ? '取消了管理员' : '设置为了管理员'}`,
)

/**
 * Tests for 1, not 0 as the group mute does, so a missing type reads as the mute being lifted.
 */
export const MuteGroupMemberNotificationContent = notice<Some & { muteType?: number }>(
  118,
  ['operator', 'muteType', 'memberIds'],
  { o: 'operator', n: 'muteType', ms: 'memberIds' },
  (it, words) => `${words.actor()}把${words.members(it.memberIds)}${it.muteType === 1 ? '设置了禁言' : '取消了禁言'}`,
)

/**
 * 0 takes the right to speak away; any other value reads as granting it.
 */
export const AllowGroupMemberNotificationContent = notice<Some & { allowType?: number }>(
  119,
  ['operator', 'allowType', 'memberIds'],
  { o: 'operator', n: 'allowType', ms: 'memberIds' },
  (it, words) =>
    `${words.actor()}把${words.members(it.memberIds)}${it.allowType === 0 ? '取消群禁言时发言权限' : '允许群禁言时发言'}`,
)

export const ModifyGroupExtraNotification = notice<By & { groupExtra: string }>(
  122,
  ['operator', 'groupExtra'],
  { n: 'groupExtra', o: 'operator' },
  (it, words) => `${words.plainActor()}修改群附加信息为${it.groupExtra}`,
)

/**
 * As with the alias, memberId arrives only by decoding or by hand, and when empty no owner is
 * named.
 */
export const ModifyGroupMemberExtraNotification = notice<By & { groupMemberExtra: string; memberId: string }>(
  123,
  ['operator', 'groupMemberExtra'],
  { n: 'groupMemberExtra', o: 'operator', m: 'memberId' },
  (it, words) => `${words.plainActor()}修改${words.of(it.memberId)}群成员信息为${it.groupMemberExtra}`,
)
