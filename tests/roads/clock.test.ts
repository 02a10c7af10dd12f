import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { dayAfter } from '~/model/rules/attendance'
import { getMonthStartAndEndDates } from '~/model/rules/days'
import { phones, top } from '../phone'

const { as } = phones()
const open = async (page: Page) => {
  await page.getByRole('button', { name: '工作台' }).click()
  await top(page).getByText('打卡', { exact: true }).first().click()
}
const disc = (page: Page) => top(page).locator('.clock-disc')

test('the clock follows the windows of a rule while it stays open, into the next day', async () => {
  const page = await as('13800000004')
  const interval = { id: 71, shiftId: 7, clockInTime: '09:00', clockOutTime: '18:00', clockInLimitStart: '04:00', clockInLimitEnd: '10:00', clockOutLimitStart: '16:00', clockOutLimitEnd: '23:59' }
  const rule = { id: 5, name: '坐班', clockType: 1, ruleCommutingParams: [], clockPositions: [], clockShifts: [{ id: 7, isWorkday: 1, week: '1,2,3,4,5', clockShiftTimeIntervals: [interval] }] }
  let isWorkday = true
  // An office that tells of the rule and the calendar alone.
  const answers: [path: string, data: () => unknown][] = [['clock/rule/match/me', () => [rule]], ['clock/check', () => isWorkday], ['calendar/range', () => []], ['attendance/area/me', () => ({ records: [] })]]
  let ahead = 0
  const time = async () => ({ 'office-time': `${(await page.evaluate(() => Date.now())) + ahead} 480` })
  await page.route('**/api/v1/**', async route => {
    const response = await route.fetch()
    await route.fulfill({ response, headers: { ...response.headers(), ...(await time()) } })
  })
  for (const [path, data] of answers) await page.route(`**/api/v1/${path}**`, async route => route.fulfill({ json: { code: 0, msg: '', data: data() }, headers: await time() }))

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
  // A phone that is a day and three hours slow: the office's time counts.
  ahead = 27 * 3_600_000
  await page.clock.setSystemTime(new Date('2026-12-01T15:05:30+08:00'))
  await top(page).getByRole('tab', { name: '外出打卡' }).click()
  await top(page).getByRole('tab', { name: '上下班打卡' }).click()
  await says('2026-12-01T15:05:30', '请18:00后打卡')
  expect(await disc(page).innerText()).toContain('18:05')
  isWorkday = false
  await says('2026-12-01T21:01:00', '今天好好休息无需打卡哟~')
})

test('a phone that is days slow offers the day of the office', async () => {
  const page = await as('13800000002')
  const today = await page.evaluate(() => new Date().toLocaleDateString('sv'))
  await page.clock.setFixedTime(Date.now() - 3 * 86_400_000)
  await page.reload()
  await page.getByRole('button', { name: '工作台' }).click()
  for (const text of ['审批', '外出', '开始时间']) await top(page).getByText(text, { exact: true }).first().click()
  await page.getByRole('dialog').getByRole('button', { name: '确定' }).click()
  await top(page).getByRole('button', { name: /^开始时间/ }).getByText(today).waitFor()
})

test('a punch whose answer was lost is made once', async () => {
  const page = await as('13800000003')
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

test('a fault of the last month is re-clocked from its list, once', async () => {
  const page = await as('13900000006')
  const today = await page.evaluate(() => new Date().toLocaleDateString('sv'))
  const { startDate } = getMonthStartAndEndDates(dayAfter(`${today.slice(0, 7)}-01`, -1))
  await open(page)
  // The clock's page knows the rule that says who may re-clock.
  await disc(page).waitFor()
  await page.goto(`/subpkg3/pages/statistics/statistics?type=1&date=${startDate.slice(0, 7)}`)
  const mend = async () => {
    await top(page).locator('.statistic-line', { hasText: '迟到' }).first().getByRole('button', { name: '处理' }).click()
    await page.getByRole('dialog').getByText('补卡', { exact: true }).click()
  }
  await mend()
  await top(page).getByText(/^上班补卡\(迟到 \d\d:\d\d\)$/).waitFor()
  await top(page).getByLabel('补卡事由').fill('地铁故障')
  await top(page).getByRole('button', { name: '选择审批人' }).click()
  await top(page).getByText('陈立远').click()
  await top(page).getByRole('button', { name: '提交', exact: true }).click()
  await page.getByText('提交成功').waitFor()
  await top(page).getByText('校准状态').waitFor()
  await mend()
  await page.getByText('补卡申请审批中，请勿重复提交').waitFor()
})
