import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestOffice } from '~/tests/office'

const [boss, tech, brand, outsider] = ['13800000001', '13800000003', '13800000004', '13800000009']
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice({ scenes: true })))
afterAll(() => office.close())

const call = (who: string, method: string, path: string, body?: object) => office.as(who)(method, `pm/${path}`, body)
const list = async (who: string, path: string) => (await call(who, 'GET', path)).data.records
const running = async () => (await list(tech, 'project/list?pmProjectName=新年'))[0]
const ms = (day: string, offset = 0) => Date.parse(day.slice(0, 10)) + offset * 86_400_000
const decide = (id: number, auditProcessId: number, auditOpinion = '') => ({ pmAuditObjectId: id, pmAuditProcessId: auditProcessId, pmProjectId: 1, projectId: 1, ...(auditOpinion ? { auditOpinion } : {}) })

test('a project is decided by its leaders in order, and changed by one proposal at a time', async () => {
  const person = (kind: 'leader' | 'manager', mobile: string, more = {}) => ({ [`${kind}UserId`]: office.account(mobile).id, [`${kind}OrganizationId`]: null, ...more })
  const { departmentId } = await running()
  const form = {
    name: '剧场开放日', projectLeaders: [person('leader', boss), person('leader', brand)], projectManagers: [person('manager', tech, { managerType: 1 })],
    projectType: 3, businessType: '', departmentId, applicationDate: ms('2026-12-01'), startDate: ms('2027-01-05'), endDate: ms('2027-01-04'), description: '后台参观与讲座', attachments: [], projectId: 1,
  }
  expect((await call(tech, 'POST', 'project', form)).msg).toBe('项目结束时间不能小于开始时间')
  const double = [1, 2, 2].map(managerType => person('manager', tech, { managerType }))
  expect((await call(tech, 'POST', 'project', { ...form, endDate: form.startDate, projectManagers: double })).msg).toBe('进度负责人不能重复添加')
  expect((await call(tech, 'POST', 'project', { ...form, endDate: form.startDate })).code).toBe(0)

  const [made] = await list(tech, 'project/list?pmProjectName=开放日')
  expect(made).toMatchObject({ auditResult: 0, isApplicationUser: true, startDate: '2027-01-05 00:00:00', status: 0 })
  const ask = decide(made.id, made.auditProcess.id)
  expect((await call(brand, 'PUT', 'project/create/audit:pass', ask)).msg).toBe('尚未轮到您审批')
  expect((await call(tech, 'PUT', 'project/create/audit:pass', ask)).code).not.toBe(0)
  expect((await call(boss, 'PUT', 'project/create/audit:reject', ask)).msg).toBe('请填写驳回意见')
  for (const who of [boss, brand]) expect((await call(who, 'PUT', 'project/create/audit:pass', ask)).code).toBe(0)

  const change = { ...form, endDate: form.startDate, status: 1 }
  expect((await call(boss, 'POST', `project/${made.id}/change`, change)).msg).toBe('权限不足')
  expect((await call(tech, 'POST', `project/${made.id}/change`, { ...change, attachments: [{ annexId: 999_999 }] })).msg).toContain('附件不存在')
  expect((await call(tech, 'POST', `project/${made.id}/change`, change)).code).toBe(0)
  expect((await call(tech, 'POST', `project/${made.id}/change`, { ...change, status: 2 })).msg).toContain('变更处于审批中')
  const [proposal] = await list(boss, 'project/change/list')
  expect(JSON.parse(proposal.content)).toMatchObject({ name: '剧场开放日', status: 1, startDate: ms('2027-01-05') })
  for (const who of [boss, brand]) expect((await call(who, 'PUT', 'project/change/audit:pass', decide(proposal.id, proposal.pmAuditProcessVo.id))).code).toBe(0)
  expect((await list(tech, 'project/list?pmProjectName=开放日'))[0].status).toBe(1)
  expect((await call(outsider, 'GET', `project/${made.id}/detail`)).code).not.toBe(0)
})

test('a baseline stands once; changes keep what reports have finished, and versions what stood before', async () => {
  const project = await running()
  expect((await call(tech, 'GET', `progress/check/${project.id}`)).data).toEqual({ isApplicationUser: true, isProgressExist: true })
  const baseline = (await call(tech, 'GET', `project/${project.id}/progress`)).data
  const sent = (stages: object[]) => ({ pmProjectId: project.id, progressDetails: stages.map(stage => ({ ...stage, startDate: ms((stage as typeof project).startDate), endDate: ms((stage as typeof project).endDate) })) })
  const stages = baseline.progressDetails
  expect((await call(tech, 'POST', 'progress', sent(stages))).msg).toBe('当前项目已有进度基准')
  expect((await call(tech, 'POST', `progress/${baseline.id}/change`, sent([stages[1], stages[0]]))).msg).toBe('基准时间格式错误')
  expect((await call(tech, 'POST', `progress/${baseline.id}/change`, sent([{ ...stages[0], projectStage: 60 }, stages[1]]))).msg).toBe('基准项目进度格式错误')

  const renamed = { ...stages[1], name: '排练', status: 0 }
  expect((await call(tech, 'POST', `progress/${baseline.id}/change`, sent([stages[0], renamed, stages[2], { ...stages[3], id: undefined, name: '演出' }]))).code).toBe(0)
  // Agreed while the change waits: the change mustn't undo it.
  expect((await call(tech, 'POST', `progress/detail/${stages[1].id}/report`, { progressDetailStatus: 2, content: '已完成全部排练', attachments: [] })).code).toBe(0)
  for (const report of await list(boss, 'progress/report/list')) {
    expect((await call(boss, 'PUT', 'progress/report/audit:pass', decide(report.id, report.pmAuditProcessVo.id))).code).toBe(0)
  }
  expect((await call(tech, 'POST', `progress/detail/${stages[1].id}/report`, { progressDetailStatus: 1, content: '再来一次', attachments: [] })).msg).toBe('当前阶段已完成无需汇报')
  const [change] = await list(boss, 'progress/change/list?pmObjectType=3')
  expect((await call(boss, 'PUT', 'progress/change/audit:pass', decide(change.id, change.pmAuditProcessVo.id))).code).toBe(0)

  const now = (await call(tech, 'GET', `progress/${baseline.id}/detail`)).data.progressDetails
  expect(now[1]).toMatchObject({ id: stages[1].id, name: '排练', status: 2 })
  expect(stages.map(({ id }: { id: number }) => id)).not.toContain(now[3].id)
  const [version] = (await call(tech, 'GET', `progress/${baseline.id}/change/version/history`)).data
  expect(JSON.parse(version.content).progressDetails).toMatchObject([{}, { id: stages[1].id, name: '排练与制作' }, {}, { id: stages[3].id }])
})
