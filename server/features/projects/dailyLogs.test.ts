import { afterEach, expect, test, vi } from 'vitest'
import { noticeApi, pmDailyRecordApi, pmProjectApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import { states } from '~/model/rules/projectOptions'
import { decide, decisionOn, projectsOffice } from '~/tests/projectsOffice'

const [boss, clerk, tech, brand] = ['13800000001', '13800000002', '13800000003', '13800000004']
const { office, formOf, running, pass } = projectsOffice()
afterEach(() => void vi.useRealTimers())

const day = '2001-01-02'
const show = (peopleCount: string, more: object = {}) => ({
  ...{ performName: '灯火', performSponsor: '海澜', rondaCount: '1', seatCount: '900', peopleCount },
  ...{ performDate: day, businessType: 1, performType: 1, showTotal: 1, peopleTotal: Number(peopleCount), ...more },
})
const counted = async (on = day) => {
  const dates = { startDate: on, endDate: on }
  const { data } = await office().ask(tech, () => pmDailyRecordApi.getPerformAnalysis(dates))
  return /、(\d+场).*?观众(\d+)人次/.exec(String(data))?.slice(1).join(' ')
}
const newest = async (who: string) =>
  (await office().ask(who, () => pmDailyRecordApi.querydailylist({ pageSize: 1 } as object))).data.records[0]
const file = async (pmProjectId: Id, ...dailyRecordPerformDetails: ReturnType<typeof show>[]) => {
  const body = { pmProjectId, pmDailyRecordType: 1, reportDate: day, dailyRecordPerformDetails }
  const { msg } = await office().ask(tech, () => pmDailyRecordApi.adddaily(body))
  const { id, auditProcess } = await newest(boss)
  const refuse = async (who: string) =>
    (await office().ask(who, () => pmDailyRecordApi.rejectdaily(decide(id, auditProcess.id, '日期有误')))).msg
  return { msg, refuse }
}

test('whoever decides on logs refuses one that was wrong as long as its project runs: it counts nothing then', async () => {
  const form = formOf('灯火', [boss], { 1: tech })
  const id = await running(tech, form)
  const log = async () => {
    const { refuse } = await file(id, show('700'))
    expect(await pass(boss, pmDailyRecordApi.querydailylist, pmDailyRecordApi.passdaily)).toBe('审批通过')
    return refuse
  }
  const change = async (leader: string, changes: object) => {
    const proposal = () => pmProjectApi.projectChange(id, { ...form, status: states.running, ...changes })
    expect((await office().ask(tech, proposal)).msg).toBe('提交成功')
    const { records } = (await office().ask(leader, () => pmProjectApi.projectChangeList())).data
    expect((await office().ask(leader, () => pmProjectApi.projectChangePass(decisionOn(records[0])))).code).toBe(0)
  }
  const mayRefuse = async (who: string) => (await newest(who)).mayRefuse

  const refuse = await log()
  expect(await counted()).toBe('1场 700')
  // When the month is added up.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 20 * 86_400_000 })
  expect([await mayRefuse(boss), await mayRefuse(tech)]).toEqual([true, undefined])
  expect(await refuse(tech)).not.toBe('审批驳回')
  expect(await refuse(boss)).toBe('审批驳回')
  expect(await counted()).toBeUndefined()
  expect([await newest(tech), await refuse(boss)]).toMatchObject([{ auditResult: 2 }, '该申请已处理'])
  const [told] = (await office().ask(tech, () => noticeApi.querynoticelist({ typeCode: 'DAILYAPPROVAL' }))).data.records
  expect(told.name).toBe('灯火：1月2日的日志被驳回')

  const others = await log()
  const leaders = formOf('', [brand], {}).projectLeaders
  await change(boss, { projectLeaders: leaders })
  expect(await others(boss), 'others lead it by now').toBe('该申请已处理')
  expect(await newest(brand)).toMatchObject({ mayRefuse: true, isAuditUser: true })
  expect(await others(brand)).toBe('审批驳回')

  const { refuse: late } = await file(id, show('700'))
  expect(await pass(brand, pmDailyRecordApi.querydailylist, pmDailyRecordApi.passdaily)).toBe('审批通过')
  await change(brand, { projectLeaders: leaders, status: states.closed })
  expect([await mayRefuse(brand), await late(brand)]).toEqual([undefined, '该申请已处理'])
  expect(await counted()).toBe('1场 700')
})

test('shows that are logged apart count each, and a correction in the place of what was wrong', async () => {
  const id = await running(clerk, formOf('双场', [boss], { 1: tech }))
  const performDate = '2001-02-03'
  const told = async () => {
    const asked = { pmProjectIds: [id], startDate: performDate, endDate: performDate }
    return (await office().ask(tech, () => pmDailyRecordApi.getPerformList(asked))).data.records
  }
  const idOf = async (people: string) => (await told()).find(({ peopleCount }) => peopleCount === people)!.id!

  await file(id, show('700', { performDate }))
  await file(id, show('6500', { performDate }))
  expect(await counted(performDate), 'matinee and evening').toBe('2场 7200')
  const wrong = await idOf('6500')
  const first = await file(id, show('560', { performDate, corrects: wrong, performName: '《灯火》' }))
  expect(await counted(performDate)).toBe('2场 1260')
  expect((await file(id, show('650', { performDate, corrects: wrong }))).msg, 'somebody else was first').toContain(
    '已更正',
  )
  const second = await file(id, show('650', { performDate, corrects: await idOf('560') }))
  expect(await counted(performDate)).toBe('2场 1350')
  expect((await told()).map(({ peopleCount }) => peopleCount)).toEqual(['700', '650'])
  expect(await first.refuse(boss)).toBe('审批驳回')
  expect(await counted(performDate), 'what it had put right stays so').toBe('2场 1350')
  expect(await second.refuse(boss)).toBe('审批驳回')
  expect(await counted(performDate), 'without a correction it stands again').toBe('2场 7200')
})

test('one log puts shows of several days right', async () => {
  const id = await running(clerk, formOf('巡演', [boss], { 1: tech }))
  const [startDate, endDate] = ['2001-05-06', '2001-05-07']
  await file(id, show('7000', { performDate: startDate }), show('8000', { performDate: endDate }))
  const asked = { pmProjectIds: [id], startDate, endDate }
  const wrong = (await office().ask(tech, () => pmDailyRecordApi.getPerformList(asked))).data.records
  await file(id, ...wrong.map(({ id: corrects, performDate }) => show('700', { performDate, corrects })))
  expect([await counted(startDate), await counted(endDate)]).toEqual(['1场 700', '1场 700'])
})

test('phones with an earlier version ask nobody: there a second log puts the first one right', async () => {
  const id = await running(clerk, formOf('旧机', [boss], { 1: tech }))
  const performDate = '2001-03-04'
  const unasked = { performDate, showTotal: undefined, peopleTotal: undefined }
  await file(id, show('7000', unasked))
  await file(id, show('700', unasked))
  expect(await counted(performDate)).toBe('1场 700')
})
