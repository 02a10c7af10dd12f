import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { departure, entry } from '~/model/rules/applicationTypes'
import { nowText } from '~/model/rules/dates'
import { passed, pending } from '~/model/rules/decisionStates'
import { noDepartment } from '~/model/rules/departmentTree'
import { openTestOffice } from '~/tests/office'
import { staffOffice } from '~/tests/staffOffice'
import { kind } from '../../core/data/records'
import type { Filed } from '../../core/decisions/applicationEffects'

const boss = '13800000001'
const {
  office,
  idOf,
  home,
  sister,
  day,
  wait,
  file,
  leaves,
  recalls,
  join: asksToJoin,
  answer,
  person,
  place,
  companyOf,
  start,
} = staffOffice()
type Person = ReturnType<typeof person>

const group = (name: string, ...members: Person[]) => {
  vi.setSystemTime(Date.now() + 1)
  const { im, store } = office().office
  const ids = members.map(({ imId }) => imId)
  const target = `${name} ${ids.join()}`
  store.atomic(() => {
    im.groupStore.enter(target, ids, '')
    im.groupStore.save({ target, name, owner: ids[0] } as never)
  })
}
const space = async (name: string, owner: Person, ...members: Person[]) => {
  const kinds = { diskType: 1, spaceType: 2, partyBuildingType: -1 }
  expect((await office().as(owner.mobile)('POST', 'cloud/disk', { ...kinds, name })).code).toBe(0)
  const [{ id }] = (await office().as(owner.mobile)('GET', 'cloud/disk/list/member/me?diskType=1')).data.records
  const all = [owner, ...members].map(it => ({ memberId: it.id }))
  expect((await office().as(owner.mobile)('PUT', `cloud/disk/${id}/member`, all)).code).toBe(0)
}
/** The groups and spaces in whose lists they stand. */
const standsIn = ({ id, imId }: Person) => [
  ...office()
    .office.im.groupStore.of(imId)
    .map(({ name }) => name),
  ...kind<{ name: string; members: number[] }>(office().office.store, 'disk space')
    .find({ members: { has: id } })
    .map(({ name }) => name),
]
const agree = (userId: number, type: number, organizationId: number, values: Record<string, string>) => {
  const { store, applicationEffects } = office().office
  const steps = [{ id: 1, userId: idOf(boss), organizationId, result: passed }]
  const paper = {
    ...{ applicationType: type, userId, organizationId, createTime: nowText(), attachments: [], steps },
    ...{ status: passed, turn: [], acted: [], copied: [] },
    params: Object.entries(values).map(([code, value]) => ({ code, value, name: '' })),
  } as unknown as Filed
  return store.atomic(() => {
    const filed = kind<Filed>(store, 'application').add(paper)
    applicationEffects.apply(filed, idOf(boss))
    return filed
  })
}

test.each([
  ['over night', 1],
  ['over a weekend', 3],
])('who goes on to a sister company %s keeps what they were asked into there', async (_, from) => {
  const [colleague, next] = [person('旧同事', [home()]), person('新同事', [sister()])]
  office().office.staff.manage(idOf(boss), [sister()])
  const mover = person('换公司的', [home()])
  group('旧群', colleague, mover)
  group('新群', next, mover)
  await space('旧空间', colleague, mover)
  // Guests are asked in by whoever works with them.
  const guest = office().office.staff.memberships.add({ ...place(next.mobile, sister())!, organizationId: home() })
  await space('新空间', next, mover)
  const [made] = kind<{ name: string; organizationId: number }>(office().office.store, 'disk space').find({}, '-id')
  kind<{ organizationId: number }>(office().office.store, 'disk space').change(made.id, { organizationId: sister() })
  office().office.store.sql.exec(`DELETE FROM "membership records" WHERE id = ${guest.id}`)

  const { mobile, name, id } = mover
  const values = { mobile, employeeName: name, employeeType: '1', department: noDepartment }
  agree(idOf(boss), entry, sister(), { ...values, joinDate: String(Date.parse(day(from))) })
  agree(id, departure, home(), { leaveOfficeDate: String(Date.parse(day(0))) })
  await wait(1)
  if (from > 1) await wait(from - 1)
  expect([!!place(mobile), !!place(mobile, sister())]).toEqual([false, true])
  expect(standsIn(mover)).toEqual(['新群', '新空间'])
})

test('who ends on one day and begins anew on the next keeps all but their functions, of which the managers hear', async () => {
  const { staff } = office().office
  staff.memberships.change(place(boss)!.id, { roles: place(boss)!.roles.filter(it => it !== 'ROLE_HUMAN_MANAGER') })
  for (const { id, roles } of staff.memberships.find({ organizationId: home(), roles: { has: 'ROLE_HUMAN_MANAGER' } }))
    staff.memberships.change(id, { roles: roles.filter(it => it !== 'ROLE_HUMAN_MANAGER') })
  const intern = person('实习生', [home()], { roles: ['ROLE_HUMAN_MANAGER'] })
  const mate = person('同桌', [home()])
  group('同桌群', mate, intern)
  await space('同桌空间', mate, intern)
  const { mobile, name, id } = intern
  const values = { mobile, employeeName: name, employeeType: '1', department: noDepartment }
  agree(id, departure, home(), { leaveOfficeDate: String(Date.parse(day(0))) })
  agree(idOf(boss), entry, home(), { ...values, joinDate: String(Date.parse(day(1))) })
  await wait(1)
  expect([place(mobile), standsIn(intern)]).toMatchObject([{ firstDay: day(0), roles: [] }, ['同桌群', '同桌空间']])
  const { records } = (await office().as(boss)('GET', 'message/notice/list?typeCode=NOTICE')).data
  expect(records.map((it: { name: string }) => it.name).join()).toContain('暂无人员，请在职能分配中指定')
})

test('a guest who is let in by mistake, and put out again, is a guest as before; what they were asked into meanwhile is over', async () => {
  const [mate, both] = [person('空间主人', [home()]), person('两边的同事', [home(), sister()])]
  const guest = person('外来的客人', [sister()])
  const { store } = office().office
  const asIn = async (name: string) => {
    group(name, mate, both, guest)
    await space(name, mate, both)
    const [{ id }] = kind(store, 'disk space').find({}, '-id')
    const all = [mate, both, guest].map(it => ({ memberId: it.id }))
    expect((await office().as(both.mobile)('PUT', `cloud/disk/${id}/member`, all)).code, 'brought by a member').toBe(0)
  }
  await asIn('客人的')
  const request = await asksToJoin(guest.mobile)
  vi.setSystemTime(Date.now() + 60_000)
  expect(await answer(request, 'pass')).toBe('同意成功')
  group('误入后的', mate, guest)
  await space('误入后的', mate, guest)
  expect(standsIn(guest)).toHaveLength(4)
  expect(await answer(request, 'fail')).toBe('驳回成功')
  expect(standsIn(guest)).toEqual(['客人的', '客人的'])
})

test('who is to come back in spring has left until then, wherever else they work', async () => {
  const [mate, seasonal] = [person('常驻的', [home()]), person('季节工', [home(), sister()])]
  group('旺季群', mate, seasonal)
  await space('旺季空间', mate, seasonal)
  const { mobile, name, id } = seasonal
  const values = { mobile, employeeName: name, employeeType: '1', department: noDepartment }
  agree(idOf(boss), entry, home(), { ...values, joinDate: String(Date.parse(day(100))) })
  agree(id, departure, home(), { leaveOfficeDate: String(Date.parse(day(0))) })
  await wait(1)
  expect(standsIn(seasonal)).toEqual([])
})

test('a departure that was a slip takes nothing: not their place, their functions, what they head and hold, nor a worked day', async () => {
  const { staff, store } = office().office
  const { id: departmentId } = staff.departments.add({ name: '辛组', organizationId: home(), parentId: home() })
  const roles = ['ROLE_HUMAN_MANAGER']
  const worker = person('没走的', [home()], { departmentId, heads: [departmentId], roles })
  const junior = person('下属', [home()], { superiorId: worker.id })
  group('部门群', worker, junior)
  await space('部门空间', worker, junior)
  await office().as(worker.mobile)('POST', 'custom/own/add', { organizationId: home(), name: '客户', phone: '1' })
  await office().as(worker.mobile)('POST', `organization/join?organizationId=${sister()}`)
  await wait(1)
  vi.setSystemTime(new Date(`${day(0)}T12:00:00+08:00`))
  const bound = () => store.query('SELECT * FROM bound WHERE userId = ? ORDER BY at').all(worker.id)
  const holds = async () => {
    const { id: _, lastDay: _lastDay, ...own } = place(worker.mobile)!
    const customers = (await office().as(worker.mobile)('GET', `custom/own/list?origin=1&organizationId=${home()}`))
      .data
    return {
      own,
      lists: standsIn(worker),
      customers: customers.total,
      superior: place(junior.mobile)!.superiorId,
      bound: bound(),
    }
  }
  const before = await holds()
  for (const from of [-20, -1]) {
    const slip = await leaves(worker.mobile, from)
    expect([place(worker.mobile), staff.holders(home(), ...roles).includes(worker.id)]).toEqual([undefined, false])
    vi.setSystemTime(Date.now() + 3_600_000)
    await office().office.scheduledJobs.tick()
    expect(start([], [{ from: worker.mobile }]), 'their number, too').toContain('works here')
    expect(await recalls(boss, slip)).toBe('撤回成功')
    expect(await holds()).toEqual(before)
  }
  await wait(2)
  expect(await holds()).toEqual(before)
})

test('two who leave in one night leave the groups that they had together, wherever else one of them works', async () => {
  const [mate, first, second] = [
    person('留守的', [home()]),
    person('同走的甲', [home(), sister()]),
    person('同走的乙', [home()]),
  ]
  group('三人群', first, second, mate)
  group('两人群', second, first)
  for (const { id } of [first, second]) agree(id, departure, home(), { leaveOfficeDate: String(Date.parse(day(0))) })
  await wait(1)
  expect([first, second, mate].map(standsIn)).toEqual([[], [], ['三人群']])
})

test('who has left by a wrong day comes back with the right one, whichever paper is agreed to last', async () => {
  const worker = person('改日子的', [home()])
  const paper = (from: number) => file(worker.mobile, 44, { department: [{ name: '无' }], leaveOfficeDate: day(from) })
  for (const from of [-3, 4]) expect((await paper(from)).msg).toBe('提交成功')
  const { records } = (await office().as(boss)('GET', 'application/audit/list/me?result=0,3&pageSize=500')).data
  const [wrong, right] = records.slice(-2).map(({ id }: { id: number }) => id)
  const agrees = (applicationId: number) => office().as(boss)('PUT', 'audit/pass', { applicationId })
  await agrees(wrong)
  expect(companyOf(worker.mobile)).toEqual([])
  expect((await agrees(right)).code).toBe(0)
  expect(place(worker.mobile)).toMatchObject({ lastDay: day(4) })
  await wait(2)
  expect(place(worker.mobile)).toMatchObject({ lastDay: day(2) })
  await wait(3)
  expect(place(worker.mobile)).toBeUndefined()
})

test('what was decided while somebody was gone by a slip holds once they are back', async () => {
  const { staff } = office().office
  const [own, next] = ['壬组', '癸组'].map(name =>
    staff.departments.add({ name, organizationId: home(), parentId: home() }),
  )
  const at = { departmentId: own.id, heads: [own.id] }
  const [head, moved, left] = [
    person('前负责人', [home()], at),
    person('要调动的', [home()]),
    person('散了的', [home()]),
  ]
  const heir = person('新负责人', [home()], { departmentId: own.id })
  const values = { oldDepartment: [], oldDirectSuperior: [], newDirectSuperior: [], position: '新岗' }
  const filed = await file(moved.mobile, 43, { ...values, newDepartment: [next], transferDate: day(0) })
  expect(filed.msg).toBe('提交成功')
  const { records } = (await office().as(boss)('GET', 'application/audit/list/me?result=0,3&pageSize=500')).data
  const { id: waits } = records.at(-1)
  const gone = staff.departments.add({ name: '子组', organizationId: home(), parentId: home() })
  staff.memberships.change(place(left.mobile)!.id, { departmentId: gone.id })
  const slips: number[] = []
  for (const { mobile } of [head, moved, left]) slips.push(await leaves(mobile, -1))
  const named = { departmentId: own.id, headUserId: heir.id }
  expect((await office().as(boss)('POST', 'department/made/head', named)).msg).toBe('邀请发送成功')
  const [asked] = (await office().as(heir.mobile)('GET', 'message/notice/list?typeCode=NOTICE')).data.records
  expect((await office().as(heir.mobile)('PUT', `department/made/head/${asked.id}/audit:pass`)).code).toBe(0)
  expect((await office().as(boss)('PUT', 'audit/pass', { applicationId: waits })).code).toBe(0)
  expect((await office().as(boss)('DELETE', `department/${gone.id}`)).msg).toBe('删除成功')
  for (const slip of slips) expect(await recalls(boss, slip)).toBe('撤回成功')
  expect([head, heir, moved, left].map(({ mobile }) => place(mobile))).toMatchObject([
    { departmentId: own.id, heads: [] },
    { heads: [own.id] },
    { departmentId: next.id, position: '新岗' },
    { departmentId: null },
  ])
})

test('who begins anew on the next day isn’t moved, nor sent away, by what they had filed before', async () => {
  const { staff, store } = office().office
  const intern = person('又签约的', [home()])
  const { mobile, name, id } = intern
  const department = staff.departments.add({ name: '子丑组', organizationId: home(), parentId: home() })
  const move = {
    oldDepartment: [],
    oldDirectSuperior: [],
    newDirectSuperior: [],
    position: '-',
    newDepartment: [department],
  }
  expect((await file(mobile, 43, { ...move, transferDate: day(0) })).msg).toBe('提交成功')
  expect((await file(mobile, 44, { department: [{ name: '无' }], leaveOfficeDate: day(0) })).msg).toBe('提交成功')
  const values = { mobile, employeeName: name, employeeType: '1', department: noDepartment }
  agree(id, departure, home(), { leaveOfficeDate: String(Date.parse(day(0))) })
  agree(idOf(boss), entry, home(), { ...values, joinDate: String(Date.parse(day(1))) })
  await wait(1)
  const waits = kind<Filed>(store, 'application').count({ userId: id, status: pending })
  expect([!!place(mobile), waits]).toEqual([true, 0])
})

test('who has begun anew isn’t sent away by a departure of before, and whoever agrees to it late reads why', async () => {
  const intern = person('等批准的', [home()])
  const { mobile, name } = intern
  expect((await file(mobile, 44, { department: [{ name: '无' }], leaveOfficeDate: day(0) })).msg).toBe('提交成功')
  const { records } = (await office().as(boss)('GET', 'application/audit/list/me?result=0,3&pageSize=500')).data
  const { id: applicationId } = records.at(-1)
  const values = { mobile, employeeName: name, employeeType: '1', department: noDepartment }
  agree(idOf(boss), entry, home(), { ...values, joinDate: String(Date.parse(day(1))) })
  await wait(2)
  expect((await office().as(boss)('PUT', 'audit/pass', { applicationId })).msg).toContain('请驳回')
  expect((await office().as(boss)('PUT', 'audit/reject', { applicationId })).code).toBe(0)
  await wait(1)
  expect(place(mobile)).toMatchObject({ firstDay: day(-2) })
  expect(place(mobile)).not.toHaveProperty('lastDay')
})

test('where the last two leave in one night, the managers read once what is vacant', async () => {
  const { staff, store, notices } = office().office
  const company = staff.organizations.add({ name: '小公司', parentId: null }).id
  const manager = person('小公司的经理', [company], { roles: ['ROLE_ORGANIZATION_MANAGER', 'ROLE_OPERATION_MANAGER'] })
  const pair = ['甲', '乙'].map(name => person(`巡检员${name}`, [company], { roles: ['ROLE_HUMAN_MANAGER'] }))
  const walkers = { organizationId: company, patrolman: pair.map(({ id }) => id) }
  kind<object>(store, 'inspection task').add({ ...walkers, name: '夜巡', ends: Date.now() + 9 * 86_400_000 })
  const menders = { organizationId: company, repairmen: walkers.patrolman }
  kind<object>(store, 'inspection fault').add({ ...menders, pointName: '门口', userId: manager.id })
  for (const { id } of pair) agree(id, departure, company, { leaveOfficeDate: String(Date.parse(day(0))) })
  await wait(1)
  const { records } = notices.page(manager.id, null, 'NOTICE', { pageNumber: 1, pageSize: 20 } as never)
  expect(records.map(({ name }) => name.replace(/^.*离职，/, ''))).toEqual([
    '请重新选择',
    '门口的故障等待您的处理',
    '人事助手管理员暂无人员，请在职能分配中指定',
  ])
})

test('why somebody has left only those read who were asked, or told', async () => {
  const manager = person('另一位人事', [home()], { roles: ['ROLE_HUMAN_MANAGER'] })
  const leaver = person('有原因的', [home()])
  const paper = await leaves(leaver.mobile, 0)
  const reads = async () => (await office().as(manager.mobile)('GET', `audit/detail?applicationId=${paper}`)).msg
  const before = await reads()
  await wait(1)
  expect([before, await reads()]).toEqual(['权限不足', '权限不足'])
})

test('an update puts nobody out of a chat whose owner works with them, gives nobody an earlier first day, and ends what waited for midnight', async () => {
  const first = await openTestOffice()
  const data = mkdtempSync(join(tmpdir(), 'office-'))
  const settings = { ...first.office.settings, data }
  await first.close()
  const before = await openTestOffice({ settings })
  const { staff, store, im } = before.office
  const [here, there] = ['甲', '乙'].map(name => staff.organizations.add({ name, parentId: null }).id)
  const long = { departmentId: null, roles: [], employeeType: 1, status: 1, joined: Date.now() - 900 * 86_400_000 }
  let at = 15_300_000_000
  const employ = (name: string, ...companies: number[]) => {
    const account = staff.addAccount({ mobile: String(++at), name, isRealName: 1 })
    for (const organizationId of companies) staff.memberships.add({ ...long, userId: account.id, organizationId })
    return account
  }
  const director = employ('两边的经理', here, there)
  const [stays, moved, back, slip] = ['留下的', '换了的', '回来的', '误离的'].map(name => employ(name, here))
  const papers = kind<Filed>(store, 'application')
  const changes = kind<Record<string, unknown>>(store, 'staff change')
  const paper = (applicationType: number, userId: number, values: Record<string, string>) =>
    papers.add({
      ...{ applicationType, userId, organizationId: here, createTime: nowText(), attachments: [], steps: [] },
      ...{ status: passed, turn: [], acted: [], copied: [] },
      params: Object.entries(values).map(([code, value]) => ({ code, value, name: '' })),
    } as unknown as Filed).id
  // As earlier versions left them.
  for (const { id } of [moved, back]) staff.endPlace(staff.membership(id, here)!)
  staff.memberships.add({ ...long, userId: moved.id, organizationId: there })
  staff.memberships.add({ ...long, userId: back.id, organizationId: here, joined: Date.now() })
  const entered = paper(entry, director.id, { mobile: back.mobile, employeeName: back.name })
  changes.add({
    type: entry,
    date: '2023-03-01',
    applicationId: entered,
    userId: director.id,
    organizationId: here,
    approvers: [],
    status: passed,
  })
  const leaveOfficeDate = String(Date.parse(day(-5)))
  const left = paper(departure, slip.id, { leaveOfficeDate })
  changes.add({
    type: departure,
    date: day(0),
    applicationId: left,
    userId: slip.id,
    organizationId: here,
    approvers: [],
    status: 0,
  })
  staff.memberships.change(staff.membership(slip.id, here)!.id, {
    isOver: true,
    leavesOn: day(0),
    lastDay: day(-5),
  } as object)
  const ids = [director, stays, moved, slip].map(({ imId }) => imId)
  store.atomic(() => {
    im.groupStore.enter('near', ids, '')
    im.groupStore.save({ target: 'near', name: '近', owner: director.imId } as never)
    im.groupStore.enter('far', [stays.imId, moved.imId], '')
    im.groupStore.save({ target: 'far', name: '远', owner: stays.imId } as never)
  })
  store.sql.exec(
    `DELETE FROM step WHERE name IN ('chat groups of companies that people have left', 'first days that entries gave')`,
  )
  await before.close()
  store.close()

  const after = await openTestOffice({ settings })
  const now = after.office
  await after.app.ready()
  expect(now.staff.membership(slip.id, here), 'before anybody is answered').toBeUndefined()
  const members = () => [stays, moved, slip].map(({ imId }) => now.im.groupStore.members('near').has(imId))
  expect([members(), now.staff.membership(back.id, here)!.firstDay]).toEqual([[true, true, true], undefined])
  const lines = now.store.query('SELECT sender FROM im_message WHERE talk = ?').all('g far')
  expect([[...now.im.groupStore.members('far').keys()], lines], 'who goes says so').toEqual([
    [stays.imId],
    [{ sender: moved.imId }],
  ])
  expect(now.staff.held(slip.id, here)[0]?.lastDay).toBe(day(-5))
  vi.setSystemTime(Date.now() + 86_400_000)
  await now.scheduledJobs.tick()
  expect(members()).toEqual([true, true, false])
  await after.close()
  now.store.close()
  rmSync(data, { recursive: true })
})
