/*
 * Answers the attendance routes with rows of days and with lists of punches. Where other people's
 * data may be asked for, maySee either refuses the whole request or hands back a test for single
 * days of single people, which then filters rows or punches. Rows are built person by person and
 * day by day from the worked-out day, the excuses that touch it and the applications that still
 * wait. The handlers for a single punch and for one person's punches settle that person before
 * they read. Nothing is kept here between requests: days, applications, rules and office hold the
 * state.
 */
import { attendanceApi } from '~/model/api'
import { attendanceBodies } from '~/model/bodies/attendance'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { reclock, touchingDays } from '~/model/rules/applicationTypes'
import { outOfOffice } from '~/model/rules/attendance/clockTypes'
import { isExtraSpan } from '~/model/rules/attendance/requiredWork'
import { dayAfter, momentAt, timeText } from '~/model/rules/dayMinutes'
import type { DayDetail, Side } from '~/model/rules/attendance/lateAndAbsent'
import { getFormattedDate, timestampToDateTimeString } from '~/model/rules/dates'
import { punched } from '~/model/rules/attendance/attendanceCodes'
import { ended, pending, withdrawn } from '~/model/rules/decisionStates'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { pageOf } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { type bindApplications, longest, periodOf } from './leaveAndOvertime'
import { dayKey, hasPartIn, type PunchRow } from './storedDays'
import { followedBy } from './followedDays'
import type { Days } from './workedDays'
import type { Rules } from './storedRules'

const textOf = (time: number | undefined) => (time === undefined ? undefined : timestampToDateTimeString(time))

/** The days of a query, today without one. */
export const datesOf = ({ startDate, endDate }: { startDate?: string; endDate?: string }, last = '9999') => {
  // A text with a time of day is cut to its date, so "2024-05-01 08:00:00" becomes "2024-05-01"
  // and can be compared as text below.
  const [from, to] = [startDate ?? getFormattedDate(), endDate ?? getFormattedDate()].map(text => text.slice(0, 10))
  const dates: string[] = []
  // A range that ends before it starts gives an empty list, which callers have to expect. push
  // returns the new length, so a range that is too long is refused at the first day over the
  // limit, before the rest is built.
  for (let date = from; date <= to && date <= last; date = dayAfter(date))
    if (dates.push(date) > longest) refuse('日期范围过大，请减少天数')
  return dates
}

/** Days and punches as the phone lists them, of oneself or of those whom one follows. */
export const serveRecords = (
  { office, serve }: FeatureContext,
  applications: ReturnType<typeof bindApplications>,
  rules: Rules,
  days: Days,
) => {
  /** Refuses people whom they don't follow; answers which days of the others they do. */
  const maySee = ({ user, here }: Pick<Asked, 'user' | 'here'>, userIds: UserId[], dates: string[]) => {
    // One's own id needs no following, so a request for oneself alone passes without asking
    // followedBy.
    const others = userIds.filter(id => id !== user.id)
    if (!others.length || !dates.length) return () => true
    const followed = followedBy({ staff: office.staff, days }, user.id, here(), { from: dates[0], to: dates.at(-1)! })
    // One person who isn't followed refuses the request for everybody in it; it isn't shortened to
    // the others.
    if (!followed || !others.every(followed.has)) return refuse('权限不足', codes.noRight)
    // Days on which a followed person counts as elsewhere are not refused: the caller drops them
    // from its list.
    return ({ userId, date }: { userId: UserId; date: string }) => !followed.elsewhere.has(dayKey(userId, date))
  }

  /** What still waits excuses nothing, but its days show it. */
  const waitingOf = (userId: UserId, organizationId: OrganizationId) =>
    applications
      .find({ userId, organizationId, status: pending, applicationType: touchingDays })
      .map(record => ({ applicationId: record.id, ...periodOf(record) }))

  // Takes ids that may repeat, since the same application can be filed under several headings. An
  // id without a record, or one that was withdrawn or ended, leaves no entry.
  const recordsOf = (ids: Iterable<number>) =>
    [...new Set(ids)].flatMap(id => {
      const record = applications.get(id)
      if (!record || [withdrawn, ended].includes(record.status)) return []
      // These four fields are taken out so that the rest, which is spread into the answer, doesn't
      // carry them to the phone.
      const { turn: _, acted: __, copied: ___, steps: ____, ...shown } = record
      const applicant = office.staff.accounts.get(record.userId)
      return [
        {
          ...shown,
          auditId: record.auditProcessId,
          creatorName: applicant?.name ?? '',
          creatorAvatar: applicant?.avatar ?? '',
        },
      ]
    })

  /** The day as lists show it; undefined where there is nothing to tell. */
  const rowOf = (
    userId: UserId,
    organizationId: OrganizationId,
    date: string,
    waiting: ReturnType<typeof waitingOf>,
  ) => {
    const day = days.of(userId, organizationId, date)
    const isThen = (it: { from: number; to: number }) => hasPartIn(it, date)
    const touching = days.excusesOf(userId, organizationId, date).filter(isThen)
    // Both kinds are listed on the row, but the spans further down take theirs from touching
    // alone, so a waiting application shows on the day and under no span.
    const filed = [...touching, ...waiting.filter(isThen)].map(({ applicationId }) => applicationId)
    // Who had no rule for some days finds them here, to mend them; nobody counts them.
    const shown =
      day ?? (days.hasDaysBefore(userId, organizationId, date) ? days.lost(userId, organizationId, date) : undefined)
    // A day off, or one whose first span is an extra one, expects nobody. Its spans are shown only
    // if somebody clocked at one of them.
    const isFree = !!shown?.duty.isOff || isExtraSpan(shown?.duty.spans[0]?.id)
    const hasCome = !!shown?.details.some(it => it.in.time ?? it.out.time)
    const details = isFree && !hasCome ? [] : (shown?.details ?? [])
    // A free day without punches still gets a row if an application touches it; its
    // attendanceDetails are then empty.
    if (!details.length && !filed.length) return
    const { commute } = rules.forPerson(userId, organizationId)
    // By its name of then: it may have another one this year.
    const rule = day ? (days.day(userId, organizationId, date)?.terms ?? days.ruleThen(day.duty.ruleId)) : commute
    // The keys are put together from the name: 'In' gives clockInTime, clockInResult,
    // outScopeClockInResult and clockInId.
    const side = ({ time, result, scope, id }: Side, name: 'In' | 'Out') => ({
      [`clock${name}Time`]: textOf(time),
      [`clock${name}Result`]: result,
      [`outScopeClock${name}Result`]: scope,
      [`clock${name}Id`]: id,
    })
    // A reclock without a span goes to each span of the day, one with a span to that span only;
    // Number lets "12" match 12. Anything else has to overlap the span, and ends that merely meet
    // don't count: leave from 12:00 to 13:00 belongs neither to a span of 09:00 to 12:00 nor to
    // one of 13:00 to 18:00.
    const detail = ({ span, in: first, out: last }: DayDetail) => ({
      timeIntervalId: span.id,
      standardDate: date,
      standardClockInTime: timeText(span.in),
      standardClockOutTime: timeText(span.out),
      ...side(first, 'In'),
      ...side(last, 'Out'),
      applicationVos: recordsOf(
        touching
          .filter(({ type, from, to, spanId }) =>
            type === reclock
              ? !spanId || Number(spanId) === Number(span.id)
              : from < momentAt(date, span.out) && to > momentAt(date, span.in),
          )
          .map(({ applicationId }) => applicationId),
      ),
    })
    // isNormal and detail come from day and not from shown. A day that had no rule therefore has
    // its spans listed, but isNormal stays undefined and detail empty.
    return {
      userId,
      attendanceDate: date,
      clockType: day?.duty.clockType ?? commute?.clockType,
      ruleId: rule?.id,
      ruleName: rule?.name ?? '',
      isNormal: day?.isNormal,
      detail: day?.detail ?? [],
      attendanceDetails: details.map(detail),
      applicationVos: recordsOf(filed),
    }
  }
  const rowsOf = (
    userIds: UserId[],
    organizationId: OrganizationId,
    query: Parameters<typeof datesOf>[0] & Parameters<typeof pageOf>[1],
    { isSeen = () => true }: { isSeen?: ReturnType<typeof maySee> } = {},
  ) => {
    const today = getFormattedDate()
    // The list stops at tomorrow however far the query reaches: asked on 10 May for all of May, it
    // ends with 11 May.
    const dates = datesOf(query, dayAfter(today))
    // Each person and day is worked out by itself, so their product is limited before the work
    // starts. Twenty people can be asked for up to half of longest days each.
    if (userIds.length * dates.length > 10 * longest) refuse('查询范围过大，请减少人员或天数')
    // What waits is looked up once per person and handed to each of their days.
    const found = userIds.flatMap(id => {
      const waiting = waitingOf(id, organizationId)
      // Tomorrow counts once it was clocked, this evening.
      return dates
        .filter(
          date => isSeen({ userId: id, date }) && (date <= today || days.punchesOf(id, organizationId, date).length),
        )
        .flatMap(date => rowOf(id, organizationId, date, waiting) ?? [])
    })
    // Paging has to come last, as only rowOf tells whether a day has a row at all. Without a page
    // size, any page number in the query is dropped too.
    return pageOf(found, query.pageSize ? query : { pageSize: -1 })
  }

  /** A punch as the phone shows it, with what it came to. */
  const punchRecord = (punch: PunchRow) => {
    const { id, userId, organizationId, date, time, side, scope, lat, lon, address } = punch
    const details = side === null ? [] : (days.of(userId, organizationId, date)?.details ?? [])
    // A punch that stands at neither end of a span isn't found here. It then shows as normal, with
    // the scope stored on itself.
    const found = details.flatMap(detail => [detail.in, detail.out]).find(other => other.id === id)
    const range = found?.scope ?? scope
    return {
      id,
      userId,
      result: found?.result ?? punched.normal,
      clockDirection: side ?? undefined,
      outScopeResult: range,
      inScopeResult: range,
      createTime: textOf(time),
      clockDate: date,
      lat,
      lon,
      address,
    }
  }
  const punchList = (punches: PunchRow[], query: Parameters<typeof pageOf>[1]) => {
    // Cut into pages first, so that days are worked out only for the punches on this page, while
    // total still counts them all.
    const { records, total } = pageOf(punches, query.pageSize ? query : { pageSize: -1 })
    return { records: records.map(punchRecord), total }
  }

  serve(attendanceApi, attendanceBodies, {
    getRecord({ params, user, here }) {
      const punch = days.punch(params.id) ?? refuse('打卡记录不存在', codes.notFound)
      // A punch of another organization gets the same answer as one that doesn't exist.
      if (punch.organizationId !== here()) refuse('打卡记录不存在', codes.notFound)
      // maySee itself refuses people who aren't followed; the test it returns still has to be put
      // to this punch, for a day spent elsewhere.
      if (!maySee({ user, here }, [punch.userId], [punch.date])(punch)) refuse('权限不足', codes.noRight)
      days.settle(punch.userId)
      // Read again by its id, because the row fetched above dates from before the settling.
      return punchRecord(days.punch(punch.id)!)
    },
    getAttendanceRecordMe: ({ query, user, here }) => rowsOf([user.id], here(), query),
    getAttendanceRecord(asked) {
      const userIds = asked.query.userIds.length ? asked.query.userIds : [asked.user.id]
      // This range isn't cut at tomorrow as the one in rowsOf is, so following is checked for all
      // the days asked for.
      const isSeen = maySee(asked, userIds, datesOf(asked.query))
      return rowsOf(userIds, asked.here(), asked.query, { isSeen })
    },
    getAttendanceRecordListMe(asked) {
      const userId = asked.query.userId ?? asked.user.id
      const dates = datesOf(asked.query)
      const isSeen = maySee(asked, [userId], dates)
      // Which way a press went may be another one since a rule was mended.
      days.settle(userId)
      const punches = dates.length ? days.punchesOf(userId, asked.here(), dates[0], { to: dates.at(-1) }) : []
      // Both sides are compared as yes or no: asking for outOfOffice gives just those punches, and
      // any other clockType, or none, gives all the rest.
      return punchList(
        punches.filter(it => isSeen(it) && (it.clockType === outOfOffice) === (asked.query.clockType === outOfOffice)),
        asked.query,
      )
    },
    getAttendanceRecordList(asked) {
      const userIds = asked.query.userIds.length ? asked.query.userIds : [asked.user.id]
      const dates = datesOf(asked.query)
      const isSeen = maySee(asked, userIds, dates)
      // Without dates there is no first or last day to search between, so the list is empty and
      // nothing is looked up.
      return punchList(
        dates.length
          ? days.punchesOutside(asked.here(), { from: dates[0], to: dates.at(-1)!, userIds }).filter(isSeen)
          : [],
        asked.query,
      )
    },
  })
  return { punchRecord }
}
export type Records = ReturnType<typeof serveRecords>
