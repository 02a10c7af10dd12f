/*
 * Counts how often a cached function really runs: once for each distinct list of arguments, again
 * after a record is added, and each time while an open transaction has changed the kind.
 */
import { expect, test } from 'vitest'
import { openStore } from './database'
import { derivedCache } from './derivedCache'
import { kind } from './records'

test('each answer is worked out once for its values, anew after a change, and never kept while that may be undone', () => {
  const store = openStore(':memory:')
  const tasks = kind<{ owner: number }>(store, 'task', ['owner'])
  const made: unknown[] = []
  const keep = derivedCache(tasks)
  const countOf = keep((owner: number, of: readonly (string | number)[]) => {
    // Noted only when the function really runs: ten calls below leave five entries.
    made.push([owner, ...of])
    return `${tasks.count({ owner })} of ${JSON.stringify(of)}`
  })
  const other = keep((owner: number) => -owner)
  // Joined to a text, some of them would be one.
  const asked = [[], [2], ['2'], [2, 3], ['2,3']]
  const answers = () => asked.map(values => countOf(1, values))
  expect(answers()).toEqual(answers())
  expect(made).toHaveLength(asked.length)
  expect(other(1)).toBe(-1)

  const undone = () =>
    store.atomic(() => {
      tasks.add({ owner: 1 })
      expect(countOf(1, [])).toBe('1 of []')
      throw new Error('undone')
    })
  expect(undone).toThrow('undone')
  // Had the answer from within the transaction been kept, "1 of []" would be served here for a
  // record that was rolled back.
  expect(countOf(1, [])).toBe('0 of []')
  tasks.add({ owner: 1 })
  expect(countOf(1, [])).toBe('1 of []')
})
