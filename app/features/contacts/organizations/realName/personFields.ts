import type { Field } from '~/model/rules/formFields'

export const personFields: Field[] = [
  { key: 'name', label: '姓名', kind: 'text', need: '请输入姓名', hint: '请输入姓名', max: 40 },
  { key: 'idNo', label: '身份证', kind: 'text', hint: '请输入身份证', max: 18, spare: true, isOneWord: true },
]
