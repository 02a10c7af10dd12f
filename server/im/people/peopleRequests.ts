import { refusal } from '~/model/im/wire'
import type { GroupStore } from '../groups/groupStore'
import { chatIdOf, groupChatId } from '../messages/chatIds'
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
    users: ({ ids }, { person }) => ({
      users: ids
        .slice(0, mostRecords)
        .flatMap(id => (people.reaches(person, id) ? (people.find(id) ?? []) : []))
        .map(user => people.shownTo(person, user)),
    }),
    /** Also those that the asker has left: the conversation still bears the name. */
    groups: ({ ids }, { person }) => ({
      groups: ids
        .slice(0, mostRecords)
        .flatMap(id => (messageStore.hasChat(person, groupChatId(id)) ? (groupStore.find(id) ?? []) : [])),
    }),
    members({ groupId }, { person }) {
      groupStore.memberOf(groupId, person)
      return { members: [...groupStore.members(groupId).values()] }
    },
    searchUsers: ({ word, page }, { person }) => ({
      users: word.trim() ? people.search(person, word.trim(), page) : [],
    }),
    modifyMe: () => refuse(refusal.notSupported),

    watch({ users, groups: ids, seconds }, { person, watched }) {
      const isKnown = (user: string) =>
        people.isColleague(person)
          ? people.isActive(user)
          : messageStore.hasChat(person, chatIdOf(person, { type: 0, target: user, line: 0 }))
      const wanted = new Set(users.slice(0, mostWatched).filter(isKnown))
      for (const id of ids) {
        if (wanted.size >= mostWatched) break
        if (groupStore.has(id, person)) for (const mate of groupStore.members(id).keys()) wanted.add(mate)
      }
      for (const user of wanted) {
        watched.delete(user)
        if (seconds) watched.set(user, Date.now() + seconds * 1000)
      }
      // Whom somebody looks at now matters more than whom they looked at before.
      for (const user of watched.keys()) {
        if (watched.size <= mostWatched) break
        watched.delete(user)
      }
      return { states: seconds ? [...wanted].map(devices.state) : [] }
    },
  }) satisfies Partial<RequestHandlers>
