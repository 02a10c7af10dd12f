import type { Duty, RuleTerms } from '~/model/records/attendance'
import type { DepartmentId, GivenId, OrganizationId, UserId } from '~/model/records/ids'
import { countedAsLeave, reclock } from '~/model/rules/applicationTypes'
import { byShifts, outOfOffice } from '~/model/rules/attendance/clockTypes'
import { closesAt, settlingMoments } from '~/model/rules/attendance/requiredWork'
import { type Day, type Excuse, judge, type Punch } from '~/model/rules/attendance/lateAndAbsent'
import { placed } from '~/model/rules/attendance/nextPunch'
import { dayAfter, momentAt } from '~/model/rules/dayMinutes'
import { formatDate, getFormattedDate } from '~/model/rules/dates'
import { dayFaults } from '~/model/rules/attendance/attendanceCodes'
import type { Store } from '../../core/data/database'
import { nextId } from '../../core/data/records'
import { openOutages } from '../../core/jobs/outages'

export interface PunchRow {
  id: number
  organizationId: OrganizationId
  userId: UserId
  /** The schedule day, not always that of the moment. */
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

/** What a day asked of somebody, whatever has become of the rule since. */
export interface KeptDay {
  /** Once closed it is judged by nothing else. */
  is: 'kept' | 'closed'
  duty: Duty
  /** Days of earlier versions whose rule was gone by then have none. */
  terms?: RuleTerms
  /** Where they worked then: 0 directly under the organization, undefined on days of earlier versions. */
  departmentId?: DepartmentId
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

/** Of a kept day: 0 something is wrong, 1 normal, 2 still being settled, 3 nothing was asked. */
const nothingAsked = 3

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
    name: 'days at another company',
    run: `UPDATE day SET state = 3, lack = 0, absent = 0, absentMinutes = 0 WHERE absent > 0 AND (
            EXISTS (SELECT 1 FROM punch WHERE userId = day.userId AND date = day.date AND organizationId <> day.organizationId)
            OR EXISTS (SELECT 1 FROM excuse WHERE userId = day.userId AND until > unixepoch(day.date, 'utc') * 1000
              AND since < unixepoch(day.date, '+1 day', 'utc') * 1000 AND +organizationId <> day.organizationId AND type IN (${countedAsLeave})))`,
  },
]

/** Earlier versions didn't write down which days no clock tells of: leave on them would count for nothing, also where it is agreed after the update. */
export const untoldDays = {
  name: 'days that no clock tells of',
  run: `INSERT OR IGNORE INTO duty (text) SELECT json_set(text, '$.isUntold', json('true')) FROM duty
          WHERE json_array_length(text, '$.spans') = 0;
        UPDATE day SET dutyId = told.untold FROM
          (SELECT old.id, own.id untold, old.text ->> 'isOff' isOff FROM duty old JOIN duty own
             ON own.text = json_set(old.text, '$.isUntold', json('true'))
           WHERE json_array_length(old.text, '$.spans') = 0 AND (old.text ->> 'isOff' OR old.text ->> 'clockType' = ${byShifts})) told
          WHERE told.id = day.dutyId AND (told.isOff OR NOT EXISTS
            (SELECT 1 FROM shift_day WHERE ruleId = day.ruleId AND userId = day.userId AND date = day.date))`,
}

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
    return (id: number) => {
      const found =
        known.get(id) ??
        (JSON.parse(query<{ text: string }>(`SELECT text FROM ${table} WHERE id = ?`).get(id)!.text) as T)
      // What is being written may yet be undone.
      if (!store.current()) known.set(id, found)
      return found
    }
  }
  const [dutyOf, termsOf] = [read<Duty>('duty'), read<RuleTerms>('terms')]
  interface StoredDay {
    dutyId: number
    termsId: number | null
    departmentId: DepartmentId | null
  }
  const keptOf = ({ date, dutyId, termsId, departmentId }: StoredDay & { date: string }) => ({
    duty: { ...dutyOf(dutyId), date },
    terms: termsId === null ? undefined : termsOf(termsId),
    departmentId: departmentId ?? undefined,
  })
  const idOf = (table: 'duty' | 'terms', text: string) => {
    query(`INSERT OR IGNORE INTO ${table} (text) VALUES (?)`).run(text)
    return query<{ id: number }>(`SELECT id FROM ${table} WHERE text = ?`).get(text)!.id
  }

  // One person's rows are few: the plus keeps indexes of the organization from leading away from them.
  const punchesOf = (
    userId: UserId,
    organizationId: OrganizationId,
    from: string,
    { to = from }: { to?: string } = {},
  ) =>
    query<PunchRow>(
      'SELECT * FROM punch WHERE userId = ? AND date >= ? AND date <= ? AND +organizationId = ? ORDER BY time, id',
    ).all(userId, from, to, organizationId)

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

  /** Whoever works for several companies can be at one of them alone: what they clocked, or had granted, in another. */
  const isAtAnother = (userId: UserId, organizationId: OrganizationId, date: string) =>
    !!query('SELECT 1 FROM punch WHERE userId = ? AND date = ? AND organizationId <> ? LIMIT 1').get(
      userId,
      date,
      organizationId,
    ) ||
    query<StoredExcuse>('SELECT * FROM excuse WHERE userId = ? AND until >= ? AND since < ? AND +organizationId <> ?')
      .all(userId, momentAt(date, 0), momentAt(date, 1440), organizationId)
      .map(excuse)
      .some(it => countedAsLeave.includes(it.type) && hasPartIn(it, date))

  const judged = (
    duty: Duty,
    punches: PunchRow[],
    applications: ExcuseRow[],
    { userId, organizationId, now }: { userId: UserId; organizationId: OrganizationId; now: number },
  ) => {
    const commuting = punches.filter(({ clockType }) => clockType !== outOfOffice) as Punch[]
    return judge(
      duty,
      {
        punches: placed(duty, commuting),
        applications,
        wasElsewhere: commuting.length < punches.length,
        isAtAnother:
          !commuting.length &&
          !applications.some(({ type }) => type === reclock) &&
          isAtAnother(userId, organizationId, duty.date),
        closures: closures.between(momentAt(duty.date, 0), closesAt(duty)),
      },
      now,
    )
  }

  return {
    punchesOf,
    /** Who was there, if only elsewhere. */
    clockedOn: (organizationId: OrganizationId, date: string) =>
      new Set(
        query<{ userId: UserId }>('SELECT DISTINCT userId FROM punch WHERE organizationId = ? AND date = ?')
          .all(organizationId, date)
          .map(({ userId }) => userId),
      ),
    excusesOf,
    judged,

    day(userId: UserId, organizationId: OrganizationId, date: string): KeptDay | undefined {
      const found = query<StoredDay & { next: number | null }>(
        'SELECT dutyId, termsId, departmentId, next FROM day WHERE userId = ? AND date = ? AND organizationId = ?',
      ).get(userId, date, organizationId)
      return found && { ...keptOf({ ...found, date }), is: found.next === null ? 'closed' : 'kept' }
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
    /** Without a result the day asked nothing. */
    keepDay(
      userId: UserId,
      organizationId: OrganizationId,
      { date, ...duty }: Duty,
      {
        terms,
        departmentId,
        day,
        now,
      }: Pick<KeptDay, 'terms' | 'departmentId'> & { day?: Pick<Day, 'isNormal' | 'detail'>; now: number },
    ) {
      const of = (result: number) => day?.detail.find(entry => entry.result === result)
      const { late, early, missing, absent, other } = dayFaults
      const times = [late, early, missing, absent, other].map(result => of(result)?.time ?? 0)
      const minutes = [late, early, absent].map(result => of(result)?.duration ?? 0)
      const next = settlingMoments({ date, ...duty }).find(moment => moment > now) ?? null
      query(
        `INSERT OR REPLACE INTO day (organizationId, date, userId, ruleId, state, late, early, lack, absent, other, lateMinutes, earlyMinutes, absentMinutes, dutyId, termsId, next, departmentId)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      ).run(
        organizationId,
        date,
        userId,
        duty.ruleId,
        day ? day.isNormal : nothingAsked,
        ...times,
        ...minutes,
        idOf('duty', JSON.stringify(duty)),
        terms ? idOf('terms', textOf(terms)) : null,
        next,
        departmentId ?? null,
      )
    },
    /** Nobody has clocked yet, and something else is asked of the day. */
    forget: (userId: UserId, organizationId: OrganizationId, date: string) =>
      void query('DELETE FROM day WHERE userId = ? AND date = ? AND organizationId = ? AND next IS NOT NULL').run(
        userId,
        date,
        organizationId,
      ),
    /** Nothing was asked of the day: it stood there by a re-clock alone. */
    drop(userId: UserId, organizationId: OrganizationId, date: string) {
      for (const table of ['day', 'overtime'])
        query(`DELETE FROM ${table} WHERE userId = ? AND date = ? AND organizationId = ?`).run(
          userId,
          date,
          organizationId,
        )
    },
    /** The place where they stood is one of their rule, as it turned out. */
    placePunch: (id: number, scope: number) => void query('UPDATE punch SET scope = ? WHERE id = ?').run(scope, id),
    /** The day whose shift it began or ended became known afterwards. */
    movePunch: (id: number, date: string) => void query('UPDATE punch SET date = ? WHERE id = ?').run(date, id),
    /** Whose day is written down, or of whom only what another rule asked. */
    keptOn: (organizationId: OrganizationId, date: string, otherThan = 0) =>
      query<{ userId: UserId }>('SELECT userId FROM day WHERE organizationId = ? AND date = ? AND ruleId <> ?')
        .all(organizationId, date, otherThan)
        .map(({ userId }) => userId),
    /** The other companies in which a day of theirs is written down. */
    keptAtOthers: (userId: UserId, organizationId: OrganizationId, date: string) =>
      query<{ organizationId: OrganizationId }>(
        'SELECT organizationId FROM day WHERE userId = ? AND date = ? AND organizationId <> ?',
      )
        .all(userId, date, organizationId)
        .map(row => row.organizationId),
    keptAfter: (userId: UserId, organizationId: OrganizationId, date: string) =>
      query<{ date: string }>('SELECT date FROM day WHERE userId = ? AND date > ? AND +organizationId = ?')
        .all(userId, date, organizationId)
        .map(row => row.date),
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
      !!query('SELECT 1 FROM day WHERE userId = ? AND date < ? AND organizationId = ? LIMIT 1').get(
        userId,
        date,
        organizationId,
      ),
    /** Open days of which something has become certain. */
    due: (now: number) =>
      query<{ userId: UserId; organizationId: OrganizationId; date: string }>(
        'SELECT userId, organizationId, date FROM day WHERE next <= ?',
      ).all(now),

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
      for (const { userId, organizationId, date, dutyId } of query<{
        userId: UserId
        organizationId: OrganizationId
        date: string
        dutyId: number
      }>('SELECT userId, organizationId, date, dutyId FROM day WHERE date >= ?').all(dayAfter(today, -1))) {
        if (closesAt({ ...dutyOf(dutyId), date }) <= now) continue
        const key = [userId, date, organizationId]
        if (punchesOf(userId, organizationId, date).length)
          query('UPDATE day SET next = 0 WHERE userId = ? AND date = ? AND organizationId = ?').run(...key)
        else
          for (const table of ['day', 'overtime'])
            query(`DELETE FROM ${table} WHERE userId = ? AND date = ? AND organizationId = ?`).run(...key)
      }
    },

    keepExcuse: ({ applicationId, userId, organizationId, type, from, to, side, spanId, hours }: ExcuseRow) =>
      void query('INSERT OR REPLACE INTO excuse VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)').run(
        applicationId,
        organizationId,
        userId,
        type,
        from,
        to,
        side ?? null,
        spanId ?? null,
        hours,
      ),
    dropExcuse: (applicationId: number) => void query('DELETE FROM excuse WHERE applicationId = ?').run(applicationId),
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
      const rows = query<StoredDay & { date: string }>(
        `SELECT date, dutyId, termsId, departmentId FROM day WHERE userId = ? AND date >= ? AND date <= ? AND +organizationId = ? AND state < ${nothingAsked} ORDER BY date`,
      )
      for (const row of rows.all(userId, from, to, organizationId)) {
        const { duty, ...then } = keptOf(row)
        const applications = excuses.filter(it => touches(it, row.date))
        const day = judged(duty, punches.get(row.date) ?? [], applications, { userId, organizationId, now })
        yield { ...then, day, excuses: applications }
      }
    },
  }
}
export type DayBook = ReturnType<typeof openDayBook>
