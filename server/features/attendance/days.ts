import {
  clockAt, closesAt, type Day, dateTypeOf, dayAfter, type Duty, dutyOf, type Excuse, extraSpan, judge, minutesOf, momentAt, overtimeOf, type Place, type Punch, settingOf,
} from '~/model/rules/attendance'
import { formatDate } from '~/model/rules/days'
import type { Calendar } from '../../core/calendar'
import type { Office } from '../../core/office'
import { nextId, type Stored } from '../../core/records'
import type { KeptRule, Rules } from './rules'

const outside = 2
const away = [12, 13]

export interface PunchRow {
  id: number
  organizationId: number
  userId: number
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
  userId: number
  organizationId: number
  /** Of work, as its form counted them. */
  hours: number
}

const isExtra = ({ spans }: Duty) => spans[0]?.id === extraSpan

const steps = [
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
]

/** What each day asked of everybody, and what they made of it. */
export const openDays = ({ store }: Pick<Office, 'store'>, rules: Rules, calendar: Calendar) => {
  store.steps(steps)
  const { query } = store

  // One person's rows are few: the plus keeps indexes of the organization from leading away from them.
  const punchesOf = (userId: number, organizationId: number, from: string, to = from) =>
    query<PunchRow>('SELECT * FROM punch WHERE userId = ? AND date >= ? AND date <= ? AND +organizationId = ? ORDER BY time, id').all(userId, from, to, organizationId)

  interface StoredExcuse extends Omit<ExcuseRow, 'from' | 'to' | 'side' | 'spanId'> {
    since: number
    until: number
    side: 1 | 0 | null
    spanId: number | null
  }
  const excuse = ({ since, until, side, spanId, ...more }: StoredExcuse): ExcuseRow => ({ ...more, from: since, to: until, side: side ?? undefined, spanId: spanId ?? undefined })
  /** A re-clock counts for its own day alone, leave for the night after it too. */
  const touches = ({ type, from: moment, to: until }: Excuse, from: string, to = from) =>
    type === 51 ? moment >= momentAt(from, 0) && moment < momentAt(to, 1440) : until >= momentAt(from, 0) && moment < momentAt(to, 2 * 1440)

  /** Passed applications that touch these days. */
  const excusesOf = (userId: number, organizationId: number, from: string, to = from): ExcuseRow[] =>
    query<StoredExcuse>('SELECT * FROM excuse WHERE userId = ? AND until >= ? AND since < ? AND +organizationId = ? ORDER BY applicationId')
      .all(userId, momentAt(from, 0), momentAt(to, 2 * 1440), organizationId)
      .map(excuse)
      .filter(it => touches(it, from, to))

  const frozen = (userId: number, organizationId: number, date: string): Duty | undefined => {
    const text = query<{ text: string }>('SELECT text FROM day JOIN duty ON duty.id = dutyId WHERE userId = ? AND date = ? AND organizationId = ?').get(userId, date, organizationId)?.text
    return text ? { ...(JSON.parse(text) as Duty), date } : undefined
  }

  type Own = ReturnType<Rules['forPerson']>
  /** What the rule as it is now asks. */
  const asked = (own: Own, userId: number, date: string, now: number): Duty | undefined => {
    const { commute, since, isSpared } = own
    if (!commute) return
    const shiftId = commute.clockType === 3 ? rules.scheduled(commute.id, userId, date) : undefined
    const schedule = commute.clockShifts.find(({ id }) => Number(id) === shiftId)
    const around = { calendar, schedule, since, isSpared }
    const duty = dutyOf(date, commute, around)
    if (!duty) return extra(commute, userId, date, around)
    const isWorkingWeekend = commute.clockType === 1 && calendar(date)?.isHoliday === 0
    const isOpen = (it: Duty) => !!clockAt([judge(it, { punches: [], applications: [] }, now)], now)
    if (!isWorkingWeekend || isOpen(duty)) return duty
    const others = commute.clockShifts.flatMap(({ id }) => dutyOf(date, commute, { ...around, chosen: id }) ?? [])
    return others.find(isOpen) ?? duty
  }
  /** A day off is open for overtime that punches measure, or what was approved for it. */
  const extra = (commute: Stored<KeptRule>, userId: number, date: string, around: Parameters<typeof dutyOf>[2]) => {
    const rule = commute.overtimes.find(({ dateType }) => dateType === dateTypeOf(undefined, calendar(date)))
    if (!rule?.allowOvertime || rule.calculationType === 1 || around.isSpared) return
    const isApproved = () => excusesOf(userId, commute.organizationId, date).some(({ type, from }) => type === 14 && formatDate(new Date(from)) === date)
    return rule.calculationType === 2 || isApproved() ? dutyOf(date, commute, { ...around, isExtra: true }) : undefined
  }

  const it = {
    punchesOf,
    excusesOf,

    /** A day as it stands; undefined where nothing was asked. Times hold from the first punch on, at the latest when the day is over. */
    of(userId: number, organizationId: number, date: string, now = Date.now(), own = rules.forPerson(userId, organizationId)): Day | undefined {
      const kept = frozen(userId, organizationId, date)
      const isOver = !!kept && now >= closesAt(kept)
      const current = isOver ? kept : asked(own, userId, date, now)
      const duty = !kept || isOver ? current : { ...kept, isOff: !current?.spans.length || (isExtra(current) && !isExtra(kept)) || undefined }
      if (!duty) return
      const punches = punchesOf(userId, organizationId, date)
      return judge(duty, { punches: punches.filter(({ clockType }) => clockType !== outside) as Punch[], applications: excusesOf(userId, organizationId, date), wasElsewhere: punches.some(({ clockType }) => clockType === outside) }, now)
    },

    excusesIn: (organizationId: number, from: string, to: string, one: number[] = []): ExcuseRow[] =>
      query<StoredExcuse>(`SELECT * FROM excuse WHERE ${one.length ? '+organizationId = ? AND userId = ?' : 'organizationId = ?'} AND until >= ? AND since < ? ORDER BY applicationId`)
        .all(organizationId, ...one, momentAt(from, 0), momentAt(to, 1440))
        .map(excuse),

    /** By day: whose went wrong. */
    faulty: (organizationId: number, from: string, to: string) =>
      query<{ date: string; people: string }>('SELECT date, json_group_array(userId) people FROM day WHERE organizationId = ? AND date >= ? AND date <= ? AND state = 0 GROUP BY date')
        .all(organizationId, from, to)
        .map(({ date, people }) => ({ date, userIds: JSON.parse(people) as number[] })),

    /** The days of many people that are certain, in the order of people and dates, without asking for each. */
    *kept(organizationId: number, from: string, to: string, userIds?: number[], now = Date.now()): Generator<{ userId: number; day: Day; excuses: ExcuseRow[] }> {
      const chosen = userIds && new Set(userIds)
      const grouped = <T>(rows: T[], keyOf: (row: T) => unknown) => {
        const found = new Map<unknown, T[]>()
        for (const row of rows) {
          const key = keyOf(row)
          const known = found.get(key)
          if (known) known.push(row)
          else found.set(key, [row])
        }
        return found
      }
      const one = userIds?.length === 1 ? userIds : []
      const where = one.length ? '+organizationId = ? AND userId = ?' : 'organizationId = ?'
      const range = [organizationId, ...one, from, to]
      const punches = grouped(query<PunchRow>(`SELECT * FROM punch WHERE ${where} AND date >= ? AND date <= ? ORDER BY time, id`).all(...range), ({ userId, date }) => `${userId} ${date}`)
      const excuses = grouped(it.excusesIn(organizationId, from, to, one), ({ userId }) => userId)
      const duties = new Map<number, Duty>()
      const dutyOf = (id: number) => {
        if (!duties.has(id)) duties.set(id, JSON.parse(query<{ text: string }>('SELECT text FROM duty WHERE id = ?').get(id)!.text))
        return duties.get(id)!
      }
      for (const { userId, date, dutyId } of query<{ userId: number; date: string; dutyId: number }>(`SELECT userId, date, dutyId FROM day WHERE ${where} AND date >= ? AND date <= ? ORDER BY userId, date`).all(...range)) {
        if (chosen && !chosen.has(userId)) continue
        const own = punches.get(`${userId} ${date}`) ?? []
        const applications = (excuses.get(userId) ?? []).filter(it => touches(it, date))
        const day = judge({ ...dutyOf(dutyId), date }, { punches: own.filter(({ clockType }) => clockType !== outside) as Punch[], applications, wasElsewhere: own.some(({ clockType }) => clockType === outside) }, now)
        yield { userId, day, excuses: applications }
      }
    },

    /** Judges a day anew and keeps what is certain. */
    refresh(userId: number, organizationId: number, date: string, now = Date.now(), own = rules.forPerson(userId, organizationId)): Day | undefined {
      const day = it.of(userId, organizationId, date, now, own)
      const punches = punchesOf(userId, organizationId, date).filter(({ clockType }) => clockType !== outside) as Punch[]
      const isCertain = !!day?.duty.spans.length && (punches.length > 0 || (!isExtra(day.duty) && day.isNormal !== 2))
      if (isCertain) {
        const { date: _, ...duty } = day.duty
        const text = JSON.stringify(duty)
        query('INSERT OR IGNORE INTO duty (text) VALUES (?)').run(text)
        const { id } = query<{ id: number }>('SELECT id FROM duty WHERE text = ?').get(text)!
        const of = (result: number) => day.detail.find(entry => entry.result === result)
        const times = [2, 3, 4, 5, 6].map(result => of(result)?.time ?? 0)
        const minutes = [2, 3, 5].map(result => of(result)?.duration ?? 0)
        query('INSERT OR REPLACE INTO day VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)').run(organizationId, date, userId, day.duty.ruleId, day.isNormal, ...times, ...minutes, id)
      }
      it.countOvertime(userId, organizationId, date, day, punches, own)
      return day
    },

    countOvertime(userId: number, organizationId: number, date: string, day: Day | undefined, punches: Punch[], { commute }: Own) {
      const work = day?.duty.spans.length && !isExtra(day.duty) ? day : undefined
      const found = commute && overtimeOf(date, dateTypeOf(work?.duty, calendar(date)), work, commute.overtimes, excusesOf(userId, organizationId, date), punches)
      if (found) query('INSERT OR REPLACE INTO overtime VALUES (?, ?, ?, ?, ?, ?)').run(organizationId, date, userId, found.dateType, found.checkComputation, found.minutes)
      else query('DELETE FROM overtime WHERE userId = ? AND date = ? AND organizationId = ?').run(userId, date, organizationId)
    },

    /** Where a punch of this moment belongs: a night's end lies on the day it began. */
    place(userId: number, organizationId: number, now: number): Place | undefined {
      const today = formatDate(new Date(now))
      const own = rules.forPerson(userId, organizationId)
      return clockAt([dayAfter(today, -1), today].flatMap(date => it.of(userId, organizationId, date, now, own) ?? []), now)
    },

    add(punch: Omit<PunchRow, 'id'>): PunchRow {
      const made = { id: nextId(store), ...punch }
      const { id, organizationId, userId, date, time, side, spanId, clockType, scope, ruleId, lat, lon, address } = made
      query('INSERT INTO punch VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)').run(id, organizationId, userId, date, time, side, spanId, clockType, scope, ruleId, lat, lon, address)
      return made
    },
    punch: (id: unknown) => query<PunchRow>('SELECT * FROM punch WHERE id = ?').get(Number(id)),
    punchesOutside: (organizationId: number, from: string, to: string, userIds?: number[]) =>
      query<PunchRow>('SELECT * FROM punch WHERE organizationId = ? AND date >= ? AND date <= ? AND clockType = 2 ORDER BY time DESC')
        .all(organizationId, from, to)
        .filter(({ userId }) => !userIds?.length || userIds.includes(userId)),

    /** An application has passed: the days it touches are judged anew, with the night before. */
    excuse({ applicationId, userId, organizationId, type, from, to, side, spanId, hours }: ExcuseRow, now = Date.now()) {
      query('INSERT OR REPLACE INTO excuse VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)').run(applicationId, organizationId, userId, type, from, to, side ?? null, spanId ?? null, hours)
      const last = formatDate(new Date(Math.min(to, now)))
      for (let date = dayAfter(formatDate(new Date(from)), -1); date <= last; date = dayAfter(date)) it.refresh(userId, organizationId, date, now)
    },
    isAway: (userId: number, organizationId: number, now: number) =>
      excusesOf(userId, organizationId, formatDate(new Date(now))).some(({ type, from, to }) => away.includes(type) && from <= now && now <= to),

    /** Moments at which something becomes certain for people under a rule: a window ends, the day is over. */
    turns({ clockShifts, clockType }: KeptRule, date: string) {
      const ends = clockShifts.flatMap(({ clockShiftTimeIntervals = [] }) =>
        clockShiftTimeIntervals.flatMap(it => [
          minutesOf(it.clockInLimitEnd) + 1440 * Number(it.clockInLimitEndNextDay ?? 0) + 1,
          minutesOf(it.clockOutLimitEnd) + 1440 * Number(it.clockOutLimitEndNextDay ?? 0) + 1,
        ]),
      )
      const newDay = clockType === 4 ? clockShifts.map(({ startNewDayClockTime = '00:00' }) => 1440 + minutesOf(startNewDayClockTime)) : []
      return [...new Set([...ends, ...newDay, 1440])].map(minute => momentAt(date, minute))
    },
    settingOf,
  }
  return it
}
export type Days = ReturnType<typeof openDays>

/** Judges everybody's day when a window closes, whoever never opened the page too, some at a time. */
export const settleDays = ({ clock }: Office, rules: Rules, days: Days) => {
  let waiting: { to: number; people: { userId: number; organizationId: number; date: string }[] } | undefined
  clock.at('attendance days', {
    run({ from, to }) {
      if (waiting?.to !== to) {
        const dates: string[] = []
        for (let date = dayAfter(formatDate(new Date(from)), -2); date <= formatDate(new Date(to)); date = dayAfter(date)) dates.push(date)
        const due = rules.rules.find().flatMap(rule => {
          const closing = rule.clockType === outside ? [] : dates.filter(date => days.turns(rule, date).some(moment => moment > from && moment <= to))
          const people = closing.length ? rules.covered(rule) : []
          return closing.flatMap(date => people.map(({ userId }) => ({ userId, organizationId: rule.organizationId, date })))
        })
        waiting = { to, people: due }
      }
      for (const { userId, organizationId, date } of waiting.people.splice(0, 200)) days.refresh(userId, organizationId, date, to)
      return waiting.people.length > 0
    },
  })
}
