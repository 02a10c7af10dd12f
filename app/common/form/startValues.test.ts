import { expect, test } from 'vitest'
import type { Field } from '~/model/rules/formFields'
import { merge, startOf } from './startValues'

const fields: Field[] = ['name', 'place'].map(key => ({ key, label: '', kind: 'text' }))
const was = { name: '例会', place: '一楼' }
const moved = { ...was, place: '二楼' }
const typed = { name: '周会', place: '三楼' }

test.each([
  { event: 'nothing was typed', left: { typed: {}, then: {} }, now: moved, shown: moved },
  { event: 'nobody else has changed it', left: { typed, then: was, earlier: typed }, now: was, shown: typed },
  {
    event: 'somebody has changed the place since it was closed',
    left: { typed, then: was, earlier: typed },
    now: moved,
    shown: { name: '周会', place: '二楼' },
  },
  {
    event: 'somebody has filled in the place since it was closed',
    left: { typed, then: { ...was, place: '' }, earlier: typed },
    now: moved,
    shown: { name: '周会', place: '二楼' },
  },
  {
    event: 'somebody has changed the place while it is open',
    left: { typed, then: was },
    now: moved,
    shown: typed,
  },
  {
    event: 'it was typed before the record had come',
    left: { typed: { place: '三楼' }, then: { place: '' }, earlier: { place: '三' } },
    now: moved,
    shown: { name: '例会', place: '三楼' },
  },
  {
    event: 'only the place has come yet',
    left: { typed, then: was },
    now: { place: '一楼' },
    shown: typed,
    opened: was,
  },
])('a form shows what still counts when $event', ({ left, now, shown, opened = now }) => {
  expect(merge(fields, left, () => now)).toEqual({ shown, opened })
})

test('what is typed into a list leaves what was opened as it was', () => {
  const rows: Field[] = [{ key: 'steps', label: '', kind: 'rows', columns: fields }]
  const { shown, opened } = merge(rows, { typed: {}, then: {} }, () => startOf(rows))
  ;(shown.steps as { name: string }[])[0].name = '策划'
  expect((opened.steps as { name: string }[])[0].name).toBe('')
})

test('a file that was added earlier joins those that a colleague has added since', () => {
  const files: Field[] = [{ key: 'papers', label: '', kind: 'files' }]
  const [first, mine, theirs] = [1, 2, 3].map(id => ({ id, name: `${id}.pdf` }))
  const left = { typed: { papers: [first, mine] }, then: { papers: [first] } }
  const { shown, opened } = merge(files, left, () => ({ papers: [first, theirs] }))
  expect((shown.papers as (typeof first)[]).map(({ id }) => id)).toEqual([1, 3, 2])
  expect(opened.papers).toHaveLength(2)
})
