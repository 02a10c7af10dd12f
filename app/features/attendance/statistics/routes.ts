import type { Id } from '~/model/api/service'
import type { AttendanceDetail, PersonRow } from '~/model/records/attendance'
import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf } from '~/app/pages'
import type { Direction } from './attendanceDay'

/** A day or month of one category: everybody's, one's own, or somebody's to look at. */
interface CategoryQuery {
  /** 0 a day, 1 a month */
  type: 0 | 1
  isTeam: 0 | 1
  date: string
  selectType?: number
  isTeamLook?: 0 | 1
  userInfo?: PersonRow
  clockType?: number
}
interface PersonQuery {
  userInfo: PersonRow
  date: string
  clockType?: number
  ruleId?: number
}

interface Queries {
  '/subpkg1/pages/clockIn/statistics': NoQuery
  '/subpkg1/pages/monthlyReport/monthlyReport': { type: number; timeStr: string; clockType?: number }
  '/subpkg1/pages/monthlyReport/myReport': NoQuery
  '/subpkg1/pages/statisticsExl/index': { type: number; data?: { reportType: number } }
  '/subpkg3/pages/statistics/statistics': CategoryQuery
  '/subpkg3/pages/statistics/statisticsDay': PersonQuery
  '/subpkg3/pages/statistics/statisticsMonth': PersonQuery
  '/subpkg3/pages/statistics/clockDetail': { item: AttendanceDetail & { ruleId?: Id }; id: Direction; type: string }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/subpkg1/pages/clockIn/statistics': ['', () => import('./StatisticsTab.vue')],
  '/subpkg1/pages/monthlyReport/monthlyReport': ['我的月报', () => import('./MonthlyReportPage.vue')],
  '/subpkg1/pages/monthlyReport/myReport': ['', () => import('./OwnMonthlyReport.vue')],
  '/subpkg1/pages/statisticsExl/index': ['导出', () => import('./ExportPage.vue')],
  '/subpkg3/pages/statistics/statistics': ['', () => import('./StatisticsListPage.vue')],
  '/subpkg3/pages/statistics/statisticsDay': ['', () => import('./PersonDayPage.vue')],
  '/subpkg3/pages/statistics/statisticsMonth': ['', () => import('./PersonMonthPage.vue')],
  '/subpkg3/pages/statistics/clockDetail': ['打卡详情', () => import('./ClockDetailPage.vue')],
} satisfies PagesOf<Queries>
