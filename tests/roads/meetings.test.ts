import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { phones, says, top, turnWheel } from '../phone'

const { as } = phones({ kept: true })
const [boss, head, tech, brand] = ['13800000001', '13800000002', '13800000003', '13800000004']

const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
const row = (page: Page, text: string) => top(page).getByRole('button').filter({ hasText: text }).first()
const sheet = (page: Page) => page.getByRole('dialog').last()
const confirm = (page: Page) => sheet(page).getByRole('button', { name: '确定', exact: true }).click()
const action = (page: Page, name: string) => page.getByRole('menuitem', { name, exact: true }).click()

const nextYear = new Date().getFullYear() + 1
/** Ticks people in the picker that is open, searching for each. */
const tickPeople = async (page: Page, names: string[], button: string) => {
  for (const name of names) {
    await top(page).getByRole('searchbox').fill(name)
    await top(page).getByRole('searchbox').press('Enter')
    await top(page).getByText(name, { exact: true }).click()
  }
  await press(page, button)
}

/** Fills in the application as far as the slot page. */
const chooseDay = async (page: Page, room: string) => {
  await page.goto('/subpkgApprove/pages/exaMine/exaMine')
  await row(page, '会议室预定').click()
  await row(page, '预定时间').click()
  await says(page, '请先选择日期')
  await row(page, '会议室名称').click()
  await sheet(page).getByText(room, { exact: true }).click()
  await confirm(page)
  await row(page, '预定日期').click()
  await turnWheel(page, 0, nextYear)
  await confirm(page)
  await row(page, '预定时间').click()
}
const slot = (page: Page, time: string) => top(page).getByRole('button', { name: time })
const submit = async (page: Page) => {
  await top(page).getByLabel('参会人数').fill('4')
  if (!(await top(page).getByLabel('移除陈立远').count())) {
    await press(page, '选择审批人')
    await top(page).getByText('陈立远', { exact: true }).click()
  }
  await press(page, '提交')
}
const agree = async (page: Page, who: string) => {
  await page.goto('/subpkgApprove/pages/exaMine/exaMine')
  await top(page).getByText('我审批的', { exact: true }).click()
  await row(page, `${who}的会议室预定`).click()
  await press(page, '同意')
}

test('two want the same room: who is approved has it, the other reads why not', async () => {
  const [manager, first, second] = [await as(boss), await as(tech), await as(brand)]
  await manager.goto('/subpkgRoomClient/pages/boardroom/boardroom')
  await press(manager, '会议室创建')
  await press(manager, '创建会议室')
  await press(manager, '完成')
  await says(manager, '请输入会议室名称')
  for (const [label, text] of [
    ['会议室名称', '道具间'],
    ['容纳人数', '6'],
    ['所在位置', '地下一层'],
  ])
    await top(manager).getByLabel(label).fill(text)
  await row(manager, '设备').click()
  await sheet(manager).getByText('白板').click()
  await confirm(manager)
  await press(manager, '完成')
  await says(manager, '会议室创建成功')

  for (const phone of [first, second]) {
    await chooseDay(phone, '道具间')
    await slot(phone, '09:00-09:30').click()
    await slot(phone, '10:00-10:30').click()
    await says(phone, '请选择连续的时间段！')
    await expect.poll(() => top(phone).getByRole('button', { name: '确认选中' }).count()).toBe(0)
    await slot(phone, '09:30-10:00').click()
    await press(phone, '确认选中 09:00-10:30')
    await row(phone, '09:00-10:30').waitFor()
  }
  for (const phone of [first, second]) {
    await submit(phone)
    await says(phone, '提交成功')
  }
  await agree(manager, '周子昂')
  await says(manager, '审批通过')
  await agree(manager, '何雨桐')
  await says(manager, '该时段已被周子昂预定，请重新选择')

  await chooseDay(second, '道具间')
  const taken = slot(second, '09:30-10:00')
  await taken.getByText('周子昂').waitFor()
  await expect.poll(() => taken.isDisabled()).toBe(true)
  await expect.poll(() => slot(second, '10:30-11:00').isEnabled()).toBe(true)
})

test('a room’s day is there to look at: its slots take no tap, and one button goes on to the application for it', async () => {
  const page = await as(tech)
  await page.goto('/subpkgRoomClient/pages/boardroom/boardroom')
  await press(page, '今天')
  await press(page, '我的预定')
  await page.goBack()
  await top(page).getByRole('button', { name: '今天', expanded: false }).waitFor()
  await row(page, '一号会议室').click()
  await expect.poll(() => slot(page, '23:00-23:30').isDisabled()).toBe(true)
  await press(page, '预定')
  await row(page, '会议室名称').getByText('一号会议室').waitFor()
  await row(page, '预定日期').getByText(`${new Date().getFullYear()}-`).waitFor()
  await row(page, '预定时间').click()
  await top(page).getByRole('heading', { name: '一号会议室' }).waitFor()
  await expect.poll(() => top(page).getByRole('button', { name: '预定', exact: true }).count()).toBe(0)
  for (let steps = 2; steps--;) await page.goBack()
  // What is asked for takes no half hour yet.
  await top(page).getByText('待审批的预定在').waitFor()

  // As a colleague opens it who was sent its address.
  await page.goto(page.url())
  await top(page).getByRole('heading', { name: '一号会议室' }).waitFor()
})

test('a booking afterwards: more people, another time, an answer, and somebody who leaves', async () => {
  const [organizer, guest, leaver] = [await as(tech), await as(brand), await as(head)]
  const open = async (page: Page, title: string) => {
    await page.goto('/subpkgRoomClient/pages/boardroom/myschedule')
    await row(page, title).click()
  }
  await open(organizer, '吊杆检修协调')
  await row(organizer, '参与人').click()
  await press(organizer, '添加成员')
  await tickPeople(organizer, ['何雨桐', '林晓雯', '曹雪晴'], '确认选择')
  await says(organizer, '修改参会人成功！')
  await top(organizer).getByText('林晓雯', { exact: true }).waitFor()
  await organizer.goBack()

  await press(organizer, '更多')
  await action(organizer, '编辑')
  await top(organizer).getByPlaceholder('添加地点').fill('舞台左侧')
  await organizer.reload()
  await top(organizer).getByLabel('移除曹雪晴').click()
  await row(organizer, '日期').click()
  await turnWheel(organizer, 0, nextYear)
  await confirm(organizer)
  await row(organizer, '结束').click()
  await turnWheel(organizer, 0, '10')
  await confirm(organizer)
  await press(organizer, '确认修改预定')
  await says(organizer, '会议开始时间需小于结束时间！')
  await row(organizer, '结束').click()
  await turnWheel(organizer, 0, '11')
  await confirm(organizer)
  await press(organizer, '确认修改预定')
  await says(organizer, '修改会议成功！')
  await top(organizer).getByText('舞台左侧').waitFor()
  await row(organizer, '参与人').filter({ hasNotText: '曹雪晴' }).waitFor()

  await open(guest, '吊杆检修协调')
  await top(guest).getByText('10:00-11:00').waitFor()
  await press(guest, '接受')
  await top(guest).getByRole('button', { name: '已接受' }).waitFor()
  await row(organizer, '参与人').click()
  await press(organizer, '添加成员')
  await open(leaver, '吊杆检修协调')
  await press(leaver, '更多')
  await expect.poll(() => leaver.getByRole('menuitem', { name: '编辑' }).count()).toBe(0)
  await action(leaver, '离开日程')
  await says(leaver, '删除成功！')
  // Open pages hear of it, and who was still ticked isn't asked again.
  await row(guest, '参与人').filter({ hasNotText: '林晓雯' }).waitFor()
  await tickPeople(organizer, ['唐一鸣'], '确认选择')
  await top(organizer).getByText('唐一鸣', { exact: true }).waitFor()
  await expect.poll(() => top(organizer).getByText('林晓雯', { exact: true }).count()).toBe(0)
})

test('an invitation: one declines with a reason, one agrees, then it is revoked', async () => {
  const [inviter, busy, free] = [await as(head), await as(tech), await as(brand)]
  const list = async (page: Page, tab: string) => {
    await page.goto('/subpkgRoomClient/pages/invitmeet/invitmeetList')
    await top(page).getByRole('tab', { name: tab }).click()
  }
  await list(inviter, '我参加的')
  await press(inviter, '新建会议邀请')
  await press(inviter, '确认邀请')
  await says(inviter, '会议室名称不能为空')
  await top(inviter).getByLabel('会议名称').fill('年终彩排')
  for (const label of ['开始时间', '结束时间']) {
    await row(inviter, label).click()
    await turnWheel(inviter, 0, nextYear)
    if (label === '结束时间') await turnWheel(inviter, 4, '02')
    await confirm(inviter)
  }
  await top(inviter).getByLabel('会议地点').fill('排练厅')
  await press(inviter, '选择参会人')
  await tickPeople(inviter, ['周子昂', '何雨桐'], '确认选择')
  await press(inviter, '确认邀请')
  await says(inviter, '会议邀请成功')
  await row(inviter, '年终彩排').getByText('会议正常').waitFor()

  await list(busy, '我参加的')
  await row(busy, '年终彩排').getByText('待处理').waitFor()
  await row(busy, '年终彩排').click()
  await press(busy, '无法参加')
  // Whoever sits at a desk copies the address for a colleague.
  const copied = await free.context().newPage()
  await copied.goto(busy.url())
  await top(copied).getByText('年终彩排').waitFor()
  await copied.close()
  await says(busy, '理由不能为空')
  await top(busy).getByLabel('意见').fill('当天在外地')
  await press(busy, '无法参加')
  await row(busy, '年终彩排').getByText('已拒绝前往会议').waitFor()
  await list(free, '我参加的')
  await row(free, '年终彩排').click()
  await press(free, '同意')
  await row(free, '年终彩排').getByText('已同意前往会议').waitFor()

  await row(inviter, '年终彩排').click()
  await top(inviter).getByText('已确认2人,待确认0人,已确认出席1人,不能出席1人').waitFor()
  await top(inviter).getByText('周子昂').click()
  await top(inviter).getByText('原因:当天在外地').waitFor()
  await press(inviter, '撤销邀请')
  for (const phone of [inviter, free]) await row(phone, '年终彩排').getByText('会议已撤销').waitFor()
})
