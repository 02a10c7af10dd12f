/*
 * Gives users the names, spellings and online texts by which the screens show and sort them, and
 * holds the contacts. The getters fetch users from the client and hand them to patchUsers, which
 * writes the extra fields. Online texts are read from a shared map at that moment, so a later
 * state has to be written onto the users again. Contacts are loaded on demand: renewContacts does
 * nothing until needContacts has been called.
 */
import { computed } from 'vue'
import {
  Config,
  ConnectionStatus as Status,
  Conversation,
  ConversationType as Kind,
  type UserInfo,
  type UserOnlineState,
} from '~/model/im'
import qln from '../client'
import { spelling } from './pinyin'
import { type ShownUser, state } from './state'

// People as the chat screens name and sort them, and the contacts of the user.

const { contact, misc } = state
const collator = new Intl.Collator('zh-Hans-CN-u-co-pinyin')
const isLetter = (text = '') => /^[a-z]/.test(text)

export const getUserOnlineState = (userId: string) => misc.userOnlineStateMap.get(userId)?.desc() ?? ''

export const takeOnline = (states: UserOnlineState[]) => {
  const told = states.map(online => [online.userId, online] as const)
  // Later pairs win, so a new state replaces the user's old one, while users who are not mentioned
  // keep theirs.
  misc.userOnlineStateMap = new Map([...misc.userOnlineStateMap, ...told])
}

/**
 * The prefix puts names that don't begin with a letter from a to z behind all others: 李明 is
 * spelled "liming", sorts as "aliming" and stands under "l", while "123" sorts as "z123" under
 * "#". Until the tables are loaded, 李明 is its own spelling and stands under "#", too.
 */
const spelled = (name: string) => {
  const { full, initials } = spelling(name)
  return {
    _pinyin: full,
    _firstLetters: initials,
    __sortPinyin: (isLetter(full) ? 'a' : 'z') + full,
    _category: isLetter(full) ? full[0] : '#',
  }
}
const byName = (a: ShownUser, b: ShownUser) => collator.compare(a.__sortPinyin, b.__sortPinyin)

/** Patches copies for display and sorts them by pinyin, or as told. */
export const patchUsers = (
  users: UserInfo[],
  groupId = '',
  sort: ((a: ShownUser, b: ShownUser) => number) | false = byName,
) => {
  // The fields are written onto the objects passed in, but map makes a new array, so sorting
  // leaves the caller's order alone.
  const shown = users.map(user => {
    const _displayName = groupId ? qln.getGroupMemberDisplayNameEx(user) : qln.getUserDisplayNameEx(user)
    return Object.assign(user, {
      _displayName,
      ...spelled(_displayName),
      _userOnlineStatusDesc: getUserOnlineState(user.uid),
    }) as ShownUser
  })
  return sort ? shown.sort(sort) : shown
}

export const getUserInfos = (ids: string[], groupId: string) => patchUsers(qln.getUserInfos(ids, groupId), groupId)

export const getGroupMemberUserInfos = (groupId: string, withSelf = true, byPinyin = false) => {
  const me = qln.getUserId()
  const ids = qln.getGroupMemberIds(groupId).filter(id => withSelf || id !== me)
  // The map brings the users back into the order of the member ids, whatever order the client
  // answers in. An id without a user drops out instead of leaving a hole.
  const users = new Map(qln.getUserInfos(ids, groupId).map(user => [user.uid, user]))
  const known = ids.flatMap(id => users.get(id) ?? [])
  return byPinyin ? patchUsers(known, groupId) : patchUsers(known, groupId, false)
}

export const getConversationMemberUsrInfos = ({ type, target }: Conversation) => {
  if (type === Kind.Group) return getGroupMemberUserInfos(target)
  if (type !== Kind.Single) return []
  // In a chat with oneself the user is listed once. Chats that are neither single nor group have
  // ended above with an empty list.
  const me = qln.getUserId()
  return patchUsers([...(target === me ? [] : [qln.getUserInfo(me)]), qln.getUserInfo(target)])
}

// ——— The contacts of the user

const loadContacts = () => {
  // The file helper is added only if the friend list lacks it, so it doesn't appear twice.
  const ids = qln.getMyFriendList(false)
  contact.friendList = patchUsers(
    qln.getUserInfos(ids.includes(Config.FILE_HELPER_ID) ? ids : [...ids, Config.FILE_HELPER_ID]),
  )
  contact.favContactList = getUserInfos(qln.getFavUsers(), '').map(user =>
    Object.assign(user, { _category: '☆ 星标朋友' }),
  )
}
/** Until the office has told them all, somebody missing may still come. */
export const areContactsWhole = computed(() => misc.connectionStatus === Status.ConnectionStatusConnected)
/** Whoever offers them asks first: most starts never sort and spell a thousand names. */
let areNeeded = false
/**
 * Once the list is filled, further calls cost nothing; from the first call on, events keep it up
 * to date through renewContacts.
 */
export const needContacts = () => {
  areNeeded = true
  if (!contact.friendList.length) loadContacts()
}
export const renewContacts = () => {
  if (areNeeded) loadContacts()
}
