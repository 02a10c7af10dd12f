import { expect, test } from 'vitest'
import { departure, entry, regular, transfer } from '~/model/rules/applicationTypes'
import { nowText } from '~/model/rules/dates'
import { passed, withdrawn } from '~/model/rules/decisionStates'
import { noDepartment } from '~/model/rules/departmentTree'
import { staffOffice } from '~/tests/staffOffice'
import { kind } from '../../core/data/records'
import type { Filed } from '../../core/decisions/applicationEffects'

const [boss, tech] = ['13800000001', '13800000003']
const { office, idOf, home, sister, day, wait, file, pass, person, place, clocks, newNumber } = staffOffice()

const days = {
  [entry]: 'joinDate',
  [regular]: 'toRegularWorker',
  [transfer]: 'transferDate',
  [departure]: 'leaveOfficeDate',
}
/** An application to which the boss has agreed. */
const agree = (
  userId: number,
  type: keyof typeof days,
  from: number,
  values: Record<string, string> = {},
  organizationId = home(),
) => {
  const { store, applicationEffects } = office().office
  const params = { [days[type]]: String(Date.parse(day(from))), ...values }
  const step = { id: 1, userId: idOf(boss), organizationId, result: passed }
  const paper = {
    ...{ applicationType: type, userId, organizationId, createTime: nowText(), attachments: [] },
    ...{ status: passed, steps: [step], turn: [], acted: [], copied: [] },
    params: Object.entries(params).map(([code, value]) => ({ code, value, name: '' })),
  } as unknown as Filed
  return store.atomic(() => {
    applicationEffects.check(paper)
    const filed = kind<Filed>(store, 'application').add(paper)
    applicationEffects.apply(filed, idOf(boss))
    return filed
  })
}
const enter = (mobile: string, employeeName: string, from = 0, filer = boss) =>
  agree(idOf(filer), entry, from, { mobile, employeeName, employeeType: '1', department: noDepartment })
/** Whether it can be taken back; then it is. */
const recall = (paper: ReturnType<typeof agree>, by = boss) => {
  const undo = office().office.applicationEffects.recall(paper, idOf(by))
  if (undo)
    office().office.atomic(() => {
      undo()
      kind<Filed>(office().office.store, 'application').change(paper.id, { status: withdrawn })
    })
  return !!undo
}

const asksToJoin = async (mobile: string) =>
  (await office().as(mobile)('POST', `organization/join?organizationId=${home()}`)).msg as string
const waiting = async () =>
  (await office().as(boss)('GET', 'organization/join/list?status=0')).data.records.map(
    (it: { userName: string }) => it.userName,
  )

test('who works elsewhere and has said yes comes on their day, unless the entry is taken back; who leaves again is decided on anew', async () => {
  const { staff } = office().office
  const [comes, comesNot] = ['叶秋', '叶冬'].map(name => person(name, [sister()]))
  const papers = [comes, comesNot].map(({ mobile, name }) => enter(mobile, name, 3))
  for (const { mobile } of [comes, comes, comesNot]) expect(await asksToJoin(mobile)).toContain(`您将于${day(3)}加入`)
  const last = (await office().as(comes.mobile)('GET', 'organization/join/own')).data
  expect(last, 'what their page tells them').toMatchObject({ status: passed })
  await wait(1)
  expect(await waiting(), 'agreed already').toEqual([])
  expect(recall(papers[1])).toBe(true)
  expect(await waiting()).toEqual(['叶冬'])
  await wait(2)
  expect([comes, comesNot].map(({ mobile }) => place(mobile)?.firstDay)).toEqual([day(0), undefined])

  expect(recall(papers[0])).toBe(true)
  expect(place(comes.mobile)).toBeUndefined()
  enter(comes.mobile, '叶秋')
  expect(await asksToJoin(comes.mobile)).toContain('您已加入')
  staff.endPlace(place(comes.mobile)!)
  expect(await asksToJoin(comes.mobile)).toContain('请等待管理员审核')
})

test('who has said yes isn’t asked again when their day is put right, but reads of it', async () => {
  const { mobile, name } = person('叶春', [sister()])
  const wrong = enter(mobile, name, 10)
  await asksToJoin(mobile)
  enter(mobile, name, 3)
  const { records } = (await office().as(mobile)('GET', 'message/notice/list?typeCode=NOTICE')).data
  expect(records.map((it: { name: string }) => it.name)).toEqual([
    `您将于${day(3)}加入海澜演艺有限公司`,
    '海澜演艺有限公司已同意您入职，提交加入申请后生效',
  ])
  expect(recall(wrong)).toBe(true)
  expect(await waiting(), 'nothing is left to be decided').not.toContain(name)
  await wait(3)
  expect(place(mobile)).toMatchObject({ firstDay: day(0) })
})

test.each([
  { first: 10, second: 3, after: 3 },
  { first: 3, second: 10, after: 3 },
  { first: 10, second: 3, after: 0 },
])(
  'who has said yes comes on their day, whatever an entry of a wrong day has done until it was taken back: %o',
  async ({ first, second, after }) => {
    const { mobile, name } = person('叶雨', [sister()])
    const papers = [first, second].map(from => ({ from, paper: enter(mobile, name, from) }))
    await asksToJoin(mobile)
    await wait(after)
    expect(place(mobile)?.firstDay).toBe(after ? day(0) : undefined)
    expect(recall(papers.find(({ from }) => from === 3)!.paper)).toBe(true)
    expect(place(mobile)).toBeUndefined()
    expect((await waiting()).join(), 'nothing is left to be decided').not.toContain(name)
    await wait(10 - after)
    expect(place(mobile)?.firstDay).toBe(day(0))
  },
)

test.each(['叶新', '笔误'])('who was let in as %s by the wrong company comes to the right one', async employeeName => {
  office().office.staff.manage(idOf(boss), [sister()])
  const mobile = newNumber()
  const fields = { mobile, employeeName, employeeType: '1', department: noDepartment }
  const wrong = agree(idOf(boss), entry, 0, fields, sister())
  enter(mobile, '叶新', 2)
  expect(recall(wrong)).toBe(true)
  await wait(2)
  expect([place(mobile)?.firstDay, office().account(mobile).name]).toEqual([day(0), '叶新'])
})

test('who says yes during their last night elsewhere comes after it, and can still be put out', async () => {
  let isNight = true
  office().office.applicationEffects.on(departure, { isUnderWay: () => isNight })
  const { mobile, name, id } = person('叶夜', [sister()])
  const paper = enter(mobile, name, 2)
  agree(id, departure, 1, {}, sister())
  await wait(2)
  expect(await asksToJoin(mobile)).toContain(`您将于${day(0)}加入`)
  isNight = false
  await wait(1 / 24)
  expect([place(mobile, sister()), place(mobile)?.firstDay]).toEqual([undefined, day(0)])
  expect(recall(paper)).toBe(true)
  expect(place(mobile)).toBeUndefined()
})

test('whoever files entries puts out nobody who is at work, also where nobody clocks', async () => {
  const [filer, hr] = [person('填单的', [home()]), person('人事', [home()], { roles: ['ROLE_HUMAN_MANAGER'] })]
  const [works, ghost] = [person('不打卡', []), person('没来过', [])]
  const papers = [works, ghost].map(({ mobile, name }) => enter(mobile, name, 0, filer.mobile))
  await wait(30)
  await office().as(works.mobile)('GET', 'employee/list')
  const mayRecall = (by: string) => papers.map(paper => office().office.applicationEffects.mayRecall(paper, idOf(by)))
  expect([mayRecall(filer.mobile), mayRecall(hr.mobile)]).toEqual([
    [false, true],
    [true, true],
  ])
})

test('whoever filed it takes back what puts an earlier entry right, also of somebody at work', () => {
  const filer = person('填错的', [home()])
  const { mobile, name, id } = person('打卡的', [home()])
  clocks(id, 0)
  for (const from of [-10, 10]) {
    const paper = enter(mobile, name, from, filer.mobile)
    expect(recall(paper, filer.mobile)).toBe(true)
    expect(place(mobile)).toMatchObject({ firstDay: day(-300) })
  }
})

test('who has worked here for long isn’t on trial once their first day is put right', () => {
  const { mobile, name } = person('老员工', [])
  const status = (from: number) => (enter(mobile, name, from), place(mobile)!.status)
  expect([status(-60), status(-600), status(-30)]).toEqual([0, 1, 0])
})

test('an entry whose day was wrong says nothing on that day, once a later one has let them in', async () => {
  const [stays, leaves] = ['早来的', '早走的'].map(name => person(name, []))
  for (const { mobile, name } of [stays, leaves]) for (const from of [4, 2]) enter(mobile, name, from)
  await wait(2)
  office().office.staff.endPlace(place(leaves.mobile)!)
  const coming = office().office.staff.coming(home())
  expect(coming.map(({ userId }) => userId)).toEqual(expect.not.arrayContaining([leaves.id]))
  await wait(2)
  expect([stays, leaves].map(({ mobile }) => place(mobile)?.firstDay)).toEqual([day(-2), undefined])
})

test('who is gone at midnight can be let in for a later day already', async () => {
  const { mobile, name, id } = person('回来的', [home()])
  agree(id, departure, -1)
  enter(mobile, name, 2)
  await wait(1)
  expect(place(mobile)).toBeUndefined()
  await wait(1)
  expect(place(mobile)).toMatchObject({ firstDay: day(0) })
})

test('a second entry takes nothing back that was agreed since the first', async () => {
  const { mobile, name, id: userId } = person('骆宾', [])
  enter(mobile, name, -60)
  expect(place(mobile)!.status).toBe(0)
  agree(userId, regular, 0)
  enter(mobile, name, -61)
  expect(place(mobile)).toMatchObject({ status: 1, firstDay: day(-61) })

  // It would let them in for the rest of the day.
  agree(userId, departure, -1)
  expect(() => enter(mobile, name)).toThrow('骆宾今日离职，请撤回其离职申请，或明天再提交')
  await wait(1)
  enter(mobile, name)
  await wait(1)
  expect(place(mobile)).toMatchObject({ firstDay: day(-1) })
})

test('a transfer that is taken back leads into no department that is gone by then', () => {
  const { departments } = office().office.staff
  const { id: gone } = departments.add({ name: '甲组', organizationId: home(), parentId: home() })
  const { mobile, id: userId } = person('调动的', [home()], { departmentId: gone, heads: [gone], position: '主管' })
  const paper = agree(userId, transfer, 0, { newDepartment: noDepartment, position: '副手' })
  departments.remove(gone)
  expect(recall(paper, mobile)).toBe(true)
  expect(place(mobile)).toMatchObject({ departmentId: null, heads: [], position: '主管' })
})

test('a transfer into a department that was founded by mistake, too, can be taken back once that is gone', async () => {
  const { departments } = office().office.staff
  const [own, wrong] = ['辛组', '壬组'].map(
    name => departments.add({ name, organizationId: home(), parentId: home() }).id,
  )
  const { mobile, id } = person('辛组长', [home()], { departmentId: own, heads: [own] })
  const paper = agree(id, transfer, 0, { newDepartment: '壬组' })
  expect((await office().as(boss)('DELETE', `department/${wrong}`)).code).toBe(0)
  expect(place(mobile)).toMatchObject({ departmentId: null })
  expect(recall(paper, mobile)).toBe(true)
  expect(place(mobile)).toMatchObject({ departmentId: own, heads: [own] })
})

test('a manager whose last day is over lets nobody in from another company of theirs', async () => {
  const chief = person('前经理', [home(), sister()], { roles: ['ROLE_ORGANIZATION_MANAGER'] })
  const admin = person('前超管', [home(), sister()])
  office().office.staff.memberships.change(place(admin.mobile)!.id, { roles: ['ROLE_SUPPER_ADMIN'] })
  const newcomer = person('新来的', [])
  await asksToJoin(newcomer.mobile)
  const [{ organizationUserId }] = (await office().as(boss)('GET', 'organization/join/list?status=0')).data.records
  for (const { id } of [chief, admin]) agree(id, departure, -1)
  const pass = async (who: string) =>
    (await office().as(who)('PUT', `organization/join/${organizationUserId}/audit:pass`)).msg
  expect([await pass(chief.mobile), await pass(admin.mobile), await pass(boss)]).toEqual([
    '权限不足',
    '权限不足',
    '同意成功',
  ])
})

test('whoever asks for a department whose head is gone at midnight is heard by the managers', async () => {
  const { id: departmentId } = office().office.staff.departments.add({
    name: '庚组',
    organizationId: home(),
    parentId: home(),
  })
  const head = person('前组长', [home()], { departmentId, heads: [departmentId] })
  const { mobile } = person('想换组的', [home()])
  agree(head.id, departure, -1)
  expect((await office().as(mobile)('POST', `department/apply/join/${departmentId}`)).code).toBe(0)
  const [notice] = (await office().as(boss)('GET', 'message/notice/list?typeCode=NOTICE')).data.records
  expect(notice.name).toBe('想换组的申请加入庚组')
  expect((await office().as(boss)('PUT', `department/apply/join/${notice.id}/audit:pass`)).code).toBe(0)
  expect(place(mobile)).toMatchObject({ departmentId })
})

test.each([
  ['transfer', transfer],
  ['entry that puts an earlier one right', entry],
] as const)('who asks for a department still waits for an answer once a wrong %s is taken back', async (_, type) => {
  const { staff, notices } = office().office
  const [wanted, wrong] = ['子组', '丑组'].map(
    name => staff.departments.add({ name: `${name}${type}`, organizationId: home(), parentId: home() }).id,
  )
  const { mobile, name } = person('等答复的', [home()])
  expect((await office().as(mobile)('POST', `department/apply/join/${wanted}`)).code).toBe(0)
  const waits = () => notices.counted(idOf(boss)).get(home())
  const before = waits()
  const department = staff.departments.nameOf(wrong)
  const filer = type === transfer ? mobile : boss
  const said = { mobile, employeeName: name, employeeType: '1', department, newDepartment: department }
  const paper = agree(idOf(filer), type, 0, said)
  expect(place(mobile)).toMatchObject({ departmentId: wrong })
  expect(recall(paper, filer)).toBe(true)
  expect(waits()).toBe(before)
  const { records } = (await office().as(boss)('GET', 'message/notice/list?typeCode=NOTICE')).data
  const card = records.find((it: { name: string }) => it.name.endsWith(`申请加入子组${type}`))
  expect((await office().as(boss)('PUT', `department/apply/join/${card.id}/audit:pass`)).msg).toBe('已同意')
  expect(place(mobile)).toMatchObject({ departmentId: wanted })
})

test('what others have answered isn’t asked anew when a paper that had ended nothing is taken back', async () => {
  const { departments } = office().office.staff
  const [wanted, own] = ['寅组', '卯组'].map(
    name => departments.add({ name, organizationId: home(), parentId: home() }).id,
  )
  const { mobile, id } = person('当上组长的', [home()], { departmentId: own, status: 0 })
  expect((await office().as(mobile)('POST', `department/apply/join/${wanted}`)).code).toBe(0)
  const paper = agree(id, regular, 0)
  expect((await office().as(boss)('POST', 'department/made/head', { departmentId: own, headUserId: id })).code).toBe(0)
  const [card] = (await office().as(mobile)('GET', 'message/notice/list?typeCode=NOTICE')).data.records
  expect((await office().as(mobile)('PUT', `department/made/head/${card.id}/audit:pass`)).code).toBe(0)
  const waits = () => office().office.notices.counted(idOf(boss)).get(home())
  const before = waits()
  expect(recall(paper, mobile)).toBe(true)
  expect(place(mobile)).toMatchObject({ departmentId: own, heads: [own], status: 0 })
  expect(waits()).toBe(before)
})

test('what is taken back undoes nothing that others have changed since', () => {
  const { departments, memberships } = office().office.staff
  const { id: departmentId } = departments.add({ name: '乙组', organizationId: home(), parentId: home() })
  const { mobile, id: userId } = person('转正的', [home()], { status: 0, position: '学员' })
  const paper = agree(userId, regular, 0)
  memberships.change(place(mobile)!.id, { departmentId, heads: [departmentId], position: '组长' })
  expect(recall(paper, mobile)).toBe(true)
  expect(place(mobile)).toMatchObject({ status: 0, departmentId, heads: [departmentId], position: '组长' })
})

test('a head whose paper is taken back still heads their department, but for one that they have moved away from', () => {
  const { departments, memberships } = office().office.staff
  const [own, other, third] = ['丙组', '丁组', '戊组'].map(
    name => departments.add({ name, organizationId: home(), parentId: home() }).id,
  )
  const { mobile, id } = person('当组长的', [home()], { departmentId: own, heads: [own], status: 0 })
  const second = person('也当组长的', [home()], { departmentId: own, heads: [own] })
  expect(recall(agree(id, regular, 0), mobile)).toBe(true)
  expect(place(mobile)).toMatchObject({ departmentId: own, heads: [own], status: 0 })
  memberships.change(place(second.mobile)!.id, { heads: [] })
  for (const [now, heads] of [
    [own, [own]],
    [third, []],
  ] as const) {
    const paper = agree(id, transfer, 0, { newDepartment: '丁组' })
    expect(place(mobile)).toMatchObject({ departmentId: other, heads: [] })
    memberships.change(place(mobile)!.id, { departmentId: now })
    expect(recall(paper, mobile)).toBe(true)
    expect(place(mobile)).toMatchObject({ departmentId: now, heads })
  }
})

test('of two people or departments of one name the chosen one counts; without a choice the managers are told', async () => {
  const { staff } = office().office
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
  const [told] = (await office().as(boss)('GET', 'message/notice/list?typeCode=NOTICE')).data.records
  expect(told.name).toContain('未找到直属上级“王五”')
  const forged = await file(tech, 43, {
    newDepartment: [{ name: '后勤', id: left }],
    newDirectSuperior: [{ name: '王五', id: idOf(boss) }],
    transferDate: day(-1),
    position: '-',
  })
  expect(forged.msg).toBe('所选人员或部门已变更，请重新选择')
})
