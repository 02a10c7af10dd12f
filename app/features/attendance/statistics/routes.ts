import type { Pages } from '~/app/pages'

export default {
  '/subpkg1/pages/clockIn/statistics': () => import('./Statistics.vue'),
  '/subpkg1/pages/monthlyReport/monthlyReport': () => import('./MonthlyReport.vue'),
  '/subpkg1/pages/monthlyReport/myReport': () => import('./MyReport.vue'),
  '/subpkg1/pages/statisticsExl/index': () => import('./ExportPage.vue'),
  '/subpkg3/pages/statistics/statistics': () => import('./CategoryPage.vue'),
  '/subpkg3/pages/statistics/statisticsDay': () => import('./DayPage.vue'),
  '/subpkg3/pages/statistics/statisticsMonth': () => import('./MonthPage.vue'),
  '/subpkg3/pages/statistics/clockDetail': () => import('./ClockDetail.vue'),
} satisfies Pages
