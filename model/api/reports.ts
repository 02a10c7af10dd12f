import type { Material, MaterialDistribution, StockMovement } from '~/model/records/materials'
import type {
  ReportCycleStat,
  ReportDayGroup,
  ReportRecord,
  ReportTemplate,
  ReportTemplateTotal,
} from '~/model/records/reports'
import { type Id, type Page, service } from './service'

interface ReportReplies {
  getReportList: ReportTemplate[]
  getReportListAll: Page<ReportTemplate>
  getTemplate: ReportTemplate
  myReceive: Page<ReportDayGroup>
  mySumbit: Page<ReportDayGroup>
  reportDetail: ReportRecord
  statistics: ReportTemplateTotal[]
  statisticsList: ReportCycleStat[]
  getLeavers: { userId: Id; name: string }[]
}

/** Work reports, their templates, rules and statistics. */
export const reportApi = service<ReportReplies>()('', {
  getReportList: 'GET report/template/me',
  getReportListAll: 'GET report/template/list ?',
  putReportRule: 'PUT report/template/{id}/rule body',
  getTemplate: 'GET report/template/{id} ?',
  reportSumbit: 'POST report/submit body',
  myReceive: 'GET report/recipient/list/me ?',
  mySumbit: 'GET report/list/me ?',
  reportDetail: 'GET report/{id}/detail ?',
  isRead: 'L: PUT report/{id}/mark/read body',
  statistics: 'GET statistics/report/type/total',
  statisticsList: 'GET statistics/report/type/list ?',
  remindReport: 'POST report/remind body',
  getLeavers: 'GET report/export/left ?',
})

interface MaterialReplies {
  getWriteList: Page<Material>
  getMaterialList: Page<StockMovement>
  getDistributeList: Page<MaterialDistribution>
  getDistributeOwnerList: Page<MaterialDistribution>
}

/** Materials, stock, distribution and write-off. */
export const materialApi = service<MaterialReplies>()('', {
  getWriteList: 'GET material/list ?',
  addWrite: 'POST material body',
  putWrite: 'PUT material/{id} body',
  delWrite: 'DELETE material/{id} body',
  getMaterialList: 'GET material/stock/list ?',
  addMaterial: 'POST material/stock body',
  addDistribute: 'POST material/distribute body',
  delDistribute: 'DELETE material/distribute/{id}',
  getDistributeList: 'GET material/distribute/list ?',
  getDistributeOwnerList: 'GET material/distribute/list/owner ?',
  getDistributeWriteOff: 'POST material/distribute/writeOff ?',
})
