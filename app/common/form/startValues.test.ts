import { expect, test } from 'vitest'
import type { Field } from '~/model/rules/formFields'
import { begin } from './startValues'

const fields: Field[] = ['name', 'place'].map(key => ({ key, label: '', kind: 'text' }))
const was = { name: '例会', place: '一楼' }
const moved = { ...was, place: '二楼' }
const typed = { name: '周会', place: '三楼' }
const here = { values: typed, then: was, isTouched: true, revision: 1 }

test.each([
  { event: 'nothing was typed', revision: 2, record: moved, draft: {}, shown: moved, opened: moved },
  {
    event: 'a reload broke it off',
    revision: 1,
    record: was,
    draft: { here },
    shown: typed,
    opened: was,
  },
  {
    event: 'somebody changed the place during the reload',
    revision: 2,
    record: moved,
    draft: { here },
    shown: { name: '周会', place: '二楼' },
    opened: moved,
  },
  {
    event: 'its page was closed, and the place has changed since',
    revision: 2,
    record: moved,
    draft: { before: { typed, then: was } },
    shown: { name: '周会', place: '二楼' },
    opened: moved,
  },
  {
    event: 'it was refused, for the place has changed since',
    revision: 2,
    record: moved,
    draft: { before: { typed, then: was, isRefused: true } },
    shown: typed,
    opened: moved,
  },
])('a form begins with what still counts when $event', ({ record, revision, draft, shown, opened }) => {
  expect(begin({ fields, record: { ...record, revision }, draft })).toMatchObject({ shown, opened })
})

test('what is typed into a list leaves what was opened as it was', () => {
  const rows: Field[] = [{ key: 'steps', label: '', kind: 'rows', columns: fields }]
  const { shown, opened } = begin({ fields: rows, record: {} })
  ;(shown.steps as { name: string }[])[0].name = '策划'
  expect((opened.steps as { name: string }[])[0].name).toBe('')
})

test('a file that was added earlier joins those that a colleague has added since', () => {
  const files: Field[] = [{ key: 'papers', label: '', kind: 'files' }]
  const [first, mine, theirs] = [1, 2, 3].map(id => ({ id, name: `${id}.pdf` }))
  const { shown, opened } = begin({
    fields: files,
    record: { papers: [first, theirs] },
    draft: { before: { typed: { papers: [first, mine] }, then: { papers: [first] } } },
  })
  expect((shown.papers as (typeof first)[]).map(({ id }) => id)).toEqual([1, 3, 2])
  expect(opened.papers).toHaveLength(2)
})
