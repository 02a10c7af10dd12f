import { afterEach, expect, test, vi } from 'vitest'
import { attendanceApi, dataCenterApi, reportApi } from '~/model/api'
import { dayAfter } from '~/model/rules/dayMinutes'
import { formatDate } from '~/model/rules/dates'
import { freeHours } from '~/model/rules/attendance/clockTypes'
import { kind } from '~/server/core/data/records'
import { clockRule } from '~/tests/clocking'
import { granted, openTestOffice } from '~/tests/office'

afterEach(() => void vi.useRealTimers())

const [boss, tech] = ['13800000001', '13800000003']
const [ofDay, ofWeek, ofMonth] = [1, 2, 3]

test.each([
  ['a holiday that begins a month and a year', '2027-01-01T07:30'],
  ['a Saturday after it', '2027-01-02T15:00'],
  ['a Monday that begins a month', '2027-02-01T10:00'],
  ['the evening of a Friday', '2026-11-06T21:30'],
  ['a day within a week off', '2026-10-05T11:00'],
])('the demo fits %s', async (_, moment) => {
  vi.setSystemTime(new Date(`${moment}+08:00`))
  const { office, ask, close } = await openTestOffice({ scenes: ['attendance', 'meetings', 'reports'] })
  const today = formatDate(new Date())
  const { store, calendar } = office
  const isFree = (day: string) => !!(calendar(day)?.isHoliday ?? [0, 6].includes(new Date(`${day}T12:00`).getDay()))

  const onDuty = new Set(
    store
      .query<string>(
        `SELECT userId || ' ' || date FROM shift_day JOIN "clockRule records" rule ON rule.id = ruleId, json_each(data, '$.clockShifts')
         WHERE value ->> 'id' = shiftId AND value ->> '$.clockShiftTimeIntervals[0].clockInTime' > ''`,
      )
      .pluck()
      .all(),
  )
  const meetings = [
    ...kind<{ userId: number; meetingStartTime: string }>(store, 'meeting room booking').find(),
    ...kind<{ userId: number; startTime: string }>(store, 'meeting invitation').find(),
  ].map(meeting => ({
    userId: meeting.userId,
    date: ('startTime' in meeting ? meeting.startTime : meeting.meetingStartTime).slice(0, 10),
  }))
  expect(meetings.filter(({ date }) => date === today)).not.toEqual([])
  expect(meetings.filter(({ userId, date }) => isFree(date) && !onDuty.has(`${userId} ${date}`))).toEqual([])

  // As far back as their pages look.
  const templates = await granted(ask(boss, () => reportApi.statistics()))
  for (const [type, days] of [
    [ofDay, 60],
    [ofWeek, 60],
    [ofMonth, 364],
  ]) {
    const { id } = templates.find(({ reportTemplateVo }) => reportTemplateVo.reportType === type)!.reportTemplateVo
    const [startDate, endDate] = [`${dayAfter(today, -days)} 00:00:00`, `${today} 23:59:59`]
    const periods = await granted(
      ask(boss, () => reportApi.statisticsList({ templateId: id, startDate, endDate, brief: 1 })),
    )
    expect(periods.length).toBeGreaterThan(7)
    // The last one may just have begun.
    expect(periods.slice(1).filter(({ haveReport, noReport }) => haveReport <= noReport)).toEqual([])
  }

  // Tickets are sold on days off, too.
  const week = { startTime: `${dayAfter(today, -7)} 00:00:00`, endTime: `${today} 23:59:59` }
  expect(await granted(ask(boss, () => dataCenterApi.queryreport(week)))).toMatchObject({ reportTotal: 7 })
  await close()
})

test.each(['11:10', '17:10'])('a demo that starts at %s leaves the punches of the day to its visitors', async time => {
  vi.setSystemTime(new Date(`2026-11-06T${time}+08:00`))
  const { ask, close } = await openTestOffice({ scenes: ['attendance'] })
  const [startDate, endDate] = ['2026-11-06 00:00:00', '2026-11-06 23:59:59']
  const days = await granted(
    ask(tech, () => attendanceApi.getAttendanceRecordMe({ startDate, endDate, clockType: freeHours })),
  )
  const [{ clockInTime, clockOutTime }] = days.records[0].attendanceDetails
  expect([!!clockInTime, !!clockOutTime]).toEqual([false, false])
  await close()
})

test.each(['2026-11-06T10:43', '2026-11-06T23:40', '2026-11-07T15:00', '2027-01-01T08:00'])(
  'the first press of boss and staff ends well wherever they are, at %s, and so did the days before',
  async moment => {
    vi.setSystemTime(new Date(`${moment}+08:00`))
    const { ask, close } = await openTestOffice({ scenes: ['attendance'] })
    for (const who of [tech, boss]) {
      const press = await granted(ask(who, () => attendanceApi.clockIn({ lat: 30.27, lon: 120.15, address: '杭州' })))
      expect(press, who).toMatchObject({ result: 1, outScopeResult: 2 })
    }
    const [startDate, endDate] = [-25, -1].map(days => `${dayAfter(moment.slice(0, 10), days)} 00:00:00`)
    const { records } = await granted(
      ask(boss, () => attendanceApi.getAttendanceRecordMe({ startDate, endDate, clockType: freeHours })),
    )
    expect(records.length).toBeGreaterThan(15)
    const results = records.flatMap(({ attendanceDetails }) => attendanceDetails)
    expect(results.filter(it => it.clockInResult !== 1 || it.clockOutResult !== 1)).toEqual([])
    await close()
  },
)

test('whoever tries out a rule may choose each staff account for it', async () => {
  const { account, ask, close } = await openTestOffice({ scenes: ['attendance'] })
  for (const who of ['13800000002', tech, '13800000004']) {
    const rule = clockRule(who, [{ objectType: 4, objectId: account(who).id }])
    expect(await ask(boss, () => attendanceApi.addRule(rule)), who).toMatchObject({ code: 0 })
  }
  await close()
})

test('on a day off nobody has read reports', async () => {
  vi.setSystemTime(new Date('2026-11-07T10:40+08:00'))
  const { office, close } = await openTestOffice({ scenes: ['reports'] })
  const read = office.store.query(
    `SELECT value FROM "report records", json_each(data, '$.readTimes') WHERE value LIKE '2026-11-07%'`,
  )
  expect(read.all()).toEqual([])
  await close()
})
