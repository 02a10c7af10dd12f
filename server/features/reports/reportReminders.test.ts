import { beforeAll, expect, test, vi } from 'vitest'
import { noticeApi, reportApi } from '~/model/api'
import { kind } from '~/server/core/data/records'
import { boss, brand, head, reportOffice, tech } from '~/tests/reportOffice'

const { office, at, idOf, templateOf, members, write } = reportOffice()
beforeAll(() => write(tech, 1, { doneWork: '装台', nextPlan: '彩排' }))

test('rules: members, one report a period, a reminder and a summary, each once', async () => {
  const template = await templateOf(1)
  const value: Record<string, string> = { allowMutilpeSubmission: '0', reminderWrite: '1', reportEndTime: '18:00' }
  const reportTemplateRules = [
    ...template.templateRules.map(rule => ({ ...rule, value: value[rule.code] ?? rule.value })),
    { code: 'reminderTime', value: '17:00', name: '提醒时间' },
  ]
  const rules = { reportTemplateRules, members: [{ objectId: idOf(tech) }, { objectId: idOf(brand) }] }
  expect((await office().as(tech)('PUT', `report/template/${template.id}/rule`, rules)).code).toBe(403)
  expect((await office().as(boss)('PUT', `report/template/${template.id}/rule`, rules)).msg).toBe('修改成功')
  expect((await write(tech, 1, { doneWork: '又', nextPlan: '一份' })).msg).toBe('本周期已提交汇报')
  expect((await write(boss, 1, { doneWork: '我', nextPlan: '也' })).msg).toBe('您无需填写该汇报')

  const notices = async (who: string, type: number) =>
    (await office().as(who)('GET', 'message/notice/list?typeCode=NOTICE&pageSize=50')).data.records.filter(
      ({ approvalType }: { approvalType: number }) => approvalType === type,
    )
  const { scheduledJobs, store } = office().office
  await scheduledJobs.tick()
  // Another one that can't be read keeps nobody from hearing of theirs.
  const templates = kind<object>(store, 'report template', ['organizationId reportType'])
  const broken = templates.add({ organizationId: -1, reportType: 1 })
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  for (const time of ['17:00:10', '17:01:10', '18:00:10', '18:01:10']) {
    at(`2026-11-02T${time}`)
    await scheduledJobs.tick()
  }
  expect(logged).toHaveBeenCalled()
  logged.mockRestore()
  templates.remove(broken.id)
  expect([(await notices(brand, 38)).length, (await notices(tech, 38)).length]).toEqual([1, 0])
  expect((await notices(boss, 64)).map(({ name }: { name: string }) => name)).toEqual([
    '日报（2026-11-02）：已提交1人，未提交1人',
  ])
})

test('a day on which nobody wrote is told, too, but of no kind that is seldom written', async () => {
  at('2026-11-03T23:59:10')
  await office().office.scheduledJobs.tick()
  const { records } = (await office().as(boss)('GET', 'message/notice/list?typeCode=NOTICE&pageSize=50')).data
  const names = records
    .map(({ name }: { name: string }) => name)
    .filter((name: string) => name.includes('（2026-11-03）'))
  expect(names).toEqual(['日报（2026-11-03）：已提交0人，未提交2人'])
})

test('who has time until the next evening is reminded of the day that is due', async () => {
  at('2026-11-03T23:59:30')
  await members(5, [idOf(tech)], {
    reportEndCurrent: '1',
    reportEndTime: '18:00',
    reminderWrite: '1',
    reminderTime: '17:00',
  })
  const { scheduledJobs } = office().office
  const waiting = async () =>
    (await office().ask(tech, () => noticeApi.getUnreadMessage({ organizationId: '' } as never))).data.unreadCount
  const tick = async (time: string) => {
    at(`2026-11-04T${time}`)
    await scheduledJobs.tick()
    return waiting()
  }
  await tick('16:59:30')
  const reminded = await tick('17:00:30')
  const sell = async (more = {}) => {
    expect((await write(tech, 5, { dayVolume: '3', daySales: '12.5' }, more)).msg).toBe('提交成功')
    return waiting()
  }
  expect(await sell(), 'today’s is written, yesterday’s still due').toBe(reminded)
  expect(await sell({ period: new Date('2026-11-03T00:00:00+08:00').getTime() })).toBe(reminded - 1)
  await tick('18:00:30')
  const { records } = (await office().as(tech)('GET', 'message/notice/list?typeCode=NOTICE&pageSize=50')).data
  const names = records.map(({ name }: { name: string }) => name).filter((name: string) => name.includes('营业报告'))
  expect(names).toEqual(['请填写营业报告（2026-11-03）'])
})

test('in the morning people write of yesterday while that is due, and who has left is reminded of nothing', async () => {
  const { staff, scheduledJobs, notices } = office().office
  const rules = { repeatInterval: '1', reportEndCurrent: '1', reminderWrite: '1', skipWeekend: '0' }
  await members(5, [idOf(head)], { ...rules, reportEndTime: '18:00' })
  await members(1, [tech, head].map(idOf), { ...rules, reportEndTime: '10:00', reminderTime: '09:00' })
  for (const time of ['11T23:59', '12T00:01', '12T08:59', '12T09:01']) {
    at(`2026-11-${time}`)
    if (time === '12T00:01') staff.endPlace(staff.memberships.first({ userId: idOf(tech) })!)
    await scheduledJobs.tick()
  }
  const [daily, sales] = [await templateOf(1), await templateOf(5)]
  expect.soft(notices.holders(Number(daily.id))).toContain(idOf(head))
  expect.soft(notices.holders(Number(daily.id))).not.toContain(idOf(tech))
  const proposed = async () => {
    const periods = (await office().ask(head, () => reportApi.getTemplate(sales.id))).data.periods!
    return (periods.find(({ isFirst }) => isFirst) ?? periods[0]).reportDate
  }
  expect(await proposed()).toBe('2026-11-11')
  at('2026-11-12T17:00')
  expect(await proposed()).toBe('2026-11-12')
})
