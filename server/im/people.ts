import { adminId, fileTransferId, robotId, type WireUser } from '~/model/im/wire'
import type { Store } from '../core/database'
import type { Account, Staff } from '../core/staff'
import type { Stored } from '../core/records'

const fixed = (uid: string, displayName: string, portrait: string): WireUser => ({
  uid,
  name: uid,
  displayName,
  portrait,
  gender: 0,
  mobile: '',
  email: '',
  extra: '',
  type: 1,
  deleted: 0,
  updateDt: 1,
})

const servants = [
  fixed(fileTransferId, '文件传输助手', '/static/entranceIcon/datacenter.png'),
  fixed(robotId, '智能助手', '/static/other/deepseek.png'),
  fixed(adminId, '系统通知', '/static/entranceIcon/xxtongzhi.png'),
]

/** Whom the message service knows: the office's accounts and a few of its own. */
export const openPeople = (store: Store, staff: Staff) => {
  store.steps([{ name: 'im people', run: 'CREATE TABLE im_person (uid TEXT PRIMARY KEY, changed INTEGER NOT NULL) WITHOUT ROWID;' }])
  const { query } = store

  const show = (account: Stored<Account>, changed: number): WireUser => ({
    uid: account.imId,
    name: account.mobile,
    displayName: account.name,
    portrait: account.avatar,
    gender: 0,
    mobile: account.mobile,
    email: '',
    extra: '',
    type: 0,
    deleted: account.state === 'left' ? 1 : 0,
    updateDt: changed,
  })
  const changes = () => new Map(query<{ uid: string; changed: number }>('SELECT * FROM im_person').all().map(row => [row.uid, row.changed]))

  /** Colleagues are friends of each other; asked for at every login, so remembered until somebody changes. */
  let colleagues: Set<string> | undefined
  const everybody = () =>
    (colleagues ??= new Set(
      query<{ uid: string }>(
        `SELECT DISTINCT a.data ->> 'imId' uid FROM ${staff.memberships.table} m JOIN ${staff.accounts.table} a ON a.id = m.data ->> 'userId'
         WHERE a.data ->> 'state' = 'active' ORDER BY uid`,
      )
        .all()
        .map(row => row.uid),
    ))
  const isColleague = (uid: string) => everybody().has(uid)

  const people = {
    changed(userId: number) {
      const account = staff.accounts.get(userId)
      colleagues = undefined
      if (account) query('INSERT OR REPLACE INTO im_person VALUES (?, ?)').run(account.imId, Date.now())
      return account?.imId
    },

    find(uid: string): WireUser | undefined {
      const servant = servants.find(it => it.uid === uid)
      const account = servant ? undefined : staff.accounts.first({ imId: uid })
      return servant ?? (account && show(account, query<{ changed: number }>('SELECT changed FROM im_person WHERE uid = ?').get(uid)?.changed ?? 1))
    },

    isColleague,
    colleagues: () => [...everybody()],
    friends: (uid: string): string[] => (isColleague(uid) ? [...everybody()].filter(other => other !== uid) : []),

    /** Anybody can get an account, but numbers are for colleagues. */
    shownTo: (person: string, user: WireUser): WireUser => (isColleague(person) || person === user.uid ? user : { ...user, name: '', mobile: '' }),

    /** Records that changed since then; of everybody for whom that is new. */
    since(person: string, time: number): WireUser[] {
      if (!isColleague(person)) return [...servants, people.find(person)!]
      const changed = changes()
      // Whoever has just come to the office doesn't know it yet.
      if (time && (changed.get(person) ?? 0) <= time) return [...changed].flatMap(([uid, at]) => (at > time ? (people.find(uid) ?? []) : []))
      const accounts = staff.accounts.find().filter(account => isColleague(account.imId))
      return [...servants, ...accounts.map(account => show(account, changed.get(account.imId) ?? 1))]
    },

    /** Who is no colleague finds only those whose number they know. */
    search: (person: string, word: string, page: number): WireUser[] =>
      staff.accounts
        .find(isColleague(person) ? {} : { mobile: word })
        .filter(account => account.state === 'active' && (account.name.includes(word) || account.mobile.includes(word)))
        .slice(page * 20, page * 20 + 20)
        .map(account => people.shownTo(person, show(account, 1))),
  }
  return people
}

export type People = ReturnType<typeof openPeople>
