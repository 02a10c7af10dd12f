/*
 * Turns a notice about a project matter into label and value pairs for display. The layouts table
 * is keyed by typeCode and holds, for each kind, facts paired with columns. projectRows takes the
 * first layout whose facts all fit, reads each column's key from the details it was handed, and
 * lets textOf word the value.
 */
import type { NoticeRecord } from '~/model/records/notices'
import { formatDate, readShown } from '~/model/rules/dates'
import { riskLevels, solvedStates } from '~/model/rules/riskOptions'
import { operateTypes, targetTypes } from '~/model/rules/noticeTypes'

type Params = Record<string, unknown>
/** A key whose value is shown as it is, as a day, or as a code's name. */
type Column = [label: string, key: string, how?: 'day' | string[]]
/** Rows for the notices that these facts fit. */
type Layout = [facts: Params, ...columns: Column[]]

/**
 * The key of the time is a parameter because FINANCIALAPPROVAL reads 'changeCreateTime', while the
 * other kinds that use this layout keep the default 'changeCreatTime'.
 */
const changed = (name: string, time = 'changeCreatTime'): Layout => [
  { targetType: targetTypes.change },
  [name, 'name'],
  ['申请人', 'changeUserName'],
  ['申请时间', time, 'day'],
]
const filed = (name: string): Layout => [
  { targetType: targetTypes.record },
  [name, 'name'],
  ['申请人', 'creatorUserName'],
  ['申请时间', 'creatorCreatTime', 'day'],
]
const spanning = (name: string): Layout => [
  { targetType: targetTypes.record },
  [name, 'name'],
  ['开始时间', 'startDate', 'day'],
  ['结束时间', 'endDate', 'day'],
]

/**
 * Facts are compared strictly, so the types must agree too. Within a kind the facts exclude one
 * another: a risk with ifAssign 1 and ifApproval 0 skips the first layout and takes the second,
 * which shows its urgency.
 */
const layouts: Record<string, Layout[]> = {
  CONTRACTAPPROVAL: [spanning('合同名称'), changed('合同名称')],
  PROJECTAPPROVAL: [spanning('项目名称'), changed('项目名称')],
  PROGRESSAPPROVAL: [
    filed('项目名称'),
    changed('项目名称'),
    [
      { targetType: targetTypes.report },
      ['汇报名称', 'name'],
      ['汇报人', 'reportUserName'],
      ['汇报时间', 'reportCreatTime', 'day'],
    ],
  ],
  DAILYAPPROVAL: [[{}, ['汇报项', 'dailyTypeName'], ['汇报人', 'recordName'], ['汇报时间', 'recordTime', 'day']]],
  PERSONNELAPPROVAL: [filed('项目名称'), changed('项目名称')],
  FINANCIALAPPROVAL: [
    [
      { targetType: targetTypes.record },
      ['基准名称', 'name'],
      ['申请人', 'creatorName'],
      ['申请时间', 'createDate', 'day'],
    ],
    changed('基准名称', 'changeCreateTime'),
    [
      { targetType: targetTypes.report },
      ['基准阶段', 'name'],
      ['汇报人', 'creatorName'],
      ['汇报时间', 'createDate', 'day'],
    ],
  ],
  RISKAPPROVAL: [
    [{ ifAssign: 0 }, ['风险名称', 'name'], ['汇报人', 'recordName'], ['汇报时间', 'recordTime', 'day']],
    [
      { ifAssign: 1, ifApproval: 0 },
      ['风险名称', 'name'],
      ['指派人', 'assignUserName'],
      ['紧急程度', 'pmUrgencyLevel', riskLevels],
    ],
    [
      { ifAssign: 1, ifApproval: 1 },
      ['风险名称', 'name'],
      ['处理人', 'handleUserName'],
      ['解决状态', 'isSolve', solvedStates],
    ],
  ],
  ARCHIVESAPPROVAL: [
    [
      { operateType: operateTypes.copies },
      ['抄送人', 'creatorUserName'],
      ['附件', 'archivesDetailCount'],
      ['提交时间', 'creatorCreatTime', 'day'],
    ],
    [
      { targetType: targetTypes.record, operateType: operateTypes.asks },
      ['提交人', 'creatorUserName'],
      ['附件', 'attachmentCount'],
      ['提交时间', 'creatorCreatTime', 'day'],
    ],
    [
      { targetType: targetTypes.change, operateType: operateTypes.asks },
      ['提交人', 'changeUserName'],
      ['新增附件', 'AddAttachmentCount'],
      ['提交时间', 'changeCreatTime', 'day'],
    ],
  ],
}

const textOf = (value: unknown, how?: Column[2]) => {
  // With a list the value serves as an index, so 0 gives the first name and not a dash. A missing
  // value or one beyond the list gives an empty text.
  if (Array.isArray(how)) return how[value as number] ?? ''
  // Zero, null and empty text end as '-', so an attachment count of 0 shows a dash. Days pass
  // through readShown before they are formatted.
  return value ? (how ? formatDate(readShown(value as number)) : String(value)) : '-'
}

export const projectKinds = Object.keys(layouts)
/** What waits in a project, in three lines. */
export const projectRows = (
  { typeCode, targetType, operateType }: NoticeRecord,
  it: Params,
): [label: string, value: string][] => {
  // The notice's own targetType and operateType come last, so they win over fields of the same
  // name in the details.
  const known: Params = { ...it, targetType, operateType }
  // The typeCode must be one of projectKinds, since the list found for it is searched without a
  // check. When no layout fits, the fallback has no columns and the result is an empty list.
  const [, ...columns] = layouts[typeCode].find(([facts]) =>
    Object.entries(facts).every(([name, value]) => known[name] === value),
  ) ?? [{}]
  return columns.map(([label, key, how]) => [label, textOf(it[key], how)])
}
