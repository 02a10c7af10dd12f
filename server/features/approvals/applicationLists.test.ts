import { expect, test, vi } from 'vitest'
import { applicationApi } from '~/model/api'
import { applicationOffice, brand, head, planner, sister, trip } from '~/tests/applicationOffice'
import { kind } from '../../core/data/records'
import type { Filed } from '../../core/decisions/applicationEffects'

const { office, id, submit, list, decide } = applicationOffice()

test('without pages one reads what lies in some days, whenever it was filed', async () => {
  const outing = {
    location: '苏州',
    startDate: '2027-03-09 22:00:00',
    endDate: '2027-03-10 02:00:00',
    duration: 4,
    description: '勘查',
  }
  expect((await submit(planner, 13, outing, [head])).msg).toBe('提交成功')
  const on = async (from: string, to = from, types = '12,13') =>
    (await list(planner, `list/me?applicationType=${types}&startDate=${from} 00:00:00&endDate=${to} 23:59:59`)).map(
      ({ name }) => name,
    )
  expect([
    await on('2027-3-8'),
    await on('2027-3-9'),
    await on('2027-3-10'),
    await on('2027-03-11', '2027-12-31'),
    await on('2027-3-9', '2027-3-9', '11,12'),
  ]).toEqual([[], ['外出'], ['外出'], [], []])
})

test('a search finds people and kinds, however many others wait', async () => {
  const found = async (keyword: string, more = '') =>
    (await list(head, `audit/list/me?result=1,2&keyword=${encodeURIComponent(keyword)}${more}`)).map(
      ({ creatorName, name }) => `${creatorName} ${name}`,
    )
  expect(new Set(await found('诗涵'))).toEqual(new Set(['钱诗涵 请假']))
  expect(new Set(await found('外出'))).toEqual(new Set(['何雨桐 外出']))
  expect(await found('诗涵', `&applicationUserIds=${id(brand)}`)).toEqual([])
  expect(await found('没有')).toEqual([])
  expect([new Set(await found('请假 诗涵')), await found('诗涵 外出')]).toEqual([new Set(['钱诗涵 请假']), []])

  // A surname that occurs in a kind, too.
  const { staff, store } = office().office
  const [waits] = (await list(head, 'audit/list/me?result=1,2')).filter(({ creatorName }) => creatorName === '钱诗涵')
  kind<Filed>(store, 'application').change(waits.id, { name: '付款' })
  staff.accounts.change(staff.accounts.first({ name: '何雨桐' })!.id, { name: '付雨桐' })
  expect(new Set(await found('付'))).toEqual(new Set(['付雨桐 外出', '付雨桐 请假', '钱诗涵 付款']))
  expect(new Set(await found('付', `&applicationUserIds=${waits.userId}`))).toEqual(new Set(['钱诗涵 付款']))
})

test('who has left a company finds what they have decided there for a colleague elsewhere since, and nothing of before', async () => {
  const { staff } = office().office
  const { id: _, ...place } = staff.memberships.first({ userId: id(head) })!
  const { id: here } = staff.memberships.add({ ...place, userId: id(sister), heads: [], roles: [] })
  const decided = async (reason: string) => {
    expect((await submit(planner, 12, { ...trip, reason }, [sister])).msg).toBe('提交成功')
    const record = (await list(sister, 'audit/list/me?result=0,3&pageSize=500')).at(-1)!
    expect((await decide(sister, record, 'reject')).code).toBe(0)
    return record.id
  }
  const found = async (keyword = '') =>
    (await list(sister, `audit/list/me?result=1,2&keyword=${encodeURIComponent(keyword)}`)).map(record => record.id)
  const before = await decided('在职')
  expect(await found()).toEqual([before])
  vi.setSystemTime(Date.now() + 60_000)
  staff.memberships.remove(here)
  const since = await decided('离职后')
  expect([await found(), await found('出差'), await found('请假')]).toEqual([[since], [since], []])
})

test('whoever files without end holds up neither those who follow their days nor the office', async () => {
  const { store } = office().office
  const records = kind<Filed>(store, 'application')
  const next = { ...trip, startDate: '2027-03-01 08:00:00', endDate: '2027-03-01 09:00:00', duration: 1 }
  expect((await submit(planner, 12, next, [head])).msg).toBe('提交成功')
  const { id: _, ...own } = records.first({ userId: id(planner) }, '-id')!
  store.atomic(() => {
    for (let at = 0; at < 200; at++) records.add(own)
  })
  const later = { ...next, startDate: '2027-03-02 08:00:00', endDate: '2027-03-02 09:00:00' }
  expect((await submit(planner, 12, later, [head])).msg).toBe('待审批的申请过多，请等待审批或撤回后再提交')
  const costs = { costType: '1', applicationReason: '道具', costAmount: '1' }
  expect((await submit(planner, 32, costs, [head])).msg).toBe('提交成功')

  expect((await submit(planner, 32, { ...costs, applicationReason: '演'.repeat(5000) }, [head])).msg).toBe('提交成功')
  const told = await office().as(head)('GET', 'message/notice/list?typeCode=APPROVAL&pageSize=1')
  expect(told.data.records[0].paramsJSON.length, 'a notice says what its card shows').toBeLessThan(500)

  const params = [{ code: 'applicationReason', value: 'x'.repeat(6e5), name: '' }]
  store.atomic(() => {
    for (let at = 0; at < 54; at++) records.add({ ...own, applicationType: 32, params })
  })
  const read = async (query: object) =>
    (await office().ask(planner, () => applicationApi.myApplication({ applicationType: 32, ...query }))).msg
  expect(await read({ startDate: '2026-01-01 00:00:00', endDate: '2027-12-31 00:00:00' })).toBe(
    '查询范围过大，请减少人员或天数',
  )
  expect(await read({ pageSize: 10 })).toBe('')
  expect(records.find({ userId: id(planner) }).length, 'what the office itself does goes on').toBeGreaterThan(220)
})
