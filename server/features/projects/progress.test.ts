/*
 * Plays a project's stage plan through the API: filing a baseline, changing it, reporting on its
 * stages and reading its versions. A request goes through `office().ask(user, call)`, and what was
 * filed counts once the boss has passed it with the id of its audit process. The tests care about
 * order: a report that passes while a change waits, a change written against an older revision, a
 * stage taken out and planned again. Stage ids read from the baseline are compared later to tell a
 * stage that stayed from one that is new.
 */
import { expect, test, vi } from 'vitest'
import { pmFinancialApi, pmProgressApi, pmProjectApi } from '~/model/api'
import type { Envelope, Id } from '~/model/api/service'
import { day, decide, fourStages, ms, projectsOffice, stage } from '~/tests/projectsOffice'

const [boss, tech, brand] = ['13800000001', '13800000003', '13800000004']
const { office, pass, formOf, concert, progressOf, running } = projectsOffice()

test('a baseline stands once; changes keep what reports have finished, and versions what stood before', async () => {
  const project = await concert()
  expect((await office().ask(tech, () => pmProgressApi.checkExsit(project.id))).data).toEqual({
    isApplicationUser: true,
    isProgressExist: true,
  })
  const baseline = (await office().ask(tech, () => pmProgressApi.getScheduleInfo(project.id))).data!
  // Stages come back from the API with dates that have to be turned into milliseconds again before
  // they are sent. The other fields go back unchanged, ids included, so the server can recognise
  // the stages.
  const sent = (stages: object[]) => ({
    pmProjectId: project.id,
    progressDetails: stages.map(stage => ({
      ...stage,
      startDate: ms((stage as typeof project).startDate),
      endDate: ms((stage as typeof project).endDate),
    })),
  })
  const stages = baseline.progressDetails
  expect((await office().ask(tech, () => pmProgressApi.getPmProgress(sent(stages)))).msg).toBe('当前项目已有进度基准')
  // With the second stage first, its end lies after the start of the one that follows, and that is
  // refused unless both are finished. Here the second one isn't.
  expect(
    (await office().ask(tech, () => pmProgressApi.scheduleChange(baseline.id, sent([stages[1], stages[0]])))).msg,
  ).toBe('基准时间格式错误')
  // `projectStage` mustn't fall from one stage to the next: the 5 on the second stage is below the
  // value of the first.
  expect(
    (
      await office().ask(tech, () =>
        pmProgressApi.scheduleChange(baseline.id, sent([stages[0], { ...stages[1], projectStage: 5 }])),
      )
    ).msg,
  ).toBe('基准项目进度格式错误')

  // The `status: 0` is sent to show that it has no effect: the server takes a stage's status from
  // its own record. The new name is what the later report has to win against.
  const renamed = { ...stages[1], name: '排练', status: 0 }
  expect(
    (
      await office().ask(tech, () =>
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
      await office().ask(tech, () =>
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
      await office().ask(tech, () =>
        pmProgressApi.scheduleReport(stages[3].id!, {
          progressDetailStatus: 1,
          content: '已定场地',
          attachments: [],
        }),
      )
    ).code,
  ).toBe(0)
  // The list is fetched once, before the loop, so both reports are decided from the same answer.
  for (const report of (await office().ask(boss, () => pmProgressApi.getScheduleReportList())).data.records) {
    expect(
      (await office().ask(boss, () => pmProgressApi.scheduleReportPass(decide(report.id, report.pmAuditProcessVo.id))))
        .code,
    ).toBe(0)
  }
  // Passing the report set the second stage to 2, so a further report is refused at filing, before
  // anyone has to decide it.
  expect(
    (
      await office().ask(tech, () =>
        pmProgressApi.scheduleReport(stages[1].id!, {
          progressDetailStatus: 1,
          content: '再来一次',
          attachments: [],
        }),
      )
    ).msg,
  ).toBe('当前阶段已完成无需汇报')
  const [change] = (await office().ask(boss, () => pmProgressApi.getScheduleChangeList({ pmObjectType: 3 }))).data
    .records
  expect(
    (await office().ask(boss, () => pmProgressApi.scheduleChangePass(decide(change.id, change.pmAuditProcessVo.id))))
      .code,
  ).toBe(0)

  // The first stage was finished before the change was written, so its new name was dropped at
  // once. The second was finished while the change waited, so its old name and status 2 replace
  // the proposed ones when the change passes.
  const now = (await office().ask(tech, () => pmProgressApi.getScheduleDetail(baseline.id))).data!.progressDetails
  expect(now).toMatchObject([
    { name: '策划立项', status: 2 },
    { id: stages[1].id, name: '排练与制作', status: 2 },
    {},
    {},
  ])
  // The fourth stage was sent without an id and under a name that no earlier stage had, so it gets
  // an id of its own instead of taking over that of the stage that went.
  expect(stages.map(({ id }) => id)).not.toContain(now[3].id)
  // The newest report comes first, the one on the fourth stage. That stage has left the baseline,
  // but the report holds a copy of it and still shows its name.
  expect(
    (await office().ask(tech, () => pmProgressApi.getScheduleReportList())).data.records[0].progressDetails.name,
  ).toBe(stages[3].name)
  // The version holds the plan from before the change: the fourth stage is there with its old id.
  // Its content is JSON text, hence the parse.
  const [version] = (await office().ask(tech, () => pmProgressApi.scheduleHistory(baseline.id))).data
  expect(JSON.parse(version.content).progressDetails).toMatchObject([
    {},
    { id: stages[1].id, name: '排练与制作' },
    {},
    { id: stages[3].id },
  ])
})

test('versions say who made each state and when; a finished last stage goes when its leaders agree', async () => {
  const [crew, [project]] = [
    '13800000005',
    (await office().ask(tech, () => pmProjectApi.getProjectListAll({ pmProjectName: '灯光' }))).data.records,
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
  // Faking `Date` alone leaves timers and promises real, so the awaited requests still finish. The
  // clock then stands still until `at` moves it.
  vi.useFakeTimers({ toFake: ['Date'] })
  const start = Date.now()
  const at = (minute: number) => vi.setSystemTime(start + minute * 60_000)
  at(1)
  // Rounding to whole minutes makes up for milliseconds that a time text may lose: 299.5 seconds
  // after the start still counts as minute 5.
  const minuteOf = (time: string) => Math.round((Date.parse(time) - start) / 60_000)
  try {
    expect(
      (
        await office().ask(tech, () =>
          pmProgressApi.getPmProgress({
            pmProjectId: project.id,
            progressDetails: [stage('选址', 1), stage('搭台', 3)],
          }),
        )
      ).msg,
    ).toBe('提交成功')
    const [{ id, auditProcess }] = (
      await office().ask(boss, () => pmProgressApi.getScheduleList({ pmProjectName: '灯光' }))
    ).data.records
    await office().ask(boss, () => pmProgressApi.schedulePass(decide(id, auditProcess.id)))
    const [first, last] = (await office().ask(tech, () => pmProgressApi.getScheduleDetail(id))).data.progressDetails
    await office().ask(tech, () =>
      pmProgressApi.scheduleReport(last.id!, {
        progressDetailStatus: 2,
        content: '已搭好',
        attachments: [],
      }),
    )
    const [report] = (await office().ask(boss, () => pmProgressApi.getScheduleReportList())).data.records
    await office().ask(boss, () => pmProgressApi.scheduleReportPass(decide(report.id, report.pmAuditProcessVo.id)))

    // Both changes leave out the finished last stage. The first one really drops it, as it was
    // finished before the change was written; by the second it is gone already. Different people
    // send them at different minutes, so that the versions can be told apart.
    for (const [minute, who, stages] of [
      [5, crew, [stage('选址', 1, { id: first.id })]],
      [9, tech, [stage('定址', 1, { id: first.id })]],
    ] as const) {
      at(minute)
      expect(
        (
          await office().ask(who, () =>
            pmProgressApi.scheduleChange(id, { pmProjectId: project.id, progressDetails: stages }),
          )
        ).msg,
      ).toBe('提交成功')
      const [change] = (await office().ask(boss, () => pmProgressApi.getScheduleChangeList())).data.records
      expect(
        (
          await office().ask(boss, () =>
            pmProgressApi.scheduleChangePass(decide(change.id, change.pmAuditProcessVo.id)),
          )
        ).code,
      ).toBe(0)
    }
    expect((await office().ask(tech, () => pmProgressApi.getScheduleDetail(id))).data.progressDetails).toMatchObject([
      { name: '定址' },
    ])
    const versions = (await office().ask(tech, () => pmProgressApi.scheduleHistory(id))).data as {
      changeUserName: string
      createTime: string
    }[]
    // A version names whoever made the state it holds, not whoever replaced it. The state of
    // minute 1 was replaced at 5 and that of minute 5 at 9, so minute 9 is missing here: its state
    // is the present one.
    expect(versions.map(({ changeUserName, createTime }) => [changeUserName, minuteOf(createTime)])).toEqual([
      ['宋嘉宁', 5],
      ['周子昂', 1],
    ])
  } finally {
    // In `finally`, so that a failed expectation doesn't leave the tests after this one with a
    // clock that stands still.
    vi.useRealTimers()
  }
})

test('a stage that was finished by mistake is planned anew under its name: its money follows', async () => {
  const [project] = (await office().ask(tech, () => pmProjectApi.getProjectListAll({ pmProjectName: '灯光' }))).data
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
  // Decides the first record of a list as the boss. Reports and changes carry their audit process
  // as `pmAuditProcessVo`, other lists may have it as `auditProcess`, so either will do.
  const passNewest = async (
    list: () => Promise<Envelope<{ records: { id: Id; auditProcess?: Step; pmAuditProcessVo?: Step }[] }>>,
    pass: (body: ReturnType<typeof decide>) => Promise<Envelope>,
  ) => {
    const [{ id, pmAuditProcessVo, auditProcess }] = (await office().ask(boss, list)).data.records
    expect((await office().ask(boss, () => pass(decide(id, (pmAuditProcessVo ?? auditProcess)!.id)))).code).toBe(0)
    return id
  }
  const sent = (...progressDetails: object[]) => ({ pmProjectId: project.id, progressDetails }) as never
  // Needs a passed baseline on this project, or there is nothing to take the id from. The test
  // above files one for the project found by the same name.
  const { id } = (await office().ask(tech, () => pmProgressApi.getScheduleInfo(project.id))).data!
  const change = async (...now: object[]) => {
    expect((await office().ask(tech, () => pmProgressApi.scheduleChange(id, sent(...now)))).msg).toBe('提交成功')
    await passNewest(pmProgressApi.getScheduleChangeList, pmProgressApi.scheduleChangePass)
  }
  await change(stage('布光', 1), stage('合成', 3))
  const stages = async () => (await office().ask(tech, () => pmProgressApi.getScheduleDetail(id))).data.progressDetails
  const [first, last] = await stages()
  const money = {
    pmProjectId: project.id,
    name: '灯光预算',
    projectId: 1,
    financialDetailDtos: [{ projectFund: '100', progressDetails: [{ id: last.id }], description: '' }],
  }
  await office().ask(tech, () => pmFinancialApi.addfinance(money as never))
  await passNewest(pmFinancialApi.queryfinancelist, pmFinancialApi.passfinance)
  const report = (progressDetailStatus: number) =>
    office().ask(tech, () =>
      pmProgressApi.scheduleReport(last.id!, { progressDetailStatus, content: '已完成', attachments: [] }),
    )

  // One that nobody has decided yet, and one by mistake.
  await report(2)
  // Two reports can wait on one stage, since the stage isn't finished until one of them passes.
  // This one is remembered, and the newer one is passed below.
  const [late] = (await office().ask(boss, () => pmProgressApi.getScheduleReportList())).data.records
  await report(2)
  await passNewest(pmProgressApi.getScheduleReportList, pmProgressApi.scheduleReportPass)
  const kept = stage('布光', 1, { id: first.id })
  // Takes the finished stage out. The next change brings its name back without an id, two days
  // later and with nothing paid, so it counts as the same stage.
  await change(kept)
  await change(kept, stage('合成', 5))
  // The old id is back, which keeps the money attached, but the status starts again at 0.
  expect(await stages()).toMatchObject([{ id: first.id }, { id: last.id, name: '合成', status: 0 }])
  // This report was filed before the stage was planned anew, so its id is below the stage's
  // `since`. It can still be passed, but it no longer finishes the stage.
  await office().ask(boss, () => pmProgressApi.scheduleReportPass(decide(late.id, late.pmAuditProcessVo.id)))
  expect((await stages())[1].status, 'what was reported before').toBe(0)

  await change(kept, stage('彩排', 5, { id: last.id }))
  const [row] = (await office().ask(tech, () => pmFinancialApi.searchfinancial(project.id))).data!
  expect(row.name, 'its money knows the new one').toBe('彩排')
  // A report filed after the new plan counts again, even though the stage has been renamed in
  // between.
  await report(1)
  await passNewest(pmProgressApi.getScheduleReportList, pmProgressApi.scheduleReportPass)
  expect((await stages())[1].status).toBe(1)
})

test('a change that was written before another one passed doesn’t undo that', async () => {
  const id = await running(tech, formOf('路灯', [boss], { 1: tech, 2: brand }))
  await office().ask(tech, () => pmProgressApi.getPmProgress({ pmProjectId: id, progressDetails: fourStages }))
  await pass(boss, pmProgressApi.getScheduleList, pmProgressApi.schedulePass)
  const { id: baseline, revision, progressDetails: stages } = await progressOf(tech, id)
  // Sends the four stages as first filed, with their ids, plus what is in `more`, and returns the
  // message. The revision says which state of the baseline the sender had in view.
  const propose = async (who: string, revision: number, ...more: object[]) =>
    (
      await office().ask(who, () =>
        pmProgressApi.scheduleChange(baseline, {
          pmProjectId: id,
          revision,
          progressDetails: [...fourStages.map((it, at) => ({ ...it, id: stages[at].id })), ...more],
        }),
      )
    ).msg
  expect(await propose(brand, revision, stage('结算', '2027-05-01', '2027-05-28'))).toBe('提交成功')
  // One change may wait at a time, so this is refused although its revision is still the right
  // one.
  expect(await propose(tech, revision)).toBe('当前进度基准变更处于审批中状态！')
  await pass(boss, pmProgressApi.getScheduleChangeList, pmProgressApi.scheduleChangePass)
  // The change has passed and moved the revision on. Accepting this older form would take out the
  // stage that was just added, as it isn't among the four.
  expect(await propose(tech, revision)).toBe('进度基准已有新变更，请核对后提交')
  const now = (await office().ask(tech, () => pmProgressApi.getScheduleDetail(baseline))).data
  expect(now.progressDetails).toHaveLength(5)
  const report = async (progressDetailStatus: number) => {
    await office().ask(tech, () =>
      pmProgressApi.scheduleReport(stages[0].id, {
        progressDetailStatus,
        content: '进展',
        attachments: [],
      }),
    )
    await pass(boss, pmProgressApi.getScheduleReportList, pmProgressApi.scheduleReportPass)
    return (await office().ask(tech, () => pmProgressApi.getScheduleDetail(baseline))).data.revision
  }
  // A report that doesn't finish its stage leaves the revision alone, so forms that are open at
  // the time can still be sent.
  expect(await report(1)).toBe(now.revision)
  const finished = await report(2)
  // Finishing the stage raised the revision, so the one read before the reports is out of date,
  // and the one returned by the last report is accepted.
  expect(await propose(tech, now.revision)).toBe('进度基准已有新变更，请核对后提交')
  expect(await propose(tech, finished)).toBe('提交成功')
})

test('a baseline can still be changed when finished stages overlap', async () => {
  const id = await running(tech, formOf('装台', [boss], { 1: tech }))
  await office().ask(tech, () => pmProgressApi.getPmProgress({ pmProjectId: id, progressDetails: fourStages }))
  await pass(boss, pmProgressApi.getScheduleList, pmProgressApi.schedulePass)
  const progress = () => progressOf(tech, id)
  const { id: baseline, progressDetails: stages } = await progress()
  const propose = (progressDetails: object[]) =>
    office().ask(tech, () => pmProgressApi.scheduleChange(baseline, { pmProjectId: id, progressDetails }))
  // The third one takes the days of the second, which is finished before that is agreed to.
  const moved = { ...fourStages[2], id: stages[2].id, startDate: day('2027-02-01') }
  const last = { ...fourStages[3], id: stages[3].id }
  // The second stage is left out while it is unfinished, so it isn't marked as dropped on purpose.
  // Finished before the change passes, it is put back and then shares days with the third.
  await propose([{ ...fourStages[0], id: stages[0].id }, moved, last])
  const finish = async (at: number) => {
    await office().ask(tech, () =>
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
  // The second stage is finished and the third isn't, so their overlap is still refused. Once the
  // third is finished too, that pair is no longer checked, and the same stages go through.
  expect((await propose(both)).msg).toBe('基准时间格式错误')
  await finish(2)
  expect((await propose(both)).msg).toBe('提交成功')
})
