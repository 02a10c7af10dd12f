/*
 * Describes a risk as two lists of fields, one for the risk itself and one for its assignment,
 * which share the project facts and the urgency field but read time and description under
 * different keys.
 */
import type { Field } from '~/model/rules/formFields'
import { riskLevels } from '~/model/rules/riskOptions'
import { fact, projectFacts, projectFiles } from '../common/commonFields'

/**
 * The code is the index: the third name gets 2.
 */
export const levels = riskLevels.map((name, code) => ({ code, name }))

/**
 * One object stands in both lists, so a change to it shows in both.
 */
const urgency: Field = { key: 'pmUrgencyLevel', label: '紧急程度', kind: 'choice', options: levels }
export const riskFacts: Field[] = [
  ...projectFacts,
  fact('recordName', '申请人'),
  urgency,
  fact('riskTypeName', '汇报项'),
  { key: 'reportTime', label: '风险时间', kind: 'day' },
  fact('description', '问题描述'),
  projectFiles('附件'),
]
/** As whoever deals with it reads it. */
export const assignmentFacts: Field[] = [
  ...projectFacts,
  urgency,
  fact('riskTypeName', '汇报项'),
  { key: 'riskReportTime', label: '风险时间', kind: 'day' },
  fact('riskDescription', '问题描述'),
  fact('assignUserName', '处理人'),
]
