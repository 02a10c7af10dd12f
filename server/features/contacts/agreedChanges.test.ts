import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { departure, entry, regular, transfer } from '~/model/rules/applicationTypes'
import { getFormattedDate, nowText } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import { passed } from '~/model/rules/decisionStates'
import { noDepartment } from '~/model/rules/departmentTree'
import { openTestOffice } from '~/tests/office'
import { kind } from '../../core/data/records'
import type { Filed } from '../../core/decisions/applicationEffects'
import type { Membership } from '../../core/people/membership'

const boss = '13800000001'
let office: Awaited<ReturnType<typeof openTestOffice>>
let home: number
let sister: number
beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  office = await openTestOffice()
  const { staff } = office.office
  home = staff.organizationsOf(id(boss))[0].id
  sister = staff.organizations.add({ name: '姊妹公司', parentId: null }).id
})
afterAll(async () => {
  await office.close()
  vi.useRealTimers()
})
const id = (mobile: string) => office.account(mobile).id
const day = (from: number) => dayAfter(getFormattedDate(), from)
const wait = async (days: number) => {
  vi.setSystemTime(Date.now() + days * 86_400_000)
  await office.office.scheduledJobs.tick()
}

let numbers = 13_600_000_000
const person = (name: string, places: number[], place: Partial<Membership> = {}) => {
  const account = office.office.staff.addAccount({ mobile: String(++numbers), name, isRealName: 1 })
  for (const organizationId of places)
    office.office.staff.memberships.add({
      ...{ userId: account.id, organizationId, departmentId: null, roles: [], employeeType: 1, status: 1 },
      ...{ joined: Date.now() - 300 * 86_400_000, firstDay: day(-300), ...place },
    })
  return account
}
const place = (mobile: string) => office.office.staff.membership(id(mobile), home)

const days = {
  [entry]: 'joinDate',
  [regular]: 'toRegularWorker',
  [transfer]: 'transferDate',
  [departure]: 'leaveOfficeDate',
}
/** An application to which the boss has agreed. */
const agree = (userId: number, type: keyof typeof days, from: number, values: Record<string, string> = {}) => {
  const { store, applicationEffects } = office.office
  const params = { [days[type]]: String(Date.parse(day(from))), ...values }
  const step = { id: 1, userId: id(boss), organizationId: home, result: passed }
  const paper = {
    ...{ applicationType: type, userId, organizationId: home, createTime: nowText(), attachments: [] },
    ...{ status: passed, steps: [step], turn: [], acted: [], copied: [] },
    params: Object.entries(params).map(([code, value]) => ({ code, value, name: '' })),
  } as unknown as Filed
  return store.atomic(() => {
    applicationEffects.check(paper)
    const filed = kind<Filed>(store, 'application').add(paper)
    applicationEffects.apply(filed, id(boss))
    return filed
  })
}
const enter = (mobile: string, employeeName: string, from = 0, filer = boss) =>
  agree(id(filer), entry, from, { mobile, employeeName, employeeType: '1', department: noDepartment })
/** Whether it can be taken back; then it is. */
const recall = (paper: ReturnType<typeof agree>, by = boss) => {
  const undo = office.office.applicationEffects.recall(paper, id(by))
  if (undo) office.office.atomic(undo)
  return !!undo
}

const asksToJoin = async (mobile: string) =>
  (await office.as(mobile)('POST', `organization/join?organizationId=${home}`)).msg as string
const waiting = async () =>
  (await office.as(boss)('GET', 'organization/join/list?status=0')).data.records.map(
    (it: { userName: string }) => it.userName,
  )

test('who works elsewhere and has said yes comes on their day, unless the entry is taken back; who leaves again is decided on anew', async () => {
  const { staff } = office.office
  const [comes, comesNot] = ['叶秋', '叶冬'].map(name => person(name, [sister]))
  const papers = [comes, comesNot].map(({ mobile, name }) => enter(mobile, name, 3))
  for (const { mobile } of [comes, comes, comesNot]) expect(await asksToJoin(mobile)).toContain(`您将于${day(3)}加入`)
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

test('whoever files entries puts out nobody who is at work, also where nobody clocks', async () => {
  const [filer, hr] = [person('填单的', [home]), person('人事', [home], { roles: ['ROLE_HUMAN_MANAGER'] })]
  const [works, ghost] = [person('不打卡', []), person('没来过', [])]
  const papers = [works, ghost].map(({ mobile, name }) => enter(mobile, name, 0, filer.mobile))
  await wait(30)
  await office.as(works.mobile)('GET', 'employee/list')
  const mayRecall = (by: string) => papers.map(paper => office.office.applicationEffects.mayRecall(paper, id(by)))
  expect([mayRecall(filer.mobile), mayRecall(hr.mobile)]).toEqual([
    [false, true],
    [true, true],
  ])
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
  const { departments } = office.office.staff
  const { id: gone } = departments.add({ name: '甲组', organizationId: home, parentId: home })
  const { mobile, id: userId } = person('调动的', [home], { departmentId: gone, heads: [gone], position: '主管' })
  const paper = agree(userId, transfer, 0, { newDepartment: noDepartment, position: '副手' })
  departments.remove(gone)
  expect(recall(paper, mobile)).toBe(true)
  expect(place(mobile)).toMatchObject({ departmentId: null, heads: [], position: '主管' })
})

test('a manager whose last day is over lets nobody in from another company of theirs', async () => {
  const chief = person('前经理', [home, sister], { roles: ['ROLE_ORGANIZATION_MANAGER'] })
  const newcomer = person('新来的', [])
  await asksToJoin(newcomer.mobile)
  const [{ organizationUserId }] = (await office.as(boss)('GET', 'organization/join/list?status=0')).data.records
  agree(chief.id, departure, -1)
  const pass = async (who: string) =>
    (await office.as(who)('PUT', `organization/join/${organizationUserId}/audit:pass`)).msg
  expect([await pass(chief.mobile), await pass(boss)]).toEqual(['权限不足', '同意成功'])
})

test('what is taken back undoes nothing that others have changed since', () => {
  const { departments, memberships } = office.office.staff
  const { id: departmentId } = departments.add({ name: '乙组', organizationId: home, parentId: home })
  const { mobile, id: userId } = person('转正的', [home], { status: 0, position: '学员' })
  const paper = agree(userId, regular, 0)
  memberships.change(place(mobile)!.id, { departmentId, heads: [departmentId], position: '组长' })
  expect(recall(paper, mobile)).toBe(true)
  expect(place(mobile)).toMatchObject({ status: 0, departmentId, heads: [departmentId], position: '组长' })
})
