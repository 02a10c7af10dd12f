import type { RuleTerms } from '~/model/records/attendance'
import type { OrganizationId, RecordId, UserId } from '~/model/records/ids'
import { byShifts } from '~/model/rules/attendance/clockTypes'
import { dutyOf, isWork } from '~/model/rules/attendance/requiredWork'
import { dateRangeOn, singleDateOn } from '~/model/rules/attendance/specialDates'
import { getFormattedDate, monthDay, readMoment, spokenDay } from '~/model/rules/dates'
import { dayAfter, minuteIn, timeText } from '~/model/rules/dayMinutes'
import { noticeTypes, reminderKinds } from '~/model/rules/noticeTypes'
import { nextId } from '../../core/data/records'
import type { Office } from '../../core/office'
import type { Rules } from './storedRules'
import type { Days } from './workedDays'
import type { RuleChange } from './whoseRule'

/** Hours are often saved several times until they are right: so long it is one change to whoever reads of it. */
const patience = 10 * 60_000
/** In days: what changes a day of the week does so more than once. Planned and special days are told however far they are. */
const horizon = 28
const farthest = 366
/** What doesn't fit into the name of a notice is listed below it. */
const mostNamed = 5
const portion = 10

/** Shifts by their dates. */
type Plan = Record<string, number>
/** What has changed was so before; what isn't named is as it was. */
interface Before extends Pick<RuleChange, 'whose'> {
  /** By rules, as all below. */
  plans: Record<number, Plan>
}
interface Change extends Before {
  userId: UserId
  organizationId: OrganizationId
  /** They have changed the rule or plan themselves. */
  isOwn: boolean
}
type Versions = Record<number, number>

/** What a day asks. */
interface Asked {
  text: string
  /** Two days of the same hours ask the same. */
  hours: string
  /** In minutes of the day. */
  ends: number
  /** Somebody has planned it. */
  isRest?: boolean
}
const nothing: Asked = { text: '无需打卡', hours: '', ends: 0 }
const unplanned: Asked = { text: '未排班', hours: '-', ends: 0 }
/** Days that follow each other and ask the same. */
interface Run {
  text: string
  first: string
  last: string
  /** Nobody knows an end. */
  goesOn?: boolean
}

const isRecent = ({ at }: { at: number }) => at > Date.now() - 86_400_000
const runText = ({ first, last, goesOn }: Omit<Run, 'text'>) => {
  if (goesOn) return `${monthDay(first)}起`
  if (first === last) return spokenDay(readMoment(first))
  return `${monthDay(first)}至${first.slice(0, 7) === last.slice(0, 7) ? `${Number(last.slice(8))}日` : monthDay(last)}`
}

const remembered = <Key extends unknown[], Found>(find: (...key: Key) => Found) => {
  const known = new Map<string, Found>()
  return (...key: Key) => {
    const text = key.join(' ')
    const found = known.get(text) ?? find(...key)
    if (known.size > 20_000) known.clear()
    known.set(text, found)
    return found
  }
}

/** Whoever is to come at other hours than they knew hears of it once, whatever has changed them; it rings for today and tomorrow, unless they did that themselves. */
export const openShiftNotices = (
  {
    store,
    notices,
    staff,
    calendar,
    resumableWork,
    accountLimits,
  }: Pick<Office, 'store' | 'notices' | 'staff' | 'calendar' | 'resumableWork' | 'accountLimits'>,
  rules: Rules,
  { whose, termsOf }: Pick<Days, 'whose' | 'termsOf'>,
) => {
  const planOf = (userId: UserId, ruleId: number): Plan =>
    Object.fromEntries(
      rules.schedule
        .between(ruleId, getFormattedDate(), '9999', { userId })
        .map(({ date, shiftId }) => [date, shiftId]),
    )

  const askedBy = (date: string, terms: RuleTerms, shiftId: number | undefined): Asked => {
    const schedule = terms.clockShifts.find(({ id }) => Number(id) === shiftId)
    const duty = dutyOf(date, terms, { calendar, schedule })
    if (duty?.isOpen) return unplanned
    if (!isWork(duty))
      return schedule && !schedule.isWorkday ? { ...nothing, text: schedule.name || '休息', isRest: true } : nothing
    const { spans, workDuration } = duty
    const hours =
      workDuration === undefined
        ? spans.map(({ in: start, out }) => `${timeText(start)}-${timeText(out)}`).join(' ')
        : '自由工时'
    return { text: [schedule?.name, hours].filter(Boolean).join(' '), hours, ends: spans.at(-1)!.out }
  }
  /** Thousands are asked the same. */
  const asked = remembered((date: string, termsId: number, shiftId: number | undefined) =>
    askedBy(date, termsOf(termsId), shiftId),
  )
  /** Of which days a rule may say something new: those that are near, and special ones. */
  const datesOf = remembered((today: string, termsId: number) => {
    const { specialDates } = termsOf(termsId)
    const near = dayAfter(today, horizon - 1)
    const dates: string[] = []
    for (let date = today, left = specialDates.length ? farthest : horizon; left; left--, date = dayAfter(date))
      if (date <= near || singleDateOn(date, specialDates) || dateRangeOn(date, specialDates)) dates.push(date)
    return dates
  })

  /** Whose rule they had; made anew, it goes on for its people. */
  const ruledBefore = (userId: UserId, organizationId: OrganizationId, before: Before['whose']) => {
    if (!before || before.ruleId) return before
    const earlier = whose.boundOf(userId, organizationId).slice(0, -1)
    const at = earlier.findLastIndex(({ ruleId }) => ruleId)
    const pause = earlier[at + 1]
    return pause?.ruleId === null && isRecent(pause) ? earlier[at] : undefined
  }

  /** The days on which somebody is asked something else than before. */
  const compare = ({ userId, organizationId, whose: before, plans }: Change, versions: Versions) => {
    const place = rules.employed(userId, organizationId)
    // Whoever comes next week may have been planned already.
    const bound = whose.boundOf(userId, organizationId).at(-1)
    const now = place ? bound : { ruleId: Number(Object.keys(plans)[0]), isSpared: false }
    if (!now?.ruleId) return
    const terms = termsOf(whose.termsIdOf(now.ruleId))
    const isPlanned = terms.clockType === byShifts
    // Shifts were told when they were planned, also to who came to their team later.
    const then = before ? (ruledBefore(userId, organizationId, before) ?? (isPlanned ? now : undefined)) : now

    // An office that begins with people who have long come so tells them nothing.
    if (!then && !isRecent(bound!)) return

    const today = getFormattedDate()
    const askedOn = (held: typeof then, isBefore: boolean) => {
      if (!held?.ruleId || held.isSpared) return { isPlanned: false, on: () => nothing, dates: [] }
      const { ruleId } = held
      const termsId = (isBefore && versions[ruleId]) || whose.termsIdOf(ruleId)
      const { clockType } = termsOf(termsId)
      const plan = clockType === byShifts ? (isBefore && plans[ruleId]) || planOf(userId, ruleId) : {}
      return {
        isPlanned: clockType === byShifts,
        on: (date: string) => asked(date, termsId, plan[date]),
        dates: [...datesOf(today, termsId), ...Object.keys(plan)],
      }
    }
    const [is, was] = [askedOn(now, false), askedOn(then, true)]

    const near = dayAfter(today, horizon - 1)
    const until = place?.lastDay ?? '9999'

    const runs: Run[] = []
    let [isOpen, isFirstPlan, last] = [false, true, '']
    const look = (date: string) => {
      const [one, other] = [was.on(date), is.on(date)]
      const isOver = date === today && Math.max(one.ends, other.ends) <= minuteIn(date, Date.now())
      const run = runs.at(-1)
      if (isOver || (one.hours === other.hours && (!other.isRest || one.isRest))) {
        // Free weekends lie within a change.
        isOpen &&= !isPlanned && other === nothing
      } else if (!run?.goesOn || run.text !== other.text) {
        if (run && isOpen && run.text === other.text && last === dayAfter(date, -1)) run.last = date
        else runs.push({ text: other.text, first: date, last: date })
        isOpen = true
        isFirstPlan &&= one === unplanned
      }
      last = date
    }
    const all = [...new Set([...is.dates, ...was.dates])].filter(date => today <= date && date <= until).sort()
    for (const date of all) if (date <= near) look(date)
    const run = runs.at(-1)
    const isEndless = !isPlanned || run?.text === unplanned.text
    if (run && isOpen && isEndless && last === near && run.last >= dayAfter(run.first, 7)) run.goesOn = true
    for (const date of all) if (date > near) look(date)
    // Who comes to a team by shifts reads of those that are planned.
    const planned = was.isPlanned ? runs : runs.filter(({ text }) => text !== unplanned.text)
    return { runs: planned.length ? planned : runs, isPlanned, isFirstPlan, isNew: !then }
  }

  const titleOf = ({ runs, isPlanned, isFirstPlan, isNew }: NonNullable<ReturnType<typeof compare>>) => {
    if (!isPlanned) return isNew ? '您的打卡时间' : '您的打卡时间有变更'
    return isFirstPlan && runs.length > 1
      ? `${runText({ first: runs[0].first, last: runs.at(-1)!.last })}已排班`
      : isFirstPlan
        ? '您已排班'
        : '您的班次有变更'
  }

  /** By companies and people. */
  const recent = new Map<string, Change & { versions: Versions; linkId: RecordId; until: number }>()
  const tell = (change: Change, versions: Versions) => {
    const { userId, organizationId } = change
    const key = `${organizationId} ${userId}`
    const last = recent.get(key)
    const all = {
      ...change,
      whose: last?.whose ?? change.whose,
      plans: { ...change.plans, ...last?.plans },
      versions: { ...versions, ...last?.versions },
      // What a colleague has changed before is news.
      isOwn: change.isOwn && last?.isOwn !== false,
    }
    const found = compare(all, all.versions)
    if (!found?.runs.length) return void (last && notices.withdraw(last.linkId, [userId]))
    const { runs } = found
    const linkId = last?.linkId ?? nextId(store)
    const rows = runs.map((run): [string, string] => [runText(run), run.text])
    const tomorrow = dayAfter(getFormattedDate())
    const until = [tomorrow, ...runs.map(run => (run.goesOn ? run.first : run.last))].sort().at(-1)!
    const named = rows.slice(0, mostNamed).map(row => row.join(' '))
    notices.send(
      [userId],
      {
        typeCode: 'NOTICE',
        approvalType: noticeTypes.clock,
        operateType: reminderKinds.shifts,
        organizationId,
        name: `${titleOf(found)}：${named.join('，')}${rows.length > mostNamed ? ' …' : ''}`,
        params: rows.length > mostNamed ? { days: rows } : {},
        linkId,
        asks: !all.isOwn && runs[0].first <= tomorrow,
        // Who looks at another company is led here by its red number alone.
        isAnswer: staff.organizationsOf(userId).length > 1,
        until: readMoment(`${until} 23:59:59`).getTime(),
      },
      true,
    )
    recent.set(key, { ...all, linkId, until: Date.now() + patience })
  }
  const tellSome = resumableWork('hours that have changed', portion, (changes: Change[], versions: Versions) => {
    for (const [key, { until }] of recent) if (until < Date.now()) recent.delete(key)
    for (const change of changes) tell(change, versions)
  })

  const none = () => ({ people: new Map<string, Change>(), versions: {} as Versions })
  /** What the transaction under way has changed: told once, at its end. */
  let changed = none()
  const note = (
    userId: UserId,
    organizationId: OrganizationId,
    { byPlace, ...before }: Partial<Before> & Pick<RuleChange, 'byPlace'>,
  ) => {
    const key = `${organizationId} ${userId}`
    const last = changed.people.get(key)
    changed.people.set(key, {
      ...{ userId, organizationId },
      whose: last?.whose ?? before.whose,
      plans: { ...before.plans, ...last?.plans },
      isOwn: !byPlace && last?.isOwn !== false && accountLimits.asker() === userId,
    })
    store.lastly('hours that have changed', () => {
      const { people, versions } = changed
      changed = none()
      tellSome(nextId(store), [...people.values()], versions)
    })
  }
  const hoursIn = ({ clockShifts, specialDates, festivalHolidayNoClock }: RuleTerms) =>
    JSON.stringify([clockShifts, specialDates, festivalHolidayNoClock])
  whose.onChange(({ organizationId, userIds, whose: before, version, byPlace }) => {
    if (version) {
      const { ruleId, termsId } = version
      if (hoursIn(termsOf(termsId)) === hoursIn(termsOf(whose.termsIdOf(ruleId)))) return
      changed.versions[ruleId] ??= termsId
    }
    for (const userId of userIds) note(userId, organizationId, { whose: before, byPlace })
  })

  return {
    /** Somebody's shifts are about to be planned. */
    plans: (userId: UserId, { id, organizationId }: { id: number; organizationId: OrganizationId }) =>
      note(userId, organizationId, { plans: { [id]: planOf(userId, id) } }),
  }
}
