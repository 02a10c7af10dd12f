import { z } from 'zod'
import {
  count,
  files,
  id,
  ids,
  many,
  maybeId,
  moment,
  named,
  nothing,
  people,
  peopleUpTo,
  text,
  withOthers,
} from '~/model/records/wire'

const list = { reportType: count(), startDate: moment, endDate: moment, most: count(1, 10_000) }

const rules = many(z.object({ code: text(80), value: text(40), name: text(60) }), 60)

/** What the requests of `reportApi` take. */
export const reportBodies = {
  putReportRule: z.object({
    reportTemplateRules: rules,
    members: people,
    /** Whom the page showed before: all others stay as they are by now. */
    known: many(id, 10_000).nullish(),
    knownRules: rules.nullish(),
  }),
  reportSumbit: withOthers(
    z.object({
      reportTemplateId: id,
      organizationId: maybeId,
      recipientUsers: peopleUpTo(500),
      /** A moment of an earlier period, for a late one; in ms. */
      period: count(0, 1e14),
      /** An own one of the same period: it counts no more. */
      replaces: maybeId,
      reportParams: many(z.object({ code: text(60), value: text(5000), name: text(100) }), 60)
        .nullish()
        .transform(params => params ?? []),
      attchments: files.refine(list => list.length <= 9, '最多上传9张图片'),
      performDetails: many(named(z.unknown()), 100).nullish(),
    }),
    'code',
    'name',
    'reportType',
  ),
  myReceive: z.object({ ...list, reportUserIds: ids, isRead: count(0, 1) }),
  mySumbit: z.object(list),
  /** `corrects`: an earlier report that is to be put right; only its period is of interest then. */
  getTemplate: z.object({ brief: count(0, 1), corrects: maybeId }),
  statisticsList: z.object({ startDate: moment, endDate: moment, templateId: id, brief: count(0, 1) }),
  getLeavers: z.object({ startDate: moment, endDate: moment, reportType: count(1, 10) }),
  isRead: nothing,
  remindReport: z.object({ reportTemplateId: id, remindUserIds: ids, period: count(0, 1e14) }),
}
