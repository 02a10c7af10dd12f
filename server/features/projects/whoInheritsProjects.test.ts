import { expect, test } from 'vitest'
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
import { type Agree, decisionOn, fourStages, type List, projectsOffice } from '~/tests/projectsOffice'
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
const { office, idOf, pass, formOf, progressOf, running, change, leave } = projectsOffice()

test('a joint project is listed in its own company, and in each one for which somebody has a part in it', async () => {
  const [own, trading] = office()
    .office.staff.organizationsOf(idOf(both))
    .map(({ id }) => id)
  const form = formOf('联合出品', [boss], { 1: tech, 5: both })
  const answering = (managerOrganizationId: number) => ({
    ...form,
    projectManagers: form.projectManagers.map(row => (row.managerType === 5 ? { ...row, managerOrganizationId } : row)),
  })
  const file = (name: string) =>
    office().ask(sister, () => pmProjectApi.addProject(formOf(name, [sister], { 1: sister })))
  await file('自己出品一')
  const id = await running(clerk, answering(trading))
  await file('自己出品二')
  const found = (who: string, company: number) =>
    office()
      .ask(who, () => pmProjectApi.getProjectListAll({ pmProjectName: form.name }), company)
      .then(({ data }) => data.total)
  const lists = async () => [await found(both, own), await found(both, trading), await found(sister, trading)]
  expect(await lists()).toEqual([1, 1, 0])
  // Among the other company's own it stands where it was filed.
  const pages = [1, 2, 3, 4].map(
    pageNumber => () => pmProjectApi.getProjectListAll({ pmProjectName: '出品', pageNumber, pageSize: 1 }),
  )
  const listed = await Promise.all(pages.map(page => office().ask(both, page, trading)))
  expect(listed.map(({ data }) => [data.total, ...data.records.map(({ name }) => name)])).toEqual([
    [3, '自己出品二'],
    [3, '联合出品'],
    [3, '自己出品一'],
    [3],
  ])
  // Its shows are its own company's, whoever reads of them.
  const show = {
    ...{ performName: '灯火', performSponsor: '海澜', rondaCount: '1', seatCount: '900', peopleCount: '700' },
    ...{ performDate: '2002-01-02', businessType: 1, performType: 1 },
  }
  const log = { pmProjectId: id, pmDailyRecordType: 1, reportDate: '2002-01-02', dailyRecordPerformDetails: [show] }
  expect((await office().ask(tech, () => pmDailyRecordApi.adddaily(log))).msg).toBe('提交成功')
  const counted = async (who: string, company: number) => {
    const dates = { startDate: '2002-01-01', endDate: '2002-01-31' }
    return (await office().ask(who, () => pmDailyRecordApi.getPerformAnalysis(dates), company)).data
  }
  expect(await counted(both, own)).toContain('观众700人次')
  expect([await counted(both, trading), await counted(sister, trading)]).toEqual(['', ''])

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
  const sent = await fetch(`${office().address}/api/v1/attachment/upload`, {
    method: 'POST',
    headers: { authorization: `Bearer ${office().token(both)}` },
    body: upload,
  })
  const { data: paper } = (await sent.json()) as { data: { id: number; url: string } }
  const opens = async (who: string) => (await fetch(office().address + paper.url, { headers: office().pass(who) })).ok
  const form = { ...formOf('巡演', [boss], { 1: tech, 5: sister }), attachments: [paper] as never[] }
  const id = await running(both, form)
  const reached = async () =>
    Promise.all(checks.map(async check => (await office().ask(sister, () => check(id))).code === 0))
  const found = async () =>
    (
      await office().ask(sister, () => pmProjectApi.getProjectListAll({ auditResult: 1, status: '0,1' }))
    ).data.records.some(project => project.id === id)

  expect([await reached(), await found(), await opens(sister), await opens(brand)]).toEqual([
    checks.map(() => true),
    true,
    true,
    true,
  ])
  expect(
    (await office().ask(tech, () => pmProgressApi.getPmProgress({ pmProjectId: id, progressDetails: fourStages }))).msg,
  ).toBe('提交成功')
  await pass(boss, pmProgressApi.getScheduleList, pmProgressApi.schedulePass)
  const { progressDetails } = await progressOf(sister, id)
  const plan = {
    pmProjectId: id,
    name: '预算',
    projectId: 1,
    financialDetailDtos: [{ projectFund: '5', description: '', progressDetails: [{ id: progressDetails[0].id }] }],
  }
  expect((await office().ask(sister, () => pmFinancialApi.addfinance(plan))).msg).toBe('提交成功')
  await pass(boss, pmFinancialApi.queryfinancelist, pmFinancialApi.passfinance)
  const [{ id: row }] = (await office().ask(sister, () => pmFinancialApi.searchfinancial(id))).data!
  expect(
    (await office().ask(sister, () => pmFinancialApi.addfinancereport(row, { status: 1, content: '已付定金' }))).msg,
  ).toBe('提交成功')
  expect((await office().ask(sister, () => pmFinancialApi.financereportlist())).data.records).toHaveLength(1)

  // Only a member of a group, then a leader who names who deals with a risk, then nothing any more.
  await change(both, boss, id, formOf('巡演', [boss], { 1: tech }))
  expect([await found(), await opens(sister), await opens(brand)]).toEqual([false, false, true])
  const group = [{ userId: idOf(both) }, { userId: idOf(sister) }]
  expect(
    (
      await office().ask(both, () =>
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
      await office().ask(both, () =>
        pmMemberApi.personnelCreate({
          pmProjectId: id,
          memberGroups: [{ name: '一组', duty: '票务', groupLeaders: [group[0]], groupMembers: group }],
        }),
      )
    ).msg,
  ).toBe('提交成功')
  expect([await reached(), await found()]).toEqual([checks.map(() => true), true])
  await change(both, boss, id, formOf('巡演', [sister], { 1: both }))
  expect((await office().ask(sister, () => pmProjectApi.getProjectDetail(id))).code).toBe(0)
  expect((await office().ask(sister, () => pmRiskApi.querymemberList(id))).data.map(({ userId }) => userId)).toContain(
    idOf(both),
  )
})

test('who inherits a project of several companies may name somebody new from each of them', async () => {
  const id = await running(both, formOf('联展', [boss], { 1: tech, 5: sister }))
  const back = leave(both)
  await change(tech, boss, id, formOf('联展', [boss], { 1: tech, 5: '13900000023' }))
  const stranger = await office().ask(tech, () =>
    pmProjectApi.projectChange(id, { ...formOf('联展', [boss], { 1: tech, 5: '13800000009' }), status: 1 }),
  )
  expect(stranger.msg).toContain('不在参与项目的组织机构中')
  back()
})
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
  await office().ask(clerk, () => pmProgressApi.getPmProgress({ pmProjectId: id, progressDetails: fourStages }))
  await pass(before, pmProgressApi.getScheduleList, pmProgressApi.schedulePass)
  const {
    id: baseline,
    progressDetails: [{ id: first }],
  } = await progressOf(clerk, id)
  await office().ask(clerk, () =>
    pmProgressApi.scheduleChange(baseline, { pmProjectId: id, progressDetails: fourStages }),
  )
  await office().ask(clerk, () =>
    pmProgressApi.scheduleReport(first, {
      progressDetailStatus: 1,
      content: '已开始',
      attachments: [],
    }),
  )
  await office().ask(clerk, () =>
    pmDailyRecordApi.adddaily({
      pmProjectId: id,
      pmDailyRecordType: 1,
      reportDate: '2027-01-31 00:00:00',
      projectId: 1,
    }),
  )
  await office().ask(clerk, () =>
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
  const [{ userId: assignUserId }] = (await office().ask(after, () => pmRiskApi.querymemberList(id))).data
  // Who has left reads nothing of the company any more.
  const readers = [
    ...(before !== after && office().office.staff.organizationsOf(idOf(before)).length ? [before] : []),
    after,
  ]
  for (const [list, agree, category] of waits) {
    const [record] = (await office().ask(after, list)).data.records
    const cards = () =>
      readers.map(
        who =>
          JSON.parse(
            office()
              .office.notices.page(idOf(who), undefined, category, { pageSize: 100 })
              .records.find(({ linkId, ifInvite }) => linkId === record.id && !ifInvite)!.paramsJSON,
          ).state,
      )
    expect(cards()).toEqual(readers.map(who => (who === after ? undefined : '审批中')))
    expect(record).toMatchObject({ auditResult: 0, isAuditUser: true })
    const decision = { ...decisionOn(record), riskAssignUserDtos: [{ assignUserId }] }
    if (before !== after) expect((await office().ask(before, () => agree(decision))).code).toBe(codes.noRight)
    expect((await office().ask(after, () => agree(decision))).msg).toBe('审批通过')
    expect(cards()).toEqual(readers.map(() => '审批通过'))
  }
  if (typeof comeBack === 'function') comeBack()
})

test('whoever inherits a project changes it, with a leader of a sister company and a dissolved department', async () => {
  const { staff } = office().office
  const { organizationId } = staff.memberships.first({ userId: idOf(tech) })!
  const department = staff.departments.add({ name: '临时部门', organizationId, parentId: organizationId })
  const form = { ...formOf('联合出品', [sister], { 1: tech }), departmentId: department.id }
  const id = await running(both, form)
  staff.departments.remove(department.id)
  const comeBack = leave(both, organizationId)
  expect((await office().ask(both, () => pmProjectApi.getProjectDetail(id))).msg).toBe('项目不存在')
  expect(
    (
      await office().ask(tech, () =>
        pmProjectApi.projectChange(id, { ...form, status: 2, departmentId: department.id + 1 }),
      )
    ).msg,
  ).toBe('项目申请部门不能为空')
  await change(tech, sister, id, form)
  expect((await office().ask(tech, () => pmProjectApi.getProjectDetail(id))).data).toMatchObject({
    status: 1,
    departmentName: '临时部门',
    projectLeaders: [{ leaderUserId: idOf(sister) }],
  })
  comeBack()
})

test('what waits for a leader who has left is decided by any manager of the company, the newest too', async () => {
  const { staff } = office().office
  const id = await running(tech, formOf('年会', [brand], { 1: tech }))
  const write = (reportDate: string) =>
    office().ask(tech, () =>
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
    (await office().ask(who, () => pmDailyRecordApi.querydailylist({ pmProjectName: '年会' }))).data.records.map(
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
