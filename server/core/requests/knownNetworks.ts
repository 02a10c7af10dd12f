import type { UserId } from '~/model/records/ids'
import type { Store } from '../data/database'
import type { Staff } from '../people/staff'

const day = 86_400_000

/** One household or firm holds a whole block of IPv6 addresses: it counts as one. */
export const networkOf = (address: string) =>
  address
    .replace(/^::ffff:/i, '')
    .split('::')[0]
    .split(':')
    .concat('0', '0', '0')
    .slice(0, 4)
    .join(':')

/** Where people are at home: there others can't use up their codes. */
export const openKnownNetworks = (store: Store, { memberships, left, worksHere }: Staff) => {
  store.steps([
    {
      name: 'networks of logins',
      run: 'CREATE TABLE login_network (userId INTEGER NOT NULL, network TEXT NOT NULL, last INTEGER NOT NULL, PRIMARY KEY (userId, network)) WITHOUT ROWID',
    },
    { name: 'logins by network', run: 'CREATE INDEX login_by_network ON login_network(network)' },
    {
      name: 'when leavers last came',
      run: `INSERT INTO login_network SELECT userId, '', max(until) - ${30 * day} FROM session GROUP BY userId`,
    },
  ])
  const { query } = store
  /** Written down since last night. */
  const seen = new Set<string>()
  /** In the morning thousands come: each by itself would reach the disk before the next is answered. */
  const due: [userId: UserId, network: string, time: number][] = []
  const write = () => {
    const all = due.splice(0)
    if (!all.length || !store.sql.open) return
    try {
      store.atomic(() => all.forEach(one => it.came(...one)))
    } catch {
      // On a full disk people can still read.
    }
  }

  const it = {
    isKnown(userId: UserId | undefined, network: string) {
      write()
      return !!userId && !!query('SELECT 1 FROM login_network WHERE userId = ? AND network = ?').get(userId, network)
    },
    /** Do people of a company come from there? */
    isOffice(network: string) {
      write()
      return !!query(
        // The sign takes the column's type away: only so it matches what the index holds.
        `SELECT 1 FROM login_network n JOIN ${memberships.table} m ON m.data ->> 'userId' = +n.userId WHERE n.network = ? LIMIT 1`,
      ).get(network)
    },
    came: (userId: UserId, network: string, time = Date.now()) =>
      void query('INSERT OR REPLACE INTO login_network VALUES (?, ?, ?)').run(userId, network, time),
    /** Phones stay logged in for months, and whoever has set up the office at home works here. */
    works(userId: UserId, address: string) {
      const key = `${userId} ${address}`
      if (seen.has(key)) return
      seen.add(key)
      if (!worksHere(userId) && !left.first({ userId })) return
      if (!due.length) setTimeout(write, 1000).unref()
      due.push([userId, networkOf(address), Date.now()])
    },
    /** When somebody last opened the app; nothing for half a year: never. */
    lastOf(userId: UserId) {
      write()
      return (
        query<{ last: number | null }>('SELECT max(last) last FROM login_network WHERE userId = ?').get(userId)!.last ??
        0
      )
    },
    dropOld() {
      seen.clear()
      query('DELETE FROM login_network WHERE last < ?').run(Date.now() - 180 * day)
    },
  }
  return it
}
