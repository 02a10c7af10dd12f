import { afterAll, beforeAll, expect, test } from 'vitest'
import { addressBookApi, noticeApi, userApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import type { AddressBookNode } from '~/model/records/people'
import { findDataById } from '~/model/rules/departmentTree'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const [manager, head, technician, brand, both] = [
  '13800000001',
  '13800000002',
  '13800000003',
  '13800000004',
  '13800000005',
]
const organization = (name = '海澜演艺有限公司') => office.office.staff.organizations.first({ name })!.id
const department = (name: string) => office.office.staff.departments.first({ name, organizationId: organization() })!.id
const tree = async (mobile = manager): Promise<AddressBookNode[]> =>
  (await office.ask(mobile, () => addressBookApi.getAddressBook({ id: organization() }))).data
const inside = async (id: number) =>
  findDataById(await tree(), id)!
    .children!.filter(({ type }) => type === 4)
    .map(({ name }) => name)
/** The newest notice that somebody finds in their list. */
const notice = async (mobile: string) => {
  const { data } = await office.ask(mobile, () =>
    noticeApi.querynoticelist({ typeCode: 'NOTICE', pageNumber: 1, pageSize: 10 }),
  )
  return data.records[0] as { id: string; name: string; approvalType: number; paramsJSON: string }
}

test('managers add departments at the top, a head inside their own, nobody else anywhere', async () => {
  const add = (mobile: string, name: string, parentId: number) =>
    office.ask(mobile, () =>
      addressBookApi.addepartment({ name, parentId, projectId: 1, organizationId: organization() }),
    )
  const [top, own, other] = [organization(), department('人力资源部'), department('市场营销部')]
  const tries: [who: string, where: number, allowed: boolean][] = [
    [manager, top, true],
    [manager, other, true],
    [head, top, false],
    [head, own, true],
    [head, other, false],
    [technician, top, false],
    [technician, own, false],
  ]
  for (const [at, [who, where, allowed]] of tries.entries())
    expect((await add(who, `新部门${at}`, where)).code === 0, `try ${at}`).toBe(allowed)
  expect((await add(head, '新部门3', own)).msg).toBe('已有同名部门')
  expect(findDataById(await tree(), own)!.children!.map(({ name }) => name)).toContain('新部门3')

  let deepest = own
  for (let level = 2; level <= 20; level++) deepest = (await add(head, `第${level}级`, deepest)).data as number
  expect((await add(head, '第21级', deepest)).msg).toBe('部门最多20层')
  const second = findDataById(await tree(), own)!.children!.find(({ name }) => name === '第2级')!
  expect((await office.ask(head, () => addressBookApi.deldepartment({ id: second.id }))).code).toBe(0)

  const marked = (await tree(head)).filter(node => node.type === 3 && node.ifDepartmentManager).map(({ name }) => name)
  expect(marked, 'the departments that the page lets the head manage').toEqual(['人力资源部'])
  const added = findDataById(await tree(head), own)!.children!.find(({ name }) => name === '新部门3')!
  expect(added.ifDepartmentManager, 'what lies below too').toBe(true)
  expect((await office.ask(technician, () => addressBookApi.deldepartment({ id: added.id }))).code).not.toBe(0)
  expect((await office.ask(head, () => addressBookApi.deldepartment({ id: added.id }))).code).toBe(0)
})

test('an invitation moves the person once they agree, and is answered once', async () => {
  const [from, to] = [department('品牌组'), department('人力资源部')]
  const invitation = { departmentId: to, userIds: [office.account(brand).id] }
  expect((await office.ask(technician, () => userApi.joindepartment(invitation))).code).not.toBe(0)
  expect((await office.ask(head, () => userApi.joindepartment(invitation))).code).toBe(0)
  expect(await inside(to)).not.toContain('何雨桐')

  const { id, name } = await notice(brand)
  expect(name).toBe(`${office.account(head).name}邀请您加入人力资源部`)
  const answer = (mobile: string, how: string) => office.as(mobile)('PUT', `department/invite/join/${id}/audit:${how}`)
  const drop = () => office.ask(brand, () => noticeApi.delnotice(id))
  expect((await drop()).msg, 'nothing else leads to it').toBe('请先同意或拒绝，再删除')
  const lists = (await office.ask(brand, () => noticeApi.querynotice())).data.records as { id: Id; code: string }[]
  await office.ask(brand, () => noticeApi.delbatchmessage(lists.find(({ code }) => code === 'NOTICE')!.id))
  expect((await notice(brand)).id).toBe(id)
  expect((await answer(technician, 'pass')).code, 'of somebody else').not.toBe(0)
  expect((await answer(brand, 'pass')).code).toBe(0)
  expect((await answer(brand, 'refuse')).msg).toBe('该申请已处理')
  expect(JSON.parse((await notice(brand)).paramsJSON).status).toBe(1)
  expect((await notice(head)).name, 'whoever invited them').toBe('何雨桐已加入人力资源部')
  expect((await drop()).code).toBe(0)
  expect([await inside(from), await inside(to)]).toEqual([
    expect.not.arrayContaining(['何雨桐']),
    expect.arrayContaining(['何雨桐']),
  ])
})

test('who is moved while an invitation or a proposal waits reads what they give up by now', async () => {
  const { memberships, membership, accounts } = office.office.staff
  const { id: userId } = accounts.add({ ...office.account(brand), mobile: '13900000099', imId: 'moved' })
  const [before, meanwhile, wanted] = ['演出运营部', '市场营销部', '票务组'].map(department)
  const { id: _, ...place } = membership(office.account(brand).id, organization())!
  const member = memberships.add({ ...place, userId, departmentId: before, heads: [] })
  const card = async () => JSON.parse((await notice('13900000099')).paramsJSON) as Record<string, unknown>
  for (const [ask, pass] of [
    [() => userApi.joindepartment({ departmentId: wanted, userIds: [userId] }), userApi.passdepartment],
    [() => userApi.setdepartmenthead({ departmentId: wanted, headUserId: userId }), userApi.passdepartmenthead],
  ] as const) {
    memberships.change(member.id, { departmentId: before, heads: [] })
    expect((await office.ask(manager, ask)).code).toBe(0)
    expect(await card()).toMatchObject({ status: 0, originalName: '演出运营部', headed: '' })
    memberships.change(member.id, { departmentId: meanwhile, heads: [meanwhile] })
    expect(await card()).toMatchObject({ status: 0, originalName: '市场营销部', headed: '市场营销部' })
    const { id } = await notice('13900000099')
    expect((await office.ask('13900000099', () => pass(id))).code).toBe(0)
    expect(await card()).toMatchObject({ status: 1, originalName: '市场营销部', nowName: '票务组' })
  }
  memberships.remove(member.id)
  accounts.remove(userId)
})

test('an application goes to the head; a refused one may be made again', async () => {
  const to = department('人力资源部')
  const apply = () => office.ask(technician, () => userApi.applydepartment(to))
  const decide = async (how: string) =>
    office.as(head)('PUT', `department/apply/join/${(await notice(head)).id}/audit:${how}`)
  expect((await apply()).code).toBe(0)
  expect((await apply()).msg, 'the head is told anew').toBe('申请正在审核中，已再次提醒')
  expect((await decide('refuse')).code).toBe(0)
  expect(await inside(to)).not.toContain('周子昂')
  expect((await apply()).code).toBe(0)
  expect((await decide('pass')).code).toBe(0)
  expect(await inside(to)).toContain('周子昂')
})

test('who has got another place since they applied stays there', async () => {
  const [wanted, given] = [department('市场营销部'), department('品牌组')]
  expect((await office.ask(technician, () => userApi.applydepartment(wanted))).code).toBe(0)
  const asked = await notice(manager)
  await office.ask(manager, () =>
    userApi.joindepartment({
      departmentId: given,
      userIds: [office.account(technician).id],
    }),
  )
  const invited = await notice(technician)
  expect((await office.ask(technician, () => userApi.passdepartment(invited.id))).code).toBe(0)
  expect((await office.ask(manager, () => userApi.applypassdepartment(asked.id))).msg).toBe('该申请已处理')
  expect(await inside(given)).toContain('周子昂')
  await office.ask(manager, () =>
    userApi.joindepartment({
      departmentId: department('人力资源部'),
      userIds: [office.account(technician).id],
    }),
  )
  const back = await notice(technician)
  await office.ask(technician, () => userApi.passdepartment(back.id))
})

test('with a disabled head, applications go to the managers', async () => {
  const { id } = office.account(head)
  office.office.staff.accounts.change(id, { state: 'disabled' })
  expect((await office.ask('13900000014', () => userApi.applydepartment(department('人力资源部')))).code).toBe(0)
  const filed = await notice(manager)
  expect((await office.ask(manager, () => userApi.applyrefusedepartment(filed.id))).code).toBe(0)
  office.office.staff.accounts.change(id, { state: 'active' })
})

test('a new head takes over once they agree, and the old one runs the department no more', async () => {
  const place = department('人力资源部')
  const apply = () => office.ask('13900000014', () => userApi.applydepartment(place))
  expect((await apply()).code).toBe(0)
  const asked = async () => (await notice(head))?.name === '彭思远申请加入人力资源部'
  expect(await asked()).toBe(true)
  expect(
    (
      await office.ask(head, () =>
        userApi.setdepartmenthead({
          departmentId: place,
          headUserId: office.account(both).id,
        }),
      )
    ).code,
  ).toBe(0)
  const { id, approvalType } = await notice(both)
  expect(approvalType).toBe(39)
  expect((await office.ask(both, () => userApi.passdepartmenthead(id))).code).toBe(0)
  const heads = findDataById(await tree(), place)!.children!.filter(node => node.type === 4 && node.ifDepartmentManager)
  expect(heads.map(({ name }) => name)).toEqual(['宋嘉宁'])
  expect((await notice(head)).name, 'who headed it reads why they do no more').toBe('宋嘉宁已担任人力资源部负责人')

  expect((await office.ask(head, () => addressBookApi.deldepartment({ id: place }))).code).not.toBe(0)
  await expect.poll(asked, { message: 'what they may answer no more is gone' }).toBe(false)
  expect((await apply()).code).toBe(0)
  const status = async () => JSON.parse((await notice(both)).paramsJSON).status
  expect(await status()).toBe(0)
  expect((await office.ask(both, () => addressBookApi.deldepartment({ id: place }))).code).toBe(0)
  expect(await status(), 'nobody is asked for a place in it any more').not.toBe(0)
  const top = (await tree()).filter(({ type }) => type === 4).map(({ name }) => name)
  expect(top, 'its people stay, without a department').toEqual(expect.arrayContaining(['宋嘉宁', '林晓雯', '周子昂']))
})

test('a search looks into the named organization and finds departments with what they hold', async () => {
  const search = async (name: string, where: string) =>
    (
      await office.ask(both, () =>
        addressBookApi.searchPeople({ pageNumber: 1, pageSize: 10, organizationId: organization(where), name }),
      )
    ).data.records as AddressBookNode[]
  const [found] = await search('日班', '海澜文旅有限公司')
  expect(found).toMatchObject({ type: 3, name: '日班', ifDepartmentManager: false })
  expect(found.children!.map(({ name }) => name)).toEqual(['石磊', '龙飞'])
  expect(await search('石磊', '海澜演艺有限公司')).toEqual([])
  const { accounts } = office.office.staff
  const { id, name } = accounts.first({ name: '石磊' })!
  accounts.change(id, { name: 'tom 石磊' })
  expect((await search('Tom ', '海澜文旅有限公司')).length, 'as a phone writes it').toBe(1)
  accounts.change(id, { name })
})
