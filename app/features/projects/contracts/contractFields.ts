/*
 * Describes a contract's form as data, together with the checks on its values. A check is either
 * the key of a field or a function that compares several values and returns the key to mark with
 * its text, or undefined when they fit. Keys in both lists have to agree.
 */
import type { ProjectEntry } from '~/model/records/projects'
import type { Check, Field } from '~/model/rules/formFields'
import { contractStates } from '~/model/rules/projectOptions'
import { projectFiles } from '../common/commonFields'

export const path = '/subpkgProject2/pages/ContractManagement/'

/**
 * Without types the business choice merely has no options. A status code is the index of its name
 * in contractStates, so reordering those names changes what a stored code reads as.
 */
export const contractFields = (types: ProjectEntry[] = [], isNew = false): Field[] => [
  { key: 'name', label: '合同名称', kind: 'text', hint: '请输入合同名称', max: 100, need: '请输入合同名称！' },
  {
    key: 'pmContractType',
    label: '业务分类',
    kind: 'choice',
    options: types.map(({ value, name }) => ({ code: value, name })),
    need: '请选择业务分类！',
  },
  {
    key: 'signedByPartyA',
    label: '签署甲方',
    kind: 'text',
    hint: '请输入签署甲方',
    max: 100,
    need: '请输入签署甲方！',
  },
  {
    key: 'signedByPartyB',
    label: '签署乙方',
    kind: 'text',
    hint: '请输入签署乙方',
    max: 100,
    need: '请输入签署乙方！',
  },
  { key: 'amount', label: '合同金额', kind: 'money', hint: '请输入合同金额', need: '请输入合同金额！' },
  {
    key: 'startDate',
    label: '合同开始时间',
    kind: 'day',
    sent: 'midnight',
    hint: '请选择日期',
    need: '合同的开始时间或结束时间不能为空！',
  },
  {
    key: 'endDate',
    label: '合同结束时间',
    kind: 'day',
    near: 'startDate',
    sent: 'midnight',
    hint: '请选择日期',
    need: '合同的开始时间或结束时间不能为空！',
  },
  // A signed contract only moves on.
  ...(isNew
    ? []
    : [
        {
          key: 'status',
          label: '合同状态',
          kind: 'choice',
          options: contractStates.map((name, code) => ({ code, name })),
        } as Field,
      ]),
  { ...projectFiles('合同文件'), need: '请上传合同图片或合同文件！' },
  { key: 'description', label: '备注', kind: 'lines', hint: '请输入项目说明', max: 200 },
]
/**
 * The days are compared as text, which needs the same year-first format on both sides. Equal days
 * are refused too: 2024-05-01 to 2024-05-01 fails, to 2024-05-02 passes.
 */
export const contractChecks: Check[] = [
  'name',
  'pmContractType',
  'signedByPartyA',
  'amount',
  'signedByPartyB',
  'startDate',
  'endDate',
  ({ startDate, endDate }) =>
    String(startDate) >= String(endDate)
      ? { key: 'endDate', with: 'startDate', text: '开始时间应小于结束时间！' }
      : undefined,
  'attachments',
]
