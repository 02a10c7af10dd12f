/*
 * Sets the store's readMuch hook, which adds up letters per writer and warns the operator of the
 * account with the largest share.
 */
import type { UserId } from '~/model/records/ids'
import type { Store } from '../data/database'
import type { Staff } from './staff'

type Written = Partial<Record<'userId' | 'creatorId' | 'ownerId' | 'by', UserId>>

const pause = 600_000

/** Everybody waits for a list as long as a book: the operator reads who wrote it. */
export const nameWriters = (store: Store, { accounts }: Pick<Staff, 'accounts'>) => {
  let quiet = 0
  store.readMuch = records => {
    if (Date.now() < quiet) return
    // Set before counting, so a list whose top writer has no account starts the ten minutes'
    // silence too.
    quiet = Date.now() + pause
    const written = new Map<UserId, number>()
    let all = 0
    for (const text of records) {
      const { userId, creatorId, ownerId, by } = JSON.parse(text) as Written
      // The first id present wins; a record with none counts for 0.
      const writer = userId ?? creatorId ?? ownerId ?? by ?? 0
      written.set(writer, (written.get(writer) ?? 0) + text.length)
      all += text.length
    }
    // Needs at least one record; on a tie the writer met first stays.
    const [writer, most] = [...written].reduce((one, other) => (other[1] > one[1] ? other : one))
    const account = accounts.get(writer)
    if (!account) return
    const millions = (letters: number) => (letters / 1e6).toFixed(1)
    console.warn(
      `Somebody asked for a list of ${millions(all)} million letters, ${millions(most)} of them written by ${account.name} (${account.mobile}). If that is no work, LOCKED_ACCOUNTS closes an account.`,
    )
  }
}
