import { userApi } from '~/model/api'
import type { Line } from '~/model/api/service'
import type { Field } from '~/model/rules/formFields'
import { sections } from '~/model/rules/personnelFileFields'

const written = ({ kind, near }: Field) =>
  kind === 'day' ? (near ? '2014-06-30' : '2010-09-01') : kind === 'phone' ? '13811112222' : '甲'

/** The sections of one's own file: where each is asked for, and an entry of it. */
export const fileSections = Object.values(sections).map(({ calls: [, add], fields }) => ({
  path: (userApi as unknown as Record<string, { line: Line }>)[add].line.path.replace('api/v1/', ''),
  entry: Object.fromEntries(fields.map(field => [field.key, written(field)])),
}))
