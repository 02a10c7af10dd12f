/*
 * Holds the form of a single performance within a log, the keys to check in it, and the type of
 * the list that pages hand to each other through the shared page work.
 */
import type { PmPerformDetail } from '~/model/records/finance'
import { dayToTell } from '~/model/rules/dates'
import type { Field } from '~/model/rules/formFields'
import { businessTypes, performTypes } from '~/model/rules/projectOptions'

export const path = '/subpkgProject2/pages/LogManagement/'
/**
 * This merges a key into the existing PageWork interface for the type checker alone; at run time
 * it creates no list.
 */
declare module '~/app/frame/pageWork' {
  interface PageWork {
    /** Those of the log that is being written. */
    performanceList: PmPerformDetail[]
  }
}

/**
 * businessTypes already has the shape of options, while performTypes has its value renamed to
 * code.
 */
export const performanceFields: Field[] = [
  { key: 'performName', label: '演出名称', kind: 'text', hint: '请输入', max: 100, need: '演出名称不能为空' },
  {
    key: 'performSponsor',
    label: '演出主办单位',
    kind: 'text',
    hint: '请输入',
    max: 100,
    need: '演出主办单位不能为空',
  },
  { key: 'rondaCount', label: '演出场次数', kind: 'text', hint: '请输入', max: 20, need: '演出场次数不能为空' },
  { key: 'seatCount', label: '本场座位', kind: 'digits', hint: '请输入', max: 20, need: '本场座位数不能为空' },
  { key: 'peopleCount', label: '本场观众人数', kind: 'text', hint: '请输入', max: 20, need: '本场观众人数不能为空' },
  {
    key: 'performDate',
    label: '演出时间',
    kind: 'day',
    begins: dayToTell,
    hint: '请选择日期',
    need: '演出时间不能为空',
  },
  { key: 'businessType', label: '业务运营类型', kind: 'choice', options: businessTypes, need: '业务运营类型不能为空' },
  {
    key: 'performType',
    label: '演出类型',
    kind: 'choice',
    options: performTypes.map(({ value, name }) => ({ code: value, name })),
    need: '演出类型不能为空',
  },
]
/**
 * Every field above is named here; a field added there needs its key here as well.
 */
export const performanceChecks = [
  'businessType',
  'peopleCount',
  'performDate',
  'performName',
  'performSponsor',
  'performType',
  'rondaCount',
  'seatCount',
]
