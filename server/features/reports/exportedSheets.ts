/*
 * Builds a zip with one workbook for each chosen person who has reports in the period. The reports
 * are read once and grouped by user, the columns are laid out once from the form, and then each
 * person's reports become rows under them. For the `performance` kind a report gives one row per
 * entry of performDetails, so a Row carries that entry beside its report; other kinds give one row
 * per report.
 */
import { zipSync } from 'fflate'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { type Field, isFigure, textOf } from '~/model/rules/formFields'
import { ungrouped } from '~/model/rules/moneyText'
import { performance, reportFields, reportKindOf } from '~/model/rules/reportForms'
import { valuesOf } from '~/model/rules/templateFields'
import { largeRead } from '../../core/jobs/readThread'
import { peopleAt } from '../../core/people/whoWorksWhere'
import { kind, type Stored } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import { type Column, sheetOf } from '../../core/requests/spreadsheets'
import { openStaff } from '../../core/people/staff'
import type { Report } from './storedReports'

export interface ArchiveAsked {
  organizationId: OrganizationId
  reportTemplateId: number
  reportType: number
  userIds: UserId[]
  from: string
  to: string
}
type Row = [report: Stored<Report>, performance?: Record<string, string>]

/** Sums can be made of figures only: their unit stands above them. */
const columnOf = (fields: Field[], field: Field): Column<Row> => {
  const isSum = isFigure(field.kind)
  return {
    header: isSum && field.unit && !field.label.includes(field.unit) ? `${field.label}(${field.unit})` : field.label,
    width: isSum ? 16 : 30,
    value([report]) {
      const values = valuesOf(fields, report.reportParams)
      // An empty value must be caught before Number, which would make 0 of ''. NaN then sends it
      // to textOf.
      const figure = isSum && values[field.key] ? Number(ungrouped(values[field.key])) : NaN
      return isNaN(figure) ? textOf(field, values[field.key], {}) : figure
    },
  }
}

/** A sheet for each person, with a line for each of their reports. */
export const reportArchive = largeRead(
  'report archive',
  async (store, { organizationId, reportTemplateId, reportType, userIds, from, to }: ArchiveAsked) => {
    // Each asked user starts with an empty list, so the lookup further down finds one, and reports
    // by others are dropped.
    const found = new Map<number, Stored<Report>[]>(userIds.map(userId => [userId, []]))
    for (const report of kind<Report>(store, 'report').find({ reportTemplateId, period: { from, to } }, 'period'))
      found.get(report.userId)?.push(report)
    const { fields: template, name } = reportKindOf(reportType)!
    const fields = reportFields(template).filter(({ kind }) => kind !== 'pictures')
    const columns: Column<Row>[] = [
      { header: '提交时间', width: 20, value: ([report]) => report.createTime },
      { header: '汇报周期', width: 24, value: ([report]) => report.reportDateInterval },
      ...(reportType === performance
        ? template.map(({ code, name: header }, at): Column<Row> => ({
            header,
            width: at < 2 ? 24 : 20,
            // The row is present here, because for this kind flatMap below pairs each report with
            // an entry.
            value: ([, row]) => row![code],
          }))
        : fields.map(field => columnOf(fields, field))),
    ]
    const files: Record<string, Uint8Array> = {}
    // Who was chosen and wrote nothing may share a name with who did.
    const chosen = peopleAt(openStaff(store), organizationId).named(userIds)
    const names = chosen.map(({ name }) => name)
    for (const { userId, name: person, departmentName } of chosen) {
      const reports = found.get(userId)!
      if (!reports.length) continue
      const isShared = names.indexOf(person) !== names.lastIndexOf(person)
      // Windows refuses these characters in file names, and a slash would make a folder inside the
      // zip.
      const title = `${person}${isShared ? `（${departmentName}）` : ''}-${name}`.replace(/[\\/:*?"<>|]/g, '')
      const rows = reports.flatMap((report): Row[] =>
        reportType === performance ? report.performDetails.map(row => [report, row]) : [[report]],
      )
      // Namesakes in one department still get equal titles, so the user id keeps the later file
      // from replacing the earlier one.
      files[`${title}.xlsx` in files ? `${title}-${userId}.xlsx` : `${title}.xlsx`] = await sheetOf(name, columns, rows)
    }
    // An xlsx is compressed already, so level 0 just stores it.
    return Object.keys(files).length ? zipSync(files, { level: 0 }) : refuse('所选时间内没有汇报')
  },
)
