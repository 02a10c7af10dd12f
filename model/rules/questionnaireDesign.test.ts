/*
 * Takes lists of questions through the designer's functions and compares the titles, options and
 * refusals that come out. Each test builds its own questions with `added`, starting from an empty
 * list.
 */
import { expect, test } from 'vitest'
import { refusalOf } from './formFields'
import {
  added,
  changed,
  copied,
  designChecks,
  marked,
  numberOf,
  optionAdded,
  optionRemoved,
  removed,
} from './questionnaireDesign'
import type { FormQuestion } from './templateFields'

/**
 * Titles are enough to tell the questions apart and show their order.
 */
const titles = (questions: FormQuestion[]) => questions.map(({ title }) => title)

test('questions are added, copied before their source, changed and removed, each alone', () => {
  const [one, two] = [added([], 8), added(added([], 8), 9)]
  expect(one[0]).toMatchObject({
    type: 8,
    code: 8,
    title: '',
    value: '',
    isRequired: false,
    popupList: [{ value: '选项1' }, { value: '选项2' }],
  })
  // The third group has to begin with 4 and the fourth with 8, 9, a or b, as in a random UUID.
  expect(one[0].popupList![0].uid).toMatch(/^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/)
  const named = changed(changed(two, 0, { title: '甲' }), 1, { title: '乙' })
  // `two` still has its empty titles, so `changed` left its input alone.
  expect(titles(two)).toEqual(['', ''])
  const more = changed(copied(named, 1), 1, { title: '丙' })
  expect(titles(more)).toEqual(['甲', '丙', '乙'])
  expect(titles(removed(more, 0))).toEqual(['丙', '乙'])
  expect([0, 8, 9].map(numberOf)).toEqual(['01', '09', '10'])
})

test('a choice keeps one option, and a new one counts on from those that are left', () => {
  const [question] = added([], 9)
  // Only 选项2 is left, so the next option is numbered 1 + 1 and repeats that name.
  const left = optionRemoved(question, 0)
  expect(optionAdded({ ...question, popupList: left }).map(({ value }) => value)).toEqual(['选项2', '选项2'])
  expect(optionRemoved({ ...question, popupList: left }, 0)).toEqual(left)
})

test('a form is refused for its name, for having no questions, and for those without a title', () => {
  const fields = [{ key: 'name', label: '表单名称', kind: 'text' as const, need: '请输入表单名称' }]
  const says = (name: string, questions: FormQuestion[]) => refusalOf(fields, { name, questions }, designChecks)?.text
  // Two questions of type 1, both without a title, which is what the third case is refused for.
  const untitled = added(added([], 1), 1)
  expect([
    says('', []),
    says('报名', []),
    says('报名', untitled),
    says(
      '报名',
      untitled.map(question => ({ ...question, title: '问' })),
    ),
  ]).toEqual(['请输入表单名称', '请选择表单问题', '表单格式错误', undefined])
  expect(marked(changed(untitled, 0, { title: '问' })).map(({ checkTitle }) => checkTitle)).toEqual([false, true])
})
