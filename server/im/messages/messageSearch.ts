import { mostFound, refusal } from '~/model/im/wire'
import { largeRead, type ReadThread } from '../../core/jobs/readThread'
import type { Device } from '../phones/connectedPhones'
import { refuse } from '../phones/refusedRequest'
import { conversationOf } from './chatIds'
import { type MessageStore, lastOfAll, seenBy } from './messageStore'

interface Asked {
  person: string
  /** Else in all conversations. */
  chatId?: string
  word?: string
  types?: number[]
  before?: number
  count?: number
  /** Gone from the device that asks: single messages, and conversations up to a time. */
  without?: { uids: number[]; chats: Record<string, number> }
}

/** Of each message: a short word that nearly fits everywhere in a long text takes its time. */
const letters = 2000

/** The messages of somebody's conversations that hold the word, or are of such types. */
const hits = `FROM im_stay s LEFT JOIN json_each(?) cleared ON cleared.key = s.talk
  CROSS JOIN im_message m ON m.talk = s.talk AND m.uid > s.since AND m.uid <= coalesce(s.until, ${lastOfAll}) AND m.uid < ? AND m.time > coalesce(cleared.value, 0)
  WHERE s.person = ? AND s.talk = coalesce(?, s.talk) AND m.flag IN (1, 3) AND (? = '' OR substr(m.content ->> 'searchableContent', 1, ${letters}) LIKE ? ESCAPE '\\')
  AND (? IS NULL OR m.content ->> 'type' IN (SELECT value FROM json_each(?))) AND ${seenBy}
  AND m.uid NOT IN (SELECT value FROM json_each(?))`
const valuesOf = ({ person, chatId, word = '', types, before = lastOfAll, without }: Asked) => [
  JSON.stringify(without?.chats ?? {}),
  before,
  person,
  chatId ?? null,
  word,
  `%${word.replace(/[\\%_]/g, '\\$&')}%`,
  types ? 1 : null,
  JSON.stringify(types ?? []),
  person,
  JSON.stringify(without?.uids ?? []),
]

/** The uids of the newest. */
const searchMessages = largeRead(
  'search messages',
  (store, asked: Asked) =>
    store
      .query<{ uid: number }>(`SELECT m.uid ${hits} ORDER BY m.uid DESC LIMIT ?`)
      .all(...valuesOf(asked), Math.min(asked.count ?? mostFound, mostFound))
      .map(({ uid }) => uid),
  'searches',
)
/** In which conversations they are, the newest first: in a busy one there may be more than in all others. */
const countHits = largeRead(
  'search conversations',
  (store, asked: Asked) =>
    store
      .query<{ chatId: string; count: number; newest: number; time: number }>(
        `SELECT m.talk chatId, count(*) count, max(m.uid) newest, max(m.time) time ${hits} GROUP BY m.talk ORDER BY newest DESC`,
      )
      .all(...valuesOf(asked)),
  'searches',
)

interface Parts {
  messageStore: MessageStore
  inReadThread: ReadThread
}

/** One search of a person at a time. */
export const openMessageSearch = ({ messageStore, inReadThread }: Parts) => {
  const searching = new Set<string>()
  const alone = async <Found>(person: string, search: () => Promise<Found>) => {
    if (searching.has(person)) refuse(refusal.tooLarge)
    searching.add(person)
    try {
      return await search()
    } finally {
      searching.delete(person)
    }
  }
  const shown = (person: string, uids: number[]) =>
    messageStore.findSome(uids).map(message => messageStore.shownTo(person, message))

  return {
    messages: ({ person, userId }: Device, asked: Omit<Asked, 'person'>) =>
      alone(person, async () => ({
        messages: shown(person, await inReadThread(searchMessages, { ...asked, person }, userId)),
      })),
    conversations: ({ person, userId }: Device, asked: Pick<Asked, 'word' | 'without'>) =>
      alone(person, async () => {
        const found = await inReadThread(countHits, { ...asked, person }, userId)
        return {
          messages: shown(
            person,
            found.slice(0, mostFound).map(({ newest }) => newest),
          ),
          found: found.map(({ chatId, count, time }) => ({
            conversation: conversationOf(person, chatId),
            count,
            time,
          })),
        }
      }),
  }
}
