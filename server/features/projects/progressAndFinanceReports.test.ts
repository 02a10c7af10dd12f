/*
 * Runs a change of the stage plan and one of the money plan side by side on one project. Both are
 * proposed first, then rows they drop or alter are finished through reports, and then both are
 * passed. What was finished has to survive whole, and the rest has to follow the changes.
 */
import { expect, test } from 'vitest'
import { pmFinancialApi, pmProgressApi } from '~/model/api'
import { fourStages, projectsOffice, stage } from '~/tests/projectsOffice'

const [boss, tech] = ['13800000001', '13800000003']
const { office, pass, formOf, progressOf, running } = projectsOffice()
type Plan = Parameters<typeof pmFinancialApi.addfinance>[0]

test('a change that waited keeps what was finished meanwhile', async () => {
  const id = await running(tech, formOf('展览', [boss], { 1: tech }))
  await office().ask(tech, () => pmProgressApi.getPmProgress({ pmProjectId: id, progressDetails: fourStages }))
  await pass(boss, pmProgressApi.getScheduleList, pmProgressApi.schedulePass)
  const progress = () => progressOf(tech, id)
  const { id: baseline, progressDetails: stages } = await progress()
  // A money row tied to the stage at that position; `more` can add the id of an existing row,
  // without which it counts as new.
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
  await office().ask(tech, () => pmFinancialApi.addfinance(plan([along(0, '10'), along(1, '20'), along(2, '30')])))
  await pass(boss, pmFinancialApi.queryfinancelist, pmFinancialApi.passfinance)
  const rows = async () => (await office().ask(tech, () => pmFinancialApi.searchfinancial(id))).data!
  const [one, two, three] = await rows()
  const [{ id: money }] = (await office().ask(tech, () => pmFinancialApi.queryfinancelist())).data.records

  // Both changes drop a row, rename or reprice another one and add a new one.
  const kept = (at: number, more = {}) => ({ ...fourStages[at], id: stages[at].id, ...more })
  // Leaves out the second and the fourth stage. The second is finished before this passes and
  // comes back; the fourth isn't, and goes.
  expect(
    (
      await office().ask(tech, () =>
        pmProgressApi.scheduleChange(baseline, {
          pmProjectId: id,
          progressDetails: [kept(0), kept(2, { name: '改名' }), stage('新增', '2027-05-01', '2027-05-28')],
        }),
      )
    ).msg,
  ).toBe('提交成功')
  // Reprices the first row to 11 and the third to 33, leaves the second out and adds one of 40.
  expect(
    (
      await office().ask(tech, () =>
        pmFinancialApi.addfinancechange(
          money,
          plan([along(0, '11', { id: one.id }), along(2, '33', { id: three.id }), along(3, '40')]),
        ),
      )
    ).msg,
  ).toBe('提交成功')
  // Status 1 isn't finished, so this row keeps its new status and still takes the new price.
  await office().ask(tech, () => pmFinancialApi.addfinancereport(one.id, { status: 1, content: '已付定金' }))
  await pass(boss, pmFinancialApi.financereportlist, pmFinancialApi.passfinancereport)
  for (const at of [1, 2]) {
    await office().ask(tech, () =>
      pmProgressApi.scheduleReport(stages[at].id, {
        progressDetailStatus: 2,
        content: '完成',
        attachments: [],
      }),
    )
    await pass(boss, pmProgressApi.getScheduleReportList, pmProgressApi.scheduleReportPass)
    await office().ask(tech, () =>
      pmFinancialApi.addfinancereport([one, two, three][at].id, { status: 2, content: '结清' }),
    )
    await pass(boss, pmFinancialApi.financereportlist, pmFinancialApi.passfinancereport)
  }
  expect(await pass(boss, pmProgressApi.getScheduleChangeList, pmProgressApi.scheduleChangePass)).toBe('审批通过')
  expect(await pass(boss, pmFinancialApi.queryfinancechangelist, pmFinancialApi.passfinancechange)).toBe('审批通过')

  const now = (await progress()).progressDetails as typeof stages
  // “改名” is lost, because the third stage was finished before its new name was agreed.
  expect(now.map(({ name, status, orderNumber }) => [name, status, orderNumber])).toEqual([
    ['阶段1', 0, 1],
    ['阶段2', 2, 2],
    ['阶段3', 2, 3],
    ['新增', 0, 4],
  ])
  // The 11 is taken over with status 1. The dropped 20 is back in its place, and the third row
  // stays at 30 instead of 33.
  expect((await rows()).map(({ projectFund, status }) => [projectFund, status])).toEqual([
    [11, 1],
    [20, 2],
    [30, 2],
    [40, 0],
  ])
  const about = (await office().ask(tech, () => pmFinancialApi.financereportlist())).data.records.find(
    ({ content }) => content === '已付定金',
  )!
  // The report still tells of 10, the amount when it was filed, though the row says 11 by now.
  expect(about.financialDetails).toMatchObject([{ projectFund: 10 }])
})
