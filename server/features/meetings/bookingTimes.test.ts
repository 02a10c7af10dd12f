import { expect, test, vi } from 'vitest'
import { applicationApi, meetingApi, noticeApi } from '~/model/api'
import { formatDate, readMoment } from '~/model/rules/dates'
import { bookingOffice, boss, brand, day, head, tech } from '~/tests/bookingOffice'
import { kind } from '../../core/data/records'
import type { Filed } from '../../core/decisions/applicationEffects'

const { office, id, room, apply, decide, mine } = bookingOffice()

test('who is approved first has the room; the next may begin when they end', async () => {
  for (const [who, time] of [
    [tech, '09:00-10:30'],
    [brand, '10:00-11:00'],
    [head, '10:30-11:00'],
  ])
    expect((await apply(who, time)).msg, 'a pending one holds nothing').toBe('提交成功')
  expect((await decide(tech)).code).toBe(0)
  expect((await decide(brand)).msg).toBe('该时段已被周子昂预定，请重新选择')
  expect((await decide(head)).code).toBe(0)
  expect([await mine(tech), await mine(brand), await mine(head)].map(({ length }) => length)).toEqual([1, 0, 1])
  expect((await apply(brand, '09:30-10:00')).msg, 'nor can it be filed any more').toContain('周子昂')
  expect((await decide(brand, 'reject')).code, 'the refused approval left it open').toBe(0)
})

test('who waits for a time hears at once that somebody else has got it, and when it is free again', async () => {
  const told = async (who: string, typeCode = 'NOTICE') =>
    (await office().ask(who, () => noticeApi.querynoticelist({ typeCode }))).data.records.map(({ name }) => name)
  await apply(brand, '14:00-15:00')
  await apply(head, '14:30-15:30')
  await apply(tech, '13:30-14:30')
  const before = await told(head)
  expect((await decide(tech)).code).toBe(0)
  const what = '剧本讨论室 3月5日 周三 14:00-15:00 '
  expect((await told(brand))[0]).toBe(`${what}已被周子昂预定，空出时会通知您，也可撤回后另选时段`)
  expect(await told(head), 'theirs is free').toEqual(before)
  const booking = (await mine(tech)).find(({ meetingStartTime }) => meetingStartTime.includes('13:30'))!
  const times = (from: string, to: string) => ({
    meetingStartTime: `${day} ${from}:00`,
    meetingEndTime: `${day} ${to}:00`,
  })
  const move = (from: string, to: string) =>
    office().ask(tech, () =>
      meetingApi.putschedule(booking.id, { title: '会', partakeUserIds: [id(tech), id(brand)], ...times(from, to) }),
    )
  expect((await move('15:00', '16:00')).code).toBe(0)
  expect([(await told(brand))[0], (await told(head))[0]]).toEqual([
    `${what}已空出，您的预定等待审批`,
    '剧本讨论室 3月5日 周三 14:30-15:30 已被周子昂预定，空出时会通知您，也可撤回后另选时段',
  ])

  for (const ask of [meetingApi.refuseschedule, meetingApi.refuseschedule, meetingApi.deluserschedule])
    await office().ask(brand, () => ask(booking.id))
  const declined = (await told(tech, 'MEETINGROOM')).filter(name => name.includes('不参加会议：会，'))
  expect(declined, 'once').toEqual(['何雨桐不参加会议：会，3月5日 周三 15:00-16:00，剧本讨论室'])
  await office().ask(tech, () => meetingApi.delschedule(booking.id))
  expect((await told(head))[0]).toBe('剧本讨论室 3月5日 周三 14:30-15:30 已空出，您的预定等待审批')
})

test('a room is asked for as it is', async () => {
  await office().ask(boss, () =>
    meetingApi.createmeet({ name: '小间', containNumber: 3, position: '一层', deviceType: '4' }),
  )
  const { id: small } = await room('小间')
  await office().ask(boss, () => meetingApi.disablemeet(small))
  for (const [more, place, msg] of [
    [{ scheduleDate: '2020-01-01' }, undefined, '预定时间已过，请重新选择'],
    [{ pepoleCount: '7' }, undefined, '参会人数超限'],
    [{ meetingRoom: '一号会议室' }, undefined, '会议室信息已变更，请重新选择'],
    [{ scheduleTime: '12:10-13:00' }, undefined, '预定时间填写有误'],
    [{}, '小间', '小间已停用，请重新选择'],
  ] as const)
    expect((await apply(brand, '12:00-13:00', more, place)).msg).toBe(msg)
})

test('a year of weekly meetings may wait for one person; whoever asks without end holds up nobody’s booking', async () => {
  const { store } = office().office
  const records = kind<Filed>(store, 'application')
  expect((await apply(brand, '21:00-21:30')).msg).toBe('提交成功')
  const { id: _, ...own } = records.first({ userId: id(brand) }, '-id')!
  const wait = (many: number) => store.atomic(() => Array.from({ length: many }, () => records.add(own).id))
  const year = wait(52)
  expect((await apply(brand, '21:30-22:00')).msg).toBe('提交成功')
  const others = wait(150)
  expect((await apply(brand, '22:00-22:30')).msg).toBe('待审批的申请过多，请等待审批或撤回后再提交')
  expect((await apply(head, '22:00-22:30')).msg).toBe('提交成功')
  for (const id of [...year, ...others]) records.remove(id)
})

test('what nobody decided until its time was over is taken back', async () => {
  const tomorrow = formatDate(new Date(Date.now() + 86_400_000))
  expect((await apply(brand, '23:00-23:30', { scheduleDate: tomorrow })).code).toBe(0)
  const state = async () =>
    (await office().ask(brand, () => applicationApi.myApplication({ applicationType: 21 }))).data.records[0]
      .status as number
  vi.useFakeTimers({ toFake: ['Date'] })
  try {
    for (const [time, status] of [
      ['23:29:00', 0],
      ['23:30:00', 4],
    ] as const) {
      vi.setSystemTime(readMoment(`${tomorrow} ${time}`))
      await office().office.scheduledJobs.tick()
      expect(await state()).toBe(status)
    }
  } finally {
    vi.useRealTimers()
  }
  expect(
    (await office().ask(brand, () => noticeApi.querynoticelist({ typeCode: 'APPROVAL' }))).data.records[0].name,
  ).toBe('您的会议室预定未能及时审批，已自动撤销')
})
