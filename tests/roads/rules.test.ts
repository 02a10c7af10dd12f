import { expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import { late, phones, says, top, turnWheel } from '../phone'

const { as } = phones()
const manager = '13800000001'

const tap = (page: Page, name: string | RegExp) => top(page).getByRole('button', { name }).first().click()
const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
const row = (page: Page, label: string) => top(page).getByRole('button', { name: new RegExp(`^${label}`) })
const confirm = (page: Page, name = '确定') =>
  page.getByRole('dialog').last().getByRole('button', { name, exact: true }).click()

const pickTime = async (page: Page, time: string) => {
  for (const [column, value] of time.split(':').entries()) await turnWheel(page, column, value)
  await confirm(page)
}
const pickPeople = async (page: Page, label: string, ...path: string[]) => {
  await row(page, label).click()
  const person = path.pop()!
  for (const department of path) await top(page).getByText(department, { exact: true }).click()
  await top(page).getByText(person, { exact: true }).click()
  await press(page, '确认选择')
}
const name = async (page: Page, text: string) => {
  await row(page, '规则名称').click()
  await page.getByRole('dialog').getByRole('textbox').fill(text)
  await confirm(page, '添加')
}
const place = async (page: Page) => {
  await row(page, '打卡位置').click()
  await press(page, '添加打卡位置')
  await confirm(page, '保存')
  await says(page, '纬度不能为空')
  for (const [label, value] of [
    ['经度', '121.48'],
    ['纬度', '31.23'],
    ['地点', '人民大道'],
  ])
    await page.getByRole('dialog').getByLabel(label, { exact: true }).fill(value)
  await confirm(page, '保存')
  await top(page).getByText('300米').waitFor()
  await press(page, '确认选择')
}

/** Out of the list, once the editor has gone back there. */
const openRule = async (page: Page, text: string) => {
  await top(page).getByRole('button', { name: '新建规则' }).waitFor()
  await top(page).getByText(text, { exact: true }).click()
}

test('a manager makes a rule, is told what is missing, and nobody gets two', async () => {
  const page = await as(manager)
  await page.goto('/subpkg2/pages/clock/ruleList')
  await press(page, '新建规则')
  await press(page, '新增规则')
  await says(page, '请选择打卡人员')
  await pickPeople(page, '打卡人员', '演出运营部', '郑浩然')
  await press(page, '新增规则')
  await says(page, '请设置规则名称')
  await row(page, '规则名称').click()
  await confirm(page, '添加')
  await page.getByText('规则名称不能为空').waitFor()
  await page.getByRole('dialog').getByRole('textbox').fill('运营固定班')
  await confirm(page, '添加')
  await press(page, '新增规则')
  await says(page, '请设置打卡时间')
  await row(page, '打卡时间').click()
  await press(page, '保存打卡时间')
  await says(page, '请设置星期')
  for (const day of '一二三四五')
    await top(page)
      .getByRole('checkbox', { name: `周${day}` })
      .click()
  await press(page, '保存打卡时间')
  await press(page, '新增规则')
  await says(page, '请设置打卡位置')
  await place(page)

  // What was typed outlives a reload.
  await page.reload()
  await top(page).getByText('运营固定班').waitFor()
  await press(page, '新增规则')
  await says(page, '添加成功')
  await top(page).getByText('周一至周五').last().waitFor()

  await press(page, '新建规则')
  await pickPeople(page, '打卡人员', '演出运营部', '郑浩然')
  await name(page, '又一个')
  await row(page, '打卡时间').click()
  await top(page).getByRole('checkbox', { name: '周六' }).click()
  await press(page, '保存打卡时间')
  await place(page)
  await press(page, '新增规则')
  await page.getByText('郑浩然等人已有打卡规则').waitFor()
  await page.getByRole('button', { name: '确定' }).click()
  await page.goBack()

  await openRule(page, '运营固定班')
  await row(page, '规则类型').click()
  await page.getByRole('dialog').getByText('自由上下班').click()
  await says(page, '规则类型暂不支持修改')
  await row(page, '更多设置').click()
  await top(page).getByRole('switch').click()
  await page.goBack()
  await row(page, '节假日与特殊日期').click()
  await press(page, '添加不用打卡的日期')
  await press(page, '确实提交')
  await says(page, '请选择日期')
  await row(page, '选择日期').click()
  await confirm(page)
  await press(page, '确实提交')
  await says(page, '请填写事由')
  await top(page).getByLabel('事由').fill('设备检修')
  await press(page, '确实提交')
  await top(page).getByText('设备检修').waitFor()
  await press(page, '添加不用打卡的日期')
  await row(page, '选择日期').click()
  await confirm(page)
  await top(page).getByLabel('事由').fill('再来一次')
  await press(page, '确实提交')
  await says(page, /^\d{4}-\d\d-\d\d已被占用$/)
  await page.goBack()
  await page.goBack()
  await press(page, '编辑规则')
  await says(page, '修改成功')

  await openRule(page, '运营固定班')
  await row(page, '更多设置').click()
  await expect.poll(() => top(page).getByRole('switch').getAttribute('aria-checked')).toBe('true')
  await page.goBack()
  await row(page, '节假日与特殊日期').click()
  await top(page).getByText('设备检修').waitFor()
})

test('shifts over midnight, a cycle of them, and who works them next week', async () => {
  const page = await as(manager)
  await page.goto('/subpkg2/pages/clock/ruleList')
  await press(page, '新建规则')
  await pickPeople(page, '打卡人员', '演出运营部', '宋嘉宁')
  await name(page, '三班倒')
  await row(page, '规则类型').click()
  await page.getByRole('dialog').getByText('按班次上下班').click()
  await row(page, '排班设置').click()
  await row(page, '班次').click()
  await top(page).getByLabel('设置班次名称').fill('早班')
  await press(page, '保存班次')
  await row(page, '班次').click()
  await press(page, '添加班次')
  await top(page).getByLabel('设置班次名称').fill('夜班')
  await row(page, '上班').click()
  await pickTime(page, '22:00')
  await row(page, '下班').click()
  await pickTime(page, '06:00')
  await top(page).getByText('次日06:00').waitFor()
  await press(page, '保存班次')
  await says(page, '请设置合理的打卡时间范围')
  await row(page, '打卡时段设置').click()
  for (const [at, time] of ['21:00', '23:00', '05:00', '08:00'].entries()) {
    await top(page)
      .getByRole('button', { name: /^(可打卡时间|至)/ })
      .nth(at)
      .click()
    await pickTime(page, time)
  }
  await press(page, '确实提交')
  await press(page, '保存班次')
  await top(page).getByText('22:00-次日06:00').waitFor()
  await page.goBack()
  await page.goBack()
  await place(page)
  await press(page, '新增规则')
  await says(page, '添加成功')

  await openRule(page, '三班倒')
  // The next tap comes sooner than the answer.
  await page.route('**/shift/cycle/list**', late(2000), { times: 1 })
  await row(page, '排班设置').click()
  await row(page, '排班周期').click()
  await top(page).getByLabel('设置周期名称').fill('早夜休')
  await press(page, '保存排班周期')
  await says(page, '请检查错误的周期设置')
  for (const [at, shift] of ['早班', '夜班', '休息'].entries()) {
    if (at) await press(page, '添加')
    await row(page, `第${at + 1}天`).click()
    await page.getByRole('dialog').getByText(shift, { exact: true }).click()
    await confirm(page)
  }
  await press(page, '保存排班周期')
  await row(page, '编辑排班').click()
  await tap(page, /^夜班/)
  await says(page, '请先选择一个时间节点')
  const today = await page.evaluate(() => new Date().toLocaleDateString('sv'))
  // Their first day in the team may still be given a shift, once.
  await press(page, `宋嘉宁 ${today}`)
  await tap(page, /^夜班/)
  await press(page, '提交')
  await says(page, '保存成功')
  await expect.poll(() => top(page).locator('.fresh').count()).toBe(0)
  await press(page, `宋嘉宁 ${today}`)
  await says(page, '暂不支持修改已发生日期')
  await press(page, '下一周')
  await press(page, '宋嘉宁')
  await top(page).getByRole('tab', { name: '周期' }).click()
  await tap(page, /^早夜休/)
  const cells = top(page).getByRole('button', { name: /^宋嘉宁 / })
  const week = ['早班', '夜班', '休息', '早班', '夜班', '休息', '早班']
  await expect.poll(() => cells.allInnerTexts()).toEqual(week)
  await press(page, '提交')
  await says(page, '保存成功')
  await expect.poll(() => top(page).locator('.fresh').count()).toBe(0)
  await page.goBack()
  await row(page, '编辑排班').click()
  await press(page, '下一周')
  await expect.poll(() => cells.allInnerTexts()).toEqual(week)

  // Nobody plans over a week that couldn't be read.
  const schedule = '**/schedule/all?*'
  await page.route(schedule, route => route.fulfill({ status: 502 }))
  await press(page, '宋嘉宁')
  await press(page, '下一周')
  const again = top(page).getByRole('button', { name: '加载失败，点击重试' })
  await again.waitFor()
  await tap(page, /^夜班/)
  await says(page, '排班尚未加载，请稍候')
  await page.unroute(schedule)
  await again.click()
  await expect.poll(() => cells.allInnerTexts()).toEqual(week.map(() => ''))

  // Nor over one that is asked for while a plan is on its way.
  // What is said twice in half a second counts as one.
  await page.getByRole('alert').filter({ hasText: '排班尚未加载' }).waitFor({ state: 'detached' })
  let arrive = () => {}
  const way = new Promise<void>(resolve => (arrive = resolve))
  await page.route('**/clock/shift/schedule', route => way.then(() => route.continue()))
  await press(page, '宋嘉宁')
  await tap(page, /^夜班/)
  await press(page, '提交')
  const told = page.waitForResponse(schedule)
  await press(page, '下一周')
  await told
  await tap(page, /^夜班/)
  await says(page, '排班尚未加载，请稍候')
  arrive()
  await says(page, '保存成功')
  await expect.poll(() => cells.count()).toBe(7)
})
