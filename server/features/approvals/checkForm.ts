import { applications, fieldsOf, rows } from '~/model/rules/applicationForms'
import { refusalOf } from '~/model/rules/formFields'
import { fieldTypes, valuesOf } from '~/model/rules/templateFields'
import { type Application, paramOf } from '../../core/decisions/applicationEffects'
import { schemaOf } from '~/model/bodies/fields'
import { explain } from '../../core/requests/replies'
import { refuse } from '../../core/refusal'
import type { Files } from '../../core/data/uploadedFiles'

/** What fields of a type hold: people or copies, amounts, days and moments, hours. */
const shapes: Record<number, RegExp> = {
  [fieldTypes.figure]: /^\d{1,9}$/,
  [fieldTypes.money]: /^\d/,
  [fieldTypes.day]: /^\d{9,14}$/,
  [fieldTypes.moment]: /^\d{9,14}$/,
  [fieldTypes.hours]: /^\d{1,6}(\.\d+)?$/,
}
const pictures = new Set(['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'heic', 'heif', 'avif', 'svg', 'tif', 'tiff'])

/** The form is checked by the same description as on the page. */
export const checkForm = (
  kind: (typeof applications)[number],
  application: Pick<Application, 'params'> & Record<string, unknown>,
) => {
  const fields = fieldsOf(kind)
  const codesSent = application.params.map(({ code }) => code)
  const expected = fields.filter(({ kind }) => !['pictures', 'files', 'note'].includes(kind)).map(({ key }) => key)
  if (codesSent.join() !== expected.join()) refuse('申请模板已变更，请核对后重新提交')
  const values = valuesOf(fields, application.params)
  const refused = refusalOf(fields, values)
  if (refused) refuse(refused.text)
  const [start, end] = [paramOf(application, 'startDate'), paramOf(application, 'endDate')].map(Number)
  const lasts = fields.some(({ kind }) => kind === 'computed')
  if (start && end && (lasts ? start >= end : start > end)) refuse('开始时间必须小于结束时间')
  for (const [at, [code, type, title]] of kind.fields.entries()) {
    const value = paramOf(application, code)
    const { options } = fields[at]
    const isOff =
      (shapes[type] && !shapes[type].test(value)) || (options && !options.some(option => String(option.code) === value))
    const isLonger = type === fieldTypes.hours && Number(value) > (end - start) / 3_600_000 + 0.1
    if (value && (isOff || isLonger)) refuse(`${title}填写有误`)
  }
  const detail = rows[kind.type]
  if (!detail) return {}
  const read = schemaOf([detail]).safeParse(application)
  const wrong = refusalOf([detail], read.data ?? application)
  return read.success && !wrong ? read.data : refuse(wrong?.text ?? explain(read.error!))
}

export const checkFiles = (
  { attachments }: Pick<Files, 'attachments'>,
  kind: (typeof applications)[number],
  sent: { id: number }[],
) => {
  const fields = fieldsOf(kind)
  const allowed = fields.flatMap(({ format = [] }) => format)
  const takesPictures = fields.some(({ kind }) => kind === 'pictures')
  for (const { id } of sent) {
    const ending = /\.(\w+)$/.exec(attachments.get(id)!.fileName)?.[1].toLowerCase() ?? ''
    if (!allowed.includes(ending) && !(takesPictures && pictures.has(ending))) refuse(`暂不支持${ending}类型文件上传`)
  }
}
