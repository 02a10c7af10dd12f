import type { Rest, Say, WireGroup, WireMember, WireUser } from '~/model/im/wire'
import type { GroupStore } from '../groups/groupStore'
import type { People } from '../people/people'
import type { MessageStore } from './messageStore'

interface Parts {
  messageStore: MessageStore
  people: People
  groupStore: GroupStore
}

/** These fill a screen and the one below; of all others a few messages come, and older ones when somebody reads them. */
const newestChats = 20
const [many, few] = [20, 5]
/** A slow line takes a frame of this length, packed, in about a second. */
const longestFrame = 100_000

type Chats = Extract<Say, { say: 'chats' }>

/** All conversations of somebody, for a device that knows none. */
export const openFirstLoad = ({ messageStore, people, groupStore }: Parts) => ({
  all: (): Rest => ({ upTo: messageStore.last(), before: Number.MAX_SAFE_INTEGER }),

  /** `isTold`: has the device heard of them otherwise? */
  *tell(person: string, rest: Rest, isTold: (uid: string) => boolean): Generator<Chats, void> {
    const known = new Set<string>()
    const all = messageStore.untoldChats(person, rest)
    for (let at = 0; at < Math.max(all.length, 1);) {
      const chats: Chats['chats'] = []
      const users: WireUser[] = []
      const about: WireGroup[] = []
      const members: Record<string, WireMember[]> = {}
      for (let length = 0; at < all.length && length < longestFrame; at++) {
        const chat = messageStore.chatWithNewest(person, all[at].chatId, at < newestChats ? many : few)
        const { type, target } = chat.conversation
        const group = type === 1 ? groupStore.find(target) : undefined
        if (group) {
          about.push(group)
          const ofGroup = groupStore.members(target)
          members[target] = ofGroup.has(person) ? [...ofGroup.values()] : []
          length += JSON.stringify(members[target]).length
        }
        for (const uid of [...(type === 1 ? [] : [target]), ...chat.messages.map(({ from }) => from)]) {
          if (known.has(uid) || isTold(uid)) continue
          known.add(uid)
          const user = people.find(uid)
          if (user) users.push(user)
        }
        chats.push(chat)
        length += JSON.stringify(chat).length
      }
      const next = at < all.length ? { upTo: rest.upTo, before: all[at - 1].newest } : undefined
      yield { say: 'chats', chats, users, groups: about, members, rest: next }
      if (!all.length) return
    }
  },
})

export type FirstLoad = ReturnType<typeof openFirstLoad>
