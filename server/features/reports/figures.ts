/*
 * Reads sales totals and a list of performances out of the stored reports of given organizations.
 * Both first look up the ids of the organizations' templates, since a report refers to its
 * template. The sales are summed by SQL inside the stored JSON, while the performances are
 * gathered and filtered in memory.
 */
import type { DataCenterPerformance, DataCenterReport } from '~/model/records/customers'
import { readMoment, timestampToDateTimeString } from '~/model/rules/days'
import { performance, reportKindOf } from '~/model/rules/reports'
import type { Office } from '../../core/office'
import { kind } from '../../core/records'
import type { Report } from './index'
import type { Template } from './templates'

const boxOffice = 10
/** Reports keep what was filled in by its place in the form; people group their thousands. */
const figure = (code: string) => {
  const at = reportKindOf(boxOffice)!.fields.findIndex(field => field.code === code)
  return `total(replace(replace(data ->> '$.reportParams[${at}].value', ',', ''), '，', ''))`
}
/** A weekly report names performances before and after its own start. */
const near = 31 * 86_400_000

/** What companies reported for a span of time, whenever it was written. */
export const openFigures = ({ store }: Pick<Office, 'store'>) => {
  const reports = kind<Report>(store, 'report')
  const templates = kind<Template>(store, 'report template')
  const of = (organizationId: number[], reportType: number) => templates.find({ organizationId, reportType }).map(({ id }) => id)

  return {
    sales(organizationIds: number[], from: string, to: string): DataCenterReport {
      // The template ids travel as one JSON array, so a single placeholder takes a list of any
      // length.
      const { orders, income } = store
        .query<{ orders: number; income: number }>(
          `SELECT ${figure('newOrders')} orders, ${figure('daySales')} income FROM ${reports.table}
           WHERE data ->> 'reportTemplateId' IN (SELECT value FROM json_each(?)) AND data ->> 'period' BETWEEN ? AND ?`,
        )
        .get(JSON.stringify(of(organizationIds, boxOffice)), from, to)!
      // Sums of fractions can end like 0.30000000000000004; this makes it 0.3.
      return { orderTotal: orders, incomeTotal: Math.round(income * 100) / 100 }
    },

    /** Each once, whoever reported it, the latest first. */
    performances(organizationIds: number[], from: string, to: string): DataCenterPerformance[] {
      // The search is 31 days wider on both sides; the exact span is applied to performTime
      // afterwards.
      const [first, last] = [readMoment(from).getTime() - near, readMoment(to).getTime() + near].map(time => timestampToDateTimeString(time))
      const found = reports.find({ reportTemplateId: of(organizationIds, performance), period: { from: first, to: last } }).flatMap(({ performDetails }) => performDetails)
      const within = found.filter(({ performTime }) => performTime >= from && performTime <= to)
      // The key is a JSON array, so 'a' and 'bc' can't be mistaken for 'ab' and 'c'.
      const once = new Map(within.map(({ performName, rondaName, performTime }) => [JSON.stringify([performName, rondaName, performTime]), { performName, rondaName, performTime: performTime.slice(0, 16) }]))
      return [...once.values()].sort((one, other) => other.performTime.localeCompare(one.performTime))
    },
  }
}
