import { beforeAll, expect, test, vi } from 'vitest'
import { meetingApi, noticeApi } from '~/model/api'
import type { BookingDetail } from '~/model/records/meetings'
import { bookingOffice, boss, brand, day, head, other, tech } from '~/tests/bookingOffice'
import { kind } from '../../core/data/records'
import { codes } from '../../core/refusal'
import type { Booking } from './storedBookings'

const { office, id, apply, decide, mine } = bookingOffice()
const detail = async (who: string, booking: number) =>
  (await office().ask(who, () => meetingApi.scheduledetail(booking))).data as BookingDetail | null
beforeAll(async () => {
  for (const [who, time] of [
    [tech, '09:00-10:30'],
    [head, '10:30-11:00'],
  ]) {
    await apply(who, time)
    await decide(who)
  }
})

test('a booking changes by its organizer alone, keeps what is left out, and stays off the others’ times', async () => {
  const [booking] = await mine(tech)
  const times = (from: string, to: string) => ({
    meetingStartTime: `${day} ${from}:00`,
    meetingEndTime: `${day} ${to}:00`,
  })
  const change = (who: string, body: object) =>
    office().ask(who, () =>
      meetingApi.putschedule(booking.id, {
        title: '碰头会',
        partakeUserIds: [id(tech), id(brand)],
        roomId: booking.id,
        ...body,
      }),
    )
  expect((await change(tech, { ...times('08:30', '10:30'), location: '二层', description: '带图纸' })).msg).toBe(
    '修改会议成功！',
  )
  const opened = { title: '碰头会', partakeUserIds: [id(tech), id(brand)], ...times('09:00', '10:30') }
  expect((await change(tech, { ...opened, opened })).code, 'a form opened before it was moved').toBe(0)
  const late = await change(tech, { ...opened, ...times('09:30', '10:30'), opened })
  expect([late.code, late.data], 'one that moves it, too').toMatchObject([
    codes.changed,
    { clashes: ['meetingStartTime'], now: times('08:30', '10:30') },
  ])
  expect(await detail(brand, booking.id)).toMatchObject({
    ...times('08:30', '10:30'),
    title: '碰头会',
    location: '二层',
    description: '带图纸',
    roomName: '剧本讨论室',
    status: 1,
    ifSelfCreate: 0,
  })
  expect((await change(tech, times('08:30', '11:00'))).msg).toBe('该时段已被林晓雯预定，请重新选择')
  expect((await change(tech, times('10:30', '10:30'))).msg).toBe('会议开始时间需小于结束时间！')
  expect((await change(brand, {})).code, 'a participant').toBe(403)
  expect(await detail(head, booking.id), 'whoever takes no part').toBeNull()

  const answer = (who: string, how: string) => office().as(who)('PUT', `meeting/room/schedule/${how}/${booking.id}`)
  const touch = vi.spyOn(office().office.notices, 'touch')
  expect((await answer(brand, 'accepted')).code).toBe(0)
  expect(touch.mock.calls.flat(), 'the organizer, even without a notice of it').toContain(id(tech))
  touch.mockRestore()
  await office().ask(tech, () => meetingApi.putscheduleuser(booking.id, [id(brand), id(boss)]))
  const people = async () => {
    const found = (await office().ask(tech, () => meetingApi.queryscheduleuser(booking.id))).data as {
      userId: number
      status: number
    }[]
    return found.map(({ userId, status }) => [userId, status])
  }
  expect(await people(), 'those who stay keep their answers').toEqual([
    [id(tech), 0],
    [id(brand), 0],
    [id(boss), 1],
  ])
  expect((await change(tech, times('08:00', '09:00'))).code).toBe(0)
  const asked = [
    [id(tech), 0],
    [id(brand), 1],
  ]
  expect(await people(), 'and are asked again when it begins at another time').toEqual(asked)
  const news = async () =>
    (await office().ask(brand, () => noticeApi.querynoticelist({ typeCode: 'ITINERARY' }))).data.records[0].name
  expect(await news()).toContain('会议时间有变更，请重新确认：')
  expect((await change(tech, times('08:30', '10:30'))).code).toBe(0)
  expect(await people(), 'but not when that was a slip').toEqual([
    [id(tech), 0],
    [id(brand), 0],
  ])
  expect(await news()).toContain('会议时间有变更：')
  const invite = (...guests: string[]) =>
    office().ask(tech, () => meetingApi.putscheduleuser(booking.id, guests.map(id)))
  await invite()
  await invite(brand)
  expect((await people()).at(-1), 'left out by mistake, and named again').toEqual([id(brand), 0])
  expect((await change(tech, times('08:00', '09:00'))).code).toBe(0)
  expect(await people()).toEqual(asked)
  const [told] = (await office().ask(boss, () => noticeApi.querynoticelist({ typeCode: 'ITINERARY' }))).data
    .records as {
    name: string
    paramsJSON: string
  }[]
  expect([told.name, JSON.parse(told.paramsJSON)], 'whoever is left out hears of it').toMatchObject([
    '周子昂取消了您的参会邀请：碰头会，3月5日 周三 8:00-9:00，剧本讨论室 二层',
    { isCancelled: true },
  ])
  await office().ask(brand, () => meetingApi.deluserschedule(booking.id))
  expect(await detail(brand, booking.id)).toBeNull()
  expect((await answer(brand, 'accepted')).code).not.toBe(0)
})

test('of one’s plans stands first what comes next, then what is over, the latest first', async () => {
  const bookings = kind<Booking>(office().office.store, 'meeting room booking')
  const [some] = bookings.find()
  for (const { id } of bookings.find()) bookings.remove(id)
  const days = ['2040-01-02', '2020-01-02', '2040-01-03', '2020-01-03']
  for (const [at, day] of days.entries())
    bookings.add({
      ...some,
      // Two are their own, to two they are invited.
      userId: id(at < 2 ? other : boss),
      participants: [{ userId: id(other), status: 0 }],
      meetingStartTime: `${day} 09:00:00`,
      meetingEndTime: `${day} 10:00:00`,
    })
  const page = async (pageNumber: number) => {
    const { data } = await office().ask(other, () => meetingApi.queryschedule({ pageSize: 3, pageNumber } as object))
    return [data.total, ...data.records.map(({ meetingStartTime }) => meetingStartTime.slice(0, 10))]
  }
  expect([await page(1), await page(2)]).toEqual([
    [4, '2040-01-02', '2040-01-03', '2020-01-03'],
    [4, '2020-01-02'],
  ])
})
