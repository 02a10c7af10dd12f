import { passed, rejected } from '~/model/rules/decisionStates'
import { states } from '~/model/rules/projectOptions'

/** What a row of the project lists offers, by whose it is and how it stands. */

export interface RowFacts {
  /** The user filed it, or may decide on it. */
  isApplicationUser: boolean
  isAuditUser: boolean
  auditResult: number
  /** Of its project. */
  projectStatus: number
}

type Action = 'view' | 'change' | 'audit'
/** On a record's own page other offices don't say whose it is: they refuse instead. */
export const mayDo = (purpose: Action | 'new', { isApplicationUser, isAuditUser }: Partial<RowFacts>) =>
  (purpose !== 'audit' || isAuditUser !== false) && (purpose !== 'change' || isApplicationUser !== false)

interface Kind {
  change?: string
  audit: string
  /** States of the project in which it can still be changed. */
  isOpen(status: number): boolean
  /** May somebody who only decides still open the audit? */
  auditor(facts: RowFacts, isOpen: boolean): boolean
  /** Of a passed record whose user has both roles. */
  both: Action[]
  /** Without a choice: the record opens at once. */
  neither: 'opens' | 'sheet' | 'sheet when passed'
}

const unlessRejected = ({ auditResult }: RowFacts) => auditResult !== rejected
const whileOpen = (_: RowFacts, isOpen: boolean) => isOpen
const always = () => true
const not =
  (...closed: number[]) =>
  (status: number) =>
    !closed.includes(status)
const hub = (status: number) => status === states.begun || status === states.running

const kinds = {
  project: {
    change: '项目变更',
    audit: '项目审批',
    isOpen: not(states.stopped, states.closed),
    auditor: unlessRejected,
    both: ['change', 'audit'],
    neither: 'opens',
  },
  member: {
    change: '人员变更',
    audit: '人员审批',
    isOpen: not(states.paused, states.stopped, states.closed),
    auditor: unlessRejected,
    both: ['change', 'audit'],
    neither: 'opens',
  },
  progress: {
    change: '基准变更',
    audit: '基准审批',
    isOpen: not(states.paused, states.stopped, states.closed),
    auditor: (facts, isOpen) => isOpen && unlessRejected(facts),
    both: ['change', 'audit'],
    neither: 'opens',
  },
  archives: {
    change: '附件管理',
    audit: '档案审批',
    isOpen: always,
    auditor: unlessRejected,
    both: ['audit', 'change'],
    neither: 'sheet when passed',
  },
  financial: {
    change: '财务基准变更',
    audit: '财务基准审批',
    isOpen: hub,
    auditor: whileOpen,
    both: ['change'],
    neither: 'sheet',
  },
  contract: {
    change: '合同变更',
    audit: '合同审批',
    isOpen: hub,
    auditor: whileOpen,
    both: ['change'],
    neither: 'sheet',
  },
  risk: { audit: '风险审批', isOpen: always, auditor: always, both: ['audit'], neither: 'sheet' },
  daily: { audit: '日志审批', isOpen: always, auditor: always, both: ['audit'], neither: 'opens' },
} satisfies Record<string, Kind>

/** The row's sheet; nothing where a tap opens the record at once. */
export const actionsOf = (name: keyof typeof kinds, facts: RowFacts): { action: Action; label: string }[] => {
  const kind: Kind = kinds[name]
  const { isApplicationUser, isAuditUser, auditResult, projectStatus } = facts
  const isOpen = kind.isOpen(projectStatus)
  const isPassed = auditResult === passed
  const found: Action[] = []
  if (isApplicationUser && isAuditUser) {
    if (isPassed && isOpen) found.push(...kind.both)
    else if (isOpen && kind.auditor(facts, isOpen)) found.push('audit')
  } else if (isApplicationUser) {
    if (isPassed && isOpen && kind.change) found.push('change')
  } else if (isAuditUser) {
    if (kind.auditor(facts, isOpen)) found.push('audit')
  } else if (kind.neither === 'opens' || (kind.neither === 'sheet when passed' && !isPassed)) return []
  const labels: Record<Action, string> = { view: '查看详情', change: kind.change ?? '', audit: kind.audit }
  return (['view', ...found] as Action[]).map(action => ({ action, label: labels[action] }))
}
