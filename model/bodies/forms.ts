import { z } from 'zod'
import { count, files, id, ids, json, many, maybeId, text } from '~/model/records/wire'
import { isChoice, kinds } from '~/model/rules/questionnaireDesign'
import { fieldTypes } from '~/model/rules/templateFields'

/** A branch of the party, and 1 a form to collect with, 2 one that belongs to courses. */
const place = { organizationId: maybeId, projectId: maybeId, partyBuildingType: count(1, 3), type: count(1, 2) }
const name = text(100, '请输入表单名称')

const untitled = '表单格式错误'
const option = z.object({ uid: z.string().min(1).max(50), value: z.string().max(200, '选项最多输入200个字') })
const question = z
  .object({
    type: z.number().refine(type => kinds.some(kind => kind.type === type)),
    title: z.string().min(1, untitled).max(500, '问题最多输入500个字'),
    isRequired: z.boolean(),
    popupList: many(option, 200, { tooMany: '选项最多200个' }).optional(),
  })
  .transform(({ popupList, ...asked }) => ({
    ...asked,
    code: asked.type,
    value: asked.type === fieldTypes.several ? [] : '',
    checkTitle: false,
    ...(isChoice(asked.type) ? { popupList } : {}),
  }))
  .refine(
    ({ type, popupList }) =>
      !isChoice(type) || (!!popupList?.length && new Set(popupList.map(({ uid }) => uid)).size === popupList.length),
    untitled,
  )

/** Of what comes back of a form only the answers count: the office knows its questions. */
const chosen = z.object({ uid: z.string() })
const answer = z.object({ value: z.union([z.string().max(5000), chosen, many(chosen, 200), files]) })

/** What the requests of `cloudDiskApi` for forms take. */
export const formBodies = {
  addFormTemplate: z.object({
    ...place,
    name,
    content: json(many(question, 300, { least: 1, need: '请选择表单问题', tooMany: '最多300个问题' })),
  }),
  /** Its questions stay: records have answered them. */
  putFormTemplate: z.object({ ...place, name }),
  getFormTemplate: z.object(place),
  getFormTemplateMember: z.object(place),
  putFormTemplateMember: z.object({ organizationId: maybeId, projectId: maybeId, members: ids }),
  remind: z.object({ members: ids }),
  addFormRecord: z.object({
    ...place,
    formTemplateId: id,
    name: z.unknown().optional(),
    content: json(many(answer, 300)),
  }),
  getRecordListHistory: z.object({ ...place, formTemplateIds: ids, creatorIds: ids }),
}
