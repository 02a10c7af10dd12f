/**
 * What travels over the message socket (`/im`), in JSON frames.
 * Uids are signed 64-bit numbers written as decimal text; times are milliseconds.
 */

/** A conversation as its reader sees it: in a one-to-one chat `target` is the other person. */
export interface ConversationKey {
  /** 0 one-to-one, 1 group, 2 chat room, 3 channel */
  type: number
  target: string
  line: number
}

/** The wire form of a message's content; unset keys are left out. */
export interface WirePayload {
  type: number
  searchableContent?: string
  pushContent?: string
  pushData?: string
  content?: string
  binaryContent?: string
  localContent?: string
  mediaType?: number
  remoteMediaUrl?: string
  localMediaPath?: string
  mentionedType?: number
  mentionedTargets?: string[]
  extra?: string
}

export interface WireMessage {
  uid: string
  from: string
  conversation: ConversationKey
  /** Only these receive it; absent: everybody in the conversation. */
  to?: string[]
  content: WirePayload
  /** Where it stands among the others. */
  time: number
  /** When it was written, if an earlier message bears a later time: the office's clock had been ahead. */
  clock?: number
  /** The sender's key of this send, only in copies for the sender's own devices. */
  key?: string
}

export interface WireUser {
  uid: string
  name: string
  displayName: string
  portrait: string
  gender: number
  mobile: string
  email: string
  extra: string
  type: number
  deleted: number
  updateDt: number
}

export interface WireGroup {
  target: string
  name: string
  portrait: string
  owner: string
  /** 0 normal, 1 restricted */
  type: number
  memberCount: number
  extra: string
  mute: number
  joinType: number
  privateChat: number
  searchable: number
  updateDt: number
  memberUpdateDt: number
}

export interface WireMember {
  groupId: string
  memberId: string
  alias: string
  extra: string
  /** 0 normal, 1 manager, 2 owner, 3 muted, 4 removed, 5 allowed */
  type: number
  createDt: number
  updateDt: number
}

/** One of the user's own settings, the same on all devices. */
export interface WireSetting {
  scope: number
  key: string
  value: string
}

/** Up to when somebody has read a conversation, as the receiver of this record names it. */
export interface WireRead {
  userId: string
  conversation: ConversationKey
  time: number
}

export interface WireOnline {
  userId: string
  customState: number
  customText: string
  /** state 0 is online */
  states: { platform: number; state: number; lastSeen: number }[]
}

/** What a new device learns of a conversation. */
export interface WireConversation {
  conversation: ConversationKey
  /** Own read mark: messages up to this time count as read. */
  readTime: number
  /** The newest messages, oldest first; older ones come by `history`. */
  messages: WireMessage[]
  /** Messages after the read mark; each counts in one of them. */
  unread: { unread: number; unreadMention: number; unreadMentionAll: number }
  /** Up to when others have read. */
  reads: ReadMark[]
}

export type ReadMark = [userId: string, time: number]

/** Conversations that a device hasn't been told of yet: those whose newest message, as of `upTo`, lies before `before`. */
export interface Rest {
  upTo: number
  before: number
}

export interface Welcome {
  userId: string
  serverTime: number
  /** All records up to then are told with this answer; absent while those of the staff are still to come. What follows names the next such time. */
  records?: number
  /** The place in the inbox up to which this device is now told. */
  position: number
  receipts: boolean
  ice: { uri: string; userName: string; password: string }[]
  /** Records changed since the `records` time of the hello. A device that knows none gets them in the frames that follow. */
  users: WireUser[]
  groups: WireGroup[]
  /** All members of each group whose members changed; of many groups the rest follow. */
  members: Record<string, WireMember[]>
  /** The whole list; absent where a device that keeps it knows it already. */
  friends?: readonly string[]
  /** All of them, they are few. */
  settings: WireSetting[]
  reads: WireRead[]
  /** For a new device, or one that was away too long to catch up by batches: all conversations come anew, in `chats`. */
  rest?: Rest
  /** Messages of running calls that concern the user, in order. */
  calls: WireMessage[]
  /** Under it the browser subscribes to notices for the closed app. */
  pushKey: string
  /** Batches follow until one says `more: false`. */
  more: boolean
}

/** A change to a message that a device may hold already. */
export type WireChange =
  | { kind: 'recalled'; operator: string; message: WireMessage }
  | { kind: 'deleted'; uid: string }
  | { kind: 'updated'; message: WireMessage }

/** What somebody has deleted on this device alone: single messages, and conversations up to a time. */
export interface DeletedHere {
  uids: string[]
  conversations: { conversation: ConversationKey; until: number }[]
}
/** How many messages of a conversation hold a word, and when the newest came. */
export interface FoundIn {
  conversation: ConversationKey
  count: number
  time: number
}
/** So many messages a search answers at once. */
export const mostFound = 200

type Ask<Question, Answer> = { question: Question; answer: Answer }

/** What a device asks. Each frame is `{n, ask, ...question}`; the answer is `{re: n, ...answer}` or `{re: n, error: code}`. */
export interface Asks {
  hello: Ask<
    {
      token: string
      clientId: string
      platform: number
      position: number
      records: number
      /** What an earlier connection left untold. */
      rest?: Rest
      /** Takes large frames packed with gzip, as binary ones. */
      unpacks?: boolean
      /** Goes on with the friends that it knows. */
      keepsFriends?: boolean
      deviceToken?: string
      /** False in the app on the home screen. */
      inTab?: boolean
    },
    Welcome
  >
  /** `key` is unique per send; the same key again gives the same uid and sends nothing twice. */
  send: Ask<
    { key: string; conversation: ConversationKey; content: WirePayload; to?: string[] },
    { uid: string; time: number; clock?: number; content?: WirePayload }
  >
  recall: Ask<{ uid: string }, { message: WireMessage }>
  delete: Ask<{ uid: string }, object>
  update: Ask<{ uid: string; content: WirePayload }, object>
  read: Ask<{ conversation: ConversationKey; time: number }, object>
  /** Older than `before` ("0": the newest), newest first; nothing lies before an empty answer, but a short one may be just a heavy one. */
  history: Ask<
    { conversation: ConversationKey; before: string; count: number; types?: number[] },
    { messages: WireMessage[] }
  >
  message: Ask<{ uid: string }, { message: WireMessage }>
  /**
   * In one conversation the messages that hold the word, newest first, older than `before` where that is given. Else all
   * conversations that have some, with the newest of each. One search of a person at a time.
   */
  search: Ask<
    { word: string; conversation?: ConversationKey; before?: string; without?: DeletedHere },
    { messages: WireMessage[]; found?: FoundIn[] }
  >
  users: Ask<{ ids: string[] }, { users: WireUser[] }>
  groups: Ask<{ ids: string[] }, { groups: WireGroup[] }>
  members: Ask<{ groupId: string }, { members: WireMember[] }>
  searchUsers: Ask<{ word: string; type: number; page: number }, { users: WireUser[] }>
  createGroup: Ask<
    { name: string; portrait: string; extra: string; type: number; members: string[]; notice?: WirePayload },
    { groupId: string }
  >
  addMembers: Ask<{ groupId: string; members: string[]; extra?: string }, object>
  removeMembers: Ask<{ groupId: string; members: string[] }, object>
  quitGroup: Ask<{ groupId: string }, object>
  dismissGroup: Ask<{ groupId: string }, object>
  /** `field` as in ModifyGroupInfoType */
  modifyGroup: Ask<{ groupId: string; field: number; value: string }, object>
  transferGroup: Ask<{ groupId: string; owner: string }, object>
  /** `role` 0 normal, 1 manager, 3 muted, 5 allowed */
  setMemberType: Ask<{ groupId: string; members: string[]; role: number }, object>
  memberAlias: Ask<{ groupId: string; memberId: string; alias?: string; extra?: string }, object>
  setting: Ask<WireSetting, object>
  /** `field` as in ModifyMyInfoType */
  modifyMe: Ask<{ field: number; value: string }, object>
  /** Online states of these users for `seconds`; 0 ends the watch. */
  watch: Ask<{ users: string[]; groups: string[]; seconds: number }, { states: WireOnline[] }>
  ping: Ask<object, { serverTime: number }>
  /** Fresh credentials of the relay: a line may stand longer than they are good for. */
  ice: Ask<object, Pick<Welcome, 'ice'>>
  /** Push-to-talk: asks for the floor of a conversation, or gives it back; what is said there is passed on at once and kept by nobody. */
  talk: Ask<{ conversation: ConversationKey; on: boolean }, { granted: boolean }>
  sound: Ask<{ conversation: ConversationKey; data: string }, object>
  /** Whether somebody looks at this device, how it is reached when nobody does, and the call that it is in: none after a crash. */
  device: Ask<{ hidden?: boolean; deviceToken?: string; call?: string }, object>
  /** Ends the socket for good; with `session` the IM token too. */
  goodbye: Ask<{ session: boolean }, object>
}

export type AskName = keyof Asks
export type Question<K extends AskName> = Asks[K]['question']
export type Answer<K extends AskName> = Asks[K]['answer']

/** What the server says by itself. Each frame is `{say, ...}`. */
export type Say =
  | { say: 'batch'; messages: WireMessage[]; changes: WireChange[]; position: number; more: boolean }
  | { say: 'users'; users: WireUser[] }
  /** Some conversations whole, those with the newest messages first, and who and what appears in them; `rest` is still to come. */
  | {
      say: 'chats'
      chats: WireConversation[]
      users: WireUser[]
      groups: WireGroup[]
      members: Record<string, WireMember[]>
      rest?: Rest
    }
  | { say: 'groups'; groups: WireGroup[] }
  /** All members of a group. */
  | { say: 'members'; groupId: string; members: WireMember[] }
  /** What has changed in a group: members as they are now, and who isn't one any more. */
  | { say: 'membership'; groupId: string; members: WireMember[]; gone: string[] }
  /** With `records`, all records up to that time are told. */
  | { say: 'friends'; friends: readonly string[]; records?: number }
  | { say: 'setting'; settings: WireSetting[] }
  | { say: 'reads'; conversation: ConversationKey; reads: ReadMark[] }
  | { say: 'online'; states: WireOnline[] }
  | {
      say: 'talk'
      event: 'userStartTalking' | 'userEndTalking' | 'receiveData'
      conversation: ConversationKey
      userId: string
      data?: string
    }
  /** Names what the office has changed for this person; of many who hear it each waits a random part of `within` ms. */
  | { say: 'changed'; what: string[]; within?: number }
  /** Shows above any page until it is seen to. */
  | { say: 'alarm'; id: number; name: string; opens: string; isSilent: boolean }
  /** The last frame; the status that the app is to report: -1 lost or expired, -3 blocked, -5 another user's token, -7 another device. */
  | { say: 'bye'; status: number }

/** So many letters has a text at most; what is longer travels as a file. */
export const longestText = 50_000
/** The largest message in its envelope, in bytes: anything larger cuts the line. */
export const largestFrame = 300_000

/** Codes of a refused ask. */
export const refusal = {
  notConnected: 1,
  badRequest: 2,
  noRight: 3,
  notFound: 4,
  tooLate: 5,
  tooLarge: 6,
  notMember: 7,
  muted: 8,
  notSupported: 9,
  timeout: 10,
  serverFault: 11,
  tooMuch: 12,
} as const

/** Fixed accounts of the message service. */
export const fileTransferId = 'qln_file_transfer'
export const robotId = 'qln_robot'
export const adminId = 'admin'
export const isServant = (id: string) => id === fileTransferId || id === robotId || id === adminId

/** A picture elsewhere would learn when and where each phone shows it; an address that turns off on its way could be that of a huge one. */
export const isPortrait = (address: string) =>
  !address || /^\/(files\/[\w-]+\/[^/\\#]*|(static|people)\/[\w/-]+(\.\w+)?(\?[^#]*)?)$/.test(address)

/** Types that only the server writes. */
export const isServerOnly = (type: number) =>
  type === 80 || type === 81 || type === 90 || type === 92 || type === 93 || (type >= 104 && type <= 123)
