/*
 * Filters what the device holds and writes the results into the search state, while a slower
 * search in the office brings in messages the device lacks. setSearchQuery stores the query before
 * anything else, because late answers are compared with it and must not overwrite the results of a
 * newer one. Office requests wait in a single slot and go out one at a time; each end of a request
 * lets the next one go.
 */
import { Conversation, ConversationType as Kind, type UserInfo, UserSearchType } from '~/model/im'
import { isFound } from '~/model/rules/nameSearch'
import qln from '../client'
import { getConversationInfo } from './conversations'
import { _patchMessage } from './currentChat'
import { needContacts } from './people'
import { spelling } from './pinyin'
import { type ShownUser, state } from './state'

// Searches among people, groups, conversations and messages.

const { conversation: chats, contact, search } = state
let typing: ReturnType<typeof setTimeout> | undefined
/** The office refuses somebody's next search before it has answered the last one. */
let isSearching = false
/**
 * Holds one waiting request at most: a newer one takes its place, so words typed in between are
 * never asked for.
 */
let next: (() => void) | undefined
/**
 * Called whenever a request is queued and whenever one has ended. The flag and the slot are set
 * before ask(), since an answer may come within that call: setting the flag afterwards would block
 * the queue for good.
 */
const searchNext = () => {
  if (isSearching || !next) return
  isSearching = true
  const ask = next
  next = undefined
  ask()
}

export const searchUser = (query: string) => {
  // An answer counts only while its keyword is still the query. Friends are left out, and a failed
  // request is taken as an empty result.
  const take = (keyword: string, users: UserInfo[]) => {
    if (search.query === keyword) search.userSearchResult = users.filter(({ uid }) => !qln.isMyFriend(uid))
  }
  qln.searchUser(query, UserSearchType.General, 0, take, () => take(query, []))
}

/** Whoever has a name of the user's own is still found by theirs. */
type Named = { _displayName?: string; displayName?: string }
const isNamed = ({ _displayName, displayName }: Named, query: string) =>
  isFound(_displayName, query) || isFound(displayName, query)
const isSpelled = ({ full, initials }: ReturnType<typeof spelling>, query: string) =>
  isFound(full, query) || isFound(initials, query)

export const filterContact = (query: string) =>
  contact.friendList.filter(
    user => isNamed(user, query) || isSpelled({ full: user._pinyin, initials: user._firstLetters }, query),
  )

/**
 * The query is spelled as well, so 章 is also looked up as "zhang" among the spellings. A blank
 * query returns the given array itself, not a copy.
 */
export const filterUsers = <T extends ShownUser>(users: T[], query: string): T[] => {
  if (!users || !query?.trim()) return users
  const { full } = spelling(query)
  return users.filter(
    user =>
      isNamed(user, query) || [user._displayName, user._pinyin, user._firstLetters].some(text => isFound(text, full)),
  )
}

export const filterConversation = (query: string) =>
  chats.conversationInfoList.filter(({ conversation }) => {
    // A conversation whose target is not known yet is compared by empty names instead of breaking
    // the filter.
    const target: Named = conversation._target ?? {}
    return (
      isNamed(target, query) || isSpelled(spelling(target._displayName ?? '', conversation.type === Kind.Single), query)
    )
  })

export const filterGroupConversation = (query: string) => qln.searchGroups(query).map(({ groupInfo }) => groupInfo)

export const searchConversation = (query: string, kinds = [0, 1, 2], lines = [0, 1, 2]) =>
  qln
    .searchConversation(query, kinds, lines)
    .map(hit => Object.assign(hit, { _conversationInfo: getConversationInfo(hit.conversation) }))

/**
 * Number of the latest question. An answer to an earlier one still counts what it added, but can
 * no longer decide where older results go on.
 */
let question = 0
let older: (() => void) | undefined
/** For whoever has scrolled to the end of what was found in a chat. */
export const searchOlder = () => older?.()

/** What this phone has never loaded is searched in the office, once the user has stopped typing: the searches here then find it, too. */
export const searchOffice = (query: string, conversation: Conversation | null = null) => {
  clearTimeout(typing)
  // Drops the request that still waits and the way on through the last query's results. A request
  // already under way is left to end, as its end frees the queue.
  next = older = undefined
  const mine = ++question
  const ask = (before: string) => {
    // Stays empty while the request is queued or running, so scrolling to the end repeatedly
    // doesn't ask for the same part twice.
    older = undefined
    // Called without values after a failure: `before` is then kept, so the next scroll repeats the
    // same part. After a success the search goes on from `last`, and without one it is finished.
    const ended = (added?: number, last?: string) => {
      isSearching = false
      search.isHere = added === undefined
      if (added !== undefined) {
        search.added += added
        if (search.query === query) search.conversationSearchResult = searchConversation(query)
      }
      const from = added === undefined ? before : last
      if (from && mine === question) older = () => ask(from)
      searchNext()
    }
    next = () => qln.searchOfficeBefore(conversation, query, before, ended, () => ended())
    searchNext()
  }
  if (query.trim()) typing = setTimeout(() => ask('0'), 400)
}

export const searchMessage = (conversation: Conversation, query: string) =>
  qln
    .searchMessage(conversation, query)
    .reverse()
    .map(message => _patchMessage(message))

export const setSearchQuery = (
  query: string,
  options: { contact?: boolean; group?: boolean; conversation?: boolean; user?: boolean } = {},
) => {
  search.query = query
  if (!query.trim())
    return void Object.assign(search, {
      contactSearchResult: [],
      groupSearchResult: [],
      conversationSearchResult: [],
      userSearchResult: [],
    })
  // filterContact reads the friend list, which may be empty until this call has loaded it.
  needContacts()
  if (options.contact) search.contactSearchResult = filterContact(query)
  if (options.group) search.groupSearchResult = filterGroupConversation(query)
  if (options.conversation) {
    search.conversationSearchResult = searchConversation(query)
    searchOffice(query)
  }
  if (options.user) searchUser(query)
}
