import type { OrganizationId, UserId } from '~/model/records/ids'
import { outOfOffice } from '~/model/rules/attendance/clockTypes'
import type { Bound } from '~/model/rules/attendance/facts'
import { changesDays, heldSince, type Version } from '~/model/rules/attendance/termsOfDay'
import { dayOf, firstOfLastMonth, formatDate, getFormattedDate } from '~/model/rules/dates'
import { dayAfter, momentAt } from '~/model/rules/dayMinutes'
import type { Office } from '../../core/office'
import { sinceWages } from './hoursOfLeave'
import type { DayBook } from './storedDays'
import type { Rules } from './storedRules'

type Stored = Omit<Bound, 'isSpared'> & { isSpared: number }

/** What held for these people until now: their rule, or what it said. */
export interface RuleChange {
  organizationId: OrganizationId
  userIds: UserId[]
  whose?: Pick<Bound, 'ruleId' | 'isSpared'>
  version?: { ruleId: number; termsId: number }
  /** They have come to another place, and may not know its hours; else a rule has changed. */
  byPlace?: boolean
}

const isAlike = (one: Bound | undefined, other: Bound | undefined) =>
  one?.ruleId === other?.ruleId && one?.isSpared === other?.isSpared
/** Since when they had been under the rule, or been spared, that a change of this moment puts right. */
const whoseSince = (all: Bound[], at: number) => {
  const index = all.findLastIndex(it => dayOf(it.at) < dayOf(at))
  return all[all.slice(0, index + 1).findLastIndex(it => !isAlike(it, all[index])) + 1]?.holdsFrom ?? ''
}

/** What each rule has said, and whose it was: written down whenever it changes, for the days that are worked out by it. */
export const openWhoseRule = (
  { store, staff }: Pick<Office, 'store' | 'staff'>,
  rules: Rules,
  book: Pick<DayBook, 'termsId' | 'termsOf' | 'reword'> & {
    touch(userIds: Iterable<UserId>, days: { from: string; to?: string }): void
  },
) => {
  const { query } = store
  const followers: ((change: RuleChange) => void)[] = []
  const tell = (change: RuleChange) => {
    for (const follow of followers) follow(change)
  }
  store.steps([
    {
      name: 'whose rule it was',
      run: `CREATE TABLE rule_version (ruleId INTEGER, at INTEGER, holdsFrom TEXT, termsId INTEGER, PRIMARY KEY (ruleId, at)) WITHOUT ROWID;
            CREATE TABLE bound (userId INTEGER, organizationId INTEGER, at INTEGER, holdsFrom TEXT, ruleId INTEGER, isSpared INTEGER, departmentId INTEGER,
              PRIMARY KEY (userId, organizationId, at)) WITHOUT ROWID;
            CREATE INDEX bound_in ON bound (organizationId, userId, at)`,
    },
  ])

  const boundOf = (userId: UserId, organizationId: OrganizationId): Bound[] =>
    query<Stored>('SELECT * FROM bound WHERE userId = ? AND organizationId = ? ORDER BY at')
      .all(userId, organizationId)
      .map(it => ({ ...it, isSpared: !!it.isSpared }))
  type Standing = Partial<ReturnType<Rules['forPerson']>>
  /** null without a rule, 0 for who doesn't work here. */
  const rowOf = ({ commute, isSpared, departmentId }: Standing) => ({
    ruleId: isSpared === undefined ? 0 : (commute?.id ?? null),
    isSpared: Number(!!isSpared),
    departmentId: departmentId ?? null,
  })
  /** The day after their last one, which had gone by when it was agreed to; who never worked here was never asked anything. */
  const endOf = (userId: UserId, organizationId: OrganizationId, last: Stored) => {
    if (staff.membership(userId, organizationId)) return
    const left = staff.left.find({ userId, organizationId }).find(({ time }) => time >= last.at)
    return left ? left.lastDay && dayAfter(left.lastDay) : last.holdsFrom
  }
  type Noted = { userId: UserId; at?: number; last?: Stored; standing: Standing }
  /** Writes down how people stand now, where that has changed. */
  const note = (
    organizationId: OrganizationId,
    people: Noted[],
    { now = Date.now(), byPlace = false, since = undefined as string | undefined } = {},
  ) => {
    const today = getFormattedDate()
    const [yesterday, tomorrow] = [dayAfter(today, -1), dayAfter(today)]
    const names = ['ruleId', 'isSpared', 'departmentId'] as const
    const touched = new Map<string, UserId[]>()
    const told = new Map<string, RuleChange>()
    for (const { userId, at = now, last, standing } of people) {
      const row = rowOf(standing)
      if (last ? names.every(name => last[name] === row[name]) : !row.ruleId) continue
      const day = at === now ? today : formatDate(new Date(at))
      const holdsFrom = [day, since, last && endOf(userId, organizationId, last)].filter(Boolean).sort()[0]!
      query('INSERT OR REPLACE INTO bound VALUES (?, ?, ?, ?, ?, ?, ?)').run(
        ...[userId, organizationId, at, holdsFrom, row.ruleId, row.isSpared, row.departmentId],
      )
      const from = holdsFrom < yesterday ? holdsFrom : yesterday
      if (!touched.has(from)) touched.set(from, [])
      touched.get(from)!.push(userId)
      if (row.ruleId === last?.ruleId && row.isSpared === last.isSpared) continue
      const whose = { ruleId: last?.ruleId ?? null, isSpared: !!last?.isSpared }
      const key = `${whose.ruleId} ${whose.isSpared}`
      if (!told.has(key)) told.set(key, { organizationId, userIds: [], whose, byPlace })
      told.get(key)!.userIds.push(userId)
    }
    for (const [from, userIds] of touched) book.touch(userIds, { from, to: tomorrow })
    for (const change of told.values()) tell(change)
  }
  const lastOf = (organizationId: OrganizationId) =>
    new Map(
      query<Stored & { userId: UserId }>(
        'SELECT userId, max(at) at, holdsFrom, ruleId, isSpared, departmentId FROM bound WHERE organizationId = ? GROUP BY userId',
      )
        .all(organizationId)
        .map(row => [row.userId, row]),
    )
  const noteAll = (organizationId: OrganizationId, { begun, now: moment }: { begun?: number; now?: number } = {}) => {
    const [last, now] = [lastOf(organizationId), rules.standings(organizationId)]
    const arrivals = begun ? rules.arrivals(organizationId) : undefined
    const people = [...new Set([...last.keys(), ...now.keys()])].map((userId): Noted => {
      const former = last.get(userId)
      const at = begun && Math.max(begun, arrivals?.get(userId) ?? 0)
      return { userId, at: former && at === begun ? undefined : at, last: former, standing: now.get(userId) ?? {} }
    })
    note(organizationId, people, { now: moment })
  }
  /** What a rule says now, or said last. */
  const termsIdOf = (ruleId: number) =>
    query<number>('SELECT termsId FROM rule_version WHERE ruleId = ? ORDER BY at DESC LIMIT 1')
      .pluck()
      .get(ruleId) as number
  /** A change of a rule's words, of whom it binds or spares, or of both. */
  const noteVersion = (ruleId: number, { begun, now = Date.now() }: { begun?: number; now?: number }) => {
    const rule = rules.rules.get(ruleId)
    if (!rule || rule.clockType === outOfOffice) return
    const termsId = book.termsId(rule)
    const last = termsIdOf(ruleId)
    if (last === termsId && (begun || !arrivalsAt(ruleId, now).length)) return
    const today = getFormattedDate()
    query('INSERT OR REPLACE INTO rule_version VALUES (?, ?, ?, ?)').run(
      ...[ruleId, last ? now : (begun ?? now), last ? today : '', termsId],
    )
    if (!last || last === termsId) return
    const userIds = rules.covered(rule).map(({ userId }) => userId)
    if (changesDays(book.termsOf(last), book.termsOf(termsId)))
      book.touch(userIds, { from: dayAfter(today, -1), to: dayAfter(today) })
    else book.reword(rule.organizationId, today, { last, termsId })
    tell({ organizationId: rule.organizationId, userIds, version: { ruleId, termsId: last } })
  }

  /** Who came to a rule, or was spared by it, with one of its changes, and all rules that were theirs. */
  const arrivalsAt = (ruleId: number, at: number) => {
    const { organizationId } = rules.rules.get(ruleId)!
    const found = query<UserId>('SELECT userId FROM bound WHERE organizationId = ? AND ruleId = ? AND at = ?')
    return (found.pluck().all(organizationId, ruleId, at) as UserId[]).flatMap(userId => {
      const all = boundOf(userId, organizationId)
      const index = all.findIndex(it => it.at === at)
      return isAlike(all[index - 1], all[index]) ? [] : { userId, all, holdsFrom: all[index].holdsFrom }
    })
  }

  const none = () => ({
    rules: new Set<number>(),
    companies: new Set<OrganizationId>(),
    people: new Map<string, string | undefined>(),
  })
  /** What the transaction under way has changed: looked at once, at its end. */
  let changed = none()
  const catchUp = () => {
    const { rules: ruleIds, companies, people } = changed
    // Who fails keeps nobody from what is changed next.
    changed = none()
    const now = Date.now()
    for (const organizationId of companies) noteAll(organizationId, { now })
    for (const ruleId of ruleIds) noteVersion(ruleId, { now })
    for (const [key, since] of people) {
      const [organizationId, userId] = key.split(' ').map(Number)
      if (!companies.has(organizationId)) {
        const standing = rules.forPerson(userId, organizationId)
        note(organizationId, [{ userId, last: lastRow(userId, organizationId), standing }], { byPlace: true, since })
      }
    }
  }
  const lastRow = (userId: UserId, organizationId: OrganizationId) =>
    query<Stored>('SELECT * FROM bound WHERE userId = ? AND organizationId = ? ORDER BY at DESC LIMIT 1').get(
      userId,
      organizationId,
    )
  const soon = () => store.lastly('whose rule it is', catchUp)
  staff.onPlace((organizationId, userId, slip) => {
    // They were never gone: the days until now are asked for as before.
    if (userId && slip)
      for (const holdsFrom of query<string>(
        'DELETE FROM bound WHERE userId = ? AND organizationId = ? AND at >= ? AND ruleId = 0 RETURNING holdsFrom',
      )
        .pluck()
        .all(userId, organizationId, slip.since) as string[])
        book.touch([userId], { from: holdsFrom, to: dayAfter(getFormattedDate()) })
    const place = userId ? staff.membership(userId, organizationId) : undefined
    const [joinedOn, today] = [formatDate(new Date(place?.joined ?? 0)), getFormattedDate()]
    // What an entry says of a newcomer has been so since they began.
    const isEntry = slip?.since === place?.joined && firstOfLastMonth(today) <= joinedOn && joinedOn < today
    if (place && isEntry) book.touch([place.userId], { from: joinedOn, to: today })
    const key = `${organizationId} ${userId}`
    const since = isEntry ? [place?.firstDay ?? '', joinedOn, sinceWages()].sort()[2] : changed.people.get(key)
    if (userId) changed.people.set(key, since)
    else changed.companies.add(organizationId)
    soon()
  })
  rules.onChange(({ id, organizationId }, isAboutPeople) => {
    changed.rules.add(id)
    if (isAboutPeople) changed.companies.add(organizationId)
    soon()
  })

  store.steps([
    {
      name: 'whose rule it is now',
      // An earlier version knew it of now alone; days under way say with which rule, and which words of it, they began.
      run() {
        const yesterday = dayAfter(getFormattedDate(), -1)
        const begun = momentAt(yesterday, 0)
        const underWay = `FROM day WHERE next IS NOT NULL AND termsId IS NOT NULL AND date >= ? ORDER BY date`
        query(`INSERT OR IGNORE INTO rule_version SELECT ruleId, ?, '', termsId ${underWay}`).run(begun, yesterday)
        query(
          `INSERT OR IGNORE INTO bound SELECT userId, organizationId, ?, ?, ruleId, 0, nullif(departmentId, 0) ${underWay}`,
        ).run(begun, yesterday, yesterday)
        for (const { id } of rules.rules.find()) noteVersion(id, { begun })
        for (const { id } of staff.organizations.find()) noteAll(id, { begun })
      },
    },
  ])

  const it = {
    boundOf,
    termsIdOf,
    /** Hears in the same transaction for whom something else holds than before. */
    onChange: (follow: (typeof followers)[number]) => void followers.push(follow),
    /** Whoever has a rule. */
    everybody: () =>
      new Set(
        rules.rules
          .find()
          .flatMap(rule => (rule.clockType === outOfOffice ? [] : rules.covered(rule).map(({ userId }) => userId))),
      ),
    /** The one first that asked them first: it misses whoever has never clocked anywhere. */
    companiesOf: (userId: UserId) =>
      query<OrganizationId>(
        'SELECT organizationId FROM bound WHERE userId = ? GROUP BY organizationId ORDER BY min(at)',
      )
        .pluck()
        .all(userId) as OrganizationId[],
    versionsOf: (ruleId: number): Version[] =>
      query<{ at: number; holdsFrom: string; termsId: number }>(
        'SELECT at, holdsFrom, termsId FROM rule_version WHERE ruleId = ? ORDER BY at',
      )
        .all(ruleId)
        .map(({ termsId, ...version }) => ({ ...version, terms: book.termsOf(termsId) })),

    /**
     * The last change of a rule that says something of days: what it has changed of the words, and for whom, each with
     * the first day for which it can be right, unless it has been taken back that far.
     */
    lastChange(ruleId: number, first: string) {
      const versions = it.versionsOf(ruleId)
      const saysMore = (index: number) => index > 0 && changesDays(versions[index - 1].terms, versions[index].terms)
      let arrivals: ReturnType<typeof arrivalsAt> = []
      const index = versions.findLastIndex(({ at }, index) => {
        arrivals = arrivalsAt(ruleId, at)
        return saysMore(index) || arrivals.length
      })
      const change = versions[index]
      // Clocking out of office asks nothing of any day.
      if (!change) return
      const { organizationId } = rules.rules.get(ruleId)!
      const latest = (...days: string[]) => days.sort().at(-1)!
      const since = saysMore(index) ? latest(first, heldSince(versions, change) ?? '') : undefined
      return {
        at: change.at,
        isLast: index === versions.length - 1,
        words:
          since && since < change.holdsFrom
            ? { since, versions, dated: versions.with(index, { ...change, holdsFrom: since }) }
            : undefined,
        people: arrivals.flatMap(({ userId, all, holdsFrom }) => {
          const joined = formatDate(new Date(staff.membership(userId, organizationId)?.joined ?? change.at))
          const since = latest(first, joined, whoseSince(all, change.at))
          return since < holdsFrom ? { userId, since } : []
        }),
      }
    },
    /** The last change of a rule that says something of days holds for all those for which it can be right. Answers whom it has ever bound. */
    holdFrom(ruleId: number, first: string) {
      const { at, words, people = [] } = it.lastChange(ruleId, first) ?? {}
      const { organizationId } = rules.rules.get(ruleId)!
      const to = getFormattedDate()
      if (words) query('UPDATE rule_version SET holdsFrom = ? WHERE ruleId = ? AND at = ?').run(words.since, ruleId, at)
      for (const { userId, since } of people) {
        query('UPDATE bound SET holdsFrom = ? WHERE userId = ? AND organizationId = ? AND at = ?').run(
          ...[since, userId, organizationId, at],
        )
        book.touch([userId], { from: since, to })
      }
      const concerned = query<UserId>('SELECT DISTINCT userId FROM bound WHERE organizationId = ? AND ruleId = ?')
      return concerned.pluck().all(organizationId, ruleId) as UserId[]
    },
    /** As if all of this had been so since then. */
    beganAt(moment: number) {
      catchUp()
      query('UPDATE OR REPLACE bound SET at = ?, holdsFrom = ?').run(moment, formatDate(new Date(moment)))
      query('UPDATE OR REPLACE rule_version SET at = ?').run(moment)
      book.touch(it.everybody(), { from: formatDate(new Date(moment)), to: getFormattedDate() })
    },
  }
  return it
}
export type WhoseRule = ReturnType<typeof openWhoseRule>
