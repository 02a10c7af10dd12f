import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { askAs, phones, says, stored, top } from '../phone'

const { as } = phones({ kept: true })
const [boss, keeper, brand] = ['13800000001', '13900000018', '13800000004']

const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
const open = async (page: Page, entry: string) => {
  await page.goto('/')
  await page.getByRole('button', { name: '工作台' }).click()
  await top(page).getByText(entry, { exact: true }).click()
}

test('a customer finds somebody new when their owner leaves', async () => {
  const [owner, manager, successor] = [await as(keeper), await as(boss), await as(brand)]
  await owner.getByRole('button', { name: '通讯录' }).click()
  await top(owner).getByText('添加客户').click()
  await press(owner, '确认添加')
  await says(owner, '请输入姓名！')
  await top(owner).getByLabel('姓名').fill('沈灯光')
  await press(owner, '确认添加')
  await says(owner, '请输入联系方式！')
  await top(owner).getByLabel('联系方式').fill('0571-87123456')
  await expect
    .poll(() => top(owner).getByLabel('联系方式').inputValue(), { message: 'a landline has one digit more' })
    .toBe('057187123456')
  await top(owner).getByLabel('联系方式').fill('135880011223')
  await says(owner, '最多11位')
  await top(owner).getByLabel('联系方式').fill('+86 135 8800 1122')
  await expect
    .poll(() => top(owner).getByLabel('联系方式').inputValue(), { message: 'pasted with country code and spaces' })
    .toBe('13588001122')
  const company = top(owner).getByLabel('所属公司')
  const line = await company.boundingBox()
  await company.fill('杭州海澜文化旅游发展集团舞台技术服务有限公司')
  expect(await company.boundingBox(), 'it stays where it is, however much is typed').toEqual(line)
  await top(owner).getByText('性别').click()
  await owner.getByRole('radio', { name: '男' }).click()
  await owner.getByRole('dialog').getByRole('button', { name: '确定' }).click()
  await press(owner, '确认添加')
  await says(owner, '添加成功！')
  await open(owner, '客户联系')
  await top(owner).getByText('沈灯光').waitFor()
  await expect.poll(() => top(owner).locator('.figures').innerText()).toMatch(/1\s*客户总数\s*1\s*今日新增/)

  await open(manager, '离职继承')
  await top(manager).getByText('有离职成员的客户待分配').waitFor()
  await press(manager, '去分配')
  await press(manager, '确认分配')
  await says(manager, '请选择分配成员！')
  await press(manager, '选择分配成员')
  await top(manager).getByRole('checkbox', { name: '选择市场营销部' }).click()
  await press(manager, '确认选择')
  await says(manager, '重新选择，请勿选择部门！')
  // The picker closes, and opens by itself.
  await top(manager).getByText('可分配成员').waitFor()
  await top(manager).getByRole('searchbox').fill('何雨桐')
  await top(manager).getByRole('searchbox').press('Enter')
  await top(manager).getByText('何雨桐', { exact: true }).click()
  await press(manager, '确认选择')
  await press(manager, '确认分配')
  await says(manager, '请选择要分配的客户！')
  await press(manager, '全选')
  await top(manager).getByText('待分配客户 · 已选3位').waitFor()
  await top(manager)
    .getByRole('checkbox', { name: /唐小棠/ })
    .click()
  await press(manager, '确认分配')
  await manager.getByRole('alertdialog').getByText('将2位客户分配给何雨桐（品牌组）？').waitFor()
  await manager.getByRole('button', { name: '分配', exact: true }).click()
  await says(manager, '分配成功！')
  const rows = top(manager).getByRole('checkbox')
  await expect.poll(() => rows.first().innerText(), { message: 'who waits stands first' }).toContain('唐小棠')
  await expect.poll(() => rows.nth(1).innerText()).toMatch(/已分配给\s*何雨桐（品牌组）/)
  await top(manager).getByRole('heading', { name: '已分配客户' }).waitFor()
  await press(manager, '全选')
  await top(manager).getByText('待分配客户 · 已选1位').waitFor()
  await rows.first().click()
  await rows.nth(1).click()
  await press(manager, '全选')
  // Not those that had gone to the same one before today.
  await top(manager).getByText('待分配客户 · 已选2位').waitFor()

  await open(successor, '离职继承')
  await top(successor).getByText('查看详情').click()
  await top(successor).getByText('贺明轩').first().waitFor()
  await successor.goto('/subpkgRoomClient/pages/customerContact/myclient')
  await top(successor).getByRole('searchbox').fill('+86 139 0651 0778')
  await top(successor).getByRole('searchbox').press('Enter')
  const card = top(successor).locator('.card').filter({ hasText: '金先生' })
  await card.getByLabel('更多').click()
  await successor.getByRole('menuitem', { name: '删除' }).click()
  const question = successor.getByRole('alertdialog')
  await question.getByText('金先生由贺明轩移交，删除后将无法恢复').waitFor()
  await question.getByRole('button', { name: '删除', exact: true }).click()
  await says(successor, '删除成功！')
  await card.waitFor({ state: 'detached' })
})

test('who changes what was sent already hears so, and says whether they mean one more', async () => {
  const owner = await as(brand)
  const sends = async (name: string, note: string) => {
    await owner.goto('/subpkgRoomClient/pages/customerContact/addclient')
    await top(owner).getByLabel('姓名').fill(name)
    await top(owner).getByLabel('联系方式').fill('13588001133')
    // The office has it, but its answer is lost.
    await owner.route('**/custom/own/add', route => route.fetch().then(() => route.abort()), { times: 1 })
    await press(owner, '确认添加')
    await says(owner, '网络错误，请稍后重试！')
    await top(owner).getByLabel('姓名').fill(note)
    await press(owner, '确认添加')
    await owner.getByRole('menu').getByText('上次已提交成功，修改未保存；再次提交会另外新增一条').waitFor()
  }
  const card = (name: string) => top(owner).locator('.card').filter({ hasText: name })
  await sends('许甲', '许乙')
  await owner.getByRole('menu').getByRole('button', { name: '取消' }).click()
  await owner.getByRole('menu').waitFor({ state: 'detached' })
  await press(owner, '确认添加')
  await owner.getByRole('menuitem', { name: '查看已提交的内容' }).click()
  await card('许甲').waitFor()
  await expect.poll(() => card('许乙').count()).toBe(0)
  await sends('许丙', '许丁')
  await owner.getByRole('menuitem', { name: '再新增一条' }).click()
  await says(owner, /^添加成功/)
  await owner.goto('/subpkgRoomClient/pages/customerContact/myclient')
  for (const name of ['许丙', '许丁']) await card(name).waitFor()
})

test('a manager sees what was sold; nobody else finds the way there', async () => {
  const [manager, other] = [await as(boss), await as(brand)]
  await open(manager, '数据中心')
  const figures = top(manager).locator('.figures')
  await figures.getByText(/^￥\d{3},\d{3}\.00$/).waitFor()
  await top(manager).getByText('四季序曲').first().waitFor()
  await top(manager).getByText('组织机构').click()
  await manager.getByRole('radio', { name: '全部' }).click()
  await manager.getByRole('dialog').getByRole('button', { name: '确定' }).click()
  await top(manager).getByRole('button').filter({ hasText: '全部' }).waitFor()
  await figures.getByText(/^￥\d{3},\d{3}\.00$/).waitFor()
  await press(manager, '更多')
  await top(manager).locator('.performance').nth(4).waitFor()

  await other.getByRole('button', { name: '工作台' }).click()
  await top(other).getByText('客户联系', { exact: true }).waitFor()
  await expect.poll(() => top(other).getByText('数据中心').count()).toBe(0)
})

test('a sale that was typed wrongly is put right from the figures that it is part of, for those whom it was sent to', async () => {
  const [manager, reader] = [await as(boss), await as(brand)]
  const templates = (await askAs(manager, 'GET', 'report/template/me')).data as { id: number; reportType: number }[]
  const params = { newOrders: '1', daySales: '88000000', summary: '加演' }
  await askAs(manager, 'POST', 'report/submit', {
    reportTemplateId: templates.find(({ reportType }) => reportType === 10)!.id,
    recipientUsers: [{ id: await stored(reader, 'userId') }],
    reportParams: Object.entries(params).map(([code, value]) => ({ code, value, name: code })),
  })
  await open(manager, '数据中心')
  const figures = top(manager).locator('.figures')
  await figures.getByText(/^￥88,\d{3},\d{3}\.00$/).waitFor()
  await top(manager)
    .getByRole('button', { name: /^来自\d+份票房日报$/ })
    .click()
  await top(manager).getByText('88,000,000.00').click()
  await press(manager, '更正')
  await top(manager).getByText('何雨桐').waitFor()
  // Keys for figures have no minus.
  await top(manager).getByLabel('今日销售额').fill('-8800')
  await top(manager).getByRole('button', { name: '±' }).tap()
  // At a computer the next key leads to the next field.
  await manager.keyboard.press('Tab')
  await top(manager).getByLabel('今日总结').and(manager.locator(':focus')).waitFor()
  await press(manager, '提交')
  // The right one stands in its place, also when the page is loaded anew.
  await top(manager).getByRole('button', { name: '更正' }).waitFor()
  for (const look of [() => manager.reload(), () => manager.goBack()]) {
    await top(manager).getByText('8,800.00').waitFor()
    await look()
  }
  await top(manager).getByText('8,800.00').waitFor()
  await manager.goBack()
  await figures.getByText(/^￥\d{3},\d{3}\.00$/).waitFor()
})
