/*
 * Describes the facts of a risk as a list of fields, those of its project first, with the urgency
 * levels and the address of the history page beside them.
 */
import type { Field } from '~/model/rules/formFields'
import { riskLevels } from '~/model/rules/projects'
import { projectFacts } from '../common/fields'

/**
 * A level's code is its place in `riskLevels`, counted from 0, so reordering the names changes
 * what a given code reads as.
 */
export const levels = riskLevels.map((name, code) => ({ code, name }))
export const historyPath = '/subpkgProject2/pages/RiskManagement/RiskHistory'

export const riskFacts: Field[] = [
  ...projectFacts,
  { key: 'recordName', label: '申请人', kind: 'text' },
  { key: 'pmUrgencyLevel', label: '紧急程度', kind: 'choice', options: levels },
  { key: 'riskTypeName', label: '汇报项', kind: 'text' },
  { key: 'reportTime', label: '风险时间', kind: 'day' },
  { key: 'description', label: '问题描述', kind: 'text' },
]
