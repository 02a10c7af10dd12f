import { expect, test, vi } from 'vitest'
import { meetingApi, noticeApi } from '~/model/api'
import { bookingOffice, boss, brand, day, head, tech } from '~/tests/bookingOffice'
import { openLine } from '~/tests/line'

const { office, id } = bookingOffice()

test('an invitation is answered once, while it holds', async () => {
  const send = (body: object) =>
    office().ask(head, () =>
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
    const line = await openLine(office().address, said => said.say === 'changed' && heard.push(...said.what))
    const token = office().office.im.tokens.issue(id(who), 'phone', 1)
    await line.ask('hello', { token, clientId: 'phone', platform: 1, position: 0, records: 0 })
    return heard
  }
  const [inviter, invited] = [await listen(head), await listen(brand)]
  expect((await send({})).msg).toBe('会议邀请成功')
  await vi.waitFor(() => expect(invited).toContain('notices'))
  // On a busy machine they hear of it in two breaths.
  await new Promise(resolve => setTimeout(resolve, 700))
  for (const heard of [inviter, invited]) heard.splice(0)
  const [{ id: meetingInvitationId }] = (await office().ask(head, () => meetingApi.myInvitation())).data.records as {
    id: number
  }[]
  const put = (who: string, how: string, reason = '') =>
    office().as(who)('PUT', `meeting/${how}`, { meetingInvitationId, reason })
  expect((await put(tech, 'refuse')).msg).toBe('理由不能为空')
  expect((await put(tech, 'refuse', '出差')).code).toBe(0)
  await vi.waitFor(() => expect(new Set(inviter), 'of thousands only they').toEqual(new Set(['notices'])))
  const [told] = (await office().ask(head, () => noticeApi.querynoticelist({ typeCode: 'NOTICE' }))).data.records
  expect(told.name).toBe('周子昂无法参加会议：试讲，3月5日 周三 8:00，原因：出差')
  expect(invited, 'thousands may be: they hear nothing of each other').toEqual([])
  expect((await put(tech, 'pass')).msg).toBe('您已答复过该会议邀请')
  expect((await put(boss, 'pass')).code, 'not invited').toBe(403)
  expect((await office().ask(tech, () => meetingApi.invitationRevoke(meetingInvitationId))).code).toBe(403)
  expect((await office().ask(head, () => meetingApi.invitationRevoke(meetingInvitationId))).code).toBe(0)
  expect((await put(brand, 'pass')).msg).toBe('会议已撤销')
  expect((await office().ask(tech, () => meetingApi.invitationDetail(meetingInvitationId))).data).toMatchObject({
    status: 0,
    invitationUserStatus: 3,
    reason: '出差',
  })
})
