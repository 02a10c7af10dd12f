import { z } from 'zod'
import { count, id, ids, maybeId, text } from '~/model/records/wire'

/** A branch of the party, and 1 a form to collect with, 2 one that belongs to courses. */
const place = { organizationId: maybeId, projectId: maybeId, partyBuildingType: count(1, 3), type: count(1, 2) }
const name = text(100, '请输入表单名称')
/** JSON text of `FormQuestion[]`: the office reads it question by question. */
const content = z.string().max(500_000)

/** What the requests of `cloudDiskApi` for forms take. */
export const formBodies = {
  addFormTemplate: z.object({ ...place, name, content }),
  /** Its questions stay: records have answered them. */
  putFormTemplate: z.object({ ...place, name }),
  getFormTemplate: z.object(place),
  getFormTemplateMember: z.object(place),
  putFormTemplateMember: z.object({ organizationId: maybeId, projectId: maybeId, members: ids }),
  remind: z.object({ members: ids }),
  addFormRecord: z.object({ ...place, formTemplateId: id, name: z.unknown().optional(), content }),
  getRecordListHistory: z.object({ ...place, formTemplateIds: ids, creatorIds: ids }),
}
