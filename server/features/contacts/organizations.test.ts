import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { getFormattedDate } from '~/model/rules/dates'
import { furnish } from '~/server/demo'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const [manager, staff, superAdmin, newcomer, otherManager] = [
  '13800000001',
  '13800000003',
  '13800000007',
  '13800000009',
  '13900000022',
]
const organization = (name: string) => office.office.staff.organizations.first({ name })!
const notices = async (mobile: string, typeCode: string) => {
  const place = office.office.staff.organizationsOf(office.account(mobile).id)[0]?.id ?? ''
  return (
    await office.as(mobile)('GET', `message/notice/list?typeCode=${typeCode}&organizationId=${place}&pageSize=10`)
  ).data.records as { name: string; paramsJSON: string }[]
}
const joins = async (mobile: string) =>
  (await office.as(mobile)('GET', 'organization/join/list?status=0')).data.records as {
    organizationUserId: number
    organizationName: string
  }[]

test('somebody hears of every application to join: the managers, else the super administrators', async () => {
  const { accounts, organizations } = office.office.staff
  const lonely = organizations.add({ name: '海澜影业有限公司', parentId: null }).id
  const apply = (id: number) => office.as(newcomer)('POST', `organization/join?organizationId=${id}`)

  expect((await apply(organization('海澜文旅有限公司').id)).code).toBe(0)
  expect((await notices(otherManager, 'APPLICATION'))[0].name).toBe('许静怡申请加入海澜文旅有限公司')
  expect(await notices(superAdmin, 'APPLICATION')).toEqual([])

  expect((await apply(lonely)).code).toBe(0)
  expect((await notices(superAdmin, 'APPLICATION'))[0].name).toBe('许静怡申请加入海澜影业有限公司')
  const asked = (await joins(superAdmin)).find(it => it.organizationName === '海澜影业有限公司')!
  expect((await office.as(superAdmin)('PUT', `organization/join/${asked.organizationUserId}/audit:fail`)).code).toBe(0)
  expect((await office.as(newcomer)('GET', 'organization/join/own')).data).toMatchObject({
    organizationName: '海澜影业有限公司',
    status: 2,
  })

  accounts.change(office.account(superAdmin).id, { state: 'disabled' })
  expect((await apply(lonely)).msg).toBe('该组织机构暂无管理员，无法审核申请')
  accounts.change(office.account(superAdmin).id, { state: 'active' })
})

test('however often somebody presses, they read what they always read, and nobody is rung again within the hour', async () => {
  const rung = vi.spyOn(office.office.im, 'notice')
  const { id } = office.office.staff.organizations.add({ name: '海澜音像', parentId: null })
  const said = []
  for (let press = 0; press < 4; press++)
    said.push((await office.as(staff)('POST', `organization/join?organizationId=${id}`)).msg)
  expect([said, rung.mock.calls.length]).toEqual([
    ['提交成功，请等待管理员审核', ...Array(3).fill('申请正在审核中，已再次提醒管理员')],
    1,
  ])
})

test('nobody waits for an answer that no notice asks for any more', async () => {
  const { notices: kept, decisions, staff } = office.office
  const place = organization('海澜文旅有限公司').id
  expect((await office.as(newcomer)('POST', `organization/join?organizationId=${place}`)).code).toBe(0)
  const asked = async () => (await notices(otherManager, 'APPLICATION')).length
  expect(await asked()).toBe(1)
  decisions.remind()
  expect(await asked(), 'it lies there').toBe(1)
  kept.removeAll(office.account(otherManager).id, place, 'APPLICATION')
  decisions.remind()
  expect(await asked()).toBe(1)

  const successor = office.account('13900000023').id
  const role = ['ROLE_ORGANIZATION_MANAGER']
  const manager = staff.membership(office.account(otherManager).id, place)!
  staff.memberships.change(manager.id, { roles: [] })
  staff.memberships.change(staff.membership(successor, place)!.id, { roles: role })
  decisions.remind()
  expect((await notices('13900000023', 'APPLICATION')).map(({ name }) => name)).toEqual([
    '许静怡申请加入海澜文旅有限公司',
  ])
  staff.memberships.change(manager.id, { roles: manager.roles })
})

test('the edition for projects finds joins among its system notices', async () => {
  const id = organization('海澜演艺有限公司').id
  expect((await office.as(newcomer)('POST', `organization/project/join?organizationId=${id}`)).code).toBe(0)
  const listed = (await office.as(manager)('GET', 'message/type/list?type=1&pageSize=-1')).data.records as {
    code: string
  }[]
  expect(listed.map(({ code }) => code)).toContain('SYSTEMNOTICE')
  expect(JSON.parse((await notices(manager, 'SYSTEMNOTICE'))[0].paramsJSON)).toMatchObject({
    applicationNoticeType: 1,
    ifJoinApply: 1,
    status: 0,
  })

  const [{ organizationUserId }] = await joins(manager)
  expect((await office.as(manager)('PUT', `organization/project/join/${organizationUserId}/audit:pass`)).code).toBe(0)
  expect(JSON.parse((await notices(newcomer, 'SYSTEMNOTICE'))[0].paramsJSON)).toMatchObject({
    ifJoinApply: 0,
    joinOrganizationId: id,
    status: 1,
  })
})

test('managers rename their own organization, and move none', async () => {
  const [own, other] = [organization('海澜演艺有限公司'), organization('海澜文旅有限公司')]
  const rename = async (who: string, { id }: { id: number }, parentId: number | null) =>
    (await office.as(who)('PUT', `organization/${id}`, { id, name: '海澜剧院', parentId })).code === 0
  expect(await rename(staff, own, own.parentId)).toBe(false)
  expect(await rename(manager, other, other.parentId)).toBe(false)
  expect(await rename(manager, own, -1)).toBe(false)
  const shown = async () => (await office.as(staff)('GET', 'employee/list?pageSize=1')).data.records[0].organizationName
  expect(await shown()).toBe('海澜演艺有限公司')
  expect(await rename(manager, own, own.parentId)).toBe(true)
  expect(await shown()).toBe('海澜剧院')
  expect(organization('海澜剧院')).toMatchObject({ id: own.id, parentId: own.parentId })
  expect(
    (await office.as(staff)('POST', `common/token/refresh?organizationId=${own.id}`)).data.organization.name,
    'every phone hears it',
  ).toBe('海澜剧院')
})

test('whoever was real-named from the start has passed without a card', async () => {
  const me = office.as(staff)
  expect((await me('GET', 'real/own/detail')).data).toMatchObject({ name: '周子昂', status: 1 })
})

test('whoever leaves one of their companies hears it, and goes on in the other', async () => {
  const { staff } = office.office
  const both = '13800000005'
  const { id } = office.account(both)
  const [gone, left] = staff.organizationsOf(id)
  const me = office.as(both)
  expect((await me('POST', `common/token/refresh?organizationId=${gone.id}`)).code).toBe(0)
  staff.memberships.remove(staff.membership(id, gone.id)!.id)
  expect((await me('GET', 'user/person')).code).toBe(10014)
  const again = office.as(both)
  expect((await again('GET', 'organization/own/list')).data).toMatchObject([{ id: left.id }])
})

test('an office of several companies: its first manager has all of them, founds more and decides where nobody else does', async () => {
  const settings = {
    port: 0,
    data: ':memory:',
    timeZone: 'Asia/Shanghai',
    demo: false,
    demoPassword: 'halvo-demo',
    secret: 'test',
    adminMobile: '15500000001',
    companies: ['远山集团', '远山剧院'],
    firm: { mail: 'data@yuanshan.example', phone: '' },
  }
  const own = await openTestOffice({ settings })
  const { staff } = own.office
  const boss = own.account('15500000001')
  const names = () => staff.organizationsOf(boss.id).map(({ name }) => name)
  expect(names()).toEqual(['远山集团', '远山剧院'])
  const firm = (await own.app.inject('/firm.json')).json()
  expect(firm, 'nobody agrees to a contract with the demo').toEqual({
    name: '远山集团',
    group: '远山集团',
    mail: 'data@yuanshan.example',
    phone: '',
  })
  own.office.settings.firm!.phone = '010-88886666'

  // Renamed, it is no new company of the next start.
  const [holding, theatre] = staff.organizationsOf(boss.id)
  staff.organizations.change(theatre.id, { name: '远山大剧院' })
  own.office.settings.companies = ['远山集团', '远山剧院', '远山影业']
  expect(await furnish(own.office)).toContain('15500000001 now manages 远山影业')
  expect(await furnish(own.office)).toBe('')
  expect(names()).toEqual(['远山集团', '远山大剧院', '远山影业'])
  own.office.settings.adminMobile = '15500000009'
  own.office.settings.companies = ['远山集团', '远山酒店']
  staff.accounts.change(boss.id, { state: 'disabled', isLocked: true })
  expect(
    await furnish(own.office),
    'a number that nobody has gets no company, though the manager is locked out',
  ).toContain('15500000009 has no account')
  staff.accounts.change(boss.id, { state: 'active', isLocked: false })

  const as = own.as('15500000001')
  expect(await as('POST', 'organization', { name: '远山文旅', projectId: 1, parentId: -1 })).toMatchObject({ code: 0 })
  const travel = staff.organizations.first({ name: '远山文旅' })!
  expect([travel.parentId, names().at(-1)]).toEqual([holding.id, '远山文旅'])

  const guest = staff.addAccount({ mobile: '15500000003', name: '林溪', isRealName: 1 })
  const waiting = async () =>
    (await as('GET', 'organization/join/list?status=0')).data.records as {
      organizationUserId: number
      userName: string
    }[]
  expect((await own.as('15500000003')('POST', `organization/join?organizationId=${travel.id}`)).code).toBe(0)
  expect(
    (await as('GET', `message/notice/unread/count?organizationId=${holding.id}`)).data.message,
    'at work in another of their companies',
  ).toBe('林溪申请加入远山文旅')
  expect((await as('PUT', `organization/join/${(await waiting())[0].organizationUserId}/audit:fail`)).code).toBe(0)

  // Somebody else manages the theatre: there the first manager is staff, but still has a say on the company itself.
  const director = staff.addAccount({ mobile: '15500000002', name: '高远', isRealName: 1 })
  staff.manage(director.id, [theatre.id])
  const asDirector = own.as('15500000002')
  expect((await asDirector('POST', 'organization', { name: '高远剧社', projectId: 1 })).msg).toBe('权限不足')
  staff.memberships.remove(staff.membership(boss.id, theatre.id)!.id)
  const moved = { id: theatre.id, name: '远山歌剧院', parentId: travel.id }
  expect((await asDirector('PUT', `organization/${theatre.id}`, moved)).msg).toBe('权限不足')
  expect((await as('PUT', `organization/${theatre.id}`, moved)).code).toBe(0)

  expect((await own.as('15500000003')('POST', `organization/join?organizationId=${theatre.id}`)).code).toBe(0)
  expect(await waiting(), 'the director decides').toEqual([])
  staff.accounts.change(director.id, { state: 'disabled' })
  const [asked] = await waiting()
  expect(asked).toMatchObject({ userName: '林溪' })
  expect((await as('PUT', `organization/join/${asked.organizationUserId}/audit:pass`)).code).toBe(0)
  expect(staff.membership(guest.id, theatre.id)).toBeTruthy()
  await own.close()
})

test('where people state their names themselves, the one that the office made up is none', async () => {
  const { settings, staff } = office.office
  const { id, mobile, name } = staff.addAccount({ mobile: '13700005678' })
  settings.statesNames = true
  const state = async (name: string) => (await office.as(mobile)('PUT', 'user/revise/person', { name })).msg
  expect([await state(name), staff.accounts.get(id)!.isRealName]).toEqual(['请输入姓名', 0])
  expect([await state('沈小满'), staff.accounts.get(id)!.isRealName]).toEqual(['提交成功', 1])
  settings.statesNames = undefined
})

test('who is gone since today reads why they can ask again tomorrow only', async () => {
  const { endPlace, membership, organizationsOf, held, reopen } = office.office.staff
  const { id } = office.account(staff)
  const [company] = organizationsOf(id)
  const apply = async () => (await office.as(staff)('POST', `organization/join?organizationId=${company.id}`)).msg
  expect(await apply()).toBe('您已在该组织机构')
  endPlace(membership(id, company.id)!, { heldUntil: getFormattedDate() })
  expect(await apply()).toBe('您今日刚离职，请明天再申请加入')
  reopen(held(id, company.id)[0])
})
