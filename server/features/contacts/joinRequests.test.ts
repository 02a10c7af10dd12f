import { expect, test } from 'vitest'
import type { NoticeRecord } from '~/model/records/notices'
import { getFormattedDate } from '~/model/rules/dates'
import { newcomer, staffOffice } from '~/tests/staffOffice'

const [manager, head, staff, both] = ['13800000001', '13800000002', '13800000003', '13800000005']
const { office, idOf, pass } = staffOffice()
const department = (name: string) => office().office.staff.departments.first({ name })!.id
const listed = async (mobile: string, more = ''): Promise<(NoticeRecord & { params: Record<string, unknown> })[]> => {
  const { data } = await office().as(mobile)('GET', `message/notice/list?typeCode=NOTICE${more}`)
  return data.records.map((notice: NoticeRecord) => ({ ...notice, params: JSON.parse(notice.paramsJSON) }))
}

test('an invitation is answered by its receiver, once, and moves them', async () => {
  const [asks, invited, other] = [office().as(head), office().as(staff), office().as(both)]
  const place = department('人力资源部')
  expect(
    (await asks('POST', 'department/invite/join', { departmentId: place, userIds: [office().account(staff).id] })).code,
  ).toBe(0)

  const [notice] = await listed(staff)
  expect(notice.params).toMatchObject({ applicationNoticeType: 2, joinType: 1, status: 0, nowName: '人力资源部' })
  const answer = (how: string, by = invited) => by('PUT', `department/invite/join/${notice.id}/audit:${how}`)
  expect((await answer('pass', other)).code, 'for somebody else').not.toBe(0)
  expect((await other('DELETE', `message/notice/${notice.id}`)).code, 'deleted by somebody else').not.toBe(0)
  expect(
    (await invited('PUT', `department/apply/join/${notice.id}/audit:pass`)).code,
    'as another kind of request',
  ).not.toBe(0)

  expect(
    await Promise.all([answer('pass'), answer('refuse')]).then(replies => replies.map(({ code }) => code === 0)),
  ).toEqual([true, false])
  expect((await listed(staff))[0].params.status).toBe(1)
  const { id } = office().account(staff)
  expect(office().office.staff.memberships.first({ userId: id })).toMatchObject({ departmentId: place })
})

test('who else was asked sees on the card that it is decided', async () => {
  const place = department('市场营销部')
  const { memberships } = office().office.staff
  for (const mobile of [manager, head]) {
    const { id, heads = [] } = memberships.first({ userId: office().account(mobile).id })!
    memberships.change(id, { heads: [...heads, place] })
  }
  expect((await office().as(both)('POST', `department/apply/join/${place}`)).code).toBe(0)
  const [[first], [second]] = [await listed(manager), await listed(head)]
  expect([first.params.status, second.params.status]).toEqual([0, 0])

  expect((await office().as(manager)('PUT', `department/apply/join/${first.id}/audit:refuse`)).code).toBe(0)
  expect((await listed(head))[0].params.status).toBe(2)
  expect((await office().as(head)('PUT', `department/apply/join/${second.id}/audit:pass`)).msg).toBe('该申请已处理')
})

test('a request outlives its notice: asked again, it is told anew', async () => {
  const place = department('市场营销部')
  const asks = () =>
    office().as(manager)('POST', 'department/invite/join', {
      departmentId: place,
      userIds: [office().account(staff).id],
    })
  await asks()
  const [lost] = await listed(staff)
  // Earlier versions let them delete it.
  office().office.notices.remove(office().account(staff).id, lost.id)
  expect((await asks()).code).toBe(0)
  await asks()
  const again = (await listed(staff)).filter(({ linkId }) => linkId === lost.linkId)
  expect(again, 'once').toHaveLength(1)
  expect((await office().as(staff)('PUT', `department/invite/join/${again[0].id}/audit:pass`)).code).toBe(0)
})

test('whoever joins by themselves is regular, and their first day is open until HR names it; who is new is on trial', async () => {
  const [mobile, recent] = ['15544444444', getFormattedDate()]
  const { staff } = office().office
  const here = staff.organizationsOf(idOf(manager))[0]
  staff.addAccount({ mobile, name: '老师傅', isRealName: 1 })
  const own = async () => (await office().as(mobile)('GET', 'employee/own')).data
  await office().as(mobile)('POST', `organization/join?organizationId=${here.id}`)
  const [{ organizationUserId }] = (await office().as(manager)('GET', 'organization/join/list?status=0')).data.records
  await office().as(manager)('PUT', `organization/join/${organizationUserId}/audit:pass`)
  expect(await own()).toMatchObject({ status: 1, entryDate: '', departmentName: '' })
  await pass(manager, 41, { ...newcomer, mobile, joinDate: '2016-03-01' }, head)
  expect(await own()).toMatchObject({ status: 1, entryDate: '2016-03-01', departmentName: '票务组' })

  await pass(manager, 41, { ...newcomer, mobile: '15555555555', joinDate: recent }, head)
  expect((await office().as('15555555555')('GET', 'employee/own')).data).toMatchObject({ status: 0, entryDate: recent })
})
