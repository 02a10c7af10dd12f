import type { CycleBody, ShiftBody } from '~/model/bodies/attendance'
import type { ClockInterval, ClockRule, ClockShift, ClockShiftCycle } from '~/model/records/attendance'
import type { GivenId, OrganizationId } from '~/model/records/ids'
import { byShifts, fixedHours, freeHours } from '~/model/rules/attendance/clockTypes'
import { beginsBefore } from '~/model/rules/attendance/clockWindows'
import { areInOrder, daysOf } from '~/model/rules/attendance/workTimesEditor'
import { minutesOf } from '~/model/rules/dayMinutes'
import type { Office } from '../../core/office'
import { type Kind, nextId, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import type { openSchedule } from './shiftSchedule'

interface OwnedRule extends ClockRule {
  id: number
  organizationId: OrganizationId
}

/** Times that end at midnight or pass it, whatever flags came with them. */
const intervalOf = (
  given: ShiftBody['clockShiftTimeIntervals'][number],
  id: number,
  shiftId: number,
): ClockInterval => {
  const next = Number(minutesOf(given.clockOutTime) <= minutesOf(given.clockInTime))
  const until = (
    start: string,
    end: string,
    { startNext = 0, endNext = 0 }: { startNext?: number; endNext?: number } = {},
  ) => (end === '00:00' && start > end && !startNext ? 1 : endNext)
  return {
    ...given,
    id,
    shiftId,
    clockInNextDay: 0,
    clockInTimeNextDay: 0,
    clockOutNextDay: next,
    clockOutTimeNextDay: next,
    clockInLimitEndNextDay: beginsBefore(given)
      ? 0
      : until(given.clockInLimitStart, given.clockInLimitEnd, {
          startNext: given.clockInLimitStartNextDay,
          endNext: given.clockInLimitEndNextDay,
        }),
    clockOutLimitEndNextDay: until(given.clockOutLimitStart, given.clockOutLimitEnd, {
      startNext: given.clockOutLimitStartNextDay,
      endNext: given.clockOutLimitEndNextDay,
    }),
  } as ClockInterval
}
/** Cycles say their shifts by the names of now. */
const withShiftNames = (
  cycle: Omit<ClockShiftCycle, 'clockShiftCycleDaysName'>,
  shifts: ClockShift[],
): ClockShiftCycle => {
  const names = new Map(shifts.map(({ id, name }) => [Number(id), name ?? '']))
  const days = cycle.clockShiftCycleDays.map(day => ({
    ...day,
    shiftName: names.get(Number(day.shiftId)) ?? day.shiftName,
  }))
  return {
    ...cycle,
    clockShiftCycleDays: days,
    clockShiftCycleDaysName: days.map(({ shiftName }) => shiftName).join('、'),
  }
}
const summaryOf = (intervals: ClockInterval[]) =>
  intervals.map(it => `${it.clockInTime}-${it.clockOutNextDay ? '次日' : ''}${it.clockOutTime}`).join('、')

/** Sets of times, shifts and their cycles: parts of a rule. */
export const openShifts = (
  store: Office['store'],
  rules: Kind<OwnedRule>,
  schedule: ReturnType<typeof openSchedule>,
) => {
  const from = (given: ShiftBody, ruleId: number, before?: ClockShift): ClockShift => {
    const id = Number(before?.id ?? nextId(store))
    const known = new Set(before?.clockShiftTimeIntervals?.map(it => Number(it.id)))
    const intervals = given.clockShiftTimeIntervals.map(it =>
      intervalOf(it, it.id && known.has(it.id) ? it.id : nextId(store), id),
    )
    return {
      ...given,
      id,
      ruleId,
      clockShiftTimeIntervals: intervals,
      ...(intervals.length ? { clockTime: summaryOf(intervals) } : {}),
    } as ClockShift
  }

  const check = (shift: ShiftBody, clockType: number, others: Pick<ClockShift, 'week'>[] = []) => {
    if (clockType === freeHours ? !shift.week : shift.isWorkday && !shift.clockShiftTimeIntervals.length)
      refuse(clockType === freeHours ? '请设置工作日' : '请设置打卡时间')
    if (clockType === byShifts && !shift.name) refuse('请输入班次名称')
    if (clockType !== fixedHours) return
    if (!shift.week) refuse('请设置星期')
    const taken = new Set(others.flatMap(({ week }) => daysOf(week)))
    if (daysOf(shift.week).some(day => taken.has(day))) refuse('当前日期已被占用')
    if (!areInOrder(shift.clockShiftTimeIntervals)) refuse('请设置合理的时间段')
  }

  return {
    from,
    check,
    of: (organizationId: OrganizationId, shiftId: GivenId) => {
      const found =
        rules.first({ organizationId, clockShifts: { has: Number(shiftId) } }) ?? refuse('班次不存在', codes.notFound)
      return { rule: found, shift: found.clockShifts.find(({ id }) => Number(id) === Number(shiftId))! }
    },
    save(known: Stored<OwnedRule>, given: ShiftBody, before?: ClockShift) {
      const { clockShifts, clockShiftCycles } = known
      check(
        given,
        known.clockType,
        clockShifts.filter(other => other !== before),
      )
      const shift = from(
        { ...given, isWorkday: before ? (before.isWorkday ? 1 : 0) : given.isWorkday },
        known.id,
        before,
      )
      const shifts = before ? clockShifts.map(other => (other === before ? shift : other)) : [...clockShifts, shift]
      rules.change(known.id, {
        clockShifts: shifts,
        clockShiftCycles: clockShiftCycles.map(cycle => withShiftNames(cycle, shifts)),
      })
    },
    remove(known: Stored<OwnedRule>, shift: ClockShift) {
      const isUsed =
        known.clockShiftCycles.some(cycle =>
          cycle.clockShiftCycleDays.some(({ shiftId }) => Number(shiftId) === Number(shift.id)),
        ) || schedule.isPlanned(known.id, shift.id)
      if (isUsed) refuse('该班次已用于排班或排班周期，不能删除')
      if (known.clockType === byShifts && !shift.isWorkday) refuse('休息班次不能删除')
      if (known.clockType !== byShifts && known.clockShifts.length === 1) refuse('至少需要一个班次')
      rules.change(known.id, { clockShifts: known.clockShifts.filter(other => other !== shift) })
    },

    ofCycle: (organizationId: OrganizationId, cycleId: GivenId) =>
      rules.first({ organizationId, clockShiftCycles: { has: Number(cycleId) } }) ??
      refuse('排班周期不存在', codes.notFound),
    saveCycle(known: Stored<OwnedRule>, body: CycleBody, id?: number) {
      const shifts = new Set(known.clockShifts.map(shift => Number(shift.id)))
      if (body.clockShiftCycleDays.some(({ shiftId }) => !shifts.has(shiftId))) refuse('班次不存在')
      const days = body.clockShiftCycleDays.map(({ shiftId }, at) => ({
        name: `第${at + 1}天`,
        shiftId,
        shiftName: '',
        serialNumber: at,
      }))
      const cycle = withShiftNames(
        { id: id ?? nextId(store), ruleId: known.id, name: body.name, clockShiftCycleDays: days },
        known.clockShifts,
      )
      const others = known.clockShiftCycles
      rules.change(known.id, {
        clockShiftCycles: id ? others.map(other => (Number(other.id) === id ? cycle : other)) : [...others, cycle],
      })
    },
  }
}
