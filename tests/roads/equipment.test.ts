import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { phones, says, top, wipesAlarms } from '../phone'

const { as } = phones({ kept: true })
const [manager, colleague] = ['13800000001', '13800000003']

const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
const enter = async (page: Page, name: string, tab: string) => {
  await page.goto('/')
  await page.getByRole('button', { name: '工作台' }).click()
  await top(page).getByText(name, { exact: true }).click()
  await top(page).getByRole('tab', { name: tab, selected: true }).waitFor()
}
const switchOf = (page: Page, name: string, checked?: boolean) => top(page).getByRole('switch', { name, checked })
const sheet = (page: Page) => page.getByRole('dialog')

test('a door opens for those who may open it, and everybody sees how it stands', async () => {
  const [me, other] = await Promise.all([as(manager), as(colleague)])
  await enter(me, '智慧门禁', '门禁')
  await enter(other, '智慧门禁', '门禁')

  await switchOf(other, '设备间门禁', false).click()
  await says(other, '暂无权限，请联系管理员！')
  await switchOf(other, '设备间门禁', false).waitFor()

  await switchOf(me, '设备间门禁', false).click()
  await switchOf(other, '设备间门禁', true).waitFor()
  await enter(me, '智慧门禁', '门禁')
  await switchOf(me, '设备间门禁', true).waitFor()
})

test('an air conditioner takes its mode while it is off, and its temperature by degrees', async () => {
  const me = await as(manager)
  await enter(me, '智慧空调', '空调')
  await press(me, '查看排练厅空调')
  const power = (checked: boolean) => sheet(me).getByRole('switch', { name: '排练厅空调', checked })
  const mode = (name: string, selected?: boolean) => sheet(me).getByRole('tab', { name, selected })
  const up = () => sheet(me).getByRole('button', { name: '升高温度' }).click()
  const sides = [
    ['制冷', 20],
    ['制热', 26],
  ] as const
  const isCold = [10, 11, 0, 1, 2].includes(new Date().getMonth())
  const [[runs, degrees], [other, others]] = isCold ? [sides[1], sides[0]] : sides
  await sheet(me).getByText(`${degrees}°C`, { exact: true }).waitFor()
  await mode(other).click()
  await says(me, '空调开启后暂不支持更改模式！')
  await mode(runs, true).waitFor()
  await up()
  await sheet(me)
    .getByText(`${degrees + 1}°C`, { exact: true })
    .waitFor()

  await power(true).click()
  await power(false).waitFor()
  await mode(other).click()
  await sheet(me).getByText(`${others}°C`, { exact: true }).waitFor()
  await up()
  await up()
  await sheet(me)
    .getByText(`${others + 2}°C`, { exact: true })
    .waitFor()

  // The switch waits for the last command, too.
  await sheet(me).locator('.van-switch--loading').waitFor({ state: 'detached' })
  await me.reload()
  await press(me, '查看排练厅空调')
  await power(false).waitFor()
  await mode(other, true).waitFor()
  await sheet(me)
    .getByText(`${others + 2}°C`, { exact: true })
    .waitFor()
})

test('a figure passes its limit, somebody is told, looks, and sees to it', async () => {
  const me = await as(manager)
  await wipesAlarms(me)
  await enter(me, '智慧水位', '水位')
  await press(me, '查看集水坑')
  await sheet(me).getByText('正常', { exact: true }).waitFor()
  await sheet(me).getByRole('button', { name: '设置规则' }).click()
  await top(me).getByLabel('规则名称', { exact: true }).fill('')
  await press(me, '保存')
  await says(me, '规则名称不能为空！')
  await top(me).getByLabel('规则名称', { exact: true }).fill('积水')
  await top(me).getByLabel('水位上限值', { exact: true }).fill('100')
  await press(me, '保存')
  await says(me, '保存成功')

  await me.goto('/')
  await top(me).getByRole('button', { name: '系统消息' }).first().click()
  const notice = '智慧水位：集水坑 大于水位值-报警'
  await top(me).getByText(notice).click()
  await top(me).locator('.notice-card', { hasText: notice }).getByRole('button', { name: '查看详情' }).click()
  await top(me).getByRole('tab', { name: '水位', selected: true }).waitFor()
  await press(me, '查看集水坑')
  await sheet(me).getByText('告警', { exact: true }).nth(1).waitFor()
  await sheet(me).getByRole('button', { name: '重置' }).click()
  await sheet(me).getByText('正常', { exact: true }).waitFor()
  await sheet(me).getByRole('button', { name: '关闭' }).click()

  await press(me, '更多水位设备')
  await top(me).getByText('集水坑', { exact: true }).click()
  await top(me).getByRole('tab', { name: '报警记录' }).click()
  await top(me).getByText('已处理').waitFor()
  await expect.poll(() => top(me).getByText('大于水位值-报警').count()).toBe(1)
})
