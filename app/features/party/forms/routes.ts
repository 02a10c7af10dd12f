import type { Pages } from '~/app/pages'

const path = '/subpkg1/pages/Partybuilding/'

export default {
  [`${path}partyCommittee/index`]: () => import('./FormsPage.vue'),
  [`${path}courseStudy/linkCourses`]: () => import('./CourseFormsPage.vue'),
  [`${path}partyCommittee/addForm`]: () => import('./DesignPage.vue'),
  [`${path}partyCommittee/putForm`]: () => import('./ChangePage.vue'),
  [`${path}partyCommittee/permissionManagement`]: () => import('./FillersPage.vue'),
  [`${path}partyCommittee/FillinForm`]: () => import('./FillPage.vue'),
  [`${path}partyCommittee/statisticsDetail`]: () => import('./StatisticsPage.vue'),
  [`${path}partyCommittee/formRecordList`]: () => import('./RecordsPage.vue'),
  [`${path}partyCommittee/formRecordDetail`]: () => import('./RecordPage.vue'),
} satisfies Pages
