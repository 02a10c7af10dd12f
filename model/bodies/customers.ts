import { z } from 'zod'
import { count, id, ids, maybeId, moment, text } from '~/model/records/wire'

const place = { organizationId: maybeId, projectId: maybeId }
/** 1: one's own; 0: those of the organization. */
const origin = count(0, 1)

const customer = z.object({
  ...place,
  name: text(50, '请输入姓名！'),
  /** A mobile, or a landline with its one digit more. */
  phone: text(12, '请输入联系方式！'),
  gender: count(0, 1),
  belongCompany: text(100),
  position: text(50),
  comment: text(1000),
})

/** What the requests of `ownCustomApi` take. */
export const customerBodies = {
  addowncustom: customer,
  putowncustom: customer,
  /** `today`: with those that their new owners haven't changed yet. */
  querycustom: z.object({ ...place, origin, isOffice: count(0, 1), today: count(0, 1), name: text(50) }),
  queryquantity: z.object(place),
  /** `again`: those that were seen with an heir. */
  addinheritcustom: z.object({ ...place, customIds: ids, inheritUserId: id, again: ids }),
  queryinheritcustom: z.object({ ...place, origin }),
}

const filter = z.object({ ...place, startTime: moment, endTime: moment })
/** What the requests of `dataCenterApi` take. */
export const dataCenterBodies = { queryreport: filter, querysold: filter, queryperform: filter }
