import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { getFormattedDate, timestampToDateTimeString } from '~/model/rules/dates'
import { quotaState } from '~/model/rules/personnelFileFields'
import { paramsOf } from '~/model/rules/templateFields'
import type { WageUser } from '~/model/records/staff'
import { openTestOffice } from '~/tests/office'
import { kind } from '../../core/data/records'

const [boss, head, tech, brand] = ['13800000001', '13800000002', '13800000003', '13800000004']
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())
const idOf = (mobile: string) => office.account(mobile).id

test('people change what is theirs, one field at a time, and nothing that others decide', async () => {
  const call = office.as(tech)
  expect(await call('POST', 'employee/person/change', { nation: '汉族' })).toMatchObject({ code: 0 })
  expect(await call('POST', 'employee/change', { seatCode: 'B-12' })).toMatchObject({ code: 0 })
  for (const body of [
    { status: 1 },
    { age: 20 },
    { seatCode: '1', telephone: '2' },
    { gender: 7 },
    { birthday: '2999-01-01' },
    { birthday: '1949-12-31' },
    null,
  ])
    expect(
      (
        await call(
          'POST',
          Object.keys(body ?? {})[0] === 'status' ? 'employee/change' : 'employee/person/change',
          body as object,
        )
      ).code,
      JSON.stringify(body),
    ).not.toBe(0)
  expect((await call('GET', 'employee/own')).data).toMatchObject({
    nation: '汉族',
    seatCode: 'B-12',
    status: 1,
    departmentName: '舞台技术组',
  })

  const school = {
    educationalBackground: '本科',
    graduationInstitution: '上海戏剧学院',
    enrollmentDate: '2012-09-01',
    graduationDate: '2016-06-30',
    major: '舞台美术',
    degree: '学士',
  }
  expect((await call('POST', 'employee/educational/experience', { ...school, graduationDate: '2012-09-01' })).msg).toBe(
    '入学时间应小于毕业时间!',
  )
  expect((await call('POST', 'employee/educational/experience', school)).code).toBe(0)
  const [mine] = (await call('GET', 'employee/educational/experience/own')).data
  expect((await office.as(brand)('PUT', `employee/educational/experience/${mine.id}`, school)).code).toBe(404)
  expect((await office.as(brand)('DELETE', `employee/educational/experience/${mine.id}`)).code).toBe(404)
})

test('a released payslip stays as it is; only its owner signs it, once', async () => {
  const hr = office.as(boss)
  const pay = { userId: idOf(tech), basicSalary: '8000', payableSalary: '8600.5', leftAmount: '7000.10' }
  expect((await office.as(tech)('POST', 'person/wages', pay)).code).toBe(403)
  expect((await hr('POST', 'person/wages', { ...pay, meritPay: 'viel' })).msg).toBe('请输入正确的金额')
  expect((await hr('POST', 'person/wages', { ...pay, meritPay: 600.5 })).msg).toBe('添加成功！')
  const send = { title: '12月工资条', personWagesDtos: [{ userId: idOf(tech) }] }
  expect((await hr('POST', 'person/wages/release', send)).msg).toBe('发送成功！')
  const [draft] = (await hr('GET', 'person/wages/manager/user')).data.filter(
    ({ userId }: { userId: number }) => userId === idOf(tech),
  )
  expect((await hr('PUT', `person/wages/${draft.personWages.id}`, { ...pay, leftAmount: '1' })).msg).toBe('修改成功！')

  const [slip] = (await office.as(tech)('GET', 'person/wages/own/list')).data
  const path = `person/wages/detail/${slip.id}`
  expect((await office.as(tech)('GET', path)).data).toMatchObject({
    payableSalary: '8600.50',
    leftAmount: '7000.10',
    meritPay: '600.50',
    ifSigned: 0,
  })
  expect((await office.as(brand)('GET', path)).code).toBe(403)

  const sign = async (who: string) => {
    const form = new FormData()
    form.set('personWagesId ', String(slip.id))
    form.set('file', new Blob([Buffer.from('89504e470d0a1a0a', 'hex')], { type: 'image/png' }), 'sign.png')
    return (
      await fetch(`${office.address}/api/v1/person/wages/sign`, {
        method: 'POST',
        headers: { authorization: `Bearer ${office.token(who)}` },
        body: form,
      })
    ).json()
  }
  expect((await sign(brand)).code).not.toBe(0)
  expect(await sign(tech)).toMatchObject({ code: 0, data: true })
  expect((await sign(tech)).msg).toBe('该工资条已确认')
  const [notice] = (await office.as(tech)('GET', 'message/notice/list?typeCode=STAFFASSISTANT')).data.records
  expect(JSON.parse(notice.paramsJSON)).toMatchObject({ title: '12月工资条', status: 1 })

  expect((await hr('POST', 'person/wages/release', send)).msg).toBe('周子昂已收到同名工资条，请取消选择或更换标题')
  const slips = kind<{ releaseTime: string }>(office.office.store, 'payslip')
  slips.change(slip.id, { releaseTime: '2020-12-28 10:00:00' })
  expect((await hr('POST', 'person/wages/release', send)).code, 'another year has a December too').toBe(0)
})

test('HR sees whose figures are the last ones, and takes back what nobody has signed', async () => {
  const [hr, employee, userId] = [office.as(boss), office.as(brand), idOf(brand)]
  const row = async () => (await hr('GET', `person/wages/manager/user?userId=${userId}`)).data[0]
  const release = (title: string) => hr('POST', 'person/wages/release', { title, personWagesDtos: [{ userId }] })
  const pay = { userId, basicSalary: '1', payableSalary: '1', leftAmount: '1' }
  await hr('POST', 'person/wages', pay)
  expect((await row()).isSame).toBeUndefined()
  await release('1月')
  await release('2月')
  const { last, isSame } = await row()
  expect([last.title, last.ifSigned, isSame]).toEqual(['2月', 0, true])
  const slips = kind<{ signature?: number }>(office.office.store, 'payslip')
  slips.change(last.id, { signature: 1 })
  expect(await row(), 'whoever signs the last one first').toMatchObject({ last: { ifSigned: 1 }, unsigned: ['1月'] })
  slips.change(last.id, { signature: undefined })

  expect((await employee('DELETE', `person/wages/release/${last.id}`)).code).toBe(403)
  expect((await hr('DELETE', `person/wages/release/${last.id}`)).msg).toBe('撤回成功！')
  expect((await row()).last.title).toBe('1月')
  expect((await row()).isSame, 'its figures are still to go out').toBeUndefined()
  const told = (await employee('GET', 'message/notice/list?typeCode=STAFFASSISTANT')).data.records.map(
    ({ name }: { name: string }) => name,
  )
  expect([told.includes('1月'), told.includes('2月')]).toEqual([true, false])

  slips.change((await row()).last.id, { signature: 1 })
  expect((await hr('DELETE', `person/wages/release/${(await row()).last.id}`)).code).not.toBe(0)
  // Others begin anew.
  kind(office.office.store, 'wages draft').remove((await row()).personWages.id)
})

test('corrected payslips take the place of those that nobody has signed yet', async () => {
  const [hr, employee, userId] = [office.as(boss), office.as(brand), idOf(brand)]
  const send = () => hr('POST', 'person/wages/release', { title: '3月', personWagesDtos: [{ userId }] })
  const row = async () => (await hr('GET', `person/wages/manager/user?userId=${userId}`)).data[0]
  const pay = { userId, basicSalary: '1', payableSalary: '1', leftAmount: '90000' }
  await hr('POST', 'person/wages', pay)
  await send()
  const { last: wrong, personWages } = await row()
  await hr('PUT', `person/wages/${personWages.id}`, { ...pay, leftAmount: '9000', turn: personWages.turn })
  expect((await send()).msg).toBe('发送成功！')
  const { last, isSame } = await row()
  expect([last.title, isSame]).toEqual(['3月', true])
  expect((await employee('GET', `person/wages/detail/${wrong.id}`)).msg).toBe('工资条已撤回')
  expect((await employee('GET', `person/wages/detail/${last.id}`)).data.leftAmount).toBe('9000.00')
  const called = (entries: { title?: string; name?: string }[]) =>
    entries.filter(({ title, name }) => (title ?? name) === '3月').length
  expect(called((await employee('GET', 'person/wages/own/list')).data)).toBe(1)
  expect(called((await employee('GET', 'message/notice/list?typeCode=STAFFASSISTANT')).data.records)).toBe(1)

  // By now somebody counts with it.
  kind<{ releaseTime: string }>(office.office.store, 'payslip').change(last.id, {
    releaseTime: timestampToDateTimeString(Date.now() - 15 * 86_400_000),
  })
  expect((await send()).code).toBe(1000)
  // Others begin anew.
  kind(office.office.store, 'wages draft').remove((await row()).personWages.id)
})

test('payslips of one title that go out again before all have theirs, or after some have signed, reach each once', async () => {
  const { staff, store } = office.office
  const [account, place] = [office.account(tech), staff.memberships.first({ userId: idOf(tech) })!]
  const people = store.atomic(() =>
    Array.from({ length: 120 }, (_, at) => {
      const { id: userId } = staff.accounts.add({ ...account, mobile: `${15900000000 + at}`, name: `新人${at}` })
      staff.memberships.add({ ...place, userId, heads: [], roles: [] })
      const amounts = { basicSalary: '1', payableSalary: '1', leftAmount: '1' }
      kind(store, 'wages draft').add({ userId, organizationId: place.organizationId, amounts, by: idOf(boss) })
      return userId
    }),
  )
  const slips = kind<{ userId: number; title: string; signature?: number; releaseTime: string }>(store, 'payslip')
  const found = () => slips.find({ userId: people, title: '4月' } as object)
  const send = (userIds = people) =>
    office.as(boss)('POST', 'person/wages/release', {
      title: '4月',
      personWagesDtos: userIds.map(userId => ({ userId })),
    })
  await Promise.all([send(), send()])
  await vi.waitFor(() => expect(new Set(found().map(({ userId }) => userId)).size).toBe(people.length))
  await vi.waitFor(() => expect(store.query('SELECT 1 FROM portion').get()).toBeUndefined())
  expect(found()).toHaveLength(people.length)

  const [signed, old, open] = found()
  slips.change(signed.id, { signature: 1 })
  slips.change(old.id, { releaseTime: timestampToDateTimeString(Date.now() - 15 * 86_400_000) })
  const rows = (await office.as(boss)('GET', 'person/wages/manager/user')).data as WageUser[]
  const shown = [signed, old, open].map(slip => rows.find(({ userId }) => userId === slip.userId)!)
  expect(shown.map(({ unsigned, replaceable }) => [unsigned, replaceable])).toEqual([
    [undefined, undefined],
    [['4月'], []],
    [['4月'], [{ title: '4月', releaseTime: open.releaseTime }]],
  ])
  const both = [signed, old].map(({ userId }) => userId)
  expect((await send(both)).msg).toMatch(/等2人已收到同名工资条，请取消选择或更换标题$/)
  expect((await send([...both, open.userId])).msg).toBe('发送成功！另有2人已收到同名工资条，未重复发送')
  expect(slips.get(open.id), 'its place is taken').toBeUndefined()
  expect(found()).toHaveLength(people.length)
  for (const { id } of staff.memberships.find({ userId: people })) staff.memberships.remove(id)
})

test.each(['says what it opened', 'says only what stands there now'])(
  'a figure that is emptied goes out with no payslip any more, where the form %s',
  async how => {
    const hr = office.as(boss)
    const userId = idOf(tech)
    const drafts = kind(office.office.store, 'wages draft')
    const draft = async () => (await hr('GET', `person/wages/manager/user?userId=${userId}`)).data[0].personWages
    const pay = { userId, basicSalary: '5000.00', payableSalary: '5600.00', leftAmount: '5600.00' }
    await hr('POST', 'person/wages', { ...pay, meritPay: '600.00' })
    const { id, turn } = await draft()
    const opened = how === 'says what it opened' ? { ...pay, meritPay: '600.00', turn } : undefined
    expect((await hr('PUT', `person/wages/${id}`, { ...pay, turn, opened })).msg).toBe('修改成功！')
    expect(await draft()).not.toHaveProperty('meritPay')
    drafts.remove(id)
  },
)

test('two who fill in the same pay or leave keep each other’s figures', async () => {
  const [one, other] = [office.as(boss), office.as(head)]
  const userId = idOf(brand)
  const pay = (basicSalary: string, revision?: number) => ({
    userId,
    basicSalary,
    payableSalary: '1',
    leftAmount: '1',
    turn: revision,
  })
  expect((await one('POST', 'person/wages', pay('5000'))).code).toBe(0)
  expect((await other('POST', 'person/wages', pay('6000'))).msg).toBe('陈立远刚刚修改过，请返回后重新打开')
  const seen = async () => (await other('GET', `person/wages/manager/user?userId=${userId}`)).data[0].personWages
  const { id, turn: revision } = await seen()
  expect((await one('PUT', `person/wages/${id}`, pay('5500', revision))).code).toBe(0)
  expect((await other('PUT', `person/wages/${id}`, pay('6000', revision))).code).toBe(1000)
  expect((await other('PUT', `person/wages/${id}`, pay('6000', (await seen()).turn))).code).toBe(0)
  expect((await seen()).basicSalary).toBe('6000.00')

  // Their form shows no zeros.
  for (const trafficSubsidy of ['0', '30']) {
    const opened = { ...pay('6000', (await seen()).turn), trafficSubsidy: '' }
    expect((await other('PUT', `person/wages/${id}`, { ...opened, trafficSubsidy, opened })).msg).toBe('修改成功！')
  }
  expect((await other('POST', 'person/wages', pay('7000'))).code).toBe(0)
  expect(await seen()).toMatchObject({ basicSalary: '7000.00', trafficSubsidy: '30.00' })

  const own = async () => (await office.as(brand)('GET', 'leave/member/list/me')).data
  const rows = await own()
  const change = (at: number) => ({
    members: rows.map((row: Parameters<typeof quotaState>[0], leaveType: number) => ({
      ...row,
      ...(leaveType === at ? { isLimit: 1, duration: '3' } : {}),
      userId,
      year: new Date().getFullYear(),
      leaveType,
      seen: quotaState(row),
    })),
  })
  await one('POST', 'leave/member', change(0))
  await other('POST', 'leave/member', change(2))
  expect((await own()).map(({ duration }: { duration: number }) => duration)).toEqual([3, 0, 3, 0, 0, 0, 0, 0])
})

test('of two who share name and department the number tells who is who, for pay, leave and in pickers', async () => {
  const { staff } = office.office
  const [one, other] = [tech, brand].map(idOf)
  const [name, place] = [office.account(brand).name, staff.memberships.first({ userId: other })!]
  const seen = async () => {
    const paths = [
      'person/wages/manager/user',
      'leave/member/list',
      `address/book/list?name=${office.account(tech).name}`,
      'employee/list?pageSize=-1',
    ]
    const [pay, leave, book, people] = await Promise.all(paths.map(path => office.as(boss)('GET', path)))
    return [
      pay.data.find(({ userId }: { userId: number }) => userId === one).departmentName,
      leave.data.find(({ employeeVo }: { employeeVo: { id: number } }) => employeeVo.id === one).employeeVo
        .departmentName,
      book.data.records.find(({ id }: { id: number }) => id === one).path,
      people.data.records.find(({ userId }: { userId: number }) => userId === one).departmentName,
    ]
  }
  const before = await seen()
  staff.accounts.change(other, { name: office.account(tech).name })
  expect(await seen(), 'another department is enough').toEqual(before)
  staff.memberships.change(place.id, { departmentId: staff.memberships.first({ userId: one })!.departmentId })
  expect(await seen()).toEqual(before.map(text => `${text} · 尾号0003`))
  staff.accounts.change(other, { name })
  staff.memberships.change(place.id, { departmentId: place.departmentId })
})

test('a bulletin is for those it names', async () => {
  const body = {
    title: '停电通知',
    authorName: '工程部',
    content: '周六停电',
    visibleUserIds: [idOf(tech), idOf(tech)],
  }
  expect((await office.as(tech)('POST', 'release/bulletin', body)).code).toBe(403)
  const { data } = await office.as(boss)('POST', 'release/bulletin', body)
  const list = async (who: string) => (await office.as(who)('GET', 'release/bulletin/list')).data.total
  expect([await list(tech), await list(brand), await list(boss)]).toEqual([1, 0, 1])
  expect((await office.as(brand)('GET', `release/bulletin/detail/${data.id}`)).code).toBe(404)
  await office.as(tech)('PUT', `release/bulletin/liked/${data.id}`)
  await office.as(tech)('PUT', `release/bulletin/liked/${data.id}`)
  expect((await office.as(tech)('GET', `release/bulletin/detail/${data.id}`)).data).toMatchObject({
    likeNumber: 1,
    ifLike: 1,
    readNumber: 1,
  })
  expect((await office.as(boss)('POST', 'release/bulletin', { ...body, visibleUserIds: [] })).code).toBe(0)
  expect(await list(brand)).toBe(0)
  const told = async () =>
    (await office.as(tech)('GET', 'message/notice/list?typeCode=BULLETIN')).data.records.map(
      ({ name }: { name: string }) => name,
    )
  expect(await told()).toContain(body.title)
  expect((await office.as(boss)('DELETE', `release/bulletin/${data.id}`)).code).toBe(0)
  expect(await told(), 'nothing asks people to read what is gone').not.toContain(body.title)
})

test('a bulletin that went to the wrong people takes its files along, except those that others show', async () => {
  const { files } = office.office
  const upload = async (fileName: string) => {
    const about = { fileName, bizCode: '2', bizId: '', organizationId: null, userId: idOf(boss) }
    const { id } = await files.bring(Buffer.from(fileName), about)
    return id
  }
  const [pay, plan] = [await upload('工资表.txt'), await upload('通知.txt')]
  const publish = async (...ids: number[]) => {
    const body = { title: '年终奖', authorName: '人事部', content: '见附件', visibleUserIds: [idOf(tech)] }
    const { data } = await office.as(boss)('POST', 'release/bulletin', { ...body, annexs: ids.map(id => ({ id })) })
    return data.id as number
  }
  const wrong = await publish(pay, plan)
  await publish(plan)
  const opens = (id: number, address = files.address(files.attachments.get(id)!)) =>
    fetch(office.address + address, { headers: office.pass(tech) }).then(({ status }) => status)
  const address = files.address(files.attachments.get(pay)!)
  expect([await opens(pay), await opens(plan)]).toEqual([200, 200])
  expect((await office.as(boss)('DELETE', `release/bulletin/${wrong}`)).code).toBe(0)
  expect([await opens(pay, address), await opens(plan)]).toEqual([404, 200])
})

test('a limit of leave holds until HR sets another one, the next year too', async () => {
  const set = (year: number, duration: number) =>
    office.as(boss)('POST', 'leave/member', {
      members: [{ userId: idOf(tech), year, leaveType: 0, isLimit: 1, leaveUnit: 1, duration }],
    })
  const own = async (year: number) =>
    (await office.as(tech)('GET', `leave/member/list/me?startDate=${year}-01-01 00:00:00`)).data[0]
  expect((await set(2030, 5)).code).toBe(0)
  expect([await own(2029), await own(2030), await own(2031)]).toMatchObject([
    { isLimit: 0 },
    { duration: 5 },
    { isLimit: 1, duration: 5 },
  ])
  await set(2031, 7)
  expect([await own(2030), await own(2032)]).toMatchObject([{ duration: 5 }, { duration: 7 }])
  const all = (await office.as(boss)('GET', 'leave/member/list?startDate=2032-01-01')).data
  expect(
    all.find(({ employeeVo }: { employeeVo: { id: number } }) => employeeVo.id === idOf(tech)).leaveMembers[0],
  ).toMatchObject({ name: '年假', duration: 7 })
})

const file = (who: string, type: number, values: object, approver = boss) => {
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
  })
}
const pass = async (who: string, type: number, values: object, approver = boss) => {
  expect((await file(who, type, values, approver)).msg).toBe('提交成功')
  const [waiting] = (await office.as(approver)('GET', 'application/audit/list/me?result=0,3&pageSize=1')).data.records
  expect((await office.as(approver)('PUT', 'audit/pass', { applicationId: waiting.id })).code).toBe(0)
}
const newcomer = {
  employeeName: '新来的',
  gender: '1',
  employeeType: '2',
  department: [{ name: '票务组' }],
  directSuperior: [{ name: '曹雪晴' }],
  position: '票务员',
}

test('HR lets people in by an entry; after other approvers a manager decides, and their place is kept until then', async () => {
  const joinDate = '2024-02-29'
  const own = async (mobile: string) => (await office.as(mobile)('GET', 'employee/own')).data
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
  expect((await office.as(boss)('GET', 'application/manager/entry/list')).data.records).toMatchObject([
    { creatorName: expect.stringContaining('新来的'), day: joinDate },
  ])

  const known = '13800000009'
  expect((await file(tech, 41, { ...newcomer, mobile: known, joinDate }, brand)).msg).toBe(
    '姓名与该手机号的实名认证不符，请核对',
  )
  await pass(tech, 41, { ...newcomer, employeeName: '许静怡', mobile: known, joinDate }, brand)
  expect(await own(known)).toBeNull()
  const [request] = (await office.as(boss)('GET', 'organization/join/list?status=0')).data.records
  expect((await office.as(boss)('PUT', `organization/join/${request.organizationUserId}/audit:pass`)).code).toBe(0)
  const theirs = await own(known)
  expect(theirs).toMatchObject(place)
  expect(theirs.gender, 'what people tell of themselves stays theirs').toBeUndefined()

  office.office.staff.addAccount({ mobile: '15522222222' })
  await pass(head, 41, { ...newcomer, mobile: '15522222222', department: [{ id: -1, name: '无' }], joinDate })
  expect(office.account('15522222222'), 'looked in before their first day').toMatchObject({
    name: '新来的',
    isRealName: 1,
  })
  expect(await own('15522222222')).toMatchObject({ departmentName: '', position: '票务员' })
  expect(
    (await office.as(boss)('GET', 'message/notice/list?typeCode=NOTICE')).data.records.map(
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

test('whoever joins by themselves is regular, without a first day until HR names it; who is new is on trial', async () => {
  const [mobile, recent] = ['15544444444', getFormattedDate()]
  const { staff } = office.office
  const here = staff.organizationsOf(idOf(boss))[0]
  staff.addAccount({ mobile, name: '老师傅', isRealName: 1 })
  const own = async () => (await office.as(mobile)('GET', 'employee/own')).data
  await office.as(mobile)('POST', `organization/join?organizationId=${here.id}`)
  const [{ organizationUserId }] = (await office.as(boss)('GET', 'organization/join/list?status=0')).data.records
  await office.as(boss)('PUT', `organization/join/${organizationUserId}/audit:pass`)
  expect(await own()).toMatchObject({ status: 1, entryDate: '', departmentName: '' })
  await pass(boss, 41, { ...newcomer, mobile, joinDate: '2016-03-01' }, head)
  expect(await own()).toMatchObject({ status: 1, entryDate: '2016-03-01', departmentName: '票务组' })

  await pass(boss, 41, { ...newcomer, mobile: '15555555555', joinDate: recent }, head)
  expect((await office.as('15555555555')('GET', 'employee/own')).data).toMatchObject({ status: 0, entryDate: recent })
})

test('an entry vouches for the name, also when colleagues asked for it; an ID card corrects it', async () => {
  const mobile = '15566666666'
  const me = office.office.staff.addAccount({ mobile })
  await pass(tech, 41, { ...newcomer, employeeName: '张玮', mobile, joinDate: '2024-02-29' }, brand)
  const [{ organizationUserId }] = (await office.as(boss)('GET', 'organization/join/list?status=0')).data.records
  expect((await office.as(boss)('PUT', `organization/join/${organizationUserId}/audit:pass`)).code).toBe(0)
  expect(office.account(mobile)).toMatchObject({ name: '张玮', isRealName: 1 })
  const told = (await office.as(mobile)('GET', 'message/notice/list?typeCode=NOTICE')).data.records
  expect(told.map(({ name }: { name: string }) => name)).toEqual(['您已加入海澜演艺有限公司'])

  const picture = { key: 'card', fileName: 'card.png', contentType: 'image/png', userId: me.id, secret: true }
  const { id } = office.office.files.attachments.add(picture as never)
  const card = { name: '张伟', idNo: '110101199003078515', ids: [id, id] }
  expect((await office.as(mobile)('GET', 'real/own/detail')).data, 'nobody has seen a card').toBeNull()
  expect((await office.as(mobile)('POST', 'real', card)).msg).toBe('提交成功')
  const [submission] = (await office.as(boss)('GET', 'real/list?status=0')).data.records
  expect((await office.as(boss)('PUT', `real/idcard/${submission.id}/audit:pass`)).code).toBe(0)
  expect(office.account(mobile).name).toBe('张伟')

  const own = async () => (await office.as(mobile)('GET', 'real/own/detail')).data
  const ask = async (name: string) => {
    expect((await office.as(mobile)('POST', 'real', { ...card, name })).msg).toBe('提交成功')
    expect([(await own()).status, office.account(mobile).name], 'the old name holds until somebody agrees').toEqual([
      0,
      '张伟',
    ])
    return (await office.as(boss)('GET', 'real/list?status=0')).data.records[0].id as number
  }
  const refused = { id: await ask('张纬'), reason: '与身份证不符' }
  expect((await office.as(boss)('PUT', 'real/idcard/audit:fail', refused)).code).toBe(0)
  expect(await own()).toMatchObject({ name: '张伟', status: 1, reason: refused.reason })
  const again = await ask('张炜')
  const [asked] = (await office.as(boss)('GET', 'message/notice/list?typeCode=APPLICATION')).data.records
  expect(asked.name).toBe('张伟（票务组）申请将姓名更改为张炜')
  expect((await office.as(boss)('GET', `real/detail/${again}`)).data.formerName).toBe('张伟（票务组）')
  expect((await office.as(boss)('PUT', `real/idcard/${again}/audit:pass`)).code).toBe(0)
  expect(await own()).toMatchObject({ name: '张炜', status: 1, reason: '' })
  expect(office.account(mobile).name).toBe('张炜')
})

test('nobody is taken from another company: what is agreed there waits for their own request', async () => {
  const { staff, store } = office.office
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
  const reads = async (who: string, path: string) => (await office.as(who)('GET', path)).data
  // By whoever lets people in, and by a colleague, with a manager after them.
  for (const [at, approver] of [head, brand].entries()) {
    const { id, mobile, name } = elsewhere[at]
    await pass(tech, 41, { ...newcomer, mobile, joinDate: '2024-02-29' }, approver)
    if (approver === brand) {
      const [{ organizationUserId }] = (await reads(boss, 'organization/join/list?status=0')).records
      expect((await office.as(boss)('PUT', `organization/join/${organizationUserId}/audit:pass`)).code).toBe(0)
    }
    expect([staff.membership(id, here.id), office.account(mobile).name]).toEqual([undefined, name])
    const submission = card(id, 0)
    expect((await reads(mobile, 'message/notice/list?typeCode=NOTICE')).records[0]).toMatchObject({
      name: `${here.name}已同意您入职，提交加入申请后生效`,
      // It leads on to the company itself.
      paramsJSON: expect.stringContaining(`"companyName":"${here.name}"`),
    })
    const join = async () => (await office.as(mobile)('POST', `organization/join?organizationId=${here.id}`)).msg
    expect(await join()).toBe(`您已加入${here.name}`)
    expect(staff.membership(id, here.id)).toMatchObject({ position: '票务员', firstDay: '2024-02-29' })
    expect((await office.as(boss)('GET', `real/detail/${submission}`)).code, 'others were asked to check it').toBe(403)
    // Once: whoever has left asks anew.
    staff.memberships.remove(staff.membership(id, here.id)!.id)
    expect(await join()).toBe('提交成功，请等待管理员审核')
  }
  const { id: wrong, mobile } = elsewhere[2]
  await pass(tech, 41, { ...newcomer, mobile, joinDate: '2024-02-29' }, head)
  const [{ id: entry }] = (await reads(tech, 'application/list/me?status=1&pageSize=1')).records
  expect((await office.as(tech)('PUT', `application/${entry}/revoke`)).msg).toBe('撤回成功')
  expect((await reads(mobile, 'message/notice/list?typeCode=NOTICE')).records).toEqual([])
  const asked = await office.as(mobile)('POST', `organization/join?organizationId=${here.id}`)
  expect([asked.msg, staff.membership(wrong, here.id)]).toEqual(['提交成功，请等待管理员审核', undefined])
  expect((await reads(boss, `real/detail/${card(idOf(tech), 1)}`)).idNo, 'checked long ago').toBe('110101********8515')
})

test('approved entries, transfers and departures take place on their day', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  vi.setSystemTime(new Date('2026-11-02T10:00:00+08:00'))
  // An earlier time is believed after ten minutes.
  for (let minute = 0; minute < 10; minute++) await office.office.scheduledJobs.tick()
  await pass(head, 41, { ...newcomer, mobile: '15512345678', joinDate: '2026-11-04' })
  for (const leaveOfficeDate of ['2026-11-03', '2026-11-04'])
    await pass(brand, 44, { department: [{ name: '品牌组' }], leaveOfficeDate })
  await pass(tech, 43, { newDepartment: [{ name: '品牌组' }], transferDate: '2026-11-02', position: '舞台经理' })

  const { staff, scheduledJobs } = office.office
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
  expect(office.account(brand).state, 'the last day is a working one').toBe('active')
  const session = office.as(brand)
  vi.setSystemTime(new Date('2026-11-05T00:00:30+08:00'))
  await scheduledJobs.tick()
  expect((await session('GET', 'user/person')).msg).toBe('您已离职请重新登录')
  vi.useRealTimers()
})
