import { expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import { askAs, logIn, phones, says, top, turnWheel } from '../phone'

const { as, phone } = phones({ kept: true })
const [leader, manager, keeper, colleague, writer, cashier] = [
  '13800000001',
  '13800000003',
  '13800000004',
  '13800000002',
  '13800000005',
  '13900000008',
]
const project = '小剧场灯光改造'

const press = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true }).click()
/** Sheets take the choice with a button of their own; without names they are taken as they open. */
const pick = async (page: Page, ...names: string[]) => {
  const sheet = page.getByRole('dialog').last()
  for (const name of names) await sheet.getByText(name, { exact: true }).click()
  await sheet.getByRole('button', { name: '确定' }).click()
  await sheet.waitFor({ state: 'hidden' })
}
const choose = async (page: Page, label: string, ...names: string[]) => {
  await top(page).getByRole('button', { name: label }).first().click()
  await pick(page, ...names)
}
const fill = (page: Page, label: string, text: string) =>
  top(page).getByRole('textbox', { name: label }).last().fill(text)
const list = (page: Page, name: string) => page.goto(`/subpkgProject2/pages/${name}Management/${name}Management`)
const tab = (page: Page, name: string) => top(page).getByRole('tab', { name }).click()
/** What the newest row with this title offers, once the list is back. */
const act = async (page: Page, title: string, action: string) => {
  await top(page).getByPlaceholder('请输入关键词').waitFor()
  await top(page).getByText(title, { exact: true }).first().click()
  await pick(page, action)
}
const told = async (page: Page, text: string) => {
  await page.getByRole('alertdialog').getByText(text).waitFor()
  await page.getByRole('alertdialog').getByRole('button', { name: '确定' }).click()
}
const answer = async (page: Page, button: string, text: string) => {
  await press(page, button)
  await says(page, text)
}
/** With the version before its last change. */
const compare = async (page: Page, now: string, before: string) => {
  await press(page, '历史版本')
  await page
    .getByRole('dialog')
    .getByText(/^版本1/)
    .click()
  await pick(page)
  await top(page).getByText(now).waitFor()
  await press(page, '版本切换')
  await top(page).getByText(before).waitFor()
}
const paper = { name: '合同首页.PDF', mimeType: 'application/pdf', buffer: Buffer.from('%PDF-1.4') }
const photo = {
  name: 'IMG_1.png',
  mimeType: 'image/png',
  buffer: Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==',
    'base64',
  ),
}
const upload = async (page: Page, ...files: (typeof paper)[]) => {
  const chooser = page.waitForEvent('filechooser')
  await press(page, '上传文件')
  await (await chooser).setFiles(files)
  await top(page)
    .getByRole('button', { name: '重命名' })
    .nth(files.length - 1)
    .waitFor()
}
const call = (page: Page, method: string, path: string, body?: object) =>
  page.evaluate(
    async ([method, path, body]) => {
      const stored = (key: string) => JSON.parse(localStorage.getItem(`office.${key}`)!)
      const headers = {
        'content-type': 'application/json',
        authorization: `Bearer ${stored('token')}`,
        id: String(stored('OrganizingId')),
      }
      return (await fetch(`/api/v1/pm/${path}`, { method, headers, body })).json()
    },
    [method, path, body && JSON.stringify(body)] as const,
  )

test('money is planned along the stages of a project, changed, compared and reported on', async () => {
  const [boss, planner, tech, other] = await Promise.all([as(leader), as(cashier), as(manager), as(colleague)])
  const [{ id: pmProjectId }] = (await call(tech, 'GET', `project/list?pmProjectName=${project}`)).data.records
  await list(planner, 'Finance')
  await press(planner, '基准填报')
  await choose(planner, '所属项目', project)
  await told(planner, '请重新选择，当前项目下暂无进度基准！')

  const day = (offset: number) => Math.floor(Date.now() / 86_400_000 + offset) * 86_400_000
  const progressDetails = ['拆旧', '布线', '调试'].map((name, at) => ({
    title: name,
    name,
    projectStage: 30 * (at + 1),
    description: name,
    startDate: day(at * 5 + 12),
    endDate: day(at * 5 + 16),
    isMilestone: 0,
  }))
  expect((await call(tech, 'POST', 'progress', { pmProjectId, progressDetails })).msg).toBe('提交成功')
  const [baseline] = (await call(boss, 'GET', 'progress/list')).data.records
  expect(
    await call(boss, 'PUT', 'progress/create/audit:pass', {
      pmAuditObjectId: baseline.id,
      pmAuditProcessId: baseline.auditProcess.id,
    }),
  ).toMatchObject({ code: 0 })

  await list(other, 'Finance')
  await press(other, '基准填报')
  await choose(other, '所属项目', project)
  await told(other, '您并非当前项目的财务负责人,无法上报该项目的财务基准！')
  await top(other).getByText('项目资金').waitFor({ state: 'detached' })

  // By now it has its stages, and is chosen once more.
  await choose(planner, '所属项目', project)
  await answer(planner, '财务基准上报', '请输入财务基准名称！')
  await fill(planner, '基准名称', '灯光预算')
  await answer(planner, '财务基准上报', '请选择财务基准信息.1的项目阶段！')
  await choose(planner, '项目阶段', '拆旧', '布线')
  await top(planner).getByText('拆旧-布线').waitFor()
  await fill(planner, '项目资金', '123456789')
  await says(planner, '最多8位')
  await fill(planner, '项目资金', '52,000.50')
  await expect
    .poll(() => top(planner).getByRole('textbox', { name: '项目资金' }).last().inputValue(), {
      message: 'pasted with a comma',
    })
    .toBe('52000.50')
  await fill(planner, '项目资金', '52000.5')
  await top(planner).getByRole('button', { name: '财务基准上报' }).dblclick()
  await says(planner, '成功！')

  await list(boss, 'Finance')
  await top(boss).getByText('灯光预算').first().waitFor()
  await expect.poll(() => top(boss).getByText('灯光预算').count()).toBe(1)
  await act(boss, '灯光预算', '财务基准审批')
  await answer(boss, '驳回', '请输入审批意见！')
  await answer(boss, '同意', '同意成功！')
  await top(planner).getByText('审批通过').nth(1).waitFor()

  await act(planner, '灯光预算', '财务基准变更')
  await answer(planner, '基准变更提交', '当前财务基准数据未发生变更！')
  await fill(planner, '项目资金', '60000')
  await answer(planner, '基准变更提交', '变更财务基准成功！')
  await act(planner, '灯光预算', '财务基准变更')
  await says(planner, '当前财务基准变更处于审批中状态！')
  await tab(boss, '变更列表')
  await act(boss, '灯光预算', '财务变更审批')
  await answer(boss, '同意', '同意成功！')
  await act(planner, '灯光预算', '财务基准变更')
  await compare(planner, '60,000.00元', '52,000.50元')

  await list(planner, 'Finance')
  const report = async () => {
    await press(planner, '财务汇报')
    await choose(planner, '所属项目', project)
    await top(planner).getByRole('button', { name: '财务基准阶段', exact: false }).first().click()
    await pick(planner, '拆旧-布线')
  }
  await report()
  await choose(planner, '财务基准阶段状态', '已完成')
  await fill(planner, '实际财务情况', '结余八千元')
  await press(planner, '财务汇报提交')
  await planner.getByText('阶段完成后不能再变更').waitFor()
  await planner.getByRole('button', { name: '确定' }).click()
  await says(planner, '提交成功！')
  await tab(boss, '汇报列表')
  await act(boss, '拆旧-布线', '财务汇报审批')
  await answer(boss, '同意', '通过成功！')
  await report()
  await says(planner, '当前财务基准阶段已完成，请重新选择！')
})

test('a contract is filed, passed and changed once at a time', async () => {
  const [boss, page] = await Promise.all([as(leader), phone()])
  await logIn(page, writer)
  await press(page, '海澜演艺有限公司')
  await press(page, '确认选择')
  await page.getByRole('button', { name: '工作台' }).waitFor()
  await list(page, 'Contract')
  await press(page, '合同上报')
  await choose(page, '所属项目', project)
  await fill(page, '合同名称', '灯具采购合同')
  await choose(page, '业务分类', '采购合同')
  await fill(page, '签署甲方', '海澜演艺有限公司')
  await fill(page, '签署乙方', '明光灯具厂')
  await fill(page, '合同金额', '128000')
  await choose(page, '合同开始时间')
  await choose(page, '合同结束时间')
  // A quick press says it no second time.
  await says(page, '开始时间应小于结束时间！')
  await press(page, '合同上报提交')
  await top(page).getByRole('button', { name: '合同结束时间' }).click()
  await turnWheel(page, 0, new Date().getFullYear() + 1)
  await pick(page)
  await answer(page, '合同上报提交', '请上传合同图片或合同文件！')
  await upload(page, paper, photo)
  await top(page).getByRole('button', { name: '重命名' }).last().click()
  await page.getByRole('dialog').getByRole('textbox').fill('样品 2026.12')
  await page.getByRole('dialog').getByRole('button', { name: '确定' }).click()
  await answer(page, '合同上报提交', '成功！')

  await list(boss, 'Contract')
  await act(boss, '灯具采购合同', '合同审批')
  // Under its new name it is still a picture.
  await top(boss).getByRole('button', { name: '查看图片' }).waitFor()
  const decision = boss.waitForRequest(/audit:pass/)
  await answer(boss, '同意', '同意成功！')
  expect((await decision).postDataJSON()).toMatchObject({ projectId: 1 })
  await top(page).getByText('审批通过').nth(1).waitFor()
  await act(page, '灯具采购合同', '合同变更')
  await choose(page, '合同状态', '合同履行')
  await answer(page, '合同变更提交', '变更合同成功！')
  await act(page, '灯具采购合同', '合同变更')
  await says(page, '当前合同变更处于审批中状态！')

  await tab(boss, '变更')
  await act(boss, '灯具采购合同', '合同审批')
  await answer(boss, '驳回', '审批意见不能为空！')
  await answer(boss, '同意', '同意成功！')
  await act(page, '灯具采购合同', '合同变更')
  await compare(page, '合同履行', '合同签订')

  // Whoever copied the address may do more than its reader.
  const { data } = await askAs(boss, 'GET', 'pm/contract/list?pageNumber=1&pageSize=1')
  await boss.goto(
    `/subpkgProject2/pages/ContractManagement/ContractApprove?id=${data.records[0].id}&type=1&isApprove=2`,
  )
  await top(boss).getByRole('heading', { name: '合同详情' }).waitFor()
})

test('a risk goes back and forth until it is solved', async () => {
  const [boss, member, handler] = await Promise.all([as(leader), as(manager), as(keeper)])
  await list(member, 'Risk')
  await press(member, '创建')
  await choose(member, '所属项目', project)
  await fill(member, '风险名称', '吊杆松动')
  await choose(member, '紧急程度', '特急')
  await choose(member, '汇报项', '安全风险')
  await choose(member, '风险时间')
  await answer(member, '风险上报', '成功！')

  await list(boss, 'Risk')
  await act(boss, '吊杆松动', '风险审批')
  await answer(boss, '同意', '请选择问题处理人！')
  await choose(boss, '问题处理人', '何雨桐')
  await answer(boss, '同意', '同意成功！')

  const handle = async (page: Page, state: string) => {
    await list(page, 'Risk')
    await tab(page, '指派')
    await act(page, '吊杆松动', '风险处理')
    await answer(page, '风险处理提交', '请选择问题状态!')
    await choose(page, '问题状态', state)
    await answer(page, '风险处理提交', '成功！')
  }
  await handle(handler, '未解决')
  await tab(boss, '指派')
  await act(boss, '吊杆松动', '风险审批')
  await choose(boss, '问题处理人', '周子昂')
  await answer(boss, '同意', '同意成功！')
  await handle(member, '已解决')
  await top(boss).getByText('待审批').waitFor()
  await act(boss, '吊杆松动', '风险审批')
  await answer(boss, '同意', '同意成功！')
  await act(boss, '吊杆松动', '查看详情')
  await press(boss, '历史处理情况 查看详情')
  await top(boss).getByText('已解决').waitFor()
  await top(boss).getByText('未解决').waitFor()
})

test('a day of performances is logged, put right and counted', async () => {
  const [boss, page] = await Promise.all([as(leader), as(manager)])
  const answers = (text: string) => page.getByRole('menu').getByText(text, { exact: true }).click()
  const begin = async () => {
    await press(page, '日志汇报')
    // The list below has a choice of the same name.
    await top(page).getByRole('button', { name: '所属项目' }).waitFor()
    await choose(page, '项目类型', '演出类项目')
    await choose(page, '所属项目', '周年音乐会')
    await press(page, '演出明细')
    await press(page, '明细创建')
  }
  const fillShow = async (name: string, rounds: string, people: string) => {
    for (const [label, text] of [
      ['演出名称', name],
      ['演出主办单位', '海澜'],
      ['演出场次数', rounds],
      ['本场座位', '500'],
      ['本场观众人数', people],
    ])
      await fill(page, label, text)
    await choose(page, '演出时间')
    await choose(page, '业务运营类型', '场地租赁')
    await choose(page, '演出类型', '话剧')
    await press(page, '明细添加')
  }
  await list(page, 'Log')
  await begin()
  await answer(page, '明细添加', '业务运营类型不能为空')
  await fillShow('灯火', '两场', '400')
  await answers('返回修改')
  await fill(page, '演出场次数', '1')
  await press(page, '明细添加')
  await top(page).getByText('灯火').waitFor()
  await press(page, '明细创建')
  const typed = (name: string) => top(page).getByRole('textbox', { name }).inputValue()
  await expect.poll(() => typed('演出名称'), { message: 'the evening is like the matinee' }).toBe('灯火')
  expect(await typed('本场观众人数'), 'but for who came').toBe('')
  await fill(page, '本场观众人数', '约450')
  await press(page, '明细添加')
  await answers('一场共450人次')
  await top(page).getByText('一场共450人次').waitFor()
  await page.goBack()
  await top(page).getByText('已填写2个明细').waitFor()
  // A log that is left half written keeps its performances.
  await page.goBack()
  await press(page, '日志汇报')
  await top(page).getByText('已填写2个明细').waitFor()
  await choose(page, '汇报项', '演出日报')
  await choose(page, '汇报时间')
  await answer(page, '日志上报提交', '成功！')

  await begin()
  await fillShow('《灯火》', '1', '410')
  await top(page).getByText('410').waitFor()
  await page.goBack()
  await choose(page, '汇报项', '演出日报')
  await choose(page, '汇报时间')
  await press(page, '日志上报提交')
  await answers('更正已上报的观众人数“400”')
  await says(page, '成功！')
  const { data } = await call(page, 'GET', 'daily/record/perform/analysis?startDate=2000-01-01&endDate=2099-12-31')
  expect(data).toContain('《灯火》：2场，观众860人次，上座率86%')

  await list(boss, 'Log')
  await act(boss, '周年音乐会', '日志审批')
  await top(boss).getByText('1个明细').waitFor()
  await answer(boss, '同意', '同意成功！')
  // Seen the next moment.
  await act(boss, '周年音乐会', '日志审批')
  await top(boss).getByText('已通过审批').waitFor()
  await press(boss, '驳回')
  await boss.getByRole('textbox').last().fill('观众人数有误')
  await boss.getByRole('dialog').getByRole('button', { name: '驳回' }).click()
  await says(boss, '驳回成功！')

  await press(page, '日志汇报')
  await choose(page, '所属项目', '周年音乐会')
  await press(page, '演出明细')
  await top(page).getByText('暂无演出明细').waitFor()
  await page.locator('.page-bar-button.end').last().click()
  await press(page, '演出数据分析')
  await answer(page, '生成演出数据分析', '请选择时间区间')
})
