import { expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { dayAfter } from '~/model/rules/dayMinutes'
import { getFormattedDate } from '~/model/rules/dates'
import type { Values } from '~/model/rules/formFields'
import { paramsOf } from '~/model/rules/templateFields'
import { workday } from '../clocking'
import { askAs, late, phones, says, stored, top, turnWheel } from '../phone'

const { as } = phones({ kept: true })
const [boss, head, tech, brand] = ['13800000001', '13800000002', '13800000003', '13800000004']

const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()

/** Filed from this phone as its form would send it. */
const file = async (page: Page, type: number, values: Values, approvers: Page[]) => {
  const body = {
    applicationType: type,
    params: paramsOf(fieldsOf(kindOf(type)!), values),
    auditUser: await Promise.all(approvers.map(async phone => ({ id: await stored(phone, 'userId') }))),
  }
  const reply = await askAs(page, 'POST', 'application/submit', body)
  expect(reply.msg).toBe('提交成功')
}
const repair = (device: string) => ({
  faultyEquipmentName: device,
  faultyReason: '无声',
  repairDate: '2027-01-04 08:00:00',
})

const home = async (page: Page, tab: string) => {
  await page.goto('/subpkgApprove/pages/exaMine/exaMine')
  await top(page).getByText(tab, { exact: true }).click()
}
const card = (page: Page, text: string) => top(page).getByRole('button').filter({ hasText: text })
const notice = (page: Page, text: string) => top(page).locator('.notice').filter({ hasText: text }).first()
const notices = async (page: Page) => {
  await page.goto('/pages/index/noticeDetails')
  await top(page).getByText('审批', { exact: true }).first().click()
}

const pad = (page: Page) => page.getByRole('img', { name: '签名区域' })
const confirm = (page: Page) => page.getByRole('dialog').getByRole('button', { name: '确认', exact: true }).click()
const sign = async (page: Page) => {
  await press(page, '确认签名')
  // Once it has risen.
  await pad(page).hover()
  const { x, y } = (await pad(page).boundingBox())!
  await page.mouse.move(x + 60, y + 60)
  await page.mouse.down()
  await page.mouse.move(x + 220, y + 120, { steps: 8 })
  await page.mouse.up()
  await confirm(page)
  await top(page).getByRole('button', { name: '查看签名' }).waitFor()
}

const setMoment = async (page: Page, label: string, moment: string) => {
  await top(page).getByRole('button', { name: label }).click()
  const sheet = page.getByRole('dialog', { name: label })
  // Who plans the next January and forgets the year mustn't get the last one.
  const first = sheet.getByRole('spinbutton').first().getByRole('button').first()
  await expect.poll(() => first.innerText()).toBe(`${new Date(Date.now() - 270 * 86_400_000).getFullYear()}年`)
  for (const [at, part] of moment.split(/\D/).entries()) await turnWheel(page, at, part)
  await sheet.getByRole('button', { name: '确定' }).click()
  await top(page)
    .getByText(new RegExp(moment.replace(' ', ' 周. ')))
    .waitFor()
}

test('a leave is filled in over a reload, counted by the working day, and filed once by two quick taps and a lost answer', async () => {
  const day = workday()
  const me = await as(head)
  await home(me, '新申请')
  await press(me, '请假')
  await press(me, '提交')
  await says(me, '请假类型不能为空')
  await top(me).getByRole('button', { name: '请假类型' }).click()
  await me.getByRole('radio', { name: '年假' }).click()
  await me.getByRole('button', { name: '确定' }).click()
  const before = dayAfter(day, -7)
  await setMoment(me, '开始时间', `${before} 09:00`)
  await setMoment(me, '结束时间', `${before} 18:00`)
  // It becomes another day: the end goes along.
  await setMoment(me, '开始时间', `${day} 09:00`)
  await top(me).getByText('9.0小时').waitFor()
  await top(me).getByLabel('请假事由').fill('回家')
  await me.reload()
  await top(me).getByText('9.0小时').waitFor()
  // Whoever leaves finds it again, also when the page before hasn't read the meeting rooms by then.
  await me.goBack()
  await top(me).getByRole('button', { name: '请假' }).waitFor()
  await me.route('**/api/v1/meeting/room?*', route => route.abort(), { times: 1 })
  await home(me, '新申请')
  await press(me, '请假')
  await top(me).getByText('9.0小时').waitFor()
  await expect.poll(() => top(me).getByLabel('请假事由').inputValue()).toBe('回家')

  await press(me, '提交')
  await says(me, '审批人不能为空')
  const approver = async (name: string) => {
    await press(me, '选择审批人')
    await top(me).getByText(name, { exact: true }).click()
  }
  await approver('陈立远')
  await approver('陈立远')
  await says(me, '当前审批人已存在')
  await top(me).getByText('周子昂', { exact: true }).click()
  await top(me).getByRole('button', { name: '移除周子昂' }).waitFor()
  // The office has filed it, and nobody hears.
  await me.route('**/application/submit', async route => (await route.fetch(), await route.abort()), { times: 1 })
  await top(me).getByRole('button', { name: '提交' }).dblclick()
  await says(me, '网络错误，请稍后重试！')
  await me.clock.setFixedTime(Date.now() + 10 * 60_000)
  await me.reload()
  await press(me, '提交')
  await says(me, '提交成功')
  await top(me).getByText('已提交', { exact: true }).click()
  await card(me, `${day} 09:00`).getByText('待处理').waitFor()
  await expect.poll(() => card(me, `${day} 09:00`).count()).toBe(1)
})

test('a paper that was left half written goes to those whom it was for, not to those of another one since', async () => {
  const me = await as(brand)
  const choose = async (who: string, name: string) => {
    await press(me, `选择${who}`)
    await top(me).getByText(name, { exact: true }).click()
  }
  const chosen = () => top(me).getByRole('button', { name: /^移除/ })
  await home(me, '新申请')
  await press(me, '费用')
  await top(me).getByLabel('申请事由').fill('体检')
  await choose('审批人', '陈立远')
  await me.goBack()
  await press(me, '物品维修')
  await choose('审批人', '周子昂')
  await choose('抄送人', '唐一鸣')
  await expect.poll(() => chosen().count()).toBe(3)
  await me.goBack()
  await press(me, '费用')
  await expect.poll(() => top(me).getByLabel('申请事由').inputValue()).toBe('体检')
  expect(await chosen().evaluateAll(all => all.map(it => it.getAttribute('aria-label')))).toEqual(['移除陈立远'])
  await me.goBack()
  await press(me, '采购')
  // Whoever only looks at it changes no new one.
  await expect.poll(() => chosen().count()).toBe(3)
})

test('whoever looks at another page sees at once that a paper waits for them', async () => {
  const [applicant, approver] = [await as(brand), await as(boss)]
  // It counts what they haven't read in their chats, too.
  await approver.getByText('周年音乐会筹备').waitFor()
  await approver.getByRole('button', { name: '工作台' }).click()
  const badge = approver.locator('.tab-bar .badge')
  const before = Number(await badge.innerText())
  await file(applicant, 23, repair('幕布电机'), [approver])
  await expect.poll(() => badge.innerText()).toBe(String(before + 1))
  // Also when the app begins there.
  await approver.reload()
  await expect.poll(() => badge.innerText()).toBe(String(before + 1))
})

test('the first agrees on the notice, the second in the detail, each in their turn', async () => {
  const [applicant, first, second] = [await as(tech), await as(head), await as(boss)]
  await file(applicant, 23, repair('一号调音台'), [first, second])
  await home(second, '我审批的')
  await card(second, '二号升降台').waitFor()
  await expect.poll(() => card(second, '一号调音台').count()).toBe(0)

  await notices(first)
  await notice(first, '一号调音台').getByRole('button', { name: '同意' }).click()
  await notice(first, '一号调音台').getByText('已同意').waitFor()

  // The list is told of it while it stands open.
  await card(second, '一号调音台').click()
  await top(second).getByPlaceholder('审批意见可为空').fill('尽快处理')
  await second.reload()
  await press(second, '同意')
  await says(second, '审批通过')
  await top(second).getByRole('tab', { name: '已处理' }).click()
  await card(second, '一号调音台').getByText('已通过').waitFor()

  await home(applicant, '已提交')
  await card(applicant, '一号调音台').click()
  await top(applicant).getByText('尽快处理').waitFor()
  await expect.poll(() => top(applicant).getByRole('button', { name: '撤回' }).count()).toBe(0)
})

test('who has agreed to a leave reads that it was taken back', async () => {
  const [applicant, approver] = [await as(brand), await as(boss)]
  const leave = { leaveType: '3', startDate: '2031-03-03 09:00:00', endDate: '2031-03-07 18:00:00', duration: '1' }
  await file(applicant, 11, { ...leave, reason: '体检' }, [approver])
  await notices(approver)
  await notice(approver, '的请假').getByRole('button', { name: '同意' }).click()
  await notice(approver, '的请假').getByText('已同意').waitFor()
  await home(applicant, '已提交')
  await card(applicant, '2031-03-03').click()
  await press(applicant, '撤回')
  await applicant.getByRole('alertdialog').getByText('撤回后，需要时须重新提交审批').waitFor()
  await applicant.getByRole('alertdialog').getByRole('button', { name: '撤回' }).click()
  await says(applicant, '撤回成功')
  await notice(approver, '的请假已撤回').getByText('查看详情').click()
  await top(approver).getByText('手动撤销').waitFor()
})

test('leave under way ends first; its days are taken back only after a question that names them', async () => {
  const [applicant, approver] = [await as(brand), await as(boss)]
  const [from, to] = [-2, 2].map(days => dayAfter(getFormattedDate(), days))
  const leave = { leaveType: '1', startDate: `${from} 09:00:00`, endDate: `${to} 18:00:00`, duration: '1' }
  await file(applicant, 11, { ...leave, reason: '探亲' }, [approver])
  await notices(approver)
  await notice(approver, '的请假').getByRole('button', { name: '同意' }).click()
  await notice(approver, '的请假').getByText('已同意').waitFor()
  const takeBack = async (page: Page, question: string | RegExp) => {
    await press(page, '撤回')
    await page.getByRole('alertdialog').getByText(question).waitFor()
    await page.getByRole('alertdialog').getByRole('button', { name: '撤回' }).click()
    await says(page, '撤回成功')
  }
  await home(applicant, '已提交')
  await card(applicant, '请假').first().click()
  // On a day off nobody waits for a press of their clock.
  await takeBack(applicant, /请假至今天为止|剩余时间随即取消/)
  await notice(approver, '的请假已提前结束').getByText('查看详情').click()
  await takeBack(approver, '不再算请假，未打卡的日子将记为旷工')
  await notices(applicant)
  await notice(applicant, '您的请假被驳回').waitFor()
})

test('on a slow line what was decided waits no longer, before its list has come again', async () => {
  const [applicant, approver] = [await as(tech), await as(boss)]
  await file(applicant, 23, repair('调光台'), [approver])
  await home(approver, '我审批的')
  await card(approver, '调光台').click()
  await top(approver).getByPlaceholder('审批意见可为空').waitFor()
  let comes = () => {}
  const list = new Promise<void>(resolve => (comes = resolve))
  await approver.route('**/application/audit/list/me?*', route => list.then(() => route.continue()))
  await press(approver, '同意')
  await top(approver).getByRole('tab', { name: '待处理' }).waitFor()
  await expect.poll(() => card(approver, '调光台').count()).toBe(0)
  comes()
})

test('who filed it urges and takes it back; the approver finds nothing left to press', async () => {
  const [applicant, approver] = [await as(tech), await as(boss)]
  await file(applicant, 23, repair('追光灯'), [approver])
  await notices(approver)
  await notice(approver, '追光灯').getByRole('button', { name: '同意' }).waitFor()

  await home(applicant, '已提交')
  await card(applicant, '追光灯').click()
  await press(applicant, '催办')
  await says(applicant, '催办成功')
  await notice(approver, '催办').waitFor()
  await expect.poll(() => notice(approver, '催办').getByRole('button').count()).toBe(0)
  await press(applicant, '撤回')
  await says(applicant, '撤回成功')
  await card(applicant, '追光灯').getByText('手动撤销').waitFor()

  const asks = top(approver).locator('.notice').filter({ hasText: '追光灯' }).getByRole('button', { name: '同意' })
  await asks.waitFor({ state: 'detached' })
  await home(approver, '我审批的')
  await card(approver, '二号升降台').waitFor()
  await expect.poll(() => card(approver, '追光灯').count()).toBe(0)
})

test('a document is signed before it is decided; the back key closes the signature, not the page', async () => {
  const [applicant, approver] = [await as(brand), await as(boss)]
  await file(applicant, 24, { fileName: '剧院合作函', urgencyLevel: '2', fileFromCompany: '苏州大剧院' }, [approver])
  await notices(approver)
  await notice(approver, '剧院合作函').getByText('前往确认').click()
  await press(approver, '同意')
  await says(approver, '请先进行签名确认！')

  await press(approver, '确认签名')
  await pad(approver).waitFor()
  await confirm(approver)
  await says(approver, '签名不能为空')
  await approver.goBack()
  await pad(approver).waitFor({ state: 'detached' })
  await sign(approver)
  await press(approver, '同意')
  await says(approver, '审批通过')
  await notice(approver, '剧院合作函').getByText('已确认').waitFor()
})

test('whoever decides second, on an old page, is told so and sees how it stands', async () => {
  const [applicant, one, other] = [await as(brand), await as(boss), await as(head)]
  await file(applicant, 24, { fileName: '巡演批文', urgencyLevel: '1', fileFromCompany: '文化局' }, [one, other])
  for (const phone of [one, other]) {
    await home(phone, '我审批的')
    await card(phone, '巡演批文').click()
    await sign(phone)
  }
  // The page hears of the decision, but the answer takes its time.
  let arrive = () => {}
  const arrives = new Promise<void>(now => (arrive = now))
  await other.route('**/audit/detail*', route => arrives.then(() => route.continue()))
  await press(one, '驳回')
  await says(one, '审批驳回')
  await press(other, '同意')
  await says(other, '该申请已处理')
  arrive()
  await top(other).getByRole('button', { name: '同意' }).waitFor({ state: 'detached' })
  await top(other).locator('.state').getByText('驳回').waitFor()
})

test('a tap that comes before the office’s answer opens its form as soon as that is there', async () => {
  const page = await as(tech)
  await page.route('**/application/template/me**', late(1500), { times: 1 })
  await page.goto('/subpkg1/pages/clockIn/applyFor')
  await press(page, '请假')
  await top(page).getByText('请假类型').waitFor()
  await page.route('**/api/v1/meeting/room?**', late(3000))
  await page.goto('/subpkgApprove/pages/exaMine/exaMine')
  await press(page, '会议室预定')
  await top(page).getByText('会议室名称').waitFor()
  await page.unroute('**/api/v1/meeting/room?**')
})
