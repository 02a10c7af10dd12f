import type { DepartmentId, OrganizationId, UserId } from '~/model/records/ids'
import { outOfOffice } from '~/model/rules/attendance/clockTypes'
import { isSpared } from '~/model/rules/attendance/ruleOfPerson'
import type { Bound, Version } from '~/model/rules/attendance/workOut'
import { formatDate, getFormattedDate } from '~/model/rules/dates'
import { dayAfter, momentAt } from '~/model/rules/dayMinutes'
import type { Office } from '../../core/office'
import type { DayBook } from './storedDays'
import type { Rules } from './storedRules'

type Stored = Omit<Bound, 'isSpared'> & { isSpared: number }

/** What each rule has said, and whose it was: written down whenever it changes, for the days that are worked out by it. */
export const openWhoseRule = (
  { store, staff }: Pick<Office, 'store' | 'staff'>,
  rules: Rules,
  book: Pick<DayBook, 'termsId' | 'termsOf'> & {
    touch(userIds: Iterable<UserId>, days: { from: string; to?: string }): void
  },
) => {
  const { query } = store
  const isNew = !query(`SELECT 1 FROM step WHERE name = 'whose rule it was'`).get()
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
  /** null without a rule, 0 for who doesn't work here. */
  const standing = (userId: UserId, organizationId: OrganizationId) => {
    const person = rules.employed(userId, organizationId)
    if (!person) return { ruleId: 0, isSpared: 0, departmentId: null as DepartmentId | null }
    const rule = rules.commuteOf(person, organizationId)
    return {
      ruleId: rule?.id ?? null,
      isSpared: Number(!!rule && isSpared(rule, person)),
      departmentId: person.departmentId,
    }
  }
  /** The day after their last one, which had gone by when it was agreed to; who never worked here was never asked anything. */
  const endOf = (userId: UserId, organizationId: OrganizationId, last: Stored) => {
    if (staff.membership(userId, organizationId)) return
    const left = staff.left.find({ userId, organizationId }).find(({ time }) => time >= last.at)
    return left ? left.lastDay && dayAfter(left.lastDay) : last.holdsFrom
  }
  const note = (
    userId: UserId,
    organizationId: OrganizationId,
    { at = Date.now(), last }: { at?: number; last?: Stored },
  ) => {
    const now = standing(userId, organizationId)
    if (last ? (['ruleId', 'isSpared', 'departmentId'] as const).every(name => last[name] === now[name]) : !now.ruleId)
      return false
    const holdsFrom = [formatDate(new Date(at)), last && endOf(userId, organizationId, last)].filter(Boolean).sort()[0]!
    query('INSERT OR REPLACE INTO bound VALUES (?, ?, ?, ?, ?, ?, ?)').run(
      ...[userId, organizationId, at, holdsFrom, now.ruleId, now.isSpared, now.departmentId],
    )
    const from = [holdsFrom, dayAfter(getFormattedDate(), -1)].sort()[0]
    book.touch([userId], { from, to: dayAfter(getFormattedDate()) })
    return true
  }
  const lastOf = (organizationId: OrganizationId) =>
    new Map(
      query<Stored & { userId: UserId }>(
        'SELECT userId, max(at) at, holdsFrom, ruleId, isSpared, departmentId FROM bound WHERE organizationId = ? GROUP BY userId',
      )
        .all(organizationId)
        .map(row => [row.userId, row]),
    )
  const noteAll = (organizationId: OrganizationId, at?: (userId: UserId) => number) => {
    const last = lastOf(organizationId)
    const people = new Set([...last.keys(), ...staff.people(organizationId).map(({ userId }) => userId)])
    for (const userId of people) note(userId, organizationId, { at: at?.(userId), last: last.get(userId) })
  }
  const noteVersion = (ruleId: number, at = Date.now()) => {
    const rule = rules.rules.get(ruleId)
    if (!rule || rule.clockType === outOfOffice) return
    const termsId = book.termsId(rule)
    const last = query<{ termsId: number }>(
      'SELECT termsId FROM rule_version WHERE ruleId = ? ORDER BY at DESC LIMIT 1',
    ).get(ruleId)
    if (last?.termsId === termsId) return
    const today = getFormattedDate()
    query('INSERT OR REPLACE INTO rule_version VALUES (?, ?, ?, ?)').run(ruleId, at, last ? today : '', termsId)
    if (last)
      book.touch(
        rules.covered(rule).map(({ userId }) => userId),
        { from: dayAfter(today, -1), to: dayAfter(today) },
      )
  }

  /** What the transaction under way has changed: looked at once, at its end. */
  const changed = { rules: new Set<number>(), companies: new Set<OrganizationId>(), people: new Set<string>() }
  const catchUp = () => {
    const { rules: ruleIds, companies, people } = changed
    for (const ruleId of ruleIds) noteVersion(ruleId)
    for (const organizationId of companies) noteAll(organizationId)
    for (const key of people) {
      const [organizationId, userId] = key.split(' ').map(Number)
      if (!companies.has(organizationId)) note(userId, organizationId, { last: lastRow(userId, organizationId) })
    }
    for (const all of [ruleIds, companies, people]) all.clear()
  }
  const lastRow = (userId: UserId, organizationId: OrganizationId) =>
    query<Stored>('SELECT * FROM bound WHERE userId = ? AND organizationId = ? ORDER BY at DESC LIMIT 1').get(
      userId,
      organizationId,
    )
  const soon = () => store.lastly('whose rule it is', catchUp)
  staff.onPlace((organizationId, userId) => {
    if (userId) changed.people.add(`${organizationId} ${userId}`)
    else changed.companies.add(organizationId)
    soon()
  })
  rules.onChange(({ id, organizationId }, isAboutPeople) => {
    changed.rules.add(id)
    if (isAboutPeople) changed.companies.add(organizationId)
    soon()
  })

  // An earlier version knew it of now alone; a night of yesterday goes on.
  if (isNew)
    store.atomic(() => {
      const begun = momentAt(dayAfter(getFormattedDate(), -1), 0)
      for (const { id } of rules.rules.find()) noteVersion(id, begun)
      for (const { id } of staff.organizations.find())
        noteAll(id, userId => Math.max(begun, rules.arrivedAt(userId, id)))
    })

  const it = {
    boundOf,
    /** Whoever has a rule. */
    everybody: () =>
      new Set(
        rules.rules
          .find()
          .flatMap(rule => (rule.clockType === outOfOffice ? [] : rules.covered(rule).map(({ userId }) => userId))),
      ),
    companiesOf: (userId: UserId) =>
      query<OrganizationId>('SELECT DISTINCT organizationId FROM bound WHERE userId = ?')
        .pluck()
        .all(userId) as OrganizationId[],
    versionsOf: (ruleId: number): Version[] =>
      query<{ at: number; holdsFrom: string; termsId: number }>(
        'SELECT at, holdsFrom, termsId FROM rule_version WHERE ruleId = ? ORDER BY at',
      )
        .all(ruleId)
        .map(({ termsId, ...version }) => ({ ...version, terms: book.termsOf(termsId) })),

    /** What a rule says now, and whose it is now, holds from an earlier day on. */
    holdFrom(ruleId: number, date: string) {
      const rule = rules.rules.get(ruleId)!
      query(
        `UPDATE rule_version SET holdsFrom = min(holdsFrom, ?) WHERE ruleId = ? AND at = (SELECT max(at) FROM rule_version WHERE ruleId = ?)`,
      ).run(date, ruleId, ruleId)
      const people = rules.covered(rule)
      for (const { userId, organizationId, joined } of people)
        query(
          `UPDATE bound SET holdsFrom = min(holdsFrom, ?) WHERE userId = ? AND organizationId = ? AND at = (SELECT max(at) FROM bound WHERE userId = ? AND organizationId = ?)`,
        ).run([date, formatDate(new Date(joined))].sort()[1], ...[userId, organizationId, userId, organizationId])
      book.touch(
        people.map(({ userId }) => userId),
        { from: date, to: getFormattedDate() },
      )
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
