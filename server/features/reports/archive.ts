import { zipSync } from 'fflate'
import { textOf } from '~/model/rules/fields'
import { performance, reportFields, reportKindOf } from '~/model/rules/reports'
import { valuesOf } from '~/model/rules/templates'
import { large } from '../../core/apart'
import { kind } from '../../core/records'
import { refuse } from '../../core/refusal'
import { type Column, sheetOf } from '../../core/sheets'
import type { Account } from '../../core/staff'
import type { Report } from './index'

export interface ArchiveAsked {
  organizationId: number
  reportType: number
  userIds: number[]
  from: string
  to: string
}

/** A sheet for each person, with a line for each of their reports. */
export const reportArchive = large('report archive', async (store, { organizationId, reportType, userIds, from, to }: ArchiveAsked) => {
  const accounts = kind<Account>(store, 'account')
  const reports = kind<Report>(store, 'report')
  const { fields: template, name } = reportKindOf(reportType)!
  const fields = reportFields(template).filter(({ kind }) => kind !== 'pictures')
  const common: Column<Report>[] = [
    { header: '提交时间', width: 20, value: report => report.createTime },
    { header: '汇报周期', width: 24, value: report => report.reportDateInterval },
  ]
  const files: Record<string, Uint8Array> = {}
  for (const userId of userIds) {
    const found = reports.find({ organizationId, reportType, userId, createTime: { from, to } })
    if (!found.length) continue
    const person = accounts.get(userId)?.name ?? String(userId)
    const title = `${person.replace(/[\\/:*?"<>|]/g, '')}-${name}`
    const bytes =
      reportType === performance
        ? await sheetOf(
            name,
            [...common.map(({ value, ...column }) => ({ ...column, value: ({ report }: { report: Report }) => value(report) })), ...template.map(({ code, name: header }, at) => ({ header, width: at < 2 ? 24 : 20, value: ({ row }: { row: Record<string, string> }) => row[code] }))] as Column<{ report: Report; row: Record<string, string> }>[],
            found.flatMap(report => report.performDetails.map(row => ({ report, row }))),
          )
        : await sheetOf(name, [...common, ...fields.map((field): Column<Report> => ({ header: field.label, width: 30, value: report => textOf(field, valuesOf(fields, report.reportParams)[field.key], {}) }))], found)
    files[title in files ? `${title}-${userId}.xlsx` : `${title}.xlsx`] = bytes
  }
  return Object.keys(files).length ? zipSync(files, { level: 0 }) : refuse('所选时间内没有汇报')
})
