import { attendanceBodies } from '~/model/bodies/attendance'
import type { DepartmentId, OrganizationId } from '~/model/records/ids'
import { dayAfter, minuteIn, momentAt } from '~/model/rules/dayMinutes'
import {
  byApproval,
  byPunches,
  byShifts,
  fixedHours,
  freeHours,
  outOfOffice,
  workday,
} from '~/model/rules/attendance/clockTypes'
import { listOfParams, ruleTemplate } from '~/model/rules/attendance/clockRuleSettings'
import { dutyOf } from '~/model/rules/attendance/requiredWork'
import { scopes } from '~/model/rules/attendance/attendanceCodes'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import type { Office } from '../../core/office'
import { people } from '~/server/demo/companiesAndPeople'
import type { Past } from '~/server/core/demoPast'
import type { Days } from './workedDays'
import type { Rules } from './storedRules'

const weeks = 9
/** Visitors log in as these two and press the clock themselves: what can still be pressed today is left to them. */
const pressing = ['陈立远', '周子昂']
/** They have no rule, so that one sees how a company is told. */
const forgotten = people.find(({ isNew }) => isNew)!.name
const interval = (clockInTime: string, clockOutTime: string, inWindow: string[], outWindow: string[], nextDay = 0) => ({
  clockInTime,
  clockOutTime,
  clockInLimitStart: inWindow[0],
  clockInLimitEnd: inWindow[1],
  clockOutLimitStart: outWindow[0],
  clockOutLimitEnd: outWindow[1],
  clockOutLimitStartNextDay: nextDay,
  clockOutLimitEndNextDay: nextDay,
})

/** Rules of each sort, and two months of coming and going. */
export const furnishAttendance = (
  office: Office,
  { step, day, workday, now, shiftOn }: Past,
  rules: Rules,
  days: Days,
) => {
  const { staff } = office
  const [stage, park, holding] = ['海澜演艺有限公司', '海澜文旅有限公司', '海澜文化集团'].map(
    name => staff.organizations.first({ name })!.id,
  )
  const [start, today] = [day(-7 * weeks), day(0)]
  step(momentAt(start, 0), () => {
    makeRules(office, rules, { stage, park, holding, start, outingOn: workday(70), shiftOn })
    days.beganAt(momentAt(start, 0))
  })
  step(now, () => {
    // Midnights are yet to be made up for.
    days.beganAt(momentAt(start, 0))
    for (const organizationId of [stage, park, holding])
      comeAndGo(office, rules, days, { organizationId, start, today, shiftOn })
  })
}

interface Span {
  start: string
  today: string
}

const makeRules = (
  { staff }: Office,
  rules: Rules,
  {
    stage,
    park,
    holding,
    start,
    outingOn,
    shiftOn,
  }: Record<'stage' | 'park' | 'holding', OrganizationId> &
    Record<'start' | 'outingOn', string> &
    Pick<Past, 'shiftOn'>,
) => {
  /** As the picker gives a department: itself with everybody below it. */
  const listed = (
    organizationId: OrganizationId,
    id: DepartmentId,
    name: string,
  ): { objectType: number; objectId: number; objectName: string }[] => [
    { objectType: nodeTypes.department, objectId: id, objectName: name },
    ...staff
      .people(organizationId)
      .filter(({ departmentId }) => departmentId === id)
      .map(({ userId, account }) => ({ objectType: nodeTypes.person, objectId: userId, objectName: account.name })),
    ...staff.departments
      .find({ organizationId, parentId: id })
      .flatMap(below => listed(organizationId, below.id, below.name)),
  ]
  const outing = {
    isNeedClock: 0,
    isTimeInterval: 0,
    specialDate: outingOn,
    specialDateClockTimes: [{ clockInTime: '09:00', clockOutTime: '18:00' }],
    isRepeat: 0,
    reason: '部门团建',
  }
  const make = (
    organizationId: OrganizationId,
    name: string,
    clockType: number,
    departments: string[],
    clockShifts: object[],
    params: Record<string, string> = {},
    alone: string[] = [],
  ) => {
    const { overtimes, ruleCommutingParams, ...template } = ruleTemplate()
    const body = attendanceBodies.addRule.parse({
      ...template,
      name,
      clockType,
      ruleMembers: [
        ...departments.flatMap(name =>
          listed(organizationId, staff.departments.first({ organizationId, name })!.id, name),
        ),
        ...alone.map(name => ({
          objectType: nodeTypes.person,
          objectId: staff.accounts.first({ name })!.id,
          objectName: name,
        })),
      ].filter(({ objectName }) => objectName !== forgotten),
      ruleCommutingParams: ruleCommutingParams.map(param => ({ ...param, value: params[param.code] ?? param.value })),
      clockPositions: [
        {
          name: organizationId === park ? '海澜湖景区' : '海澜大剧院',
          address: '上海市黄浦区人民大道300号',
          lat: 31.2345,
          lon: 121.4823,
          rangeLimit: 500,
        },
      ],
      clockShifts,
      specialDates: clockType === fixedHours ? [outing] : [],
      overtimes: overtimes.map(it => ({
        ...it,
        overtimeParams: listOfParams(it.overtimeParams),
        calculationType: it.dateType === workday || clockType === freeHours ? byPunches : byApproval,
      })),
    })
    return rules.create(body, organizationId)
  }

  const office = {
    week: '1,2,3,4,5',
    enableRestTime: 1,
    clockShiftTimeIntervals: [interval('09:00', '18:00', ['04:00', '17:59'], ['09:01', '23:59'])],
  }
  const mending = { ALLOW_SPULLY_CLOCK_IN: '1', ALLOW_SPULLY_CLOCK_IN_FREQUENCY_MONTH_LIMIT: '3' }
  make(
    stage,
    '总部办公考勤',
    fixedHours,
    ['人力资源部', '市场营销部', '工程设备部', '票务组', '场馆管理部', '艺术教育部'],
    [office],
    mending,
  )
  const flexible = make(
    stage,
    '弹性考勤',
    freeHours,
    ['总经理办公室'],
    [{ week: '1,2,3,4,5', workDuration: 480, startNewDayClockTime: '00:00' }],
    { ...mending, OUT_CIRCLE_AREA_CLOCK_RESULT: '2' },
    ['郑浩然'],
  )
  const halls = make(
    stage,
    '舞台技术排班',
    byShifts,
    ['舞台技术组'],
    [
      { name: '日场', clockShiftTimeIntervals: [interval('09:30', '17:30', ['08:00', '12:00'], ['13:00', '21:00'])] },
      {
        name: '夜场',
        clockShiftTimeIntervals: [interval('15:00', '00:30', ['13:30', '18:00'], ['00:00', '03:00'], 1)],
      },
    ],
    { ...mending, OUT_CIRCLE_AREA_CLOCK_RESULT: '2' },
  )
  make(park, '景区办公考勤', fixedHours, ['总经理办公室', '游客服务组', '后勤保障部', '项目管理部'], [office], mending)
  make(holding, '集团总部考勤', fixedHours, ['总裁办', '财务管理部', '审计部'], [office], mending)
  const guards = make(
    park,
    '安全巡查排班',
    byShifts,
    ['安全巡查组'],
    [
      { name: '日班', clockShiftTimeIntervals: [interval('08:00', '20:00', ['07:00', '10:00'], ['19:00', '22:00'])] },
      {
        name: '夜班',
        clockShiftTimeIntervals: [interval('20:00', '08:00', ['19:00', '22:00'], ['07:00', '10:00'], 1)],
      },
    ],
  )
  // Nobody is named by two rules: visitors may choose the staff account for one of their own.
  const { id: objectId, name: objectName } = staff.accounts.first({ name: '周子昂' })!
  const heir = { objectType: nodeTypes.person, objectId, objectName, isHeir: true }
  rules.rules.change(flexible.id, { ruleMembers: [...flexible.ruleMembers, heir] })
  rules.rules.change(halls.id, { selfChooseShift: 1, leftOut: [...(halls.leftOut ?? []), objectId] })

  for (const rule of [halls, guards]) {
    const [day, night, rest] = rule.clockShifts.map(({ id }) => Number(id))
    const pattern = [day, day, night, night, rest, rest]
    rules.shifts.saveCycle(rules.rules.get(rule.id)!, {
      id: undefined,
      ruleId: rule.id,
      name: rule === halls ? '四天两休' : '两日两夜',
      clockShiftCycleDays: pattern.map(shiftId => ({ shiftId })),
    })
    for (const { userId, account } of rules.covered(rule))
      for (let step = 0; step < 7 * (weeks + 4); step++) {
        const date = dayAfter(start, step)
        const shiftId = { day, night, off: rest }[shiftOn(account.name, date) ?? 'off']
        rules.schedule.plan(userId, rule.id, date, { shiftId })
      }
  }

  for (const organizationId of [stage, park, holding]) {
    const elsewhere = rules.outsideRule(organizationId)
    const departments = staff.departments.find({ organizationId, parentId: organizationId })
    rules.rules.change(elsewhere.id, {
      ruleMembers: departments.map(({ id, name }) => ({
        objectType: nodeTypes.department,
        objectId: id,
        objectName: name,
      })),
    })
  }
}

/** Most come a little early; now and then one of three is late, leaves early, forgets a punch. */
const habit = (person: number, step: number) => {
  const dice = (Math.abs(Math.sin(person * 12.9898 + step * 78.233)) * 10_000) % 1
  const luck = Math.floor(dice * 100) + (person % 3 === 1 ? 0 : 100)
  const minutes = 4 + (Math.floor(dice * 10_000) % 27)
  const late = luck < 6 ? minutes : -2 - (luck % 14)
  const early = luck >= 94 && luck < 97 ? minutes : luck % 25 === 12 ? -150 : -1 - (luck % 20)
  return {
    late,
    early,
    comes: luck !== 50 && luck !== 20,
    leaves: luck !== 33 && luck !== 71,
  }
}

const comeAndGo = (
  { staff, calendar }: Office,
  rules: Rules,
  days: Days,
  { organizationId, start, today, shiftOn }: Span & Pick<Past, 'shiftOn'> & { organizationId: OrganizationId },
) => {
  for (const { userId, account } of staff.people(organizationId)) {
    const own = rules.forPerson(userId, organizationId)
    if (!own.commute) continue
    const { id, clockShifts } = own.commute
    const planned = rules.schedule.planOf(userId, id, { from: start, to: today })
    const isLeft = (date: string, [, until]: readonly number[]) =>
      pressing.includes(account.name) && date === today && momentAt(date, until + 1) > Date.now()
    for (let step = 0; step <= 7 * weeks; step++) {
      const date = dayAfter(start, step)
      const schedule = clockShifts.find(({ id }) => Number(id) === planned(date).shiftId)
      const [span] = dutyOf(date, own.commute, { calendar, schedule })?.spans ?? []
      if (!span || Number(span.id) < 0) continue
      const { late, early, comes, leaves } = habit(userId, step)
      const [begins, ends] = own.commute.clockType === freeHours ? [9 * 60, 18 * 60] : [span.in, span.out]
      // On leave from noon on, people go home then.
      const leave = days
        .excusesOf(userId, organizationId, date)
        .find(({ from, to }) => from < momentAt(date, ends) && to >= momentAt(date, ends))
      const end = leave ? minuteIn(date, leave.from) : ends
      const shift = shiftOn(account.name, date)
      const away = end <= begins || (!leave && !shift)
      const punch = (side: 1 | 0, minute: number) => {
        const time = momentAt(date, minute) + (userId % 60) * 1000
        if (!away && time < Date.now())
          days.add({
            organizationId,
            userId,
            date,
            time,
            side,
            spanId: Number(span.id),
            clockType: own.commute!.clockType,
            scope: scopes.inside,
            ruleId: own.commute!.id,
            lat: 31.2345,
            lon: 121.4823,
            address: '上海市黄浦区人民大道300号',
          })
      }
      if (comes && !isLeft(date, span.inWindow)) punch(1, begins + late)
      if (leaves && !isLeft(date, span.outWindow)) punch(0, end - early)
      if (own.outside && shift === 'day' && (userId + step) % 41 === 0 && date < today)
        days.add({
          organizationId,
          userId,
          date,
          time: momentAt(date, 14 * 60 + 20),
          side: null,
          spanId: null,
          clockType: outOfOffice,
          scope: scopes.fieldWork,
          ruleId: own.outside.id,
          lat: 31.2172,
          lon: 121.4454,
          address: '上海市静安区延安中路1000号',
        })
    }
  }
}
