/*
 * Checks how form values become what is sent, and how they are read back. Templates of
 * applications and reports send texts through `paramsOf` and files through `annexesOf`; designed
 * forms carry the answers inside their questions. The samples pass through both directions, so a
 * change to one side alone shows up.
 */
import { expect, test } from 'vitest'
import {
  annexesOf,
  answered,
  answersOf,
  fieldOf,
  type FormQuestion,
  paramsOf,
  questionField,
  type TemplateField,
  valuesOf,
} from './templateFields'

const field = (type: number, more: Partial<TemplateField> = {}) => fieldOf({ code: 'it', name: '字段', type, ...more })

test('applications and reports send texts, and read them back', () => {
  const options = ['年假', '事假', '病假']
  // A day travels as midnight in UTC, a moment as local milliseconds. Type 8 counts options from
  // 1, so '2' is 事假; type 16 counts from 0, so '0' is 年假.
  const table: [TemplateField['type'], Partial<TemplateField>, held: unknown, sent: string][] = [
    [1, {}, ' a ', ' a '],
    [3, {}, '12', '12'],
    [5, {}, '2026-12-23', String(Date.UTC(2026, 11, 23))],
    [6, {}, '2026-12-23 09:30:00', String(new Date(2026, 11, 23, 9, 30).getTime())],
    [8, { options }, '2', '2'],
    [9, { options }, ['3', '1'], '3,1'],
    [16, { options }, '0', '0'],
    [12, {}, '浦东新区世纪大道1号', '浦东新区世纪大道1号'],
  ]
  for (const [type, more, held, sent] of table) {
    const fields = [field(type, more)]
    expect(paramsOf(fields, { it: held }), `type ${type}`).toEqual([{ code: 'it', value: sent, name: '字段' }])
    expect(valuesOf(fields, [{ code: 'it', value: sent, name: '字段' }]), `type ${type}`).toEqual({ it: held })
  }
  const superior = [fieldOf({ code: 'directSuperior', name: '直属上级', type: 16 })]
  // A chosen person travels by name and not by position, although the type is that of a choice.
  expect(paramsOf(superior, { directSuperior: [{ id: 3, name: '林晓雯' }] })[0].value).toBe('林晓雯')
  const again = [
    fieldOf({ code: 'repairType', name: '补卡类型', type: 8, options: ['上班', '下班'] }, { codes: ['1', '0'] }),
  ]
  // Codes of its own replace the positions: '0' here means 下班.
  expect(paramsOf(again, { repairType: '0' })[0].value).toBe('0')
})

test('files travel beside the texts, in the order of the fields', () => {
  const fields = [
    fieldOf({ code: 'pictures', name: '图片', type: 13 }),
    fieldOf({ code: 'note', name: '', type: 14 }),
    fieldOf({ code: 'files', name: '附件', type: 17 }),
  ]
  // The picture without an id has not arrived yet, so it must not be among the annexes.
  const values = {
    pictures: [
      { id: 2, name: 'b.png', url: '' },
      { name: 'on its way', url: '' },
    ],
    files: [{ id: 1, name: 'a.pdf', url: '' }],
  }
  expect(paramsOf(fields, values)).toEqual([])
  expect(annexesOf(fields, values)).toEqual([
    { annexId: 2, annexName: '' },
    { annexId: 1, annexName: 'a.pdf' },
  ])
})

test('designed forms keep whole options as answers', () => {
  const popupList = [
    { uid: 'u1', value: '去' },
    { uid: 'u2', value: '不去' },
  ]
  const ask = (type: number, value: unknown): FormQuestion => ({
    type,
    code: type,
    title: '问',
    value,
    isRequired: true,
    popupList,
  })
  const questions = [ask(1, ''), ask(8, ''), ask(9, []), ask(13, '')]
  expect(questions.map(questionField).map(({ need }) => need)).toEqual(Array(4).fill('请检查数据是否填写完成'))
  // The keys are the places of the questions, and choices are held by `uid`.
  const values = { 0: '好', 1: 'u2', 2: ['u2', 'u1'], 3: [{ url: '/a', id: 5, uuid: 'x', name: 'a.png' }] }
  const sent = answered(questions, values)
  expect(sent.map(({ value }) => value)).toEqual([
    '好',
    popupList[1],
    [popupList[1], popupList[0]],
    [{ url: '/a', id: 5, uuid: 'x' }],
  ])
  // Passing through JSON imitates storage. Options come back as their `uid`; a picture's name
  // isn't sent, so it is missing.
  expect(answersOf(JSON.parse(JSON.stringify(sent)))).toEqual({ ...values, 3: [{ url: '/a', id: 5, uuid: 'x' }] })
  // Only a question with several choices is left as an empty list; the others get an empty text.
  expect(answered(questions, {}).map(({ value }) => value)).toEqual(['', '', [], ''])
})
