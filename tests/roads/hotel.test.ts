import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { byShifts } from '~/model/rules/attendance/clockTypes'
import { readMoment } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import { clockRule, interval, shifts, workday } from '../clocking'
import { askAs, phones, says, stored, top, turnWheel } from '../phone'

const { as } = phones()
const [manager, porter, cook] = ['13800000001', '13800000004', '13900000015']

const press = (page: Page, name: string | RegExp) => top(page).getByRole('button', { name }).first().click()
const confirm = (page: Page) => page.getByRole('dialog').last().getByRole('button', { name: '确定' }).click()
const pickTime = async (page: Page, label: string, time: string) => {
  await press(page, new RegExp(`^${label}`))
  for (const [column, value] of time.split(/\D/).entries()) await turnWheel(page, column, value)
  await confirm(page)
}
/** Between the date and the time stands its weekday. */
const shown = (moment: string) => new RegExp(moment.replace(' ', '.* '))
const look = async (page: Page, name: string) => {
  if (!process.env.PICTURES) return
  await page.evaluate(() => void (document.documentElement.style.opacity = '1'))
  await page.waitForTimeout(400)
  await page.screenshot({ path: `${process.env.PICTURES}/${name}.png` })
}
const ask = async <T>(page: Page, method: string, path: string, body?: object) => {
  const { code, msg, data } = (await askAs(page, method, path, body)) as { code: number; msg: string; data: T }
  expect(code, `${path}: ${msg}`).toBe(0)
  return data
}

/** Whoever goes a road again still has the rule of the first time. */
const forget = async (hr: Page, own: Page, { name }: { name: string }) => {
  for (const rule of await ask<{ id: number; name: string }[]>(own, 'GET', 'clock/rule/match/me'))
    if (rule.name === name) await ask(hr, 'DELETE', `clock/rule/${rule.id}`, {})
}

test('a hotel plans its nights: the shifts are set without a refusal, read by who works them, and a leave for one takes it whole', async () => {
  const [hr, own] = await Promise.all([as(manager), as(porter)])
  const today = await own.evaluate(() => new Date().toLocaleDateString('sv'))
  const userId = (await stored(own, 'userId')) as number
  const rule = clockRule('客房', [{ objectType: 4, objectId: userId }], {
    clockType: byShifts,
    clockShifts: [{ ...shifts.day, name: '白班' }],
  })
  await forget(hr, own, rule)
  const { id: ruleId } = await ask<{ id: number }>(hr, 'POST', 'clock/rule/', rule)

  for (const [name, from, to] of [
    ['早班', '06:30', '14:30'],
    ['夜班', '22:00', '06:00'],
  ]) {
    await hr.goto(`/subpkg2/pages/clock/shift/setShift?id=${ruleId}&ruleType=3`)
    await top(hr).getByLabel('设置班次名称').fill(name)
    await pickTime(hr, '上班', from)
    await pickTime(hr, '下班', to)
    await press(hr, /^打卡时段设置/)
    await look(hr, `windows ${from.slice(0, 2)}`)
    await press(hr, '确实提交')
    await press(hr, '保存班次')
    // Left before its answer came, the form would ask whether to add another one.
    await says(hr, '添加成功')
    await expect
      .poll(async () => JSON.stringify(await ask(hr, 'GET', `rule/clock/shift/list?ruleId=${ruleId}`)))
      .toContain(name)
    // The same words within half a second are one message.
    await hr.waitForTimeout(500)
  }

  const { records } = await ask<{ records: { id: number; name: string }[] }>(
    hr,
    'GET',
    `rule/clock/shift/list?ruleId=${ruleId}`,
  )
  const shiftOf = (name: string) => records.find(it => it.name === name)!.id
  const days = Array.from({ length: 14 }, (_, at) => dayAfter(today, at + 1))
  const names = days.map((_, at) => ['夜班', '夜班', '休息', '早班'][at % 4])
  const clockShiftSchedules = days.map((shiftDate, at) => ({ shiftDate, shiftId: shiftOf(names[at]) }))
  await ask(hr, 'POST', 'rule/clock/shift/schedule', {
    ...{ ruleId, startDate: days[0], endDate: days.at(-1) },
    userClockShiftSchedules: [{ userId, days, clockShiftSchedules }],
  })
  await own.goto('/subpkg2/pages/notify/notifyList?typeCode=NOTICE&name=通知')
  await look(own, 'plan')

  const usual = workday()
  const proposals = [
    [days[1], '00:00', `${days[1]} 23:59`],
    [days[3], '00:00', `${days[3]} 23:59`],
    [usual, '09:00', `${usual} 18:00`],
  ]
  for (const [date, from, until] of proposals) {
    // Nobody has given them a rule.
    if (date === usual)
      await own.route('**/api/v1/clock/rule/match/me**', route =>
        route.fulfill({ json: { code: 0, msg: '', data: [] } }),
      )
    await own.goto('/subpkgApprove/pages/exaMine/exaMine')
    await press(own, '请假')
    await press(own, /^请假类型/)
    await own.getByRole('radio', { name: '年假' }).click()
    await confirm(own)
    await press(own, /^开始时间/)
    for (const [at, part] of date.split('-').entries()) await turnWheel(own, at, part)
    await look(own, `leave ${from.slice(0, 2)} wheel`)
    await confirm(own)
    await top(own)
      .getByText(shown(`${date} ${from}`))
      .waitFor()
    await press(own, /^结束时间/)
    await confirm(own)
    await top(own).getByText(shown(until)).waitFor()
    await top(own).getByText(`8.0小时`).waitFor()
    await look(own, `leave ${from.slice(0, 2)}`)
    await top(own).getByLabel('请假事由').fill('回家')
    // The next paper goes the same way.
    if (date === days[1]) {
      await press(own, '选择审批人')
      await top(own).getByText('陈立远', { exact: true }).click()
    }
    await press(own, '提交')
    await says(own, '提交成功')
    await own.waitForTimeout(500)
  }

  // Agreed to, each takes the whole of its day.
  const filed = 'application/audit/list/me?result=0,3&pageSize=500'
  const papers = await ask<{ records: { id: number }[] }>(hr, 'GET', filed)
  for (const { id } of papers.records.slice(-proposals.length))
    await ask(hr, 'PUT', 'audit/pass', { applicationId: id })
  const range = `startDate=${days[0]} 00:00:00&endDate=${days[4]} 23:59:59`
  const taken = await ask<{ duration: number }[]>(
    own,
    'GET',
    `statistics/attendance/detail/me?${range}&attendanceType=11`,
  )
  expect(taken.map(({ duration }) => duration)).toEqual([8, 8])

  // Whoever leaves within a night has the rest of it off, also where they say so last.
  await own.unroute('**/api/v1/clock/rule/match/me**')
  await own.goto('/subpkgApprove/pages/exaMine/exaMine')
  await press(own, '请假')
  await pickTime(own, '开始时间', days[3])
  await press(own, /^结束时间/)
  await confirm(own)
  await top(own).getByText('8.0小时').waitFor()
  await pickTime(own, '开始时间', `${days[4]} 23:00`)
  await top(own)
    .getByText(shown(`${days[5]} 06:00`))
    .waitFor()
  await top(own).getByText('7.0小时').waitFor()
})

test('leave ends with the hours of its last day, whichever that becomes, unless somebody sets a time of their own', async () => {
  const [hr, own] = await Promise.all([as(manager), as(cook)])
  const today = await own.evaluate(() => new Date().toLocaleDateString('sv'))
  const days = [1, 2, 3, 4, 5, 6, 7].map(at => dayAfter(today, at))
  const [first, short, free, next] = days
  const clockShifts = days.flatMap(date => {
    if (date === free) return []
    const until = date === short ? '16:00' : '18:00'
    const hours = interval('09:00', until, ['04:00', '12:00'], ['12:01', '23:59'])
    return { week: String(readMoment(date).getDay()), isWorkday: 1, clockShiftTimeIntervals: [hours] }
  })
  const people = [{ objectType: 4, objectId: (await stored(own, 'userId')) as number }]
  const rule = clockRule('厨房', people, { clockShifts }, { FESTIVAL_AND_HOLIDAY_NEED_CLOCK_SWITCH: '1' })
  await forget(hr, own, rule)
  await ask(hr, 'POST', 'clock/rule/', rule)

  await own.goto('/subpkgApprove/pages/exaMine/exaMine')
  await press(own, '请假')
  // Some say first until when.
  await pickTime(own, '结束时间', short)
  await top(own)
    .getByText(shown(`${short} 16:00`))
    .waitFor()
  await pickTime(own, '开始时间', first)
  for (const [chosen, until, hours] of [
    [short, `${short} 16:00`, '16.0'],
    [free, `${free} 16:00`, '16.0'],
    [next, `${next} 18:00`, '25.0'],
    [`${next} 13:00`, `${next} 13:00`, '20.0'],
    [short, `${short} 13:00`, '13.0'],
  ]) {
    await pickTime(own, '结束时间', chosen)
    await top(own).getByText(shown(until)).waitFor()
    await top(own).getByText(`${hours}小时`).waitFor()
  }
})

test('whoever works free hours is offered the usual ones for a day off', async () => {
  const own = await as('13800000003')
  await own.goto('/subpkgApprove/pages/exaMine/exaMine')
  await press(own, '请假')
  for (const [label, time] of [
    ['开始时间', '09:00'],
    ['结束时间', '18:00'],
  ]) {
    await press(own, new RegExp(`^${label}`))
    await confirm(own)
    await top(own).getByText(time).waitFor({ timeout: 10_000 })
  }
})
