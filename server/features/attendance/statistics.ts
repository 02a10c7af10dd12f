import { type output, z } from 'zod'
import { attendanceApi } from '~/model/api'
import { get, service } from '~/model/api/service'
import { attendanceBodies } from '~/model/bodies/attendance'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { count, ids, moment } from '~/model/records/wire'
import { countedAsLeave, leave, reclock } from '~/model/rules/applicationTypes'
import { dayAfter, momentAt, timeText } from '~/model/rules/dayMinutes'
import type { Day, DayDetail } from '~/model/rules/attendance/lateAndAbsent'
import { formatDate, getFormattedDate, timestampToDateTimeString } from '~/model/rules/dates'
import { dayFaults, dayStates, punched, scopes } from '~/model/rules/attendance/attendanceCodes'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { inTurns } from '../../core/jobs/inTurns'
import { file } from '../../core/requests/replies'
import { peopleAt } from '../../core/people/whoWorksWhere'
import { codes, refuse } from '../../core/refusal'
import { dayKey, type ExcuseRow, type Followed, hasPartIn, keysOf, notElsewhere } from './storedDays'
import type { Days } from './workedDays'
import { attendanceSheet } from './exportedSheet'
import { daySums, sumsOf } from './daySums'
import { followedBy } from './followedDays'
import { notClockedYet } from './notClockedYet'

/** The phone fetches sheets without the app's headers. */
const sheets = service()({ team: get('attendance/export', 'query'), own: get('attendance/export/me', 'query') })
const sheetQuery = z.object({ startDate: moment, endDate: moment, userIds: ids, result: count(1, 3) })

type Range = { startDate?: string; endDate?: string }
type Who = Pick<Asked, 'user' | 'here'> & { query: Range }

/** What an interval lacks, by the codes of a day. */
const faultsOf = ({ in: first, out: last }: DayDetail, { detail }: Day) => {
  const isKnown = (result: number) => detail.some(entry => entry.result === result)
  const missing = [first, last].filter(side => side.result === punched.missing).length
  const outside = isKnown(dayFaults.other)
    ? [first, last].filter(side => side.scope === scopes.abnormal && side.result !== undefined).length
    : 0
  return [
    { result: dayFaults.late, time: Number(first.result === punched.late), duration: first.minutes },
    {
      result: dayFaults.early,
      time: Number(last.result === punched.early && isKnown(dayFaults.early)),
      duration: last.minutes,
    },
    { result: dayFaults.missing, time: isKnown(dayFaults.missing) ? missing : 0, duration: 0 },
    { result: dayFaults.other, time: outside, duration: 0 },
  ].filter(({ time }) => time)
}
const hours = (minutes: number) => Math.round((minutes / 60) * 100) / 100
const textOf = (time: number | undefined) => (time === undefined ? undefined : timestampToDateTimeString(time))

/** How people came and went: one's own days, and those of the people one manages. */
export const serveStatistics = ({ office, serve }: FeatureContext, days: Days) => {
  const { staff } = office
  const { query: sql } = office.store

  const rangeOf = ({ startDate, endDate }: Range) => {
    const [from, to] = [startDate, endDate].map(text => text?.slice(0, 10) ?? getFormattedDate())
    if (to > dayAfter(from, 400)) refuse('日期范围过大，请减少天数')
    return { from, to }
  }

  const team = async ({ user, here, query }: Who) => {
    await days.settleAll()
    const organizationId = here()
    const followed =
      followedBy({ staff, days }, user.id, organizationId, rangeOf(query)) ?? refuse('权限不足', codes.noRight)
    return { organizationId, followed, has: followed.has }
  }
  /** Somebody's own figures, or those of one of their people. */
  const one = async (asked: Who, userId = asked.user.id) => {
    const organizationId = asked.here()
    days.settle(userId)
    if (userId === asked.user.id)
      return { userId, organizationId, followed: { ...rangeOf(asked.query), elsewhere: new Set<string>() } }
    const { has, followed } = await team(asked)
    if (!has(userId)) refuse('权限不足', codes.noRight)
    return { userId, organizationId, followed }
  }

  const personOf = (clockUserId: UserId) => {
    const { name = '', avatar = '' } = staff.accounts.get(clockUserId) ?? {}
    return { clockUserId, clockUserName: name, clockUserAvatar: avatar }
  }

  /** Everybody's lines say who is meant: two may share a name. */
  const told = <Row extends { userId: UserId }>(organizationId: OrganizationId, rows: Row[]) => {
    const names = new Map(
      peopleAt(staff, organizationId)
        .named(new Set(rows.map(({ userId }) => userId)))
        .map(({ userId, departmentName }) => [userId, departmentName]),
    )
    return rows.map(({ userId, ...row }) => ({ ...personOf(userId), departmentName: names.get(userId) ?? '', ...row }))
  }

  /** Many days of many people are read where nobody waits for them. */
  const teamSums = async (organizationId: OrganizationId, followed: Followed) => {
    const { from, to } = followed
    const amount = (1 + (momentAt(to, 0) - momentAt(from, 0)) / 86_400_000) * staff.people(organizationId).length
    return amount > 10_000
      ? office.inReadThread(daySums, { organizationId, from, to, elsewhere: keysOf(followed) })
      : daySums.work(office.store, { organizationId, from, to, elsewhere: keysOf(followed) })
  }

  /** Of one day, also whoever hasn't come yet: a month tells of days that are written down. */
  const missingOf = async ({ organizationId, has, followed }: Awaited<ReturnType<typeof team>>) =>
    followed.from === followed.to
      ? notClockedYet(days, organizationId, [...peopleAt(staff, organizationId).here.keys()].filter(has), followed)
      : []

  const kinds = [
    { result: dayFaults.late, key: 'lateCLock', times: 'late', minutes: 'lateMinutes' },
    { result: dayFaults.early, key: 'eralyClock', times: 'early', minutes: 'earlyMinutes' },
    { result: dayFaults.missing, key: 'lackClock', times: 'lack', minutes: undefined },
    { result: dayFaults.absent, key: 'absenteeism', times: 'absent', minutes: 'absentMinutes' },
    { result: dayFaults.other, key: 'others', times: 'other', minutes: undefined },
  ] as const

  /** Hours of an application in this time; its own figure when all of it lies there. Leave takes work, the others every hour. */
  const hoursIn = (excuse: ExcuseRow, { from: first, to: last, elsewhere }: Followed) => {
    const { userId, type, from, to, hours } = excuse
    if (type === leave)
      return days.leaveHours(excuse, { from: first, to: last }, date => !elsewhere.has(dayKey(userId, date)))
    const part = Math.min(to, momentAt(last, 1440)) - Math.max(from, momentAt(first, 0))
    return part === to - from ? hours : Math.round((hours * Math.max(0, part) * 10) / (to - from)) / 10
  }
  /** The day on which a list names it. */
  const dateOf = (it: ExcuseRow, { from, to }: Followed) => {
    const first = formatDate(new Date(it.from))
    return first < from ? from : first > to ? to : first
  }
  /** Leave belongs to the days of which it takes work, also to that of a night whose end it takes: it has no part in free days on which it goes on. */
  const isOf = (it: ExcuseRow, followed: Followed) =>
    (it.type === leave && !!hoursIn(it, followed)) ||
    (hasPartIn(it, followed.from, followed.to) &&
      !followed.elsewhere.has(dayKey(it.userId, dateOf(it, followed))) &&
      !(it.type === leave && days.leaveHours(it)))
  const excusesOf = (userId: UserId, organizationId: OrganizationId, followed: Followed) =>
    days
      .excusesIn(organizationId, { from: followed.from, to: dayAfter(followed.to), userId })
      .filter(it => isOf(it, followed))
  /** Over the holidays half a company is on leave: others have their turns in between. */
  const teamExcuses = ({ organizationId, has, followed }: Awaited<ReturnType<typeof team>>) => {
    const found = days.excusesIn(organizationId, { from: followed.from, to: dayAfter(followed.to) })
    return inTurns('who was on leave', found, 30, some =>
      some.filter(it => has(it.userId) && countedAsLeave.includes(it.type) && isOf(it, followed)),
    )
  }

  const sheet = async (
    by: UserId,
    organizationId: OrganizationId,
    { result = 1, userIds }: output<typeof sheetQuery>,
    followed: Followed,
  ) => {
    const { from, to } = followed
    // Five thousand people for a month; more than that the reading thread can't hold.
    if (userIds.length * (momentAt(to, 0) - momentAt(from, 0)) > 200_000 * 86_400_000)
      refuse('导出范围过大，请减少人员或天数')
    const missing = await notClockedYet(days, organizationId, userIds, followed)
    return file(
      `考勤报表${from}至${to}.xlsx`,
      office.inReadThread(
        attendanceSheet,
        { organizationId, from, to, userIds, result, missing, elsewhere: followed.elsewhere },
        by,
      ),
    )
  }
  serve(
    sheets,
    { team: sheetQuery, own: sheetQuery },
    {
      async team(asked) {
        const { organizationId, has, followed } = await team(asked)
        if (!asked.query.userIds.length) refuse('请选择导出人员')
        // "All" of the picker is the whole company.
        const userIds = asked.query.userIds.filter(has)
        if (!userIds.length) refuse('所选成员不在您管理的部门', codes.noRight)
        return sheet(asked.user.id, organizationId, { ...asked.query, userIds }, followed)
      },
      async own(asked) {
        const { userId, organizationId, followed } = await one(asked)
        return sheet(userId, organizationId, { ...asked.query, userIds: [userId] }, followed)
      },
    },
  )

  serve(attendanceApi, attendanceBodies, {
    /** Whose days a sheet may still tell, though they aren't in the address book any more. */
    async getLeavers(asked) {
      const { organizationId, has } = await team(asked)
      const { here } = peopleAt(staff, organizationId)
      return days
        .peopleIn(organizationId, rangeOf(asked.query))
        .filter(userId => !here.has(userId) && has(userId))
        .map(userId => ({
          userId,
          name: `${staff.accounts.get(userId)?.name ?? ''}${staff.isActive(userId) ? '' : '（账号已停用）'}`,
        }))
    },

    async getAbnormal(asked) {
      const { userId, organizationId, followed } = await one(asked, asked.query.userId)
      const { from, to } = followed
      const [found] = sumsOf(office.store, { organizationId, from, to, userId, elsewhere: keysOf(followed) })
      // A day that runs well so far is no fault.
      return {
        normal: (found?.normal ?? 0) + (found?.running ?? 0),
        abnormal: found?.abnormal ?? 0,
        ...Object.fromEntries(kinds.map(({ key, times }) => [key, found?.[times] ?? 0])),
      }
    },
    async getAbnormalAll(asked) {
      const whose = await team(asked)
      const { organizationId, has, followed } = whose
      const found = (await teamSums(organizationId, followed)).filter(({ userId }) => has(userId))
      const notClocked = (await missingOf(whose)).length
      const abnormal = found.filter(person => person.abnormal).length
      return {
        normal: found.length - abnormal,
        abnormal: abnormal + notClocked,
        notClocked,
        ...Object.fromEntries(kinds.map(({ key, times }) => [key, found.filter(person => person[times]).length])),
      }
    },

    /** A line for each interval of each day; an absent day is one. */
    async getStatisticStaff(asked) {
      const { userId, organizationId, followed } = await one(asked, asked.query.userId)
      const person = personOf(userId)
      return [...days.kept(userId, organizationId, followed)].flatMap(({ day, terms }) => {
        const { duty, details, isNormal } = day
        if (followed.elsewhere.has(dayKey(userId, duty.date))) return []
        const isAbsent = day.detail.some(({ result }) => result === dayFaults.absent)
        const ruleCommutingVo = { name: (terms ?? days.ruleThen(duty.ruleId))?.name ?? '' }
        return (isAbsent ? details.slice(0, 1) : details).map(it => {
          const detail = isAbsent ? day.detail : faultsOf(it, day)
          return {
            ...person,
            clockDate: duty.date,
            standardDate: duty.date,
            standardClockInTime: timeText(it.span.in),
            standardClockOutTime: timeText(isAbsent ? details.at(-1)!.span.out : it.span.out),
            clockInTime: textOf(it.in.time),
            clockOutTime: textOf(it.out.time),
            // With it the page mends the clock-out: also where nobody had to clock in.
            curClockInTime: textOf(
              it.in.time ?? (it.in.result === punched.notNeeded ? momentAt(duty.date, it.span.in) : undefined),
            ),
            clockTimeIntervalId: it.span.id,
            ...(isAbsent && details.length > 1 ? { lastTimeIntervalId: details.at(-1)!.span.id } : {}),
            isNormal: detail.length
              ? dayStates.wrong
              : isNormal === dayStates.unsettled
                ? dayStates.unsettled
                : dayStates.normal,
            clockType: duty.clockType,
            ruleId: duty.ruleId,
            ruleCommutingVo,
            detail,
          }
        })
      })
    },
    async getStatisticStaffAll(asked) {
      const whose = await team(asked)
      const { organizationId, has, followed } = whose
      const { from, to } = followed
      const sums = (await teamSums(organizationId, followed)).filter(({ userId }) => has(userId))
      const missing = (await missingOf(whose)).map(({ userId, day: { duty } }) => ({
        userId,
        clockDate: from,
        standardDate: from,
        isNormal: dayStates.unsettled,
        notClocked: true,
        clockType: duty.clockType,
        ruleId: duty.ruleId,
        ruleCommutingVo: { name: days.ruleThen(duty.ruleId)?.name ?? '' },
        detail: [],
      }))
      // Each rule by its last name of that time, as the days of one person tell it: those of all are too many.
      const latest = sums.toSorted((one, other) => one.lastDay.localeCompare(other.lastDay))
      const rules = new Map(
        [...new Map(latest.map(({ ruleId, userId }) => [ruleId, userId]))].map(([id, userId]) => [
          id,
          days.termsIn(id, { userId, organizationId, from, to }) ?? days.ruleThen(id),
        ]),
      )
      return told(organizationId, [
        ...missing,
        ...sums.map(found => {
          const rule = rules.get(found.ruleId)
          return {
            userId: found.userId,
            clockDate: from,
            standardDate: from,
            isNormal: found.abnormal ? 0 : found.normal ? 1 : 2,
            clockType: rule?.clockType,
            ruleId: found.ruleId,
            ruleCommutingVo: rule && { name: rule.name },
            detail: kinds
              .filter(({ times }) => found[times])
              .map(({ result, times, minutes }) => ({
                result,
                time: found[times],
                duration: minutes ? found[minutes] : 0,
              })),
          }
        }),
      ])
    },

    async getAttendanceList(asked) {
      const { userId, organizationId, followed } = await one(asked, asked.query.userId)
      const found = excusesOf(userId, organizationId, followed)
      return countedAsLeave.map(attandanceType => ({
        attandanceType,
        time: found.filter(({ type }) => type === attandanceType).length,
      }))
    },
    async getAttendanceListAll(asked) {
      const found = await teamExcuses(await team(asked))
      return countedAsLeave.map(attandanceType => ({
        attandanceType,
        popleNumber: new Set(found.filter(({ type }) => type === attandanceType).map(({ userId }) => userId)).size,
      }))
    },
    async getAttendance(asked) {
      const { userId, organizationId, followed } = await one(asked, asked.query.userIds[0])
      const { attendanceType } = asked.query
      return excusesOf(userId, organizationId, followed)
        .filter(
          ({ type }) => countedAsLeave.includes(type) && (!attendanceType.length || attendanceType.includes(type)),
        )
        .map(it => ({
          attandanceDate: dateOf(it, followed),
          attandanceType: it.type,
          ...(it.type === reclock ? { time: 1 } : { duration: hoursIn(it, followed) }),
        }))
    },
    async getAttendanceAll(asked) {
      const { attendanceType } = asked.query
      const whose = await team(asked)
      const wanted = (await teamExcuses(whose)).filter(
        ({ type }) => !attendanceType.length || attendanceType.includes(type),
      )
      const taken = await inTurns('the hours of leave', wanted, 10, some =>
        some.map(it => ({ userId: it.userId, type: it.type, hours: hoursIn(it, whose.followed) })),
      )
      const found = new Map<string, { userId: UserId; type: number; totalDuration: number; totalTime: number }>()
      for (const { userId, type, hours } of taken) {
        const key = `${userId} ${type}`
        const { totalDuration, totalTime } = found.get(key) ?? { totalDuration: 0, totalTime: 0 }
        found.set(key, {
          userId,
          type,
          totalDuration: Math.round((totalDuration + hours) * 10) / 10,
          totalTime: totalTime + 1,
        })
      }
      return told(asked.here(), [...found.values()]).map(
        ({ clockUserId, clockUserName, clockUserAvatar, type, ...more }) => ({
          applicationUserId: clockUserId,
          applicationUserName: clockUserName,
          applicationUserAvatar: clockUserAvatar,
          attandanceType: type,
          attendanceType: type,
          ...more,
        }),
      )
    },

    async getOvertimeTotal(asked) {
      const { userId, organizationId, followed } = await one(asked, asked.query.userId)
      const { from, to } = followed
      const { minutes } = sql<{ minutes: number | null }>(
        `SELECT sum(minutes) minutes FROM overtime WHERE userId = ? AND date >= ? AND date <= ? AND +organizationId = ? AND ${notElsewhere}`,
      ).get(userId, from, to, organizationId, keysOf(followed))!
      return { duration: hours(minutes ?? 0) }
    },
    async getOvertimeTotalAll(asked) {
      const { organizationId, has, followed } = await team(asked)
      const { from, to } = followed
      const found = sql<{ userId: UserId }>(
        `SELECT DISTINCT userId FROM overtime WHERE organizationId = ? AND date >= ? AND date <= ? AND ${notElsewhere}`,
      ).all(organizationId, from, to, keysOf(followed))
      return { popleNumber: found.filter(({ userId }) => has(userId)).length }
    },
    async getOvertimeDetail(asked) {
      const { userId, organizationId, followed } = await one(asked, asked.query.userIds[0])
      const { from, to } = followed
      const { dateTypes, checkComputation } = asked.query
      return sql<{ date: string; dateType: number; checkComputation: number; minutes: number }>(
        `SELECT * FROM overtime WHERE userId = ? AND date >= ? AND date <= ? AND +organizationId = ? AND ${notElsewhere} ORDER BY date`,
      )
        .all(userId, from, to, organizationId, keysOf(followed))
        .filter(
          it =>
            (!dateTypes.length || dateTypes.includes(it.dateType)) &&
            (!checkComputation.length || checkComputation.includes(it.checkComputation)),
        )
        .map(({ date, minutes, dateType, checkComputation }) => ({
          attandanceDate: date,
          dateType,
          checkComputation,
          duration: hours(minutes),
        }))
    },
    async getOvertimeDetailAll(asked) {
      const { organizationId, has, followed } = await team(asked)
      const { from, to } = followed
      const { dateTypes, checkComputation } = asked.query
      const found = sql<{ userId: UserId; dateType: number; minutes: number }>(
        `SELECT userId, dateType, sum(minutes) minutes FROM overtime WHERE organizationId = ? AND date >= ? AND date <= ? AND ${notElsewhere}
         AND (? OR dateType IN (SELECT value FROM json_each(?))) AND (? OR checkComputation IN (SELECT value FROM json_each(?))) GROUP BY userId, dateType`,
      )
        .all(
          organizationId,
          from,
          to,
          keysOf(followed),
          ...[dateTypes, checkComputation].flatMap(list => [Number(!list.length), JSON.stringify(list)]),
        )
        .filter(({ userId }) => has(userId))
      return told(
        organizationId,
        found.map(({ minutes, ...row }) => ({ ...row, duration: hours(minutes) })),
      )
    },

    async getEgressTotal(asked) {
      const { organizationId, has, followed } = await team(asked)
      return {
        pepoleNumber: days.timesOutside(organizationId, followed).filter(({ userId }) => has(userId)).length,
      }
    },
    async getEgressDetail(asked) {
      const { organizationId, has, followed } = await team(asked)
      return told(
        organizationId,
        days.timesOutside(organizationId, followed).filter(({ userId }) => has(userId)),
      )
    },
  })
}
