import type { Pages } from '~/app/pages'

export default {
  '/subpkgApprove/pages/report/report': () => import('./HomePage.vue'),
  '/subpkgApprove/pages/report/reportWrite': () => import('./WritePage.vue'),
  '/subpkgApprove/pages/report/reportDetail': () => import('./DetailPage.vue'),
  '/subpkgApprove/pages/report/reportRule': () => import('./rules/RulePage.vue'),
  '/subpkgApprove/pages/report/reportWay': () => import('./rules/WayPage.vue'),
  '/subpkgApprove/pages/report/statisticsList': () => import('./statistics/CyclesPage.vue'),
  '/subpkgApprove/pages/report/statisticsDetail': () => import('./statistics/PeoplePage.vue'),
  '/subpkgApprove/pages/report/repetition': () => import('./statistics/RepeatsPage.vue'),
} satisfies Pages
