/*
 * Lists the report pages by address, with the values each is opened with, its title and the loader
 * of its component. `satisfies` checks the table against `Queries`. Two module declarations extend
 * the frame's types, one with these addresses and one with the entry `correctedReport`.
 */
import type { Id } from '~/model/api/service'
import type { ReportCycleStat, ReportRule, ReportTemplate } from '~/model/records/reports'
import type { ForPage } from '~/app/frame/pageWork'
import type { PagesOf, Tool } from '~/app/pages'

interface Report {
  reportId: Id
  /**
   * openReport passes exactly this literal; another number wouldn't compile.
   */
  isReport: 1
  organizationId: Id
  projectId: Id
  reportTemplateId: Id
}

interface Queries {
  '/subpkgApprove/pages/report/report': Tool
  /** `shownOn`: the page that shows the right one afterwards. */
  '/subpkgApprove/pages/report/reportWrite': {
    id: Id
    title: string
    period?: number
    corrects?: Id
    shownOn?: number
  }
  '/subpkgApprove/pages/report/reportDetail': Report
  '/subpkgApprove/pages/report/reportRule': { id: Id }
  '/subpkgApprove/pages/report/reportWay': ForPage & { id?: Id; templateRules: ReportRule[] }
  '/subpkgApprove/pages/report/statisticsList': { id: Id; type: string; isNext: string; data: ReportTemplate }
  '/subpkgApprove/pages/report/statisticsDetail': { id: Id; detail: ReportCycleStat }
  '/subpkgApprove/pages/report/repetition': { id: Id; detail: ReportCycleStat }
  '/subpkgApprove/pages/report/sold': { filter: { organizationId?: Id; startTime: string; endTime: string } }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}
/**
 * Adds one key to `PageWork`; rules/dueDates.ts adds `reportRule` to the same interface, so a key
 * used by both with different types would fail to compile.
 */
declare module '~/app/frame/pageWork' {
  interface PageWork {
    /** In the place of the one that was opened. */
    correctedReport: Id
  }
}

/**
 * No component is loaded until its loader runs. The options of statisticsList ask for the button
 * 'export'; the other entries have none.
 */
export default {
  '/subpkgApprove/pages/report/report': ['填写汇报', () => import('./ReportsPage.vue')],
  '/subpkgApprove/pages/report/reportWrite': ['', () => import('./ReportForm.vue')],
  '/subpkgApprove/pages/report/reportDetail': ['汇报详情', () => import('./ReportPage.vue')],
  '/subpkgApprove/pages/report/reportRule': ['汇报规则', () => import('./rules/ReportRulesPage.vue')],
  '/subpkgApprove/pages/report/reportWay': ['汇报方式', () => import('./rules/DueDatesPage.vue')],
  '/subpkgApprove/pages/report/statisticsList': [
    '',
    () => import('./statistics/PeriodsPage.vue'),
    { button: 'export' },
  ],
  '/subpkgApprove/pages/report/statisticsDetail': ['汇报提交详情', () => import('./statistics/WhoWrotePage.vue')],
  '/subpkgApprove/pages/report/repetition': ['', () => import('./statistics/WroteTwicePage.vue')],
  '/subpkgApprove/pages/report/sold': ['票房日报', () => import('./statistics/SoldPage.vue')],
} satisfies PagesOf<Queries>
