/*
 * Checks which period is proposed to a writer and which are still accepted as deadlines pass. The
 * tests share one office whose clock only moves forward, and rules saved by one test stay until
 * another replaces them. A usual test saves rules with `members`, sets a time with `at`, and reads
 * the periods of the template, where isFirst marks the one to write now.
 */
import { beforeAll, expect, test } from 'vitest'
import { noticeApi, reportApi } from '~/model/api'
import { boss, reportOffice, tech } from '~/tests/reportOffice'

const { office, at, idOf, templateOf, members, writeFor } = reportOffice('2026-11-02T08:00')
beforeAll(async () => {
  // Tech is named on the 2nd, before the clock moves on, and so already owes the report of the
  // 12th.
  await members(8, [idOf(tech)])
  at('2026-11-13T09:00')
})

test('a late report needs leave; a reminder names its period', async () => {
  const { id } = await templateOf(8)
  const period = new Date('2026-11-12T00:00:00+08:00').getTime()
  const remind = () =>
    office().ask(boss, () => reportApi.remindReport({ reportTemplateId: id, remindUserIds: [idOf(tech)], period }))
  expect((await remind()).msg).toBe('提醒成功')
  const [notice] = (await office().ask(tech, () => noticeApi.querynoticelist({ typeCode: 'NOTICE' }))).data.records
  expect([notice.name, JSON.parse(notice.paramsJSON)]).toEqual([
    '请填写销售业绩（2026-11-12）',
    expect.objectContaining({ reportTemplateId: id, period }),
  ])
  const everybody = office()
    .office.staff.people((await office().ask(boss, () => reportApi.getTemplate(id))).data.organizationId!)
    .map(({ userId }) => userId)
  await members(8, everybody, { allowRepairResult: '0' })
  // The three calls run in this order, so tech's report of today is in before the next reminder.
  expect([(await remind()).msg, (await writeFor(tech, 8, '2026-11-12')).msg, (await writeFor(tech, 8)).msg]).toEqual([
    '已超过汇报截止时间',
    '已超过汇报截止时间',
    '提交成功',
  ])
  const now = await office().ask(boss, () =>
    reportApi.remindReport({ reportTemplateId: id, remindUserIds: [idOf(tech)] }),
  )
  expect(now.msg, 'written since the page was opened').toBe('暂无需要提醒的人员')
})

test('on its first day people write of the last week, but not of yesterday where days have just become weeks', async () => {
  const { id } = await templateOf(1)
  const first = async () =>
    (await office().ask(tech, () => reportApi.getTemplate(id))).data.periods!.find(({ isFirst }) => isFirst)?.reportDate
  at('2026-11-25T10:00')
  await members(1, [idOf(tech)], { repeatInterval: '2', reportEndCurrent: '0', reportEndWeek: '0' })
  expect(await first()).toBeUndefined()
  at('2026-11-30T10:00')
  expect(await first()).toBe('2026-11-23至2026-11-29')
})

test('at night people write of the evening before, if they haven’t', async () => {
  const everybody = [tech, boss].map(idOf)
  await members(8, everybody, {
    allowRepairResult: '1',
    reportEndCurrent: '0',
    reportEndTime: '23:59',
    skipWeekend: '1',
  })
  // This kind is due at 10:00 on the next day, the other at 23:59 on the day itself, which is why
  // they part at 05:00 below.
  await members(10, everybody, { reportEndCurrent: '1', reportEndTime: '10:00' })
  const proposed = async (type: number) => {
    const { id } = await templateOf(type)
    const periods = (await office().ask(tech, () => reportApi.getTemplate(id))).data.periods!
    // The list has to begin with its latest period, and no other entry may equal or pass it.
    expect(periods.slice(1).filter(({ period }) => period >= periods[0].period)).toEqual([])
    return (periods.find(({ isFirst }) => isFirst) ?? periods[0]).reportDate
  }
  const both = async (time: string) => {
    at(time)
    return [await proposed(8), await proposed(10)]
  }
  expect(await both('2026-12-10T23:50')).toEqual(['2026-12-10', '2026-12-10'])
  expect(await both('2026-12-11T00:40')).toEqual(['2026-12-10', '2026-12-10'])
  expect(await both('2026-12-11T05:00')).toEqual(['2026-12-11', '2026-12-10'])
  // Who worked on a Saturday tells of it, though nobody owes that.
  expect(await both('2026-12-13T01:00')).toEqual(['2026-12-12', '2026-12-12'])
  // The clock still stands at 01:00 on Sunday, so once Saturday is written the proposal moves on
  // to Sunday itself.
  expect((await writeFor(tech, 8, new Date('2026-12-12T00:00:00+08:00').getTime())).msg).toBe('提交成功')
  expect(await proposed(8)).toBe('2026-12-13')
  await members(8, everybody, { allowRepairResult: '0' })
  // Without late reports the first kind drops the evening before right after midnight, while the
  // second has until 10:00.
  expect(await both('2026-12-16T00:40'), 'too late for it').toEqual(['2026-12-16', '2026-12-15'])
})

test('on days off and the morning after people write of the last working day, which is due then', async () => {
  const changes = { reportEndCurrent: '1', reportEndTime: '10:00', skipWeekend: '1', skipFestivalAndHoliday: '1' }
  at('2026-12-16T12:00')
  // An earlier test made this template weekly, so the interval is set back to '1'.
  await members(1, [idOf(tech)], { repeatInterval: '1', ...changes })
  const { id } = await templateOf(1)
  const proposed = async (time: string) => {
    at(time)
    const periods = (await office().ask(tech, () => reportApi.getTemplate(id))).data.periods!
    const { reportDate, isInTime } = periods.find(({ isFirst }) => isFirst) ?? periods[0]
    return `${reportDate}${isInTime ? ' in time' : ''}`
  }
  // New Year's Day is a Friday.
  expect(await proposed('2027-01-01T10:30')).toBe('2026-12-31 in time')
  expect(await proposed('2027-01-02T19:00'), 'who worked that day').toBe('2027-01-02')
  // The next working day after Thursday the 31st is Monday the 4th, so the limit is 10:00 on that
  // day. Hence 10:30 on the holiday was in time as well.
  expect(await proposed('2027-01-04T08:50')).toBe('2026-12-31 in time')
  expect((await writeFor(tech, 1, '2026-12-31')).msg).toBe('提交成功')
  expect(await proposed('2027-01-04T08:55'), 'of Sunday, if at all').toBe('2027-01-03')
  // Five minutes past the limit the proposal is Monday's own report.
  expect(await proposed('2027-01-04T10:05')).toBe('2027-01-04')
})
