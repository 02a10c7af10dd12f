import type { Pages } from '~/app/pages'
import './record.css'

declare module '~/app/frame/pages' {
  interface Addresses {
    '/pages/project/project': NoQuery
    // eslint-disable-next-line @typescript-eslint/no-explicit-any
    [address: `/subpkgProject${string}`]: any
  }
}

const project = '/subpkgProject/pages/'
const hub = '/subpkgProject2/pages/'

export default {
  '/pages/project/project': () => import('./hub/HubPage.vue'),
  [`${hub}ProgramManagement/ProgramManagement`]: () => import('./hub/HubPage.vue'),
  [`${project}projectManagement/projectManagement`]: () => import('./register/ListPage.vue'),
  [`${project}projectManagement/projectEstablish`]: () => import('./register/CreatePage.vue'),
  [`${project}projectManagement/projectAllDetail`]: () => import('./register/DetailPage.vue'),
  [`${project}projectManagement/projectChangeDetail`]: () => import('./register/ChangePage.vue'),
  [`${project}schedule/schedule`]: () => import('./progress/ListPage.vue'),
  [`${project}schedule/scheduleFillIn`]: () => import('./progress/BaselinePage.vue'),
  [`${project}schedule/scheduleReport`]: () => import('./progress/ReportPage.vue'),
  [`${project}schedule/scheduleComparison`]: () => import('./progress/ComparisonPage.vue'),
  [`${project}schedule/scheduleChangeDetail`]: () => import('./progress/ChangePage.vue'),
  [`${project}personnelManagement/personnelManagement`]: () => import('./members/ListPage.vue'),
  [`${project}personnelManagement/personnelDeclare`]: () => import('./members/DeclarePage.vue'),
  [`${project}personnelManagement/personnelDeclareDetail`]: () => import('./members/ChangePage.vue'),
  [`${project}archivesManagement/archivesManagement`]: () => import('./archives/ListPage.vue'),
  [`${project}archivesManagement/detail`]: () => import('./archives/ArchivePage.vue'),
  [`${project}archivesManagement/detailChange`]: () => import('./archives/ChangePage.vue'),
  [`${project}archivesManagement/fileList`]: () => import('./archives/FilesPage.vue'),
  [`${project}archivesManagement/download`]: () => import('./archives/DownloadsPage.vue'),
  [`${hub}ContractManagement/ContractManagement`]: () => import('./contracts/ListPage.vue'),
  [`${hub}ContractManagement/ContractApprove`]: () => import('./contracts/ContractPage.vue'),
  [`${hub}ContractManagement/ContractHistory`]: () => import('./contracts/ChangePage.vue'),
  [`${hub}ContractManagement/HistoricalEdition`]: () => import('./contracts/VersionsPage.vue'),
  [`${hub}FinanceManagement/FinanceManagement`]: () => import('./finance/ListPage.vue'),
  [`${hub}FinanceManagement/FinanceApprove`]: () => import('./finance/PlanPage.vue'),
  [`${hub}FinanceManagement/FinanceChange`]: () => import('./finance/ChangePage.vue'),
  [`${hub}FinanceManagement/FinanceReport`]: () => import('./finance/ReportPage.vue'),
  [`${hub}FinanceManagement/HistoricalEdition`]: () => import('./finance/VersionsPage.vue'),
  [`${hub}RiskManagement/RiskManagement`]: () => import('./risks/ListPage.vue'),
  [`${hub}RiskManagement/RiskApprove`]: () => import('./risks/RiskPage.vue'),
  [`${hub}RiskManagement/RiskChange`]: () => import('./risks/AssignmentPage.vue'),
  [`${hub}RiskManagement/RiskHistory`]: () => import('./risks/HistoryPage.vue'),
  [`${hub}LogManagement/LogManagement`]: () => import('./logs/ListPage.vue'),
  [`${hub}LogManagement/LogApprove`]: () => import('./logs/LogPage.vue'),
  [`${hub}LogManagement/performanceList`]: () => import('./logs/PerformancesPage.vue'),
  [`${hub}LogManagement/performanceDetail`]: () => import('./logs/PerformancePage.vue'),
  [`${hub}LogManagement/performanceProjectList`]: () => import('./logs/ProjectPerformancesPage.vue'),
  [`${hub}LogManagement/analysis`]: () => import('./logs/AnalysisPage.vue'),
} satisfies Pages
