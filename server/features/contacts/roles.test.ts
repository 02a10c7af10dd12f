import { afterAll, beforeAll, expect, test } from 'vitest'
import type { NoticeRecord } from '~/model/records/notices'
import { openTestOffice } from '~/tests/office'
import { kind } from '../../core/data/records'
import { isNext } from '../../core/decisions/whoDecides'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const [manager, head, staff, foreigner, stranger] = [
  '13800000001',
  '13800000002',
  '13800000003',
  '13900000022',
  '13800000009',
]

test('exactly those who are named hold a function, in their own company', async () => {
  const code = 'ROLE_LOGISTICS_SUPEWRVISOR_MANAGER'
  const give = (who: string, to: string[], role = code) =>
    office.as(who)('POST', 'authorize/organize', { code: role, userIds: to.map(mobile => office.account(mobile).id) })
  const holders = async (who = manager) =>
    (await office.as(who)('GET', `user/role?code=${code}`)).data?.map(({ id }: { id: number }) => id)
  const id = (mobile: string) => office.account(mobile).id

  expect((await office.as(manager)('GET', 'role/manager/list')).data).toContainEqual({ code, name: '物品管理员' })
  expect(await holders()).toEqual([id(manager)])
  expect((await give(manager, [head, staff])).code).toBe(0)
  expect(await holders()).toEqual([id(head), id(staff)])
  expect(await holders(foreigner), 'elsewhere nothing has changed').toEqual([id(foreigner)])
  expect(
    (await office.as(staff)('GET', 'material/stock/list?pageNumber=1&pageSize=10')).code,
    'it counts at once',
  ).toBe(0)

  const later = { code, userIds: [id(manager), id(staff)], seen: [id(staff)] }
  expect((await office.as(manager)('POST', 'authorize/organize', later)).code).toBe(0)
  expect(await holders(), 'another manager has named somebody meanwhile').toEqual([id(manager), id(head), id(staff)])
  await give(manager, [head, staff])

  expect((await give(manager, [])).msg).toBe('分配对象不能为空!')
  for (const [who, to, role] of [
    [staff, [staff], 'ROLE_ORGANIZATION_MANAGER'],
    [manager, [foreigner]],
    [manager, [stranger]],
    [manager, [staff], 'ROLE_SUPPER_ADMIN'],
  ] as const)
    expect((await give(who, [...to], role)).code).not.toBe(0)
  expect(await holders()).toEqual([id(head), id(staff)])

  const withdraw = async (who: string, role = code) =>
    (await office.as(who)('DELETE', `authorize/organize/${role}`)).code
  expect([
    await withdraw(staff),
    await withdraw(manager, 'ROLE_ORGANIZATION_MANAGER'),
    await withdraw(manager, 'ROLE_SUPPER_ADMIN'),
    await withdraw(manager),
  ]).toEqual([403, 1000, 1000, 0])
  expect([await holders(), await holders(foreigner)]).toEqual([[], [id(foreigner)]])

  await give(manager, [staff])
  const { accounts } = office.office.staff
  accounts.change(id(staff), { state: 'disabled' })
  await withdraw(manager)
  accounts.change(id(staff), { state: 'active' })
  expect(await holders(), 'who was locked out comes back without it').toEqual([])
})

test('what waits for the managers waits for whoever is one now', async () => {
  const [code, { id: organizationId }] = [
    'ROLE_PERSONNEL_MANAGER',
    office.office.staff.organizations.first({ name: '海澜演艺有限公司' })!,
  ]
  const chain = office.office.decisions.chain('waiting matter', ['organizationId'], {
    says: () => ({ typeCode: 'NOTICE', name: '待审批' }),
  })
  const { id } = chain.file({ userId: office.account(staff).id, organizationId }, { approvers: [] })
  const decides = (mobile: string) => isNext(chain.records.get(id)!, office.account(mobile).id)
  const reads = (mobile: string) => office.office.notices.holders(id).includes(office.account(mobile).id)
  expect([decides(manager), decides(head)]).toEqual([true, false])
  const holders = [manager, head].map(mobile => office.account(mobile).id)
  expect((await office.as(manager)('POST', 'authorize/organize', { code, userIds: holders })).code).toBe(0)
  expect([decides(manager), decides(head), reads(head)]).toEqual([true, true, true])
  expect((await office.as(manager)('DELETE', `authorize/organize/${code}`)).code).toBe(0)
  expect([decides(manager), decides(head), reads(manager), reads(head)]).toEqual([true, false, true, false])
})

test('questions leave who may answer them no more, and stay with the others', async () => {
  const { staff: people, notices } = office.office
  const { id: organizationId } = people.organizations.first({ name: '海澜演艺有限公司' })!
  const [chief, former] = [manager, head].map(mobile => office.account(mobile).id)
  const department = people.departments.first({ organizationId, name: '演出运营部' })!
  const ask = async (who: string, path: string) => {
    expect(await office.as(who)('POST', path)).toMatchObject({ code: 0 })
    return kind(office.office.store, 'request').first({}, '-id')!.id
  }
  const held = (ids: number[]) => ids.map(id => [chief, former].filter(userId => notices.holders(id).includes(userId)))
  const give = (userIds: number[]) =>
    office.as(manager)('POST', 'authorize/organize', { code: 'ROLE_PERSONNEL_MANAGER', userIds })

  await give([chief, former])
  const asked = [
    await ask(stranger, `organization/join?organizationId=${organizationId}`),
    await ask('13800000004', `department/apply/join/${department.id}`),
  ]
  expect(held(asked)).toEqual([
    [chief, former],
    [chief, former],
  ])
  await give([chief])
  await expect.poll(() => held(asked)).toEqual([[chief], [chief]])
})

test('the managers hear which functions somebody was the last to hold', async () => {
  const { staff: people, notices } = office.office
  const { id: organizationId } = people.organizations.first({ name: '海澜演艺有限公司' })!
  const [chief, leaver] = [manager, staff].map(mobile => office.account(mobile).id)
  const give = (code: string, ...userIds: number[]) =>
    office.as(manager)('POST', 'authorize/organize', { code, userIds })
  await give('ROLE_REPORT_MANAGER', leaver)
  await give('ROLE_OPERATION_MANAGER', leaver, chief)
  people.memberships.remove(people.membership(leaver, organizationId)!.id)
  const told = notices.page(chief, undefined, 'NOTICE', {}).records.map(({ name }) => name)
  expect(told).toContain('周子昂已离职，汇报管理员暂无人员，请在职能分配中指定')
})
const listed = async (mobile: string, more = ''): Promise<(NoticeRecord & { params: Record<string, unknown> })[]> => {
  const { data } = await office.as(mobile)('GET', `message/notice/list?typeCode=NOTICE${more}`)
  return data.records.map((notice: NoticeRecord) => ({ ...notice, params: JSON.parse(notice.paramsJSON) }))
}

test('what nobody in a company looks after reaches whoever leads it from above, wherever they are at work', async () => {
  const { staff } = office.office
  const [leader, above] = [office.account(manager), office.account('13900000001')]
  const place = staff.organizationsOf(leader.id)[0].id
  expect(staff.membership(above.id, place)).toBeUndefined()
  const told = async () =>
    (await listed('13900000001', `&organizationId=${staff.organizationsOf(above.id)[0].id}`)).map(
      ({ name, organizationId }) => [name, organizationId],
    )
  staff.memberships.remove(staff.membership(leader.id, place)!.id)
  staff.changed(leader.id)
  expect(staff.inCharge(place, 'ROLE_PERSONNEL_MANAGER')).toContain(above.id)
  expect(await told()).toContainEqual([expect.stringMatching(`：${leader.name}已离职，.+暂无人员`), null])
})
