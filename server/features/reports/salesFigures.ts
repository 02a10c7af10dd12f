import type { DataCenterPerformance, DataCenterReport } from '~/model/records/customers'
import type { OrganizationId } from '~/model/records/ids'
import { readMoment, timestampToDateTimeString } from '~/model/rules/dates'
import { performance, reportKindOf } from '~/model/rules/reportForms'
import { largeRead } from '../../core/jobs/readThread'
import type { Store } from '../../core/data/database'
import { kind } from '../../core/data/records'
import type { Staff } from '../../core/people/staff'
import { type Report, shownReport } from './storedReports'
import type { Template } from './reportTemplates'

const boxOffice = 10
/** Reports keep what was filled in by its place in the form; people group their thousands. */
const figure = (code: string) => {
  const at = reportKindOf(boxOffice)!.fields.findIndex(field => field.code === code)
  return `total(replace(replace(data ->> '$.reportParams[${at}].value', ',', ''), '，', ''))`
}
/** A weekly report names performances before and after its own start. */
const near = 31 * 86_400_000

interface Wanted {
  organizationIds: OrganizationId[]
  from: string
  to: string
}
const templatesOf = (store: Store, { organizationIds }: Wanted, reportType: number) =>
  kind<Template>(store, 'report template').ids({ organizationId: organizationIds, reportType })

/** What companies reported for a span of time, whenever it was written: the reports of a year are many. */
export const salesFigures = largeRead('sales', (store: Store, wanted: Wanted): DataCenterReport => {
  const { reports, orders, income } = store
    .query<{ reports: number; orders: number; income: number }>(
      `SELECT count(*) reports, ${figure('newOrders')} orders, ${figure('daySales')} income FROM ${kind<Report>(store, 'report').table}
       WHERE data ->> 'reportTemplateId' IN (SELECT value FROM json_each(?)) AND data ->> 'period' BETWEEN ? AND ?`,
    )
    .get(JSON.stringify(templatesOf(store, wanted, boxOffice)), wanted.from, wanted.to)!
  return { orderTotal: orders, incomeTotal: Math.round(income * 100) / 100, reportTotal: reports }
})
/** Those that the figures come from, the latest days first. */
export const salesReports = (
  { store, staff }: { store: Store; staff: Staff },
  { from, to, ...wanted }: Wanted,
  page: { pageNumber?: string; pageSize?: string },
) => {
  const reportTemplateId = templatesOf(store, { from, to, ...wanted }, boxOffice)
  const { records, total } = kind<Report>(store, 'report').page(
    page,
    { reportTemplateId, period: { from, to } },
    '-period',
  )
  return { records: records.map(shownReport(staff)), total }
}

/** Each once, whoever reported it, the latest first. */
export const performanceFigures = largeRead(
  'performances of companies',
  (store: Store, wanted: Wanted): DataCenterPerformance[] => {
    const [first, last] = [readMoment(wanted.from).getTime() - near, readMoment(wanted.to).getTime() + near].map(time =>
      timestampToDateTimeString(time),
    )
    const found = kind<Report>(store, 'report')
      .find({ reportTemplateId: templatesOf(store, wanted, performance), period: { from: first, to: last } })
      .flatMap(({ performDetails }) => performDetails)
    const within = found.filter(({ performTime }) => performTime >= wanted.from && performTime <= wanted.to)
    const once = new Map(
      within.map(({ performName, rondaName, performTime }) => [
        JSON.stringify([performName, rondaName, performTime]),
        { performName, rondaName, performTime: performTime.slice(0, 16) },
      ]),
    )
    return [...once.values()].sort((one, other) => other.performTime.localeCompare(one.performTime))
  },
)
