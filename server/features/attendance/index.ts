import { attendanceApi } from '~/model/api'
import { attendanceBodies } from '~/model/bodies/attendance'
import type { CalendarDay, ClockShift } from '~/model/records/attendance'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { reclock, touchingDays } from '~/model/rules/applicationTypes'
import { byShifts, outOfOffice } from '~/model/rules/attendance/clockTypes'
import { closesAt, dutyOf } from '~/model/rules/attendance/duty'
import { dayAfter, momentAt, timeText } from '~/model/rules/dayMinutes'
import type { DayDetail, Side } from '~/model/rules/attendance/judgedDay'
import { settingOf } from '~/model/rules/attendance/clockRuleDefaults'
import { distance } from '~/model/rules/coordinates'
import { getFormattedDate, timestampToDateTimeString } from '~/model/rules/dates'
import { punched, scopes } from '~/model/rules/attendance/results'
import { ended, pending, withdrawn } from '~/model/rules/decisionStates'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { pageOf } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { bindApplications, longest, periodOf } from './applications'
import { furnishAttendance } from './demo'
import { tellOutages } from './outages'
import type { PunchRow } from './dayBook'
import { openDays, settleDays } from './days'
import { openFaces } from './faces'
import { learnHolidays } from './holidays'
import { limitLeave } from './leaveLimits'
import { addressOf } from './addresses'
import { remind } from './reminders'
import { keepHeirs } from './dissolvedDepartments'
import { type KeptRule, openRules, withoutPeople } from './rules'
import { serveRules } from './serveRules'
import { followedBy, serveStatistics } from './statistics'

const textOf = (time: number | undefined) => (time === undefined ? undefined : timestampToDateTimeString(time))

export default (context: FeatureContext) => {
  const { office, serve } = context
  const { calendar } = office
  const rules = openRules(office)
  keepHeirs(office.staff, rules)
  const days = openDays(office, rules)
  const faces = openFaces(office)
  const applications = bindApplications(office, rules, days)
  limitLeave(office, applications, days)
  learnHolidays(office, days)
  settleDays(office, rules, days)
  remind(office, rules, days)
  tellOutages(office, rules)
  serveRules(context, rules, days)
  serveStatistics(context, days)

  const datesOf = ({ startDate, endDate }: { startDate?: string; endDate?: string }, last = '9999') => {
    const [from, to] = [startDate ?? getFormattedDate(), endDate ?? getFormattedDate()].map(text => text.slice(0, 10))
    const dates: string[] = []
    for (let date = from; date <= to && date <= last; date = dayAfter(date))
      if (dates.push(date) > longest) refuse('日期范围过大，请减少天数')
    return dates
  }

  const maySee = ({ user, here }: Pick<Asked, 'user' | 'here'>, userIds: UserId[], dates: string[]) => {
    const others = userIds.filter(id => id !== user.id)
    const has =
      others.length &&
      followedBy({ staff: office.staff, days }, user.id, here(), { from: dates[0] ?? '9', to: dates.at(-1) ?? '9' })
    if (others.length && !(has && others.every(has))) refuse('权限不足', codes.noRight)
  }

  /** What still waits excuses nothing, but its days show it. */
  const waitingOf = (userId: UserId, organizationId: OrganizationId) =>
    applications
      .find({ userId, status: pending })
      .filter(other => other.organizationId === organizationId && touchingDays.includes(other.applicationType))
      .map(record => ({ applicationId: record.id, ...periodOf(record) }))

  const recordsOf = (ids: Iterable<number>) =>
    [...new Set(ids)].flatMap(id => {
      const record = applications.get(id)
      if (!record || [withdrawn, ended].includes(record.status)) return []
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
    const isThen = ({ from, to }: { from: number; to: number }) =>
      from < momentAt(date, 1440) && to >= momentAt(date, 0)
    const touching = days.excusesOf(userId, organizationId, date).filter(isThen)
    const filed = [...touching, ...waiting.filter(isThen)].map(({ applicationId }) => applicationId)
    // Who had no rule for some days finds them here, to mend them; nobody counts them.
    const shown =
      day ?? (days.hasDaysBefore(userId, organizationId, date) ? days.lost(userId, organizationId, date) : undefined)
    const details =
      (shown?.duty.isOff && !shown.details.some(it => it.in.time ?? it.out.time) ? undefined : shown)?.details ?? []
    if (!details.length && !filed.length) return
    const { commute } = rules.forPerson(userId, organizationId)
    const rule = day ? days.ruleThen(day.duty.ruleId) : commute
    const side = ({ time, result, scope, id }: Side, name: 'In' | 'Out') => ({
      [`clock${name}Time`]: textOf(time),
      [`clock${name}Result`]: result,
      [`outScopeClock${name}Result`]: scope,
      [`clock${name}Id`]: id,
    })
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
  ) => {
    const today = getFormattedDate()
    const dates = datesOf(query, dayAfter(today))
    if (userIds.length * dates.length > 10 * longest) refuse('查询范围过大，请减少人员或天数')
    const found = userIds.flatMap(id => {
      const waiting = waitingOf(id, organizationId)
      // Tomorrow counts once it was clocked, this evening.
      return dates
        .filter(date => date <= today || days.punchesOf(id, organizationId, date).length)
        .flatMap(date => rowOf(id, organizationId, date, waiting) ?? [])
    })
    return pageOf(found, query.pageSize ? query : { pageSize: -1 })
  }

  /** A punch as the phone shows it, with what it came to. */
  const punchRecord = (punch: PunchRow) => {
    const { id, userId, organizationId, date, time, side, scope, lat, lon, address } = punch
    const details = side === null ? [] : (days.of(userId, organizationId, date)?.details ?? [])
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
    const { records, total } = pageOf(punches, query.pageSize ? query : { pageSize: -1 })
    return { records: records.map(punchRecord), total }
  }

  const hasClocked = (userId: UserId, organizationId: OrganizationId, date: string) =>
    days.punchesOf(userId, organizationId, date).some(({ clockType }) => clockType !== outOfOffice)

  /** Some shift of tomorrow may be clocked already. */
  const opensTonight = (rule: KeptRule, shifts = rule.clockShifts) => {
    const tomorrow = dayAfter(getFormattedDate())
    return (
      rule.clockType === byShifts &&
      shifts.some(schedule =>
        dutyOf(tomorrow, rule, { calendar, schedule })?.spans.some(
          ({ inWindow }) => momentAt(tomorrow, inWindow[0]) <= Date.now(),
        ),
      )
    )
  }
  const mayChoose = ({ id }: { id: number }, userId: UserId, date: string) =>
    rules.schedule.shiftOn(userId, id, date) === undefined || rules.schedule.chosenOn(userId, id, date) !== undefined

  const clockOutside = ({ body, user, here }: Asked<{ lat?: number; lon?: number; address: string }>) => {
    const organizationId = here()
    const now = Date.now()
    const rule = rules.forPerson(user.id, organizationId).outside ?? refuse('您未开通外出打卡，请联系管理员')
    if (Number(settingOf(rule, 'OUT_CLOCK_NEED_APPROVAL')) !== 0 && !days.isAway(user.id, organizationId, now))
      refuse('外出打卡需要提交审批')
    const { lat = null, lon = null, address } = body
    if (lat === null || lon === null) refuse('位置信息获取失败')
    return punchRecord(
      days.add({
        organizationId,
        userId: user.id,
        date: getFormattedDate(),
        time: now,
        side: null,
        spanId: null,
        clockType: outOfOffice,
        scope: scopes.fieldWork,
        ruleId: rule.id,
        lat,
        lon,
        address,
      }),
    )
  }

  serve(attendanceApi, attendanceBodies, {
    /** At most one rule for work and the one for elsewhere, as they hold today. */
    getCommuting({ query, user, organizationId }) {
      if (!organizationId) return []
      const { commute: current, outside } = rules.forPerson(user.id, organizationId)
      const own = outside && withoutPeople(outside)
      const today = getFormattedDate()
      const commute = query.clockType === outOfOffice ? undefined : days.clockingRule(user.id, organizationId, current)
      if (!commute) return own && (!query.clockType || query.clockType === outOfOffice) ? [own] : []
      const held = days.around(user.id, organizationId).map(({ duty }) => duty)
      const asked = query.startDate && query.endDate ? datesOf(query) : []
      const duty = held.find(({ date }) => date === today)
      const extra = duty?.spans.filter(({ id }) => Number(id) < 0) ?? []
      const front: ClockShift[] = extra.length
        ? [
            {
              id: extra[0].shiftId,
              isWorkday: 1,
              week: String(new Date(momentAt(today, 0)).getDay()),
              clockShiftTimeIntervals: extra.map(({ id, shiftId, in: start, out, inWindow, outWindow }) => ({
                id,
                shiftId,
                clockInTime: timeText(start),
                clockOutTime: timeText(out),
                clockInLimitStart: timeText(inWindow[0]),
                clockInLimitEnd: timeText(inWindow[1]),
                clockOutLimitStart: timeText(outWindow[0]),
                clockOutLimitEnd: timeText(outWindow[1]),
              })),
            },
          ]
        : []
      const rule = {
        clockShiftCycles: [],
        ...withoutPeople(commute),
        clockShifts: [...front, ...commute.clockShifts],
        days: asked.length
          ? days.dutiesBetween(user.id, organizationId, { from: momentAt(asked[0], 0), to: momentAt(asked.at(-1)!, 0) })
          : held,
      }
      const chosenShiftId =
        current && !hasClocked(user.id, organizationId, today)
          ? rules.schedule.chosenOn(user.id, current.id, today)
          : undefined
      const tomorrow = dayAfter(today)
      const choosesNext =
        !!current?.selfChooseShift &&
        opensTonight(current) &&
        mayChoose(current, user.id, tomorrow) &&
        !hasClocked(user.id, organizationId, tomorrow)
      const nextShift = choosesNext
        ? { date: tomorrow, shiftId: rules.schedule.chosenOn(user.id, current.id, tomorrow) }
        : undefined
      return own && !query.clockType
        ? [{ ...rule, chosenShiftId, nextShift }, own]
        : [{ ...rule, chosenShiftId, nextShift }]
    },
    getEgress({ user, here }) {
      const { outside } = rules.forPerson(user.id, here())
      return outside ? [withoutPeople(outside)] : []
    },
    clockCheck({ body, user, here }) {
      const organizationId = here()
      if (body.clockType === outOfOffice) return !!rules.forPerson(user.id, organizationId).outside
      const now = Date.now()
      const [yesterday, today] = [dayAfter(getFormattedDate(), -1), getFormattedDate()].map(
        date => days.of(user.id, organizationId, date)?.duty,
      )
      // A night may still be clocked out of, however long that takes.
      return (
        (!!today && !today.isOff) ||
        (!!yesterday?.spans.length && !yesterday.isOff && now < closesAt(yesterday)) ||
        !!days.place(user.id, organizationId, now)
      )
    },

    /** Where, when and which way is decided here: the phone only shows it. */
    clockIn(asked) {
      const { body, user, here } = asked
      if (body.clockType === outOfOffice) return done('打卡成功', clockOutside(asked))
      const organizationId = here()
      const now = Date.now()
      const place = days.place(user.id, organizationId, now) ?? refuse('未到打卡时间')
      const rule = days.termsOn(user.id, organizationId, place.date) ?? refuse('未到打卡时间')
      const { lat, lon, address } = body
      if (lat === undefined || lon === undefined) return refuse('位置信息获取失败')
      const isInside = rule.clockPositions.some(
        position => distance([lon, lat], [Number(position.lon), Number(position.lat)]) <= Number(position.rangeLimit),
      )
      const option = Number(settingOf(rule, 'OUT_CIRCLE_AREA_CLOCK_RESULT'))
      const isAway = !isInside && days.isAway(user.id, organizationId, now)
      if (!isInside && option === scopes.inside && !isAway) refuse('未到打卡范围')
      if (settingOf(rule, 'CLOCK_IN_TAKE_PHOTOS') === '1') faces.check(user.id, body.faceMeasure)
      const punch = days.add({
        organizationId,
        userId: user.id,
        date: place.date,
        time: now,
        side: place.side,
        spanId: Number(place.span.id),
        clockType: rule.clockType,
        scope: isInside ? scopes.inside : isAway ? scopes.fieldWork : option,
        ruleId: Number(rule.id),
        lat,
        lon,
        address,
      })
      const day = days.refresh(user.id, organizationId, place.date, { now })
      // Who presses again in the morning still has clocked in at that time.
      const detail = day?.details.find(({ span }) => span.id === place.span.id)
      const standing = detail && (place.side ? detail.in : detail.out).id
      return done('打卡成功', punchRecord(days.punch(standing) ?? punch))
    },

    faceCheck: ({ user }) => faces.has(user.id),
    addFaceInfo({ body, user }) {
      faces.keep(user.id, body.faceMeasure)
      return done('上传成功')
    },
    getlocationToAddress({ query: { lat, lng }, here }) {
      if (lat === undefined || lng === undefined) return refuse('位置信息获取失败')
      const places = rules.of(here()).flatMap(({ clockPositions }) => clockPositions)
      return { showapi_res_body: { formatted_address: addressOf([lng, lat], places) } }
    },

    getRecord({ params, user, here }) {
      const punch = days.punch(params.id) ?? refuse('打卡记录不存在', codes.notFound)
      if (punch.organizationId !== here()) refuse('打卡记录不存在', codes.notFound)
      maySee({ user, here }, [punch.userId], [punch.date])
      return punchRecord(punch)
    },
    getAttendanceRecordMe: ({ query, user, here }) => rowsOf([user.id], here(), query),
    getAttendanceRecord(asked) {
      const userIds = asked.query.userIds.length ? asked.query.userIds : [asked.user.id]
      maySee(asked, userIds, datesOf(asked.query))
      return rowsOf(userIds, asked.here(), asked.query)
    },
    getAttendanceRecordListMe(asked) {
      const userId = asked.query.userId ?? asked.user.id
      const dates = datesOf(asked.query)
      maySee(asked, [userId], dates)
      const punches = dates.length ? days.punchesOf(userId, asked.here(), dates[0], { to: dates.at(-1) }) : []
      return punchList(
        punches.filter(({ clockType }) => (clockType === outOfOffice) === (asked.query.clockType === outOfOffice)),
        asked.query,
      )
    },
    getAttendanceRecordList(asked) {
      const userIds = asked.query.userIds.length ? asked.query.userIds : [asked.user.id]
      const dates = datesOf(asked.query)
      maySee(asked, userIds, dates)
      return punchList(
        dates.length ? days.punchesOutside(asked.here(), { from: dates[0], to: dates.at(-1)!, userIds }) : [],
        asked.query,
      )
    },

    /** As it holds for who asks, and held on days gone by: public days, their rule's switch, its special dates. */
    getCalendar({ query, user, organizationId }) {
      const own = organizationId ? rules.forPerson(user.id, organizationId) : {}
      const { commute } = own
      return datesOf(query).flatMap((date): CalendarDay[] => {
        const known = calendar(date)
        const kept = organizationId ? days.day(user.id, organizationId, date) : undefined
        const rule = (kept?.isClosed && kept.terms) || commute
        if (!rule || rule.clockType === byShifts) return known ? [known] : []
        const asks = !!dutyOf(date, rule, { calendar })
        const usually = !!dutyOf(
          date,
          { ...rule, specialDates: [], festivalHolidayNoClock: 0 },
          { calendar: () => undefined },
        )
        const isHoliday = asks ? (usually ? undefined : 0) : usually || known?.isHoliday ? 1 : undefined
        return isHoliday === undefined ? [] : [{ ...known, exactDate: date, isHoliday }]
      })
    },

    getShiftScheduleMe({ query, user, here }) {
      const organizationId = here()
      const { commute } = rules.forPerson(user.id, organizationId)
      if (commute?.clockType !== byShifts) return { userClockShiftChedules: [] }
      const dates = datesOf(query)
      const scheduled = dates.length
        ? rules.schedule.between(commute.id, dates[0], dates.at(-1)!, { userId: user.id })
        : []
      const clockShiftSchedules = scheduled.flatMap(({ date, shiftId }) => {
        const shift = commute.clockShifts.find(({ id }) => Number(id) === shiftId)
        return shift
          ? [
              {
                userId: user.id,
                shiftDate: date,
                shiftId,
                shiftName: shift.name ?? '',
                isWorkday: shift.isWorkday,
                clockShiftTimeIntervals: shift.clockShiftTimeIntervals ?? [],
              },
            ]
          : []
      })
      return { userClockShiftChedules: clockShiftSchedules.length ? [{ userId: user.id, clockShiftSchedules }] : [] }
    },
    chooseShiftMe({ body, user, here }) {
      const { commute } = rules.forPerson(user.id, here())
      const today = getFormattedDate()
      const tomorrow = dayAfter(today)
      if (commute?.clockType !== byShifts || commute.id !== body.ruleId || !commute.selfChooseShift)
        return refuse('暂不支持自选班次')
      const shift = commute.clockShifts.find(({ id }) => Number(id) === body.shiftId) ?? refuse('班次不存在')
      // Who takes the shift of midnight in the evening means the one that begins now.
      const date =
        opensTonight(commute, [shift]) || (body.shiftDate === tomorrow && opensTonight(commute)) ? tomorrow : today
      if (body.shiftDate && ![today, date].includes(body.shiftDate)) refuse('只能选择今日的班次')
      if (!mayChoose(commute, user.id, date))
        refuse(date === today ? '今日已排班，无需选择班次' : '明日已排班，无需选择班次')
      if (hasClocked(user.id, here(), date)) refuse('今日已打卡，不能更换班次')
      rules.schedule.plan(user.id, commute.id, date, { shiftId: body.shiftId, isOwn: true })
      days.forget(user.id, here(), date)
      return done('选择成功')
    },
  })

  office.demo.scenes.attendance = () => furnishAttendance(office, rules, days)
}
