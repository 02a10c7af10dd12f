/*
 * Describes with zod what the application requests may send: asking for a template, submitting,
 * filtering lists and deciding. Pieces used by several requests stand first, and
 * `applicationBodies` puts them together under the names of the requests.
 */
import { z } from 'zod'
import { count, files, id, ids, many, maybeId, moment, named, nothing, text } from '~/model/records/wire'

/**
 * A missing or null list becomes an empty one, so code behind the schema can loop over `auditUser`
 * and `copyUser` without a test.
 */
const chain = many(z.object({ id, organizationId: maybeId }), 50)
  .nullish()
  .transform(people => people ?? [])
/**
 * Stays null or undefined when not sent, unlike `chain`. The values inside are `unknown`, so
 * whoever reads them must check them.
 */
const rows = many(named(z.unknown()), 100).nullish()

/**
 * Passing and rejecting share this shape: the outcome lies in which request is called, not in the
 * body.
 */
const decision = z.object({ applicationId: id, auditId: maybeId, auditOpinion: text(200) })
/**
 * Plain fields rather than a schema, so that `audit` can spread them and add `result`. A field
 * added here reaches all three lists.
 */
const filter = {
  applicationType: ids,
  jobCategory: count(),
  status: ids,
  startDate: moment,
  endDate: moment,
  applicationUserIds: ids,
  keyword: text(60),
  organizationId: maybeId,
}

/** What the requests of `applicationApi` take. */
export const applicationBodies = {
  getTemplate: z.object({
    jobCategory: count(),
    applicationType: count(),
    organizationId: maybeId,
    projectId: maybeId,
  }),
  submit: z.object({
    applicationType: id,
    jobCategory: count(),
    name: text(60),
    projectId: maybeId,
    organizationId: maybeId,
    params: many(
      z.object({ code: text(60), value: text(5000), name: text(60), id: z.coerce.number().int().optional() }),
      100,
    ),
    attchments: files,
    auditUser: chain,
    copyUser: chain,
    meetingRoomId: maybeId,
    // Times of a special date count down from -1.
    clockTimeIntervalId: count(-10, Number.MAX_SAFE_INTEGER),
    itemDetails: rows,
    carAccessDetails: rows,
    reimbursementDetails: rows,
    purchaseDetails: rows,
    eventBudgetDetails: rows,
  }),
  audit: z.object({ ...filter, result: ids }),
  copy: z.object(filter),
  myApplication: z.object(filter),
  auditPass: decision,
  auditReject: decision,
  applicationRevoke: nothing,
  expedite: nothing,
}
