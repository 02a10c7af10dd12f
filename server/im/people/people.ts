import { adminId, fileTransferId, isServant, robotId, type WireUser } from '~/model/im/wire'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { isFound } from '~/model/rules/nameSearch'
import { soughtNumber } from '~/model/rules/phoneNumber'
import type { Store } from '../../core/data/database'
import { derivedCache } from '../../core/data/derivedCache'
import type { Stored } from '../../core/data/records'
import type { Account, Staff } from '../../core/people/staff'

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

interface Parts {
  store: Store
  staff: Staff
}

/** Whom the message service knows: the office's accounts and a few of its own. */
export const openPeople = ({ store, staff }: Parts) => {
  store.steps([
    {
      name: 'im people',
      run: 'CREATE TABLE im_person (uid TEXT PRIMARY KEY, changed INTEGER NOT NULL) WITHOUT ROWID;',
    },
    {
      name: 'people of one name are told apart',
      run: `INSERT OR REPLACE INTO im_person SELECT data ->> 'imId', unixepoch() * 1000 FROM ${staff.accounts.table}
            WHERE data ->> 'name' IN (SELECT data ->> 'name' FROM ${staff.accounts.table} GROUP BY 1 HAVING count(*) > 1)`,
    },
    { name: 'im people by their change', run: 'CREATE INDEX im_person_changed ON im_person(changed)' },
  ])
  const { query } = store
  const ids = new Map<string, number>()
  const accountOf = (uid: string) => {
    const known = staff.accounts.get(ids.get(uid) ?? 0)
    if (known?.imId === uid) return known
    const id = query<number>(`SELECT id FROM ${staff.accounts.table} WHERE data ->> 'imId' = ?`).pluck().get(uid) as
      number | undefined
    // Phones ask for whom they like: nobody remembers all those who don't exist.
    if (id) ids.set(uid, id)
    return staff.accounts.get(id ?? 0)
  }

  const show = (account: Stored<Account>, changed: number): WireUser => ({
    uid: account.imId,
    name: account.mobile,
    displayName: account.name,
    portrait: account.avatar,
    gender: 0,
    mobile: account.mobile,
    email: '',
    extra: staff.placeAmongAll(account) ?? '',
    type: 0,
    deleted: 0,
    updateDt: changed,
  })
  const changes = () =>
    new Map(
      query<{ uid: string; changed: number }>('SELECT * FROM im_person')
        .all()
        .map(row => [row.uid, row.changed]),
    )

  const { accounts, memberships, left } = staff
  const placed = `${memberships.table} m JOIN ${accounts.table} a ON a.id = m.data ->> 'userId'`
  const worksHere = (account: Stored<Account> | undefined) => !!account && staff.worksHere(account.id)
  const isColleague = (uid: string) => {
    const account = accountOf(uid)
    return account?.state === 'active' && worksHere(account)
  }
  /** Worked out anew with each call in a transaction that changes staff: there, `isColleague` is quicker. */
  const keep = derivedCache(accounts, memberships)
  const friends = keep((): readonly string[] =>
    query<string>(`SELECT DISTINCT a.data ->> 'imId' FROM ${placed} WHERE a.data ->> 'state' = 'active' ORDER BY 1`)
      .pluck()
      .all(),
  )

  const people = {
    /** Answers whose records are others now: theirs, and those of colleagues who bear the same name, or did so before. */
    changed(userId: UserId): string[] {
      const account = accounts.get(userId)
      if (!account) return []
      const { imId, name, formerName = name } = account
      const namesakes = accounts
        .find({ name: [name, formerName] })
        .filter(other => other.id !== userId && (isColleague(other.imId) || left.first({ userId: other.id })))
        .map(other => other.imId)
      for (const uid of [imId, ...namesakes])
        query('INSERT OR REPLACE INTO im_person VALUES (?, ?)').run(uid, Date.now())
      return [imId, ...namesakes]
    },

    /** Also somebody who has left, or never came: their names stand in chats, and their numbers are nobody's business. */
    find(uid: string): WireUser | undefined {
      const servant = servants.find(it => it.uid === uid)
      const account = servant ? undefined : accountOf(uid)
      if (!account) return servant
      const { changed = 1 } = query<{ changed: number }>('SELECT changed FROM im_person WHERE uid = ?').get(uid) ?? {}
      return { ...show(account, changed), ...(worksHere(account) ? {} : { name: '', mobile: '' }) }
    },

    isColleague,
    /** Also whoever is locked out for a while, and reads it later. */
    takesMessages: (uid: string) => isServant(uid) || worksHere(accountOf(uid)),
    /** All colleagues, so that all get the same list. */
    friends,
    /** Each of them with the companies that they work for, or leave in this very night. */
    companiesOf(uids: string[]) {
      const found = new Map(uids.map(uid => [uid, new Set<OrganizationId>()]))
      const places = (table: string, where = '') =>
        query<{ uid: string; organizationId: OrganizationId }>(
          `SELECT a.data ->> 'imId' uid, m.data ->> 'organizationId' organizationId
           FROM ${accounts.table} a JOIN ${table} m ON m.data ->> 'userId' = +a.id
           WHERE a.data ->> 'imId' IN (SELECT value FROM json_each(?)) ${where}`,
        ).all(JSON.stringify(uids))
      const leaving = places(left.table, `AND m.data ->> 'undone' IS NOT NULL`)
      for (const { uid, organizationId } of [...places(memberships.table), ...leaving])
        found.get(uid)!.add(organizationId)
      return found
    },

    /** Whether anybody came, left, or bears another name since then. */
    haveChanged: (time: number): boolean => !!query('SELECT 1 FROM im_person WHERE changed > ? LIMIT 1').get(time),

    /** A new device knows nobody, nor does who has just come to the office. Of many changes the same list for everybody is quicker told. */
    isNew: (person: string, time: number): boolean =>
      !time ||
      (query<{ changed: number }>('SELECT changed FROM im_person WHERE uid = ?').get(person)?.changed ?? 0) > time ||
      query<{ many: number }>('SELECT count(*) > 300 many FROM im_person WHERE changed > ?').get(time)!.many > 0,
    /** Records that changed since then. */
    since(person: string, time: number): WireUser[] {
      if (people.isNew(person, time)) return [...servants, people.find(person)!]
      return query<{ uid: string }>('SELECT uid FROM im_person WHERE changed > ?')
        .all(time)
        .flatMap(({ uid }) => people.find(uid) ?? [])
    },
    everybody(): WireUser[] {
      const [changed, all] = [changes(), new Set(friends())]
      return accounts
        .find()
        .flatMap(account => (all.has(account.imId) ? show(account, changed.get(account.imId) ?? 1) : []))
    },

    search(word: string, page: number): WireUser[] {
      const all = new Set(friends())
      return accounts
        .find()
        .filter(
          ({ imId, name, mobile }) => all.has(imId) && (isFound(name, word) || mobile.includes(soughtNumber(word))),
        )
        .slice(page * 20, page * 20 + 20)
        .map(account => show(account, 1))
    },
  }
  return people
}

export type People = ReturnType<typeof openPeople>
