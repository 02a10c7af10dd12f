import type { customerBodies, dataCenterBodies } from '~/model/bodies/customers'
import type { CustomInheritance, DataCenterPerformance, DataCenterReport, OwnCustom } from '~/model/records/customers'
import { type Page, service } from './service'

interface Replies {
  querycustom: Page<OwnCustom>
  queryquantity: { totalNumber: number; todayNewNumber: number }
  queryinheritcustom: Page<CustomInheritance>
  queryowninheritquantity: number
}

/** Customer contacts and their hand-over. */
export const ownCustomApi = service<Replies, typeof customerBodies>()('LO', {
  addowncustom: 'POST custom/own/add body',
  querycustom: 'GET custom/own/list ?',
  putowncustom: 'PUT custom/own/{id} body',
  delowncustom: 'DELETE custom/own/{id}',
  queryquantity: 'GET custom/own/quantity ?',
  addinheritcustom: 'POST custom/own/inherit body',
  queryinheritcustom: 'GET custom/own/inherit/list ?',
  queryowninheritquantity: 'GET custom/own/inherit/quantity',
})

interface DataCenterReplies {
  /** Those that the user manages. */
  queryorganize: { id: number; name: string }[]
  queryreport: DataCenterReport
  queryperform: { performDetails?: DataCenterPerformance[] }
}

/** What managers see of their companies. */
export const dataCenterApi = service<DataCenterReplies, typeof dataCenterBodies>()('LO', {
  queryorganize: 'GET data/center/organization',
  queryreport: 'GET data/center/report ?',
  queryperform: 'GET data/center/perform ?',
})
