import type { Duty, RuleTerms } from '~/model/records/attendance'
import type { DepartmentId, GivenId, OrganizationId, UserId } from '~/model/records/ids'
import { reclock } from '~/model/rules/applicationTypes'
import { outOfOffice, publicHoliday } from '~/model/rules/attendance/clockTypes'
import type { OfDay } from '~/model/rules/attendance/leaveHours'
import { closesAt, extraSpan } from '~/model/rules/attendance/requiredWork'
import { type Day, type Excuse, judge, type Punch, unblamed } from '~/model/rules/attendance/lateAndAbsent'
import { placed } from '~/model/rules/attendance/reading'
import type { GivenDay } from '~/model/rules/attendance/facts'
import { dayAfter, momentAt } from '~/model/rules/dayMinutes'
import { formatDate, getFormattedDate } from '~/model/rules/dates'
import { dayFaults, dayStates } from '~/model/rules/attendance/attendanceCodes'
import type { Store } from '../../core/data/database'
import { nextId } from '../../core/data/records'
import { openOutages } from '../../core/jobs/outages'

export interface PunchRow {
  id: number
  organizationId: OrganizationId
  userId: UserId
  /** The day for which it counts, not always that of the moment. */
  date: string
  time: number
  /** Null out of office. */
  side: 1 | 0 | null
  spanId: number | null
  clockType: number
  scope: number
  ruleId: number
  lat: number | null
  lon: number | null
  address: string
}
export interface ExcuseRow extends Excuse {
  applicationId: number
  userId: UserId
  organizationId: OrganizationId
  /** As its form counted them; what a leave takes is told by its days. */
  hours: number
}

/** What an agreed leave takes of its days, by date. */
export type Taken = Record<string, OfDay & { date: string; isOpen?: boolean }>

/** What a day asked of somebody, as it was worked out last. */
export interface KeptDay {
  duty: Duty
  /** Days of earlier versions whose rule was gone by then have none. */
  terms?: RuleTerms
  /** Where they worked then: 0 directly under the organization, undefined on days of earlier versions. */
  departmentId?: DepartmentId
  /** By an earlier version, and untouched since. */
  isGiven?: boolean
}

export interface Touched {
  from: string
  to?: string
  /** Something has become known of the day before or after. */
  isBeside?: boolean
}

export interface Followed {
  from: string
  to: string
  /** Those of these days on which people belonged to somebody else's department, each as `dayKey` names it. */
  elsewhere: ReadonlySet<string>
}
export const dayKey = (userId: UserId, date: string) => `${userId} ${date}`
/** The same for queries of tables with both; takes `keysOf`. */
export const notElsewhere = `userId || ' ' || date NOT IN (SELECT value FROM json_each(?))`
export const keysOf = ({ elsewhere }: Pick<Followed, 'elsewhere'>) => JSON.stringify([...elsewhere])

/** Of a kept day, as `dayStates` says it, or 3 nothing was asked, 4 nobody has come yet. */
const nothingAsked = 3
export const waiting = 4

/** People were paid by all days before this one. */
export const firstUnpaid = () => `${getFormattedDate().slice(0, 7)}-01`
/** Steps that have days worked out anew ask for it here: months that were paid stay as they were. */
const touchAnew = (sql: Store['sql'], days: string) =>
  sql
    .prepare(
      `INSERT OR IGNORE INTO touched (userId, since, until) SELECT userId, date, date FROM (${days}) WHERE date >= ?`,
    )
    .run(firstUnpaid()).changes

export const steps = [
  {
    name: 'attendance',
    // Times are the same for many: their text is kept once.
    run: `CREATE TABLE duty (id INTEGER PRIMARY KEY, text TEXT NOT NULL UNIQUE);
          CREATE TABLE day (organizationId INTEGER, date TEXT, userId INTEGER, ruleId INTEGER, state INTEGER, late INTEGER, early INTEGER, lack INTEGER, absent INTEGER, other INTEGER,
            lateMinutes INTEGER, earlyMinutes INTEGER, absentMinutes INTEGER, dutyId INTEGER, PRIMARY KEY (userId, date, organizationId)) WITHOUT ROWID;
          CREATE INDEX day_date ON day (organizationId, date, userId, state, late, early, lack, absent, other, lateMinutes, earlyMinutes, absentMinutes);
          CREATE TABLE punch (id INTEGER PRIMARY KEY, organizationId INTEGER, userId INTEGER, date TEXT, time INTEGER, side INTEGER, spanId INTEGER, clockType INTEGER, scope INTEGER,
            ruleId INTEGER, lat REAL, lon REAL, address TEXT);
          CREATE INDEX punch_of ON punch (userId, date, organizationId);
          CREATE INDEX punch_in ON punch (organizationId, date, clockType);
          CREATE TABLE excuse (applicationId INTEGER PRIMARY KEY, organizationId INTEGER, userId INTEGER, type INTEGER, since INTEGER, until INTEGER, side INTEGER, spanId INTEGER, hours REAL);
          CREATE INDEX excuse_of ON excuse (userId, until);
          CREATE INDEX excuse_in ON excuse (organizationId, until);
          CREATE TABLE overtime (organizationId INTEGER, date TEXT, userId INTEGER, dateType INTEGER, checkComputation INTEGER, minutes INTEGER, PRIMARY KEY (userId, date, organizationId)) WITHOUT ROWID;
          CREATE INDEX overtime_date ON overtime (organizationId, date);`,
  },
  {
    name: 'attendance days with their rules',
    // The team's month is read from the index alone.
    run: `DROP INDEX day_date;
          CREATE INDEX day_date ON day (organizationId, date, userId, ruleId, state, late, early, lack, absent, other, lateMinutes, earlyMinutes, absentMinutes);`,
  },
  {
    name: 'attendance days with their terms',
    // `next` is when something of an open day becomes certain; closed ones have none. Of what held on earlier days the rules of now know most.
    run: (sql: Store['sql']) => {
      sql.exec(`CREATE TABLE terms (id INTEGER PRIMARY KEY, text TEXT NOT NULL UNIQUE);
                INSERT INTO terms SELECT id, json_remove(json_set(data, '$.id', id), '$.ruleMembers', '$.ruleWhiteList', '$.leftOut', '$.clockShiftCycles') FROM "clockRule records";
                ALTER TABLE day ADD COLUMN termsId INTEGER;
                ALTER TABLE day ADD COLUMN next INTEGER;
                UPDATE day SET termsId = ruleId WHERE ruleId IN (SELECT id FROM terms);
                CREATE INDEX day_next ON day (next) WHERE next IS NOT NULL;`)
      const today = getFormattedDate()
      sql.prepare('UPDATE day SET next = 0 WHERE date >= ? OR (date = ? AND state = 2)').run(today, dayAfter(today, -1))
    },
  },
  { name: 'attendance days with their departments', run: 'ALTER TABLE day ADD COLUMN departmentId INTEGER' },
  // Who was there is read from the index alone.
  {
    name: 'punches by day and person',
    run: 'DROP INDEX punch_in; CREATE INDEX punch_in ON punch (organizationId, date, clockType, userId)',
  },
  { name: 'terms by their rule', run: `CREATE INDEX terms_of ON terms (text ->> 'id')` },
  {
    // Days of earlier versions are given: that is what people were paid by.
    name: 'days by what happened',
    run: (sql: Store['sql']) => {
      sql.exec(`ALTER TABLE day ADD COLUMN isGiven INTEGER DEFAULT 1;
                ALTER TABLE day ADD COLUMN givenDutyId INTEGER;
                ALTER TABLE day ADD COLUMN givenTermsId INTEGER;
                UPDATE day SET isGiven = 0 WHERE next IS NOT NULL;
                CREATE TABLE counted (punchId INTEGER PRIMARY KEY, date TEXT, side INTEGER, spanId INTEGER, scope INTEGER);
                CREATE TABLE touched (userId INTEGER, since TEXT, until TEXT, PRIMARY KEY (userId, since, until)) WITHOUT ROWID`)
      // An earlier version took whoever works for two companies for excused in both; where one has counted it, that stays.
      if (!sql.prepare(`SELECT 1 FROM step WHERE name = 'days at another company'`).get()) return
      const changes = touchAnew(
        sql,
        `SELECT userId, date FROM day WHERE state = ${nothingAsked} AND dutyId IN
             (SELECT id FROM duty WHERE json_array_length(text, '$.spans') > 0 AND text ->> '$.spans[0].id' <> ${extraSpan} AND text ->> 'isOff' IS NOT 1)
             AND NOT EXISTS (SELECT 1 FROM day d WHERE d.userId = day.userId AND d.date = day.date AND d.absent > 0)`,
      )
      const people = sql.prepare('SELECT count(DISTINCT userId) FROM touched').pluck().get() as number
      if (changes)
        console.log(`Attendance: ${changes} days of ${people} people who work for several companies are judged anew.`)
    },
  },
  // By date, in minutes: of the leave, and of the day.
  { name: 'what leave takes of its days', run: 'ALTER TABLE excuse ADD COLUMN taken TEXT' },
  { name: 'days beside touched ones', run: 'ALTER TABLE touched ADD COLUMN isBeside INTEGER DEFAULT 0' },
  {
    // The last version took none off a planned shift.
    name: 'rests on public holidays',
    run: (sql: Store['sql']) =>
      void touchAnew(sql, `SELECT userId, date FROM overtime WHERE dateType = ${publicHoliday}`),
  },
]

const termsText = new WeakMap<object, string>()
const textOf = (rule: RuleTerms) => {
  const {
    id,
    organizationId,
    name,
    clockType,
    selfChooseShift,
    festivalHolidayNoClock,
    ruleCommutingParams,
    clockPositions,
    clockShifts,
    specialDates,
    overtimes,
  } = rule
  const text =
    termsText.get(rule) ??
    JSON.stringify({
      id,
      organizationId,
      name,
      clockType,
      selfChooseShift,
      festivalHolidayNoClock,
      ruleCommutingParams,
      clockPositions,
      clockShifts,
      specialDates,
      overtimes,
    } satisfies RuleTerms)
  termsText.set(rule, text)
  return text
}

/** A re-clock counts for its own day alone, leave for the night after it too. */
const touches = ({ type, from: moment, to: until }: Excuse, from: string, to = from) =>
  type === reclock
    ? moment >= momentAt(from, 0) && moment < momentAt(to, 1440)
    : until >= momentAt(from, 0) && moment < momentAt(to, 2 * 1440)

/** What ends at midnight has no part in the next day. */
export const hasPartIn = ({ from: since, to: until }: { from: number; to: number }, from: string, to = from) =>
  since < momentAt(to, 1440) && (since === until ? since >= momentAt(from, 0) : until > momentAt(from, 0))

/** What is written down of everybody's days: what they asked, the punches, the applications that passed. */
export const openDayBook = (store: Store) => {
  store.steps(steps)
  const { query } = store
  const closures = openOutages(store)

  const read = <T extends object>(table: 'duty' | 'terms') => {
    const known = new Map<number, T>()
    /** Of the transaction under way, which may yet be undone. */
    let [own, ownIn] = [new Map<number, T>(), 0]
    return (id: number) => {
      const current = store.current()
      if (current && current !== ownIn) [own, ownIn] = [new Map(), current]
      const before = known.get(id) ?? (current ? own.get(id) : undefined)
      if (before) return before
      const found = JSON.parse(query<{ text: string }>(`SELECT text FROM ${table} WHERE id = ?`).get(id)!.text) as T
      if (current) own.set(id, found)
      store.after(() => known.set(id, found))
      return found
    }
  }
  const [dutyOf, termsOf] = [read<Duty>('duty'), read<RuleTerms>('terms')]
  interface StoredDay {
    dutyId: number
    termsId: number | null
    departmentId: DepartmentId | null
  }
  const faults = 'late, early, lack, absent, other, lateMinutes, earlyMinutes, absentMinutes'
  type Faults = Record<'late' | 'early' | 'lack' | 'absent' | 'other' | `${'late' | 'early' | 'absent'}Minutes`, number>
  type Result = Faults & { state: number; next: number | null; isGiven: number }
  const faultsOf = ({ late, early, lack, absent, other, ...minutes }: Faults): Day['detail'] =>
    [
      { result: dayFaults.late, time: late, duration: minutes.lateMinutes },
      { result: dayFaults.early, time: early, duration: minutes.earlyMinutes },
      { result: dayFaults.absent, time: absent, duration: minutes.absentMinutes },
      { result: dayFaults.missing, time: lack, duration: 0 },
      { result: dayFaults.other, time: other, duration: 0 },
    ].filter(({ time }) => time)
  const keptOf = ({ date, dutyId, termsId, departmentId }: StoredDay & { date: string }) => ({
    duty: { ...dutyOf(dutyId), date },
    terms: termsId === null ? undefined : termsOf(termsId),
    departmentId: departmentId ?? undefined,
  })
  const ids = new Map<string, number>()
  const idOf = (table: 'duty' | 'terms', text: string) => {
    const before = ids.get(text)
    if (before) return before
    query(`INSERT OR IGNORE INTO ${table} (text) VALUES (?)`).run(text)
    const { id } = query<{ id: number }>(`SELECT id FROM ${table} WHERE text = ?`).get(text)!
    if (ids.size > 5000) ids.clear()
    store.after(() => ids.set(text, id))
    return id
  }

  type Counted = PunchRow & { onDate: string | null; asSide: 1 | 0; asSpan: number; atScope: number }
  const counted = ({ onDate, asSide, asSpan, atScope, ...punch }: Counted): PunchRow =>
    onDate === null ? punch : { ...punch, date: onDate, side: asSide, spanId: asSpan, scope: atScope }
  const countedPunch = `SELECT p.*, c.date onDate, c.side asSide, c.spanId asSpan, c.scope atScope
    FROM punch p LEFT JOIN counted c ON c.punchId = p.id`
  // One person's rows are few: the plus keeps indexes of the organization from leading away from them.
  const punchesOf = (
    userId: UserId,
    organizationId: OrganizationId,
    from: string,
    { to = from }: { to?: string } = {},
  ) =>
    query<Counted>(
      `${countedPunch} WHERE p.userId = ? AND p.date >= ? AND p.date <= ? AND +p.organizationId = ? ORDER BY p.time, p.id`,
    )
      .all(userId, dayAfter(from, -2), dayAfter(to, 2), organizationId)
      .map(counted)
      .filter(({ date }) => from <= date && date <= to)

  interface StoredExcuse extends Omit<ExcuseRow, 'from' | 'to' | 'side' | 'spanId'> {
    since: number
    until: number
    side: 1 | 0 | null
    spanId: number | null
  }
  const excuse = ({ since, until, side, spanId, ...more }: StoredExcuse): ExcuseRow => ({
    ...more,
    from: since,
    to: until,
    side: side ?? undefined,
    spanId: spanId ?? undefined,
  })

  /** Passed applications that touch these days. */
  const excusesOf = (
    userId: UserId,
    organizationId: OrganizationId,
    from: string,
    { to = from }: { to?: string } = {},
  ): ExcuseRow[] =>
    query<StoredExcuse>(
      'SELECT * FROM excuse WHERE userId = ? AND until >= ? AND since < ? AND +organizationId = ? ORDER BY applicationId',
    )
      .all(userId, momentAt(from, 0), momentAt(to, 2 * 1440), organizationId)
      .map(excuse)
      .filter(it => touches(it, from, to))

  /** Its sums are kept: what is shown of a day says the same. */
  const judged = (
    duty: Duty,
    { state, next, isGiven, ...sums }: Result,
    { punches, applications, now }: { punches: PunchRow[]; applications: ExcuseRow[]; now: number },
  ) => {
    const commuting = punches.filter(({ clockType }) => clockType !== outOfOffice) as Punch[]
    const known = {
      punches: placed(duty, commuting),
      applications,
      outside: punches.flatMap(({ id, time, clockType }) => (clockType === outOfOffice ? { id, time } : [])),
      closures: closures.between(momentAt(duty.date, 0), closesAt(duty)),
    }
    const day = judge(duty, { ...known, isGiven: !!isGiven }, now)
    if (next !== null) return day
    if (state === dayStates.normal && day.isNormal === dayStates.wrong) return unblamed(day)
    if (state !== dayStates.wrong) return day
    const detail = faultsOf(sums)
    const isKept = (it: Day) => JSON.stringify(it.detail) === JSON.stringify(detail)
    const then = isKept(day) ? day : judge(duty, { ...known, isGiven: true }, now)
    return { ...(day.isNormal !== dayStates.wrong || isKept(then) ? then : day), detail }
  }

  return {
    punchesOf,
    /** The companies for which somebody clocked: asked of thousands, and answered by the index alone. */
    clockedFor: (userId: UserId, { from, to }: { from: string; to: string }) =>
      query<OrganizationId>('SELECT DISTINCT organizationId FROM punch WHERE userId = ? AND date >= ? AND date <= ?')
        .pluck()
        .all(userId, from, to) as OrganizationId[],
    excusesOf,
    termsId: (rule: RuleTerms) => idOf('terms', textOf(rule)),
    termsOf,

    /** All presses of these days, in all companies, as they were made. */
    pressesOf: (userId: UserId, { from, to }: { from: string; to: string }) =>
      query<PunchRow>('SELECT * FROM punch WHERE userId = ? AND date >= ? AND date <= ? ORDER BY time, id').all(
        userId,
        from,
        to,
      ),
    hasCome: (userId: UserId, organizationId: OrganizationId, { from, before }: { from: string; before: string }) =>
      !!query('SELECT 1 FROM punch WHERE userId = ? AND date >= ? AND date < ? AND +organizationId = ? LIMIT 1').get(
        ...[userId, from, before, organizationId],
      ),
    /** Where they clocked last before this day. */
    lastPlace: (userId: UserId, date: string) =>
      query<OrganizationId>('SELECT organizationId FROM punch WHERE userId = ? AND date < ? ORDER BY date DESC LIMIT 1')
        .pluck()
        .all(userId, date) as OrganizationId[],
    papersOf: (userId: UserId, { from, to }: { from: string; to: string }): ExcuseRow[] =>
      query<StoredExcuse>(
        `SELECT excuse.*, data ->> 'createTime' createTime FROM excuse LEFT JOIN "application records" ON id = applicationId
         WHERE userId = ? AND until >= ? AND since < ? ORDER BY applicationId`,
      )
        .all(userId, momentAt(from, 0), momentAt(to, 1440))
        .map(excuse),
    closuresIn: ({ from, to }: { from: string; to: string }) =>
      closures.between(momentAt(from, 0), momentAt(to, 2 * 1440)),

    day(userId: UserId, organizationId: OrganizationId, date: string): KeptDay | undefined {
      const found = query<StoredDay & { isGiven: number }>(
        'SELECT dutyId, termsId, departmentId, isGiven FROM day WHERE userId = ? AND date = ? AND organizationId = ?',
      ).get(userId, date, organizationId)
      return found && { ...keptOf({ ...found, date }), isGiven: !!found.isGiven }
    },
    /** What earlier versions have kept of these days, by company and date. */
    givenDays: (userId: UserId, { from, to }: { from: string; to: string }) =>
      new Map(
        query<StoredDay & { organizationId: OrganizationId; date: string; isGiven: number }>(
          `SELECT organizationId, date, isGiven, departmentId, coalesce(givenDutyId, dutyId) dutyId, coalesce(givenTermsId, termsId) termsId
           FROM day WHERE userId = ? AND date >= ? AND date <= ? AND isGiven > 0`,
        )
          .all(userId, from, to)
          .map((row): [string, GivenDay] => [
            `${row.organizationId} ${row.date}`,
            { ...keptOf(row), asksAnew: row.isGiven > 1 },
          ]),
      ),
    /** A day as it has just been worked out; nothing where nobody had a rule. */
    told(userId: UserId, organizationId: OrganizationId, date: string): Day | undefined {
      const found = query<StoredDay & Result>(
        `SELECT dutyId, termsId, departmentId, state, next, isGiven, ${faults} FROM day WHERE userId = ? AND date = ? AND organizationId = ?`,
      ).get(userId, date, organizationId)
      const { duty } = found ? keptOf({ ...found, date }) : {}
      if (!found || !duty?.spans.length) return
      const punches = punchesOf(userId, organizationId, date)
      const applications = excusesOf(userId, organizationId, date)
      return judged(duty, found, { punches, applications, now: Date.now() })
    },
    /** Where somebody worked, by day; days of earlier versions don't say it. */
    departmentsOf: (userId: UserId, organizationId: OrganizationId, { from, to }: { from: string; to: string }) =>
      new Map(
        query<{ date: string; departmentId: DepartmentId }>(
          'SELECT date, departmentId FROM day WHERE userId = ? AND date >= ? AND date <= ? AND +organizationId = ? AND departmentId IS NOT NULL',
        )
          .all(userId, from, to, organizationId)
          .map(({ date, departmentId }) => [date, departmentId]),
      ),
    /** Without a result the day asked nothing. What an earlier version has made of it isn't lost. */
    keepDay(
      userId: UserId,
      organizationId: OrganizationId,
      { date, ...duty }: Duty,
      {
        terms,
        departmentId,
        day,
        isWaiting,
        next,
      }: Pick<KeptDay, 'terms' | 'departmentId'> & { day?: Day; isWaiting?: boolean; next?: number },
    ) {
      const of = (result: number) => day?.detail.find(entry => entry.result === result)
      const { late, early, missing, absent, other } = dayFaults
      const times = [late, early, missing, absent, other].map(result => of(result)?.time ?? 0)
      const minutes = [late, early, absent].map(result => of(result)?.duration ?? 0)
      query(
        `INSERT INTO day (organizationId, date, userId, ruleId, state, late, early, lack, absent, other, lateMinutes, earlyMinutes, absentMinutes, dutyId, termsId, next, departmentId, isGiven)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 0)
         ON CONFLICT DO UPDATE SET
           givenDutyId = CASE WHEN isGiven THEN coalesce(givenDutyId, dutyId) END,
           givenTermsId = CASE WHEN isGiven THEN coalesce(givenTermsId, termsId) END,
           (ruleId, state, late, early, lack, absent, other, lateMinutes, earlyMinutes, absentMinutes, dutyId, termsId, next, departmentId)
             = (excluded.ruleId, excluded.state, excluded.late, excluded.early, excluded.lack, excluded.absent, excluded.other, excluded.lateMinutes,
                excluded.earlyMinutes, excluded.absentMinutes, excluded.dutyId, excluded.termsId, excluded.next, excluded.departmentId)`,
      ).run(
        organizationId,
        date,
        userId,
        duty.ruleId,
        day ? (isWaiting ? waiting : day.isNormal) : nothingAsked,
        ...times,
        ...minutes,
        idOf('duty', JSON.stringify(duty)),
        terms ? idOf('terms', textOf(terms)) : null,
        next ?? null,
        departmentId ?? null,
      )
    },
    /** Nobody asked anything of the day after all. */
    drop(userId: UserId, organizationId: OrganizationId, date: string) {
      for (const table of ['day', 'overtime'])
        query(`DELETE FROM ${table} WHERE userId = ? AND date = ? AND organizationId = ?`).run(
          userId,
          date,
          organizationId,
        )
    },
    /** For which day a press counts, and how; it stays written as it was made. */
    count(punch: PunchRow, as: Pick<PunchRow, 'date' | 'side' | 'spanId' | 'scope'>) {
      const isAsMade = (['date', 'side', 'spanId', 'scope'] as const).every(name => punch[name] === as[name])
      if (isAsMade) query('DELETE FROM counted WHERE punchId = ?').run(punch.id)
      else
        query('INSERT OR REPLACE INTO counted VALUES (?, ?, ?, ?, ?)').run(
          punch.id,
          as.date,
          as.side,
          as.spanId,
          as.scope,
        )
    },

    /** These days have to be worked out: something has become known of them, or of those beside them. */
    touch: (userIds: Iterable<UserId>, { from, to = from, isBeside = false }: Touched) =>
      void query(
        `INSERT INTO touched SELECT value, ?, ?, ? FROM json_each(?) WHERE true
         ON CONFLICT DO UPDATE SET isBeside = min(isBeside, excluded.isBeside)`,
      ).run(from, to, Number(isBeside), JSON.stringify([...userIds])),
    /** Days since then show what a rule is called now, and ask what they asked. */
    reword: (organizationId: OrganizationId, from: string, { last, termsId }: { last: number; termsId: number }) =>
      void query('UPDATE day SET termsId = ? WHERE organizationId = ? AND date >= ? AND termsId = ?').run(
        termsId,
        organizationId,
        from,
        last,
      ),
    touchedOf: (userId: UserId) =>
      query<{ from: string; to: string; isBeside: number }>(
        'SELECT since "from", until "to", isBeside FROM touched WHERE userId = ?',
      ).all(userId),
    untouch: (userId: UserId) => void query('DELETE FROM touched WHERE userId = ?').run(userId),
    touched: () => query<UserId>('SELECT DISTINCT userId FROM touched').pluck().all() as UserId[],

    /** Of whom the day asked nothing, and who didn't come; who has no plan yet, or needn't clock, may have worked. */
    restingOn: (organizationId: OrganizationId, date: string, only?: UserId) =>
      query<UserId>(
        `SELECT userId FROM day JOIN duty ON duty.id = dutyId
         WHERE organizationId = ? AND date = ? AND state = ${nothingAsked} ${only === undefined ? '' : 'AND userId = ?'}
           AND text ->> 'isUntold' IS NOT 1 AND NOT EXISTS
             (SELECT 1 FROM punch p WHERE p.userId = day.userId AND p.date = day.date AND p.organizationId = day.organizationId)`,
      )
        .pluck()
        .all(organizationId, date, ...(only === undefined ? [] : [only])) as UserId[],
    keptOn: (organizationId: OrganizationId, date: string) =>
      query<{ userId: UserId }>('SELECT userId FROM day WHERE organizationId = ? AND date = ?')
        .all(organizationId, date)
        .map(({ userId }) => userId),
    /** Of whom nothing has been heard yet. */
    waitingOn: (organizationId: OrganizationId, date: string) =>
      query<{ userId: UserId }>(`SELECT userId FROM day WHERE organizationId = ? AND date = ? AND state = ${waiting}`)
        .all(organizationId, date)
        .map(({ userId }) => userId),
    /** Days on which a rule has asked somebody. */
    datesOf: (organizationId: OrganizationId, ruleId: number, { from, to }: { from: string; to: string }) =>
      query<string>('SELECT DISTINCT date FROM day WHERE organizationId = ? AND date >= ? AND date <= ? AND ruleId = ?')
        .pluck()
        .all(organizationId, from, to, ruleId) as string[],
    /** Where people clocked on days on which somewhere was the wrong place: on their first under a rule, or on all others. */
    placesOf: (
      organizationId: OrganizationId,
      ruleId: number,
      { from, to, isFirst }: { from: string; to: string; isFirst: boolean },
    ) =>
      query<{ date: string; userId: UserId; lon: number; lat: number }>(
        // The index alone knows the few days in question: only these are read.
        `SELECT date, userId, lon, lat FROM day found CROSS JOIN day USING (userId, date, organizationId)
         JOIN duty ON duty.id = day.dutyId CROSS JOIN punch USING (userId, date, organizationId)
         WHERE found.organizationId = ? AND found.date >= ? AND found.date <= ? AND found.ruleId = ? AND found.other > 0
           AND lon IS NOT NULL AND coalesce(text ->> 'isFirst', 0) = ?`,
      ).all(organizationId, from, to, ruleId, Number(isFirst)),
    /** Days on which these people were asked by any rule, each since a day of their own. */
    datesSince: (organizationId: OrganizationId, people: { userId: UserId; since: string }[], to: string) =>
      query<string>(
        `SELECT DISTINCT date FROM json_each(?) JOIN day ON userId = value ->> 'userId' AND date >= value ->> 'since'
         WHERE date <= ? AND +organizationId = ?`,
      )
        .pluck()
        .all(JSON.stringify(people), to, organizationId) as string[],
    /** Another list of public holidays: what earlier versions have kept of this day is asked anew. */
    askAnew: (organizationId: OrganizationId, date: string) =>
      void query('UPDATE day SET isGiven = 2 WHERE organizationId = ? AND date = ? AND isGiven = 1').run(
        organizationId,
        date,
      ),
    /** What a rule said last to somebody in this time. */
    termsIn(
      ruleId: GivenId,
      {
        userId,
        organizationId,
        from,
        to,
      }: { userId: UserId; organizationId: OrganizationId; from: string; to: string },
    ): RuleTerms | undefined {
      const found = query<{ termsId: number }>(
        'SELECT termsId FROM day WHERE userId = ? AND date >= ? AND date <= ? AND +organizationId = ? AND ruleId = ? AND termsId IS NOT NULL ORDER BY date DESC LIMIT 1',
      ).get(userId, from, to, organizationId, Number(ruleId))
      return found && termsOf(found.termsId)
    },
    /** What a rule that is gone said last. */
    lastTerms(ruleId: GivenId) {
      const found = query<{ id: number }>(`SELECT id FROM terms WHERE text ->> 'id' = ? ORDER BY id DESC LIMIT 1`).get(
        Number(ruleId),
      )
      return found && termsOf(found.id)
    },
    hasDaysBefore: (userId: UserId, organizationId: OrganizationId, date: string) =>
      !!query('SELECT 1 FROM day WHERE userId = ? AND date < ? AND +organizationId = ? LIMIT 1').get(
        userId,
        date,
        organizationId,
      ),
    /** Open days of which something has become certain. */
    due: (now: number) =>
      query<{ userId: UserId; date: string }>('SELECT userId, date FROM day WHERE next <= ?').all(now),

    /** The office's clock was ahead: what it made of days to come never was. */
    turnBack(now: number) {
      const { first, last } = query<{ first: number | null; last: number }>(
        'SELECT min(time) first, max(time) last FROM punch WHERE time > ?',
      ).get(now + 60_000)!
      if (first !== null && last - first > 86_400_000)
        throw new Error(`people clocked in until ${formatDate(new Date(last))}`)
      const today = formatDate(new Date(now))
      for (const table of ['day', 'overtime']) query(`DELETE FROM ${table} WHERE date > ?`).run(today)
      query('DELETE FROM punch WHERE time > ?').run(now + 60_000)
      query('UPDATE day SET next = 0 WHERE date >= ?').run(dayAfter(today, -1))
      for (const table of ['bound', 'rule_version'])
        query(`UPDATE OR REPLACE ${table} SET at = ?, holdsFrom = min(holdsFrom, ?) WHERE at > ?`).run(now, today, now)
    },

    keepExcuse: ({ applicationId, userId, organizationId, type, from, to, side, spanId, hours }: ExcuseRow) =>
      void query(
        `INSERT INTO excuse VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, NULL)
         ON CONFLICT DO UPDATE SET (since, until, side, spanId, hours) = (excluded.since, excluded.until, excluded.side, excluded.spanId, excluded.hours)`,
      ).run(applicationId, organizationId, userId, type, from, to, side ?? null, spanId ?? null, hours),
    dropExcuse: (applicationId: number) => void query('DELETE FROM excuse WHERE applicationId = ?').run(applicationId),
    /** Undefined of what isn't an agreed leave. */
    takenOf(applicationId: number): Taken | undefined {
      const text = query<string | null>('SELECT taken FROM excuse WHERE applicationId = ?').pluck().get(applicationId)
      if (!text) return
      const found = Object.entries(JSON.parse(text as string) as Record<string, [number, number, 1?]>)
      return Object.fromEntries(
        found.map(([date, [taken, length, isOpen]]) => [date, { date, taken, length, isOpen: !!isOpen }]),
      )
    },
    take(applicationId: number, all: Taken[string][]) {
      const text = all.flatMap(({ date, taken, length, isOpen }) =>
        taken ? [[date, [taken, length, ...(isOpen ? [1] : [])]]] : [],
      )
      query('UPDATE excuse SET taken = ? WHERE applicationId = ?').run(
        JSON.stringify(Object.fromEntries(text)),
        applicationId,
      )
    },
    /** Passed applications with a part in this range. */
    excusesIn: (
      organizationId: OrganizationId,
      { from, to, userId }: { from: string; to: string; userId?: UserId },
    ): ExcuseRow[] =>
      query<StoredExcuse>(
        `SELECT * FROM excuse WHERE ${userId === undefined ? 'organizationId = ?' : '+organizationId = ? AND userId = ?'} AND until >= ? AND since < ? ORDER BY applicationId`,
      )
        .all(organizationId, ...(userId === undefined ? [] : [userId]), momentAt(from, 0), momentAt(to, 1440))
        .map(excuse)
        .filter(it => hasPartIn(it, from, to)),

    /** By day. */
    overtimes: (userId: UserId, organizationId: OrganizationId, from: string, { to = from }: { to?: string } = {}) =>
      new Map(
        query<{ date: string; dateType: number; checkComputation: number; minutes: number }>(
          'SELECT date, dateType, checkComputation, minutes FROM overtime WHERE userId = ? AND date >= ? AND date <= ? AND +organizationId = ?',
        )
          .all(userId, from, to, organizationId)
          .map(({ date, ...found }) => [date, found]),
      ),
    keepOvertime(
      userId: UserId,
      organizationId: OrganizationId,
      date: string,
      found: { dateType: number; checkComputation: number; minutes: number } | undefined,
    ) {
      if (found)
        query('INSERT OR REPLACE INTO overtime VALUES (?, ?, ?, ?, ?, ?)').run(
          organizationId,
          date,
          userId,
          found.dateType,
          found.checkComputation,
          found.minutes,
        )
      else
        query('DELETE FROM overtime WHERE userId = ? AND date = ? AND organizationId = ?').run(
          userId,
          date,
          organizationId,
        )
    },

    add(punch: Omit<PunchRow, 'id'>): PunchRow {
      const made = { id: nextId(store), ...punch }
      const { id, organizationId, userId, date, time, side, spanId, clockType, scope, ruleId, lat, lon, address } = made
      query('INSERT INTO punch VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)').run(
        id,
        organizationId,
        userId,
        date,
        time,
        side,
        spanId,
        clockType,
        scope,
        ruleId,
        lat,
        lon,
        address,
      )
      return made
    },
    punch: (id: GivenId) => query<PunchRow>('SELECT * FROM punch WHERE id = ?').get(Number(id)),
    punchesOutside: (
      organizationId: OrganizationId,
      { from, to, userIds }: { from: string; to: string; userIds?: UserId[] },
    ) =>
      query<PunchRow>(
        `SELECT * FROM punch WHERE organizationId = ? AND date >= ? AND date <= ? AND clockType = ${outOfOffice} ORDER BY time DESC`,
      )
        .all(organizationId, from, to)
        .filter(({ userId }) => !userIds?.length || userIds.includes(userId)),

    /** Who clocked outside, and how often; whoever did so last comes first. */
    timesOutside: (organizationId: OrganizationId, followed: Followed) =>
      query<{ userId: UserId; time: number }>(
        `SELECT userId, COUNT(*) time FROM punch WHERE organizationId = ? AND date >= ? AND date <= ? AND clockType = ${outOfOffice} AND ${notElsewhere} GROUP BY userId ORDER BY MAX(date) DESC`,
      ).all(organizationId, followed.from, followed.to, keysOf(followed)),

    /** By day: whose went wrong. */
    faulty: (organizationId: OrganizationId, { from, to }: { from: string; to: string }) =>
      query<{ date: string; people: string }>(
        'SELECT date, json_group_array(userId) people FROM day WHERE organizationId = ? AND date >= ? AND date <= ? AND state = 0 GROUP BY date',
      )
        .all(organizationId, from, to)
        .map(({ date, people }) => ({ date, userIds: JSON.parse(people) as number[] })),

    /** Had something to do, clocked or was away here, whatever has become of them since. */
    wasThere: (userId: UserId, organizationId: OrganizationId, { from, to }: { from: string; to: string }) =>
      [`day WHERE state < ${nothingAsked} AND`, 'overtime WHERE', 'punch WHERE'].some(
        table =>
          !!query(`SELECT 1 FROM ${table} userId = ? AND date >= ? AND date <= ? AND +organizationId = ? LIMIT 1`).get(
            userId,
            from,
            to,
            organizationId,
          ),
      ) ||
      !!query('SELECT 1 FROM excuse WHERE userId = ? AND until > ? AND since < ? AND +organizationId = ? LIMIT 1').get(
        userId,
        momentAt(from, 0),
        momentAt(to, 1440),
        organizationId,
      ),
    /** Whoever had days, overtime or leave here, also those who have left since. */
    peopleIn: (organizationId: OrganizationId, { from, to }: { from: string; to: string }) =>
      query<{ userId: UserId }>(
        `SELECT userId FROM day WHERE organizationId = ? AND date >= ? AND date <= ? AND state < ${nothingAsked}
         UNION SELECT userId FROM overtime WHERE organizationId = ? AND date >= ? AND date <= ?
         UNION SELECT userId FROM excuse WHERE organizationId = ? AND until > ? AND since < ?`,
      )
        .all(
          ...[organizationId, from, to, organizationId, from, to],
          ...[organizationId, momentAt(from, 0), momentAt(to, 1440)],
        )
        .map(({ userId }) => userId),

    /** One person's days that are certain and asked something. */
    *kept(
      userId: UserId,
      organizationId: OrganizationId,
      { from, to, now = Date.now() }: { from: string; to: string; now?: number },
    ): Generator<{ day: Day; terms?: RuleTerms; departmentId?: DepartmentId; excuses: ExcuseRow[] }> {
      const punches = new Map<string, PunchRow[]>()
      for (const punch of punchesOf(userId, organizationId, from, { to }))
        punches.set(punch.date, [...(punches.get(punch.date) ?? []), punch])
      const excuses = excusesOf(userId, organizationId, from, { to })
      const rows = query<StoredDay & Result & { date: string }>(
        `SELECT date, dutyId, termsId, departmentId, state, next, isGiven, ${faults} FROM day WHERE userId = ? AND date >= ? AND date <= ? AND +organizationId = ? AND state < ${nothingAsked} ORDER BY date`,
      )
      for (const row of rows.all(userId, from, to, organizationId)) {
        const { duty, ...then } = keptOf(row)
        const applications = excuses.filter(it => touches(it, row.date))
        const day = judged(duty, row, { punches: punches.get(row.date) ?? [], applications, now })
        yield { ...then, day, excuses: applications }
      }
    },
  }
}
export type DayBook = ReturnType<typeof openDayBook>
