import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { phones, top } from '../phone'

const { as } = phones()
const open = async (page: Page) => {
  await page.getByRole('button', { name: '工作台' }).click()
  await top(page).getByText('打卡', { exact: true }).first().click()
}
const disc = (page: Page) => top(page).locator('.clock-disc')

test('the clock follows the windows of a rule while it stays open, into the next day', async () => {
  const page = await as('13800000004', { worker: false })
  const interval = { id: 71, shiftId: 7, clockInTime: '09:00', clockOutTime: '18:00', clockInLimitStart: '04:00', clockInLimitEnd: '10:00', clockOutLimitStart: '16:00', clockOutLimitEnd: '23:59' }
  const rule = { id: 5, name: '坐班', clockType: 1, ruleCommutingParams: [], clockPositions: [], clockShifts: [{ id: 7, isWorkday: 1, week: '1,2,3,4,5', clockShiftTimeIntervals: [interval] }] }
  let isWorkday = true
  // An office that tells of the rule and the calendar alone.
  const answers: [path: string, data: () => unknown][] = [['clock/rule/match/me', () => [rule]], ['clock/check', () => isWorkday], ['calendar/range', () => []], ['attendance/area/me', () => ({ records: [] })]]
  for (const [path, data] of answers) await page.route(`**/api/v1/${path}**`, route => route.fulfill({ json: { code: 0, msg: '', data: data() } }))

  await page.clock.install({ time: new Date('2026-12-02T09:00:00+08:00') })
  await open(page)
  const says = async (time: string, text: string) => {
    await page.clock.setSystemTime(new Date(`${time}+08:00`))
    await page.clock.runFor(1100)
    await top(page).getByText(text, { exact: true }).waitFor()
  }
  await says('2026-12-02T09:00:00', '上班打卡')
  await says('2026-12-02T12:00:00', '未到打卡时间')
  await says('2026-12-02T17:00:00', '请18:00后打卡')
  isWorkday = false
  await says('2026-12-03T00:01:00', '今天好好休息无需打卡哟~')
})

test('a punch whose answer was lost is made once', async () => {
  const page = await as('13800000003', { worker: false })
  await open(page)
  await top(page).getByRole('tab', { name: '外出打卡' }).click()
  await page.route('**/api/v1/clock/in', async route => {
    await route.fetch()
    await route.abort()
  }, { times: 1 })
  await top(page).getByText('上海市').waitFor()
  await disc(page).click()
  await page.getByText('网络错误，请稍后重试！').waitFor()
  await disc(page).click()
  await top(page).getByText('外出打卡成功').waitFor()
  await top(page).getByRole('button', { name: '重新打卡' }).click()
  expect(await disc(page).innerText()).toContain('第2次外出')
})
