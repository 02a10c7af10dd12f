import { afterAll, beforeAll, expect, test } from 'vitest'
import { formatDate } from '~/model/rules/dates'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const [boss, head, tech, brand, sister, holding] = [
  '13800000001',
  '13800000002',
  '13800000003',
  '13800000004',
  '13900000022',
  '13900000001',
]
const placeOf = (mobile: string) => office.office.staff.organizationsOf(office.account(mobile).id)[0].id
const dayBefore = (days: number) => formatDate(new Date(Date.now() - days * 86_400_000))
const span = (first: string, last: string) => `startTime=${first} 00:00:00&endTime=${last} 23:59:59`

const write = async (who: string, reportType: number, given: object) => {
  const templates = (await office.as(who)('GET', 'report/template/me')).data as { id: number; reportType: number }[]
  const body = {
    reportTemplateId: templates.find(template => template.reportType === reportType)!.id,
    recipientUsers: [{ id: office.account(who === sister ? '13900000023' : head).id }],
    ...given,
  }
  expect((await office.as(who)('POST', 'report/submit', body)).msg).toBe('提交成功')
}
const sold = (newOrders: string, daySales: string, daysAgo = 0) => ({
  reportParams: Object.entries({ newOrders, daySales, summary: '-' }).map(([code, value]) => ({
    code,
    value,
    name: code,
  })),
  period: Date.now() - daysAgo * 86_400_000,
})

test('sales are those of the day that was reported, in the companies that one manages', async () => {
  await write(tech, 10, sold('12', '1,200.10'))
  await write(brand, 10, sold('3', '0.20'))
  await write(tech, 10, sold('100', '50000', 3))
  await write(sister, 10, sold('7', '700'))
  const report = async (who: string, query: string) => (await office.as(who)('GET', `data/center/report?${query}`)).data
  const today = span(dayBefore(0), dayBefore(0))
  expect(await report(boss, today)).toEqual({ orderTotal: 15, incomeTotal: 1200.3, reportTotal: 2 })
  expect(await report(boss, `${span(dayBefore(4), dayBefore(2))}&organizationId=${placeOf(boss)}`)).toEqual({
    orderTotal: 100,
    incomeTotal: 50000,
    reportTotal: 1,
  })
  const { records, total } = (await office.as(boss)('GET', `data/center/report/list?${today}&pageSize=1`)).data
  expect(
    [total, records.map(({ creatorName }: { creatorName: string }) => creatorName)],
    'each with its writer',
  ).toEqual([2, ['何雨桐']])
  for (const [who, where] of [
    [sister, boss],
    [holding, boss],
    [head, head],
    [tech, tech],
  ])
    for (const path of ['report', 'report/list'])
      expect(
        (await office.as(who)('GET', `data/center/${path}?${today}&organizationId=${placeOf(where)}`)).code,
        who,
      ).toBe(403)
  expect((await office.as(boss)('GET', 'data/center/organization')).data).toEqual([
    { id: placeOf(boss), name: '海澜演艺有限公司' },
  ])
})

test('performances count by their own time, each once, however early they were announced', async () => {
  const show = (performName: string, daysAgo: number) => ({
    performName,
    rondaName: '晚场',
    performTime: `${dayBefore(daysAgo)} 19:30:00`,
  })
  await write(tech, 9, { performDetails: [show('茶馆', 2), show('雷雨', 1), show('日出', 20), show('牡丹亭', -90)] })
  await write(brand, 9, { performDetails: [show('茶馆', 2)] })
  const { data } = await office.as(boss)('GET', `data/center/perform?${span(dayBefore(7), dayBefore(0))}`)
  expect(data.performDetails).toMatchObject([
    { performName: '雷雨', performTime: `${dayBefore(1)} 19:30` },
    { performName: '茶馆' },
  ])
  expect(data.performDetails).toHaveLength(2)
  const then = await office.as(boss)('GET', `data/center/perform?${span(dayBefore(-90), dayBefore(-90))}`)
  expect(then.data.performDetails).toMatchObject([{ performName: '牡丹亭' }])
})
