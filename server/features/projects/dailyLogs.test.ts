import { expect, test, vi } from 'vitest'
import { noticeApi, pmDailyRecordApi } from '~/model/api'
import { decide, projectsOffice } from '~/tests/projectsOffice'

const [boss, tech] = ['13800000001', '13800000003']
const { office, concert } = projectsOffice()

test('whoever agreed to a log that was wrong refuses it until midnight: it counts nothing then', async () => {
  const { id: pmProjectId } = await concert()
  const dates = { startDate: '2001-01-01', endDate: '2001-01-31' }
  const counted = async () =>
    (await office().ask(tech, () => pmDailyRecordApi.getPerformAnalysis(dates))).data as string
  const show = {
    ...{ performName: '灯火', performSponsor: '海澜', rondaCount: '1', seatCount: '900', peopleCount: '700' },
    ...{ performDate: '2001-01-02', businessType: 1, performType: 1 },
  }
  const newest = async (who: string) =>
    (await office().ask(who, () => pmDailyRecordApi.querydailylist({ pageSize: 1 } as object))).data.records[0]
  const log = async () => {
    const body = { pmProjectId, pmDailyRecordType: 1, reportDate: '2001-01-02', dailyRecordPerformDetails: [show] }
    expect((await office().ask(tech, () => pmDailyRecordApi.adddaily(body))).msg).toBe('提交成功')
    const { id, auditProcess } = await newest(boss)
    expect((await office().ask(boss, () => pmDailyRecordApi.passdaily(decide(id, auditProcess.id)))).code).toBe(0)
    return (who: string) =>
      office()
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
  const [told] = (await office().ask(tech, () => noticeApi.querynoticelist({ typeCode: 'DAILYAPPROVAL' }))).data.records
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
