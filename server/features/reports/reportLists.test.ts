import { expect, test } from 'vitest'
import { kind } from '~/server/core/data/records'
import { boss, brand, reportOffice, tech } from '~/tests/reportOffice'
import type { Report } from './storedReports'

const { office, idOf, templateOf, write } = reportOffice()

test('who works elsewhere finds what was written to them there', async () => {
  const [both, elsewhere] = ['13800000005', '13900000022']
  const { data } = await write(both, 4, { content: '联合演出' }, { recipientUsers: [{ id: idOf(elsewhere) }] })
  expect((await office().as(elsewhere)('GET', 'report/recipient/list/me?')).data.records).toMatchObject([
    { reports: [{ id: data.id }] },
  ])
  const company = office().office.staff.organizationsOf(idOf(both))[0].name
  const shown = async (mobile: string, path: string) =>
    (await office().as(mobile)('GET', path)).data.organizationName as string | undefined
  const form = `report/template/${(await templateOf(4)).id}`
  expect(await shown(elsewhere, `report/${data.id}/detail`)).toBe(company)
  expect([await shown(both, form), await shown(boss, form)], 'who works for one knows').toEqual([company, undefined])
  expect((await office().as(elsewhere)('GET', `report/template/${(await templateOf(4)).id}`)).data).toMatchObject({
    members: [],
    templateParams: [{ code: 'content' }, { code: 'pictures' }],
  })
  expect((await office().as(elsewhere)('GET', 'message/notice/list?typeCode=NOTICE')).data.records[0]).toMatchObject({
    approvalType: 40,
    linkId: data.id,
  })
})

test('days come from the newest on, each with its first reports and how many it has', async () => {
  const { store, staff } = office().office
  const reports = kind<Report>(store, 'report')
  const [userId, other] = [idOf(brand), idOf(tech)]
  const [{ id: organizationId }] = staff.organizationsOf(userId)
  const written = [1, 2, 120, 50, 0, 51, 1, 1, 49, 3].map((amount, at) => {
    const reportDate = `2026-12-${String(at + 10)}`
    const add = (userId: number) =>
      reports.add({
        organizationId,
        userId,
        reportTemplateId: 1,
        reportType: 1,
        reportDate,
        createTime: `${reportDate} 10:00:00`,
        period: `${reportDate} 00:00:00`,
        reportDateInterval: reportDate,
        reportParams: [],
        performDetails: [],
        reportAttachments: [],
        receivers: [],
        unread: [],
        readTimes: {},
      }).id
    const ids = Array.from({ length: amount }, () => (add(other), add(userId))).reverse()
    return { reportDate, count: amount, ids: ids.slice(0, 50) }
  })
  const days = written.filter(({ count }) => count).reverse()
  const read = async (asked: string) =>
    (await office().as(brand)('GET', `report/list/me?startDate=2026-12-10%2000:00:00&${asked}`)).data.records.map(
      ({ reportDate, count, reports }: { reportDate: string; count: number; reports: { id: number }[] }) => ({
        reportDate,
        count,
        ids: reports.map(({ id }) => id),
      }),
    )
  expect(await read('pageSize=-1')).toEqual(days)
  expect([
    ...(await read('pageSize=4&pageNumber=1')),
    ...(await read('pageSize=4&pageNumber=2')),
    ...(await read('pageSize=4&pageNumber=3')),
  ]).toEqual(days)
  expect(await read('pageSize=20&endDate=2026-12-16%2023:59:59')).toEqual(
    days.filter(({ reportDate }) => reportDate <= '2026-12-16'),
  )
})
