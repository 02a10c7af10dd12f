import { refusal } from '~/model/im/wire'
import { largeRead, type ReadThread } from '../../core/jobs/readThread'
import type { Device } from '../phones/connectedPhones'
import { refuse } from '../phones/refusedRequest'
import { type MessageStore, lastOfAll, seenBy } from './messageStore'

interface Asked {
  person: string
  /** Else in all conversations. */
  chatId?: string
  word?: string
  types?: number[]
  before?: number
  count?: number
}

const most = 200
/** Of each message: a short word that nearly fits everywhere in a long text takes its time. */
const letters = 2000

/** The newest messages of somebody's conversations that hold the word, or are of such types: their uids. */
const searchMessages = largeRead(
  'search messages',
  (store, { person, chatId, word = '', types, before = lastOfAll, count = most }: Asked) =>
    store
      .query<{ uid: number }>(
        `SELECT m.uid FROM im_stay s JOIN im_message m ON m.talk = s.talk AND m.uid > s.since AND m.uid <= coalesce(s.until, ${lastOfAll}) AND m.uid < ?
       WHERE s.person = ? AND s.talk = coalesce(?, s.talk) AND m.flag IN (1, 3) AND (? = '' OR substr(m.content ->> 'searchableContent', 1, ${letters}) LIKE ? ESCAPE '\\')
       AND (? IS NULL OR m.content ->> 'type' IN (SELECT value FROM json_each(?))) AND ${seenBy}
       ORDER BY m.uid DESC LIMIT ?`,
      )
      .all(
        before,
        person,
        chatId ?? null,
        word,
        `%${word.replace(/[\\%_]/g, '\\$&')}%`,
        types ? 1 : null,
        JSON.stringify(types ?? []),
        person,
        Math.min(count, most),
      )
      .map(({ uid }) => uid),
  'searches',
)

interface Parts {
  messageStore: MessageStore
  inReadThread: ReadThread
}

/** One search of a person at a time. */
export const openMessageSearch = ({ messageStore, inReadThread }: Parts) => {
  const searching = new Set<string>()

  return async ({ person, userId }: Device, asked: Omit<Asked, 'person'>) => {
    if (searching.has(person)) refuse(refusal.tooLarge)
    searching.add(person)
    try {
      const uids = await inReadThread(searchMessages, { ...asked, person }, userId)
      return { messages: messageStore.findSome(uids).map(message => messageStore.shownTo(person, message)) }
    } finally {
      searching.delete(person)
    }
  }
}
