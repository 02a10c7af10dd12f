import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { dayAfter } from '~/model/rules/dayMinutes'
import { getFormattedDate } from '~/model/rules/dates'
import { paramsOf } from '~/model/rules/templateFields'
import { openTestOffice } from '~/tests/office'
import { openOffice } from '../../core/office'
import { furnish } from '../../demo'
import { lockAccounts } from '../login/accountsLockedBySettings'
import { moveAccounts } from '../login/accountsMovedBySettings'

const [boss, tech, brand, both] = ['13800000001', '13800000003', '13800000004', '13800000005']
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  office = await openTestOffice()
})
afterAll(async () => {
  await office.close()
  vi.useRealTimers()
})
const idOf = (mobile: string) => office.account(mobile).id
const day = (from: number) => dayAfter(getFormattedDate(), from)
let answer: { code: number; msg: string }

const file = (who: string, type: number, values: object, approver = boss, copyUser: object[] = []) => {
  const params = paramsOf(fieldsOf(kindOf(type)!), {
    reason: '-',
    summary: '-',
    handover: '-',
    TransferType: '1',
    leaveOfficeReason: '1',
    ...values,
  })
  return office.as(who)('POST', 'application/submit', {
    applicationType: type,
    params,
    auditUser: [{ id: idOf(approver) }],
    copyUser,
  })
}
/** Filed and agreed to; the id of the application. */
const pass = async (
  who: string,
  type: number,
  values: object,
  approver = boss,
  copyUser: object[] = [],
): Promise<number> => {
  answer = await file(who, type, values, approver, copyUser)
  expect(answer.msg).toBe('提交成功')
  const [waiting] = (await office.as(approver)('GET', 'application/audit/list/me?result=0,3&pageSize=1')).data.records
  answer = await office.as(approver)('PUT', 'audit/pass', { applicationId: waiting.id })
  return waiting.id
}
const goes = (who: string, leaveOfficeDate: string) =>
  pass(who, 44, { department: [{ name: '品牌组' }], leaveOfficeDate })
const wait = async (days: number) => {
  vi.setSystemTime(Date.now() + days * 86_400_000)
  await office.office.scheduledJobs.tick()
}
/** Agreed too late: they are gone at midnight. */
const leave = async (who: string) => {
  await goes(who, day(-2))
  await wait(1)
}
const entryOf = (mobile: string, employeeName: string) => ({
  employeeName,
  gender: '1',
  employeeType: '1',
  department: [{ id: -1, name: '无' }],
  directSuperior: [],
  position: '-',
  mobile,
  joinDate: day(-1),
})
const enter = (mobile: string, name: string, approver = boss) => pass(boss, 41, entryOf(mobile, name), approver)
const login = async (mobile: string) => {
  const reply = await office.app.inject({
    method: 'POST',
    url: '/api/v1/oauth/sms',
    payload: { mobile, code: 'halvo-demo' },
  })
  return reply.json()
}

/** What each side reads of somebody. */
const reads = async (mobile: string) => {
  const [{ code, data }, hr, userId] = [await login(mobile), office.as(boss), idOf(mobile)]
  const row = (await hr('GET', 'person/wages/manager/user')).data.find((it: { userId: number }) => it.userId === userId)
  const own = async (path: string) =>
    (await office.app.inject({ url: `/api/v1/${path}`, headers: { authorization: `Bearer ${data?.token}` } })).json()
  return {
    login: code,
    works: data?.ifBelongToEnterprise,
    pay: !row ? 'none' : row.hasLeft ? 'left' : 'here',
    book: (await hr('GET', 'employee/list?pageSize=100')).data.records.some(
      (it: { userId: number }) => it.userId === userId,
    ),
    slips: code ? undefined : (await own('person/wages/own/list')).data.length,
    waits: code ? undefined : (await own('application/list/me?status=0')).data?.total,
  }
}
const payFor = async (mobile: string, title: string) => {
  const userId = idOf(mobile)
  await office.as(boss)('POST', 'person/wages', { userId, basicSalary: '1', payableSalary: '1', leftAmount: '1' })
  return office.as(boss)('POST', 'person/wages/release', { title, personWagesDtos: [{ userId }] })
}
const sign = async (mobile: string) => {
  const { token } = (await login(mobile)).data
  const headers = { authorization: `Bearer ${token}` }
  const [slip] = (await (await fetch(`${office.address}/api/v1/person/wages/own/list`, { headers })).json()).data
  const form = new FormData()
  form.set('personWagesId ', String(slip.id))
  form.set('file', new Blob([Buffer.from('89504e470d0a1a0a', 'hex')], { type: 'image/png' }), 'sign.png')
  return (await fetch(`${office.address}/api/v1/person/wages/sign`, { method: 'POST', headers, body: form })).json()
}

test('who leaves, stays elsewhere, comes back or is locked: what each side reads', async () => {
  const here = { login: 0, works: true, pay: 'here', book: true }
  const gone = { login: 0, works: false, pay: 'left', book: false }
  for (const mobile of [brand, both]) {
    await payFor(mobile, '11月工资条')
    expect(
      (await file(mobile, 42, { department: [{ name: '品牌组' }], joinDate: day(-9), toRegularWorker: day(9) })).code,
    ).toBe(0)
  }
  expect(await reads(brand)).toMatchObject({ ...here, slips: 1, waits: 1 })

  const session = office.as(brand)
  office.office.files.attachments.add({
    key: 'film',
    fileName: 'film.mp4',
    contentType: '',
    size: 60_000_000,
    bizCode: '',
    bizId: '',
    organizationId: null,
    userId: idOf(brand),
  })
  await leave(brand)
  expect((await session('GET', 'user/person')).msg).toBe('您已离职请重新登录')
  expect(await reads(brand)).toMatchObject({ ...gone, slips: 1, waits: undefined })
  expect((await payFor(brand, '12月工资条')).msg, 'the last month is still paid').toBe('发送成功！')
  expect(await reads(brand)).toMatchObject({ ...gone, slips: 2 })
  expect((await sign(brand)).msg, 'whatever they have uploaded at work').toBe('确认成功！')

  await leave(both)
  expect(await reads(both)).toMatchObject({ ...gone, works: true, slips: 1 })

  await enter(brand, '何雨桐')
  expect(await reads(brand), 'what waited has ended').toMatchObject({ ...here, slips: 2, waits: 0 })
  const [told] = (await office.as(brand)('GET', 'message/notice/list?typeCode=NOTICE')).data.records
  expect([told.name, JSON.parse(told.paramsJSON)]).toMatchObject([
    '您已加入海澜演艺有限公司',
    { status: 1, ifJoinOrganization: 0 },
  ])

  const lock = (mobiles: string[]) => office.office.atomic(() => lockAccounts(office.office, mobiles))
  const stolen = office.as(tech)
  lock([tech, '13800000008'])
  expect(await reads(tech)).toMatchObject({ login: 70027, pay: 'here', book: false })
  lock([])
  expect(await reads(tech)).toMatchObject(here)
  expect((await stolen('GET', 'user/person')).code, 'the stolen phone stays out').not.toBe(0)
  expect((await login('13800000008')).code, 'was closed before').toBe(70027)
})

test('a company keeps a manager, or the operator names one', async () => {
  const { staff } = office.office
  const managers = () => staff.holders(staff.organizationsOf(idOf(boss))[0].id, 'ROLE_ORGANIZATION_MANAGER')
  const name = (userIds: number[]) =>
    office.as(boss)('POST', 'authorize/organize', { code: 'ROLE_ORGANIZATION_MANAGER', userIds })
  await name([idOf(boss)])
  expect(managers()).toEqual([idOf(boss)])
  const departure = { department: [{ name: '品牌组' }], leaveOfficeDate: day(9) }
  expect((await file(boss, 44, departure, brand)).msg).toBe('离职人员是唯一的组织机构管理员，请先增加一位管理员')
  await name([idOf(boss), idOf(tech)])
  const departs = await goes(tech, day(9))
  expect((await file(boss, 44, departure, brand)).msg, 'the other one leaves, too').toBe(
    '离职人员是唯一的组织机构管理员，请先增加一位管理员',
  )
  expect((await name([idOf(tech)])).msg).toBe('所选人员即将离职，请再选择一人')
  await office.as(tech)('PUT', `application/${departs}/revoke`)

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
  expect(await furnish(small)).toContain('15500000001 now manages 我的公司')
  small.settings.adminMobile = '15500000002'
  expect(await furnish(small), 'there is one').not.toContain('now manages')
  small.settings.adminMobile = '15500000003'
  expect(await furnish(small), 'not there').toContain('15500000003 has no account')
  small.settings.moved = [{ from: '15500000001', to: '15500000003' }]
  expect(await furnish(small), 'about to get that number').not.toContain('has no account')
  small.store.close()
})

test('a form that begins with the people of the last one hears who of them has gone', async () => {
  const [leaver, sister] = ['13900000010', '13900000024']
  const [{ id: home }] = office.office.staff.organizationsOf(idOf(tech))
  const { name } = office.account(leaver)
  const people = `${idOf(boss)}@${home},${idOf(leaver)}@${home},${idOf(leaver)},${idOf(sister)}`
  const gone = async () =>
    (await office.as(tech)('GET', `employee/gone?people=${people}`)).data.map((person: { name: string }) => person.name)
  expect(await gone()).toEqual(['所选人员'])
  await leave(leaver)
  expect(await gone()).toEqual([name, name, '所选人员'])
})

test.each([
  ['until its day', 5, tech],
  ['on the day of the agreement, when a wrong one has gone by, by those who let people in', -30, boss],
])('an agreed departure can be taken back %s', async (_, days, who) => {
  const values = { department: [{ name: '品牌组' }], leaveOfficeDate: day(days) }
  const id = await pass(tech, 44, values, boss, [{ id: idOf(brand) }])
  const own = office.as(who)
  const state = async () => (await own('GET', `audit/detail?applicationId=${id}`)).data
  expect(await state()).toMatchObject({ status: 1, mayRecall: true })
  expect((await office.as(who === tech ? boss : tech)('PUT', `application/${id}/revoke`)).code).not.toBe(0)
  expect((await own('PUT', `application/${id}/revoke`)).msg).toBe('撤回成功')
  expect((await state()).status).toBe(3)
  expect(
    (await office.as(brand)('GET', 'message/notice/list?typeCode=APPROVAL')).data.records[0]?.name,
    'who has read that they leave',
  ).toBe('周子昂的离职申请已撤回')
  const copy = await office.as(brand)('GET', `audit/detail?applicationId=${id}`)
  expect(copy.data, 'their list leads there').toMatchObject({ status: 3 })
  expect((await office.as(tech)('PUT', `application/${id}/revoke`)).msg).toBe('该申请已处理')
  expect((await office.as(tech)('GET', 'employee/own')).data.resignationDate).toBe('')
})

test('whoever takes back a second departure leaves as was agreed first', async () => {
  const leaves = (date: string) => pass(tech, 44, { department: [{ name: '品牌组' }], leaveOfficeDate: date })
  const own = office.as(tech)
  const lastDay = () => office.office.staff.memberships.first({ userId: idOf(tech) })!.lastDay ?? ''
  const first = await leaves(day(10))
  for (const wrong of [-30, 200]) {
    const id = await leaves(day(wrong))
    expect(lastDay()).toBe(day(wrong))
    expect((await office.as(wrong < 0 ? boss : tech)('PUT', `application/${id}/revoke`)).msg).toBe('撤回成功')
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
  const { staff } = office.office
  const place = staff.memberships.first({ userId: idOf(tech) })
  for (const [who, type, values, told] of table) {
    const id = await pass(who, type, values, brand)
    if (who === tech) await office.as(boss)('PUT', 'audit/pass', { applicationId: id })
    expect((await office.as(who)('PUT', `application/${id}/revoke`)).msg).toBe('撤回成功')
    const { records } = (await office.as(brand)('GET', 'message/notice/list?typeCode=APPROVAL')).data
    expect(records[0].name, 'who has agreed hears of it').toBe(told)
  }
  await wait(4)
  expect(staff.memberships.first({ userId: staff.accounts.first({ mobile: candidate })?.id ?? -1 })).toBeUndefined()
  expect(staff.memberships.first({ userId: idOf(tech) })).toEqual(place)
})

test('who was let in by a wrong number is taken out again until they come; the number is free for its owner', async () => {
  const { staff } = office.office
  const number = '13600000078'
  const enters = (name: string) => pass(tech, 41, { ...entryOf(number, name), joinDate: day(0) })
  const takesBack = async (id: number) => (await office.as(tech)('PUT', `application/${id}/revoke`)).msg
  const organizationId = staff.organizationsOf(idOf(tech))[0].id
  const here = () =>
    staff.people(organizationId).flatMap(({ account }) => (account.mobile === number ? account.name : []))
  const wrong = await enters('秦朗')
  expect(here()).toEqual(['秦朗'])
  const ghost = idOf(number)
  expect(await takesBack(wrong)).toBe('撤回成功')
  expect([here(), staff.left.find({ userId: ghost })]).toEqual([[], []])
  const right = await enters('骆宾')
  expect(here()).toEqual(['骆宾'])
  office.office.knownNetworks.came(idOf(number), '')
  expect(await takesBack(right), 'the owner of the number has looked in').toBe('撤回成功')
  expect(here()).toEqual([])
})

test('of two people or departments of one name the chosen one counts; without a choice the managers are told', async () => {
  const { staff } = office.office
  const organizationId = staff.organizationsOf(idOf(tech))[0].id
  const [one, two] = staff.people(organizationId).filter(({ userId }) => ![boss, tech].map(idOf).includes(userId))
  for (const { userId } of [one, two]) staff.accounts.change(userId, { name: '王五' })
  const [left, right] = ['甲', '乙'].map(
    () => staff.departments.add({ name: '后勤', organizationId, parentId: organizationId }).id,
  )
  const own = () => staff.membership(idOf(tech), organizationId)!
  const move = (department: object, superior: object) =>
    pass(tech, 43, {
      newDepartment: [{ name: '后勤', ...department }],
      newDirectSuperior: [{ name: '王五', ...superior }],
      transferDate: day(-1),
      position: '-',
    })
  await move({ id: right }, { id: two.userId })
  expect(own()).toMatchObject({ departmentId: right, superiorId: two.userId })
  await move({ id: left }, {})
  expect(own()).toMatchObject({ departmentId: left })
  expect(own().superiorId).toBeUndefined()
  const [told] = (await office.as(boss)('GET', 'message/notice/list?typeCode=NOTICE')).data.records
  expect(told.name).toContain('未找到直属上级“王五”')
  const forged = await file(tech, 43, {
    newDepartment: [{ name: '后勤', id: left }],
    newDirectSuperior: [{ name: '王五', id: idOf(boss) }],
    transferDate: day(-1),
    position: '-',
  })
  expect(forged.msg).toBe('所选人员或部门已变更，请重新选择')
})

test('what colleagues agree to among themselves takes effect once a manager agrees, too', async () => {
  const worker = '13900000013'
  const place = () =>
    office.office.staff.membership(idOf(worker), office.office.staff.organizationsOf(idOf(worker))[0].id)!
  const before = place().position
  const id = await pass(
    worker,
    43,
    { newDepartment: [{ name: '品牌组' }], newDirectSuperior: [], transferDate: day(-1), position: '副总' },
    '13900000014',
  )
  expect([answer.code, place().position]).toEqual([0, before])
  const trail = (await office.as(worker)('GET', `audit/detail?applicationId=${id}`)).data
  expect([
    trail.status,
    trail.auditProcess.auditProcessDetails.map((step: { auditName: string }) => step.auditName),
  ]).toEqual([0, ['彭思远', '管理员']])
  expect((await office.as(boss)('PUT', 'audit/pass', { applicationId: id })).code).toBe(0)
  expect(place().position).toBe('副总')
})

test('whoever gets the number of somebody who has left never becomes that person, who has their own back when they return', async () => {
  const singer = '13900000008'
  const { name } = office.account(singer)
  const { staff, settings } = office.office
  const old = idOf(singer)
  await payFor(singer, '11月工资条')
  const slips = async () => (await office.as(singer)('GET', 'person/wages/own/list')).data.length
  const tried = async (employeeName: string) => (await file(boss, 41, entryOf(singer, employeeName), tech)).msg
  await leave(singer)
  expect(await tried('新同事')).toBe(`该手机号曾属于已离职的${name}，请先由系统管理员释放`)
  expect((await file('13900000022', 41, entryOf(singer, '新同事'), '13900000024')).msg, 'elsewhere in the group').toBe(
    '该手机号曾属于离职人员，请先由系统管理员释放',
  )
  settings.locked = [singer]
  expect(await tried(` ${name}`)).toBe('该手机号已停用，请先由系统管理员恢复')

  const ownerAfter = async (days: number) => {
    await wait(days)
    return staff.accounts.first({ mobile: singer })?.id
  }
  expect([await ownerAfter(91), (settings.locked = []), await ownerAfter(1)], 'as long as it is locked').toEqual([
    old,
    [],
    undefined,
  ])

  await enter(singer, '新同事', tech)
  expect([await slips(), office.account(singer).name]).toEqual([0, '新同事'])
  await leave(singer)
  const next = idOf(singer)
  await wait(60)
  await slips()
  expect([await ownerAfter(60), await ownerAfter(31)], 'as long as they open the app').toEqual([next, undefined])
  await enter(singer, name, tech)
  expect([idOf(singer), await slips()]).toEqual([old, 1])
})

test('the operator gives an account another number once, and never that of somebody who works here', async () => {
  const [one, fresh, owner] = ['13900000009', '13600000001', idOf('13900000009')]
  const told = [vi.spyOn(console, 'log'), vi.spyOn(console, 'warn')].map(spy => spy.mockImplementation(() => {}))
  const move = (from: string, to?: string) => {
    for (const spy of told) spy.mockClear()
    office.office.atomic(() => moveAccounts(office.office, [{ from, to }]))
    return told.flatMap(({ mock }) => mock.calls.flat()).join()
  }
  const ownerOf = (mobile: string) => office.office.staff.accounts.first({ mobile })?.id
  const session = office.as(one)
  expect(move(one, tech)).toContain(`works here with the number ${tech}`)
  expect([ownerOf(one), (await session('GET', 'user/person')).code]).toEqual([owner, 0])
  // They had logged in with it before anybody wrote it down.
  const begun = office.office.staff.addAccount({ mobile: fresh }).id
  expect(move(one, fresh)).toContain(`now logs in with ${fresh}`)
  expect([ownerOf(fresh), ownerOf(one), (await session('GET', 'user/person')).code]).toEqual([owner, undefined, 10013])

  const newcomer = office.office.staff.addAccount({ mobile: one, name: '新同事' }).id
  expect([move(one, fresh), ownerOf(one)], 'it still stands there').toEqual(['', newcomer])
  expect(move(one)).toContain(`${one} is free`)
  const last = office.office.staff.addAccount({ mobile: one, name: '又一人' }).id
  expect(move(one, '13600000002'), 'who of the two?').toContain('several people')
  office.office.staff.addAccount({ mobile: '13600000002', name: '新同事' })
  move(one, '13600000002')
  expect([ownerOf('13600000002'), ownerOf(one)]).toEqual([newcomer, last])
  expect(begun).not.toBe(owner)
  for (const spy of told) spy.mockRestore()
})
