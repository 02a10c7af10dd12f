import { z } from 'zod'
import { count, figure, filesUpTo, flag, id, ids, many, maybeId, text } from '~/model/records/wire'
import { options } from '~/model/rules/applicationForms'
import type { Values } from '~/model/rules/formFields'
import { wageFields } from '~/model/rules/payslipFields'
import { schemaOf } from './fields'

const number = z.coerce.number<number | string>().int()

/** Phones of before leave out what is empty: that says that there is no such figure any more. */
const noFigures = Object.fromEntries(wageFields.map(({ key }) => [key, undefined]))
/** `turn`: the revision of the figures that the form showed. */
const wages = z.object({ userId: id, organizationId: maybeId, turn: count() }).and(
  (schemaOf(wageFields) as z.ZodType<Record<string, string | undefined>, Values>).transform(figures => ({
    ...noFigures,
    ...figures,
  })),
)

/** What the requests of `personnelApi` take. */
export const personnelBodies = {
  addwages: wages,
  putwages: wages,
  sendwages: z.object({
    title: text(60, '请输入工资条标题！'),
    personWagesDtos: many(z.looseObject({ userId: id, organizationId: maybeId }), 10_000, {
      least: 1,
      need: '请选择发放成员！',
    }),
  }),
}

/** Of `personnelProfileApi`. */
export const profileBodies = {
  setLeaveMemberList: z.object({
    organizationId: maybeId,
    members: many(
      z.object({
        userId: id,
        year: number.min(2000).max(2100),
        leaveType: number.min(0).max(options['请假类型'].length - 1),
        isLimit: flag,
        leaveUnit: flag,
        duration: figure(0, 10_000, '时长填写有误'),
        seen: text(40),
      }),
      100,
    ),
  }),
}

/** Of `noticeApi`. */
export const noticeBodies = {
  fbulletin: z.object({
    organizationId: maybeId,
    title: text(200, '请输入标题'),
    authorName: text(100, '请输入作者'),
    content: text(50_000, '请输入公告内容'),
    visibleUserIds: ids,
    /** Ticked as a whole: a company's first people may all be in one. */
    departmentIds: ids,
    /** In ms: who has joined since couldn't be chosen. */
    chosenAt: figure(0, 1e15),
    annexs: filesUpTo(100),
  }),
}
