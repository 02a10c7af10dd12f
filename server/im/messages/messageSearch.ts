import { type Question, refusal } from '~/model/im/wire'
import { largeRead, type ReadThread } from '../../core/jobs/readThread'
import type { AccountLimits } from '../../core/requests/accountLimits'
import type { Device } from '../phones/connectedPhones'
import { refuse } from '../phones/refusedRequest'
import type { Reply } from '../phones/requestHandlers'
import { chatIdOf } from './chatIds'
import { type MessageStore, lastOfAll, seenBy } from './messageStore'

interface Asked {
  person: string
  /** null: in all conversations. */
  chatId: string | null
  word: string
}

const most = 200
/** Of each message: a short word that nearly fits everywhere in a long text takes its time. */
const letters = 2000

/** The newest messages of somebody's conversations that hold the word: their uids. */
const searchMessages = largeRead(
  'search messages',
  (store, { person, chatId, word }: Asked) =>
    store
      .query<{ uid: number }>(
        `SELECT m.uid FROM im_stay s JOIN im_message m ON m.talk = s.talk AND m.uid > s.since AND m.uid <= coalesce(s.until, ${lastOfAll})
       WHERE s.person = ? AND s.talk = coalesce(?, s.talk) AND m.flag IN (1, 3) AND substr(m.content ->> 'searchableContent', 1, ${letters}) LIKE ? ESCAPE '\\' AND ${seenBy}
       ORDER BY m.uid DESC LIMIT ${most}`,
      )
      .all(person, chatId, `%${word.replace(/[\\%_]/g, '\\$&')}%`, person)
      .map(({ uid }) => uid),
  'searches',
)

interface Parts {
  accountLimits: AccountLimits
  messageStore: MessageStore
  inReadThread: ReadThread
}

/** One search of a person at a time. */
export const openMessageSearch = ({ accountLimits, messageStore, inReadThread }: Parts) => {
  const searching = new Set<string>()

  return ({ word, conversation }: Question<'search'>, { person, userId }: Device, reply: Reply<'search'>) => {
    if (searching.has(person)) refuse(refusal.tooLarge)
    if (accountLimits.take(userId, 'reading', 0) < 0) refuse(refusal.tooMuch)
    searching.add(person)
    const chatId = conversation ? chatIdOf(person, conversation) : null
    inReadThread(searchMessages, { person, chatId, word }, userId)
      .then(uids =>
        reply({ messages: messageStore.findSome(uids).map(message => messageStore.shownTo(person, message)) }),
      )
      .catch(error => {
        console.error('im search', error)
        reply({ error: refusal.serverFault })
      })
      .finally(() => searching.delete(person))
  }
}
