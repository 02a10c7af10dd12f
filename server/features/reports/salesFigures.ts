import type { DataCenterPerformance, DataCenterReport } from '~/model/records/customers'
import type { OrganizationId } from '~/model/records/ids'
import { boxOffice, performance, reportKindOf } from '~/model/rules/reportForms'
import { largeRead } from '../../core/jobs/readThread'
import type { Store } from '../../core/data/database'
import { kind } from '../../core/data/records'
import type { Staff } from '../../core/people/staff'
import { type Report, shownReport } from './storedReports'
import type { Template } from './reportTemplates'

/** Reports keep what was filled in by its place in the form; people group their thousands. */
const figure = (code: string) => {
  const at = reportKindOf(boxOffice)!.fields.findIndex(field => field.code === code)
  return `total(replace(replace(data ->> '$.reportParams[${at}].value', ',', ''), '，', ''))`
}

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
    // They are announced months ahead. A report that was replaced is for no period any more.
    const found = store
      .query<Report['performDetails'][number]>(
        `SELECT value ->> 'performName' performName, value ->> 'rondaName' rondaName, value ->> 'performTime' performTime
         FROM ${kind<Report>(store, 'report').table}, json_each(data, '$.performDetails')
         WHERE data ->> 'reportTemplateId' IN (SELECT value FROM json_each(?)) AND data ->> 'period' > '' AND performTime BETWEEN ? AND ?`,
      )
      .all(JSON.stringify(templatesOf(store, wanted, performance)), wanted.from, wanted.to)
    const once = new Map(
      found.map(({ performName, rondaName, performTime }) => [
        JSON.stringify([performName, rondaName, performTime]),
        { performName, rondaName, performTime: performTime.slice(0, 16) },
      ]),
    )
    return [...once.values()].sort((one, other) => other.performTime.localeCompare(one.performTime))
  },
)
