import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { paramsOf } from '~/model/rules/templateFields'
import { clockRule, inside, shifts } from '~/tests/clocking'
import { granted, openTestOffice } from '~/tests/office'

const data = mkdtempSync(join(tmpdir(), 'holidays-'))
const settings = { port: 0, data, timeZone: 'Asia/Shanghai', demo: true, demoPassword: 'halvo-demo', secret: 'test' }
let office: Awaited<ReturnType<typeof openTestOffice>>
const open = async () => void (office = await openTestOffice({ settings }))
const close = async () => {
  await office.close()
  office.office.store.close()
}
const start = async (lists: object) => {
  await close()
  writeFileSync(join(data, 'holidays.json'), JSON.stringify(lists))
  await open()
}
const at = async (text: string) => {
  vi.setSystemTime(new Date(`${text}+08:00`))
  await office?.office.scheduledJobs.tick()
}
afterAll(async () => {
  await close()
  vi.useRealTimers()
  rmSync(data, { recursive: true, force: true })
})

const [boss, head, home, away, there] = ['13800000001', '13800000002', '13800000003', '13800000004', '13900000005']
const need = (who: string, method: string, path: string, body?: object) => granted(office.as(who)(method, path, body))
/** The results of both punches, and the hours of leave. */
const dayOf = async (mobile: string, day: string) => {
  const range = `startDate=${day}&endDate=${day}&userIds=${office.account(mobile).id}`
  const { records } = await need(boss, 'GET', `attendance/list?${range}`)
  const [leave] = await need(mobile, 'GET', `statistics/attendance/detail/me?${range}&attendanceType=11`)
  const [detail] = records[0]?.attendanceDetails ?? []
  const results = detail && `${detail.clockInResult}/${detail.clockOutResult}`
  return leave ? [results, leave.duration] : results ? [results] : []
}

const leaveOn = async (who: string, first: string, last = first) => {
  await need(who, 'POST', 'application/submit', {
    applicationType: 11,
    params: paramsOf(fieldsOf(kindOf(11)!), {
      leaveType: '1',
      startDate: `${first} 09:00:00`,
      endDate: `${last} 18:00:00`,
      duration: '0.1',
      reason: '休息',
    }),
    auditUser: [{ id: office.account(head).id }],
  })
  const [{ id: applicationId }] = (await need(who, 'GET', 'application/list/me?pageSize=1')).records
  await need(head, 'PUT', 'audit/pass', { applicationId })
}

test('public holidays that the office learns of afterwards were no absences and took no leave', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2031-03-03T08:00:00+08:00') })
  await open()
  const people = [home, away, there].map(mobile => ({ objectType: 4, objectId: office.account(mobile).id }))
  await need(boss, 'POST', 'clock/rule/', clockRule('办公', people))
  await leaveOn(away, '2031-03-04', '2031-03-05')
  await at('2031-03-04T08:55:00')
  await need(there, 'POST', 'clock/in', inside)
  await at('2031-03-07T00:10:00')
  const days = () =>
    Promise.all([home, away, there].flatMap(who => [dayOf(who, '2031-03-04'), dayOf(who, '2031-03-05')]))
  const [absent, onLeave] = [['6/6'], ['7/7', 9]]
  expect(await days()).toEqual([absent, absent, onLeave, onLeave, ['1/6'], absent])

  // Their rule is gone by then.
  const [rule] = (await need(boss, 'GET', 'clock/rule/list')).records.filter(
    ({ name }: { name: string }) => name === '办公',
  )
  await need(boss, 'DELETE', `clock/rule/${rule.id}`)
  await close()
  writeFileSync(join(data, 'holidays.json'), '{"holidays": {"2031-03-04": "调休"}}')
  await open()
  await at('2031-03-07T00:12:00')
  expect(await days()).toEqual([[], absent, [], onLeave, ['1/7'], absent])
})

test('past days follow the list of the last start, in both directions', async () => {
  await start({})
  const people = [home, away, there, head].map(mobile => ({ objectType: 4, objectId: office.account(mobile).id }))
  const rule = clockRule('办公', people, { ruleWhiteList: people.slice(3) }, { ALLOW_SPULLY_CLOCK_IN: '1' })
  const { id } = await need(boss, 'POST', 'clock/rule/', rule)
  const [wednesday, thursday, saturday] = ['2031-03-12', '2031-03-13', '2031-03-15']
  await leaveOn(away, wednesday)
  const clockOn = async (day: string) => {
    for (const time of ['08:55', '18:05']) {
      await at(`${day}T${time}:00`)
      await need(there, 'POST', 'clock/in', inside)
    }
  }
  await clockOn(wednesday)
  // Sent home at noon: that stays, whatever the calendar says.
  await at(`${thursday}T08:55:00`)
  await need(there, 'POST', 'clock/in', inside)
  await at(`${thursday}T12:00:00`)
  await need(boss, 'POST', `rule/${id}/clock/date/special`, {
    isNeedClock: 0,
    isTimeInterval: 0,
    specialDate: thursday,
    specialDateClockTimes: [{ clockInTime: '09:00', clockOutTime: '17:00' }],
    reason: '检修',
  })
  // Nobody has named this year's days: it may be one that is worked for a holiday.
  await clockOn(saturday)
  const days = async () => {
    const found = [home, away, there, head].flatMap(who => [dayOf(who, wednesday), dayOf(who, saturday)])
    return (await Promise.all(found)).map(day => day.join(' ').trim() || 'free').join(', ')
  }
  await at('2031-03-17T00:10:00')
  const [usual, mended] = ['6/6, free, 7/7 9, free, 1/1, 1/1, free, free', '6/6, 6/6, 7/7 9, 6/6, 1/1, 1/1, free, free']
  const [free, worked] = [
    { holidays: { [wednesday]: '调休' } },
    { workdays: { [thursday]: '调休', [saturday]: '调休' } },
  ]
  expect(await days()).toBe(usual)
  for (const [lists, said] of [
    [{ ...free, ...worked }, 'free, 6/6, 0, 6/6, 1/1, 1/1, free, free'],
    [worked, mended],
    [{}, usual],
    [free, 'free, free, 0, free, 1/1, 1/1, free, free'],
    [worked, mended],
  ] as const) {
    await start(lists)
    expect(await days(), JSON.stringify(lists)).toBe(said)
    expect(await dayOf(there, thursday)).toEqual(['1/7'])
  }
  const totals = await need(home, 'GET', `statistics/commuting/total/me?startDate=${saturday}&endDate=${saturday}`)
  expect(totals).toMatchObject({ abnormal: 1, absenteeism: 1 })
})

test('leave of days that nobody has planned follows a new list only in months that nobody was paid by yet', async () => {
  await start({})
  const [lost, kept, open] = ['13900000006', '13900000007', '13900000008']
  const people = [lost, kept, open].map(mobile => ({ objectType: 4, objectId: office.account(mobile).id }))
  await need(boss, 'POST', 'clock/rule/', clockRule('排班', people, { clockType: 3, clockShifts: [shifts.day] }))
  const [paid, unpaid] = ['2031-03-20', '2031-05-08']
  await leaveOn(lost, paid)
  await leaveOn(kept, paid)
  await leaveOn(open, unpaid)
  for (const date of [paid, '2031-03-21', unpaid, '2031-05-09']) await at(`${date}T00:10:00`)
  // An earlier version had counted nothing.
  office.office.store.sql
    .prepare(`UPDATE excuse SET taken = '{}' WHERE userId = ? AND since > ?`)
    .run(office.account(lost).id, Date.parse(`${paid}T00:00:00+08:00`))
  const hours = async () =>
    (await Promise.all([dayOf(lost, paid), dayOf(kept, paid), dayOf(open, unpaid)])).map(([, taken]) => taken)
  expect(await hours()).toEqual([0, 8, 8])
  await start({ holidays: { [paid]: '调休', [unpaid]: '调休' } })
  expect(await hours()).toEqual([0, 8, 0])
  await start({})
  expect(await hours()).toEqual([0, 8, 8])
})
