/*
 * Ties each project page address to the values it is opened with and to its title and component.
 * `Queries` gives the types, the default export the entries, and `satisfies` checks one against
 * the other while keeping the exact types of the entries. Components sit behind `import()`, so a
 * page's code is fetched when its loader runs; the stylesheet is imported directly and comes along
 * at once. The module declaration adds the addresses to those that `~/app/frame/pages` knows. A
 * new page therefore needs a line in `Queries` and one in the table, under the same address.
 */
import type { Id } from '~/model/api/service'
import type { PmContract, PmFinancial } from '~/model/records/finance'
import type { PmArchiveFile, PmChangeRecord, PmProgress } from '~/model/records/projects'
import type { NoQuery } from '~/app/frame/pages'
import type { ForPage } from '~/app/frame/pageWork'
import type { PagesOf, Tool } from '~/app/pages'
import type { Code, codes } from './pagePurposes'
import './projectRecord.css'

/** A record, and what its page is opened for; a new one has no id yet. */
interface For<Page extends keyof typeof codes> {
  /**
   * The code follows from the page name, so `For<'risk'>` takes only what `Code` allows for
   * 'risk', and a name that isn't a key of `codes` doesn't compile.
   */
  type: Code<Page>
  id?: Id
}
interface ProjectChange {
  /**
   * `id` and `pmProjectId` share the type `Id`, so the compiler doesn't notice when a caller swaps
   * them.
   */
  id: Id
  isApprove: Code<'projectChange'>
  pmProjectId: Id
  /**
   * Text here, whereas the `detailInfo` of scheduleChangeDetail is an object with an id; one can't
   * be passed where the other is wanted.
   */
  detailInfo: string
  /**
   * Taken from `PmChangeRecord` by key, so the type follows when that record changes.
   */
  pmAuditProcessVo: PmChangeRecord['pmAuditProcessVo']
}
interface Files {
  /** 1 the documents of an archive, 2 those that are to join it */
  type: 1 | 2
  id: Id
  pmProjectId: Id
  pmProjectName?: string
  /**
   * A plain number, where scheduleReport takes a `Code`, so the compiler lets any number through.
   */
  isAuditUser: number
  isApplicationUser?: number
  auditResult: number
  detailInfo?: unknown
}
/** A record and one of its earlier versions. */
interface Versions<T> {
  /**
   * `T` is the record's own type, PmContract for contracts and PmFinancial for finance, while the
   * earlier versions are change records in both cases.
   */
  newdata: T
  historylist: PmChangeRecord[]
  /**
   * Written with a capital, and keys are matched by case: passing `index` would leave this
   * required key missing.
   */
  Index: number
  companydata: PmChangeRecord
}

/**
 * The keys are the same strings as in the table below, mixed case included. Pages differ in how
 * much they demand: scheduleFillIn needs a `type`, whereas personnelDeclare and
 * archivesManagement/detail wrap `For` in `Partial` and can be opened with neither type nor id.
 */
interface Queries {
  '/pages/project/project': NoQuery
  '/subpkgProject2/pages/ProgramManagement/ProgramManagement': Tool
  '/subpkgProject/pages/projectManagement/projectManagement': NoQuery
  '/subpkgProject/pages/projectManagement/projectEstablish': NoQuery
  '/subpkgProject/pages/projectManagement/projectAllDetail': { id: Id; type: 1 | 2; isApprove: Code<'project'> }
  '/subpkgProject/pages/projectManagement/projectChangeDetail': ProjectChange
  '/subpkgProject/pages/schedule/schedule': NoQuery
  '/subpkgProject/pages/schedule/scheduleFillIn': For<'baseline'>
  '/subpkgProject/pages/schedule/scheduleReport': { id?: Id; type?: 2; isAuditUser?: Code<'progressReport'> }
  '/subpkgProject/pages/schedule/scheduleComparison': { newdata: PmProgress; olddata: PmChangeRecord; version: number }
  '/subpkgProject/pages/schedule/scheduleChangeDetail': {
    /**
     * Only `id` is sure to be there; further keys are allowed but come out as `unknown`, so the
     * page has to narrow them before use.
     */
    detailInfo: { id: Id } & Record<string, unknown>
    isAuditUser: Code<'baselineChange'>
  }
  '/subpkgProject/pages/personnelManagement/personnelManagement': NoQuery
  '/subpkgProject/pages/personnelManagement/personnelDeclare': Partial<For<'members'>>
  '/subpkgProject/pages/personnelManagement/personnelDeclareDetail': For<'membersChange'>
  '/subpkgProject/pages/archivesManagement/archivesManagement': NoQuery
  '/subpkgProject/pages/archivesManagement/detail': Partial<For<'archive'>>
  '/subpkgProject/pages/archivesManagement/detailChange': For<'archiveChange'>
  '/subpkgProject/pages/archivesManagement/fileList': Files
  '/subpkgProject/pages/archivesManagement/download': {
    /**
     * All three are optional, so the type also lets the page be opened with files and no project,
     * or the other way round.
     */
    downLoadList?: PmArchiveFile[]
    pmProjectId?: Id
    pmProjectName?: string
  }
  '/subpkgProject2/pages/ContractManagement/ContractManagement': NoQuery
  '/subpkgProject2/pages/ContractManagement/ContractApprove': { id?: Id; type: number; isApprove: Code<'contract'> }
  '/subpkgProject2/pages/ContractManagement/ContractHistory': For<'contractChange'>
  '/subpkgProject2/pages/ContractManagement/HistoricalEdition': Versions<PmContract>
  '/subpkgProject2/pages/FinanceManagement/FinanceManagement': NoQuery
  '/subpkgProject2/pages/FinanceManagement/FinanceApprove': For<'plan'>
  '/subpkgProject2/pages/FinanceManagement/FinanceChange': For<'planChange'>
  '/subpkgProject2/pages/FinanceManagement/FinanceReport': For<'moneyReport'>
  '/subpkgProject2/pages/FinanceManagement/HistoricalEdition': Versions<PmFinancial>
  '/subpkgProject2/pages/RiskManagement/RiskManagement': NoQuery
  '/subpkgProject2/pages/RiskManagement/RiskApprove': For<'risk'>
  '/subpkgProject2/pages/RiskManagement/RiskChange': For<'assignment'>
  '/subpkgProject2/pages/RiskManagement/RiskHistory': { id: Id }
  '/subpkgProject2/pages/LogManagement/LogManagement': NoQuery
  '/subpkgProject2/pages/LogManagement/LogApprove': For<'log'>
  /** Of a log; -1 is the one being written. */
  '/subpkgProject2/pages/LogManagement/performanceList': ForPage & { id: Id; projectId: Id }
  '/subpkgProject2/pages/LogManagement/performanceDetail': ForPage & { type: 1; id: -1 }
  '/subpkgProject2/pages/LogManagement/performanceProjectList': { id: Id }
  '/subpkgProject2/pages/LogManagement/analysis': NoQuery
}
/**
 * Interfaces of the same name merge, so this adds to `Addresses` instead of replacing it; the
 * routes of reports and staff do the same with their own `Queries`. The empty body is enough, as
 * `extends` brings the members. An address that two features declared with clashing types would
 * fail to compile.
 */
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

/**
 * An entry is a title, a loader and, where needed, options: performanceList asks for the button
 * 'goldenRecords'. The first two addresses open the same ProjectsHomePage, so a change to it shows
 * at both, but only '/pages/project/project' has the look 'themed'. Titles aren't unique: three
 * risk addresses are called 风险管理, so the address is what tells pages apart.
 */
export default {
  '/pages/project/project': ['项目管理', () => import('./home/ProjectsHomePage.vue'), { look: 'themed' }],
  '/subpkgProject2/pages/ProgramManagement/ProgramManagement': [
    '项目管理',
    () => import('./home/ProjectsHomePage.vue'),
  ],
  '/subpkgProject/pages/projectManagement/projectManagement': ['项目管理', () => import('./project/ProjectsPage.vue')],
  '/subpkgProject/pages/projectManagement/projectEstablish': ['项目创建', () => import('./project/NewProjectPage.vue')],
  '/subpkgProject/pages/projectManagement/projectAllDetail': ['项目详情', () => import('./project/ProjectPage.vue')],
  '/subpkgProject/pages/projectManagement/projectChangeDetail': [
    '变更项目详情',
    () => import('./project/ProjectChangePage.vue'),
  ],
  '/subpkgProject/pages/schedule/schedule': ['进度管理', () => import('./progress/ProgressPage.vue')],
  '/subpkgProject/pages/schedule/scheduleFillIn': ['进度基准', () => import('./progress/StagesPage.vue')],
  '/subpkgProject/pages/schedule/scheduleReport': ['进度汇报', () => import('./progress/ProgressReportPage.vue')],
  '/subpkgProject/pages/schedule/scheduleComparison': ['版本比对', () => import('./progress/VersionsPage.vue')],
  '/subpkgProject/pages/schedule/scheduleChangeDetail': ['详情', () => import('./progress/StagesChangePage.vue')],
  '/subpkgProject/pages/personnelManagement/personnelManagement': [
    '人员管理',
    () => import('./members/MembersPage.vue'),
  ],
  '/subpkgProject/pages/personnelManagement/personnelDeclare': ['人员申报', () => import('./members/GroupsPage.vue')],
  '/subpkgProject/pages/personnelManagement/personnelDeclareDetail': [
    '详情',
    () => import('./members/MembersChangePage.vue'),
  ],
  '/subpkgProject/pages/archivesManagement/archivesManagement': [
    '档案管理',
    () => import('./archives/ArchivesPage.vue'),
  ],
  '/subpkgProject/pages/archivesManagement/detail': ['档案详情', () => import('./archives/ArchivePage.vue')],
  '/subpkgProject/pages/archivesManagement/detailChange': [
    '档案详情',
    () => import('./archives/ArchiveChangePage.vue'),
  ],
  '/subpkgProject/pages/archivesManagement/fileList': ['文件列表', () => import('./archives/FilesPage.vue')],
  '/subpkgProject/pages/archivesManagement/download': ['下载', () => import('./archives/DownloadsPage.vue')],
  '/subpkgProject2/pages/ContractManagement/ContractManagement': [
    '合同管理',
    () => import('./contracts/ContractsPage.vue'),
  ],
  '/subpkgProject2/pages/ContractManagement/ContractApprove': [
    '合同上报审批',
    () => import('./contracts/ContractPage.vue'),
  ],
  '/subpkgProject2/pages/ContractManagement/ContractHistory': [
    '合同变更详情',
    () => import('./contracts/ContractChangePage.vue'),
  ],
  '/subpkgProject2/pages/ContractManagement/HistoricalEdition': [
    '历史版本',
    () => import('./contracts/VersionsPage.vue'),
  ],
  '/subpkgProject2/pages/FinanceManagement/FinanceManagement': [
    '财务上报',
    () => import('./finance/MoneyPlansPage.vue'),
  ],
  '/subpkgProject2/pages/FinanceManagement/FinanceApprove': ['财务上报', () => import('./finance/MoneyPlanPage.vue')],
  '/subpkgProject2/pages/FinanceManagement/FinanceChange': [
    '财务变更',
    () => import('./finance/MoneyPlanChangePage.vue'),
  ],
  '/subpkgProject2/pages/FinanceManagement/FinanceReport': ['财务汇报', () => import('./finance/MoneyReportPage.vue')],
  '/subpkgProject2/pages/FinanceManagement/HistoricalEdition': ['版本对比', () => import('./finance/VersionsPage.vue')],
  '/subpkgProject2/pages/RiskManagement/RiskManagement': ['风险管理', () => import('./risks/RisksPage.vue')],
  '/subpkgProject2/pages/RiskManagement/RiskApprove': ['风险管理', () => import('./risks/RiskPage.vue')],
  '/subpkgProject2/pages/RiskManagement/RiskChange': ['风险管理', () => import('./risks/AssignmentPage.vue')],
  '/subpkgProject2/pages/RiskManagement/RiskHistory': ['历史风险处理', () => import('./risks/HistoryPage.vue')],
  '/subpkgProject2/pages/LogManagement/LogManagement': ['日志管理', () => import('./dailyLogs/DailyLogsPage.vue')],
  '/subpkgProject2/pages/LogManagement/LogApprove': ['日志管理', () => import('./dailyLogs/DailyLogPage.vue')],
  '/subpkgProject2/pages/LogManagement/performanceList': [
    '日志演出明细列表',
    () => import('./dailyLogs/PerformancesPage.vue'),
    { button: 'goldenRecords' },
  ],
  '/subpkgProject2/pages/LogManagement/performanceDetail': [
    '演出明细详情',
    () => import('./dailyLogs/AddPerformancePage.vue'),
  ],
  '/subpkgProject2/pages/LogManagement/performanceProjectList': [
    '项目演出明细列表',
    () => import('./dailyLogs/ProjectPerformancesPage.vue'),
  ],
  '/subpkgProject2/pages/LogManagement/analysis': [
    '演出数据分析',
    () => import('./dailyLogs/PerformanceAnalysisPage.vue'),
  ],
} satisfies PagesOf<Queries>
