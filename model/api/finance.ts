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
import { type Page, service } from './service'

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
export const pmFinancialApi = service<FinanceReplies>()('LO', {
  queryfinancelist: 'O: GET pm/financial/list ?',
  addfinance: 'POST pm/financial body',
  getScheduleInfo: 'O: GET pm/project/{id}/progress ?',
  financedetail: 'GET pm/financial/detail/{id}?projectId=1',
  passfinance: 'PUT pm/financial/create/audit:pass body',
  rejectfinance: 'PUT pm/financial/create/audit:reject body',
  queryfinancechangelist: 'O: GET pm/financial/change/list ?',
  addfinancechange: 'POST pm/financial/{id}/change body',
  financechangedetail: 'GET pm/financial/change/{id}/detail',
  financechangehistory: 'GET pm/financial/change/{id}/history',
  passfinancechange: 'PUT pm/financial/change/audit:pass body',
  rejectfinancechange: 'PUT pm/financial/change/audit:reject body',
  searchfinancial: 'GET pm/project/{id}/financial',
  addfinancereport: 'POST pm/financial/{id}/report body',
  financereportlist: 'O: GET pm/financial/report/list ?',
  financereportdetail: 'GET pm/financial/report/{id}/detail?projectId=1',
  passfinancereport: 'PUT pm/financial/report/audit:pass body',
  rejectfinancereport: 'PUT pm/financial/report/audit:reject body',
  financecheck: 'GET pm/financial/check/{id}',
})

/** Contracts. */
export const pmContractApi = service<ContractReplies>()('LO', {
  getcontractlist: 'O: GET pm/contract/list ?',
  getcontractdetail: 'GET pm/contract/detail/{id}?projectId=1',
  getcontracttype: 'GET pm/contract/type/list',
  addcontract: 'POST pm/contract body',
  passcontract: 'PUT pm/contract/create/audit:pass body',
  rejectcontract: 'PUT pm/contract/create/audit:reject body',
  changeapproval: 'GET pm/change/wait/approval ?',
  changecontract: 'POST pm/contract/{id}/change body',
  changecontractlist: 'O: GET pm/contract/change/list ?',
  contractchangedetail: 'GET pm/contract/change/detail/{id}',
  rejectchangecontract: 'PUT pm/contract/change/audit:reject body',
  passchangecontract: 'PUT pm/contract/change/audit:pass body',
  changehistorylist: 'GET pm/contract/change/history/{id}',
  contractcheck: 'GET pm/contract/check/{id}',
})

/** Risks and their handling. */
export const pmRiskApi = service<RiskReplies>()('LO', {
  querymemberList: 'GET pm/project/{id}/member',
  queryrisktype: 'GET pm/risk/type/list',
  addrisk: 'POST pm/risk body',
  risklist: 'O: GET pm/risk/list ?',
  riskdetail: 'GET pm/risk/detail/{id}?projectId=1',
  riskpass: 'PUT pm/risk/create/audit:pass body',
  riskreject: 'PUT pm/risk/create/audit:reject body',
  riskassignlist: 'O: GET pm/risk/assign/list ?',
  riskassigndetail: 'GET pm/risk/assign/{id}/detail?projectId=1',
  riskassignhandle: 'POST pm/risk/assign/handle/audit body',
  riskassignpass: 'POST pm/risk/assign/change/audit:pass body',
  riskassignreject: 'POST pm/risk/assign/change/audit:reject body',
  riskcheck: 'GET pm/risk/check/{id}',
  riskassignhandlelist: 'GET pm/risk/assign/handle/{id}/list',
})

/** Daily logs and performance. */
export const pmDailyRecordApi = service<DailyReplies>()('LO', {
  querydailytype: 'GET pm/daily/record/type/list',
  querydailylist: 'O: GET pm/daily/record/list ?',
  querydailydetail: 'GET pm/daily/record/detail/{id}?projectId=1',
  adddaily: 'POST pm/daily/record body',
  passdaily: 'PUT pm/daily/record/create/audit:pass body',
  rejectdaily: 'PUT pm/daily/record/create/audit:reject body',
  checkdaily: 'GET pm/daily/record/check/{id}',
  getPerformList: 'GET pm/daily/record/perform/list ?',
  getPerformAnalysis: 'GET pm/daily/record/perform/analysis ?',
})
