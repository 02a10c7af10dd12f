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
} satisfies Pages
