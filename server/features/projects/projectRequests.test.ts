import { expect, test } from 'vitest'
import { pmDailyRecordApi, pmProgressApi, pmProjectApi } from '~/model/api'
import { decide, ms, projectsOffice } from '~/tests/projectsOffice'

const [boss, tech, brand, outsider] = ['13800000001', '13800000003', '13800000004', '13800000009']
const { office, concert } = projectsOffice()

test('a project is decided by its leaders in order, and changed by one proposal at a time', async () => {
  const leader = (mobile: string) => ({ leaderUserId: office().account(mobile).id, leaderOrganizationId: null })
  const manager = (mobile: string, managerType: number) => ({
    managerUserId: office().account(mobile).id,
    managerOrganizationId: null,
    managerType,
  })
  const { departmentId } = await concert()
  const form = {
    name: '剧场开放日',
    projectLeaders: [leader(boss), leader(brand)],
    projectManagers: [manager(tech, 1)],
    projectType: 3,
    businessType: '',
    departmentId,
    applicationDate: ms('2026-12-01'),
    startDate: ms('2027-01-05'),
    endDate: ms('2027-01-04'),
    description: '后台参观与讲座',
    attachments: [],
    projectId: 1,
  }
  expect((await office().ask(tech, () => pmProjectApi.addProject(form))).msg).toBe('项目结束时间不能小于开始时间')
  const double = [1, 2, 2].map(type => manager(tech, type))
  expect(
    (
      await office().ask(tech, () =>
        pmProjectApi.addProject({ ...form, endDate: form.startDate, projectManagers: double }),
      )
    ).msg,
  ).toBe('进度负责人不能重复添加')
  expect((await office().ask(tech, () => pmProjectApi.addProject({ ...form, endDate: form.startDate }))).code).toBe(0)

  const [made] = (await office().ask(tech, () => pmProjectApi.getProjectListAll({ pmProjectName: '开放日' }))).data
    .records
  expect(made).toMatchObject({ auditResult: 0, isApplicationUser: true, startDate: '2027-01-05 00:00:00', status: 0 })
  const ask = decide(made.id, made.auditProcess.id)
  expect((await office().ask(brand, () => pmProjectApi.ProjectPass(ask))).msg).toBe('尚未轮到您审批')
  expect((await office().ask(tech, () => pmProjectApi.ProjectPass(ask))).code).not.toBe(0)
  expect((await office().ask(boss, () => pmProjectApi.ProjectReject(ask))).msg).toBe('请填写驳回意见')
  for (const who of [boss, brand]) expect((await office().ask(who, () => pmProjectApi.ProjectPass(ask))).code).toBe(0)

  const change = { ...form, endDate: form.startDate, status: 1 }
  expect((await office().ask(boss, () => pmProjectApi.projectChange(made.id, change))).msg).toBe('权限不足')
  expect(
    (
      await office().ask(tech, () =>
        pmProjectApi.projectChange(made.id, { ...change, attachments: [{ annexId: 999_999 }] }),
      )
    ).msg,
  ).toContain('附件不存在')
  expect((await office().ask(tech, () => pmProjectApi.projectChange(made.id, change))).code).toBe(0)
  expect((await office().ask(tech, () => pmProjectApi.projectChange(made.id, { ...change, status: 2 }))).msg).toContain(
    '变更处于审批中',
  )
  const [proposal] = (await office().ask(boss, () => pmProjectApi.projectChangeList())).data.records
  expect(JSON.parse(proposal.content)).toMatchObject({ name: '剧场开放日', status: 1, startDate: ms('2027-01-05') })
  for (const who of [boss, brand])
    expect(
      (await office().ask(who, () => pmProjectApi.projectChangePass(decide(proposal.id, proposal.pmAuditProcessVo.id))))
        .code,
    ).toBe(0)
  expect(
    (await office().ask(tech, () => pmProjectApi.getProjectListAll({ pmProjectName: '开放日' }))).data.records[0]
      .status,
  ).toBe(1)
  expect((await office().ask(outsider, () => pmProjectApi.getProjectDetail(made.id))).code).not.toBe(0)
})

test('a project goes on after its leader has left, and names nobody from outside', async () => {
  const id = (mobile: string) => office().account(mobile).id
  const form = {
    name: '节目册改版',
    projectLeaders: [{ leaderUserId: id(brand) }],
    projectManagers: [
      { managerUserId: id(tech), managerType: 1 },
      { managerUserId: id('13900000005'), managerType: 2 },
    ],
    projectType: 5,
    departmentId: -1,
    applicationDate: ms('2026-12-01'),
    startDate: ms('2027-01-01'),
    endDate: ms('2027-02-01'),
    description: '新版式',
    attachments: [],
    projectId: 1,
  }
  const stranger = office().account(outsider)
  for (const people of [
    { projectLeaders: [{ leaderUserId: stranger.id }] },
    { projectManagers: [{ managerUserId: stranger.id, managerType: 1 }] },
  ]) {
    const { msg } = await office().ask(tech, () => pmProjectApi.addProject({ ...form, ...people }))
    expect(msg).toBe('所选人员不在参与项目的组织机构中，请重新选择')
  }
  expect((await office().ask(tech, () => pmProjectApi.addProject(form))).code).toBe(0)
  const [made] = (await office().ask(tech, () => pmProjectApi.getProjectListAll({ pmProjectName: '节目册' }))).data
    .records
  expect(made.departmentName).toBe('')
  expect((await office().ask(brand, () => pmProjectApi.ProjectPass(decide(made.id, made.auditProcess.id)))).code).toBe(
    0,
  )

  for (const place of office().office.staff.memberships.find({ userId: [id(brand), id('13900000005')] }))
    office().office.staff.memberships.remove(place.id)
  const stage = {
    name: '阶段1',
    projectStage: 100,
    startDate: form.startDate,
    endDate: form.endDate,
    isMilestone: 0,
    description: '',
  }
  expect(
    (await office().ask(tech, () => pmProgressApi.getPmProgress({ pmProjectId: made.id, progressDetails: [stage] })))
      .msg,
  ).toBe('提交成功')
  const [baseline] = (await office().ask(boss, () => pmProgressApi.getScheduleList({ pmProjectName: '节目册' }))).data
    .records
  expect(
    (await office().ask(boss, () => pmProgressApi.schedulePass(decide(baseline.id, baseline.auditProcess.id)))).code,
  ).toBe(0)

  expect((await office().ask(tech, () => pmProjectApi.projectChange(made.id, { ...form, status: 1 }))).msg).toBe(
    `何雨桐、${office().account('13900000005').name}不在参与项目的组织机构中，请重新选择`,
  )
  const [clerk, handed] = [
    '13800000002',
    {
      projectLeaders: [{ leaderUserId: id(boss) }],
      projectManagers: [{ managerUserId: id('13800000002'), managerType: 1 }],
    },
  ]
  expect(
    (await office().ask(tech, () => pmProjectApi.projectChange(made.id, { ...form, status: 1, ...handed }))).msg,
  ).toBe('提交成功')
  // What the project's manager may do goes over to the new one.
  const [change] = (await office().ask(boss, () => pmProjectApi.projectChangeList())).data.records
  expect(
    (await office().ask(boss, () => pmProjectApi.projectChangePass(decide(change.id, change.pmAuditProcessVo.id))))
      .code,
  ).toBe(0)
  const longer = { pmProjectId: made.id, progressDetails: [{ ...stage, name: '校对' }] }
  expect((await office().ask(tech, () => pmProgressApi.scheduleChange(baseline.id, longer))).msg).toBe('权限不足')
  expect((await office().ask(clerk, () => pmProgressApi.scheduleChange(baseline.id, longer))).msg).toBe('提交成功')
})

test('a paused project takes nothing new until its heirs go on with it', async () => {
  const { staff } = office().office
  const id = (mobile: string) => office().account(mobile).id
  const [filer, leader] = ['13900000007', boss]
  const form = {
    name: '夏季公演',
    projectLeaders: [{ leaderUserId: id(leader) }],
    projectManagers: [{ managerUserId: id(tech), managerType: 1 }],
    projectType: 5,
    departmentId: -1,
    applicationDate: ms('2026-12-01'),
    startDate: ms('2027-01-01'),
    endDate: ms('2027-07-01'),
    description: '六场',
    attachments: [],
    projectId: 1,
  }
  expect((await office().ask(filer, () => pmProjectApi.addProject(form))).code).toBe(0)
  const made = async () =>
    (await office().ask(leader, () => pmProjectApi.getProjectListAll({ pmProjectName: '夏季公演' }))).data.records[0]
  const { id: pmProjectId, auditProcess } = await made()
  expect((await office().ask(leader, () => pmProjectApi.ProjectPass(decide(pmProjectId, auditProcess.id)))).code).toBe(
    0,
  )
  const become = async (who: string, status: number) => {
    const { msg } = await office().ask(who, () => pmProjectApi.projectChange(pmProjectId, { ...form, status }))
    const [proposal] = (await office().ask(leader, () => pmProjectApi.projectChangeList())).data.records
    await office().ask(leader, () => pmProjectApi.projectChangePass(decide(proposal.id, proposal.pmAuditProcessVo.id)))
    return msg
  }
  const log = () =>
    office().ask(tech, () =>
      pmDailyRecordApi.adddaily({
        pmProjectId,
        pmDailyRecordType: 1,
        reportDate: '2027-01-31 00:00:00',
        projectId: 1,
      }),
    )
  expect(await become(tech, 2)).toBe('权限不足')
  expect(await become(filer, 2)).toBe('提交成功')
  expect((await log()).msg).toBe('项目已暂停')

  staff.memberships.remove(staff.membership(id(filer), staff.organizationsOf(id(filer))[0].id)!.id)
  staff.changed(id(filer))
  expect(await become(tech, 1)).toBe('提交成功')
  expect(await made()).toMatchObject({ status: 1 })
  expect((await log()).msg).toBe('提交成功')
  expect(await become(tech, 4)).toBe('提交成功')
  expect([(await log()).msg, await become(tech, 1)]).toEqual(['项目已终止或结项', '项目已终止或结项'])
})
