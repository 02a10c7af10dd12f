import { largeRead } from '../../core/jobs/readThread'
import { openMessage, seenBy } from './messageStore'

interface Asked {
  person: string
  /** null: in all conversations. */
  talk: string | null
  word: string
}

const most = 200
/** Of each message: a short word that nearly fits everywhere in a long text takes its time. */
const letters = 2000

/** The newest messages of somebody's conversations that hold the word: their uids. */
export const searchMessages = largeRead(
  'search messages',
  (store, { person, talk, word }: Asked) =>
    store
      .query<{ uid: number }>(
        `SELECT m.uid FROM im_stay s JOIN im_message m ON m.talk = s.talk AND m.uid > s.since AND m.uid <= coalesce(s.until, ${openMessage})
       WHERE s.person = ? AND s.talk = coalesce(?, s.talk) AND m.flag IN (1, 3) AND substr(m.content ->> 'searchableContent', 1, ${letters}) LIKE ? ESCAPE '\\' AND ${seenBy}
       ORDER BY m.uid DESC LIMIT ${most}`,
      )
      .all(person, talk, `%${word.replace(/[\\%_]/g, '\\$&')}%`, person)
      .map(({ uid }) => uid),
  'searches',
)
