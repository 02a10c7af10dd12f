import { attendanceApi } from '~/model/api'
import { attendanceBodies } from '~/model/bodies/attendance'
import type { CalendarDay, ClockShift } from '~/model/records/attendance'
import { byShifts, outOfOffice } from '~/model/rules/attendance/clockTypes'
import { dutyOf } from '~/model/rules/attendance/requiredWork'
import { dayAfter, momentAt, timeText, wholeDay } from '~/model/rules/dayMinutes'
import { getFormattedDate } from '~/model/rules/dates'
import type { FeatureContext } from '../../core/featureContext'
import { withoutPeople } from './storedRules'
import type { Days } from './workedDays'
import type { Rules } from './storedRules'
import type { ShiftChoice } from './chooseShift'
import { datesOf } from './attendanceRecords'

/** The rule by which somebody clocks, and what it makes of their days. */
export const serveOwnRule = (
  { office: { calendar, staff }, serve }: FeatureContext,
  rules: Rules,
  days: Days,
  { hasClocked, opensTonight, mayChoose }: ShiftChoice,
) => {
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
      const extra = duty?.isOpen ? [] : (duty?.spans.filter(({ id }) => Number(id) < 0) ?? [])
      const front: ClockShift[] = extra.length
        ? [
            {
              id: extra[0].shiftId,
              isWorkday: 1,
              week: String(new Date(momentAt(today, 0)).getDay()),
              date: today,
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
          ? days.dutiesBetween(user.id, organizationId, {
              from: momentAt(asked[0], 0),
              to: momentAt(asked.at(-1)!, wholeDay - 1),
            })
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
    getRulesElsewhere: ({ user, organizationId }) =>
      staff
        .organizationsOf(user.id)
        .filter(({ id }) => id !== organizationId && !!rules.forPerson(user.id, id).commute),
    getEgress({ user, here }) {
      const { outside } = rules.forPerson(user.id, here())
      return outside ? [withoutPeople(outside)] : []
    },

    /** As it holds for who asks, and held on days gone by: public days, their rule's switch, its special dates. */
    getCalendar({ query, user, organizationId }) {
      const { commute } = organizationId ? rules.forPerson(user.id, organizationId) : {}
      const today = getFormattedDate()
      return datesOf(query).flatMap((date): CalendarDay[] => {
        const known = calendar(date)
        const kept = organizationId ? days.day(user.id, organizationId, date) : undefined
        const rule = (date < today && kept?.terms) || commute
        if (!rule && organizationId && rules.isDayOff(organizationId, date)) return [{ exactDate: date, isHoliday: 1 }]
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
  })
}
