/*
 * Follows bookings through what happens to them after approval: the room closes and opens again,
 * guests decline and are invited anew, and a person leaves the organization. The tests act through
 * the API as booker, guest and manager, then read schedules, notices and requests to see what each
 * of them is left with. Steps within a test depend on their order, as later checks rely on earlier
 * answers and notices.
 */
import { expect, test } from 'vitest'
import { applicationApi, meetingApi, noticeApi } from '~/model/api'
import type { BookingDetail } from '~/model/records/meetings'
import { bookingOffice, boss, brand, day, head, tech } from '~/tests/bookingOffice'

const { office, id, room, apply, decide, mine } = bookingOffice()

test('a room takes as many as it has seats; a closed one keeps its meetings, tells their bookers and gets no new times', async () => {
  const { staff } = office().office
  // The booker comes first, then colleagues, seven in all: one more than the six seats. The slice
  // from 1 to 6 used below is five colleagues without the booker.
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
    (await office().ask(tech, () => meetingApi.putscheduleuser(booking.id, some))).msg
  expect(await invite(people)).toBe('参会人数超限，剧本讨论室最多容纳6人')
  expect(await invite(people.slice(1, 6))).toBe('修改参会人成功！')

  const { id: roomId } = await room('剧本讨论室')
  const guest = staff.accounts.get(people[1])!.mobile
  // Reads, for the booker and for one guest, the first notice linked to this booking, with the
  // room and location stored in its parameters. The two get different notice types and different
  // wording.
  const told = async () =>
    Promise.all(
      [
        [tech, 'MEETINGROOM'],
        [guest, 'ITINERARY'],
      ].map(async ([who, typeCode]) => {
        const { records } = (await office().ask(who, () => noticeApi.querynoticelist({ typeCode }))).data
        const { name, paramsJSON } = records.find(({ linkId }) => linkId === booking.id)!
        const { roomName, location } = JSON.parse(paramsJSON) as BookingDetail
        // The part that names the meeting and its time is the same in each notice, so it is cut to
        // an ellipsis and the expectations show just what differs.
        return [name.replace('：周子昂预定的会议室，3月5日 周三 18:00-18:30', ' …'), roomName, location]
      }),
    )
  // Sends the booking as it stands, 18:00-18:30 with the same five guests, so that only what the
  // caller passes in is a change.
  const change = (body: object) =>
    office().ask(tech, () =>
      meetingApi.putschedule(booking.id, {
        title: booking.title,
        partakeUserIds: people.slice(1, 6),
        meetingStartTime: `${day} 18:00:00`,
        meetingEndTime: `${day} 18:30:00`,
        ...body,
      }),
    )
  // Half an hour later, with the booker alone, so the number of seats cannot be the reason for a
  // refusal.
  const move = () =>
    change({ partakeUserIds: [id(tech)], meetingStartTime: `${day} 18:30:00`, meetingEndTime: `${day} 19:00:00` })
  // Stays undecided, so this booker is told to withdraw the request, while the booker of an
  // approved meeting is told to find another place.
  await apply(brand, '20:00-20:30')
  await office().ask(boss, () => meetingApi.disablemeet(roomId))
  expect(
    (await office().ask(brand, () => noticeApi.querynoticelist({ typeCode: 'NOTICE' }))).data.records[0].name,
  ).toBe('剧本讨论室已停用，请撤回待审批的预定，另选会议室')
  const closed = '剧本讨论室（已停用）'
  expect(await told()).toEqual([
    ['剧本讨论室已停用，请为会议另选地点 …', closed, '待定'],
    ['会议地点待定 …', closed, '待定'],
  ])
  // The closed room keeps the meeting at 18:00 but gives it no new time, so moving to 18:30 is
  // refused.
  expect((await move()).msg).toBe('剧本讨论室已停用，请取消预定后另选会议室')
  // With a location of its own and unchanged times, the meeting no longer needs the room, so the
  // closing does not stand in the way.
  expect((await change({ location: '四楼会客室' })).code).toBe(0)
  const elsewhere = ['会议地点有变更 …，四楼会客室', '', '四楼会客室']
  expect((await told())[1]).toEqual(elsewhere)
  // Opening the room sends nothing for this meeting, so the guest's notice must still be the one
  // about the other place.
  await office().ask(boss, () => meetingApi.enablemeet(roomId))
  expect((await told())[1], 'it has another place by now').toEqual(elsewhere)
  expect((await change({ location: '' })).code).toBe(0)
  expect((await told())[1], 'and may come back').toEqual(['会议地点有变更 …，剧本讨论室', '剧本讨论室', ''])
  // The very move that was refused while the room was closed.
  expect((await move()).msg).toBe('修改会议成功！')
})

test('whoever has declined leaves their seat to others, also where the meeting is moved at once; invited anew, they are asked anew', async () => {
  const { staff } = office().office
  const colleagues = staff.people(staff.organizationsOf(id(tech))[0].id).filter(({ userId }) => userId !== id(tech))
  const guests = colleagues.slice(0, 6).map(({ userId }) => userId)
  await apply(tech, '16:00-16:30')
  await decide(tech)
  const { id: booking, title } = (await mine(tech)).find(({ meetingStartTime }) => meetingStartTime.includes('16:00'))!
  const invite = (some: number[]) => office().ask(tech, () => meetingApi.putscheduleuser(booking, some))
  const decline = () => office().ask(staff.accounts.get(guests[0])!.mobile, () => meetingApi.refuseschedule(booking))
  await invite(guests.slice(0, 5))
  await decline()
  // The guest who declined is taken off the list here and put back by the next call, which makes
  // it a new invitation: they are expected with status 1, not with their earlier refusal.
  await invite(guests.slice(1, 5))
  await invite(guests.slice(0, 5))
  const { data: people } = await office().ask(tech, () => meetingApi.queryscheduleuser(booking))
  expect(people.find(({ userId }) => userId === guests[0])).toMatchObject({ status: 1 })
  await decline()
  const times = { meetingStartTime: `${day} 16:30:00`, meetingEndTime: `${day} 17:00:00` }
  // Six guests and the booker make seven names for six seats. It goes through because the first
  // guest has declined again, even though guests and times change in one request.
  const moved = office().ask(tech, () => meetingApi.putschedule(booking, { title, partakeUserIds: guests, ...times }))
  expect((await moved).msg).toBe('修改会议成功！')
})

test('whoever leaves takes no room with them', async () => {
  const pass = async (who: string, time: string) => {
    expect((await apply(who, time)).code).toBe(0)
    expect((await decide(who)).code).toBe(0)
  }
  await pass(tech, '13:00-14:00')
  await pass(tech, '14:00-15:00')
  // Relies on the meetings coming in order of time: 13:00 is the one nobody else joins, 14:00 the
  // one that gets guests.
  const [alone, shared] = await mine(tech)
  await office().ask(tech, () => meetingApi.putscheduleuser(shared.id, [id(tech), id(brand), id(head)]))
  await office().ask(head, () => meetingApi.acceptschedule(shared.id))
  // The organizer removes the meeting from their own schedule, yet must go on seeing it, as it is
  // still theirs to run.
  await office().ask(tech, () => meetingApi.deluserschedule(shared.id))
  expect(
    (await mine(tech)).map(it => it.id),
    'the organizer finds it still',
  ).toContain(shared.id)
  // Never decided, so that there is a waiting request to disappear when its asker leaves.
  expect((await apply(tech, '15:00-16:00')).code).toBe(0)
  await office().ask(head, () =>
    meetingApi.addInvitation({
      meetingName: '合练',
      meetingAddress: '小厅',
      startTime: Date.parse(day),
      endTime: Date.parse(day) + 3_600_000,
      userBaseVos: [{ id: id(brand) }, { id: id(tech) }],
    }),
  )
  await office().ask(tech, () =>
    meetingApi.addInvitation({
      meetingName: '走台',
      meetingAddress: '小厅',
      startTime: Date.parse(day),
      endTime: Date.parse(day) + 3_600_000,
      userBaseVos: [{ id: id(brand) }],
    }),
  )

  // The membership is removed straight from the records, so staff.changed has to follow to make
  // the change known. The checks below look at what this person leaves behind.
  const { staff } = office().office
  staff.memberships.remove(staff.memberships.first({ userId: id(tech) })!.id)
  staff.changed(id(tech))
  // The meeting passes to the guest who had accepted, who now counts as its creator; the other
  // guest never answered.
  expect(
    (await mine(head)).find(it => it.id === shared.id),
    'goes on with who comes',
  ).toMatchObject({ ifSelfCreate: 1 })
  const { id: talks } = await room('剧本讨论室')
  const taken = (
    await office().ask(boss, () =>
      meetingApi.meetdetail(talks, {
        roomStartTime: `${day} 00:00:00`,
        roomEndTime: `${day} 23:59:59`,
      }),
    )
  ).data.roomSchedules as { id: number }[]
  // The meeting without guests has nobody to go on with it, so its time in the room is given back.
  expect(taken.map(it => it.id)).not.toContain(alone.id)
  // The invitation sent last comes first: 走台, by the person who left, then 合练, which they had only
  // been invited to.
  const [called, practice] = (await office().ask(brand, () => meetingApi.myJoinInvitation())).data.records as {
    id: number
  }[]
  expect(called, 'nobody comes in vain').toMatchObject({ meetingName: '走台', status: 0 })
  // Matching an array also compares its length, so the person who left must be gone from the list,
  // not just follow the remaining guest.
  expect(
    (await office().ask(head, () => meetingApi.invitationDetail(practice.id))).data.userBaseVos,
    'nor waits for an answer in vain',
  ).toMatchObject([{ id: id(brand) }])
  const asked = (await office().ask(boss, () => applicationApi.audit({ result: '0,3', applicationType: 21 }))).data
    .records as { userId: number }[]
  expect(
    asked.map(({ userId }) => userId),
    'what they asked for is over',
  ).not.toContain(id(tech))
})
