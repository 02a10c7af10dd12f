import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { WageUser } from '~/model/records/staff'
import { timestampToDateTimeString } from '~/model/rules/dates'
import { quotaState } from '~/model/rules/personnelFileFields'
import { openTestOffice } from '~/tests/office'
import { kind } from '../../core/data/records'

const [boss, head, tech, brand] = ['13800000001', '13800000002', '13800000003', '13800000004']
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())
const idOf = (mobile: string) => office.account(mobile).id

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

test('whoever has left reads which company pays them: they may work for another one by now', async () => {
  const { staff } = office.office
  const userId = idOf(tech)
  const [place] = staff.memberships.find({ userId })
  const company = staff.organizations.get(place.organizationId)!.name
  const told = async () =>
    (await office.as(tech)('GET', 'message/notice/list?typeCode=STAFFASSISTANT')).data.records[0]?.name
  const pay = { userId, basicSalary: '1', payableSalary: '1', leftAmount: '1' }
  await office.as(boss)('POST', 'person/wages', pay)
  await office.as(boss)('POST', 'person/wages/release', { title: '末月', personWagesDtos: [{ userId }] })
  expect(await told()).toBe('末月')
  staff.endPlace(place)
  expect(await told()).toBe(`${company}：末月`)
})
