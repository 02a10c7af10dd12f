import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { applicationApi, meetingApi, noticeApi } from '~/model/api'
import type { BookingDetail, MeetingRoom } from '~/model/records/meetings'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { formatDate, readMoment } from '~/model/rules/dates'
import { paramsOf } from '~/model/rules/templateFields'
import { openLine } from '~/tests/line'
import { openTestOffice } from '~/tests/office'
import { kind } from '../../core/data/records'
import { codes } from '../../core/refusal'
import type { Booking } from './storedBookings'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice({ scenes: true })))
afterAll(() => office.close())

const [boss, head, tech, brand, other] = ['13800000001', '13800000002', '13800000003', '13800000004', '13900000022']
const id = (mobile: string) => office.account(mobile).id
const day = '2031-03-05'
const room = async (name: string) =>
  ((await office.ask(boss, () => meetingApi.getmeetList())).data as MeetingRoom[]).find(room => room.name === name)!

const apply = async (who: string, time: string, more: object = {}, place = '剧本讨论室') => {
  const { id: meetingRoomId, name } = await room(place)
  const params = paramsOf(fieldsOf(kindOf(21)!), {
    meetingRoom: name,
    scheduleDate: day,
    scheduleTime: time,
    pepoleCount: '4',
    ...more,
  })
  return office.ask(who, () =>
    applicationApi.submit({
      applicationType: 21,
      params,
      auditUser: [{ id: id(boss) }],
      meetingRoomId,
    }),
  )
}
const decide = async (who: string, how = 'pass') => {
  const waiting = (await office.ask(boss, () => applicationApi.audit({ result: '0,3', applicationType: 21 }))).data
    .records as { id: number; userId: number }[]
  return office.as(boss)('PUT', `audit/${how}`, { applicationId: waiting.find(({ userId }) => userId === id(who))!.id })
}
const mine = async (who: string) => {
  const records = (await office.ask(who, () => meetingApi.queryschedule({ pageSize: 50 }))).data
    .records as BookingDetail[]
  return records.filter(({ meetingStartTime }) => meetingStartTime.startsWith(day))
}
const detail = async (who: string, booking: number) =>
  (await office.ask(who, () => meetingApi.scheduledetail(booking))).data as BookingDetail | null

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

test('a room is asked for as it is', async () => {
  await office.ask(boss, () =>
    meetingApi.createmeet({ name: '小间', containNumber: 3, position: '一层', deviceType: '4' }),
  )
  const { id: small } = await room('小间')
  await office.ask(boss, () => meetingApi.disablemeet(small))
  for (const [more, place, msg] of [
    [{ scheduleDate: '2020-01-01' }, undefined, '预定时间已过，请重新选择'],
    [{ pepoleCount: '7' }, undefined, '参会人数超限'],
    [{ meetingRoom: '一号会议室' }, undefined, '会议室信息已变更，请重新选择'],
    [{ scheduleTime: '12:10-13:00' }, undefined, '预定时间填写有误'],
    [{}, '小间', '小间已停用，请重新选择'],
  ] as const)
    expect((await apply(brand, '12:00-13:00', more, place)).msg).toBe(msg)
})

test('a booking changes by its organizer alone, keeps what is left out, and stays off the others’ times', async () => {
  const [booking] = await mine(tech)
  const times = (from: string, to: string) => ({
    meetingStartTime: `${day} ${from}:00`,
    meetingEndTime: `${day} ${to}:00`,
  })
  const change = (who: string, body: object) =>
    office.ask(who, () =>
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

  const answer = (who: string, how: string) => office.as(who)('PUT', `meeting/room/schedule/${how}/${booking.id}`)
  const touch = vi.spyOn(office.office.notices, 'touch')
  expect((await answer(brand, 'accepted')).code).toBe(0)
  expect(touch.mock.calls.flat(), 'the organizer, even without a notice of it').toContain(id(tech))
  touch.mockRestore()
  await office.ask(tech, () => meetingApi.putscheduleuser(booking.id, [id(brand), id(boss)]))
  const people = async () => {
    const found = (await office.ask(tech, () => meetingApi.queryscheduleuser(booking.id))).data as {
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
    (await office.ask(brand, () => noticeApi.querynoticelist({ typeCode: 'ITINERARY' }))).data.records[0].name
  expect(await news()).toContain('会议时间有变更，请重新确认：')
  expect((await change(tech, times('08:30', '10:30'))).code).toBe(0)
  expect(await people(), 'but not when that was a slip').toEqual([
    [id(tech), 0],
    [id(brand), 0],
  ])
  expect(await news()).toContain('会议时间有变更：')
  const invite = (...guests: string[]) => office.ask(tech, () => meetingApi.putscheduleuser(booking.id, guests.map(id)))
  await invite()
  await invite(brand)
  expect((await people()).at(-1), 'left out by mistake, and named again').toEqual([id(brand), 0])
  expect((await change(tech, times('08:00', '09:00'))).code).toBe(0)
  expect(await people()).toEqual(asked)
  const [told] = (await office.ask(boss, () => noticeApi.querynoticelist({ typeCode: 'ITINERARY' }))).data.records as {
    name: string
    paramsJSON: string
  }[]
  expect([told.name, JSON.parse(told.paramsJSON)], 'whoever is left out hears of it').toMatchObject([
    '周子昂取消了您的参会邀请：碰头会，3月5日 周三 8:00-9:00，剧本讨论室 二层',
    { isCancelled: true },
  ])
  await office.ask(brand, () => meetingApi.deluserschedule(booking.id))
  expect(await detail(brand, booking.id)).toBeNull()
  expect((await answer(brand, 'accepted')).code).not.toBe(0)
})

test('of one’s plans stands first what comes next, then what is over, the latest first', async () => {
  const bookings = kind<Booking>(office.office.store, 'meeting room booking')
  const [some] = bookings.find()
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
    const { data } = await office.ask(other, () => meetingApi.queryschedule({ pageSize: 3, pageNumber } as object))
    return [data.total, ...data.records.map(({ meetingStartTime }) => meetingStartTime.slice(0, 10))]
  }
  expect([await page(1), await page(2)]).toEqual([
    [4, '2040-01-02', '2040-01-03', '2020-01-03'],
    [4, '2020-01-02'],
  ])
})

test('what nobody decided until its time was over is taken back', async () => {
  const tomorrow = formatDate(new Date(Date.now() + 86_400_000))
  expect((await apply(brand, '23:00-23:30', { scheduleDate: tomorrow })).code).toBe(0)
  const state = async () =>
    (await office.ask(brand, () => applicationApi.myApplication({ applicationType: 21 }))).data.records[0]
      .status as number
  vi.useFakeTimers({ toFake: ['Date'] })
  try {
    for (const [time, status] of [
      ['23:29:00', 0],
      ['23:30:00', 4],
    ] as const) {
      vi.setSystemTime(readMoment(`${tomorrow} ${time}`))
      await office.office.scheduledJobs.tick()
      expect(await state()).toBe(status)
    }
  } finally {
    vi.useRealTimers()
  }
  expect(
    (await office.ask(brand, () => noticeApi.querynoticelist({ typeCode: 'APPROVAL' }))).data.records[0].name,
  ).toBe('您的会议室预定未能及时审批，已自动撤销')
})

test('a room takes as many as it has seats; a closed one keeps its meetings, tells their bookers and gets no new times', async () => {
  const { staff } = office.office
  const people = [
    id(tech),
    ...staff
      .people(staff.organizationsOf(id(tech))[0].id)
      .map(({ userId }) => userId)
      .filter(other => other !== id(tech)),
  ].slice(0, 7)
  await apply(tech, '18:00-18:30')
  await decide(tech)
  const booking = (await mine(tech)).find(({ meetingStartTime }) => meetingStartTime.includes('18:00'))!
  const invite = async (some: number[]) =>
    (await office.ask(tech, () => meetingApi.putscheduleuser(booking.id, some))).msg
  expect(await invite(people)).toBe('参会人数超限，剧本讨论室最多容纳6人')
  expect(await invite(people.slice(1, 6))).toBe('修改参会人成功！')

  const { id: roomId } = await room('剧本讨论室')
  const guest = staff.accounts.get(people[1])!.mobile
  const told = async () =>
    Promise.all(
      [
        [tech, 'MEETINGROOM'],
        [guest, 'ITINERARY'],
      ].map(async ([who, typeCode]) => {
        const { records } = (await office.ask(who, () => noticeApi.querynoticelist({ typeCode }))).data
        const { name, paramsJSON } = records.find(({ linkId }) => linkId === booking.id)!
        const { roomName, location } = JSON.parse(paramsJSON) as BookingDetail
        return [name.replace('：周子昂预定的会议室，3月5日 周三 18:00-18:30', ' …'), roomName, location]
      }),
    )
  const change = (body: object) =>
    office.ask(tech, () =>
      meetingApi.putschedule(booking.id, {
        title: booking.title,
        partakeUserIds: people.slice(1, 6),
        meetingStartTime: `${day} 18:00:00`,
        meetingEndTime: `${day} 18:30:00`,
        ...body,
      }),
    )
  const move = () =>
    change({ partakeUserIds: [id(tech)], meetingStartTime: `${day} 18:30:00`, meetingEndTime: `${day} 19:00:00` })
  await apply(brand, '20:00-20:30')
  await office.ask(boss, () => meetingApi.disablemeet(roomId))
  expect((await office.ask(brand, () => noticeApi.querynoticelist({ typeCode: 'NOTICE' }))).data.records[0].name).toBe(
    '剧本讨论室已停用，请撤回待审批的预定，另选会议室',
  )
  const closed = '剧本讨论室（已停用）'
  expect(await told()).toEqual([
    ['剧本讨论室已停用，请为会议另选地点 …', closed, '待定'],
    ['会议地点待定 …', closed, '待定'],
  ])
  expect((await move()).msg).toBe('剧本讨论室已停用，请取消预定后另选会议室')
  expect((await change({ location: '四楼会客室' })).code).toBe(0)
  const elsewhere = ['会议地点有变更 …，四楼会客室', '', '四楼会客室']
  expect((await told())[1]).toEqual(elsewhere)
  await office.ask(boss, () => meetingApi.enablemeet(roomId))
  expect((await told())[1], 'it has another place by now').toEqual(elsewhere)
  expect((await change({ location: '' })).code).toBe(0)
  expect((await told())[1], 'and may come back').toEqual(['会议地点有变更 …，剧本讨论室', '剧本讨论室', ''])
  expect((await move()).msg).toBe('修改会议成功！')
})

test('a room that was deleted by mistake comes back with the meetings that still need it', async () => {
  const name = '贵宾接待室'
  const { id: roomId, containNumber, position, deviceType } = await room(name)
  const times = ['12:30-13:00', '13:30-14:00']
  for (const time of times) {
    await apply(tech, time, {}, name)
    await decide(tech)
  }
  await apply(brand, '15:00-15:30', {}, name)
  await office.ask(boss, () => meetingApi.delmeet(roomId))
  const [early, late] = times.map(async start =>
    (await mine(tech)).find(({ meetingStartTime }) => meetingStartTime.includes(start.slice(0, 5))),
  )
  const body = { title: '碰头会', partakeUserIds: [id(tech)], location: '咖啡厅' }
  const moved = (await late)!.id
  expect((await office.ask(tech, () => meetingApi.putschedule(moved, body))).msg).toBe('修改会议成功！')

  await office.ask(boss, () => meetingApi.createmeet({ name, containNumber, position, deviceType }))
  expect((await room(name)).id).toBe(roomId)
  const told = (await office.ask(tech, () => noticeApi.querynoticelist({ typeCode: 'MEETINGROOM' }))).data.records
  const said = (linkId: number) => told.find(notice => notice.linkId === linkId)!.name
  expect([said((await early)!.id), said(moved)]).toEqual([
    `${name}恢复使用，会议照常进行：周子昂预定的会议室，3月5日 周三 12:30-13:00，${name}`,
    `${name}已停用，请为会议另选地点：周子昂预定的会议室，3月5日 周三 13:30-14:00`,
  ])
  const { data } = await office.ask(boss, () => applicationApi.audit({ result: '0,3', applicationType: 21 }))
  const waiting = data.records.find(({ meetingRoomId }) => meetingRoomId === roomId)!
  const agreed = await office.ask(boss, () => applicationApi.auditPass({ applicationId: Number(waiting.id) }))
  expect(agreed.msg, 'what waited for it can be agreed to').toBe('审批通过')
  expect((await apply(brand, times[0], {}, name)).msg).toContain('已被周子昂预定')
  expect((await apply(brand, times[1], {}, name)).msg, 'who has found another place leaves it to others').toBe(
    '提交成功',
  )
  await decide(brand)
  const back = office.ask(tech, () => meetingApi.putschedule(moved, { ...body, location: '老地方' }))
  expect((await back).msg).toContain('已被何雨桐预定')
})

test('whoever has declined leaves their seat to others, also where the meeting is moved at once; invited anew, they are asked anew', async () => {
  const { staff } = office.office
  const colleagues = staff.people(staff.organizationsOf(id(tech))[0].id).filter(({ userId }) => userId !== id(tech))
  const guests = colleagues.slice(0, 6).map(({ userId }) => userId)
  await apply(tech, '16:00-16:30')
  await decide(tech)
  const { id: booking, title } = (await mine(tech)).find(({ meetingStartTime }) => meetingStartTime.includes('16:00'))!
  const invite = (some: number[]) => office.ask(tech, () => meetingApi.putscheduleuser(booking, some))
  const decline = () => office.ask(staff.accounts.get(guests[0])!.mobile, () => meetingApi.refuseschedule(booking))
  await invite(guests.slice(0, 5))
  await decline()
  await invite(guests.slice(1, 5))
  await invite(guests.slice(0, 5))
  const { data: people } = await office.ask(tech, () => meetingApi.queryscheduleuser(booking))
  expect(people.find(({ userId }) => userId === guests[0])).toMatchObject({ status: 1 })
  await decline()
  const times = { meetingStartTime: `${day} 16:30:00`, meetingEndTime: `${day} 17:00:00` }
  const moved = office.ask(tech, () => meetingApi.putschedule(booking, { title, partakeUserIds: guests, ...times }))
  expect((await moved).msg).toBe('修改会议成功！')
})

test('rooms are their organization’s, and its managers’ to change', async () => {
  const { id: found } = await room('一号会议室')
  const body = { name: '密室', containNumber: 3, position: '地下', deviceType: '1' }
  for (const who of [tech, other]) {
    expect((await office.ask(who, () => meetingApi.putmeet(found, body))).code).toBe(403)
    expect((await office.ask(who, () => meetingApi.delmeet(found))).code).toBe(403)
    expect(
      (
        await office.ask(who, () =>
          meetingApi.createmeet({
            ...body,
            organizationId: office.office.staff.organizationsOf(id(boss))[0].id,
          }),
        )
      ).code,
    ).toBe(403)
  }
  expect((await office.ask(other, () => meetingApi.meetdetail(found))).code).toBe(403)
  expect((await office.ask(boss, () => meetingApi.createmeet({ ...body, containNumber: '三' }))).msg).toBe(
    '请输入正确的容纳人数',
  )
})

test('an invitation is answered once, while it holds', async () => {
  const send = (body: object) =>
    office.ask(head, () =>
      meetingApi.addInvitation({
        meetingName: '试讲',
        meetingAddress: '小厅',
        startTime: Date.parse(day),
        endTime: Date.parse(day) + 3_600_000,
        userBaseVos: [{ id: id(tech) }, { id: id(brand) }],
        ...body,
      }),
    )
  expect((await send({ endTime: Date.parse(day) })).msg).toBe('开始时间必须小于结束时间')
  expect((await send({ startTime: Date.now() - 7_200_000, endTime: Date.now() - 3_600_000 })).msg).toBe(
    '会议时间已过，请重新选择',
  )
  const listen = async (who: string) => {
    const heard: string[] = []
    const line = await openLine(office.address, said => said.say === 'changed' && heard.push(...said.what))
    const token = office.office.im.tokens.issue(id(who), 'phone', 1)
    await line.ask('hello', { token, clientId: 'phone', platform: 1, position: 0, records: 0 })
    return heard
  }
  const [inviter, invited] = [await listen(head), await listen(brand)]
  expect((await send({})).msg).toBe('会议邀请成功')
  await vi.waitFor(() => expect(invited).toEqual(['notices']))
  inviter.splice(0)
  const [{ id: meetingInvitationId }] = (await office.ask(head, () => meetingApi.myInvitation())).data.records as {
    id: number
  }[]
  const put = (who: string, how: string, reason = '') =>
    office.as(who)('PUT', `meeting/${how}`, { meetingInvitationId, reason })
  expect((await put(tech, 'refuse')).msg).toBe('理由不能为空')
  expect((await put(tech, 'refuse', '出差')).code).toBe(0)
  await vi.waitFor(() => expect(inviter, 'who has no notice of it').toEqual(['notices']))
  expect(invited, 'thousands may be: they hear nothing of each other').toHaveLength(1)
  expect((await put(tech, 'pass')).msg).toBe('您已答复过该会议邀请')
  expect((await put(boss, 'pass')).code, 'not invited').toBe(403)
  expect((await office.ask(tech, () => meetingApi.invitationRevoke(meetingInvitationId))).code).toBe(403)
  expect((await office.ask(head, () => meetingApi.invitationRevoke(meetingInvitationId))).code).toBe(0)
  expect((await put(brand, 'pass')).msg).toBe('会议已撤销')
  expect((await office.ask(tech, () => meetingApi.invitationDetail(meetingInvitationId))).data).toMatchObject({
    status: 0,
    invitationUserStatus: 3,
    reason: '出差',
  })
})

test('whoever leaves takes no room with them', async () => {
  const pass = async (who: string, time: string) => {
    expect((await apply(who, time)).code).toBe(0)
    expect((await decide(who)).code).toBe(0)
  }
  await pass(tech, '13:00-14:00')
  await pass(tech, '14:00-15:00')
  const [alone, shared] = await mine(tech)
  await office.ask(tech, () => meetingApi.putscheduleuser(shared.id, [id(tech), id(brand), id(head)]))
  await office.ask(head, () => meetingApi.acceptschedule(shared.id))
  await office.ask(tech, () => meetingApi.deluserschedule(shared.id))
  expect(
    (await mine(tech)).map(it => it.id),
    'the organizer finds it still',
  ).toContain(shared.id)
  expect((await apply(tech, '15:00-16:00')).code).toBe(0)
  await office.ask(head, () =>
    meetingApi.addInvitation({
      meetingName: '合练',
      meetingAddress: '小厅',
      startTime: Date.parse(day),
      endTime: Date.parse(day) + 3_600_000,
      userBaseVos: [{ id: id(brand) }, { id: id(tech) }],
    }),
  )
  await office.ask(tech, () =>
    meetingApi.addInvitation({
      meetingName: '走台',
      meetingAddress: '小厅',
      startTime: Date.parse(day),
      endTime: Date.parse(day) + 3_600_000,
      userBaseVos: [{ id: id(brand) }],
    }),
  )

  const { staff } = office.office
  staff.memberships.remove(staff.memberships.first({ userId: id(tech) })!.id)
  staff.changed(id(tech))
  expect(
    (await mine(head)).find(it => it.id === shared.id),
    'goes on with who comes',
  ).toMatchObject({ ifSelfCreate: 1 })
  const { id: talks } = await room('剧本讨论室')
  const taken = (
    await office.ask(boss, () =>
      meetingApi.meetdetail(talks, {
        roomStartTime: `${day} 00:00:00`,
        roomEndTime: `${day} 23:59:59`,
      }),
    )
  ).data.roomSchedules as { id: number }[]
  expect(taken.map(it => it.id)).not.toContain(alone.id)
  const [called, practice] = (await office.ask(brand, () => meetingApi.myJoinInvitation())).data.records as {
    id: number
  }[]
  expect(called, 'nobody comes in vain').toMatchObject({ meetingName: '走台', status: 0 })
  expect(
    (await office.ask(head, () => meetingApi.invitationDetail(practice.id))).data.userBaseVos,
    'nor waits for an answer in vain',
  ).toMatchObject([{ id: id(brand) }])
  const asked = (await office.ask(boss, () => applicationApi.audit({ result: '0,3', applicationType: 21 }))).data
    .records as { userId: number }[]
  expect(
    asked.map(({ userId }) => userId),
    'what they asked for is over',
  ).not.toContain(id(tech))
})
