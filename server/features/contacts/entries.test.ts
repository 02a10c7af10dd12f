import { expect, test } from 'vitest'
import { personnelApi } from '~/model/api'
import { newcomer, staffOffice } from '~/tests/staffOffice'
import { kind } from '../../core/data/records'

const [boss, head, tech, brand] = ['13800000001', '13800000002', '13800000003', '13800000004']
const {
  office,
  idOf,
  home,
  sister,
  nameOf,
  day,
  wait,
  file,
  pass,
  entryOf,
  recalls,
  mayRecall,
  answer,
  newNumber,
  person,
  place,
  companyOf,
  ownerOf,
  clocks,
  misses,
  start,
} = staffOffice()

test('a wrong digit: whoever owns the number has looked in, who filed the entry has left; HR puts them out, and no trace stays', async () => {
  const { staff } = office().office
  const [filer, hr] = [person('填单的', [home()]), person('人事', [home()], { roles: ['ROLE_HUMAN_MANAGER'] })]
  const mobile = newNumber()
  const entry = await pass(filer.mobile, 41, entryOf(mobile, '秦朗'))
  const stranger = idOf(mobile)
  const phone = office().as(mobile)
  office().office.knownNetworks.came(stranger, '')
  expect((await phone('GET', 'employee/list')).data.total).toBeGreaterThan(5)
  expect([await mayRecall(filer.mobile, entry), await mayRecall(hr.mobile, entry)]).toEqual([true, true])
  staff.endPlace(place(filer.mobile)!)
  const [copy] = (await office().as(hr.mobile)('GET', 'application/copy/list/me?pageSize=1')).data.records
  expect(copy.id, 'where they find it').toBe(entry)
  expect(await recalls(hr.mobile, entry)).toBe('撤回成功')
  expect((await phone('GET', 'employee/list')).code).not.toBe(0)
  expect([ownerOf(mobile), staff.left.find({ userId: stranger })]).toEqual([undefined, []])

  // The number is that of the next newcomer; the old paper has no power over them.
  const next = await pass(tech, 41, entryOf(mobile, '骆宾'))
  expect([idOf(mobile) === stranger, await mayRecall(boss, entry), await mayRecall(boss, next)]).toEqual([
    false,
    false,
    true,
  ])
})

test('nobody is put out who works, is away with leave, or still heads something', async () => {
  const { staff, store } = office().office
  const mobile = newNumber()
  const entry = await pass(tech, 41, entryOf(mobile, '柳青'))
  const userId = idOf(mobile)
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
  store.query(leave).run(1, home(), userId, Date.now() - 86_400_000, Date.now() + 86_400_000)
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
  expect((await file(tech, 41, wrong, boss)).msg).toBe('骆宾已在职')
  expect((await file(tech, 41, entryOf(mobile, '别人'), boss)).msg).toBe(
    '该手机号属于在职的骆宾；如需更正姓名，请本人提交实名认证',
  )
  const before = place(mobile)
  const second = await pass(tech, 41, entryOf(mobile, '骆宾', { position: '灯光' }))
  expect(place(mobile)).toMatchObject({ id: before!.id, employeeType: 1, firstDay: day(0), position: '灯光' })
  // Whoever enters many may take back each.
  await pass(tech, 41, entryOf(newNumber(), '下一位'))
  expect(await recalls(tech, second)).toBe('撤回成功')
  expect(place(mobile)).toEqual({ ...before, heads: [] })
})

test('whoever lets people in decides whose account comes back to a number', async () => {
  const old = person('沈园', [home()])
  office().office.staff.endPlace(place(old.mobile)!)
  start([], [{ from: old.mobile }])
  const [one, two] = [person('甲', [home()]), person('乙', [home()])]
  await pass(one.mobile, 41, entryOf(old.mobile, '沈园'), two.mobile)
  expect(ownerOf(old.mobile), 'two colleagues have agreed among themselves').toBeUndefined()
  const [{ organizationUserId, userName }] = (await office().as(boss)('GET', 'organization/join/list?status=0')).data
    .records
  expect([userName, await answer(organizationUserId, 'pass')]).toEqual([expect.stringContaining('沈园'), '同意成功'])
  expect([ownerOf(old.mobile), companyOf(old.mobile)]).toEqual([old.id, [nameOf(home())]])
})

test('who works elsewhere is asked as soon as it is agreed, and comes on the day', async () => {
  const guest = person('叶秋', [sister()])
  await pass(tech, 41, entryOf(guest.mobile, '叶秋', { joinDate: day(3) }))
  const [notice] = (await office().as(guest.mobile)('GET', 'message/notice/list?typeCode=NOTICE')).data.records
  expect(notice.name).toContain('已同意您入职')
  const asks = await office().as(guest.mobile)('POST', `organization/join?organizationId=${home()}`)
  expect([asks.msg, place(guest.mobile)]).toEqual([`您将于${day(3)}加入${nameOf(home())}`, undefined])
  await wait(3)
  expect(place(guest.mobile)).toMatchObject({ firstDay: day(0) })
})

test('who looks in before their first day reads when it is, and isn’t sent for an ID card', async () => {
  const mobile = newNumber()
  const joins = async () => (await office().ask(mobile, () => personnelApi.queryperson())).data.joins
  const paper = await pass(tech, 41, entryOf(mobile, '吴敏', { joinDate: day(2) }))
  expect(await joins()).toBe(`您将于${day(2)}加入${nameOf(home())}`)
  expect(await recalls(boss, paper)).toBe('撤回成功')
  expect(await joins()).toBeUndefined()
  await pass(tech, 41, entryOf(mobile, '吴敏', { joinDate: day(1) }))
  await wait(1)
  expect([await joins(), companyOf(mobile)]).toEqual([undefined, [nameOf(home())]])
})

test('who was let in by a wrong number is taken out again until they come; the number is free for its owner', async () => {
  const { staff } = office().office
  const number = '13600000078'
  const enters = (name: string) => pass(tech, 41, { ...entryOf(number, name), joinDate: day(0) })
  const takesBack = async (id: number) => (await office().as(tech)('PUT', `application/${id}/revoke`)).msg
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
  office().office.knownNetworks.came(idOf(number), '')
  expect(await takesBack(right), 'the owner of the number has looked in').toBe('撤回成功')
  expect(here()).toEqual([])
})

test('HR lets people in by an entry; after other approvers a manager decides, and their place is kept until then', async () => {
  const joinDate = '2024-02-29'
  const own = async (mobile: string) => (await office().as(mobile)('GET', 'employee/own')).data
  const place = {
    departmentName: '票务组',
    position: '票务员',
    directSuperiorName: '曹雪晴',
    type: 2,
    status: 1,
    entryDate: joinDate,
  }
  await pass(boss, 41, { ...newcomer, mobile: '15511111111', joinDate }, head)
  expect(await own('15511111111')).toMatchObject({ ...place, gender: 1 })
  expect((await file(head, 41, { ...newcomer, mobile: '15511111111', joinDate })).msg).toBe('新来的已在职')

  await file(head, 41, { ...newcomer, mobile: '15533333333', joinDate })
  expect((await office().as(boss)('GET', 'application/manager/entry/list')).data.records).toMatchObject([
    { creatorName: expect.stringContaining('新来的'), day: joinDate },
  ])

  const known = '13800000009'
  expect((await file(tech, 41, { ...newcomer, mobile: known, joinDate }, brand)).msg).toBe(
    '姓名与该手机号的实名认证不符，请核对',
  )
  await pass(tech, 41, { ...newcomer, employeeName: '许静怡', mobile: known, joinDate }, brand)
  expect(await own(known)).toBeNull()
  const [request] = (await office().as(boss)('GET', 'organization/join/list?status=0')).data.records
  expect((await office().as(boss)('PUT', `organization/join/${request.organizationUserId}/audit:pass`)).code).toBe(0)
  const theirs = await own(known)
  expect(theirs).toMatchObject(place)
  expect(theirs.gender, 'what people tell of themselves stays theirs').toBeUndefined()

  office().office.staff.addAccount({ mobile: '15522222222' })
  await pass(head, 41, { ...newcomer, mobile: '15522222222', department: [{ id: -1, name: '无' }], joinDate })
  expect(office().account('15522222222'), 'looked in before their first day').toMatchObject({
    name: '新来的',
    isRealName: 1,
  })
  expect(await own('15522222222')).toMatchObject({ departmentName: '', position: '票务员' })
  expect(
    (await office().as(boss)('GET', 'message/notice/list?typeCode=NOTICE')).data.records.map(
      ({ name }: { name: string }) => name,
    ),
  ).not.toContain('新来的已入职，但未找到部门“无”，请手动设置')

  await pass('15511111111', 43, { newDepartment: [{ name: '品牌组' }], transferDate: joinDate, position: '策划' })
  expect(await own('15511111111'), 'the superior of before is left behind').toMatchObject({
    departmentName: '品牌组',
    position: '策划',
    directSuperiorName: '',
  })
})

test('nobody is taken from another company: what is agreed there waits for their own request', async () => {
  const { staff, store } = office().office
  const here = staff.organizationsOf(idOf(boss))[0]
  const elsewhere = staff.accounts
    .find({ state: 'active', isRealName: 1 })
    .filter(({ id }) =>
      staff.memberships.find({ userId: id }).every(({ organizationId }) => organizationId !== here.id),
    )
    .filter(({ id }) => staff.memberships.count({ userId: id }) && !staff.rolesOf(id).includes('ROLE_SUPPER_ADMIN'))
  const card = (userId: number, status: number) => {
    const organizationIds = staff.organizationsOf(userId).map(({ id }) => id)
    const idNo = '110101199003078515'
    return kind<object>(store, 'real name').add({ userId, organizationIds, name: '-', idNo, ids: [], status }).id
  }
  const reads = async (who: string, path: string) => (await office().as(who)('GET', path)).data
  // By whoever lets people in, and by a colleague, with a manager after them.
  for (const [at, approver] of [head, brand].entries()) {
    const { id, mobile, name } = elsewhere[at]
    await pass(tech, 41, { ...newcomer, mobile, joinDate: '2024-02-29' }, approver)
    if (approver === brand) {
      const [{ organizationUserId }] = (await reads(boss, 'organization/join/list?status=0')).records
      expect((await office().as(boss)('PUT', `organization/join/${organizationUserId}/audit:pass`)).code).toBe(0)
    }
    expect([staff.membership(id, here.id), office().account(mobile).name]).toEqual([undefined, name])
    const submission = card(id, 0)
    expect((await reads(mobile, 'message/notice/list?typeCode=NOTICE')).records[0]).toMatchObject({
      name: `${here.name}已同意您入职，提交加入申请后生效`,
      // It leads on to the company itself.
      paramsJSON: expect.stringContaining(`"companyName":"${here.name}"`),
    })
    const join = async () => (await office().as(mobile)('POST', `organization/join?organizationId=${here.id}`)).msg
    expect(await join()).toBe(`您已加入${here.name}`)
    expect(staff.membership(id, here.id)).toMatchObject({ position: '票务员', firstDay: '2024-02-29' })
    const offer = (await reads(mobile, 'message/notice/list?typeCode=NOTICE')).records.at(-1)
    expect(JSON.parse(offer.paramsJSON), 'the offer asks for nothing more').toMatchObject({
      isOffer: true,
      state: '已加入',
    })
    expect((await office().as(boss)('GET', `real/detail/${submission}`)).code, 'others were asked to check it').toBe(
      403,
    )
    // Once: whoever has left asks anew.
    staff.memberships.remove(staff.membership(id, here.id)!.id)
    expect(await join()).toBe('提交成功，请等待管理员审核')
  }
  const { id: wrong, mobile } = elsewhere[2]
  await pass(tech, 41, { ...newcomer, mobile, joinDate: '2024-02-29' }, head)
  const [{ id: entry }] = (await reads(tech, 'application/list/me?status=1&pageSize=1')).records
  expect((await office().as(tech)('PUT', `application/${entry}/revoke`)).msg).toBe('撤回成功')
  expect((await reads(mobile, 'message/notice/list?typeCode=NOTICE')).records).toEqual([])
  const asked = await office().as(mobile)('POST', `organization/join?organizationId=${here.id}`)
  expect([asked.msg, staff.membership(wrong, here.id)]).toEqual(['提交成功，请等待管理员审核', undefined])
  expect((await reads(boss, `real/detail/${card(idOf(tech), 1)}`)).idNo, 'checked long ago').toBe('110101********8515')
})
