/*
 * Plays out the life of meeting rooms through the API, with several people asking in turn. The
 * first test deletes a room, creates it again under the same name and follows its meetings,
 * notices and waiting request through both, so each step there builds on the bookings before it.
 * The second checks who is refused when they try to read or change a room.
 */
import { expect, test } from 'vitest'
import { applicationApi, meetingApi, noticeApi } from '~/model/api'
import { bookingOffice, boss, brand, day, other, tech } from '~/tests/bookingOffice'

const { office, id, room, apply, decide, mine } = bookingOffice()

test('a room that was deleted by mistake comes back with the meetings that still need it', async () => {
  const name = '贵宾接待室'
  const { id: roomId, containNumber, position, deviceType } = await room(name)
  const times = ['12:30-13:00', '13:30-14:00']
  for (const time of times) {
    await apply(tech, time, {}, name)
    await decide(tech)
  }
  // Left undecided on purpose: this request has to wait through the deletion and the return, and
  // is agreed to further down.
  await apply(brand, '15:00-15:30', {}, name)
  await office().ask(boss, () => meetingApi.delmeet(roomId))
  const [early, late] = times.map(async start =>
    (await mine(tech)).find(({ meetingStartTime }) => meetingStartTime.includes(start.slice(0, 5))),
  )
  // A location of its own frees the meeting from the room, so the return of the room no longer
  // concerns it.
  const body = { title: '碰头会', partakeUserIds: [id(tech)], location: '咖啡厅' }
  const moved = (await late)!.id
  expect((await office().ask(tech, () => meetingApi.putschedule(moved, body))).msg).toBe('修改会议成功！')

  // Same name and same organization as the deleted room, so the old record is revived and keeps
  // its id instead of a second room being added.
  await office().ask(boss, () => meetingApi.createmeet({ name, containNumber, position, deviceType }))
  expect((await room(name)).id).toBe(roomId)
  const told = (await office().ask(tech, () => noticeApi.querynoticelist({ typeCode: 'MEETINGROOM' }))).data.records
  const said = (linkId: number) => told.find(notice => notice.linkId === linkId)!.name
  expect([said((await early)!.id), said(moved)]).toEqual([
    `${name}恢复使用，会议照常进行：周子昂预定的会议室，3月5日 周三 12:30-13:00，${name}`,
    `${name}已停用，请为会议另选地点：周子昂预定的会议室，3月5日 周三 13:30-14:00`,
  ])
  const { data } = await office().ask(boss, () => applicationApi.audit({ result: '0,3', applicationType: 21 }))
  const waiting = data.records.find(({ meetingRoomId }) => meetingRoomId === roomId)!
  const agreed = await office().ask(boss, () => applicationApi.auditPass({ applicationId: Number(waiting.id) }))
  expect(agreed.msg, 'what waited for it can be agreed to').toBe('审批通过')
  // The first time, 12:30-13:00, is still held by the meeting that stayed; the second,
  // 13:30-14:00, is free because its meeting moved to the café.
  expect((await apply(brand, times[0], {}, name)).msg).toContain('已被周子昂预定')
  expect((await apply(brand, times[1], {}, name)).msg, 'who has found another place leaves it to others').toBe(
    '提交成功',
  )
  await decide(brand)
  const change = async (more: object) =>
    (await office().ask(tech, () => meetingApi.putschedule(moved, { ...body, ...more }))).msg
  // Without a location the meeting would fall back on the room at 13:30-14:00, which has just been
  // given to the other booker.
  expect(await change({ location: '' }), 'the room is somebody else’s by now').toContain('已被何雨桐预定')
  const taken = { meetingStartTime: `${day} 12:30:00`, meetingEndTime: `${day} 13:00:00` }
  expect(await change({ location: '咖啡厅二楼', ...taken }), 'there the times of the room say nothing').toBe(
    '修改会议成功！',
  )
  expect(await office().ask(tech, () => meetingApi.scheduledetail(moved))).toMatchObject({
    data: { roomName: '', location: '咖啡厅二楼' },
  })
})

test('rooms are their organization’s, and its managers’ to change', async () => {
  const { id: found } = await room('一号会议室')
  const body = { name: '密室', containNumber: 3, position: '地下', deviceType: '1' }
  // Neither person manages the rooms of this organization. The creation names the boss's
  // organization outright, so that it is judged there and not in whatever organization the asker
  // is in.
  for (const who of [tech, other]) {
    expect((await office().ask(who, () => meetingApi.putmeet(found, body))).code).toBe(403)
    expect((await office().ask(who, () => meetingApi.delmeet(found))).code).toBe(403)
    expect(
      (
        await office().ask(who, () =>
          meetingApi.createmeet({
            ...body,
            organizationId: office().office.staff.organizationsOf(id(boss))[0].id,
          }),
        )
      ).code,
    ).toBe(403)
  }
  expect((await office().ask(other, () => meetingApi.meetdetail(found))).code).toBe(403)
  // The boss may create rooms, so what is refused here is the seat count, which is not a number.
  expect((await office().ask(boss, () => meetingApi.createmeet({ ...body, containNumber: '三' }))).msg).toBe(
    '请输入正确的容纳人数',
  )
})
