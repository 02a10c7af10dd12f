import { expect, test } from 'vitest'
import { openStore } from './database'
import { kind } from './records'

interface Task {
  owner: number
  place: number | null
  title: string
}

test('reads follow every change, also one that was undone and one made from elsewhere', () => {
  const store = openStore(':memory:')
  const tasks = kind<Task>(store, 'task', ['owner'])
  const elsewhere = kind<Task>(store, 'task')
  const titles = () => [tasks.find({ owner: 1 }).map(({ title }) => title).join(' '), tasks.count({ owner: 1 })]

  const { id } = tasks.add({ owner: 1, place: null, title: 'a' })
  expect(titles()).toEqual(['a', 1])
  expect(() =>
    store.atomic(() => {
      tasks.change(id, { title: 'b' })
      tasks.add({ owner: 1, place: 2, title: 'c' })
      expect(titles()).toEqual(['b c', 2])
      throw new Error('undone')
    }),
  ).toThrow('undone')
  expect(titles()).toEqual(['a', 1])
  expect(tasks.get(id)?.title).toBe('a')

  elsewhere.change(id, { title: 'd' })
  elsewhere.add({ owner: 1, place: 3, title: 'e' })
  expect(titles()).toEqual(['d e', 2])
  // All readers share a record: none may change it.
  expect(() => (tasks.get(id)!.title = 'mine')).toThrow()
  expect(tasks.get(id)?.title).toBe('d')
  expect(tasks.find({ place: [2, null] }).map(({ title }) => title)).toEqual(['d'])
  elsewhere.remove(id)
  expect(titles()).toEqual(['e', 1])
})

test('whatever a list is asked by, no list walks through the whole kind for a few records', () => {
  const store = openStore(':memory:')
  const tasks = kind<Task>(store, 'task', ['owner place'])
  store.atomic(() => Array.from({ length: 40_000 }, (_, at) => tasks.add({ owner: at % 10_000, place: at, title: '' })))
  const time = (work: () => unknown) => {
    const begun = performance.now()
    for (let owner = 0; owner < 20; owner++) work()
    return performance.now() - begun
  }
  let owner = 0
  const few = time(() => expect(tasks.find({ owner: owner++ })).toHaveLength(4))
  const whole = time(() => tasks.count({ title: String(owner++) }))
  expect(few).toBeLessThan(whole / 10)
})
