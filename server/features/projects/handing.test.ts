/*
 * Takes projects through the API of a test office and checks what becomes of access, pending
 * approvals and money when people leave or are replaced, or when plans change in the meantime. One
 * office is opened for all the tests, so projects, notices and lists pile up and helpers work on
 * the newest record. `running` files a project and has its leaders agree, `change` does the same
 * for a later edit, and `pass` agrees to whatever a list shows first. Progress has to pass before
 * money can be planned along it. Tests that take people or roles away put them back at the end,
 * because the accounts are shared.
 */
import { Readable } from 'node:stream'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestOffice } from '~/tests/office'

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
// `void` drops the value of the assignment, since vitest looks at what a `beforeAll` hook returns
// and would run a function as its teardown.
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const call = (who: string, method: string, path: string, body?: object) => office.as(who)(method, `pm/${path}`, body)
const list = async (who: string, path: string) => (await call(who, 'GET', path)).data.records
const day = (text: string) => Date.parse(text)
const idOf = (mobile: string) => office.account(mobile).id
/**
 * Records name their approval process in one of two fields, depending on their kind.
 */
const trailOf = (record: Record<string, { id: number }>) => (record.pmAuditProcessVo ?? record.auditProcess).id
/** Agrees to the newest of a list, or to the one with this id. */
const pass = async (who: string, path: string, way: string, id?: number) => {
  // Without an id the first row matches, so lists have to come newest first. An empty list leaves
  // `record` undefined and the test fails at `record.id`.
  const record = (await list(who, path)).find((row: { id: number }) => !id || row.id === id)
  // The project ids in the body are fixed at 1 whichever project is meant; the record and its
  // process are what count. Only the message is returned, so a refusal shows up as its text.
  return (
    await call(who, 'PUT', way, {
      pmAuditObjectId: record.id,
      pmAuditProcessId: trailOf(record),
      pmProjectId: 1,
      projectId: 1,
    })
  ).msg
}

/**
 * `managers` maps a manager type to a mobile number. Object keys come back as text, hence the
 * conversion to a number. One person may hold several types, as in `{ 1: tech, 3: tech }`.
 */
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
/**
 * Leaves a project that all its leaders have agreed to and returns its id. The lists are narrowed
 * by name, and when a name is used again, as with the cases of `test.each`, the newest project is
 * the one just filed.
 */
const running = async (filer: string, form: ReturnType<typeof formOf>) => {
  expect((await call(filer, 'POST', 'project', form)).msg).toBe('提交成功')
  // The form holds user ids while `pass` acts by mobile number, so the ids are turned back through
  // the staff accounts.
  const leaders = form.projectLeaders.map(({ leaderUserId }) => office.office.staff.accounts.get(leaderUserId)!.mobile)
  for (const leader of leaders)
    expect(await pass(leader, `project/list?pmProjectName=${form.name}`, 'project/create/audit:pass')).toBe('审批通过')
  return (await list(leaders[0], `project/list?pmProjectName=${form.name}`))[0].id as number
}
/**
 * `leader` is whoever decides on the project as it stands before the change, not the leader whom
 * the new form names. Handing a project from `boss` to `sister` is therefore agreed to by `boss`.
 */
const change = async (filer: string, leader: string, id: number, form: ReturnType<typeof formOf>) => {
  expect((await call(filer, 'POST', `project/${id}/change`, { ...form, status: 1 })).msg).toBe('提交成功')
  expect(await pass(leader, 'project/change/list', 'project/change/audit:pass')).toBe('审批通过')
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
/**
 * Four stages that follow each other without overlap: index 1 is 阶段2 and runs from 2027-02-01 to
 * 2027-02-28. Indexes in the tests count from 0 and the names from 1.
 */
const fourStages = months.map((month, at) => stage(`阶段${at + 1}`, `${month}-01`, `${month}-28`))

// `sister` works for the other company and gets at the project in three ways in turn: as a
// manager, as a member of a group and as its leader. In between there is no part left, and access
// has to end with it.
test('who has a part in a project reaches it from wherever they work, as long as they have it', async () => {
  const checks = [
    'progress/check',
    'member/check',
    'archives/check',
    'financial/check',
    'contract/check',
    'risk/check',
    'daily/record/check',
  ]
  // The file is sent as a multipart form. No content type is set by hand, because `fetch` has to
  // add the boundary to it.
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
    Promise.all(checks.map(async path => (await call(sister, 'GET', `${path}/${id}`)).code === 0))
  const found = async () =>
    (await list(sister, 'project/list?auditResult=1&status=0,1')).some((project: { id: number }) => project.id === id)

  expect([await reached(), await found(), await opens(sister), await opens(brand)]).toEqual([
    checks.map(() => true),
    true,
    true,
    true,
  ])
  // The money plan further down needs stages from a passed baseline, or it would be refused for
  // lack of one.
  expect((await call(tech, 'POST', 'progress', { pmProjectId: id, progressDetails: fourStages })).msg).toBe('提交成功')
  await pass(boss, 'progress/list', 'progress/create/audit:pass')
  const { progressDetails } = (await call(sister, 'GET', `project/${id}/progress`)).data
  const plan = {
    pmProjectId: id,
    name: '预算',
    projectId: 1,
    financialDetailDtos: [{ projectFund: '5', description: '', progressDetails: [{ id: progressDetails[0].id }] }],
  }
  expect((await call(sister, 'POST', 'financial', plan)).msg).toBe('提交成功')
  await pass(boss, 'financial/list', 'financial/create/audit:pass')
  // Reports are filed on a row, not on the plan, so the row's id is looked up first.
  const [{ id: row }] = (await call(sister, 'GET', `project/${id}/financial`)).data
  expect((await call(sister, 'POST', `financial/${row}/report`, { status: 1, content: '已付定金' })).msg).toBe(
    '提交成功',
  )
  expect(await list(sister, 'financial/report/list')).toHaveLength(1)

  // Only a member of a group, then a leader who names who deals with a risk, then nothing any more.
  await change(both, boss, id, formOf('巡演', [boss], { 1: tech }))
  // The project is gone from the list of `sister` and the file no longer opens. `brand` has no
  // part in the project either and still opens it, so that access doesn't hang on a part in the
  // project.
  expect([await found(), await opens(sister), await opens(brand)]).toEqual([false, false, true])
  const group = [{ userId: idOf(both) }, { userId: idOf(sister) }]
  // `both` filed the project, but its manager of type 1 is `tech` by now, and having filed it
  // gives no right to set up groups.
  expect(
    (
      await call(both, 'POST', 'member', {
        pmProjectId: id,
        memberGroups: [{ name: '一组', duty: '票务', groupLeaders: [group[0]], groupMembers: group }],
      })
    ).msg,
  ).toBe('您不是当前项目负责人无权操作')
  await change(both, boss, id, formOf('巡演', [boss], { 1: both }))
  expect(
    (
      await call(both, 'POST', 'member', {
        pmProjectId: id,
        memberGroups: [{ name: '一组', duty: '票务', groupLeaders: [group[0]], groupMembers: group }],
      })
    ).msg,
  ).toBe('提交成功')
  // Nobody has agreed to the groups yet, and being named in one is already enough to reach
  // everything again.
  expect([await reached(), await found()]).toEqual([checks.map(() => true), true])
  await change(both, boss, id, formOf('巡演', [sister], { 1: both }))
  expect((await call(sister, 'GET', `project/${id}/detail`)).code).toBe(0)
  expect(
    (await call(sister, 'GET', `project/${id}/member`)).data.map(({ userId }: { userId: number }) => userId),
  ).toContain(idOf(both))
})

// Two changes are written first, then work and payments are finished, and only then are the
// changes agreed to. Merging must start from the rows as they are at that moment, not from those
// the author saw.
test('a change that waited keeps what was finished meanwhile', async () => {
  const id = await running(tech, formOf('展览', [boss], { 1: tech }))
  await call(tech, 'POST', 'progress', { pmProjectId: id, progressDetails: fourStages })
  await pass(boss, 'progress/list', 'progress/create/audit:pass')
  const progress = async () => (await call(tech, 'GET', `project/${id}/progress`)).data
  const { id: baseline, progressDetails: stages } = await progress()
  const along = (at: number, projectFund: string, more = {}) => ({
    projectFund,
    description: '',
    progressDetails: [{ id: stages[at].id }],
    ...more,
  })
  const plan = (rows: object[]) => ({ pmProjectId: id, name: '预算', projectId: 1, financialDetailDtos: rows })
  await call(tech, 'POST', 'financial', plan([along(0, '10'), along(1, '20'), along(2, '30')]))
  await pass(boss, 'financial/list', 'financial/create/audit:pass')
  const rows = async () => (await call(tech, 'GET', `project/${id}/financial`)).data
  const [one, two, three] = await rows()
  const [{ id: money }] = await list(tech, 'financial/list')

  // Both changes drop a row, rename or reprice another one and add a new one.
  const kept = (at: number, more = {}) => ({ ...fourStages[at], id: stages[at].id, ...more })
  // A stage that is sent with its id stays the same stage, and one without an id is new. 阶段2 and
  // 阶段4 are left out here.
  expect(
    (
      await call(tech, 'POST', `progress/${baseline}/change`, {
        pmProjectId: id,
        progressDetails: [kept(0), kept(2, { name: '改名' }), stage('新增', '2027-05-01', '2027-05-28')],
      })
    ).msg,
  ).toBe('提交成功')
  expect(
    (
      await call(
        tech,
        'POST',
        `financial/${money}/change`,
        plan([along(0, '11', { id: one.id }), along(2, '33', { id: three.id }), along(3, '40')]),
      )
    ).msg,
  ).toBe('提交成功')
  // This row is merely under way, so its price may still change from 10 to 11.
  await call(tech, 'POST', `financial/${one.id}/report`, { status: 1, content: '已付定金' })
  await pass(boss, 'financial/report/list', 'financial/report/audit:pass')
  // These are the two that matter: the waiting changes drop the one at index 1 and rename or
  // reprice the one at index 2.
  for (const at of [1, 2]) {
    await call(tech, 'POST', `progress/detail/${stages[at].id}/report`, {
      progressDetailStatus: 2,
      content: '完成',
      attachments: [],
    })
    await pass(boss, 'progress/report/list', 'progress/report/audit:pass')
    await call(tech, 'POST', `financial/${[one, two, three][at].id}/report`, { status: 2, content: '结清' })
    await pass(boss, 'financial/report/list', 'financial/report/audit:pass')
  }
  // Progress goes first, so 阶段4 has left the baseline when the money change is applied. The new
  // row of 40 lies along that stage and is kept all the same.
  expect(await pass(boss, 'progress/change/list', 'progress/change/audit:pass')).toBe('审批通过')
  expect(await pass(boss, 'financial/change/list', 'financial/change/audit:pass')).toBe('审批通过')

  const now = (await progress()).progressDetails as typeof stages
  // 阶段2 was left out of the change but is finished, so it comes back. 阶段3 keeps its name instead
  // of 改名 for the same reason. 阶段4 wasn't begun and goes, and the rest is numbered 1 to 4 again.
  expect(now.map(({ name, status, orderNumber }: (typeof stages)[0]) => [name, status, orderNumber])).toEqual([
    ['阶段1', 0, 1],
    ['阶段2', 2, 2],
    ['阶段3', 2, 3],
    ['新增', 0, 4],
  ])
  // 10 becomes 11 because that row isn't finished. 20 was dropped and returns, 30 isn't raised to
  // 33, and 40 is new.
  expect((await rows()).map(({ projectFund, status }: typeof one) => [projectFund, status])).toEqual([
    [11, 1],
    [20, 2],
    [30, 2],
    [40, 0],
  ])
  const about = (await list(tech, 'financial/report/list')).find(
    ({ content }: { content: string }) => content === '已付定金',
  )
  // The report still shows the row as it was when it was filed, with 10, although the plan says 11
  // now.
  expect(about.financialDetails).toMatchObject([{ projectFund: 10 }])
})

/**
 * Each row is given as first stage, last stage and fund, with both ends included. Either side adds
 * up to 330, so a different total at the end means that something was paid twice or lost.
 */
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
// Each way is tried in both orders, which makes four cases.
test.each(ways.flatMap(way => [true, false].map(isPaidFirst => ({ ...way, isPaidFirst }))))(
  'money that is paid while its row is $change counts once, paid first: $isPaidFirst',
  async ({ before, after, isPaidFirst }) => {
    const id = await running(tech, formOf('改造', [boss], { 1: tech }))
    await call(tech, 'POST', 'progress', { pmProjectId: id, progressDetails: fourStages })
    await pass(boss, 'progress/list', 'progress/create/audit:pass')
    const { progressDetails: stages } = (await call(tech, 'GET', `project/${id}/progress`)).data
    // Ids are matched to rows by position, and a row beyond them gets none and counts as new.
    // `slice` leaves out its end, hence `to + 1`: 0 and 1 give the first two stages.
    const plan = (rows: [number, number, string][], ...ids: number[]) => ({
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
    await call(tech, 'POST', 'financial', plan(before))
    await pass(boss, 'financial/list', 'financial/create/audit:pass')
    const rows = async () => (await call(tech, 'GET', `project/${id}/financial`)).data
    // In both cases the row to be paid is the first one, whose id the changed plan reuses for
    // different stages.
    const [{ id: paid }] = await rows()
    const [{ id: money }] = await list(tech, 'financial/list')
    // The change and the payment are both waiting before either is decided, so neither is refused
    // on filing.
    expect((await call(tech, 'POST', `financial/${money}/change`, plan(after, paid))).msg).toBe('提交成功')
    await call(tech, 'POST', `financial/${paid}/report`, { status: 2, content: '结清' })
    const payment = () => pass(boss, 'financial/report/list', 'financial/report/audit:pass')
    const change = () => pass(boss, 'financial/change/list', 'financial/change/audit:pass')
    // Whichever is decided first goes through and the other is refused. When a split row of 330 is
    // paid first, the proposal holds the same id with one stage instead of two, which `applied`
    // takes for a finished row planned again.
    const [first, second, says] = isPaidFirst
      ? [payment, change, '已完成，请核对后重新提交变更']
      : [change, payment, '已变更，请核对后重新汇报']
    expect([await first(), await second()]).toEqual(['审批通过', expect.stringContaining(says)])
    // Paid first, the plan keeps its old rows; changed first, it has the new ones. The total is
    // 330 both times.
    expect((await rows()).reduce((sum: number, row: { projectFund: number }) => sum + row.projectFund, 0)).toBe(330)
  },
)

// A revision tells which state of the baseline an author started from. The list of stages replaces
// the old one, so a form written before 结算 was added would silently take that stage out again.
test('a change that was written before another one passed doesn’t undo that', async () => {
  const id = await running(tech, formOf('路灯', [boss], { 1: tech, 2: brand }))
  await call(tech, 'POST', 'progress', { pmProjectId: id, progressDetails: fourStages })
  await pass(boss, 'progress/list', 'progress/create/audit:pass')
  const { id: baseline, revision, progressDetails: stages } = (await call(tech, 'GET', `project/${id}/progress`)).data
  // The revision is passed in rather than taken from the outer variable of the same name, so that
  // old and new ones can be tried.
  const propose = async (who: string, revision: number, ...more: object[]) =>
    (
      await call(who, 'POST', `progress/${baseline}/change`, {
        pmProjectId: id,
        revision,
        progressDetails: [...fourStages.map((it, at) => ({ ...it, id: stages[at].id })), ...more],
      })
    ).msg
  // Of two changes to one baseline only the first is taken in while it waits; the second is turned
  // away before its revision comes into play.
  expect(await propose(brand, revision, stage('结算', '2027-05-01', '2027-05-28'))).toBe('提交成功')
  expect(await propose(tech, revision)).toBe('当前进度基准变更处于审批中状态！')
  await pass(boss, 'progress/change/list', 'progress/change/audit:pass')
  // Nothing is waiting any more, and now it is the outdated revision that stops this.
  expect(await propose(tech, revision)).toBe('进度基准已有新变更，请核对后提交')
  const now = (await call(tech, 'GET', `progress/${baseline}/detail`)).data
  expect(now.progressDetails).toHaveLength(5)
  // Files a report on the first stage, has it agreed to and returns the revision that the baseline
  // has afterwards.
  const report = async (progressDetailStatus: number) => {
    await call(tech, 'POST', `progress/detail/${stages[0].id}/report`, {
      progressDetailStatus,
      content: '进展',
      attachments: [],
    })
    await pass(boss, 'progress/report/list', 'progress/report/audit:pass')
    return (await call(tech, 'GET', `progress/${baseline}/detail`)).data.revision
  }
  expect(await report(1)).toBe(now.revision)
  const finished = await report(2)
  // Beginning a stage left the revision alone, but finishing one moves it on, so the author has to
  // look again before changing anything.
  expect(await propose(tech, now.revision)).toBe('进度基准已有新变更，请核对后提交')
  expect(await propose(tech, finished)).toBe('提交成功')
})

test('a baseline can still be changed when finished stages overlap', async () => {
  const id = await running(tech, formOf('装台', [boss], { 1: tech }))
  await call(tech, 'POST', 'progress', { pmProjectId: id, progressDetails: fourStages })
  await pass(boss, 'progress/list', 'progress/create/audit:pass')
  const progress = async () => (await call(tech, 'GET', `project/${id}/progress`)).data
  const { id: baseline, progressDetails: stages } = await progress()
  const propose = (progressDetails: object[]) =>
    call(tech, 'POST', `progress/${baseline}/change`, { pmProjectId: id, progressDetails })
  // The third one takes the days of the second, which is finished before that is agreed to.
  const moved = { ...fourStages[2], id: stages[2].id, startDate: day('2027-02-01') }
  const last = { ...fourStages[3], id: stages[3].id }
  // 阶段3 now starts on 2027-02-01 and 阶段2, which ran from that day to the 28th, is left out. As
  // proposed, nothing overlaps.
  await propose([{ ...fourStages[0], id: stages[0].id }, moved, last])
  const finish = async (at: number) => {
    await call(tech, 'POST', `progress/detail/${stages[at].id}/report`, {
      progressDetailStatus: 2,
      content: '完成',
      attachments: [],
    })
    return pass(boss, 'progress/report/list', 'progress/report/audit:pass')
  }
  // Finishing 阶段2 while the change waits makes it come back when that is applied, and it then
  // shares all its days with the moved 阶段3.
  await finish(1)
  expect(await pass(boss, 'progress/change/list', 'progress/change/audit:pass')).toBe('审批通过')
  const now = fourStages.map((stage, at) => ({ ...stage, id: stages[at].id }))
  // Both overlapping stages are sent as they stand, and only the last one gets a new name.
  const both = [now[0], now[1], moved, { ...last, name: '撤台' }]
  // The moved stage isn't finished yet, so its dates are still checked against those of 阶段2. Once
  // both are finished, the same form is accepted.
  expect((await propose(both)).msg).toBe('基准时间格式错误')
  await finish(2)
  expect((await propose(both)).msg).toBe('提交成功')
})

test('a new stage in the place of one that is paid for can be planned', async () => {
  const id = await running(tech, formOf('布展', [boss], { 1: tech }))
  await call(tech, 'POST', 'progress', { pmProjectId: id, progressDetails: fourStages })
  await pass(boss, 'progress/list', 'progress/create/audit:pass')
  const progress = async () => (await call(tech, 'GET', `project/${id}/progress`)).data
  const { id: baseline, progressDetails: stages } = await progress()
  const plan = (...rows: object[]) => ({ pmProjectId: id, name: '预算', projectId: 1, financialDetailDtos: rows })
  const along = (stage: { id: number }, more = {}) => ({
    projectFund: '10',
    description: '',
    progressDetails: [{ id: stage.id }],
    ...more,
  })
  // Only 阶段3 is planned and paid. Its progress stays unfinished, so a change of progress may still
  // replace it.
  await call(tech, 'POST', 'financial', plan(along(stages[2])))
  await pass(boss, 'financial/list', 'financial/create/audit:pass')
  const [{ id: paid }] = (await call(tech, 'GET', `project/${id}/financial`)).data
  const [{ id: money }] = await list(tech, 'financial/list')
  await call(tech, 'POST', `financial/${paid}/report`, { status: 2, content: '结清' })
  await pass(boss, 'financial/report/list', 'financial/report/audit:pass')

  // The third stage is sent without its id and thereby becomes a new one with the same dates,
  // while the paid row goes on pointing to the old one.
  await call(tech, 'POST', `progress/${baseline}/change`, {
    pmProjectId: id,
    progressDetails: fourStages.map((it, at) => (at === 2 ? { ...it, name: '重做' } : { ...it, id: stages[at].id })),
  })
  await pass(boss, 'progress/change/list', 'progress/change/audit:pass')
  const now = (await progress()).progressDetails
  const file = async (...rows: object[]) => (await call(tech, 'POST', `financial/${money}/change`, plan(...rows))).msg
  // The paid row names a stage that progress no longer has. `planOf` accepts it because it also
  // looks through the stages of the known rows.
  const done = along(stages[2], { id: paid })
  // The new stages have to come in the order of today's progress even behind a paid row; the same
  // rows the other way round are accepted.
  expect(await file(done, along(now[3]), along(now[2]))).toBe('选择项目阶段应依次递增且不可重复！')
  expect(await file(done, along(now[2]), along(now[3]))).toBe('提交成功')
})

/** Takes somebody out of all their companies, or out of one, until they come back. */
const leave = (mobile: string, organizationId?: number) => {
  const { staff } = office.office
  // The records are held on to, so that the function returned can add back the very same
  // memberships with their ids and roles. `staff.changed` follows on both occasions.
  const places = staff.memberships.find({ userId: idOf(mobile), organizationId })
  for (const { id } of places) staff.memberships.remove(id)
  staff.changed(idOf(mobile))
  return () => {
    for (const place of places) staff.memberships.add(place)
    staff.changed(idOf(mobile))
  }
}
/**
 * List, decision and notice category of each kind of record that is left waiting. The first two
 * share a category, so their notices have to be told apart by the record they link to.
 */
const waits = [
  ['progress/change/list', 'progress/change/audit:pass', 'PROGRESSAPPROVAL'],
  ['progress/report/list', 'progress/report/audit:pass', 'PROGRESSAPPROVAL'],
  ['daily/record/list', 'daily/record/create/audit:pass', 'DAILYAPPROVAL'],
  ['risk/list', 'risk/create/audit:pass', 'RISKAPPROVAL'],
] as const
// `before` leads the project when things are filed, and `after` is the one who must be able to
// decide once `happens` has run. Where the author leaves, both are the same person.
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
    // The array is evaluated from left to right: `brand` leaves first, so `boss` is the one to
    // agree to the new leader. Index 0 then picks the function that brings `brand` back.
    happens: async (id: number) =>
      [leave(brand), await change(clerk, boss, id, formOf('路演', [tech], { 1: clerk }))][0] as () => void,
  },
])('what waits in a project goes on when $event', async ({ before, after, happens }) => {
  const form = formOf('路演', [before], { 1: clerk })
  const id = await running(clerk, form)
  await call(clerk, 'POST', 'progress', { pmProjectId: id, progressDetails: fourStages })
  await pass(before, 'progress/list', 'progress/create/audit:pass')
  const {
    id: baseline,
    progressDetails: [{ id: first }],
  } = (await call(clerk, 'GET', `project/${id}/progress`)).data
  // From here on four records are filed and left undecided, one for each entry of `waits`.
  await call(clerk, 'POST', `progress/${baseline}/change`, { pmProjectId: id, progressDetails: fourStages })
  await call(clerk, 'POST', `progress/detail/${first}/report`, {
    progressDetailStatus: 1,
    content: '已开始',
    attachments: [],
  })
  await call(clerk, 'POST', 'daily/record', {
    pmProjectId: id,
    pmDailyRecordType: 1,
    reportDate: '2027-01-31 00:00:00',
    projectId: 1,
  })
  await call(clerk, 'POST', 'risk', {
    pmProjectId: id,
    name: '雨天',
    pmUrgencyLevel: 1,
    riskType: 1,
    reportTime: '2027-01-05',
    description: '',
    projectId: 1,
  })

  // `happens` may give back a function, a promise of one or nothing, which is why its type is
  // checked at the end.
  const comeBack = await happens(id)
  const [{ userId: assignUserId }] = (await call(after, 'GET', `project/${id}/member`)).data
  // Who has left reads nothing of the company any more.
  const readers = [
    ...(before !== after && office.office.staff.organizationsOf(idOf(before)).length ? [before] : []),
    after,
  ]
  // Someone replaced as leader still reads their notices if they work for any company at all; one
  // who has left them all is not among the `readers`.
  for (const [path, way, category] of waits) {
    const [record] = await list(after, path)
    const cards = () =>
      readers.map(
        who =>
          JSON.parse(
            office.office.notices
              .page(idOf(who), undefined, category, { pageSize: 100 })
              .records.find(({ linkId, ifInvite }) => linkId === record.id && !ifInvite)!.paramsJSON,
          ).state,
      )
    // While a record waits, the card of the one who can decide has no state, and a former leader's
    // says that approval is under way.
    expect(cards()).toEqual(readers.map(who => (who === after ? undefined : '审批中')))
    expect(record).toMatchObject({ auditResult: 0, isAuditUser: true })
    // The person to deal with the risk is sent along with all four decisions, which lets one body
    // serve every kind.
    const decision = {
      pmAuditObjectId: record.id,
      pmAuditProcessId: trailOf(record),
      pmProjectId: id,
      projectId: 1,
      riskAssignUserDtos: [{ assignUserId }],
    }
    // The old leader must have lost the right to decide, and is asked first, while the record is
    // still open. Without a change of leader there is nobody to try this with.
    if (before !== after) expect((await call(before, 'PUT', way, decision)).msg).toBe('权限不足')
    expect((await call(after, 'PUT', way, decision)).msg).toBe('审批通过')
    // One decision settles the cards of both readers, not just that of the person who took it.
    expect(cards()).toEqual(readers.map(() => '审批通过'))
  }
  if (typeof comeBack === 'function') comeBack()
})

// The repair is handed in before its author leaves, so it has to stay open for a decision, and a
// refusal needs somebody else to send it back to.
test('a repair that is refused after its author has left goes to the manager of the project', async () => {
  const id = await running(tech, formOf('灯光', [boss], { 1: tech, 2: clerk }))
  await call(tech, 'POST', 'risk', {
    pmProjectId: id,
    name: '断电',
    pmUrgencyLevel: 1,
    riskType: 1,
    reportTime: '2027-01-05',
    description: '',
    projectId: 1,
  })
  const [risk] = await list(boss, 'risk/list')
  // `pass` can't be used here, because agreeing to a risk has to name who deals with it.
  await call(boss, 'PUT', 'risk/create/audit:pass', {
    pmAuditObjectId: risk.id,
    pmAuditProcessId: risk.auditProcess.id,
    pmProjectId: id,
    projectId: 1,
    riskAssignUserDtos: [{ assignUserId: idOf(clerk) }],
  })
  const assignment = async () => (await list(boss, 'risk/assign/list'))[0]
  const { id: riskAssignId, auditProcess } = await assignment()
  expect(
    (
      await call(clerk, 'POST', 'risk/assign/handle/audit', {
        riskAssignId,
        auditProcessId: auditProcess.id,
        isSolve: 1,
        description: '已修好',
      })
    ).msg,
  ).toBe('提交成功')
  const comeBack = leave(clerk)
  // The assignment is still marked as handled and still waits for `boss`, although `clerk` is
  // gone.
  expect(await assignment()).toMatchObject({ isHandle: 1, auditResult: 0, isAuditUser: true })
  // The process id is read afresh rather than reused from the one that `clerk` handed the repair
  // in with.
  expect(
    (
      await call(boss, 'POST', 'risk/assign/change/audit:reject', {
        riskAssignId,
        auditProcessId: (await assignment()).auditProcess.id,
        auditOpinion: '又断了',
      })
    ).msg,
  ).toBe('审批驳回')
  // The refusal reopens the assignment and moves it to `tech`, the manager of type 1.
  expect(await assignment()).toMatchObject({ isHandle: 0, assignUserId: idOf(tech) })
  comeBack()
})

// The two handlers belong to the project in different ways: `clerk` as a manager of type 2,
// `brand` only through a group. Each loses that part in turn, and only their own risk may move.
test('who has no part in a project any more leaves its risks to the manager', async () => {
  const id = await running(tech, formOf('音响', [boss], { 1: tech, 2: clerk, 3: tech }))
  // Serves for filing groups and for changing them, depending on `way`. The first person leads the
  // group and is listed among its members too.
  const declare = (way: string, ...members: string[]) => {
    const people = members.map(mobile => ({ userId: idOf(mobile) }))
    return call(tech, 'POST', way, {
      pmProjectId: id,
      memberGroups: [{ name: '一组', duty: '调音', groupLeaders: [people[0]], groupMembers: people }],
    })
  }
  await declare('member', tech, brand)
  await pass(boss, 'member/list', 'member/create/audit:pass')
  for (const [name, handler] of [
    ['啸叫', clerk],
    ['断线', brand],
  ]) {
    await call(tech, 'POST', 'risk', {
      pmProjectId: id,
      name,
      pmUrgencyLevel: 1,
      riskType: 1,
      reportTime: '2027-01-05',
      description: '',
      projectId: 1,
    })
    const [risk] = await list(boss, 'risk/list')
    await call(boss, 'PUT', 'risk/create/audit:pass', {
      pmAuditObjectId: risk.id,
      pmAuditProcessId: risk.auditProcess.id,
      pmProjectId: id,
      projectId: 1,
      riskAssignUserDtos: [{ assignUserId: idOf(handler) }],
    })
  }
  // The two risks of this test are the newest, latest first: 断线 with `brand` comes before 啸叫 with
  // `clerk`.
  const handlers = async () =>
    (await list(boss, 'risk/assign/list')).slice(0, 2).map(({ assignUserId }: { assignUserId: number }) => assignUserId)
  expect(await handlers()).toEqual([brand, clerk].map(idOf))
  // The new form has no manager of type 2, so `clerk` is out and that risk goes to `tech`. `brand`
  // is still in the group and keeps the other.
  await change(tech, boss, id, formOf('音响', [boss], { 1: tech, 3: tech }))
  expect(await handlers()).toEqual([brand, tech].map(idOf))
  const [{ id: groups }] = await list(tech, 'member/list?pmProjectName=音响')
  await declare(`member/${groups}/change`, tech)
  await pass(boss, 'member/change/list', 'member/change/audit:pass')
  expect(await handlers()).toEqual([tech, tech].map(idOf))
})

// Three people file on the same archive, each with other colleagues: `sister` from the second
// company, `both` from the two of them, and `tech`. A reader once accepted must not be refused
// because the next author couldn't have picked them.
test('readers of an archive stay its readers, whoever answers for it and wherever they work', async () => {
  const home = (mobile: string) => office.office.staff.organizationsOf(idOf(mobile))[0].id
  const reader = (mobile: string) => ({ copyRecipientId: idOf(mobile), copyRecipientOrganizationId: home(mobile) })
  // The file is put straight into the store, in the name of the author and their first company, so
  // each call comes with a new attachment of that author.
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
  expect((await call(sister, 'POST', 'archives', await bodyOf(sister, id, clerk))).msg).toBe('提交成功')
  await pass(boss, 'archives/list', 'archives/create/audit:pass')
  const [{ id: archive }] = await list(boss, 'archives/list?pmProjectName=联展')
  // Agrees only if the change was taken in, and otherwise returns the refusal, so a test can
  // expect either message from one call.
  const add = async (who: string, ...readers: string[]) => {
    const { msg } = await call(who, 'POST', `archives/${archive}/change`, await bodyOf(who, id, ...readers))
    return msg === '提交成功' ? pass(boss, 'archives/change/list', 'archives/change/audit:pass') : msg
  }
  const open = () => call(guest, 'GET', `archives/${archive}/detail`)
  expect((await open()).msg).toBe('档案不存在')
  expect(await add(both, clerk, guest)).toBe('审批通过')
  // One file came with the archive and one with the change, which makes two.
  expect((await open()).data).toMatchObject({ attachmentCount: 2 })
  // The next one knows nobody there.
  await change(both, boss, id, formOf('联展', [boss], { 1: tech }))
  // `guest` was added by `both` and stays when `tech` sends the list again. `stranger` is new to
  // the archive and is refused, as the second reader counted from 1.
  expect(await add(tech, clerk, guest)).toBe('审批通过')
  expect(await add(tech, clerk, stranger)).toBe('第2位抄送人已不在组织机构中，请重新选择')
})

test('whoever inherits a project changes it, with a leader of a sister company and a dissolved department', async () => {
  const { staff } = office.office
  const { organizationId } = staff.memberships.first({ userId: idOf(tech) })!
  const department = staff.departments.add({ name: '临时部门', organizationId, parentId: organizationId })
  const form = { ...formOf('联合出品', [sister], { 1: tech }), departmentId: department.id }
  const id = await running(both, form)
  // The department goes after the project was approved with it, so the project is left with an id
  // that no longer leads anywhere.
  staff.departments.remove(department.id)
  // Only the membership in the company of `tech` is taken away, and that is enough to hide the
  // project from the one who filed it.
  const comeBack = leave(both, organizationId)
  expect((await call(both, 'GET', `project/${id}/detail`)).msg).toBe('项目不存在')
  // An id that never was a department of this project is refused, whereas the dissolved one that
  // the project already has goes through below and still shows its name.
  expect(
    (await call(tech, 'POST', `project/${id}/change`, { ...form, status: 2, departmentId: department.id + 1 })).msg,
  ).toBe('项目申请部门不能为空')
  await change(tech, sister, id, form)
  expect((await call(tech, 'GET', `project/${id}/detail`)).data).toMatchObject({
    status: 1,
    departmentName: '临时部门',
    projectLeaders: [{ leaderUserId: idOf(sister) }],
  })
  comeBack()
})

// One record is filed while its leader is there and one after that leader has left, while the
// manager's role passes from hand to hand. Both have to be open to whoever is a manager when the
// lists are read.
test('what waits for a leader who has left is decided by any manager of the company, the newest too', async () => {
  const { staff } = office.office
  const id = await running(tech, formOf('年会', [brand], { 1: tech }))
  const write = (reportDate: string) =>
    call(tech, 'POST', 'daily/record', { pmProjectId: id, pmDailyRecordType: 1, reportDate, projectId: 1 })
  await write('2027-01-30 00:00:00')
  const comeBack = leave(brand)
  // Returns the roles held so far, from the membership read before the change, so that they can be
  // given back later.
  const become = (mobile: string, roles: string[]) => {
    const place = staff.memberships.first({ userId: idOf(mobile) })!
    staff.memberships.change(place.id, { roles })
    staff.changed(idOf(mobile))
    return place.roles
  }
  // For a while the company has no manager.
  const before = become(boss, [])
  // `clerk` becomes manager while `boss` isn't one, and then `boss` gets the role back, so there
  // are two managers when the second record is written.
  const own = become(clerk, ['ROLE_ORGANIZATION_MANAGER'])
  become(boss, before)
  await write('2027-01-31 00:00:00')
  const waiting = async (who: string) =>
    (await list(who, 'daily/record/list?pmProjectName=年会')).map(
      ({ isAuditUser, auditResult }: Record<string, unknown>) => [isAuditUser, auditResult],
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
  // The list is limited to undecided records, so the second manager finds the one that the first
  // has left.
  for (const who of [clerk, boss])
    expect(
      await pass(who, 'daily/record/list?pmProjectName=年会&auditResult=0', 'daily/record/create/audit:pass'),
    ).toBe('审批通过')
  expect((await waiting(boss)).map(([, result]: unknown[]) => result)).toEqual([1, 1])
  // Roles and membership are put back for the shared accounts.
  become(clerk, own)
  comeBack()
})
