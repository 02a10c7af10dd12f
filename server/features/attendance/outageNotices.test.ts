import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { clockRule, inside } from '~/tests/clocking'
import { granted, openTestOffice } from '~/tests/office'

const data = mkdtempSync(join(tmpdir(), 'outages-'))
const settings = { port: 0, data, timeZone: 'Asia/Shanghai', demo: true, demoPassword: 'halvo-demo', secret: 'test' }
const [boss, home, there] = ['13800000001', '13800000003', '13900000005']
let office: Awaited<ReturnType<typeof openTestOffice>>
const open = async () => void (office = await openTestOffice({ settings }))
const close = async () => {
  await office.close()
  office.office.store.close()
}
const at = async (text: string) => {
  vi.setSystemTime(new Date(`${text}+08:00`))
  await office?.office.scheduledJobs.tick()
}

beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2031-03-17T08:00:00+08:00') })
  await open()
  const people = [home, there].map(mobile => ({ objectType: 4, objectId: office.account(mobile).id }))
  await need(boss, 'POST', 'clock/rule/', clockRule('办公', people))
})
afterAll(async () => {
  await close()
  vi.useRealTimers()
  rmSync(data, { recursive: true, force: true })
})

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

test('nobody suffers for a punch that a closed office kept them from', async () => {
  const closeUntil = async (time: string) => {
    await close()
    vi.setSystemTime(new Date(`${time}+08:00`))
    await open()
    await at(time)
  }
  const days = async (who: string, ...dates: number[]) =>
    (await Promise.all(dates.map(date => dayOf(who, `2031-03-${date}`)))).join(' ')
  await at('2031-03-18T08:55:00')
  await need(there, 'POST', 'clock/in', inside)
  await at('2031-03-18T10:00:00')
  await closeUntil('2031-03-20T09:20:00')
  await at('2031-03-20T09:25:00')
  await need(there, 'POST', 'clock/in', inside)
  await at('2031-03-20T12:00:00')
  await closeUntil('2031-03-20T14:00:00')
  await at('2031-03-22T00:10:00')
  expect(await days(there, 18, 19, 20, 21)).toBe('1/7 7/7 1/6 6/6')
  expect(await days(home, 18, 19, 20, 21)).toBe('6/7 7/7 7/6 6/6')
  await at('2031-03-24T08:55:00')
  await need(there, 'POST', 'clock/in', inside)
  await at('2031-03-24T18:05:00')
  await closeUntil('2031-03-24T20:00:00')
  await at('2031-03-25T00:10:00')
  expect(await days(there, 24), 'who went a little later').toBe('1/7')
  await at('2031-03-25T08:10:00')
  await closeUntil('2031-03-25T08:20:00')
  await at('2031-03-25T09:00:00')
  const [reminder] = (await need(home, 'GET', 'message/notice/list?typeCode=NOTICE')).records
  expect(reminder, 'who may still come').toMatchObject({ name: '上班打卡提醒' })
  const { records } = await need(boss, 'GET', 'message/notice/list?typeCode=NOTICE')
  expect(records.map(({ name }: { name: string }) => name).filter((name: string) => name.includes('停机'))).toEqual([
    '办公系统在3月25日08:10至3月25日08:20停机，期间未能打卡的按无需打卡处理',
    '办公系统在3月24日18:05至3月24日20:00停机，期间未能打卡的按无需打卡处理',
    '办公系统在3月18日10:00至3月20日09:20停机，期间未能打卡的按无需打卡处理',
  ])
})
