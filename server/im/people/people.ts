import { adminId, fileTransferId, robotId, type WireUser } from '~/model/im/wire'
import type { DepartmentId, OrganizationId, UserId } from '~/model/records/ids'
import { isFound } from '~/model/rules/nameSearch'
import type { Store } from '../../core/data/database'
import type { Stored } from '../../core/data/records'
import type { Account, Placed, Staff } from '../../core/people/staff'
import { openRateLimits } from '../../core/requests/rateLimits'
import { chatIdOf } from '../messages/chatIds'
import type { MessageStore } from '../messages/messageStore'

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
  messageStore: MessageStore
}

type Colleague = Placed & { uid: string; organizationId: OrganizationId }

/** Whom the message service knows: the office's accounts and a few of its own. */
export const openPeople = ({ store, staff, messageStore }: Parts) => {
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
  /** Phones ask for whom they like: nobody remembers all those who don't exist. */
  const accountOf = (uid: string) =>
    staff.accounts.get(
      query<{ id: number }>(`SELECT id FROM ${staff.accounts.table} WHERE data ->> 'imId' = ?`).get(uid)?.id ?? 0,
    )

  const show = (account: Stored<Account>, changed: number): WireUser => ({
    uid: account.imId,
    name: account.mobile,
    displayName: account.name,
    portrait: account.avatar,
    gender: 0,
    mobile: account.mobile,
    email: '',
    extra: placesOf(account.name).get(account.imId) ?? '',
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

  /** Colleagues are friends of each other; asked for at every login, so remembered until somebody changes. */
  let colleagues: Map<string, Colleague> | undefined
  const named = new Map<string, Set<Colleague>>()
  const enter = (all: Map<string, Colleague>, colleague: Colleague) => {
    const { name } = colleague.account
    all.set(colleague.uid, colleague)
    named.set(name, (named.get(name) ?? new Set()).add(colleague))
  }
  const everybody = () => {
    if (colleagues) return colleagues
    colleagues = new Map()
    const rows = query<{
      uid: string
      name: string
      mobile: string
      departmentId: DepartmentId | null
      organizationId: OrganizationId
    }>(
      `SELECT a.data ->> 'imId' uid, a.data ->> 'name' name, a.data ->> 'mobile' mobile, m.data ->> 'departmentId' departmentId, m.data ->> 'organizationId' organizationId
       FROM ${staff.memberships.table} m JOIN ${staff.accounts.table} a ON a.id = m.data ->> 'userId'
       WHERE a.data ->> 'state' = 'active' ORDER BY uid, m.id`,
    ).all()
    for (const { uid, name, mobile, ...place } of rows)
      if (!colleagues.has(uid)) enter(colleagues, { uid, ...place, account: { name, mobile } })
    return colleagues
  }

  /** What tells colleagues of one name apart, by their ids. */
  const places = new Map<string, Map<string, string>>()
  const placesOf = (name: string) => {
    everybody()
    const known = places.get(name)
    if (known) return known
    const bearers = [...(named.get(name) ?? [])]
    const found = new Map<string, string>()
    if (bearers.length > 1) {
      const placeName = staff.placeNames(bearers)
      const isOneCompany = new Set(bearers.map(({ organizationId }) => organizationId)).size === 1
      for (const bearer of bearers) {
        const place = placeName(bearer)
        const company = isOneCompany && place ? '' : staff.organizations.get(bearer.organizationId)?.name
        found.set(bearer.uid, [place, company].filter(Boolean).join(' · '))
      }
      places.set(name, found)
    }
    return found
  }
  const isColleague = (uid: string) => everybody().has(uid)
  /** Whom people without a company have found by their number. */
  const found = new Map<string, Set<string>>()
  /** Numbers can be counted up, too. */
  const searches = openRateLimits()
  const searchesADay = 50

  const people = {
    /** Answers whose records are others now: theirs, and those of whoever bears the same name. */
    changed(userId: UserId): string[] {
      const account = staff.accounts.get(userId)
      if (!account) return []
      const { imId: uid, name, mobile, state } = account
      const all = everybody()
      const before = all.get(uid)
      const names = new Set([before?.account.name ?? name, name])
      const told = new Map([...names].flatMap(it => [...placesOf(it)]))
      // Alone: who else leaves in the same night is still told apart from who was never a colleague.
      all.delete(uid)
      if (before) named.get(before.account.name)!.delete(before)
      const place = state === 'active' && staff.memberships.first({ userId })
      if (place)
        enter(all, {
          uid,
          departmentId: place.departmentId,
          organizationId: place.organizationId,
          account: { name, mobile },
        })
      for (const it of names) places.delete(it)
      const now = new Map([...names].flatMap(it => [...placesOf(it)]))
      const others = [...new Set([...told.keys(), ...now.keys()])].filter(
        it => it !== uid && told.get(it) !== now.get(it),
      )
      for (const it of [uid, ...others]) query('INSERT OR REPLACE INTO im_person VALUES (?, ?)').run(it, Date.now())
      return [uid, ...others]
    },

    find(uid: string): WireUser | undefined {
      const servant = servants.find(it => it.uid === uid)
      const account = servant ? undefined : accountOf(uid)
      return (
        servant ??
        (account &&
          show(
            account,
            query<{ changed: number }>('SELECT changed FROM im_person WHERE uid = ?').get(uid)?.changed ?? 1,
          ))
      )
    },

    isActive: (uid: string) => accountOf(uid)?.state === 'active',

    isColleague,
    colleagues: () => [...everybody().keys()],
    /** All colleagues, the person included, so that all get the same list. */
    friends: (uid: string): string[] => (isColleague(uid) ? [...everybody().keys()] : []),

    /** Ids are easily guessed: who belongs to no company reaches only people of their chats, and those whose number they know. */
    reaches: (person: string, other: string): boolean =>
      isColleague(person) ||
      person === other ||
      servants.some(({ uid }) => uid === other) ||
      !!found.get(person)?.has(other) ||
      messageStore.hasChat(person, chatIdOf(person, { type: 0, target: other, line: 0 })) ||
      !!query(
        'SELECT 1 FROM im_member mine JOIN im_member theirs ON theirs.groupId = mine.groupId WHERE mine.person = ? AND theirs.person = ?',
      ).get(person, other),

    /** Anybody can get an account, but numbers and places are for colleagues. */
    shownTo: (person: string, user: WireUser): WireUser =>
      isColleague(person) || person === user.uid ? user : { ...user, name: '', mobile: '', extra: '' },

    /** Whether anybody came, left, or bears another name since then. */
    haveChanged: (time: number): boolean => !!query('SELECT 1 FROM im_person WHERE changed > ? LIMIT 1').get(time),

    /** A new device knows nobody, nor does who has just come to the office. Of many changes the same list for everybody is quicker told. */
    isNew: (person: string, time: number): boolean =>
      isColleague(person) &&
      (!time ||
        (query<{ changed: number }>('SELECT changed FROM im_person WHERE uid = ?').get(person)?.changed ?? 0) > time ||
        query<{ many: number }>('SELECT count(*) > 300 many FROM im_person WHERE changed > ?').get(time)!.many > 0),
    /** Records that changed since then. */
    since(person: string, time: number): WireUser[] {
      if (!isColleague(person) || people.isNew(person, time)) return [...servants, people.find(person)!]
      return query<{ uid: string }>('SELECT uid FROM im_person WHERE changed > ?')
        .all(time)
        .flatMap(({ uid }) => people.find(uid) ?? [])
    },
    everybody(): WireUser[] {
      const changed = changes()
      return staff.accounts
        .find()
        .flatMap(account => (isColleague(account.imId) ? show(account, changed.get(account.imId) ?? 1) : []))
    },

    /** Who is no colleague finds only those whose number they know. */
    search(person: string, word: string, page: number): WireUser[] {
      const isStranger = !isColleague(person)
      if (isStranger && searches.isReached(person, searchesADay)) return []
      if (isStranger) searches.count(86_400_000, person)
      const accounts = staff.accounts
        .find(isStranger ? { mobile: word } : {})
        .filter(account => account.state === 'active' && (isFound(account.name, word) || account.mobile.includes(word)))
        .slice(page * 20, page * 20 + 20)
      if (isStranger) found.set(person, new Set([...(found.get(person) ?? []), ...accounts.map(({ imId }) => imId)]))
      return accounts.map(account => people.shownTo(person, show(account, 1)))
    },
  }
  return people
}

export type People = ReturnType<typeof openPeople>
