import type { contractBodies, dailyBodies, financeBodies, riskBodies } from '~/model/bodies/finance'
import type {
  PmContract,
  PmDailyRecord,
  PmFinancial,
  PmFinancialReport,
  PmFinancialRow,
  PmPerformDetail,
  PmProjectMember,
  PmRisk,
  PmRiskAssignment,
  PmRiskHandling,
} from '../records/finance'
import type { PmChangeRecord, PmProgress, ProjectEntry } from '../records/projects'
import { get, type Page, post, put, service } from './service'

interface FinanceReplies {
  queryfinancelist: Page<PmFinancial>
  getScheduleInfo: PmProgress | null
  financedetail: PmFinancial
  queryfinancechangelist: Page<PmChangeRecord>
  financechangedetail: PmChangeRecord
  financechangehistory: PmChangeRecord[]
  searchfinancial: PmFinancialRow[] | null
  financereportlist: Page<PmFinancialReport>
  financereportdetail: PmFinancialReport
  financecheck: { isApplicationUser: boolean; isFinancialExist: boolean }
}
interface ContractReplies {
  getcontractlist: Page<PmContract>
  getcontractdetail: PmContract
  getcontracttype: ProjectEntry[]
  changeapproval: boolean
  changecontractlist: Page<PmChangeRecord>
  contractchangedetail: PmChangeRecord
  changehistorylist: PmChangeRecord[]
  contractcheck: { isApplicationUser: boolean; isContractExist: boolean }
}
interface RiskReplies {
  querymemberList: PmProjectMember[]
  queryrisktype: ProjectEntry[]
  risklist: Page<PmRisk>
  riskdetail: PmRisk
  riskassignlist: Page<PmRiskAssignment>
  riskassigndetail: PmRiskAssignment
  riskcheck: boolean
  riskassignhandlelist: PmRiskHandling[]
}
interface DailyReplies {
  querydailytype: ProjectEntry[]
  querydailylist: Page<PmDailyRecord>
  querydailydetail: PmDailyRecord
  checkdaily: boolean
  getPerformList: Page<PmPerformDetail>
  getPerformAnalysis: string
}

/** Finance baselines, changes and reports. */
export const pmFinancialApi = service<FinanceReplies, typeof financeBodies>({ loading: false, organization: false })({
  queryfinancelist: get('pm/financial/list', 'query', { loading: true }),
  addfinance: post('pm/financial', 'body'),
  getScheduleInfo: get('pm/project/{id}/progress', 'query', { loading: true }),
  financedetail: get('pm/financial/detail/{id}?projectId=1'),
  passfinance: put('pm/financial/create/audit:pass', 'body'),
  rejectfinance: put('pm/financial/create/audit:reject', 'body'),
  queryfinancechangelist: get('pm/financial/change/list', 'query', { loading: true }),
  addfinancechange: post('pm/financial/{id}/change', 'body'),
  financechangedetail: get('pm/financial/change/{id}/detail'),
  financechangehistory: get('pm/financial/change/{id}/history'),
  passfinancechange: put('pm/financial/change/audit:pass', 'body'),
  rejectfinancechange: put('pm/financial/change/audit:reject', 'body'),
  searchfinancial: get('pm/project/{id}/financial'),
  addfinancereport: post('pm/financial/{id}/report', 'body'),
  financereportlist: get('pm/financial/report/list', 'query', { loading: true }),
  financereportdetail: get('pm/financial/report/{id}/detail?projectId=1'),
  passfinancereport: put('pm/financial/report/audit:pass', 'body'),
  rejectfinancereport: put('pm/financial/report/audit:reject', 'body'),
  financecheck: get('pm/financial/check/{id}'),
})

/** Contracts. */
export const pmContractApi = service<ContractReplies, typeof contractBodies>({ loading: false, organization: false })({
  getcontractlist: get('pm/contract/list', 'query', { loading: true }),
  getcontractdetail: get('pm/contract/detail/{id}?projectId=1'),
  getcontracttype: get('pm/contract/type/list'),
  addcontract: post('pm/contract', 'body'),
  passcontract: put('pm/contract/create/audit:pass', 'body'),
  rejectcontract: put('pm/contract/create/audit:reject', 'body'),
  changeapproval: get('pm/change/wait/approval', 'query'),
  changecontract: post('pm/contract/{id}/change', 'body'),
  changecontractlist: get('pm/contract/change/list', 'query', { loading: true }),
  contractchangedetail: get('pm/contract/change/detail/{id}'),
  rejectchangecontract: put('pm/contract/change/audit:reject', 'body'),
  passchangecontract: put('pm/contract/change/audit:pass', 'body'),
  changehistorylist: get('pm/contract/change/history/{id}'),
  contractcheck: get('pm/contract/check/{id}'),
})

/** Risks and their handling. */
export const pmRiskApi = service<RiskReplies, typeof riskBodies>({ loading: false, organization: false })({
  querymemberList: get('pm/project/{id}/member'),
  queryrisktype: get('pm/risk/type/list'),
  addrisk: post('pm/risk', 'body'),
  risklist: get('pm/risk/list', 'query', { loading: true }),
  riskdetail: get('pm/risk/detail/{id}?projectId=1'),
  riskpass: put('pm/risk/create/audit:pass', 'body'),
  riskreject: put('pm/risk/create/audit:reject', 'body'),
  riskassignlist: get('pm/risk/assign/list', 'query', { loading: true }),
  riskassigndetail: get('pm/risk/assign/{id}/detail?projectId=1'),
  riskassignhandle: post('pm/risk/assign/handle/audit', 'body'),
  riskassignpass: post('pm/risk/assign/change/audit:pass', 'body'),
  riskassignreject: post('pm/risk/assign/change/audit:reject', 'body'),
  riskcheck: get('pm/risk/check/{id}'),
  riskassignhandlelist: get('pm/risk/assign/handle/{id}/list'),
})

/** Daily logs and performance. */
export const pmDailyRecordApi = service<DailyReplies, typeof dailyBodies>({ loading: false, organization: false })({
  querydailytype: get('pm/daily/record/type/list'),
  querydailylist: get('pm/daily/record/list', 'query', { loading: true }),
  querydailydetail: get('pm/daily/record/detail/{id}?projectId=1'),
  adddaily: post('pm/daily/record', 'body'),
  passdaily: put('pm/daily/record/create/audit:pass', 'body'),
  rejectdaily: put('pm/daily/record/create/audit:reject', 'body'),
  checkdaily: get('pm/daily/record/check/{id}'),
  getPerformList: get('pm/daily/record/perform/list', 'query'),
  getPerformAnalysis: get('pm/daily/record/perform/analysis', 'query'),
})
