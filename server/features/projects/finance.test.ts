/*
 * Checks how a project's money plan holds together with the stages it pays for, through the same
 * calls that the pages make. `tech` files plans, reports and changes, and `boss` decides them;
 * replies are compared by `msg`, `code` or `data`. Ids tie the steps together: a passed schedule
 * yields the stage ids that plan rows name, and a passed plan yields the row ids that reports and
 * later changes name. So the order of filing and passing inside a test matters, above all where
 * two things wait at once.
 */
import { expect, test } from 'vitest'
import { pmContractApi, pmFinancialApi, pmProgressApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import { day, decide, fourStages, projectsOffice } from '~/tests/projectsOffice'

const [boss, tech] = ['13800000001', '13800000003']
const { office, pass, formOf, concert, progressOf, running, change } = projectsOffice()
/**
 * Taken from the call itself, so the rows built below stop compiling if the shape that
 * `addfinance` accepts changes.
 */
type Plan = Parameters<typeof pmFinancialApi.addfinance>[0]

test('a plan of money follows the stages, and only agreed reports finish a row', async () => {
  const { id: pmProjectId } = await concert()
  const [plan] = (await office().ask(tech, () => pmFinancialApi.queryfinancelist())).data.records
  const detail = (await office().ask(tech, () => pmFinancialApi.financedetail(plan.id))).data
  // Details come back with the stages of a row as JSON text in `projectDatum`, while a change is
  // sent with them as a list in `progressDetails`. Parsing here lets the rows be sent back as they
  // were read.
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
  // The same two rows in reverse order: their stages no longer ascend, so the change is refused
  // before anyone has to decide it.
  expect((await office().ask(tech, () => pmFinancialApi.addfinancechange(plan.id, sent([rows[1], rows[0]])))).msg).toBe(
    '选择项目阶段应依次递增且不可重复！',
  )
  expect(
    (
      await office().ask(tech, () =>
        pmFinancialApi.addfinancechange(plan.id, sent([rows[0], { ...rows[1], progressDetails: [{ id: 1 }] }])),
      )
    ).msg,
  ).toContain('的项目阶段')
  // Leaves out only `rows[0]`, which is finished already. A finished row has to stay in whatever
  // plan follows.
  expect((await office().ask(tech, () => pmFinancialApi.addfinancechange(plan.id, sent(rows.slice(1))))).msg).toBe(
    '已完成的财务基准信息不能删除',
  )
  // This report on `rows[3]` is filed but not passed, so the row does not count as finished and
  // the change below may still merge it away.
  const dropped = { status: 1, content: '演出收入待结' }
  expect((await office().ask(tech, () => pmFinancialApi.addfinancereport(rows[3].id, dropped))).code).toBe(0)
  // One row over the stages of `rows[2]` and `rows[3]`. It spreads `rows[2]`, so it goes on as
  // that row, and `rows[3]` is missing from the plan that is sent.
  const span = {
    ...rows[2],
    projectFund: '99000',
    progressDetails: [...rows[2].progressDetails, ...rows[3].progressDetails],
  }
  expect(
    (
      await office().ask(tech, () =>
        pmFinancialApi.addfinancechange(plan.id, sent([rows[0], rows[1], span], '预算二版')),
      )
    ).code,
  ).toBe(0)
  // Asked between filing and decision: the change to the plan is waiting at this point.
  expect(
    (
      await office().ask(tech, () =>
        pmContractApi.changeapproval({ pmObjectId: plan.id, pmObjectType: 4, auditResult: 0 }),
      )
    ).data,
  ).toBe(true)
  // Hides the helper `change` from the top of the file for the rest of this test; here it is the
  // proposal that waits for `boss`.
  const [change] = (await office().ask(boss, () => pmFinancialApi.queryfinancechangelist())).data.records
  expect(
    (await office().ask(boss, () => pmFinancialApi.passfinancechange(decide(change.id, change.pmAuditProcessVo.id))))
      .code,
  ).toBe(0)
  const now = (await office().ask(tech, () => pmFinancialApi.searchfinancial(pmProjectId))).data!
  // Four rows have become three: the first two keep their states, and the merged one has 99000 and
  // status 0, untouched by the report on the row it swallowed.
  expect(now).toMatchObject([{ status: 2 }, { status: 1 }, { projectFund: 99000, status: 0 }])
  expect(now[2].name).toContain('-')
  // No hyphen here, unlike the name of the merged row: the report is not relabelled with the row
  // that took over its stages.
  expect((await office().ask(boss, () => pmFinancialApi.financereportlist())).data.records[0].financialName).toBe(
    '演出与收尾',
  )
  expect(
    (await office().ask(tech, () => pmFinancialApi.addfinancereport(now[0].id, { status: 1, content: '重新开始' })))
      .msg,
  ).toBe('当前财务基准阶段已完成，请重新选择！')
  // History holds the plan as it was before the passed change: the old name instead of 预算二版, and
  // four rows with 210000 in the last.
  const [version] = (await office().ask(tech, () => pmFinancialApi.financechangehistory(plan.id))).data
  expect(JSON.parse(version.content)).toMatchObject({
    name: plan.name,
    financialDetails: [{}, {}, {}, { projectFund: 210000 }],
  })
})

/**
 * Each row is its first stage, its last stage and its money, with both positions counted from 0
 * and included. Both ways keep the total, 120 + 210 = 330, so a payment counted twice or lost
 * shows up in the sum.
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
// Two ways times two orders make four cases, each with a project of its own.
test.each(ways.flatMap(way => [true, false].map(isPaidFirst => ({ ...way, isPaidFirst }))))(
  'money that is paid while its row is $change counts once, paid first: $isPaidFirst',
  async ({ before, after, isPaidFirst }) => {
    const id = await running(tech, formOf('改造', [boss], { 1: tech }))
    await office().ask(tech, () => pmProgressApi.getPmProgress({ pmProjectId: id, progressDetails: fourStages }))
    await pass(boss, pmProgressApi.getScheduleList, pmProgressApi.schedulePass)
    const { progressDetails: stages } = await progressOf(tech, id)
    // `slice` stops before its end, hence `to + 1`: `[0, 1, '330']` takes stages 0 and 1. Rows
    // beyond the given `ids` get an undefined id and so are sent as new ones.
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
    await office().ask(tech, () => pmFinancialApi.addfinance(plan(before)))
    await pass(boss, pmFinancialApi.queryfinancelist, pmFinancialApi.passfinance)
    const rows = async () => (await office().ask(tech, () => pmFinancialApi.searchfinancial(id))).data!
    const [{ id: paid }] = await rows()
    const [{ id: money }] = (await office().ask(tech, () => pmFinancialApi.queryfinancelist())).data.records
    // Only the first row of the new plan carries the id of an existing one. The change must be
    // filed before the payment is passed, so that both wait together and each was written against
    // the old plan.
    expect((await office().ask(tech, () => pmFinancialApi.addfinancechange(money, plan(after, paid)))).msg).toBe(
      '提交成功',
    )
    await office().ask(tech, () => pmFinancialApi.addfinancereport(paid, { status: 2, content: '结清' }))
    const payment = () => pass(boss, pmFinancialApi.financereportlist, pmFinancialApi.passfinancereport)
    const change = () => pass(boss, pmFinancialApi.queryfinancechangelist, pmFinancialApi.passfinancechange)
    // Whichever is decided second no longer fits what the first one made of the row, and has to be
    // turned down with a text that says why.
    const [first, second, says] = isPaidFirst
      ? [payment, change, '已完成，请核对后重新提交变更']
      : [change, payment, '已变更，请核对后重新汇报']
    // The elements are awaited from left to right, so the first decision is complete before the
    // second one starts.
    expect([await first(), await second()]).toEqual(['审批通过', expect.stringContaining(says)])
    // If the payment went first, the old rows stand; if the change did, the new ones do. Either
    // set adds up to 330.
    expect((await rows()).reduce((sum: number, row: { projectFund: number }) => sum + row.projectFund, 0)).toBe(330)
  },
)

test('a new stage in the place of one that is paid for can be planned', async () => {
  const id = await running(tech, formOf('布展', [boss], { 1: tech }))
  await office().ask(tech, () => pmProgressApi.getPmProgress({ pmProjectId: id, progressDetails: fourStages }))
  await pass(boss, pmProgressApi.getScheduleList, pmProgressApi.schedulePass)
  const progress = () => progressOf(tech, id)
  const { id: baseline, progressDetails: stages } = await progress()
  const plan = (...rows: Plan['financialDetailDtos']) => ({
    pmProjectId: id,
    name: '预算',
    projectId: 1,
    financialDetailDtos: rows,
  })
  // A row for a single stage; `more` comes last, so it can add the id of an existing row.
  const along = (stage: { id: Id }, more = {}) => ({
    projectFund: '10',
    description: '',
    progressDetails: [{ id: stage.id }],
    ...more,
  })
  await office().ask(tech, () => pmFinancialApi.addfinance(plan(along(stages[2]))))
  await pass(boss, pmFinancialApi.queryfinancelist, pmFinancialApi.passfinance)
  const [{ id: paid }] = (await office().ask(tech, () => pmFinancialApi.searchfinancial(id))).data!
  const [{ id: money }] = (await office().ask(tech, () => pmFinancialApi.queryfinancelist())).data.records
  await office().ask(tech, () => pmFinancialApi.addfinancereport(paid, { status: 2, content: '结清' }))
  await pass(boss, pmFinancialApi.financereportlist, pmFinancialApi.passfinancereport)

  // The third stage is sent without an id and so comes in as a new one, while the other three keep
  // theirs. The paid row still points at the stage that was replaced.
  await office().ask(tech, () =>
    pmProgressApi.scheduleChange(baseline, {
      pmProjectId: id,
      progressDetails: fourStages.map((it, at) => (at === 2 ? { ...it, name: '重做' } : { ...it, id: stages[at].id })),
    }),
  )
  await pass(boss, pmProgressApi.getScheduleChangeList, pmProgressApi.scheduleChangePass)
  const now = (await progress()).progressDetails
  const file = async (...rows: Plan['financialDetailDtos']) =>
    (await office().ask(tech, () => pmFinancialApi.addfinancechange(money, plan(...rows)))).msg
  // Keeps its own id and the id of the old stage, though the schedule now has another in that
  // place.
  const done = along(stages[2], { id: paid })
  // The new stage sits third and `now[3]` fourth, so naming the fourth first breaks the order. In
  // the right order, the old stage and its successor in the same place do not count as a repeat.
  expect(await file(done, along(now[3]), along(now[2]))).toBe('选择项目阶段应依次递增且不可重复！')
  expect(await file(done, along(now[2]), along(now[3]))).toBe('提交成功')

  // Everywhere they have the names that they have by now, also in what was written before.
  await change(tech, boss, id, formOf('布展二期', [boss], { 1: tech }))
  const [waiting] = (await office().ask(boss, () => pmFinancialApi.queryfinancechangelist())).data.records
  // The change was filed before the project was renamed, yet its content reads with the new
  // project name.
  expect(JSON.parse(waiting.content)).toMatchObject({ name: '预算', projectName: '布展二期' })
  // Sends the whole schedule with its ids, so the stages stay the same ones and only the fourth
  // gets another name. Returns what the plan's rows are called afterwards.
  const rename = async (name: string) => {
    const renamed = now.map((it, at) => ({
      ...it,
      startDate: day(it.startDate.slice(0, 10)),
      endDate: day(it.endDate.slice(0, 10)),
      name: at === 3 ? name : it.name,
    }))
    await office().ask(tech, () =>
      pmProgressApi.scheduleChange(baseline, { pmProjectId: id, progressDetails: renamed as never }),
    )
    await pass(boss, pmProgressApi.getScheduleChangeList, pmProgressApi.scheduleChangePass)
    return (await office().ask(tech, () => pmFinancialApi.searchfinancial(id))).data!.map(row => row.name)
  }
  // Renames while the change to the plan still waits; once passed, its last row must have this
  // name and not the one from the day of filing.
  await rename('撤展')
  await pass(boss, pmFinancialApi.queryfinancechangelist, pmFinancialApi.passfinancechange)
  const names = (await office().ask(tech, () => pmFinancialApi.searchfinancial(id))).data!.map(row => row.name)
  // `names` was read before the second rename runs. Only the last name differs between the two,
  // and the paid row goes on being called after the stage that was replaced.
  expect([names, await rename('归还')]).toEqual([
    ['阶段3', '重做', '撤展'],
    ['阶段3', '重做', '归还'],
  ])
})

test('a second tour of the same name has money of its own', async () => {
  const id = await running(tech, formOf('两次巡演', [boss], { 1: tech }))
  const [first, tour, last] = [fourStages[0], { ...fourStages[1], name: '巡演' }, fourStages[3]]
  await office().ask(tech, () => pmProgressApi.getPmProgress({ pmProjectId: id, progressDetails: [first, tour, last] }))
  await pass(boss, pmProgressApi.getScheduleList, pmProgressApi.schedulePass)
  const { id: baseline, progressDetails: stages } = await progressOf(tech, id)
  const row = (stage: { id: Id }, more = {}) => ({
    ...{ projectFund: '10', description: '', progressDetails: [{ id: stage.id }] },
    ...more,
  })
  const plan = (...financialDetailDtos: Plan['financialDetailDtos']) => ({
    ...{ pmProjectId: id, name: '预算', projectId: 1, financialDetailDtos },
  })
  await office().ask(tech, () => pmFinancialApi.addfinance(plan(row(stages[1]))))
  await pass(boss, pmFinancialApi.queryfinancelist, pmFinancialApi.passfinance)
  const [{ id: paid }] = (await office().ask(tech, () => pmFinancialApi.searchfinancial(id))).data!
  const [{ id: money }] = (await office().ask(tech, () => pmFinancialApi.queryfinancelist())).data.records
  await office().ask(tech, () => pmFinancialApi.addfinancereport(paid, { status: 2, content: '结清' }))
  await pass(boss, pmFinancialApi.financereportlist, pmFinancialApi.passfinancereport)

  const left = [
    { ...first, id: stages[0].id },
    { ...last, id: stages[2].id },
  ]
  const again = { ...tour, startDate: day('2027-05-01'), endDate: day('2027-05-28') }
  // Two rounds, each passed before the next: the tour first leaves the schedule, then one of the
  // same name comes in without an id, as a stage of its own.
  for (const progressDetails of [left, [...left, again]]) {
    await office().ask(tech, () => pmProgressApi.scheduleChange(baseline, { pmProjectId: id, progressDetails }))
    await pass(boss, pmProgressApi.getScheduleChangeList, pmProgressApi.scheduleChangePass)
  }
  // Third, because it was added after the two stages that were left.
  const second = (await progressOf(tech, id)).progressDetails[2]
  // The paid row names the tour that is gone and the new row the one that came back. Equal names
  // must not make them one stage, or the second would be refused as a repeat.
  const rows = plan(row(stages[1], { id: paid }), row(second))
  expect((await office().ask(tech, () => pmFinancialApi.addfinancechange(money, rows))).msg).toBe('提交成功')
})
