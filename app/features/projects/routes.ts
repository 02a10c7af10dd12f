import type { Pages } from '~/app/pages'

const project = '/subpkgProject/pages/'

export default {
  '/subpkgProject2/pages/ProgramManagement/ProgramManagement': () => import('./hub/HubPage.vue'),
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
} satisfies Pages
