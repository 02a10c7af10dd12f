import { expect, test, vi } from 'vitest'
import { newcomer, staffOffice } from '~/tests/staffOffice'
import { openOffice } from '../../core/office'
import { furnish } from '../../demo'

const [boss, head, tech, brand] = ['13800000001', '13800000002', '13800000003', '13800000004']
const {
  office,
  idOf,
  home,
  nameOf,
  day,
  wait,
  file,
  pass,
  leaves,
  entryOf,
  recalls,
  answer,
  person,
  place,
  companyOf,
  clocks,
} = staffOffice()

test('a company keeps a manager, or the operator names one', async () => {
  const { staff } = office().office
  const managers = () => staff.holders(staff.organizationsOf(idOf(boss))[0].id, 'ROLE_ORGANIZATION_MANAGER')
  const name = (userIds: number[]) =>
    office().as(boss)('POST', 'authorize/organize', { code: 'ROLE_ORGANIZATION_MANAGER', userIds })
  await name([idOf(boss)])
  expect(managers()).toEqual([idOf(boss)])
  const departure = { department: [{ name: '品牌组' }], leaveOfficeDate: day(9) }
  expect((await file(boss, 44, departure, brand)).msg).toBe('离职人员是唯一的组织机构管理员，请先增加一位管理员')
  await name([idOf(boss), idOf(tech)])
  const departs = await leaves(tech, 9)
  expect((await file(boss, 44, departure, brand)).msg, 'the other one leaves, too').toBe(
    '离职人员是唯一的组织机构管理员，请先增加一位管理员',
  )
  expect((await name([idOf(tech)])).msg).toBe('所选人员即将离职，请再选择一人')
  await office().as(tech)('PUT', `application/${departs}/revoke`)

  const first = {
    port: 0,
    data: ':memory:',
    timeZone: 'Asia/Shanghai',
    demo: false,
    demoPassword: 'halvo-demo',
    secret: 'test',
    adminMobile: '15500000001',
  }
  const small = openOffice(first)
  await furnish(small)
  const [place] = small.staff.memberships.find()
  small.staff.memberships.remove(place.id)
  expect(await furnish(small), 'whom they have let go').toContain('15500000001 from ADMIN_MOBILE has left')
  small.settings.adminMobile = '15500000002'
  expect(await furnish(small)).toContain('15500000002 now manages 我的公司')
  small.settings.adminMobile = '15500000003'
  expect(await furnish(small), 'not there').toContain('15500000003 has no account')
  small.settings.moved = [{ from: '15500000002', to: '15500000003' }]
  expect(await furnish(small), 'about to get that number').not.toContain('has no account')
})

test.each([
  ['until its day', 5, tech],
  ['on the day of the agreement, when a wrong one has gone by, by those who let people in', -30, boss],
])('an agreed departure can be taken back %s', async (_, days, who) => {
  const values = { department: [{ name: '品牌组' }], leaveOfficeDate: day(days) }
  const id = await pass(tech, 44, values, boss, [{ id: idOf(brand) }])
  const own = office().as(who)
  const state = async () => (await own('GET', `audit/detail?applicationId=${id}`)).data
  expect(await state()).toMatchObject({ status: 1, mayRecall: true })
  expect((await office().as(who === tech ? boss : tech)('PUT', `application/${id}/revoke`)).code).not.toBe(0)
  expect((await own('PUT', `application/${id}/revoke`)).msg).toBe('撤回成功')
  expect((await state()).status).toBe(3)
  expect(
    (await office().as(brand)('GET', 'message/notice/list?typeCode=APPROVAL')).data.records[0]?.name,
    'who has read that they leave',
  ).toBe('周子昂的离职申请已撤回')
  const copy = await office().as(brand)('GET', `audit/detail?applicationId=${id}`)
  expect(copy.data, 'their list leads there').toMatchObject({ status: 3 })
  expect((await office().as(tech)('PUT', `application/${id}/revoke`)).msg).toBe('该申请已处理')
  expect((await office().as(tech)('GET', 'employee/own')).data.resignationDate).toBe('')
})

test('whoever takes back a second departure leaves as was agreed first', async () => {
  const leaves = (date: string) => pass(tech, 44, { department: [{ name: '品牌组' }], leaveOfficeDate: date })
  const own = office().as(tech)
  const { memberships, left } = office().office.staff
  const lastDay = () => {
    const place = memberships.first({ userId: idOf(tech) }) ?? left.first({ userId: idOf(tech) }, '-id')
    return place!.lastDay ?? ''
  }
  const first = await leaves(day(10))
  for (const wrong of [-30, 200]) {
    const id = await leaves(day(wrong))
    expect(lastDay()).toBe(day(wrong))
    expect((await office().as(wrong < 0 ? boss : tech)('PUT', `application/${id}/revoke`)).msg).toBe('撤回成功')
    expect(lastDay()).toBe(day(10))
  }
  expect((await own('PUT', `application/${first}/revoke`)).msg).toBe('撤回成功')
  expect(lastDay()).toBe('')
})

test('an agreed entry and transfer can be taken back until their day', async () => {
  const candidate = '13600000077'
  const move = { newDepartment: [{ name: '票务组' }], newDirectSuperior: [], transferDate: day(3), position: '-' }
  const table = [
    [boss, 41, { ...entryOf(candidate, '秦朗'), joinDate: day(3) }, '陈立远的入职申请已撤回'],
    [tech, 43, move, '周子昂的调动申请已撤回'],
  ] as const
  const { staff } = office().office
  const place = staff.memberships.first({ userId: idOf(tech) })
  for (const [who, type, values, told] of table) {
    const id = await pass(who, type, values, brand)
    if (who === tech) await office().as(boss)('PUT', 'audit/pass', { applicationId: id })
    expect((await office().as(who)('PUT', `application/${id}/revoke`)).msg).toBe('撤回成功')
    const { records } = (await office().as(brand)('GET', 'message/notice/list?typeCode=APPROVAL')).data
    expect(records[0].name, 'who has agreed hears of it').toBe(told)
  }
  await wait(4)
  expect(staff.memberships.first({ userId: staff.accounts.first({ mobile: candidate })?.id ?? -1 })).toBeUndefined()
  expect(staff.memberships.first({ userId: idOf(tech) })).toEqual(place)
})

test('what colleagues agree to among themselves takes effect once a manager agrees, too', async () => {
  const worker = '13900000013'
  const place = () =>
    office().office.staff.membership(idOf(worker), office().office.staff.organizationsOf(idOf(worker))[0].id)!
  const before = place().position
  const id = await pass(
    worker,
    43,
    { newDepartment: [{ name: '品牌组' }], newDirectSuperior: [], transferDate: day(-1), position: '副总' },
    '13900000014',
  )
  expect(place().position).toBe(before)
  const trail = (await office().as(worker)('GET', `audit/detail?applicationId=${id}`)).data
  expect([
    trail.status,
    trail.auditProcess.auditProcessDetails.map((step: { auditName: string }) => step.auditName),
  ]).toEqual([0, ['彭思远', '管理员']])
  expect((await office().as(boss)('PUT', 'audit/pass', { applicationId: id })).code).toBe(0)
  expect(place().position).toBe('副总')
})

test('a wrong transfer is undone until midnight, with the departments that nobody else heads since', async () => {
  const { staff } = office().office
  const [left, taken] = ['甲组', '乙组'].map(
    name => staff.departments.add({ name, organizationId: home(), parentId: home() }).id,
  )
  const mover = person('调动的', [home()], { departmentId: left, heads: [left, taken], position: '主管' })
  const before = place(mover.mobile)!
  const moves = () =>
    pass(mover.mobile, 43, {
      newDepartment: [{ name: '票务组' }],
      newDirectSuperior: [],
      transferDate: day(0),
      position: '副手',
    })
  const move = await moves()
  expect(place(mover.mobile)).toMatchObject({ position: '副手', heads: [] })
  person('接任的', [home()], { departmentId: taken, heads: [taken] })
  expect(await recalls(mover.mobile, move)).toBe('撤回成功')
  expect(place(mover.mobile)).toMatchObject({ departmentId: before.departmentId, position: '主管', heads: [left] })
  const next = await moves()
  await wait(1)
  expect(await recalls(mover.mobile, next)).toBe('该申请已处理')
})

test('a trial ends by itself after half a year, but not over what somebody has said; who is taken on is no intern', async () => {
  const begun = { status: 0, firstDay: day(-181) }
  const [quiet, asks, refused, older] = ['默', '问', '拒', '旧'].map(name => person(name, [home()], begun))
  office().office.staff.memberships.change(place(older.mobile)!.id, {
    firstDay: undefined,
    joined: Date.now() - 86_400_000,
  })
  const regular = { department: [{ name: '无' }], joinDate: day(-181), toRegularWorker: day(0) }
  for (const { mobile } of [asks, refused]) expect((await file(mobile, 42, regular, boss)).code).toBe(0)
  const { records } = (await office().as(boss)('GET', 'application/audit/list/me?result=0,3&pageSize=500')).data
  const { id: last } = records.at(-1)
  await office().as(boss)('PUT', 'audit/reject', { applicationId: last })
  const states = () => [quiet, asks, refused, older].map(({ mobile }) => place(mobile)!.status)
  await wait(1)
  expect(states()).toEqual([0, 0, 0, 0])
  await wait(2)
  expect(states()).toEqual([1, 0, 0, 0])

  const intern = person('实习的', [home()], { ...begun, employeeType: 2 })
  await pass(intern.mobile, 42, regular)
  expect(place(intern.mobile)).toMatchObject({ status: 1, employeeType: 1 })
})

test('who leaves one of two companies goes on in the other; where they had joined without a post its managers are told', async () => {
  const { staff } = office().office
  const guest = person('秦小三', [home()])
  const here = staff.organizations.add({ name: '控股', parentId: null }).id
  staff.manage(idOf(boss), [here])
  const asked = await office().as(guest.mobile)('POST', `organization/join?organizationId=${here}`)
  expect(asked.code).toBe(0)
  const [{ organizationUserId }] = (await office().as(boss)('GET', 'organization/join/list?status=0')).data.records
  expect(await answer(organizationUserId, 'pass')).toBe('同意成功')
  await wait(100)
  clocks(guest.id, 0)
  expect(await answer(organizationUserId, 'fail'), 'at work').toBe('该申请已处理')
  const phone = office().as(guest.mobile)
  staff.endPlace(place(guest.mobile)!)
  expect(await phone('GET', 'employee/list')).toMatchObject({ code: 10014, data: { organizationId: here } })
  const { records } = (await office().as(boss)('GET', 'message/notice/list?typeCode=NOTICE&pageSize=5')).data
  expect(records[0].name).toBe(`秦小三已离开${nameOf(home())}，在本组织机构中尚无部门，请确认是否保留`)
  await wait(1)
  expect([await answer(organizationUserId, 'fail', tech), await answer(organizationUserId, 'fail')]).toEqual([
    '权限不足',
    '驳回成功',
  ])
  expect(companyOf(guest.mobile)).toEqual([])
})

test('approved entries, transfers and departures take place on their day', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  vi.setSystemTime(new Date('2026-11-02T10:00:00+08:00'))
  // An earlier time is believed after ten minutes.
  for (let minute = 0; minute < 10; minute++) await office().office.scheduledJobs.tick()
  await pass(head, 41, { ...newcomer, mobile: '15512345678', joinDate: '2026-11-04' })
  for (const leaveOfficeDate of ['2026-11-03', '2026-11-04'])
    await pass(brand, 44, { department: [{ name: '品牌组' }], leaveOfficeDate })
  await pass(tech, 43, { newDepartment: [{ name: '品牌组' }], transferDate: '2026-11-02', position: '舞台经理' })

  const { staff, scheduledJobs } = office().office
  const departmentOf = (mobile: string) =>
    staff.departments.get(staff.memberships.first({ userId: staff.accounts.first({ mobile })?.id ?? -1 })?.departmentId)
      ?.name
  expect(departmentOf(tech)).toBe('品牌组')
  expect(departmentOf('15512345678')).toBeUndefined()
  // Whoever has let them in may hold another post by then.
  staff.memberships.change(staff.memberships.first({ userId: idOf(boss) })!.id, { roles: [] })
  vi.setSystemTime(new Date('2026-11-04T00:00:30+08:00'))
  await scheduledJobs.tick()
  expect(departmentOf('15512345678')).toBe('票务组')
  expect(staff.fileOf(idOf('15512345678')).gender).toBe(1)
  expect(office().account(brand).state, 'the last day is a working one').toBe('active')
  const session = office().as(brand)
  vi.setSystemTime(new Date('2026-11-05T00:00:30+08:00'))
  await scheduledJobs.tick()
  expect((await session('GET', 'user/person')).msg).toBe('您已离职请重新登录')
  vi.useRealTimers()
})
