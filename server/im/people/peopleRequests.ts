/*
 * Answers what phones look up about people and groups from the stores it is given, and keeps
 * nothing between requests. Ids that find nothing drop out instead of failing the request, so a
 * list may come back shorter than asked. `openAnswers` calls `settle` for the person's batched
 * writes before each handler.
 */
import { refusal } from '~/model/im/wire'
import type { GroupStore } from '../groups/groupStore'
import { groupChatId } from '../messages/chatIds'
import type { MessageStore } from '../messages/messageStore'
import type { ConnectedPhones } from '../phones/connectedPhones'
import { refuse } from '../phones/refusedRequest'
import type { RequestHandlers } from '../phones/answerRequests'
import type { People } from './people'

interface Parts {
  people: People
  groupStore: GroupStore
  messageStore: MessageStore
  devices: ConnectedPhones
}

const mostRecords = 500
const mostWatched = 1000

/** What phones ask about people and groups. */
export const openPeopleRequests = ({ people, groupStore, messageStore, devices }: Parts) =>
  ({
    users: ({ ids }) => ({ users: ids.slice(0, mostRecords).flatMap(id => people.find(id) ?? []) }),
    /** Also those that the asker has left: the conversation still bears the name. */
    groups: ({ ids }, { person }) => ({
      groups: ids
        .slice(0, mostRecords)
        .flatMap(id => (messageStore.hasChat(person, groupChatId(id)) ? (groupStore.find(id) ?? []) : [])),
    }),
    members({ groupId }, { person }) {
      // Comes before the list is read: its result goes unused, so only a throw from it keeps the
      // members back.
      groupStore.memberOf(groupId, person)
      return { members: [...groupStore.members(groupId).values()] }
    },
    searchUsers: ({ word, page }) => ({ users: word.trim() ? people.search(word.trim(), page) : [] }),
    modifyMe: () => refuse(refusal.notSupported),

    /** Once: colleagues hear of each other unasked. */
    watch({ users, groups, seconds }, { person }) {
      const mates = groups.flatMap(id => (groupStore.has(id, person) ? [...groupStore.members(id).keys()] : []))
      // Cut before the filter and the Set, so duplicates and people who aren't colleagues take up
      // places, too. Users come first: with 600 of them and 700 mates, the last 300 mates are left
      // out.
      const wanted = new Set([...users, ...mates].slice(0, mostWatched).filter(people.isColleague))
      return { states: seconds ? [...wanted].map(devices.state) : [] }
    },
  }) satisfies Partial<RequestHandlers>
