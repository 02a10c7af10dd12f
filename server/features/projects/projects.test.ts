import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import {
  noticeApi,
  pmContractApi,
  pmDailyRecordApi,
  pmFinancialApi,
  pmMemberApi,
  pmProgressApi,
  pmProjectApi,
  pmRiskApi,
} from '~/model/api'
import type { Envelope, Id } from '~/model/api/service'
import { openTestOffice } from '~/tests/office'

const [boss, tech, brand, outsider] = ['13800000001', '13800000003', '13800000004', '13800000009']
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice({ scenes: true })))
afterAll(() => office.close())

const running = async () =>
  (await office.ask(tech, () => pmProjectApi.getProjectListAll({ pmProjectName: '新年' }))).data.records[0]
const ms = (day: string, offset = 0) => Date.parse(day.slice(0, 10)) + offset * 86_400_000
const decide = (id: Id, auditProcessId: Id | undefined, auditOpinion = '') => ({
  pmAuditObjectId: id,
  pmAuditProcessId: auditProcessId,
  ...(auditOpinion ? { auditOpinion } : {}),
})

test('a record is found by the name that heads its list, and by that of its project', async () => {
  const named = async (ask: (query: object) => Promise<Envelope<{ records: { name: string }[] }>>, word: string) =>
    (await office.ask(boss, () => ask({ pmProjectName: word }))).data.records.map(({ name }) => name)
  const contracts = (word: string) => named(pmContractApi.getcontractlist, word)
  expect(await contracts('演出合同')).toEqual(['新年音乐会演出合同'])
  expect(await contracts((await running()).name)).toEqual(['新年音乐会演出合同'])
  expect(await contracts('装修合同')).toEqual([])
  expect(await named(pmRiskApi.risklist, '升降台')).toEqual(['升降台异响'])
})

test('a project is decided by its leaders in order, and changed by one proposal at a time', async () => {
  const leader = (mobile: string) => ({ leaderUserId: office.account(mobile).id, leaderOrganizationId: null })
  const manager = (mobile: string, managerType: number) => ({
    managerUserId: office.account(mobile).id,
    managerOrganizationId: null,
    managerType,
  })
  const { departmentId } = await running()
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
  expect((await office.ask(tech, () => pmProjectApi.addProject(form))).msg).toBe('项目结束时间不能小于开始时间')
  const double = [1, 2, 2].map(type => manager(tech, type))
  expect(
    (
      await office.ask(tech, () =>
        pmProjectApi.addProject({ ...form, endDate: form.startDate, projectManagers: double }),
      )
    ).msg,
  ).toBe('进度负责人不能重复添加')
  expect((await office.ask(tech, () => pmProjectApi.addProject({ ...form, endDate: form.startDate }))).code).toBe(0)

  const [made] = (await office.ask(tech, () => pmProjectApi.getProjectListAll({ pmProjectName: '开放日' }))).data
    .records
  expect(made).toMatchObject({ auditResult: 0, isApplicationUser: true, startDate: '2027-01-05 00:00:00', status: 0 })
  const ask = decide(made.id, made.auditProcess.id)
  expect((await office.ask(brand, () => pmProjectApi.ProjectPass(ask))).msg).toBe('尚未轮到您审批')
  expect((await office.ask(tech, () => pmProjectApi.ProjectPass(ask))).code).not.toBe(0)
  expect((await office.ask(boss, () => pmProjectApi.ProjectReject(ask))).msg).toBe('请填写驳回意见')
  for (const who of [boss, brand]) expect((await office.ask(who, () => pmProjectApi.ProjectPass(ask))).code).toBe(0)

  const change = { ...form, endDate: form.startDate, status: 1 }
  expect((await office.ask(boss, () => pmProjectApi.projectChange(made.id, change))).msg).toBe('权限不足')
  expect(
    (
      await office.ask(tech, () =>
        pmProjectApi.projectChange(made.id, { ...change, attachments: [{ annexId: 999_999 }] }),
      )
    ).msg,
  ).toContain('附件不存在')
  expect((await office.ask(tech, () => pmProjectApi.projectChange(made.id, change))).code).toBe(0)
  expect((await office.ask(tech, () => pmProjectApi.projectChange(made.id, { ...change, status: 2 }))).msg).toContain(
    '变更处于审批中',
  )
  const [proposal] = (await office.ask(boss, () => pmProjectApi.projectChangeList())).data.records
  expect(JSON.parse(proposal.content)).toMatchObject({ name: '剧场开放日', status: 1, startDate: ms('2027-01-05') })
  for (const who of [boss, brand])
    expect(
      (await office.ask(who, () => pmProjectApi.projectChangePass(decide(proposal.id, proposal.pmAuditProcessVo.id))))
        .code,
    ).toBe(0)
  expect(
    (await office.ask(tech, () => pmProjectApi.getProjectListAll({ pmProjectName: '开放日' }))).data.records[0].status,
  ).toBe(1)
  expect((await office.ask(outsider, () => pmProjectApi.getProjectDetail(made.id))).code).not.toBe(0)
})

test('a baseline stands once; changes keep what reports have finished, and versions what stood before', async () => {
  const project = await running()
  expect((await office.ask(tech, () => pmProgressApi.checkExsit(project.id))).data).toEqual({
    isApplicationUser: true,
    isProgressExist: true,
  })
  const baseline = (await office.ask(tech, () => pmProgressApi.getScheduleInfo(project.id))).data!
  const sent = (stages: object[]) => ({
    pmProjectId: project.id,
    progressDetails: stages.map(stage => ({
      ...stage,
      startDate: ms((stage as typeof project).startDate),
      endDate: ms((stage as typeof project).endDate),
    })),
  })
  const stages = baseline.progressDetails
  expect((await office.ask(tech, () => pmProgressApi.getPmProgress(sent(stages)))).msg).toBe('当前项目已有进度基准')
  expect(
    (await office.ask(tech, () => pmProgressApi.scheduleChange(baseline.id, sent([stages[1], stages[0]])))).msg,
  ).toBe('基准时间格式错误')
  expect(
    (
      await office.ask(tech, () =>
        pmProgressApi.scheduleChange(baseline.id, sent([stages[0], { ...stages[1], projectStage: 5 }])),
      )
    ).msg,
  ).toBe('基准项目进度格式错误')

  const renamed = { ...stages[1], name: '排练', status: 0 }
  expect(
    (
      await office.ask(tech, () =>
        pmProgressApi.scheduleChange(
          baseline.id,
          sent([{ ...stages[0], name: '立项' }, renamed, stages[2], { ...stages[3], id: undefined, name: '演出' }]),
        ),
      )
    ).code,
  ).toBe(0)
  // Agreed while the change waits: the change mustn't undo it.
  expect(
    (
      await office.ask(tech, () =>
        pmProgressApi.scheduleReport(stages[1].id!, {
          progressDetailStatus: 2,
          content: '已完成全部排练',
          attachments: [],
        }),
      )
    ).code,
  ).toBe(0)
  // On a stage that the change takes away.
  expect(
    (
      await office.ask(tech, () =>
        pmProgressApi.scheduleReport(stages[3].id!, {
          progressDetailStatus: 1,
          content: '已定场地',
          attachments: [],
        }),
      )
    ).code,
  ).toBe(0)
  for (const report of (await office.ask(boss, () => pmProgressApi.getScheduleReportList())).data.records) {
    expect(
      (await office.ask(boss, () => pmProgressApi.scheduleReportPass(decide(report.id, report.pmAuditProcessVo.id))))
        .code,
    ).toBe(0)
  }
  expect(
    (
      await office.ask(tech, () =>
        pmProgressApi.scheduleReport(stages[1].id!, {
          progressDetailStatus: 1,
          content: '再来一次',
          attachments: [],
        }),
      )
    ).msg,
  ).toBe('当前阶段已完成无需汇报')
  const [change] = (await office.ask(boss, () => pmProgressApi.getScheduleChangeList({ pmObjectType: 3 }))).data.records
  expect(
    (await office.ask(boss, () => pmProgressApi.scheduleChangePass(decide(change.id, change.pmAuditProcessVo.id))))
      .code,
  ).toBe(0)

  const now = (await office.ask(tech, () => pmProgressApi.getScheduleDetail(baseline.id))).data!.progressDetails
  expect(now).toMatchObject([
    { name: '策划立项', status: 2 },
    { id: stages[1].id, name: '排练与制作', status: 2 },
    {},
    {},
  ])
  expect(stages.map(({ id }) => id)).not.toContain(now[3].id)
  expect(
    (await office.ask(tech, () => pmProgressApi.getScheduleReportList())).data.records[0].progressDetails.name,
  ).toBe(stages[3].name)
  const [version] = (await office.ask(tech, () => pmProgressApi.scheduleHistory(baseline.id))).data
  expect(JSON.parse(version.content).progressDetails).toMatchObject([
    {},
    { id: stages[1].id, name: '排练与制作' },
    {},
    { id: stages[3].id },
  ])
})

test('a plan of money follows the stages, and only agreed reports finish a row', async () => {
  const { id: pmProjectId } = await running()
  const [plan] = (await office.ask(tech, () => pmFinancialApi.queryfinancelist())).data.records
  const detail = (await office.ask(tech, () => pmFinancialApi.financedetail(plan.id))).data
  const rows = detail.financialDetails.map(({ projectDatum, ...row }) => ({
    ...row,
    progressDetails: JSON.parse(projectDatum),
  }))
  type Rows = Parameters<typeof pmFinancialApi.addfinance>[0]['financialDetailDtos']
  const sent = (financialDetailDtos: Rows, name = plan.name) => ({
    pmProjectId,
    name,
    financialDetailDtos,
    projectId: 1,
  })
  expect((await office.ask(tech, () => pmFinancialApi.addfinancechange(plan.id, sent([rows[1], rows[0]])))).msg).toBe(
    '选择项目阶段应依次递增且不可重复！',
  )
  expect(
    (
      await office.ask(tech, () =>
        pmFinancialApi.addfinancechange(plan.id, sent([rows[0], { ...rows[1], progressDetails: [{ id: 1 }] }])),
      )
    ).msg,
  ).toContain('的项目阶段')
  expect((await office.ask(tech, () => pmFinancialApi.addfinancechange(plan.id, sent(rows.slice(1))))).msg).toBe(
    '已完成的财务基准信息不能删除',
  )
  const dropped = { status: 1, content: '演出收入待结' }
  expect((await office.ask(tech, () => pmFinancialApi.addfinancereport(rows[3].id, dropped))).code).toBe(0)
  const span = {
    ...rows[2],
    projectFund: '99000',
    progressDetails: [...rows[2].progressDetails, ...rows[3].progressDetails],
  }
  expect(
    (await office.ask(tech, () => pmFinancialApi.addfinancechange(plan.id, sent([rows[0], rows[1], span], '预算二版'))))
      .code,
  ).toBe(0)
  expect(
    (
      await office.ask(tech, () =>
        pmContractApi.changeapproval({ pmObjectId: plan.id, pmObjectType: 4, auditResult: 0 }),
      )
    ).data,
  ).toBe(true)
  const [change] = (await office.ask(boss, () => pmFinancialApi.queryfinancechangelist())).data.records
  expect(
    (await office.ask(boss, () => pmFinancialApi.passfinancechange(decide(change.id, change.pmAuditProcessVo.id))))
      .code,
  ).toBe(0)
  const now = (await office.ask(tech, () => pmFinancialApi.searchfinancial(pmProjectId))).data!
  expect(now).toMatchObject([{ status: 2 }, { status: 1 }, { projectFund: 99000, status: 0 }])
  expect(now[2].name).toContain('-')
  expect((await office.ask(boss, () => pmFinancialApi.financereportlist())).data.records[0].financialName).toBe(
    '演出与收尾',
  )
  expect(
    (await office.ask(tech, () => pmFinancialApi.addfinancereport(now[0].id, { status: 1, content: '重新开始' }))).msg,
  ).toBe('当前财务基准阶段已完成，请重新选择！')
  const [version] = (await office.ask(tech, () => pmFinancialApi.financechangehistory(plan.id))).data
  expect(JSON.parse(version.content)).toMatchObject({
    name: plan.name,
    financialDetails: [{}, {}, {}, { projectFund: 210000 }],
  })
})

test('a risk goes from hand to hand until it is solved', async () => {
  const mine = async (who: string) =>
    (await office.ask(who, () => pmRiskApi.riskassignlist())).data.records.find(
      it => it.isApplicationUser && !it.isHandle,
    )!
  const open = await mine(brand)
  const handle = (who: string, assignment: typeof open, isSolve: number) =>
    office.ask(who, () =>
      pmRiskApi.riskassignhandle({
        riskAssignId: assignment.id,
        auditProcessId: assignment.auditProcess.id,
        isSolve,
        description: '已检查',
      }),
    )
  expect((await handle(tech, open, 1)).msg).toBe('权限不足')
  expect((await handle(brand, open, 0)).code).toBe(0)
  expect((await handle(brand, open, 1)).msg).toBe('该风险已处理')

  type Answer = Parameters<typeof pmRiskApi.riskassignpass>[0]
  const answer = async (way: (body: Answer) => Promise<Envelope>, body: Partial<Answer>) => {
    const { auditProcess, id } = (await office.ask(boss, () => pmRiskApi.riskassigndetail(open.id))).data
    return office.ask(boss, () => way({ riskAssignId: id, auditProcessId: auditProcess.id, ...body }))
  }
  expect((await answer(pmRiskApi.riskassignpass, {})).msg).toBe('请选择问题处理人！')
  expect((await answer(pmRiskApi.riskassignreject, { auditOpinion: '请再试一次' })).code).toBe(0)
  expect((await handle(brand, await mine(brand), 0)).code).toBe(0)
  const stranger = office.account('13800000002').id
  expect((await answer(pmRiskApi.riskassignpass, { riskAssignUserDtos: [{ assignUserId: stranger }] })).msg).toBe(
    '请选择问题处理人！',
  )
  expect(
    (await answer(pmRiskApi.riskassignpass, { riskAssignUserDtos: [{ assignUserId: office.account(tech).id }] })).code,
  ).toBe(0)
  expect((await handle(tech, await mine(tech), 1)).code).toBe(0)
  expect(
    (await office.ask(boss, () => pmRiskApi.riskassignhandlelist(open.riskId))).data.map(
      ({ auditResult }) => auditResult,
    ),
  ).toEqual([2, 1, 0])
})

test('the next leader finds whom the last one wants to deal with a risk', async () => {
  const [{ id: pmProjectId }] = (
    await office.ask(tech, () => pmProjectApi.getProjectListAll({ pmProjectName: '开放日' }))
  ).data.records
  expect(
    (
      await office.ask(tech, () =>
        pmRiskApi.addrisk({
          pmProjectId,
          name: '雨天',
          pmUrgencyLevel: 1,
          riskType: 1,
          reportTime: '2027-01-05',
          description: '',
          projectId: 1,
        }),
      )
    ).code,
  ).toBe(0)
  const pass = async (who: string, assignUserId: number) => {
    const [{ id, auditProcess, named }] = (await office.ask(who, () => pmRiskApi.risklist())).data.records
    expect(
      (
        await office.ask(who, () =>
          pmRiskApi.riskpass({
            ...decide(id, auditProcess.id),
            riskAssignUserDtos: [{ assignUserId }],
          }),
        )
      ).code,
    ).toBe(0)
    return named
  }
  expect(await pass(boss, office.account(tech).id)).toBeUndefined()
  expect(await pass(brand, office.account(brand).id)).toMatchObject({
    userId: office.account(tech).id,
    userName: '周子昂',
  })
  expect((await office.ask(boss, () => pmRiskApi.riskassignlist())).data.records[0]).toMatchObject({
    riskName: '雨天',
    assignUserId: office.account(brand).id,
  })
})

test('versions say who made each state and when; a finished last stage goes when its leaders agree', async () => {
  const [crew, [project]] = [
    '13800000005',
    (await office.ask(tech, () => pmProjectApi.getProjectListAll({ pmProjectName: '灯光' }))).data.records,
  ]
  const stage = (name: string, from: number, more = {}) => ({
    name,
    projectStage: 50,
    startDate: ms(project.startDate, from),
    endDate: ms(project.startDate, from + 1),
    isMilestone: 0,
    description: '',
    ...more,
  })
  vi.useFakeTimers({ toFake: ['Date'] })
  const start = Date.now()
  const at = (minute: number) => vi.setSystemTime(start + minute * 60_000)
  at(1)
  const minuteOf = (time: string) => Math.round((Date.parse(time) - start) / 60_000)
  try {
    expect(
      (
        await office.ask(tech, () =>
          pmProgressApi.getPmProgress({
            pmProjectId: project.id,
            progressDetails: [stage('选址', 1), stage('搭台', 3)],
          }),
        )
      ).msg,
    ).toBe('提交成功')
    const [{ id, auditProcess }] = (
      await office.ask(boss, () => pmProgressApi.getScheduleList({ pmProjectName: '灯光' }))
    ).data.records
    await office.ask(boss, () => pmProgressApi.schedulePass(decide(id, auditProcess.id)))
    const [first, last] = (await office.ask(tech, () => pmProgressApi.getScheduleDetail(id))).data.progressDetails
    await office.ask(tech, () =>
      pmProgressApi.scheduleReport(last.id!, {
        progressDetailStatus: 2,
        content: '已搭好',
        attachments: [],
      }),
    )
    const [report] = (await office.ask(boss, () => pmProgressApi.getScheduleReportList())).data.records
    await office.ask(boss, () => pmProgressApi.scheduleReportPass(decide(report.id, report.pmAuditProcessVo.id)))

    for (const [minute, who, stages] of [
      [5, crew, [stage('选址', 1, { id: first.id })]],
      [9, tech, [stage('定址', 1, { id: first.id })]],
    ] as const) {
      at(minute)
      expect(
        (
          await office.ask(who, () =>
            pmProgressApi.scheduleChange(id, { pmProjectId: project.id, progressDetails: stages }),
          )
        ).msg,
      ).toBe('提交成功')
      const [change] = (await office.ask(boss, () => pmProgressApi.getScheduleChangeList())).data.records
      expect(
        (await office.ask(boss, () => pmProgressApi.scheduleChangePass(decide(change.id, change.pmAuditProcessVo.id))))
          .code,
      ).toBe(0)
    }
    expect((await office.ask(tech, () => pmProgressApi.getScheduleDetail(id))).data.progressDetails).toMatchObject([
      { name: '定址' },
    ])
    const versions = (await office.ask(tech, () => pmProgressApi.scheduleHistory(id))).data as {
      changeUserName: string
      createTime: string
    }[]
    expect(versions.map(({ changeUserName, createTime }) => [changeUserName, minuteOf(createTime)])).toEqual([
      ['宋嘉宁', 5],
      ['周子昂', 1],
    ])
  } finally {
    vi.useRealTimers()
  }
})

test('a stage that was finished by mistake is planned anew under its name: its money follows', async () => {
  const [project] = (await office.ask(tech, () => pmProjectApi.getProjectListAll({ pmProjectName: '灯光' }))).data
    .records
  const stage = (name: string, from: number, more = {}) => ({
    name,
    projectStage: 50,
    startDate: ms(project.startDate, from),
    endDate: ms(project.startDate, from + 1),
    isMilestone: 0,
    description: '',
    ...more,
  })
  type Step = { id: Id }
  const passNewest = async (
    list: () => Promise<Envelope<{ records: { id: Id; auditProcess?: Step; pmAuditProcessVo?: Step }[] }>>,
    pass: (body: ReturnType<typeof decide>) => Promise<Envelope>,
  ) => {
    const [{ id, pmAuditProcessVo, auditProcess }] = (await office.ask(boss, list)).data.records
    expect((await office.ask(boss, () => pass(decide(id, (pmAuditProcessVo ?? auditProcess)!.id)))).code).toBe(0)
    return id
  }
  const sent = (...progressDetails: object[]) => ({ pmProjectId: project.id, progressDetails }) as never
  const { id } = (await office.ask(tech, () => pmProgressApi.getScheduleInfo(project.id))).data!
  const change = async (...now: object[]) => {
    expect((await office.ask(tech, () => pmProgressApi.scheduleChange(id, sent(...now)))).msg).toBe('提交成功')
    await passNewest(pmProgressApi.getScheduleChangeList, pmProgressApi.scheduleChangePass)
  }
  await change(stage('布光', 1), stage('合成', 3))
  const stages = async () => (await office.ask(tech, () => pmProgressApi.getScheduleDetail(id))).data.progressDetails
  const [first, last] = await stages()
  const money = {
    pmProjectId: project.id,
    name: '灯光预算',
    projectId: 1,
    financialDetailDtos: [{ projectFund: '100', progressDetails: [{ id: last.id }], description: '' }],
  }
  await office.ask(tech, () => pmFinancialApi.addfinance(money as never))
  await passNewest(pmFinancialApi.queryfinancelist, pmFinancialApi.passfinance)
  const report = (progressDetailStatus: number) =>
    office.ask(tech, () =>
      pmProgressApi.scheduleReport(last.id!, { progressDetailStatus, content: '已完成', attachments: [] }),
    )

  // One that nobody has decided yet, and one by mistake.
  await report(2)
  const [late] = (await office.ask(boss, () => pmProgressApi.getScheduleReportList())).data.records
  await report(2)
  await passNewest(pmProgressApi.getScheduleReportList, pmProgressApi.scheduleReportPass)
  const kept = stage('布光', 1, { id: first.id })
  await change(kept)
  await change(kept, stage('合成', 5))
  expect(await stages()).toMatchObject([{ id: first.id }, { id: last.id, name: '合成', status: 0 }])
  await office.ask(boss, () => pmProgressApi.scheduleReportPass(decide(late.id, late.pmAuditProcessVo.id)))
  expect((await stages())[1].status, 'what was reported before').toBe(0)

  await change(kept, stage('彩排', 5, { id: last.id }))
  const [row] = (await office.ask(tech, () => pmFinancialApi.searchfinancial(project.id))).data!
  expect(row.name, 'its money knows the new one').toBe('彩排')
  await report(1)
  await passNewest(pmProgressApi.getScheduleReportList, pmProgressApi.scheduleReportPass)
  expect((await stages())[1].status).toBe(1)
})

test('what somebody who leaves had to deal with goes to the manager of the project', async () => {
  const risk = (await office.ask(boss, () => pmRiskApi.risklist())).data.records.find(
    ({ auditResult }) => !auditResult,
  )!
  const both = office.account('13800000005').id
  const body = {
    ...decide(risk.id, risk.auditProcess.id),
    riskAssignUserDtos: [{ assignUserId: both, assignOrganizationId: null }],
  }
  expect((await office.ask(boss, () => pmRiskApi.riskpass(body))).code).toBe(0)
  const [open] = (await office.ask(boss, () => pmRiskApi.riskassignlist())).data.records
  expect(open).toMatchObject({ riskName: risk.name, assignUserId: both })
  const { staff } = office.office
  staff.memberships.remove(staff.membership(both, staff.organizations.first({ name: '海澜演艺有限公司' })!.id)!.id)
  staff.changed(both)
  expect((await office.ask(tech, () => pmRiskApi.riskassignlist())).data.records[0]).toMatchObject({
    id: open.id,
    assignUserId: office.account(tech).id,
    isApplicationUser: true,
  })
})

test('the analysis counts what people typed', async () => {
  const text = (
    await office.ask(tech, () =>
      pmDailyRecordApi.getPerformAnalysis({ startDate: '2000-01-01 00:00:00', endDate: '2099-12-31 23:59:59' }),
    )
  ).data as string
  expect(text).toContain('共有2项演出、2场，座位合计1640个，观众1354人次，平均上座率82.6%')
  expect(
    (
      await office.ask(tech, () =>
        pmDailyRecordApi.getPerformAnalysis({ startDate: '2000-01-01', endDate: '2000-01-02' }),
      )
    ).data,
  ).toBe('')
})

test('whoever agreed to a log that was wrong refuses it until midnight: it counts nothing then', async () => {
  const { id: pmProjectId } = await running()
  const dates = { startDate: '2001-01-01', endDate: '2001-01-31' }
  const counted = async () => (await office.ask(tech, () => pmDailyRecordApi.getPerformAnalysis(dates))).data as string
  const show = {
    ...{ performName: '灯火', performSponsor: '海澜', rondaCount: '1', seatCount: '900', peopleCount: '700' },
    ...{ performDate: '2001-01-02', businessType: 1, performType: 1 },
  }
  const newest = async (who: string) =>
    (await office.ask(who, () => pmDailyRecordApi.querydailylist({ pageSize: 1 } as object))).data.records[0]
  const log = async () => {
    const body = { pmProjectId, pmDailyRecordType: 1, reportDate: '2001-01-02', dailyRecordPerformDetails: [show] }
    expect((await office.ask(tech, () => pmDailyRecordApi.adddaily(body))).msg).toBe('提交成功')
    const { id, auditProcess } = await newest(boss)
    expect((await office.ask(boss, () => pmDailyRecordApi.passdaily(decide(id, auditProcess.id)))).code).toBe(0)
    return (who: string) =>
      office
        .ask(who, () => pmDailyRecordApi.rejectdaily(decide(id, auditProcess.id, '日期有误')))
        .then(({ msg }) => msg)
  }
  const refuse = await log()
  expect(await counted()).toContain('观众700人次')
  expect([(await newest(boss)).mayRefuse, (await newest(tech)).mayRefuse]).toEqual([true, undefined])
  expect(await refuse(tech)).not.toBe('审批驳回')
  expect(await refuse(boss)).toBe('审批驳回')
  expect(await counted()).toBe('')
  expect([await newest(tech), await refuse(boss)]).toMatchObject([{ auditResult: 2 }, '该申请已处理'])
  const [told] = (await office.ask(tech, () => noticeApi.querynoticelist({ typeCode: 'DAILYAPPROVAL' }))).data.records
  expect(told.name).toContain('日志被驳回')

  const late = await log()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 86_400_000 })
  try {
    expect([await late(boss), (await newest(boss)).mayRefuse]).toEqual(['该申请已处理', undefined])
  } finally {
    vi.useRealTimers()
  }
  expect(await counted()).toContain('观众700人次')
})

test('a project goes on after its leader has left, and names nobody from outside', async () => {
  const id = (mobile: string) => office.account(mobile).id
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
  const stranger = office.account(outsider)
  for (const people of [
    { projectLeaders: [{ leaderUserId: stranger.id }] },
    { projectManagers: [{ managerUserId: stranger.id, managerType: 1 }] },
  ]) {
    const { msg } = await office.ask(tech, () => pmProjectApi.addProject({ ...form, ...people }))
    expect(msg).toBe('所选人员不在参与项目的组织机构中，请重新选择')
  }
  expect((await office.ask(tech, () => pmProjectApi.addProject(form))).code).toBe(0)
  const [made] = (await office.ask(tech, () => pmProjectApi.getProjectListAll({ pmProjectName: '节目册' }))).data
    .records
  expect(made.departmentName).toBe('')
  expect((await office.ask(brand, () => pmProjectApi.ProjectPass(decide(made.id, made.auditProcess.id)))).code).toBe(0)

  for (const place of office.office.staff.memberships.find({ userId: [id(brand), id('13900000005')] }))
    office.office.staff.memberships.remove(place.id)
  const stage = {
    name: '阶段1',
    projectStage: 100,
    startDate: form.startDate,
    endDate: form.endDate,
    isMilestone: 0,
    description: '',
  }
  expect(
    (await office.ask(tech, () => pmProgressApi.getPmProgress({ pmProjectId: made.id, progressDetails: [stage] }))).msg,
  ).toBe('提交成功')
  const [baseline] = (await office.ask(boss, () => pmProgressApi.getScheduleList({ pmProjectName: '节目册' }))).data
    .records
  expect(
    (await office.ask(boss, () => pmProgressApi.schedulePass(decide(baseline.id, baseline.auditProcess.id)))).code,
  ).toBe(0)

  expect((await office.ask(tech, () => pmProjectApi.projectChange(made.id, { ...form, status: 1 }))).msg).toBe(
    `何雨桐、${office.account('13900000005').name}不在参与项目的组织机构中，请重新选择`,
  )
  const [clerk, handed] = [
    '13800000002',
    {
      projectLeaders: [{ leaderUserId: id(boss) }],
      projectManagers: [{ managerUserId: id('13800000002'), managerType: 1 }],
    },
  ]
  expect(
    (await office.ask(tech, () => pmProjectApi.projectChange(made.id, { ...form, status: 1, ...handed }))).msg,
  ).toBe('提交成功')
  // What the project's manager may do goes over to the new one.
  const [change] = (await office.ask(boss, () => pmProjectApi.projectChangeList())).data.records
  expect(
    (await office.ask(boss, () => pmProjectApi.projectChangePass(decide(change.id, change.pmAuditProcessVo.id)))).code,
  ).toBe(0)
  const longer = { pmProjectId: made.id, progressDetails: [{ ...stage, name: '校对' }] }
  expect((await office.ask(tech, () => pmProgressApi.scheduleChange(baseline.id, longer))).msg).toBe('权限不足')
  expect((await office.ask(clerk, () => pmProgressApi.scheduleChange(baseline.id, longer))).msg).toBe('提交成功')
})

test('a paused project takes nothing new until its heirs go on with it', async () => {
  const { staff } = office.office
  const id = (mobile: string) => office.account(mobile).id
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
  expect((await office.ask(filer, () => pmProjectApi.addProject(form))).code).toBe(0)
  const made = async () =>
    (await office.ask(leader, () => pmProjectApi.getProjectListAll({ pmProjectName: '夏季公演' }))).data.records[0]
  const { id: pmProjectId, auditProcess } = await made()
  expect((await office.ask(leader, () => pmProjectApi.ProjectPass(decide(pmProjectId, auditProcess.id)))).code).toBe(0)
  const become = async (who: string, status: number) => {
    const { msg } = await office.ask(who, () => pmProjectApi.projectChange(pmProjectId, { ...form, status }))
    const [proposal] = (await office.ask(leader, () => pmProjectApi.projectChangeList())).data.records
    await office.ask(leader, () => pmProjectApi.projectChangePass(decide(proposal.id, proposal.pmAuditProcessVo.id)))
    return msg
  }
  const log = () =>
    office.ask(tech, () =>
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

test('whoever answers for the people of a project names those of all companies that take part', async () => {
  const { staff } = office.office
  const id = (mobile: string) => office.account(mobile).id
  const [director, second] = ['13900000009', '13900000022']
  const [home, sister] = [tech, second].map(mobile => staff.organizationsOf(id(mobile))[0].id)
  const third = staff.organizations.add({ ...staff.organizations.get(sister)!, name: '海澜酒店有限公司' }).id
  const place = staff.memberships.first({ userId: id(director) })!
  const join = (userId: number, organizationId: number) =>
    staff.memberships.add({ ...place, userId, organizationId, departmentId: null, heads: [], roles: [] })
  const host = staff.addAccount({ mobile: '13700000001', name: '程酒店' }).id
  const [porter, stranger] = ['13700000002', '13700000003'].map(mobile => staff.addAccount({ mobile, name: '门童' }).id)
  for (const userId of [host, porter]) join(userId, third)
  for (const organizationId of [sister, third]) join(id(director), organizationId)

  const made = await office.ask(director, () =>
    pmProjectApi.addProject({
      name: '集团年会',
      projectLeaders: [boss, second].map(mobile => ({ leaderUserId: id(mobile) })).concat({ leaderUserId: host }),
      projectManagers: [{ managerUserId: id(tech), managerType: 1 }],
      projectType: 5,
      departmentId: -1,
      applicationDate: ms('2026-12-01'),
      startDate: ms('2027-01-01'),
      endDate: ms('2027-02-01'),
      description: '三家公司',
      attachments: [],
      projectId: 1,
    }),
  )
  expect(made.msg).toBe('提交成功')
  const project = (await office.ask(tech, () => pmProjectApi.getProjectListAll({ pmProjectName: '集团年会' }))).data
    .records[0]
  const early = await office.ask(tech, () => pmMemberApi.getPersonnelCompanies(project.id))
  expect(early.msg).toBe('项目尚未通过审批')
  for (const mobile of [boss, second, '13700000001'])
    await office.ask(mobile, () => pmProjectApi.ProjectPass(decide(project.id, project.auditProcess.id)))

  const companies = await office.ask(tech, () => pmMemberApi.getPersonnelCompanies(project.id))
  expect(companies.data.map(company => company.id)).toEqual([home, sister, third])
  const people = await office.ask(tech, () => pmMemberApi.getPersonnelPeople(project.id, { organizationId: third }))
  expect(people.data.map(person => person.id)).toEqual(expect.arrayContaining([host, porter]))
  expect((await office.ask('13800000002', () => pmMemberApi.getPersonnelCompanies(project.id))).msg).toBe(
    '您不是当前项目负责人无权操作',
  )

  const groupOf = (...userIds: number[]) => ({
    pmProjectId: project.id,
    memberGroups: [
      {
        name: '接待',
        duty: '迎宾',
        groupLeaders: [{ userId: host }],
        groupMembers: userIds.map(userId => ({ userId })),
      },
    ],
  })
  const declare = (...userIds: number[]) => office.ask(tech, () => pmMemberApi.personnelCreate(groupOf(...userIds)))
  expect((await declare(host, stranger)).msg).toBe('所选人员不在参与项目的组织机构中，请重新选择')
  expect((await declare(host, porter, id(second), id(tech))).msg).toBe('提交成功')
  const found = await office.ask('13700000002', () => pmProjectApi.getProjectListAll({}))
  expect(found.data.records.map(({ name }) => name)).toEqual(['集团年会'])
})
