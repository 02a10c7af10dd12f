import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CustomInheritance, OwnCustom } from '~/model/records/customers'
import type { NoticeRecord } from '~/model/records/notices'
import { getFormattedDate } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import { soughtNumber } from '~/model/rules/phoneNumber'
import { openTestOffice } from '~/tests/office'
import { kind } from '../../core/data/records'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const [boss, head, tech, brand, both, sister] = [
  '13800000001',
  '13800000002',
  '13800000003',
  '13800000004',
  '13800000005',
  '13900000022',
]
const id = (mobile: string) => office.account(mobile).id
const company = () => office.office.staff.organizationsOf(id(boss))[0].id

const form = { name: '周海宁', phone: '13505712088', belongCompany: '云栖旅行社', position: '', comment: '' }
const add = (who: string, more: object = {}) =>
  office.as(who)('POST', 'custom/own/add', { ...form, projectId: 1, organizationId: company(), ...more })
const list = async (who: string, query = 'origin=1') =>
  (await office.as(who)('GET', `custom/own/list?${query}`)).data as { records: OwnCustom[]; total: number } | null
/** The company is named in the address alone, as the app does. */
const asks = async (who: string, path: string) => {
  const reply = await fetch(`${office.address}/api/v1/${path}&organizationId=${company()}`, {
    headers: { authorization: `Bearer ${office.token(who)}` },
  })
  return ((await reply.json()) as { code: number }).code
}
const names = async (who: string, query?: string) => (await list(who, query))?.records.map(({ name }) => name)
const waiting = 'origin=0&isOffice=1'
const handOver = (who: string, customIds: unknown[], inheritUserId: number, again?: unknown[]) =>
  office.as(who)('POST', 'custom/own/inherit', {
    projectId: 1,
    organizationId: company(),
    customIds,
    inheritUserId,
    again,
  })

/** Out of one company, as an approved departure would do it. */
const leave = (mobile: string, organizationId = company()) => {
  const { staff } = office.office
  const { id: place, ...kept } = staff.membership(id(mobile), organizationId)!
  staff.memberships.remove(place)
  staff.changed(id(mobile))
  return () => {
    staff.memberships.add(kept)
    staff.changed(id(mobile))
  }
}

test('only the owner and the managers change a customer, and a number that stands there twice is said', async () => {
  for (const [more, msg] of [
    [{ name: ' ' }, '请输入姓名！'],
    [{ phone: '' }, '请输入联系方式！'],
    [{}, '添加成功！'],
    [{ name: '周经理', gender: 1 }, '添加成功！联系方式与客户“周海宁”相同'],
  ] as const)
    expect((await add(tech, more)).msg).toBe(msg)
  const [second, first] = (await list(tech))!.records
  expect([first.gender, second.gender]).toEqual([undefined, 1])
  const change = (who: string) =>
    office.as(who)('PUT', `custom/own/${first.id}`, { ...form, phone: '0571-8100', gender: 0 })
  for (const who of [brand, sister]) {
    expect((await change(who)).code).toBe(403)
    expect((await office.as(who)('DELETE', `custom/own/${first.id}`)).code).toBe(403)
    expect(await asks(who, `custom/own/list?${waiting}`)).toBe(403)
  }
  // The form leaves out what is empty.
  expect((await office.as(tech)('PUT', `custom/own/${first.id}`, { ...form, gender: 1, opened: form })).code).toBe(0)
  expect((await list(tech))!.records.find(({ id }: { id: number }) => id === first.id)).toMatchObject({ gender: 1 })
  expect((await change(boss)).msg).toBe('修改成功！')
  for (const [sought, found] of [
    ['8100', ['周海宁']],
    [soughtNumber('0571-8100'), ['周海宁']],
    [' 0571 海宁', ['周海宁']],
    ['海宁 8101', []],
  ] as const)
    expect(await names(tech, `origin=1&name=${encodeURIComponent(sought)}`), sought).toEqual(found)
  expect((await office.as(tech)('DELETE', `custom/own/${second.id}`)).code).toBe(0)
  expect((await office.as(tech)('GET', 'custom/own/quantity')).data).toEqual({ totalNumber: 1, todayNewNumber: 1 })
})

test('a leaver’s customers wait for a successor, and the hand-over is kept as it was', async () => {
  await add(both, { name: '苏文静', phone: '13738146620', gender: 0 })
  const elsewhere = office.office.staff.organizations.first({ name: '海澜文旅有限公司' })!.id
  await add(both, { name: '江先生', organizationId: elsewhere })
  const comesBack = leave(both)
  expect(await names(boss, waiting)).toEqual(['苏文静'])
  expect(await names(sister, waiting), 'those of the company where they stay are theirs').toEqual([])
  const told = (await office.as(boss)('GET', 'message/notice/list?typeCode=NOTICE')).data.records as NoticeRecord[]
  expect(told[0].name).toBe('宋嘉宁已离职，有1位客户待分配')
  comesBack()
  expect(await names(boss, waiting), 'theirs again').toEqual([])

  leave(both)
  const [{ id: customer }] = (await list(boss, waiting))!.records
  expect((await handOver(brand, [customer], id(brand))).code).toBe(403)
  for (const who of [both, sister])
    expect((await handOver(boss, [customer], id(who))).msg).toBe('所选人员已不在该组织机构，请重新选择')
  expect((await handOver(boss, [customer], id(brand))).msg).toBe('分配成功！')
  expect((await handOver(boss, [customer], id(head))).msg, 'another manager was first').toBe(
    '所选客户已由他人跟进，请重新选择',
  )
  expect([await names(brand), await names(head), await names(boss, waiting)]).toEqual([['苏文静'], [], []])

  await office.as(brand)('PUT', `custom/own/${customer}`, { ...form, name: '苏总' })
  const records = async (who: string, query: string) =>
    (await office.as(who)('GET', `custom/own/inherit/list?${query}`)).data?.records as CustomInheritance[] | undefined
  const kept = {
    name: '苏文静',
    phone: '13738146620',
    gender: 0,
    originalUserName: '宋嘉宁',
    inheritName: '何雨桐',
    inheritUserId: id(brand),
  }
  expect([await records(boss, 'origin=0'), await records(brand, 'origin=1')]).toMatchObject([[kept], [kept]])
  expect(await records(brand, 'origin=0'), 'the managers’ to read').toBeUndefined()
  expect((await office.as(brand)('GET', 'custom/own/inherit/quantity')).data).toBe(1)
})

test('customers that went to the wrong colleague can be given once more until these have changed them', async () => {
  const waits = (who: string, query = '') => list(who, `${waiting}&today=1${query}`)
  for (const name of ['陆先生', '钱女士', '孙先生']) await add(head, { name })
  const comesBack = leave(head)
  const before = (await waits(boss))!
  const left = before.records.filter(({ heir }) => !heir)
  expect(left.map(({ name }) => name)).toEqual(['孙先生', '钱女士', '陆先生'])
  const ids = left.map(({ id }) => id)
  await handOver(boss, ids.slice(1), id(tech))
  const { records, total } = (await waits(boss))!
  expect([records[0].name, records.length, total]).toEqual(['孙先生', before.total, before.total])
  expect(records.slice(1).find(({ name }) => name === '钱女士')).toMatchObject({
    heir: { id: id(tech), name: '周子昂', departmentName: '舞台技术组' },
    originalUserName: office.account(head).name,
  })
  const pages = await Promise.all([1, 2, 3].map(page => waits(boss, `&pageSize=2&pageNumber=${page}`)))
  expect(
    pages.flatMap(page => page!.records),
    'page by page it is the same list',
  ).toEqual(records.slice(0, 6))
  expect(await names(boss, waiting), 'nobody else waits').toEqual(['孙先生'])

  const again = (to: string) => handOver(boss, ids, id(to), ids)
  expect((await again(brand)).msg).toBe('分配成功！')
  expect(await names(tech)).not.toContain('钱女士')
  expect(await names(brand)).toEqual(expect.arrayContaining(['孙先生', '钱女士', '陆先生']))
  const taken = async (who: string) => (await office.as(who)('GET', 'custom/own/inherit/quantity')).data
  expect(await taken(tech), 'it counts as if they had never had them').toBe(0)
  const told = (await office.as(tech)('GET', 'message/notice/list?typeCode=NOTICE')).data.records as NoticeRecord[]
  expect(told[0].name).toBe('2位客户已改由何雨桐跟进')

  const customers = kind<{ givenOn: string }>(office.office.store, 'customer')
  const givenFor = (days: number) => {
    for (const customer of ids) customers.change(customer, { givenOn: dayAfter(getFormattedDate(), -days) })
  }
  givenFor(31)
  expect((await waits(boss))!.records.map(({ id }) => id)).not.toContain(ids[0])
  expect((await again(tech)).msg, 'they are simply their new owner’s').toBe('所选客户已由他人跟进，请重新选择')
  givenFor(30)
  const edit = (who: string) => office.as(who)('PUT', `custom/own/${ids[0]}`, { ...form, name: '孙总' })
  await edit(boss)
  expect((await again(tech)).msg, 'seen some days later').toBe('分配成功！')
  await edit(tech)
  expect((await again(brand)).msg, 'by now they know each other').toBe('所选客户已由他人跟进，请重新选择')
  expect((await waits(boss))!.records.find(({ id }) => id === ids[0])).toBeUndefined()

  comesBack()
  expect((await handOver(boss, ids.slice(1), id(head), ids.slice(1))).msg).toBe('分配成功！')
  const own = (await list(head))!.records.filter(({ id }) => ids.includes(id))
  expect(
    own.map(({ originalUserName }) => originalUserName),
    'whoever has come back has taken over nothing',
  ).toEqual([undefined, undefined])
  expect([await taken(tech), await taken(head)]).toEqual([1, 0])
  const { records: news } = (await office.as(head)('GET', 'message/notice/list?typeCode=NOTICE')).data
  expect((news as NoticeRecord[])[0].name).toBe('2位客户重新由您跟进')
})

test('whom a leaver has deleted within a month waits with their other customers, or is looked after as before', async () => {
  const { staff, store } = office.office
  const elsewhere = staff.organizations.first({ name: '海澜文旅有限公司' })!.id
  const { id: _, ...place } = staff.membership(id(both), elsewhere)!
  staff.memberships.add({ ...place, organizationId: company(), roles: ['ROLE_ORGANIZATION_MANAGER'] })
  for (const [at, name] of ['老客', '前客', '新客', '在手'].entries())
    await add(both, { name, phone: `1350571200${at}` })
  expect((await add(both, { name: '错客', phone: '13505712003' })).msg).toBe('添加成功！联系方式与客户“在手”相同')
  for (const name of ['前台', '前台', '经理']) await add(both, { name, phone: '02163210000' })
  await add(both, { name: '外客', organizationId: elsewhere })
  await add(tech, { name: '别客', phone: '13505712004' })
  const all = [...(await list(boss, 'origin=0&pageSize=99'))!.records, ...(await list(sister, 'origin=0'))!.records]
  const remove = (...names: string[]) =>
    Promise.all(
      names.map(name => office.as(both)('DELETE', `custom/own/${all.find(customer => customer.name === name)!.id}`)),
    )
  await remove('老客', '前客')
  const deleted = kind<{ name: string; deletedTime?: number }>(store, 'deleted customer')
  const change = (name: string, deletedTime?: number) =>
    deleted.change(deleted.find().find(customer => customer.name === name)!.id, { deletedTime })
  change('老客', Date.now() - 31 * 86_400_000)
  change('前客')
  await remove('新客', '错客', '前台', '经理', '外客', '别客')
  const others = (await names(boss, waiting))!
  expect(await names(tech)).not.toContain('别客')

  leave(both)
  expect((await names(boss, waiting))!.filter(name => !others.includes(name))).toEqual(['经理', '前台', '在手', '新客'])
  expect(await names(tech)).toContain('别客')
  expect(await names(sister, 'origin=0')).not.toContain('外客')
  const newest = async (who: string) =>
    ((await office.as(who)('GET', 'message/notice/list?typeCode=NOTICE')).data.records as NoticeRecord[])[0].name
  expect([await newest(boss), await newest(tech)]).toEqual(['宋嘉宁已离职，有4位客户待分配', '1位客户重新由您跟进'])
})
