import type { UserId } from '~/model/records/ids'
import type { Day } from '~/model/rules/attendance/lateAndAbsent'
import {
  absences,
  car,
  departure,
  leave,
  outing,
  overtime,
  reclock,
  touchingDays,
  trip,
} from '~/model/rules/applicationTypes'
import { dayAfter, momentAt, wholeDay } from '~/model/rules/dayMinutes'
import { plainHours, type Time, timeOff } from '~/model/rules/attendance/leaveHours'
import { longestOvertime, reclockRefusal, reclockWaits } from '~/model/rules/attendance/missedPunches'
import { settingOf } from '~/model/rules/attendance/clockRuleSettings'
import { isStillIn } from '~/model/rules/attendance/presence'
import { formatDate, getFormattedDate, timestampToDateTimeString } from '~/model/rules/dates'
import { punched } from '~/model/rules/attendance/attendanceCodes'
import { passed, pending } from '~/model/rules/decisionStates'
import { isUnderWay } from '~/model/rules/underWay'
import { type Filed, paramOf, type Sent } from '../../core/decisions/applicationEffects'
import type { Office } from '../../core/office'
import { kind, type Stored } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import type { Days } from './workedDays'
import type { ExcuseRow, PunchRow } from './storedDays'
import type { Rules } from './storedRules'

/** In days: what one request may make the office judge. */
export const longest = 400

const momentOf = (application: Sent, code = 'clockAgainDate') => Number(paramOf(application, code))
/** The day whose shift a re-clock mends. */
const dayOf = (application: Sent) => application.clockDate ?? formatDate(new Date(momentOf(application)))
/** A re-clock is for a moment, kept with the day of its shift: a night ends on the next one. */
export const periodOf = (application: Sent) => {
  if (application.applicationType !== reclock)
    return { from: momentOf(application, 'startDate'), to: momentOf(application, 'endDate') }
  const moment = momentOf(application)
  const from = moment + momentAt(dayOf(application), 0) - momentAt(formatDate(new Date(moment)), 0)
  return { from, to: from }
}

/** Nobody is away for two reasons at once, nor works overtime twice or on leave. */
const excluding: Record<number, number[]> = {
  [leave]: [...absences, overtime],
  [trip]: absences,
  [outing]: absences,
  [overtime]: [leave, overtime],
}
/** What says how long it takes: of a car, too. */
const durations = ['duration', 'userCarDuration']

const meet = (one: Time, other: Time) => one.from < other.to && other.from < one.to
/** How such an application stands in the days. */
const excuseOf = (record: Stored<Filed>): Omit<ExcuseRow, 'hours'> => ({
  applicationId: record.id,
  userId: record.userId,
  organizationId: record.organizationId!,
  type: record.applicationType,
  ...periodOf(record),
})

/** A leave, trip, overtime or re-clock that has passed is part of the days it touches. */
export const bindApplications = ({ applicationEffects, store, staff }: Office, rules: Rules, days: Days) => {
  const applications = kind<Filed>(store, 'application')

  /** By the office's own count: nobody takes a day as an hour. */
  const hoursOf = (application: Sent) => {
    const { userId, organizationId, applicationType } = application
    const { from, to } = periodOf(application)
    if (applicationType !== leave) return String(plainHours(from, to))
    return organizationId ? days.formHours(userId, organizationId, { from, to }).toFixed(1) : undefined
  }
  const takenBy = (it: Filed) => {
    const period = periodOf(it)
    if (it.applicationType !== leave) return period
    return timeOff(period, days.dutiesBetween(it.userId, it.organizationId!, period) ?? [])
  }
  /** Of two that wait only one can pass. */
  const refuseOverlap = (application: Filed) => {
    const [{ from, to }, taken] = [periodOf(application), takenBy(application)]
    const { userId, organizationId } = application
    const isNew = !('id' in application)
    const status = isNew ? [pending, passed] : passed
    const other = store
      .asked(() =>
        applications.find({ userId, organizationId, status, applicationType: excluding[application.applicationType] }),
      )
      .find(it => {
        const period = periodOf(it)
        const ends = Math.min(period.to, it.endedAt ?? Infinity)
        const isOther = it.id !== (application as Partial<typeof it>).id && period.from < to && from < ends
        // Only of those that touch it the work of their days is asked.
        return isOther && meet(takenBy(it), taken)
      })
    if (!other) return
    const [start, end] = Object.values(periodOf(other)).map(moment => timestampToDateTimeString(moment, false))
    const text = `与${start}至${end}的${other.name}时间重叠`
    // Whoever files it can take back what isn't over.
    refuse(isNew && mayRecall(other, userId) ? `${text}，请先撤回该${other.name}` : text)
  }
  const fill = (application: Sent) => {
    if (periodOf(application).to - periodOf(application).from > longest * 86_400_000) return {}
    const hours = hoursOf(application)
    return hours === undefined
      ? {}
      : {
          params: application.params.map(param =>
            durations.includes(param.code) ? { ...param, value: hours } : param,
          ),
        }
  }
  applicationEffects.on(car, { fill })
  for (const type of [...absences, overtime])
    applicationEffects.on(type, {
      fill,
      check(application) {
        // Each day of it is judged anew when it passes.
        const { from, to } = periodOf(application)
        if (to - from > longest * 86_400_000) refuse(`时间跨度不能超过${longest}天`)
        refuseOverlap(application)
      },
      apply(record) {
        if (!record.organizationId) return
        const excuse = excuseOf(record)
        days.excuse({ ...excuse, hours: Number(hoursOf(record) ?? paramOf(record, 'duration')) || 0 })
        endAnew({ ...excuse, date: formatDate(new Date(excuse.from)) })
      },
    })
  /** Who filed it gives up what is still to come; whoever agreed last has until midnight; of what has begun HR decides, and of its own papers another one. */
  const mayRecall = (record: Stored<Filed>, by: UserId) => {
    const { from, to } = periodOf(record)
    if (record.userId === by && to > Date.now() && !record.endedAt) return true
    const agreed = record.steps.filter(({ isCopy, result }) => !isCopy && result === passed)
    const last = agreed.toSorted((one, other) => (one.time ?? '').localeCompare(other.time ?? '')).at(-1)
    if (last?.userId === by && last.time?.startsWith(getFormattedDate())) return true
    const personnel = staff.inCharge(record.organizationId!, 'ROLE_PERSONNEL_MANAGER')
    const isOther = by !== record.userId || personnel.every(userId => userId === by)
    return from < Date.now() && personnel.includes(by) && isOther
  }
  const endAt = (record: Stored<Filed>, moment: number) => {
    const value = String(Math.floor(moment / 60_000) * 60_000)
    const left = {
      ...record,
      params: record.params.map(param => (param.code === 'endDate' ? { ...param, value } : param)),
    }
    const { params } = { ...left, ...fill(left) }
    days.touchPaper(excuseOf(record))
    days.excuse({ ...excuseOf(left), hours: Number(hoursOf(left)) || 0 })
    return { params, endedAt: record.endedAt ?? Date.now() }
  }
  /** None where they needn't clock: no press tells when they came. */
  const clockedOn = ({ userId, organizationId }: Filed, date: string) =>
    days.asked(userId, organizationId!, { from: date, to: date })(date).duty?.spans ?? []
  /**
   * Leave that is taken back ends when they came that day, or at once if they were there before it began. Until something
   * tells of that it ends with the day: nobody misses the hours of a day that they were granted.
   */
  const endOfLeave = (record: Stored<Filed>, endedAt = Date.now()) => {
    const { id, userId, organizationId } = record
    const [{ from, to }, date] = [periodOf(record), formatDate(new Date(endedAt))]
    const spans = clockedOn(record, date)
    if (!spans.length) return endedAt
    const over = momentAt(date, Math.max(...spans.map(({ out }) => out)))
    /** Who first clocks when work is over has been there since they took it back. */
    const since = (came: number) => Math.min(to, came < over ? came : endedAt)
    const pressed = days.punchesOf(userId, organizationId!, date).map(({ time }) => time)
    const [first] = pressed
    if (first > from) return since(first)
    /** What they have filed since for the rest of it. */
    const others = days
      .excusesOf(userId, organizationId!, date)
      .flatMap(it => (it.applicationId !== id && endedAt <= it.from && it.from < to ? it.from : []))
    const next = pressed.find(time => time >= endedAt)
    // Who had clocked out comes back with the next press; all others were there.
    if (isStillIn(pressed.filter(time => time < endedAt)) && (next ?? others.length)) return endedAt
    return Math.min(next ? since(next) : to, Math.max(momentAt(date, wholeDay), over), ...others)
  }
  /** Something has become known of a day on which they may have taken leave back. */
  const endAnew = ({ userId, organizationId, date }: Pick<PunchRow, 'userId' | 'organizationId' | 'date'>) => {
    for (const { applicationId, type } of days.excusesOf(userId, organizationId, date)) {
      const record = type === leave ? applications.get(applicationId) : undefined
      if (record?.endedAt && formatDate(new Date(record.endedAt)) === date)
        applications.change(record.id, endAt(record, endOfLeave(record, record.endedAt)))
    }
  }
  const takeBack = (record: Stored<Filed>) =>
    isUnderWay(record, Date.now())
      ? endAt(record, record.applicationType === leave ? endOfLeave(record) : Date.now())
      : days.unexcuse(excuseOf(record))
  for (const type of touchingDays)
    applicationEffects.on(type, {
      mayRecall: (record, by) => !!record.organizationId && mayRecall(record, by),
      recall: record => () => takeBack(record),
    })
  applicationEffects.on(leave, {
    endsAtOnce: record => !clockedOn(record, getFormattedDate()).length,
    countedHours: record => (record.organizationId ? days.leaveHours(excuseOf(record)) : undefined),
  })
  days.onPress(endAnew)

  const sideOf = (application: Sent) => (paramOf(application, 'repairType') === '1' ? 1 : 0)
  /** What may be mended: 1 missing or absent, 2 late, 3 early, 4 else. */
  const faultOf = (day: Day | undefined, application: Sent) => {
    const detail = day?.details.find(
      ({ span }) => !application.clockTimeIntervalId || Number(span.id) === application.clockTimeIntervalId,
    )
    const result = detail && (sideOf(application) ? detail.in : detail.out).result
    const faults = { [punched.late]: 2, [punched.early]: 3, [punched.elsewhere]: 4, [punched.missing]: 1 }
    return faults[result as keyof typeof faults]
  }
  applicationEffects.on(departure, {
    isUnderWay: ({ userId, organizationId }) => !!organizationId && days.isStillAtWork(userId, organizationId),
  })
  applicationEffects.on(reclock, {
    fill(application) {
      const { userId, organizationId } = application
      const [date, before] = [0, -1].map(step => dayAfter(formatDate(new Date(momentOf(application))), step))
      const night = !organizationId || sideOf(application) ? undefined : days.of(userId, organizationId, before)
      const isOfNight =
        night?.details.some(
          ({ span }) =>
            Number(span.id) === application.clockTimeIntervalId &&
            momentOf(application) < momentAt(before, span.out + longestOvertime),
        ) && faultOf(night, application)
      return { clockDate: isOfNight ? before : date }
    },
    check(application) {
      // Once filed in time it may pass later.
      if ('id' in application || !application.organizationId) return
      const { userId, organizationId } = application
      const date = dayOf(application)
      // By the rule under which that day was, with what it says of re-clocks now.
      const then = days.termsOn(userId, organizationId, date)
      const rule = then ? days.ruleThen(then.id) : rules.forPerson(userId, organizationId).commute
      const filed = applications
        .find({ userId, applicationType: reclock })
        .filter(
          other =>
            other.status < 2 &&
            other.organizationId === organizationId &&
            dayOf(other).slice(0, 7) === date.slice(0, 7),
        )
      const refused = reclockRefusal(rule, date, { filed: filed.length, now: Date.now() })
      if (refused) refuse(refused)
      if (
        filed.some(
          other =>
            other.status === pending &&
            dayOf(other) === date &&
            sideOf(other) === sideOf(application) &&
            other.clockTimeIntervalId === application.clockTimeIntervalId,
        )
      )
        refuse(reclockWaits)
      const fault = faultOf(
        days.of(userId, organizationId, date) ?? days.lost(userId, organizationId, date),
        application,
      )
      if (!fault || !settingOf(rule!, 'SPULLY_CLOCK_IN_TYPE').split(',').includes(String(fault)))
        refuse('该异常类型不支持补卡')
    },
    apply(record) {
      if (record.organizationId)
        days.excuse({
          ...excuseOf(record),
          side: sideOf(record),
          spanId: record.clockTimeIntervalId,
          hours: 0,
        })
    },
  })
  return applications
}
