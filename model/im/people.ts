import { GroupType } from './constants'

type Json = Record<string, never>

export class UserInfo {
  uid = ''
  name = ''
  displayName = ''
  groupAlias = ''
  /** `groupAlias` holds the name of another colleague. */
  borrowsName = false
  friendAlias = ''
  gender = 0
  portrait = ''
  mobile = ''
  email = ''
  address = ''
  social = ''
  extra = ''
  type = 0
  deleted = 0
  updateDt = 0
}

/** Stands for somebody whom the client doesn't know yet. */
export class NullUserInfo extends UserInfo {
  constructor(uid = '') {
    super()
    Object.assign(this, { uid, name: '用户', displayName: '用户' })
  }
}

export class GroupInfo {
  target = ''
  name = ''
  portrait = ''
  owner = ''
  type: number = GroupType.Normal
  memberCount = 0
  extra = ''
  remark = ''
  updateDt = 0
  memberUpdateDt = 0
  mute = 0
  joinType = 2
  privateChat = 0
  superGroup = 0
  searchable?: number
  historyMessage?: number
  maxMemberCount?: number
}

export class NullGroupInfo extends GroupInfo {
  constructor(target = '') {
    super()
    this.target = target
  }
}

/** Who is called what. Names change, so whoever shows a text hands them in each time; the client of the app has them all. */
export interface Names {
  getUserId(): string
  getUserInfo(userId: string, refresh?: boolean, groupId?: string): UserInfo
  getUserInfos(userIds: string[], groupId?: string): UserInfo[]
  getUserDisplayName(userId: string): string
  getGroupMemberDisplayName(groupId: string, userId: string): string
  getGroupInfo(groupId: string, refresh?: boolean): GroupInfo
  getSecretChatInfo?(target: string): { state: number } | undefined
}

export class GroupMember {
  groupId = ''
  memberId = ''
  alias = ''
  extra = ''
  type = 0
  updateDt = 0
  createDt = 0

  getName(names: Names) {
    return names.getUserInfo(this.memberId, false).displayName
  }
  getPortrait(names: Names) {
    return names.getUserInfo(this.memberId, false).portrait
  }
}

export class GroupSearchResult {
  groupInfo!: GroupInfo
  matchType!: number
  matchMembers: string[] = []

  static fromProtoGroupSearchResult(hit: Json): GroupSearchResult {
    return Object.assign(new GroupSearchResult(), {
      groupInfo: Object.assign(new GroupInfo(), hit.groupInfo),
      matchType: hit.marchedType,
      matchMembers: hit.marchedMemberNames ?? [],
    })
  }
}

export class ChannelInfo {
  static readonly StatusMaskFullInfo = 1
  static readonly StatusMaskUnsubscribedUserAccess = 2
  static readonly StatusMaskActiveSubscribe = 4
  static readonly StatusMaskMessageUnsubscribed = 8
  static readonly StatusMaskPrivate = 16
  static readonly StatusMaskDeleted = 64
  static readonly StatusMaskGlobal = 128
  channelId?: string
  name?: string
  portrait?: string
  desc?: string
  owner?: string
  status?: number
  extra?: string
  updateDt?: number
  menus?: unknown[]
}

export class NullChannelInfo extends ChannelInfo {
  constructor(channelId = '') {
    super()
    this.channelId = channelId
  }
}

export class ChatRoomInfo {
  chatRoomId?: string
  title?: string
  desc?: string
  portrait?: string
  extra?: string
  state?: number
  memberCount?: number
  createDt?: number
  updateDt?: number
}

export class ChatRoomMemberInfo {
  memberCount?: number
  members?: string[]
}

export class FriendRequest {
  direction?: number
  target?: string
  reason?: string
  extra?: string
  status?: number
  readStatus?: number
  timestamp?: number
}

export interface UserCustomState {
  state: number
  text: string
}

export interface UserClientState {
  platform: number
  /** 0: online */
  state: number
  lastSeen: number
}

const moods = ['未设置', '忙碌', '离开(主动离开)', '离开(长时间未操作)', '隐身']
const devices = ['', 'iOS', 'Android', 'Windows', 'mac', 'Web', '小程序', 'Linux', 'iPad', 'Android-Pad']
/** Phones and pads: they have a home screen. */
export const handhelds = [1, 2, 8, 9]

export class UserOnlineState {
  constructor(
    public userId = '',
    public customState: UserCustomState = { state: 0, text: '' },
    public clientStates: UserClientState[] = [],
  ) {}

  desc(): string {
    const { state, text } = this.customState
    if (state > 0) return text + (moods[state] ?? '')
    const labels = (wanted: (client: UserClientState) => boolean) =>
      this.clientStates
        .filter(wanted)
        .map(({ platform }) => `${devices[platform] ?? ''} `)
        .join('')
    const online = labels(client => client.state === 0)
    if (online.trim()) return `${online}在线`
    const recent = labels(client => client.state !== 0 && handhelds.includes(client.platform))
    return recent.trim() ? `${recent}不久前在线` : ''
  }
}
