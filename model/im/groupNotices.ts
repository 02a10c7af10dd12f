import { GroupNotificationContent, type MessagePayload } from './content'
import { directory } from './directory'
import { anything, list, record, text } from './fields'
import { pack, unpack } from './long'

/**
 * What happened in a group. Each kind is a row: its type, the fields in the order in which it is
 * built, the key under which each field travels, and its text.
 */
type Notice<Fields> = GroupNotificationContent & Fields

const lists = ['invitees', 'kickedMembers', 'memberIds']
/** Small integers that travel as decimal text. */
const numbers = ['muteType', 'joinType', 'privateChatType', 'setManagerType', 'allowType']

const notice = <Fields extends object>(
  type: number,
  built: (keyof Fields & string)[],
  keys: Record<string, keyof Fields & string>,
  words: (it: Notice<Fields>) => string,
) => {
  const kinds = Object.entries(keys).map(([key, name]) => [
    key,
    lists.includes(name) ? list(text) : numbers.includes(name) ? anything : text,
  ])
  const read = record({ ...Object.fromEntries(kinds), g: text })
  class GroupNotice extends GroupNotificationContent {
    constructor(...given: unknown[]) {
      super(type)
      const fields = this as Record<string, unknown>
      for (const name of Object.values(keys))
        fields[name] = lists.includes(name) ? [] : numbers.includes(name) ? undefined : ''
      built.forEach((name, at) => {
        if (given[at] !== undefined) fields[name] = given[at]
      })
    }
    override encode() {
      const fields = this as Record<string, unknown>
      const given: Record<string, unknown> = { g: this.groupId }
      for (const [key, name] of Object.entries(keys))
        given[key] = numbers.includes(name) && fields[name] !== undefined ? String(fields[name]) : fields[name]
      return Object.assign(super.encode(), { binaryContent: pack(given) })
    }
    override decode(payload: MessagePayload) {
      super.decode(payload)
      const given: Record<string, unknown> = unpack(payload.binaryContent, read)
      const fields = this as Record<string, unknown>
      this.groupId = given.g as string | undefined
      for (const [key, name] of Object.entries(keys))
        fields[name] = numbers.includes(name) ? parseInt(given[key] as string, 10) : (given[key] ?? fields[name])
    }
    formatNotification() {
      return words(this as unknown as Notice<Fields>)
    }
  }
  return GroupNotice as unknown as new (...given: unknown[]) => Notice<Fields>
}

interface By {
  operator: string
}
const you = (it: Notice<By>, self = '您') => (it.fromSelf ? self : it.member(it.operator))
const youToo = (it: Notice<By>) => (it.fromSelf ? '你' : it.aliasOrName(it.operator, it.groupId))

export const CreateGroupNotification = notice<{ creator: string; groupName: string }>(
  104,
  ['creator', 'groupName'],
  { n: 'groupName', o: 'creator' },
  it =>
    it.fromSelf
      ? `您创建了群组 ${it.groupName}`
      : `${directory.getUserDisplayName(it.creator)}创建了群组 ${it.groupName}`,
)

export const AddGroupMemberNotification = notice<{ invitor: string; invitees: string[] }>(
  105,
  ['invitor', 'invitees'],
  { o: 'invitor', ms: 'invitees' },
  it => {
    if (it.invitees.length === 1 && it.invitees[0] === it.invitor)
      return it.fromSelf ? '您加入了群组' : `${it.member(it.invitor)} 加入了群组`
    return `${it.fromSelf ? '您' : it.member(it.invitor)}邀请:${it.plainNames(it.invitees)}加入了群组`
  },
)

const kickedOut = (type: number) =>
  notice<By & { kickedMembers: string[] }>(
    type,
    ['operator', 'kickedMembers'],
    { ms: 'kickedMembers', o: 'operator' },
    it => {
      const names = directory
        .getUserInfos(it.kickedMembers, it.groupId)
        .map(({ uid, displayName }) => (uid === directory.getUserId() ? ' 您' : ` ${displayName}`))
      return `${you(it)}把 ${names.join('')} 移除了群组`
    },
  )
export const KickoffGroupMemberNotification = kickedOut(106)
export const KickoffGroupMemberVisibleNotification = kickedOut(120)

const left = (type: number) => notice<By>(type, ['operator'], { o: 'operator' }, it => `${you(it)}退出了群组`)
export const QuitGroupNotification = left(107)
export const QuitGroupVisibleNotification = left(121)

export const DismissGroupNotification = notice<By>(108, ['operator'], { o: 'operator' }, it => `${you(it)}解散了群组`)

export const TransferGroupOwnerNotification = notice<By & { newOwner: string }>(
  109,
  ['operator', 'newOwner'],
  { o: 'operator', m: 'newOwner' },
  it => `${you(it)}把群转让给了 ${it.member(it.newOwner)}`,
)

export const ChangeGroupNameNotification = notice<By & { name: string }>(
  110,
  ['operator', 'name'],
  { n: 'name', o: 'operator' },
  it => `${you(it)}修改群名称为：${it.name}`,
)

const ofMember = (it: Notice<By & { memberId: string }>) => (it.memberId ? `${it.aliasOrName(it.memberId)}的` : '')

export const ModifyGroupAliasNotification = notice<By & { alias: string; memberId: string }>(
  111,
  ['operator', 'alias'],
  { n: 'alias', o: 'operator', m: 'memberId' },
  it => `${youToo(it)}修改${ofMember(it)}群昵称为${it.alias}`,
)

export const ChangeGroupPortraitNotification = notice<By>(112, ['operator'], { o: 'operator' }, it =>
  it.fromSelf ? '您修改群头像' : `${it.member(it.operator)}修改了群头像`,
)

export const GroupMuteNotificationContent = notice<By & { muteType?: number }>(
  113,
  ['operator', 'muteType'],
  { o: 'operator', n: 'muteType' },
  it => `${you(it)}${it.muteType === 0 ? ' 关闭了全员禁言' : ' 开启了全员禁言'}`,
)

const joinTexts: Record<number, string> = {
  0: ' 开放了加入群组功能',
  1: ' 仅允许群成员邀请加入群组',
  2: ' 关闭了加入群组功能',
}
export const GroupJoinTypeNotificationContent = notice<By & { joinType: number }>(
  114,
  ['operator', 'joinType'],
  { o: 'operator', n: 'joinType' },
  it => `${you(it)}${joinTexts[it.joinType] ?? ''}`,
)

export const GroupPrivateChatNotificationContent = notice<By & { privateChatType?: number }>(
  115,
  ['operator', 'privateChatType'],
  { o: 'operator', n: 'privateChatType' },
  it => `${you(it)}${it.privateChatType === 0 ? ' 开启了成员私聊' : ' 关闭了成员私聊'}`,
)

interface Some extends By {
  memberIds: string[]
}
export const GroupSetManagerNotificationContent = notice<Some & { setManagerType?: number }>(
  117,
  ['operator', 'setManagerType', 'memberIds'],
  { o: 'operator', n: 'setManagerType', ms: 'memberIds' },
  it => `${you(it)}把 ${it.members(it.memberIds)} ${it.setManagerType === 0 ? '取消了管理员' : '设置为了管理员'}`,
)

export const MuteGroupMemberNotificationContent = notice<Some & { muteType?: number }>(
  118,
  ['operator', 'muteType', 'memberIds'],
  { o: 'operator', n: 'muteType', ms: 'memberIds' },
  it => `${you(it)}把${it.members(it.memberIds)}${it.muteType === 1 ? '设置了禁言' : '取消了禁言'}`,
)

export const AllowGroupMemberNotificationContent = notice<Some & { allowType?: number }>(
  119,
  ['operator', 'allowType', 'memberIds'],
  { o: 'operator', n: 'allowType', ms: 'memberIds' },
  it => `${you(it)}把${it.members(it.memberIds)}${it.allowType === 0 ? '取消群禁言时发言权限' : '允许群禁言时发言'}`,
)

export const ModifyGroupExtraNotification = notice<By & { groupExtra: string }>(
  122,
  ['operator', 'groupExtra'],
  { n: 'groupExtra', o: 'operator' },
  it => `${youToo(it)}修改群附加信息为${it.groupExtra}`,
)

export const ModifyGroupMemberExtraNotification = notice<By & { groupMemberExtra: string; memberId: string }>(
  123,
  ['operator', 'groupMemberExtra'],
  { n: 'groupMemberExtra', o: 'operator', m: 'memberId' },
  it => `${youToo(it)}修改${ofMember(it)}群成员信息为${it.groupMemberExtra}`,
)
