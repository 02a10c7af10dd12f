import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { askAs, openAbove, phones, says, top, turnWheel } from '../phone'

const { as } = phones({ kept: true })
const [boss, tech, brand] = ['13800000001', '13800000003', '13800000004']
const [next, later] = [1, 2].map(years => String(new Date().getFullYear() + years))

const button = (page: Page, name: string | RegExp) => top(page).getByRole('button', { name, exact: true })
const confirm = (page: Page) => page.getByRole('dialog').getByRole('button', { name: '确定' }).click()
const choose = async (page: Page, option: string | RegExp) => {
  await page.getByRole('dialog').getByRole('radio', { name: option }).click()
  await confirm(page)
  await page.getByRole('dialog').waitFor({ state: 'detached' })
}
const pick = async (page: Page, row: string | RegExp, option: string | RegExp) => {
  await top(page).getByRole('button', { name: row }).first().click()
  await choose(page, option)
}
/** The same day of another year. */
const pickDay = async (page: Page, row: RegExp, year: string, at = 0) => {
  await top(page).getByRole('button', { name: row }).nth(at).click()
  await turnWheel(page, 0, year)
  await confirm(page)
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await top(page).getByRole('button', { name: row }).nth(at).getByText(year).waitFor()
}
const pickPeople = async (page: Page, opener: Locator, ...names: string[]) => {
  await opener.click()
  const list = top(page).filter({ has: page.getByPlaceholder('搜索') })
  for (const name of names) await tapRow(list.getByText(name, { exact: true }).first())
  if (await button(page, '确认选择').isVisible()) await button(page, '确认选择').click()
  await list.waitFor({ state: 'detached' })
}
/** A long list draws its rows anew while it scrolls. */
const tapRow = async (row: Locator) => {
  await row.scrollIntoViewIfNeeded()
  await row.page().waitForTimeout(300)
  await row.click()
}
const open = (page: Page, path: string) => page.goto(`/subpkgProject/pages/${path}`)
/** On a list: a row, and what its sheet offers. */
const act = async (page: Page, name: string, action?: string) => {
  await top(page).getByRole('tablist').waitFor()
  await top(page).getByRole('button', { name }).first().click()
  if (action) await choose(page, action)
}
const pass = async (page: Page) => {
  await button(page, '通过').click()
  await says(page, '审批通过')
  await button(page, '通过').waitFor({ state: 'detached' })
}

test('a project is filed, decided, planned, reported on and compared', async () => {
  const [one, leader, other] = await Promise.all([as(tech), as(boss), as(brand)])
  await open(one, 'projectManagement/projectManagement')
  await button(one, '创建项目').click()
  await button(one, '提交').click()
  await says(one, '项目名称不能为空')
  await top(one).getByPlaceholder('请输入项目名称').fill('剧场开放日')
  await pickPeople(one, button(one, '选择项目领导'), '陈立远')
  await pickPeople(one, button(one, '选择项目经理'), '周子昂')
  await button(one, '添加负责人').click()
  await choose(one, '进度负责人')
  await tapRow(top(one).getByText('宋嘉宁', { exact: true }))
  await button(one, '添加负责人').click()
  await choose(one, /进度负责人/)
  await says(one, '进度负责人不能重复添加')
  await pick(one, /^项目类型/, '文旅活动类项目')
  await button(one, /^申请部门/).click()
  await top(one).getByText('无', { exact: true }).click()
  await button(one, '确认选择').click()
  await button(one, /^申请日期/).click()
  await confirm(one)
  await pickDay(one, /^项目开始时间/, later)
  await pickDay(one, /^项目结束时间/, next)
  await top(one).getByRole('textbox', { name: '项目说明' }).fill('后台参观与讲座')
  await button(one, '提交').click()
  await says(one, '项目结束时间不能小于开始时间')
  await pickDay(one, /^项目开始时间/, next)
  await pickDay(one, /^项目结束时间/, later)
  await button(one, '提交').dblclick()
  await says(one, '提交成功')

  await open(leader, 'projectManagement/projectManagement')
  await act(leader, '剧场开放日', '项目审批')
  await button(leader, '驳回').click()
  await says(leader, '拒绝意见不能为空')
  await pass(leader)
  await expect.poll(() => top(leader).getByText('剧场开放日').count()).toBe(1)
  // Whoever filed it has the list open and hears of it.
  await top(one)
    .getByRole('button', { name: /剧场开放日 审批通过/ })
    .waitFor()
  await act(one, '剧场开放日', '项目变更')
  await top(one).getByText('还缺：人员、档案、财务、合同负责人').waitFor()

  await open(other, 'schedule/scheduleFillIn?type=1')
  await pick(other, /^所属项目/, '剧场开放日')
  await says(other, '您不是当前项目负责人无权操作')

  await open(one, 'schedule/schedule')
  await button(one, '基准创建').click()
  await pick(one, /^所属项目/, '剧场开放日')
  await button(one, '添加阶段').click()
  for (const [at, from, until] of [
    [0, next, later],
    [1, next, later],
  ] as const) {
    await pickDay(one, /^开始时间/, from, at)
    await pickDay(one, /^结束时间/, until, at)
  }
  await button(one, '提交').click()
  await says(one, '基准时间格式错误')
  await pickDay(one, /^结束时间/, next)
  await button(one, '50%').first().click()
  await button(one, '提交').click()
  await says(one, '基准项目进度格式错误')
  await button(one, '100%').nth(1).click()
  await button(one, '提交').click()
  await says(one, '提交成功')
  await open(leader, 'schedule/schedule')
  await act(leader, '剧场开放日', '基准审批')
  await pass(leader)

  await button(one, '进度汇报').click()
  await pick(one, /^所属项目/, '剧场开放日')
  await pick(one, /^项目进度阶段 请/, '阶段1')
  await pick(one, /^项目进度阶段状态/, '已完成')
  await top(one).getByRole('textbox', { name: '项目进度情况' }).fill('场地已备好')
  await button(one, '提交').click()
  await one.getByText('阶段完成后不能再变更').waitFor()
  await one.getByRole('button', { name: '确定' }).click()
  await says(one, '提交成功')
  await top(leader).getByRole('tab', { name: '汇报列表' }).click()
  await act(leader, '剧场开放日')
  await pass(leader)

  await act(one, '剧场开放日', '基准变更')
  await button(one, '变更提交').click()
  await says(one, '当前基准无变更无法提交')
  // The finished stage can't be touched any more.
  await top(one).getByRole('textbox', { name: '项目进度阶段' }).fill('讲座')
  await button(one, '变更提交').click()
  await says(one, '提交成功')
  await top(leader).getByRole('tab', { name: '变更列表' }).click()
  await act(leader, '剧场开放日')
  await pass(leader)
  await act(one, '剧场开放日', '基准变更')
  await button(one, '历史版本').click()
  await choose(one, /^版本1/)
  await top(one).getByText('讲座').waitFor()
  expect((await top(one).innerText()).replace(/\s+/g, ' ')).toContain('1 已变更 0 新增 0 删除')
  await button(one, '版本切换').click()
  await top(one).getByText('阶段2').waitFor()
})

test('groups and documents of a project are declared, decided and added to', async () => {
  const [one, leader, reader] = await Promise.all([as(tech), as(boss), as(brand)])
  await open(one, 'personnelManagement/personnelManagement')
  await act(one, '周年音乐会', '人员变更')
  await button(one, '变更提交').click()
  await says(one, '当前数据暂无变更无需提交')
  await button(one, '添加小组').click()
  await button(one, /^小组组长/)
    .last()
    .click()
  await says(one, '请先选择组员')
  await top(one).getByRole('textbox', { name: '小组名称' }).last().fill('接待组')
  await top(one).getByRole('textbox', { name: '小组职责' }).last().fill('引导观众')
  await pickPeople(one, button(one, '选择项目成员').last(), '林晓雯', '何雨桐')
  await button(one, /^小组组长/)
    .last()
    .click()
  await choose(one, '林晓雯')
  await button(one, '变更提交').click()
  await says(one, '何雨桐已重复存在')
  await button(one, '移除林晓雯').click()
  await one.getByText('林晓雯是小组组长确认删除吗').waitFor()
  await one.getByRole('button', { name: '取消' }).click()
  await button(one, '移除何雨桐').last().click()
  await button(one, '变更提交').click()
  await says(one, '提交成功')
  await open(leader, 'personnelManagement/personnelManagement')
  await top(leader).getByRole('tab', { name: '变更列表' }).click()
  await act(leader, '周年音乐会')
  await top(leader).getByText('接待组').waitFor()
  await pass(leader)

  await open(one, 'archivesManagement/archivesManagement')
  await act(one, '周年音乐会', '附件管理')
  await button(one, '添加附件').click()
  await button(one, '上传文件').click()
  await says(one, '请先选择档案分类')
  for (const [at, [type, name]] of [
    ['会议纪要', '纪要.docx'],
    ['设计图纸', '图纸.docx'],
  ].entries()) {
    await pick(one, /^文件类型/, type)
    const chooser = one.waitForEvent('filechooser')
    await button(one, '上传文件').click()
    await (
      await chooser
    ).setFiles({
      name,
      mimeType: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
      buffer: Buffer.from(name),
    })
    await button(one, '重命名').nth(at).waitFor()
  }
  // Each keeps its type, until somebody mends it.
  await button(one, '设计图纸').waitFor()
  await pick(one, /^会议纪要$/, '验收资料')
  await button(one, '验收资料').waitFor()
  await button(one, '提交').click()
  await says(one, '提交成功')
  await open(leader, 'archivesManagement/archivesManagement')
  await top(leader).getByRole('tab', { name: '变更列表' }).click()
  await act(leader, '周年音乐会')
  await pass(leader)

  await one.reload()
  await button(one, /^纪要.docx\s*验收资料$/).waitFor()
  await top(one).getByRole('checkbox', { name: '选择纪要.docx' }).click()
  await button(one, '下载').click()
  await top(one).getByRole('tab', { name: '已完成' }).click()
  await one.reload()
  await top(one).getByRole('tab', { name: '已完成' }).click()
  const saved = one.waitForEvent('download')
  await button(one, '保存').click()
  expect((await saved).suggestedFilename()).toBe('纪要.docx')

  await open(reader, 'archivesManagement/archivesManagement')
  await act(reader, '周年音乐会')
  await button(reader, /附件查看/).click()
  await top(reader).getByRole('checkbox', { name: '选择纪要.docx' }).click()
  await button(reader, '删除').click()
  await says(reader, '您无权进行删除')
})

test('a filter takes the place of the keyword before it, and stays', async () => {
  const page = await as(boss)
  await open(page, 'projectManagement/projectManagement')
  const asked: (string | null)[][] = []
  const words = ['pmProjectName', 'status']
  page.on('request', request => {
    const { pathname, searchParams } = new URL(request.url())
    if (pathname.endsWith('/pm/project/list')) asked.push(words.map(name => searchParams.get(name)))
  })
  await top(page).getByPlaceholder('请输入关键词').fill('音乐')
  await button(page, '筛选').click()
  // Nobody chooses before the box that was left has asked.
  await expect.poll(() => asked.at(-1)).toEqual(['音乐', null])
  const sheet = page.getByRole('dialog')
  await sheet.getByText('项目状态', { exact: true }).click()
  await sheet.getByText('项目暂停', { exact: true }).click()
  await sheet.getByRole('button', { name: '查询' }).click()
  await top(page).getByText('周年音乐会').waitFor({ state: 'detached' })
  // As long as the box waits with what was typed.
  await page.waitForTimeout(500)
  await expect
    .poll(() => asked.slice(-2))
    .toEqual([
      ['音乐', null],
      [null, '2'],
    ])
  await expect.poll(() => top(page).getByPlaceholder('请输入关键词').inputValue()).toBe('')
})

test('a form that was left goes on with the project as it is by now', async () => {
  const [one, leader] = await Promise.all([as(tech), as(boss)])
  await open(one, 'schedule/schedule')
  await button(one, '基准创建').click()
  await pick(one, /^所属项目/, '小剧场灯光改造')
  await top(one).getByRole('textbox', { name: '项目进度阶段' }).fill('拆旧')
  await one.goBack()
  await button(one, '基准创建').waitFor()
  const { data } = await askAs(one, 'GET', 'pm/project/list?pmProjectName=小剧场灯光改造')
  const [project] = data.records
  const endDate = `${later}-12-31`
  await askAs(one, 'POST', `pm/project/${project.id}/change`, { ...project, name: '小剧场改造', endDate })
  const [change] = (await askAs(leader, 'GET', 'pm/project/change/list')).data.records
  await askAs(leader, 'PUT', 'pm/project/change/audit:pass', { pmAuditObjectId: change.id })
  await button(one, '基准创建').click()
  await button(one, /^所属项目 小剧场改造/).waitFor()
  await top(one).getByText(endDate).waitFor()
})

test('whoever ends a project, and whoever agrees to that, reads first that nothing can change any more', async () => {
  const [one, leader] = await Promise.all([as(tech), as(boss)])
  const warning = '项目结项后，除档案外，所有内容不能再变更'
  await open(one, 'projectManagement/projectManagement')
  await act(one, '海风艺术节', '项目变更')
  await pick(one, /项目状态/, '项目结项')
  await button(one, '提交变更信息').click()
  await one.getByText(warning).waitFor()
  await one.getByRole('alertdialog').getByText('确定').click()
  await says(one, '提交成功')
  const { data } = await askAs(leader, 'GET', 'pm/project/change/list?pageSize=1&pageNumber=1')
  await open(leader, `projectManagement/projectChangeDetail?id=${data.records[0].id}&isApprove=2`)
  await button(leader, '通过').click()
  await leader.getByText(warning).waitFor()
  await leader.getByRole('alertdialog').getByText('确定').click()
  await says(leader, '审批通过')
})

test('hundreds of files are deleted by addresses that every proxy takes', async () => {
  const page = await as(tech)
  const all = Array.from({ length: 450 }, (_, at) => ({ id: 900_000_000 + at, fileName: `${at}.pdf`, contentType: '' }))
  const [deleted, lengths] = [new Set<string>(), [] as number[]]
  await page.route('**/pm/archives/file**', route => {
    const [url, method] = [new URL(route.request().url()), route.request().method()]
    if (method === 'DELETE') {
      lengths.push(url.href.length)
      for (const id of url.searchParams.get('archivesDetailIds')!.split(',')) deleted.add(id)
      return route.fulfill({ json: { code: 0, msg: '删除成功' } })
    }
    const [size, number] = ['pageSize', 'pageNumber'].map(name => Number(url.searchParams.get(name)))
    const records = all.slice(size * (number - 1), size * number)
    return route.fulfill({ json: { code: 0, msg: '', data: { records, total: all.length } } })
  })
  const [{ id }] = (await askAs(page, 'GET', 'pm/archives/list?pageNumber=1&pageSize=1')).data.records
  const query = { type: 1, id, isApplicationUser: 1, auditResult: 1 }
  await openAbove(page, '/subpkgProject/pages/archivesManagement/fileList', query)
  await top(page).getByRole('checkbox').first().click()
  await button(page, '全选').click()
  await button(page, '取消全选').waitFor()
  await button(page, '删除').click()
  await page.getByRole('alertdialog').getByRole('button', { name: '确定' }).click()
  await expect.poll(() => deleted.size).toBe(all.length)
  expect(Math.max(...lengths)).toBeLessThan(4000)
})
