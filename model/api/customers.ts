import type { customerBodies, dataCenterBodies } from '~/model/bodies/customers'
import type { CustomInheritance, DataCenterPerformance, DataCenterReport, OwnCustom } from '~/model/records/customers'
import type { ReportListItem } from '~/model/records/reports'
import { get, type Page, post, put, remove, service } from './service'

interface Replies {
  querycustom: Page<OwnCustom>
  queryquantity: { totalNumber: number; todayNewNumber: number }
  queryinheritcustom: Page<CustomInheritance>
  queryowninheritquantity: number
}

/** Customer contacts and their hand-over. */
export const ownCustomApi = service<Replies, typeof customerBodies>({ loading: false, organization: false })({
  addowncustom: post('custom/own/add', 'body'),
  querycustom: get('custom/own/list', 'query'),
  putowncustom: put('custom/own/{id}', 'body'),
  delowncustom: remove('custom/own/{id}'),
  queryquantity: get('custom/own/quantity', 'query'),
  addinheritcustom: post('custom/own/inherit', 'body'),
  queryinheritcustom: get('custom/own/inherit/list', 'query'),
  queryowninheritquantity: get('custom/own/inherit/quantity'),
})

interface DataCenterReplies {
  /** Those that the user manages. */
  queryorganize: { id: number; name: string }[]
  queryreport: DataCenterReport
  querysold: Page<ReportListItem>
  queryperform: { performDetails?: DataCenterPerformance[] }
}

/** What managers see of their companies. */
export const dataCenterApi = service<DataCenterReplies, typeof dataCenterBodies>({
  loading: false,
  organization: false,
})({
  queryorganize: get('data/center/organization'),
  queryreport: get('data/center/report', 'query'),
  querysold: get('data/center/report/list', 'query'),
  queryperform: get('data/center/perform', 'query'),
})
