/*
 * Declares the requests for work reports and for materials as two tables that `service` turns into
 * functions. Neither passes common switches, so loading indicator, organization, token and failure
 * notice are on, except that `isRead` runs without the indicator. The reply interfaces give `data`
 * its type by row name, and a row without a key answers `unknown`.
 */
import type { materialBodies } from '~/model/bodies/materials'
import type { reportBodies } from '~/model/bodies/reports'
import type { Material, MaterialDistribution, StockMovement } from '~/model/records/materials'
import type {
  ReportCycleStat,
  ReportDayGroup,
  ReportRecord,
  ReportTemplate,
  ReportTemplateTotal,
} from '~/model/records/reports'
import { get, type Id, type Page, post, put, remove, service } from './service'

interface ReportReplies {
  /**
   * Takes no argument and answers a bare array; `getReportListAll` sends a query and answers a
   * page of the same templates.
   */
  getReportList: ReportTemplate[]
  getReportListAll: Page<ReportTemplate>
  getTemplate: ReportTemplate
  /**
   * Only an id is typed in the answer, so a caller can't go on with the stored report from here.
   */
  reportSumbit: { id: Id }
  /**
   * The `records` of this page and of `mySumbit` are day groups, not single reports, so their
   * number is not a number of reports.
   */
  myReceive: Page<ReportDayGroup>
  mySumbit: Page<ReportDayGroup>
  reportDetail: ReportRecord
  statistics: ReportTemplateTotal[]
  statisticsList: ReportCycleStat[]
  getLeavers: { userId: Id; name: string }[]
}

/** Work reports, their templates, rules and statistics. */
export const reportApi = service<ReportReplies, typeof reportBodies>()({
  getReportList: get('report/template/me'),
  getReportListAll: get('report/template/list', 'query'),
  putReportRule: put('report/template/{id}/rule', 'body'),
  getTemplate: get('report/template/{id}', 'query'),
  reportSumbit: post('report/submit', 'body'),
  myReceive: get('report/recipient/list/me', 'query'),
  mySumbit: get('report/list/me', 'query'),
  reportDetail: get('report/{id}/detail', 'query'),
  isRead: put('report/{id}/mark/read', 'body', { loading: false }),
  statistics: get('statistics/report/type/total'),
  statisticsList: get('statistics/report/type/list', 'query'),
  remindReport: post('report/remind', 'body'),
  getLeavers: get('report/export/left', 'query'),
})

/**
 * The rows with `Write` in their names, save `getDistributeWriteOff`, work on materials
 * themselves. `delDistribute` and `delDistributeTogether` belong together: the `together` of the
 * first answer is the argument of the second call, and after null there is nothing to pass on.
 */
interface MaterialReplies {
  getWriteList: Page<Material>
  /**
   * Stock movements, not materials: the `Material` rows of the table work under `material/stock`.
   */
  getMaterialList: Page<StockMovement>
  getDistributeList: Page<MaterialDistribution>
  getDistributeOwnerList: Page<MaterialDistribution>
  /** Others that were handed out by the same press, and wait to be collected. */
  delDistribute: { together: Id; others: number } | null
}

/** Materials, stock, distribution and write-off. */
export const materialApi = service<MaterialReplies, typeof materialBodies>()({
  getWriteList: get('material/list', 'query'),
  addWrite: post('material', 'body'),
  putWrite: put('material/{id}', 'body'),
  delWrite: remove('material/{id}', 'body'),
  getMaterialList: get('material/stock/list', 'query'),
  addMaterial: post('material/stock', 'body'),
  delMaterial: remove('material/stock/{id}'),
  addDistribute: post('material/distribute', 'body'),
  delDistribute: remove('material/distribute/{id}'),
  delDistributeTogether: remove('material/distribute/together/{together}'),
  getDistributeList: get('material/distribute/list', 'query'),
  getDistributeOwnerList: get('material/distribute/list/owner', 'query'),
  getDistributeWriteOff: post('material/distribute/writeOff', 'query'),
})
