import type { OwnCustom } from '~/model/records/customers'
import { type Field, textOf, type Values } from '~/model/rules/formFields'

/** Read by the form and by the cards. */
export const customerFields: Field[] = [
  { key: 'name', label: '姓名', kind: 'text', hint: '请输入姓名', need: '请输入姓名！', max: 50 },
  { key: 'phone', label: '联系方式', kind: 'phone', hint: '请输入联系方式', need: '请输入联系方式！', max: 11 },
  {
    key: 'gender',
    label: '性别',
    kind: 'choice',
    options: [
      { code: 1, name: '男' },
      { code: 0, name: '女' },
    ],
    spare: true,
  },
  { key: 'belongCompany', label: '所属公司', kind: 'text', hint: '请输入所属公司', max: 100 },
  { key: 'position', label: '职位', kind: 'text', hint: '请输入职位', max: 50 },
  { key: 'comment', label: '备注', kind: 'lines', hint: '备注', max: 1000 },
]

/** What is known of a customer beside the name. */
export const factsOf = (customer: Pick<OwnCustom, 'phone'> & Partial<OwnCustom>) =>
  customerFields.slice(1).flatMap(field => {
    const text = textOf(field, (customer as Values)[field.key])
    return text ? [[field.label, text] as const] : []
  })
