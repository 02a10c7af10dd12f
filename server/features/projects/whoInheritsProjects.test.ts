import { Readable } from 'node:stream'
import { afterAll, beforeAll, expect, test } from 'vitest'
import {
  pmArchivesApi,
  pmContractApi,
  pmDailyRecordApi,
  pmFinancialApi,
  pmMemberApi,
  pmProgressApi,
  pmProjectApi,
  pmRiskApi,
} from '~/model/api'
import type { Envelope, Id, Page } from '~/model/api/service'
import type { PmProgress, PmStage } from '~/model/records/projects'
import { openTestOffice } from '~/tests/office'
import type { Category } from '../../core/notices/notices'
import { codes } from '../../core/refusal'

/** `both` works for two companies, `sister` for the second one alone. */
const [boss, clerk, tech, brand, both, sister] = [
  '13800000001',
  '13800000002',
  '13800000003',
  '13800000004',
  '13800000005',
  '13900000022',
]
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const day = (text: string) => Date.parse(text)
const idOf = (mobile: string) => office.account(mobile).id
interface Waiting {
  id: Id
  auditProcess?: { id: Id }
  pmAuditProcessVo?: { id: Id }
}
type List = () => Promise<Envelope<Page<Waiting>>>
type Agree = (decision: { pmAuditObjectId: Id; pmAuditProcessId?: Id }) => Promise<Envelope>
const decisionOn = ({ id, auditProcess, pmAuditProcessVo }: Waiting) => ({
  pmAuditObjectId: id,
  pmAuditProcessId: (pmAuditProcessVo ?? auditProcess)!.id,
})
/** Agrees to the newest of a list. */
const pass = async (who: string, list: List, agree: Agree) => {
  const [record] = (await office.ask(who, list)).data.records
  return (await office.ask(who, () => agree(decisionOn(record)))).msg
}

/** The office has given each stage an id. */
type Progress = Omit<PmProgress, 'progressDetails'> & { progressDetails: (PmStage & { id: Id })[] }
const progressOf = async (who: string, id: Id) =>
  (await office.ask(who, () => pmProgressApi.getScheduleInfo(id))).data as Progress

type Plan = Parameters<typeof pmFinancialApi.addfinance>[0]
const formOf = (name: string, leaders: string[], managers: Record<number, string>) => ({
  name,
  projectLeaders: leaders.map(mobile => ({ leaderUserId: idOf(mobile) })),
  projectManagers: Object.entries(managers).map(([type, mobile]) => ({
    managerUserId: idOf(mobile),
    managerType: Number(type),
  })),
  projectType: 5,
  departmentId: -1,
  applicationDate: day('2026-12-01'),
  startDate: day('2027-01-01'),
  endDate: day('2027-06-30'),
  description: '说明',
  attachments: [],
  projectId: 1,
})
const running = async (filer: string, form: ReturnType<typeof formOf>) => {
  expect((await office.ask(filer, () => pmProjectApi.addProject(form))).msg).toBe('提交成功')
  const leaders = form.projectLeaders.map(({ leaderUserId }) => office.office.staff.accounts.get(leaderUserId)!.mobile)
  for (const leader of leaders)
    expect(
      await pass(leader, () => pmProjectApi.getProjectListAll({ pmProjectName: form.name }), pmProjectApi.ProjectPass),
    ).toBe('审批通过')
  return (await office.ask(leaders[0], () => pmProjectApi.getProjectListAll({ pmProjectName: form.name }))).data
    .records[0].id as number
}
const change = async (filer: string, leader: string, id: number, form: ReturnType<typeof formOf>) => {
  expect((await office.ask(filer, () => pmProjectApi.projectChange(id, { ...form, status: 1 }))).msg).toBe('提交成功')
  expect(await pass(leader, pmProjectApi.projectChangeList, pmProjectApi.projectChangePass)).toBe('审批通过')
}
const stage = (name: string, from: string, until: string, more = {}) => ({
  name,
  projectStage: 50,
  startDate: day(from),
  endDate: day(until),
  isMilestone: 0,
  description: '',
  ...more,
})
const months = ['2027-01', '2027-02', '2027-03', '2027-04']
const fourStages = months.map((month, at) => stage(`阶段${at + 1}`, `${month}-01`, `${month}-28`))

test('a joint project is listed in its own company, and in each one for which somebody has a part in it', async () => {
  const [own, trading] = office.office.staff.organizationsOf(idOf(both)).map(({ id }) => id)
  const form = formOf('联合出品', [boss], { 1: tech, 5: both })
  const answering = (managerOrganizationId: number) => ({
    ...form,
    projectManagers: form.projectManagers.map(row => (row.managerType === 5 ? { ...row, managerOrganizationId } : row)),
  })
  const id = await running(clerk, answering(trading))
  const found = (who: string, company: number) =>
    office
      .ask(who, () => pmProjectApi.getProjectListAll({ pmProjectName: form.name }), company)
      .then(({ data }) => data.total)
  const lists = async () => [await found(both, own), await found(both, trading), await found(sister, trading)]
  expect(await lists()).toEqual([1, 1, 0])
  await change(clerk, boss, id, answering(own))
  expect(await lists()).toEqual([1, 0, 0])
})

test('who has a part in a project reaches it from wherever they work, as long as they have it', async () => {
  const checks = [
    pmProgressApi.checkExsit,
    pmMemberApi.personnelCheck,
    pmArchivesApi.checkArchives,
    pmFinancialApi.financecheck,
    pmContractApi.contractcheck,
    pmRiskApi.riskcheck,
    pmDailyRecordApi.checkdaily,
  ]
  const upload = new FormData()
  upload.append('bizCode', '1001')
  upload.append('file', new Blob(['%PDF']), '立项书.pdf')
  const sent = await fetch(`${office.address}/api/v1/attachment/upload`, {
    method: 'POST',
    headers: { authorization: `Bearer ${office.token(both)}` },
    body: upload,
  })
  const { data: paper } = (await sent.json()) as { data: { id: number; url: string } }
  const opens = async (who: string) => (await fetch(office.address + paper.url, { headers: office.pass(who) })).ok
  const form = { ...formOf('巡演', [boss], { 1: tech, 5: sister }), attachments: [paper] as never[] }
  const id = await running(both, form)
  const reached = async () =>
    Promise.all(checks.map(async check => (await office.ask(sister, () => check(id))).code === 0))
  const found = async () =>
    (
      await office.ask(sister, () => pmProjectApi.getProjectListAll({ auditResult: 1, status: '0,1' }))
    ).data.records.some(project => project.id === id)

  expect([await reached(), await found(), await opens(sister), await opens(brand)]).toEqual([
    checks.map(() => true),
    true,
    true,
    true,
  ])
  expect(
    (await office.ask(tech, () => pmProgressApi.getPmProgress({ pmProjectId: id, progressDetails: fourStages }))).msg,
  ).toBe('提交成功')
  await pass(boss, pmProgressApi.getScheduleList, pmProgressApi.schedulePass)
  const { progressDetails } = await progressOf(sister, id)
  const plan = {
    pmProjectId: id,
    name: '预算',
    projectId: 1,
    financialDetailDtos: [{ projectFund: '5', description: '', progressDetails: [{ id: progressDetails[0].id }] }],
  }
  expect((await office.ask(sister, () => pmFinancialApi.addfinance(plan))).msg).toBe('提交成功')
  await pass(boss, pmFinancialApi.queryfinancelist, pmFinancialApi.passfinance)
  const [{ id: row }] = (await office.ask(sister, () => pmFinancialApi.searchfinancial(id))).data!
  expect(
    (await office.ask(sister, () => pmFinancialApi.addfinancereport(row, { status: 1, content: '已付定金' }))).msg,
  ).toBe('提交成功')
  expect((await office.ask(sister, () => pmFinancialApi.financereportlist())).data.records).toHaveLength(1)

  // Only a member of a group, then a leader who names who deals with a risk, then nothing any more.
  await change(both, boss, id, formOf('巡演', [boss], { 1: tech }))
  expect([await found(), await opens(sister), await opens(brand)]).toEqual([false, false, true])
  const group = [{ userId: idOf(both) }, { userId: idOf(sister) }]
  expect(
    (
      await office.ask(both, () =>
        pmMemberApi.personnelCreate({
          pmProjectId: id,
          memberGroups: [{ name: '一组', duty: '票务', groupLeaders: [group[0]], groupMembers: group }],
        }),
      )
    ).msg,
  ).toBe('您不是当前项目负责人无权操作')
  await change(both, boss, id, formOf('巡演', [boss], { 1: both }))
  expect(
    (
      await office.ask(both, () =>
        pmMemberApi.personnelCreate({
          pmProjectId: id,
          memberGroups: [{ name: '一组', duty: '票务', groupLeaders: [group[0]], groupMembers: group }],
        }),
      )
    ).msg,
  ).toBe('提交成功')
  expect([await reached(), await found()]).toEqual([checks.map(() => true), true])
  await change(both, boss, id, formOf('巡演', [sister], { 1: both }))
  expect((await office.ask(sister, () => pmProjectApi.getProjectDetail(id))).code).toBe(0)
  expect((await office.ask(sister, () => pmRiskApi.querymemberList(id))).data.map(({ userId }) => userId)).toContain(
    idOf(both),
  )
})

test('who inherits a project of several companies may name somebody new from each of them', async () => {
  const id = await running(both, formOf('联展', [boss], { 1: tech, 5: sister }))
  const back = leave(both)
  await change(tech, boss, id, formOf('联展', [boss], { 1: tech, 5: '13900000023' }))
  const stranger = await office.ask(tech, () =>
    pmProjectApi.projectChange(id, { ...formOf('联展', [boss], { 1: tech, 5: '13800000009' }), status: 1 }),
  )
  expect(stranger.msg).toContain('不在参与项目的组织机构中')
  back()
})

test('a change that waited keeps what was finished meanwhile', async () => {
  const id = await running(tech, formOf('展览', [boss], { 1: tech }))
  await office.ask(tech, () => pmProgressApi.getPmProgress({ pmProjectId: id, progressDetails: fourStages }))
  await pass(boss, pmProgressApi.getScheduleList, pmProgressApi.schedulePass)
  const progress = () => progressOf(tech, id)
  const { id: baseline, progressDetails: stages } = await progress()
  const along = (at: number, projectFund: string, more = {}) => ({
    projectFund,
    description: '',
    progressDetails: [{ id: stages[at].id }],
    ...more,
  })
  const plan = (rows: Plan['financialDetailDtos']) => ({
    pmProjectId: id,
    name: '预算',
    projectId: 1,
    financialDetailDtos: rows,
  })
  await office.ask(tech, () => pmFinancialApi.addfinance(plan([along(0, '10'), along(1, '20'), along(2, '30')])))
  await pass(boss, pmFinancialApi.queryfinancelist, pmFinancialApi.passfinance)
  const rows = async () => (await office.ask(tech, () => pmFinancialApi.searchfinancial(id))).data!
  const [one, two, three] = await rows()
  const [{ id: money }] = (await office.ask(tech, () => pmFinancialApi.queryfinancelist())).data.records

  // Both changes drop a row, rename or reprice another one and add a new one.
  const kept = (at: number, more = {}) => ({ ...fourStages[at], id: stages[at].id, ...more })
  expect(
    (
      await office.ask(tech, () =>
        pmProgressApi.scheduleChange(baseline, {
          pmProjectId: id,
          progressDetails: [kept(0), kept(2, { name: '改名' }), stage('新增', '2027-05-01', '2027-05-28')],
        }),
      )
    ).msg,
  ).toBe('提交成功')
  expect(
    (
      await office.ask(tech, () =>
        pmFinancialApi.addfinancechange(
          money,
          plan([along(0, '11', { id: one.id }), along(2, '33', { id: three.id }), along(3, '40')]),
        ),
      )
    ).msg,
  ).toBe('提交成功')
  await office.ask(tech, () => pmFinancialApi.addfinancereport(one.id, { status: 1, content: '已付定金' }))
  await pass(boss, pmFinancialApi.financereportlist, pmFinancialApi.passfinancereport)
  for (const at of [1, 2]) {
    await office.ask(tech, () =>
      pmProgressApi.scheduleReport(stages[at].id, {
        progressDetailStatus: 2,
        content: '完成',
        attachments: [],
      }),
    )
    await pass(boss, pmProgressApi.getScheduleReportList, pmProgressApi.scheduleReportPass)
    await office.ask(tech, () =>
      pmFinancialApi.addfinancereport([one, two, three][at].id, { status: 2, content: '结清' }),
    )
    await pass(boss, pmFinancialApi.financereportlist, pmFinancialApi.passfinancereport)
  }
  expect(await pass(boss, pmProgressApi.getScheduleChangeList, pmProgressApi.scheduleChangePass)).toBe('审批通过')
  expect(await pass(boss, pmFinancialApi.queryfinancechangelist, pmFinancialApi.passfinancechange)).toBe('审批通过')

  const now = (await progress()).progressDetails as typeof stages
  expect(now.map(({ name, status, orderNumber }) => [name, status, orderNumber])).toEqual([
    ['阶段1', 0, 1],
    ['阶段2', 2, 2],
    ['阶段3', 2, 3],
    ['新增', 0, 4],
  ])
  expect((await rows()).map(({ projectFund, status }) => [projectFund, status])).toEqual([
    [11, 1],
    [20, 2],
    [30, 2],
    [40, 0],
  ])
  const about = (await office.ask(tech, () => pmFinancialApi.financereportlist())).data.records.find(
    ({ content }) => content === '已付定金',
  )!
  expect(about.financialDetails).toMatchObject([{ projectFund: 10 }])
})

const ways: { change: string; before: [number, number, string][]; after: [number, number, string][] }[] = [
  {
    change: 'split',
    before: [[0, 1, '330']],
    after: [
      [0, 0, '120'],
      [1, 1, '210'],
    ],
  },
  {
    change: 'merged with the next one',
    before: [
      [0, 0, '120'],
      [1, 1, '210'],
    ],
    after: [[0, 1, '330']],
  },
]
test.each(ways.flatMap(way => [true, false].map(isPaidFirst => ({ ...way, isPaidFirst }))))(
  'money that is paid while its row is $change counts once, paid first: $isPaidFirst',
  async ({ before, after, isPaidFirst }) => {
    const id = await running(tech, formOf('改造', [boss], { 1: tech }))
    await office.ask(tech, () => pmProgressApi.getPmProgress({ pmProjectId: id, progressDetails: fourStages }))
    await pass(boss, pmProgressApi.getScheduleList, pmProgressApi.schedulePass)
    const { progressDetails: stages } = await progressOf(tech, id)
    const plan = (rows: [number, number, string][], ...ids: Id[]) => ({
      pmProjectId: id,
      name: '预算',
      projectId: 1,
      financialDetailDtos: rows.map(([from, to, projectFund], at) => ({
        id: ids[at],
        projectFund,
        description: '',
        progressDetails: stages.slice(from, to + 1),
      })),
    })
    await office.ask(tech, () => pmFinancialApi.addfinance(plan(before)))
    await pass(boss, pmFinancialApi.queryfinancelist, pmFinancialApi.passfinance)
    const rows = async () => (await office.ask(tech, () => pmFinancialApi.searchfinancial(id))).data!
    const [{ id: paid }] = await rows()
    const [{ id: money }] = (await office.ask(tech, () => pmFinancialApi.queryfinancelist())).data.records
    expect((await office.ask(tech, () => pmFinancialApi.addfinancechange(money, plan(after, paid)))).msg).toBe(
      '提交成功',
    )
    await office.ask(tech, () => pmFinancialApi.addfinancereport(paid, { status: 2, content: '结清' }))
    const payment = () => pass(boss, pmFinancialApi.financereportlist, pmFinancialApi.passfinancereport)
    const change = () => pass(boss, pmFinancialApi.queryfinancechangelist, pmFinancialApi.passfinancechange)
    const [first, second, says] = isPaidFirst
      ? [payment, change, '已完成，请核对后重新提交变更']
      : [change, payment, '已变更，请核对后重新汇报']
    expect([await first(), await second()]).toEqual(['审批通过', expect.stringContaining(says)])
    expect((await rows()).reduce((sum: number, row: { projectFund: number }) => sum + row.projectFund, 0)).toBe(330)
  },
)

test('a change that was written before another one passed doesn’t undo that', async () => {
  const id = await running(tech, formOf('路灯', [boss], { 1: tech, 2: brand }))
  await office.ask(tech, () => pmProgressApi.getPmProgress({ pmProjectId: id, progressDetails: fourStages }))
  await pass(boss, pmProgressApi.getScheduleList, pmProgressApi.schedulePass)
  const { id: baseline, revision, progressDetails: stages } = await progressOf(tech, id)
  const propose = async (who: string, revision: number, ...more: object[]) =>
    (
      await office.ask(who, () =>
        pmProgressApi.scheduleChange(baseline, {
          pmProjectId: id,
          revision,
          progressDetails: [...fourStages.map((it, at) => ({ ...it, id: stages[at].id })), ...more],
        }),
      )
    ).msg
  expect(await propose(brand, revision, stage('结算', '2027-05-01', '2027-05-28'))).toBe('提交成功')
  expect(await propose(tech, revision)).toBe('当前进度基准变更处于审批中状态！')
  await pass(boss, pmProgressApi.getScheduleChangeList, pmProgressApi.scheduleChangePass)
  expect(await propose(tech, revision)).toBe('进度基准已有新变更，请核对后提交')
  const now = (await office.ask(tech, () => pmProgressApi.getScheduleDetail(baseline))).data
  expect(now.progressDetails).toHaveLength(5)
  const report = async (progressDetailStatus: number) => {
    await office.ask(tech, () =>
      pmProgressApi.scheduleReport(stages[0].id, {
        progressDetailStatus,
        content: '进展',
        attachments: [],
      }),
    )
    await pass(boss, pmProgressApi.getScheduleReportList, pmProgressApi.scheduleReportPass)
    return (await office.ask(tech, () => pmProgressApi.getScheduleDetail(baseline))).data.revision
  }
  expect(await report(1)).toBe(now.revision)
  const finished = await report(2)
  expect(await propose(tech, now.revision)).toBe('进度基准已有新变更，请核对后提交')
  expect(await propose(tech, finished)).toBe('提交成功')
})

test('a baseline can still be changed when finished stages overlap', async () => {
  const id = await running(tech, formOf('装台', [boss], { 1: tech }))
  await office.ask(tech, () => pmProgressApi.getPmProgress({ pmProjectId: id, progressDetails: fourStages }))
  await pass(boss, pmProgressApi.getScheduleList, pmProgressApi.schedulePass)
  const progress = () => progressOf(tech, id)
  const { id: baseline, progressDetails: stages } = await progress()
  const propose = (progressDetails: object[]) =>
    office.ask(tech, () => pmProgressApi.scheduleChange(baseline, { pmProjectId: id, progressDetails }))
  // The third one takes the days of the second, which is finished before that is agreed to.
  const moved = { ...fourStages[2], id: stages[2].id, startDate: day('2027-02-01') }
  const last = { ...fourStages[3], id: stages[3].id }
  await propose([{ ...fourStages[0], id: stages[0].id }, moved, last])
  const finish = async (at: number) => {
    await office.ask(tech, () =>
      pmProgressApi.scheduleReport(stages[at].id, {
        progressDetailStatus: 2,
        content: '完成',
        attachments: [],
      }),
    )
    return pass(boss, pmProgressApi.getScheduleReportList, pmProgressApi.scheduleReportPass)
  }
  await finish(1)
  expect(await pass(boss, pmProgressApi.getScheduleChangeList, pmProgressApi.scheduleChangePass)).toBe('审批通过')
  const now = fourStages.map((stage, at) => ({ ...stage, id: stages[at].id }))
  const both = [now[0], now[1], moved, { ...last, name: '撤台' }]
  expect((await propose(both)).msg).toBe('基准时间格式错误')
  await finish(2)
  expect((await propose(both)).msg).toBe('提交成功')
})

test('a new stage in the place of one that is paid for can be planned', async () => {
  const id = await running(tech, formOf('布展', [boss], { 1: tech }))
  await office.ask(tech, () => pmProgressApi.getPmProgress({ pmProjectId: id, progressDetails: fourStages }))
  await pass(boss, pmProgressApi.getScheduleList, pmProgressApi.schedulePass)
  const progress = () => progressOf(tech, id)
  const { id: baseline, progressDetails: stages } = await progress()
  const plan = (...rows: Plan['financialDetailDtos']) => ({
    pmProjectId: id,
    name: '预算',
    projectId: 1,
    financialDetailDtos: rows,
  })
  const along = (stage: { id: Id }, more = {}) => ({
    projectFund: '10',
    description: '',
    progressDetails: [{ id: stage.id }],
    ...more,
  })
  await office.ask(tech, () => pmFinancialApi.addfinance(plan(along(stages[2]))))
  await pass(boss, pmFinancialApi.queryfinancelist, pmFinancialApi.passfinance)
  const [{ id: paid }] = (await office.ask(tech, () => pmFinancialApi.searchfinancial(id))).data!
  const [{ id: money }] = (await office.ask(tech, () => pmFinancialApi.queryfinancelist())).data.records
  await office.ask(tech, () => pmFinancialApi.addfinancereport(paid, { status: 2, content: '结清' }))
  await pass(boss, pmFinancialApi.financereportlist, pmFinancialApi.passfinancereport)

  await office.ask(tech, () =>
    pmProgressApi.scheduleChange(baseline, {
      pmProjectId: id,
      progressDetails: fourStages.map((it, at) => (at === 2 ? { ...it, name: '重做' } : { ...it, id: stages[at].id })),
    }),
  )
  await pass(boss, pmProgressApi.getScheduleChangeList, pmProgressApi.scheduleChangePass)
  const now = (await progress()).progressDetails
  const file = async (...rows: Plan['financialDetailDtos']) =>
    (await office.ask(tech, () => pmFinancialApi.addfinancechange(money, plan(...rows)))).msg
  const done = along(stages[2], { id: paid })
  expect(await file(done, along(now[3]), along(now[2]))).toBe('选择项目阶段应依次递增且不可重复！')
  expect(await file(done, along(now[2]), along(now[3]))).toBe('提交成功')

  // Everywhere they have the names that they have by now, also in what was written before.
  await change(tech, boss, id, formOf('布展二期', [boss], { 1: tech }))
  const [waiting] = (await office.ask(boss, () => pmFinancialApi.queryfinancechangelist())).data.records
  expect(JSON.parse(waiting.content)).toMatchObject({ name: '预算', projectName: '布展二期' })
  const rename = async (name: string) => {
    const renamed = now.map((it, at) => ({
      ...it,
      startDate: day(it.startDate.slice(0, 10)),
      endDate: day(it.endDate.slice(0, 10)),
      name: at === 3 ? name : it.name,
    }))
    await office.ask(tech, () =>
      pmProgressApi.scheduleChange(baseline, { pmProjectId: id, progressDetails: renamed as never }),
    )
    await pass(boss, pmProgressApi.getScheduleChangeList, pmProgressApi.scheduleChangePass)
    return (await office.ask(tech, () => pmFinancialApi.searchfinancial(id))).data!.map(row => row.name)
  }
  await rename('撤展')
  await pass(boss, pmFinancialApi.queryfinancechangelist, pmFinancialApi.passfinancechange)
  const names = (await office.ask(tech, () => pmFinancialApi.searchfinancial(id))).data!.map(row => row.name)
  expect([names, await rename('归还')]).toEqual([
    ['阶段3', '重做', '撤展'],
    ['阶段3', '重做', '归还'],
  ])
})

/** Takes somebody out of all their companies, or out of one, until they come back. */
const leave = (mobile: string, organizationId?: number) => {
  const { staff } = office.office
  const places = staff.memberships.find({ userId: idOf(mobile), organizationId })
  for (const { id } of places) staff.memberships.remove(id)
  staff.changed(idOf(mobile))
  return () => {
    for (const place of places) staff.memberships.add(place)
    staff.changed(idOf(mobile))
  }
}
const waits: [List, Agree, Category][] = [
  [pmProgressApi.getScheduleChangeList, pmProgressApi.scheduleChangePass, 'PROGRESSAPPROVAL'],
  [pmProgressApi.getScheduleReportList, pmProgressApi.scheduleReportPass, 'PROGRESSAPPROVAL'],
  [pmDailyRecordApi.querydailylist, pmDailyRecordApi.passdaily, 'DAILYAPPROVAL'],
  [pmRiskApi.risklist, pmRiskApi.riskpass, 'RISKAPPROVAL'],
]
test.each([
  {
    event: 'the leader is replaced',
    before: brand,
    after: boss,
    happens: (id: number) => change(clerk, brand, id, formOf('路演', [boss], { 1: clerk })),
  },
  { event: 'the leader has left', before: brand, after: boss, happens: () => leave(brand) },
  { event: 'who filed it has left', before: brand, after: brand, happens: () => leave(clerk) },
  {
    event: 'the leader has left and is replaced',
    before: brand,
    after: tech,
    happens: async (id: number) =>
      [leave(brand), await change(clerk, boss, id, formOf('路演', [tech], { 1: clerk }))][0] as () => void,
  },
])('what waits in a project goes on when $event', async ({ before, after, happens }) => {
  const form = formOf('路演', [before], { 1: clerk })
  const id = await running(clerk, form)
  await office.ask(clerk, () => pmProgressApi.getPmProgress({ pmProjectId: id, progressDetails: fourStages }))
  await pass(before, pmProgressApi.getScheduleList, pmProgressApi.schedulePass)
  const {
    id: baseline,
    progressDetails: [{ id: first }],
  } = await progressOf(clerk, id)
  await office.ask(clerk, () =>
    pmProgressApi.scheduleChange(baseline, { pmProjectId: id, progressDetails: fourStages }),
  )
  await office.ask(clerk, () =>
    pmProgressApi.scheduleReport(first, {
      progressDetailStatus: 1,
      content: '已开始',
      attachments: [],
    }),
  )
  await office.ask(clerk, () =>
    pmDailyRecordApi.adddaily({
      pmProjectId: id,
      pmDailyRecordType: 1,
      reportDate: '2027-01-31 00:00:00',
      projectId: 1,
    }),
  )
  await office.ask(clerk, () =>
    pmRiskApi.addrisk({
      pmProjectId: id,
      name: '雨天',
      pmUrgencyLevel: 1,
      riskType: 1,
      reportTime: '2027-01-05',
      description: '',
      projectId: 1,
    }),
  )

  const comeBack = await happens(id)
  const [{ userId: assignUserId }] = (await office.ask(after, () => pmRiskApi.querymemberList(id))).data
  // Who has left reads nothing of the company any more.
  const readers = [
    ...(before !== after && office.office.staff.organizationsOf(idOf(before)).length ? [before] : []),
    after,
  ]
  for (const [list, agree, category] of waits) {
    const [record] = (await office.ask(after, list)).data.records
    const cards = () =>
      readers.map(
        who =>
          JSON.parse(
            office.office.notices
              .page(idOf(who), undefined, category, { pageSize: 100 })
              .records.find(({ linkId, ifInvite }) => linkId === record.id && !ifInvite)!.paramsJSON,
          ).state,
      )
    expect(cards()).toEqual(readers.map(who => (who === after ? undefined : '审批中')))
    expect(record).toMatchObject({ auditResult: 0, isAuditUser: true })
    const decision = { ...decisionOn(record), riskAssignUserDtos: [{ assignUserId }] }
    if (before !== after) expect((await office.ask(before, () => agree(decision))).code).toBe(codes.noRight)
    expect((await office.ask(after, () => agree(decision))).msg).toBe('审批通过')
    expect(cards()).toEqual(readers.map(() => '审批通过'))
  }
  if (typeof comeBack === 'function') comeBack()
})

/** It has passed, and somebody is to solve it. */
const assignRisk = async (pmProjectId: Id, name: string, handler: string) => {
  const risk = { name, pmUrgencyLevel: 1, riskType: 1, reportTime: '2027-01-05', description: '', projectId: 1 }
  await office.ask(tech, () => pmRiskApi.addrisk({ ...risk, pmProjectId }))
  const [filed] = (await office.ask(boss, () => pmRiskApi.risklist())).data.records
  await office.ask(boss, () =>
    pmRiskApi.riskpass({ ...decisionOn(filed), riskAssignUserDtos: [{ assignUserId: idOf(handler) }] }),
  )
}

test('a repair that is refused after its author has left goes to the manager of the project', async () => {
  const id = await running(tech, formOf('灯光', [boss], { 1: tech, 2: clerk }))
  await assignRisk(id, '断电', clerk)
  const assignment = async () => (await office.ask(boss, () => pmRiskApi.riskassignlist())).data.records[0]
  const { id: riskAssignId, auditProcess } = await assignment()
  expect(
    (
      await office.ask(clerk, () =>
        pmRiskApi.riskassignhandle({
          riskAssignId,
          auditProcessId: auditProcess.id,
          isSolve: 1,
          description: '已修好',
        }),
      )
    ).msg,
  ).toBe('提交成功')
  const comeBack = leave(clerk)
  expect(await assignment()).toMatchObject({ isHandle: 1, auditResult: 0, isAuditUser: true })
  const again = await assignment()
  expect(
    (
      await office.ask(boss, () =>
        pmRiskApi.riskassignreject({
          riskAssignId,
          auditProcessId: again.auditProcess.id,
          auditOpinion: '又断了',
        }),
      )
    ).msg,
  ).toBe('审批驳回')
  expect(await assignment()).toMatchObject({ isHandle: 0, assignUserId: idOf(tech) })
  comeBack()
})

test('who has no part in a project any more leaves its risks to the manager', async () => {
  const id = await running(tech, formOf('音响', [boss], { 1: tech, 2: clerk, 3: tech }))
  const groupsOf = (...members: string[]) => {
    const people = members.map(mobile => ({ userId: idOf(mobile) }))
    return {
      pmProjectId: id,
      memberGroups: [{ name: '一组', duty: '调音', groupLeaders: [people[0]], groupMembers: people }],
    }
  }
  await office.ask(tech, () => pmMemberApi.personnelCreate(groupsOf(tech, brand)))
  await pass(boss, pmMemberApi.getPersonnelList, pmMemberApi.personnelPass)
  for (const [name, handler] of [
    ['啸叫', clerk],
    ['断线', brand],
  ]) {
    await assignRisk(id, name, handler)
  }
  const handlers = async () =>
    (await office.ask(boss, () => pmRiskApi.riskassignlist())).data.records
      .slice(0, 2)
      .map(({ assignUserId }) => assignUserId)
  expect(await handlers()).toEqual([brand, clerk].map(idOf))
  await change(tech, boss, id, formOf('音响', [boss], { 1: tech, 3: tech }))
  expect(await handlers()).toEqual([brand, tech].map(idOf))
  const [{ id: groups }] = (await office.ask(tech, () => pmMemberApi.getPersonnelList({ pmProjectName: '音响' }))).data
    .records
  await office.ask(tech, () => pmMemberApi.personnelChangeCreate(groups, groupsOf(tech)))
  await pass(boss, pmMemberApi.getPersonnelChangeList, pmMemberApi.personnelChangePass)
  expect(await handlers()).toEqual([tech, tech].map(idOf))
})

test('readers of an archive stay its readers, whoever answers for it and wherever they work', async () => {
  const home = (mobile: string) => office.office.staff.organizationsOf(idOf(mobile))[0].id
  const reader = (mobile: string) => ({ copyRecipientId: idOf(mobile), copyRecipientOrganizationId: home(mobile) })
  const bodyOf = async (who: string, pmProjectId: number, ...readers: string[]) => {
    const { id } = await office.office.files.receive(Readable.from([Buffer.from('%PDF-1.4')]), {
      fileName: '图纸.pdf',
      bizCode: '',
      bizId: '',
      organizationId: home(who),
      userId: idOf(who),
    })
    return {
      pmProjectId,
      projectId: 1,
      projectCopyRecipients: readers.map(reader),
      arichivesDetais: [{ annexId: id, annexName: '图纸.pdf', pmDoucmentType: 3 }],
    }
  }
  const [guest, stranger] = ['13900000023', '13900000024']
  const id = await running(both, formOf('联展', [boss], { 1: both, 4: sister }))
  // By somebody of the sister company, for a reader of the project's own.
  const first = await bodyOf(sister, id, clerk)
  expect((await office.ask(sister, () => pmArchivesApi.addArchives(first))).msg).toBe('提交成功')
  await pass(boss, pmArchivesApi.getArchivesList, pmArchivesApi.archivesPass)
  const [{ id: archive }] = (await office.ask(boss, () => pmArchivesApi.getArchivesList({ pmProjectName: '联展' })))
    .data.records
  const add = async (who: string, ...readers: string[]) => {
    const body = await bodyOf(who, id, ...readers)
    const { msg } = await office.ask(who, () => pmArchivesApi.ChangeArchives(archive, body))
    return msg === '提交成功' ? pass(boss, pmArchivesApi.getArchivesChangeList, pmArchivesApi.archivesChangePass) : msg
  }
  const open = () => office.ask(guest, () => pmArchivesApi.getArchivesListDetail(archive))
  expect((await open()).msg).toBe('档案不存在')
  expect(await add(both, clerk, guest)).toBe('审批通过')
  expect((await open()).data).toMatchObject({ attachmentCount: 2 })
  // The next one knows nobody there.
  await change(both, boss, id, formOf('联展', [boss], { 1: tech }))
  expect(await add(tech, clerk, guest)).toBe('审批通过')
  expect(await add(tech, clerk, stranger)).toBe('第2位抄送人已不在组织机构中，请重新选择')
})

test('whoever inherits a project changes it, with a leader of a sister company and a dissolved department', async () => {
  const { staff } = office.office
  const { organizationId } = staff.memberships.first({ userId: idOf(tech) })!
  const department = staff.departments.add({ name: '临时部门', organizationId, parentId: organizationId })
  const form = { ...formOf('联合出品', [sister], { 1: tech }), departmentId: department.id }
  const id = await running(both, form)
  staff.departments.remove(department.id)
  const comeBack = leave(both, organizationId)
  expect((await office.ask(both, () => pmProjectApi.getProjectDetail(id))).msg).toBe('项目不存在')
  expect(
    (
      await office.ask(tech, () =>
        pmProjectApi.projectChange(id, { ...form, status: 2, departmentId: department.id + 1 }),
      )
    ).msg,
  ).toBe('项目申请部门不能为空')
  await change(tech, sister, id, form)
  expect((await office.ask(tech, () => pmProjectApi.getProjectDetail(id))).data).toMatchObject({
    status: 1,
    departmentName: '临时部门',
    projectLeaders: [{ leaderUserId: idOf(sister) }],
  })
  comeBack()
})

test('what waits for a leader who has left is decided by any manager of the company, the newest too', async () => {
  const { staff } = office.office
  const id = await running(tech, formOf('年会', [brand], { 1: tech }))
  const write = (reportDate: string) =>
    office.ask(tech, () =>
      pmDailyRecordApi.adddaily({ pmProjectId: id, pmDailyRecordType: 1, reportDate, projectId: 1 }),
    )
  await write('2027-01-30 00:00:00')
  const comeBack = leave(brand)
  const become = (mobile: string, roles: string[]) => {
    const place = staff.memberships.first({ userId: idOf(mobile) })!
    staff.memberships.change(place.id, { roles })
    staff.changed(idOf(mobile))
    return place.roles
  }
  // For a while the company has no manager.
  const before = become(boss, [])
  const own = become(clerk, ['ROLE_ORGANIZATION_MANAGER'])
  become(boss, before)
  await write('2027-01-31 00:00:00')
  const waiting = async (who: string) =>
    (await office.ask(who, () => pmDailyRecordApi.querydailylist({ pmProjectName: '年会' }))).data.records.map(
      ({ isAuditUser, auditResult }) => [isAuditUser, auditResult],
    )
  expect([await waiting(clerk), await waiting(boss)]).toEqual([
    [
      [true, 0],
      [true, 0],
    ],
    [
      [true, 0],
      [true, 0],
    ],
  ])
  for (const who of [clerk, boss])
    expect(
      await pass(
        who,
        () => pmDailyRecordApi.querydailylist({ pmProjectName: '年会', auditResult: 0 }),
        pmDailyRecordApi.passdaily,
      ),
    ).toBe('审批通过')
  expect((await waiting(boss)).map(([, result]: unknown[]) => result)).toEqual([1, 1])
  become(clerk, own)
  comeBack()
})
