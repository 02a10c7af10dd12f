import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { AddressBookNode } from '~/model/records/people'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import { alerts, askAs, lying, phones, says, stored, top, turnWheel } from '../phone'

const { as } = phones({ kept: true })
const [boss, tech, brand] = ['13800000001', '13800000003', '13800000004']

const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
const row = (page: Page, text: string) => top(page).getByRole('button').filter({ hasText: text }).first()
const sheet = (page: Page) => page.getByRole('dialog').last()
const inSheet = (page: Page, name: string) => sheet(page).getByRole('button', { name, exact: true }).click()
const work = async (page: Page, entry: string) => {
  await page.goto('/pages/work/work')
  await row(page, entry).click()
}

test('pay from HR to the signature, and nobody else reads it', async () => {
  const [hr, employee, other] = [await as(boss), await as(tech), await as(brand)]
  await work(hr, '人事助手')
  await row(hr, '工资条').click()
  await top(hr).getByRole('button', { name: '未填' }).first().click()
  await press(hr, '确认')
  await says(hr, '请输入员工基本工资！')
  for (const [label, amount] of [
    ['基本工资', '8000'],
    ['应发工资', '八千'],
    ['实发金额', '6500.5'],
  ])
    await top(hr).getByLabel(label, { exact: true }).fill(amount)
  await press(hr, '确认')
  await says(hr, '请输入正确的金额')
  await top(hr).getByLabel('应发工资').fill('8000')
  // A small phone has room for the whole figure beside its ±, too.
  await hr.setViewportSize({ width: 320, height: 844 })
  const held = top(hr).getByLabel('代扣住房公积金')
  await held.fill('-123456.78')
  await expect.poll(() => held.evaluate(it => it.scrollWidth - it.clientWidth)).toBe(0)
  await held.fill('')
  await hr.setViewportSize({ width: 390, height: 844 })
  await press(hr, '确认')
  await says(hr, '添加成功！')

  await press(hr, '选择')
  await press(hr, '确认')
  await says(hr, '请选择发放成员！')
  /** Rows out of sight aren't there; each press of the footer's buttons moves the list here. */
  const toTop = async () => {
    await top(hr).getByRole('checkbox').first().hover()
    await hr.mouse.wheel(0, -3000)
  }
  await toTop()
  const ticked = top(hr).getByRole('checkbox', { name: '周子昂' })
  await press(hr, '全选')
  await expect.poll(() => ticked.getAttribute('aria-checked')).toBe('true')
  await press(hr, '取消全选')
  await ticked.click()
  await press(hr, '确认')
  await inSheet(hr, '取消')
  await says(hr, '取消发送！')
  // A press that a leaving sheet takes would scroll the list.
  await hr.getByRole('dialog').waitFor({ state: 'detached' })
  await press(hr, '确认')
  await sheet(hr).getByRole('textbox').fill('年终奖')
  await inSheet(hr, '发送')
  await says(hr, '发送成功！')
  await toTop()
  await top(hr)
    .getByText(/待确认：.*年终奖/)
    .waitFor()
  // Nobody is sent theirs again with the next ones.
  await expect.poll(() => ticked.getAttribute('aria-checked')).toBe('false')
  // The next pay under the title of the last one.
  await ticked.click()
  await press(hr, '确认')
  await inSheet(hr, '发送')
  await hr
    .getByRole('alertdialog')
    .getByText(/将替换1人未确认的“年终奖”（\d+月\d+日发放）/)
    .waitFor()
  await hr.getByRole('alertdialog').getByRole('button', { name: '取消' }).click()
  await says(hr, '取消发送！')

  await employee.goto('/pages/index/noticeDetails')
  await row(employee, '人事助手').click()
  const notice = top(employee).locator('.notice').filter({ hasText: '年终奖' })
  await notice.getByText('去确认').click()
  await press(employee, '签字确认本月工资')
  await inSheet(employee, '确认')
  await says(employee, '签名不能为空')
  const pad = (await employee.getByLabel('签名区域').boundingBox())!
  await employee.mouse.move(pad.x + 60, pad.y + 60)
  await employee.mouse.down()
  await employee.mouse.move(pad.x + 220, pad.y + 120, { steps: 6 })
  await employee.mouse.up()
  // The office has it, but its answer is lost.
  await employee.route('**/wages/sign', route => route.fetch().then(() => route.abort()), { times: 1 })
  await inSheet(employee, '确认')
  await says(employee, '网络错误，请稍后重试！')
  await inSheet(employee, '确认')
  await says(employee, '确认成功！')
  await top(employee).getByText('已确认').waitFor()
  const { id } = await employee.evaluate(() => JSON.parse((history.state as { query: string }).query) as { id: number })
  await employee.goBack()
  await notice.getByText('已确认').waitFor()

  await other.goto(`/subpkg/pages/personnel/payrolldetail?id=${id}`)
  await says(other, '权限不足')
  await expect.poll(() => top(other).getByText('工资详情').count()).toBe(0)
})

test('a long list keeps its rows while it scrolls', async () => {
  const hr = await as(boss)
  await hr.goto('/subpkg/pages/personnel/payrollpeople')
  const rows = top(hr).locator('.pay-row')
  const seen = (await rows.nth(9).elementHandle())!
  const name = await seen.innerText()
  const first = await rows.first().innerText()
  await top(hr)
    .locator('.page-scroll')
    .evaluate(list => list.scrollTo(0, 600))
  await expect.poll(() => rows.first().innerText()).not.toBe(first)
  expect(await seen.evaluate(row => row.isConnected && (row as HTMLElement).innerText)).toBe(name)
})

test('a bulletin reaches those whom it names', async () => {
  const [manager, reader, outsider] = [await as(boss), await as(tech), await as(brand)]
  await work(manager, '公告')
  await press(manager, '发公告')
  const fill = { 标题: '消防演练', 作者: '安全办', 内容: '周五下午三点，请听从引导员指挥。' }
  for (const [label, refusal] of [
    ['标题', '请输入标题'],
    ['作者', '请输入作者'],
    ['', '请选择发送范围'],
    ['内容', '请输入公告内容'],
  ] as const) {
    await press(manager, '发送')
    await says(manager, refusal)
    if (label) await top(manager).getByLabel(label).fill(fill[label])
    else {
      await press(manager, '选择发送范围')
      await top(manager).getByRole('searchbox').fill('周子昂')
      await manager.route(/address\/book\/list\?/, route => route.abort(), { times: 1 })
      await top(manager).getByRole('searchbox').press('Enter')
      await press(manager, '加载失败，点击重试')
      await top(manager).getByText('周子昂', { exact: true }).click()
      await press(manager, '确认选择')
    }
  }
  const [chooser] = await Promise.all([manager.waitForEvent('filechooser'), press(manager, '上传文件')])
  await chooser.setFiles({
    name: '路线.png',
    mimeType: 'image/png',
    buffer: Buffer.from(
      'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
      'base64',
    ),
  })
  await press(manager, '重命名')
  await inSheet(manager, '取消')
  await press(manager, '发送')
  const card = (page: Page) => top(page).getByRole('link').filter({ hasText: '消防演练' })
  await card(manager).waitFor()

  await work(reader, '公告')
  await card(reader).click()
  await top(reader).getByAltText('路线.png').waitFor()
  await top(reader).getByLabel('点赞').click()
  await says(reader, '点赞成功')
  await work(outsider, '公告')
  await top(outsider).getByText('音乐会值班安排').waitFor()
  await expect.poll(() => card(outsider).count()).toBe(0)

  await card(manager).click({ delay: 700 })
  await press(manager, '删除')
  await says(manager, '删除成功！')
  await card(manager).waitFor({ state: 'detached' })
})

test('全选 names every department: by that the office knows a bulletin for those to come, too', async () => {
  const manager = await as(boss)
  await manager.goto('/subpkg/pages/notice/announce')
  for (const label of ['标题', '作者', '内容']) await top(manager).getByLabel(label).fill('开业')
  await press(manager, '选择发送范围')
  await top(manager).getByRole('checkbox', { name: '全选', exact: true }).click()
  await press(manager, '确认选择')
  const [sent] = await Promise.all([manager.waitForRequest(/release\/bulletin$/), press(manager, '发送')])
  const { data } = await askAs(manager, 'GET', `address/book/list/tree/${await stored(manager, 'OrganizingId')}`)
  const departments = (data as AddressBookNode[]).filter(({ type }) => type === nodeTypes.department)
  expect((sent.postDataJSON() as { departmentIds: number[] }).departmentIds).toEqual(departments.map(({ id }) => id))
  expect(departments.length).toBeGreaterThan(1)
})

test('an employee keeps their own file; nothing of it stays on the phone after the logout', async () => {
  const me = await as('13900000015')
  await work(me, '人事助手')
  await row(me, '查看完整资料').click()
  await row(me, '教育经历').click()
  await press(me, '编辑教育经历1')
  await press(me, '保存')
  await says(me, '学位不能为空！')
  for (const [label, text] of Object.entries({ 学历: '本科', 毕业院校: '上海戏剧学院', 专业: '灯光', 学位: '学士' }))
    await top(me).getByLabel(label, { exact: true }).fill(text)
  const pick = async (label: string, year: string) => {
    await row(me, label).click()
    await turnWheel(me, 0, year)
    await inSheet(me, '确定')
    await row(me, label).getByText(`${year}-`).waitFor()
  }
  const year = new Date().getFullYear()
  for (const label of ['入学时间', '毕业时间']) await pick(label, `${year}`)
  await press(me, '保存')
  await says(me, '入学时间应小于毕业时间!')
  await pick('入学时间', `${year - 4}`)
  // The office has it, and nobody hears.
  await me.route('**/educational/experience', async route => (await route.fetch(), await route.abort()), { times: 1 })
  await press(me, '保存')
  await says(me, '网络错误，请稍后重试！')
  await press(me, '保存')
  await says(me, '保存成功！')
  await row(me, '教育经历').getByText('上海戏剧学院').waitFor()
  await expect.poll(() => row(me, '教育经历').getByText('上海戏剧学院').count()).toBe(1)

  await row(me, '家庭成员').click()
  const member = (at: number) =>
    top(me)
      .locator('section')
      .filter({ hasText: `家庭成员${at}` })
  const fillIn = async (at: number, name: string) => {
    await press(me, `编辑家庭成员${at}`)
    for (const [label, text] of Object.entries({ 姓名: name, 关系: '子女', 手机: '13912345678', 住址: '黄浦区' }))
      await member(at).getByLabel(`家人${label}`, { exact: true }).fill(text)
  }
  await fillIn(1, '大宝')
  await press(me, '添加家庭成员')
  await fillIn(2, '小宝')
  // One step back, or a phone that begins anew, takes nothing of it unasked.
  await me.goBack()
  await me.getByText('修改尚未保存').waitFor()
  await me.getByRole('menuitem', { name: '继续填写' }).click()
  await me.reload()
  for (const [at, name] of ['大宝', '小宝'].entries())
    await expect
      .poll(() =>
        member(at + 1)
          .getByLabel('家人姓名')
          .inputValue(),
      )
      .toBe(name)
  await member(1).getByRole('button', { name: '保存' }).click()
  await member(1).getByRole('button', { name: '保存' }).waitFor({ state: 'detached' })
  await member(2).getByRole('button', { name: '保存' }).click()
  for (const name of ['大宝', '小宝']) await row(me, '家庭成员').getByText(name).waitFor()

  const portrait = () => top(me).locator('.file-picture').getAttribute('src')
  const face = await portrait()
  // What is no picture fails only once the old one is back.
  let failed = () => {}
  const isBack = new Promise<void>(resolve => (failed = resolve))
  await me.route(/%E7%AE%80%E5%8E%86|简历/, route => isBack.then(() => route.abort()))
  const [chooser] = await Promise.all([me.waitForEvent('filechooser'), row(me, '头像').click()])
  await chooser.setFiles({ name: '简历.txt', mimeType: 'text/plain', buffer: Buffer.from('-') })
  await says(me, '请重新上传图片')
  await expect.poll(portrait).toBe(face)
  const told = me.waitForEvent('requestfailed')
  failed()
  await told
  await expect.poll(portrait).toBe(face)

  // Nobody was born today, where the wheels begin.
  await row(me, '出生日期').click()
  const birthday = top(me).getByRole('button', { name: '出生日期' })
  const before = await birthday.innerText()
  await birthday.click()
  await me.getByRole('dialog').getByRole('button', { name: '确定' }).click()
  await expect.poll(() => birthday.innerText()).toBe(before)
  await press(me, '确认保存')
  await row(me, '社保账号').waitFor()
  expect(await alerts(me), 'nothing was chosen').toEqual([])

  const account = '622202110000234567'
  for (const [label, text] of Object.entries({ 社保账号: account, 职位: '灯光总监' })) {
    await row(me, label).click()
    await top(me).getByLabel(label).fill(text)
    await press(me, '确认保存')
    await row(me, label).getByText(text).waitFor()
  }
  await press(me, '返回')
  await top(me).getByText('灯光总监').waitFor()
  await me.goto('/pages/my/my')
  await me.getByText('设置', { exact: true }).click()
  let times = 0
  await me.route('**/quit/login', route => {
    times++
    return route.continue()
  })
  for (let press = 0; press < 2; press++) await me.getByText('退出登录').click()
  await me.getByRole('tab', { name: '账号密码' }).waitFor()
  expect(times, 'an impatient press ends nothing twice').toBe(1)
  const kept = await lying(me)
  expect(kept).toContain('device.consent')
  for (const secret of [account, '上海戏剧学院', 'api/v1/employee']) expect(kept).not.toContain(secret)
})
