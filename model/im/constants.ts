/** Numbers and names that app, engine and message service share. */

// A login form needs these alone.
export { QRCodePrefix } from './qrCodePrefix'

export const EventType = {
  SendMessage: 'sendMsg',
  ReceiveMessage: 'receiveMsg',
  MessageReceived: 'msgReceived',
  MessageRead: 'msgRead',
  RecallMessage: 'recallMsg',
  MessageDeleted: 'msgDeleted',
  DeleteMessage: 'deleteMsg',
  MessageStatusUpdate: 'msgStatusUpdate',
  ConnectionStatusChanged: 'connectionStatusChanged',
  ConnectToServer: 'connectToServer',
  UserInfosUpdate: 'userInfosUpdate',
  ChannelInfosUpdate: 'channelInfosUpdate',
  GroupInfosUpdate: 'groupInfosUpdate',
  FriendListUpdate: 'friendListUpdate',
  FriendRequestUpdate: 'friendRequestUpdate',
  ConversationInfoUpdate: 'conversationInfoUpdate',
  SettingUpdate: 'settingUpdate',
  GroupMembersUpdate: 'groupMembersUpdate',
  ConferenceEvent: 'conferenceEvent',
  UserOnlineEvent: 'onlineEvent',
  SecretChatStartBurn: 'secretChatStartBurn',
  SecretChatMessageBurned: 'secretChatMessageBurned',
  SecretChatStateChange: 'secretChatStateChange',
} as const

export const ConnectionStatus = {
  ConnectionStatusTimeInconsistent: -9,
  ConnectionStatusKickedOff: -7,
  ConnectionStatusSecretKeyMismatch: -6,
  ConnectionStatusTokenIncorrect: -5,
  ConnectionStatusServerDown: -4,
  ConnectionStatusRejected: -3,
  ConnectionStatusLogout: -2,
  ConnectionStatusUnconnected: -1,
  ConnectionStatusConnecting: 0,
  ConnectionStatusConnected: 1,
  ConnectionStatusReceiveing: 2,
  desc: (status: number): string | undefined => statusTexts[status],
}

const statusTexts: Record<number, string> = {
  [-9]: '客户端和IM 服务端时间不同步，请进行时钟同步',
  [-7]: '被踢下线',
  [-6]: '会话密钥错误，请参考 /help 第12个问题排查',
  [-5]: 'token错误',
  [-4]: 'IM Server服务无法连通，请检查服务器是否宕机或者网络出现问题',
  [-3]: '连接被服务器拒绝，一般是用户被封禁',
  [-2]: '退出登录',
  [-1]: '连接失败',
  0: '连接中',
  1: '连接成功，正常状态，所有业务可用',
  2: '正在同步信息，登录以后要先同步消息，可能同步数据量比较大，这时可以选择等待连接状态变为1时来统一更新UI',
}

export const ConversationType = { Single: 0, Group: 1, ChatRoom: 2, Channel: 3, SecretChat: 4 } as const
export const GroupType = { Normal: 0, Restricted: 1 } as const
export const GroupMemberType = { Normal: 0, Manager: 1, Owner: 2, Muted: 3, Removed: 4, Allowed: 5 } as const
export const ModifyGroupInfoType = {
  Modify_Group_Name: 0,
  Modify_Group_Portrait: 1,
  Modify_Group_Extra: 2,
  Modify_Group_Mute: 3,
  Modify_Group_JoinType: 4,
  Modify_Group_PrivateChat: 5,
  Modify_Group_Searchable: 6,
} as const
export const ModifyMyInfoType = {
  Modify_DisplayName: 0,
  Modify_Portrait: 1,
  Modify_Gender: 2,
  Modify_Mobile: 3,
  Modify_Email: 4,
  Modify_Address: 5,
  Modify_Company: 6,
  Modify_Social: 7,
  Modify_Extra: 8,
} as const
export const UserSettingScope = {
  ConversationSilent: 1,
  GlobalSilent: 2,
  ConversationTop: 3,
  HiddenNotificationDetail: 4,
  GroupHideNickname: 5,
  FavoriteGroup: 6,
  Conversation_Sync: 7,
  My_Channel: 8,
  Listened_Channel: 9,
  UserSettingPCOnline: 10,
  UserSettingConversationReaded: 11,
  WebOnline: 12,
  DisableReceipt: 13,
  FavoriteUser: 14,
  MuteWhenPCOnline: 15,
  LinesReaded: 16,
  NoDisturbing: 17,
  ConversationClearMessage: 18,
  ConversationDraft: 19,
  DisableSyncDraft: 20,
  VoipSilent: 21,
  PttReserved: 22,
  CustomState: 23,
  DisableSecretChat: 24,
  PttSilent: 25,
  GroupRemark: 26,
  kUserSettingCustomBegin: 1000,
} as const
/** Own scopes of this office: what somebody calls a friend. */
export const friendAliasScope = 1001

export const UserSearchType = { General: 0, NameOrMobile: 1, Name: 2, Mobile: 3 } as const
export const SecretChatState = { Starting: 0, Accepting: 1, Established: 2, Canceled: 3 } as const

export const MessageStatus = {
  All: -1,
  Sending: 0,
  Sent: 1,
  SendFailure: 2,
  Mentioned: 3,
  AllMentioned: 4,
  Unread: 5,
  Readed: 6,
  Played: 7,
} as const
export const MessageContentMediaType = {
  General: 0,
  Image: 1,
  Voice: 2,
  Video: 3,
  File: 4,
  Portrait: 5,
  Favorite: 6,
  Sticker: 7,
  Moments: 8,
} as const

/** 1 and 3 are stored, 3 counts as unread too; 0 and 4 are only passed on. */
export const PersistFlag = { No_Persist: 0, Persist: 1, Persist_And_Count: 3, Transparent: 4 } as const

export const MessageContentType = {
  Unknown: 0,
  Text: 1,
  Voice: 2,
  Image: 3,
  Location: 4,
  File: 5,
  Video: 6,
  Sticker: 7,
  Link: 8,
  P_Text: 9,
  UserCard: 10,
  Composite_Message: 11,
  Rich_Notification: 12,
  Articles: 13,
  Streaming_Text_Generating: 14,
  Streaming_Text_Generated: 15,
  Mark_Unread_Sync: 31,
  StartSecretChat_Notification: 40,
  Enter_Channel_Chat: 71,
  Leave_Channel_Chat: 72,
  Channel_Menu_Event: 73,
  RecallMessage_Notification: 80,
  DeleteMessage_Notification: 81,
  Tip_Notification: 90,
  Typing: 91,
  Friend_Greeting: 92,
  Friend_Added: 93,
  PC_Login_Request: 94,
  CreateGroup_Notification: 104,
  AddGroupMember_Notification: 105,
  KickOffGroupMember_Notification: 106,
  QuitGroup_Notification: 107,
  DismissGroup_Notification: 108,
  TransferGroupOwner_Notification: 109,
  ChangeGroupName_Notification: 110,
  ModifyGroupAlias_Notification: 111,
  ChangeGroupPortrait_Notification: 112,
  MuteGroup_Notification: 113,
  ChangeJoinType_Notification: 114,
  ChangePrivateChat_Notification: 115,
  ChangeSearchable_Notification: 116,
  SetGroupManager_Notification: 117,
  MuteGroupMember_Notification: 118,
  AllowGroupMember_Notification: 119,
  KickOffGroupMember_Visible_Notification: 120,
  QuitGroup_Visible_Notification: 121,
  ModifyGroupExtra_Notification: 122,
  ModifyGroupMemberExtra_Notification: 123,
  VOIP_CONTENT_TYPE_START: 400,
  VOIP_CONTENT_TYPE_ACCEPT: 401,
  VOIP_CONTENT_TYPE_END: 402,
  VOIP_CONTENT_TYPE_SIGNAL: 403,
  VOIP_CONTENT_TYPE_MODIFY: 404,
  VOIP_CONTENT_TYPE_ACCEPT_T: 405,
  VOIP_CONTENT_TYPE_ADD_PARTICIPANT: 406,
  VOIP_CONTENT_TYPE_MUTE_VIDEO: 407,
  CONFERENCE_CONTENT_TYPE_INVITE: 408,
  CONFERENCE_CONTENT_TYPE_CHANGE_MODE: 410,
  CONFERENCE_CONTENT_TYPE_KICKOFF_MEMBER: 411,
  CONFERENCE_CONTENT_TYPE_COMMAND: 412,
  VOIP_Multi_Call_Ongoing: 416,
  VOIP_Join_Call_Request: 417,
  MESSAGE_CONTENT_TYPE_FEED: 501,
  MESSAGE_CONTENT_TYPE_COMMENT: 502,
} as const

/** Types by their flag; what isn't listed is stored and counted as any ordinary message. */
const flags: [flag: number, types: number[]][] = [
  [PersistFlag.Persist, [0, 9, 80, 90, 92, 93, 400, 406, ...Array.from({ length: 20 }, (_, at) => 104 + at)]],
  [PersistFlag.No_Persist, [31, 81, 94, 401, 402, 404, 407]],
  [PersistFlag.Transparent, [14, 71, 72, 73, 91, 403, 405, 410, 411, 412, 416, 417]],
]
/** How the message service treats a type. */
export const flagOf = (type: number) =>
  flags.find(([, types]) => types.includes(type))?.[0] ?? PersistFlag.Persist_And_Count
