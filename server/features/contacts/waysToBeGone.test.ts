import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { dayAfter } from '~/model/rules/dayMinutes'
import { getFormattedDate } from '~/model/rules/dates'
import { paramsOf } from '~/model/rules/templateFields'
import { openTestOffice } from '~/tests/office'
import { kind } from '../../core/data/records'
import type { Membership } from '../../core/people/membership'
import { lockAccounts } from '../login/accountsLockedBySettings'
import { moveAccounts } from '../login/accountsMovedBySettings'
import { endPlaces } from '../login/operatorsOrders'

const [boss, tech] = ['13800000001', '13800000003']
let office: Awaited<ReturnType<typeof openTestOffice>>
let home: number
let sister: number
const told: string[] = []
beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  office = await openTestOffice()
  const { staff } = office.office
  home = staff.organizationsOf(id(boss))[0].id
  sister = staff.organizations.add({ name: '姊妹公司', parentId: null }).id
})
beforeEach(() => {
  for (const how of ['log', 'warn'] as const)
    vi.spyOn(console, how).mockImplementation((text: string) => void told.push(text))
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
/** As the office starts with these lines in its settings. */
const start = (locked: string[] = [], moved: { from: string; to?: string }[] = []) => {
  told.length = 0
  office.office.atomic(() => {
    endPlaces(office.office, locked)
    moveAccounts(office.office, moved)
    lockAccounts(office.office, locked)
  })
  return told.join('\n')
}

let numbers = 13_600_000_000
const newNumber = () => String(++numbers)
/** Somebody who has worked here for long, unless `place` says otherwise. */
const person = (name: string, places: number[], place: Partial<Membership> = {}) => {
  const mobile = newNumber()
  const { password } = office.account(boss)
  const account = office.office.staff.addAccount({ mobile, name, password, isRealName: 1 })
  for (const organizationId of places)
    office.office.staff.memberships.add({
      userId: account.id,
      organizationId,
      departmentId: null,
      firstDay: day(-300),
      roles: [],
      employeeType: 1,
      status: 1,
      joined: Date.now() - 300 * 86_400_000,
      ...place,
    })
  return account
}
const submit = (who: string, type: number, values: object, approver: string) =>
  office.as(who)('POST', 'application/submit', {
    applicationType: type,
    params: paramsOf(fieldsOf(kindOf(type)!), {
      reason: '-',
      summary: '-',
      handover: '-',
      TransferType: '1',
      leaveOfficeReason: '1',
      ...values,
    }),
    auditUser: [{ id: id(approver) }],
    copyUser: [],
  })
/** Filed and agreed to; the id of the application, or why not. */
const pass = async (who: string, type: number, values: object, approver = boss): Promise<number> => {
  const { code, msg } = await submit(who, type, values, approver)
  if (code) return msg
  const [{ id }] = (await office.as(approver)('GET', 'application/audit/list/me?result=0,3&pageSize=1')).data.records
  expect(await office.as(approver)('PUT', 'audit/pass', { applicationId: id })).toMatchObject({ code: 0 })
  return id
}
const entryOf = (mobile: string, employeeName: string, more: object = {}) => ({
  employeeName,
  gender: '1',
  employeeType: '1',
  department: [{ id: -1, name: '无' }],
  directSuperior: [],
  position: '-',
  mobile,
  joinDate: day(0),
  ...more,
})
const leaves = (mobile: string, from: number) =>
  pass(mobile, 44, { department: [{ name: '无' }], leaveOfficeDate: day(from) })
const recalls = async (who: string, application: number) =>
  (await office.as(who)('PUT', `application/${application}/revoke`)).msg
const mayRecall = async (who: string, application: number) =>
  !!(await office.as(who)('GET', `audit/detail?applicationId=${application}`)).data?.mayRecall
const place = (mobile: string, at = home) => office.office.staff.membership(id(mobile), at)
/** Each night the office writes down who didn't come. */
const misses = (userId: number, days: number) => {
  const { query } = office.office.store
  query(`INSERT OR IGNORE INTO duty VALUES (1, '{"clockType":1,"ruleId":1,"dateType":1,"spans":[]}')`).run()
  const row =
    'INSERT OR REPLACE INTO day (organizationId, date, userId, state, absent, dutyId) VALUES (?, ?, ?, 0, 1, 1)'
  for (let from = -days; from < 0; from++) query(row).run(home, day(from), userId)
}
const clocks = (userId: number, from: number) =>
  office.office.store
    .query('INSERT INTO punch (organizationId, userId, date, time) VALUES (?, ?, ?, ?)')
    .run(home, userId, day(from), Date.now() + from * 86_400_000)
const join = async (mobile: string) => {
  expect((await office.as(mobile)('POST', `organization/join?organizationId=${home}`)).code).toBe(0)
  return (await office.as(boss)('GET', 'organization/join/list?status=0&pageSize=10')).data.records[0]
    .organizationUserId as number
}
const answer = async (request: number, how: 'pass' | 'fail', who = boss) =>
  (await office.as(who)('PUT', `organization/join/${request}/audit:${how}`)).msg

/** What is open to them, and where others find them. `left` in the pay list: what is owed can still be paid. */
const table = `
                          login reads disk file group book search pay
works here                yes   yes   yes  yes  yes   yes  yes    here
left                      yes   -     -    -    -     -    -      left
left, works elsewhere     yes   -     -    yes  -     -    yes    left
last day was yesterday    yes   -     -    -    yes   yes  yes    here
the same, works elsewhere yes   -     -    yes  yes   yes  yes    here
ended by the operator     yes   -     -    -    -     -    -      left
entered by mistake        yes   -     -    -    -     -    -      -
joined by mistake         yes   -     -    -    -     -    -      -
comes no more             yes   -     -    -    -     -    -      left
locked out                -     -     -    -    yes   -    -      here
`

test('whoever is gone is gone behind all doors, also after a start without the settings', async () => {
  const { staff, im, files, store } = office.office
  const ways: Record<string, { who: ReturnType<typeof person>; goes?(mobile: string): unknown }> = {
    'works here': { who: person('一', [home]) },
    left: { who: person('二', [home]), goes: mobile => leaves(mobile, 0) },
    'left, works elsewhere': { who: person('三', [home, sister]), goes: mobile => leaves(mobile, 0) },
    'last day was yesterday': { who: person('四', [home]) },
    'the same, works elsewhere': { who: person('十', [home, sister]) },
    'ended by the operator': { who: person('五', [home]) },
    'entered by mistake': { who: person('六', []) },
    'joined by mistake': { who: person('七', []) },
    'comes no more': { who: person('八', []) },
    'locked out': { who: person('九', [home]) },
  }
  const of = (way: string) => ways[way].who
  const entries = new Map<string, number>()
  for (const way of ['entered by mistake', 'comes no more'])
    entries.set(way, await pass(tech, 41, entryOf(of(way).mobile, of(way).name)))
  const request = await join(of('joined by mistake').mobile)
  expect(await answer(request, 'pass')).toBe('同意成功')

  const everybody = Object.values(ways).map(({ who }) => who)
  store.atomic(() => {
    im.groupStore.enter(
      'all',
      [office.account(boss), ...everybody].map(({ imId }) => imId),
      '',
    )
    im.groupStore.save({ target: 'all', name: '全体', owner: office.account(boss).imId } as never)
  })
  const disk = 'diskType=1&spaceType=2&partyBuildingType=-1'
  await office.as(boss)('POST', 'cloud/disk', { diskType: 1, spaceType: 2, partyBuildingType: -1, name: '共享' })
  const [space] = (await office.as(boss)('GET', `cloud/disk/list/member/me?${disk}`)).data.records
  const members = [id(boss), ...everybody.map(({ id }) => id)].map(memberId => ({ memberId }))
  expect((await office.as(boss)('PUT', `cloud/disk/${space.id}/member`, members)).code).toBe(0)
  const photos = new Map(
    everybody.map(({ id: userId }) => [
      userId,
      files.attachments.add({
        ...{ key: `photo${userId}`, fileName: 'a.png', contentType: '', size: 1, bizCode: 'im', bizId: '' },
        ...{ organizationId: null, userId, secret: true },
      }),
    ]),
  )
  const rows = async () => {
    const [book, pay] = [
      (await office.as(boss)('GET', 'employee/list?pageSize=200')).data.records,
      (await office.as(boss)('GET', 'person/wages/manager/user')).data,
    ] as { userId: number; hasLeft?: boolean }[][]
    const found: string[] = []
    for (const [way, { who }] of Object.entries(ways)) {
      const ask = async (method: 'GET' | 'POST', path: string, payload?: object) => {
        const headers = { authorization: `Bearer ${office.token(who.mobile)}`, id: String(home) }
        return (await office.app.inject({ method, url: `/api/v1/${path}`, headers, payload })).json<{ code: number }>()
      }
      const owed = pay.find(({ userId }) => userId === who.id)
      const folder = { cloudDiskId: space.id, files: [{ name: `${Math.random()}`, parentId: -1, isDir: 1 }] }
      const doors = [
        (await ask('POST', 'oauth/sms', { mobile: who.mobile, code: 'halvo-demo' })).code === 0,
        (await ask('GET', 'employee/list')).code === 0,
        // From wherever they still work.
        (await office.as(who.mobile)('POST', 'cloud/disk/file', folder)).code === 0,
        files.mayOpen(photos.get(who.id)!, office.pass(who.mobile).cookie),
        im.groupStore.members('all').has(who.imId),
        book.some(({ userId }) => userId === who.id),
        im.people.search(who.mobile, 0).length > 0,
      ]
      const cells = [...doors.map(isOpen => (isOpen ? 'yes' : '-')), owed ? (owed.hasLeft ? 'left' : 'here') : '-']
      found.push([way, ...cells].join(' '))
    }
    return found
  }
  const expected = table
    .trim()
    .split('\n')
    .slice(1)
    .map(row => row.replaceAll(/\s+/g, ' ').trim())

  for (const { who, goes } of Object.values(ways)) await goes?.(who.mobile)
  expect(await recalls(boss, entries.get('entered by mistake')!)).toBe('撤回成功')
  expect(await answer(request, 'fail')).toBe('驳回成功')
  clocks(of('comes no more').id, 0)
  await wait(10)
  misses(of('comes no more').id, 8)
  expect(await recalls(boss, entries.get('comes no more')!)).toBe('撤回成功')
  for (const way of ['last day was yesterday', 'the same, works elsewhere']) await leaves(of(way).mobile, -1)
  const lines = [
    `${of('ended by the operator').mobile}@${staff.organizations.get(home)!.name}`,
    of('locked out').mobile,
  ]
  start(lines)
  expect(await rows()).toEqual(expected)

  start()
  const back = expected[0].replace('works here', 'locked out')
  expect(await rows(), 'a lock has ended nothing').toEqual([...expected.slice(0, -1), back])
})

const companyOf = (mobile: string) => office.office.staff.organizationsOf(id(mobile)).map(({ name }) => name)
const nameOf = (company: number) => office.office.staff.organizations.get(company)!.name
const ownerOf = (mobile: string) => office.office.staff.accounts.first({ mobile })?.id

test('a wrong digit: whoever owns the number has looked in, who filed the entry has left; HR puts them out, and no trace stays', async () => {
  const { staff } = office.office
  const [filer, hr] = [person('填单的', [home]), person('人事', [home], { roles: ['ROLE_HUMAN_MANAGER'] })]
  const mobile = newNumber()
  const entry = await pass(filer.mobile, 41, entryOf(mobile, '秦朗'))
  const stranger = id(mobile)
  const phone = office.as(mobile)
  office.office.knownNetworks.came(stranger, '')
  expect((await phone('GET', 'employee/list')).data.total).toBeGreaterThan(5)
  expect([await mayRecall(filer.mobile, entry), await mayRecall(hr.mobile, entry)]).toEqual([true, true])
  staff.endPlace(place(filer.mobile)!)
  const [copy] = (await office.as(hr.mobile)('GET', 'application/copy/list/me?pageSize=1')).data.records
  expect(copy.id, 'where they find it').toBe(entry)
  expect(await recalls(hr.mobile, entry)).toBe('撤回成功')
  expect((await phone('GET', 'employee/list')).code).not.toBe(0)
  expect([ownerOf(mobile), staff.left.find({ userId: stranger })]).toEqual([undefined, []])

  // The number is that of the next newcomer; the old paper has no power over them.
  const next = await pass(tech, 41, entryOf(mobile, '骆宾'))
  expect([id(mobile) === stranger, await mayRecall(boss, entry), await mayRecall(boss, next)]).toEqual([
    false,
    false,
    true,
  ])
})

test('nobody is put out who works, is away with leave, or still heads something', async () => {
  const { staff, store } = office.office
  const mobile = newNumber()
  const entry = await pass(tech, 41, entryOf(mobile, '柳青'))
  const userId = id(mobile)
  const may = async () => [await mayRecall(tech, entry), await mayRecall(boss, entry)]
  expect(await may()).toEqual([true, true])
  clocks(userId, 0)
  expect(await may(), 'has come').toEqual([false, false])
  await wait(20)
  expect(await may(), 'a long holiday').toEqual([false, false])
  misses(userId, 6)
  expect(await may()).toEqual([false, false])
  misses(userId, 7)
  expect(await may(), 'who filed it has no say in this').toEqual([false, true])
  const leave =
    'INSERT INTO excuse (applicationId, organizationId, userId, type, since, until) VALUES (?, ?, ?, 11, ?, ?)'
  store.query(leave).run(1, home, userId, Date.now() - 86_400_000, Date.now() + 86_400_000)
  expect(await may(), 'on leave since yesterday').toEqual([false, false])
  store.query('DELETE FROM excuse WHERE userId = ?').run(userId)
  const { id: placeId } = place(mobile)!
  for (const held of [{ roles: ['ROLE_HUMAN_MANAGER'] }, { heads: [1] }]) {
    staff.memberships.change(placeId, held)
    expect(await may()).toEqual([false, false])
    staff.memberships.change(placeId, { roles: [], heads: [] })
  }
  expect(await recalls(boss, entry)).toBe('撤回成功')
  expect(staff.left.find({ userId }).map(({ lastDay }) => lastDay)).toEqual([day(-20)])

  // Once more by mistake: the earlier time stays.
  const again = await pass(tech, 41, entryOf(mobile, '柳青'))
  expect(await recalls(tech, again)).toBe('撤回成功')
  expect([companyOf(mobile), staff.left.count({ userId }), ownerOf(mobile)]).toEqual([[], 1, userId])
})

test('a second entry puts right what the first one said, and can be taken back on the same day', async () => {
  const mobile = newNumber()
  const wrong = entryOf(mobile, '骆宾', { employeeType: '2', joinDate: day(-3) })
  await pass(tech, 41, wrong)
  expect((await submit(tech, 41, wrong, boss)).msg).toBe('骆宾已在职')
  expect((await submit(tech, 41, entryOf(mobile, '别人'), boss)).msg).toBe('骆宾已在职')
  const before = place(mobile)
  const second = await pass(tech, 41, entryOf(mobile, '骆宾', { position: '灯光' }))
  expect(place(mobile)).toMatchObject({ id: before!.id, employeeType: 1, firstDay: day(0), position: '灯光' })
  // Whoever enters many may take back each.
  await pass(tech, 41, entryOf(newNumber(), '下一位'))
  expect(await recalls(tech, second)).toBe('撤回成功')
  expect(place(mobile)).toEqual({ ...before, heads: [] })
})

test('whoever lets people in decides whose account comes back to a number', async () => {
  const old = person('沈园', [home])
  office.office.staff.endPlace(place(old.mobile)!)
  start([], [{ from: old.mobile }])
  const [one, two] = [person('甲', [home]), person('乙', [home])]
  await pass(one.mobile, 41, entryOf(old.mobile, '沈园'), two.mobile)
  expect(ownerOf(old.mobile), 'two colleagues have agreed among themselves').toBeUndefined()
  const [{ organizationUserId, userName }] = (await office.as(boss)('GET', 'organization/join/list?status=0')).data
    .records
  expect([userName, await answer(organizationUserId, 'pass')]).toEqual([expect.stringContaining('沈园'), '同意成功'])
  expect([ownerOf(old.mobile), companyOf(old.mobile)]).toEqual([old.id, [nameOf(home)]])
})

test('who works elsewhere is asked as soon as it is agreed, and comes on the day', async () => {
  const guest = person('叶秋', [sister])
  await pass(tech, 41, entryOf(guest.mobile, '叶秋', { joinDate: day(3) }))
  const [notice] = (await office.as(guest.mobile)('GET', 'message/notice/list?typeCode=NOTICE')).data.records
  expect(notice.name).toContain('已同意您入职')
  const asks = await office.as(guest.mobile)('POST', `organization/join?organizationId=${home}`)
  expect([asks.msg, place(guest.mobile)]).toEqual([`您将于${day(3)}加入${nameOf(home)}`, undefined])
  await wait(3)
  expect(place(guest.mobile)).toMatchObject({ firstDay: day(0) })
})

test('a wrong transfer is undone until midnight, with the departments that nobody else heads since', async () => {
  const { staff } = office.office
  const [left, taken] = ['甲组', '乙组'].map(
    name => staff.departments.add({ name, organizationId: home, parentId: home }).id,
  )
  const mover = person('调动的', [home], { departmentId: left, heads: [left, taken], position: '主管' })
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
  person('接任的', [home], { departmentId: taken, heads: [taken] })
  expect(await recalls(mover.mobile, move)).toBe('撤回成功')
  expect(place(mover.mobile)).toMatchObject({ departmentId: before.departmentId, position: '主管', heads: [left] })
  const next = await moves()
  await wait(1)
  expect(await recalls(mover.mobile, next)).toBe('该申请已处理')
})

test('a trial ends by itself after half a year, but not over what somebody has said; who is taken on is no intern', async () => {
  const begun = { status: 0, firstDay: day(-181) }
  const [quiet, asks, refused, older] = ['默', '问', '拒', '旧'].map(name => person(name, [home], begun))
  office.office.staff.memberships.change(place(older.mobile)!.id, {
    firstDay: undefined,
    joined: Date.now() - 86_400_000,
  })
  const regular = { department: [{ name: '无' }], joinDate: day(-181), toRegularWorker: day(0) }
  for (const { mobile } of [asks, refused]) expect((await submit(mobile, 42, regular, boss)).code).toBe(0)
  const [{ id: last }] = (await office.as(boss)('GET', 'application/audit/list/me?result=0,3&pageSize=1')).data.records
  await office.as(boss)('PUT', 'audit/reject', { applicationId: last })
  const states = () => [quiet, asks, refused, older].map(({ mobile }) => place(mobile)!.status)
  await wait(1)
  expect(states()).toEqual([0, 0, 0, 0])
  await wait(2)
  expect(states()).toEqual([1, 0, 0, 0])

  const intern = person('实习的', [home], { ...begun, employeeType: 2 })
  await pass(intern.mobile, 42, regular)
  expect(place(intern.mobile)).toMatchObject({ status: 1, employeeType: 1 })
})

test('groups of a company go on without those who have left it; those of several keep them', () => {
  const { staff, im, store } = office.office
  const [chief, worker, here, there] = [[home, sister], [home, sister], [home], [sister]].map((places, at) =>
    person(`群友${at}`, places),
  )
  const groups: Record<string, ReturnType<typeof person>[]> = {
    'of one company, made by a boss of both': [chief, worker, here],
    joint: [here, worker, there],
    'own, joint': [worker, here, there],
    'with somebody who stays near': [chief, worker],
    own: [worker, here],
    'of the other company': [there, worker],
  }
  store.atomic(() => {
    for (const [name, members] of Object.entries(groups)) {
      im.groupStore.enter(
        name,
        members.map(({ imId }) => imId),
        '',
      )
      im.groupStore.save({ target: name, name, owner: members[0].imId } as never)
    }
  })
  const isIn = () => Object.keys(groups).filter(name => im.groupStore.members(name).has(worker.imId))
  staff.endPlace(place(worker.mobile)!)
  expect(isIn()).toEqual(['joint', 'own, joint', 'with somebody who stays near', 'of the other company'])
  staff.endPlace(place(worker.mobile, sister)!)
  expect(isIn()).toEqual([])
})

test('who leaves one of two companies goes on in the other; where they had joined without a post its managers are told', async () => {
  const { staff } = office.office
  const guest = person('秦小三', [home])
  const here = staff.organizations.add({ name: '控股', parentId: null }).id
  staff.manage(id(boss), [here])
  const asked = await office.as(guest.mobile)('POST', `organization/join?organizationId=${here}`)
  expect(asked.code).toBe(0)
  const [{ organizationUserId }] = (await office.as(boss)('GET', 'organization/join/list?status=0')).data.records
  expect(await answer(organizationUserId, 'pass')).toBe('同意成功')
  await wait(100)
  clocks(guest.id, 0)
  expect(await answer(organizationUserId, 'fail'), 'at work').toBe('该申请已处理')
  const phone = office.as(guest.mobile)
  staff.endPlace(place(guest.mobile)!)
  expect(await phone('GET', 'employee/list')).toMatchObject({ code: 10014, data: { organizationId: here } })
  const { records } = (await office.as(boss)('GET', 'message/notice/list?typeCode=NOTICE&pageSize=5')).data
  expect(records[0].name).toBe(`秦小三已离开${nameOf(home)}，在本组织机构中尚无部门，请确认是否保留`)
  await wait(1)
  expect([await answer(organizationUserId, 'fail', tech), await answer(organizationUserId, 'fail')]).toEqual([
    '权限不足',
    '驳回成功',
  ])
  expect(companyOf(guest.mobile)).toEqual([])
})

test('what the operator writes down: each line once, and what can’t be is told', async () => {
  const { staff } = office.office
  const away = person('不来的', [home])
  const { mobile } = away
  expect(start([], [{ from: mobile }])).toContain(`write ${mobile}@<company> in LOCKED_ACCOUNTS`)
  expect(ownerOf(mobile)).toBe(away.id)
  expect(start([mobile], [{ from: mobile }])).toContain('works here')
  expect([ownerOf(mobile), staff.isActive(away.id), companyOf(mobile)]).toEqual([away.id, false, [nameOf(home)]])

  // Managers have renamed it since.
  const founded = nameOf(home)
  kind(office.office.store, 'founded company').add({ name: founded, organizationId: home })
  staff.organizations.change(home, { name: '新名字' })
  const lines = [`${mobile}@${founded}`]
  start(lines, [{ from: mobile }])
  expect([staff.worksHere(away.id), ownerOf(mobile)]).toEqual([false, undefined])
  staff.organizations.change(home, { name: founded })

  await pass(tech, 41, entryOf(mobile, '新来的'))
  expect([id(mobile) === away.id, start(lines, [{ from: mobile }])], 'they still stand there').toEqual([false, ''])
  expect(companyOf(mobile)).toEqual([founded])
  start()
  expect(start(lines)).toContain('新来的')
  expect(companyOf(mobile)).toEqual([])
  await pass(tech, 41, entryOf(mobile, '新来的'))
  expect(companyOf(mobile), 'an entry brings them back').toEqual([founded])
})

test('a line is cleared after an agreed departure: they stay gone', async () => {
  const leaver = person('先锁后离', [home])
  await leaves(leaver.mobile, 5)
  start([`${leaver.mobile}@${nameOf(home)}`])
  await wait(7)
  start()
  await wait(1)
  expect([companyOf(leaver.mobile), office.office.staff.left.count({ userId: leaver.id })]).toEqual([[], 1])
})

test('who joined with their new number before the operator moved it is one person again, unless it may be a namesake', async () => {
  const real = person('换号的', [home])
  const joins = () => person('换号的', [home], { joined: Date.now(), firstDay: undefined })
  const [second, namesake] = [joins(), joins()]
  clocks(namesake.id, 0)
  const refused = start([], [{ from: real.mobile, to: namesake.mobile }])
  expect(refused).toContain(`换号的 works here with the number ${namesake.mobile}, and 换号的 has had ${real.mobile}`)
  start([], [{ from: real.mobile, to: second.mobile }])
  expect([ownerOf(second.mobile), ownerOf(real.mobile)]).toEqual([real.id, undefined])
  expect([office.office.staff.worksHere(second.id), office.office.staff.left.count({ userId: second.id })]).toEqual([
    false,
    0,
  ])
})
