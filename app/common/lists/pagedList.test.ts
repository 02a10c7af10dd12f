import { expect, test } from 'vitest'
import { besides } from '~/app/common/combineReplies'
import { useReply } from '~/app/common/useReply'
import { inPages, usePagedList } from './pagedList'

/** An office whose list changes while it is read. */
const office = (count: number) => {
  let rows = Array.from({ length: count }, (_, at) => ({ id: count - at }))
  const asked: string[] = []
  let next: 'answers' | 'fails' = 'answers'
  return {
    asked,
    add: (...ids: number[]) => (rows = [...ids.map(id => ({ id })), ...rows]),
    drop: (id: number) => (rows = rows.filter(row => row.id !== id)),
    fail: () => (next = 'fails'),
    ask: async ({ pageNumber, pageSize }: Record<string, number>) => {
      asked.push(`${pageNumber}×${pageSize}`)
      if (next === 'fails') throw ((next = 'answers'), new Error('offline'))
      return {
        code: 0,
        msg: '',
        data: { records: rows.slice((pageNumber - 1) * pageSize, pageNumber * pageSize), total: rows.length },
      }
    },
  }
}
const ids = (list: ReturnType<typeof usePagedList<{ id: number }>>) => list.items.value.map(({ id }) => id)
const down = (from: number, to: number) => Array.from({ length: from - to + 1 }, (_, at) => from - at)

test('rows that come or go while somebody scrolls are neither doubled nor missed', async () => {
  const { ask, asked, add, drop } = office(25)
  const list = usePagedList(ask)
  await list.restart()
  add(28, 27, 26)
  await list.more()
  expect(ids(list)).toEqual(down(28, 9))
  drop(20)
  await list.more()
  await list.more()
  expect(ids(list)).toEqual(down(28, 1).filter(id => id !== 20))
  expect(list.ended.value).toBe(true)
  expect(asked).toEqual(['1×10', '2×10', '1×20', '3×10', '1×30'])
})

test('whoever has scrolled further than one request reaches stays there when the list is read anew', async () => {
  const { ask, asked, add } = office(1230)
  const list = usePagedList(ask, { size: 100 })
  for (let page = 0; page < 7; page++) await list.more()
  await list.reload()
  expect([ids(list).length >= 700, list.ended.value]).toEqual([true, false])
  add(1231)
  await list.more()
  expect(asked.slice(-6)).toEqual(['1×500', '2×500', '11×100', '1×500', '2×500', '3×500'])
  expect([ids(list), list.ended.value]).toEqual([down(1231, 1), true])
})

test('a list is whole once all has come, also beyond what one request gets', async () => {
  const { ask, asked, fail } = office(1230)
  const list = usePagedList(ask)
  await list.restart()
  expect(list.whole.value).toBe(undefined)
  fail()
  await list.readAll()
  expect([ids(list).length, list.whole.value]).toEqual([10, undefined])
  await list.retry()
  expect(list.whole.value?.map(({ id }) => id)).toEqual(down(1230, 1))
  await list.readAll()
  expect(asked).toEqual(['1×10', '1×500', '1×500', '2×500', '3×500'])
})

test('retry repeats what failed, also a reload of a list that was complete', async () => {
  const { ask, asked, fail, add } = office(12)
  const list = usePagedList(ask)
  await list.restart()
  fail()
  await list.more()
  expect(list.state.value).toBe('failed')
  await list.retry()
  expect(ids(list)).toEqual(down(12, 1))
  add(13)
  fail()
  await list.reload()
  expect(ids(list)).toEqual(down(12, 1))
  await list.retry()
  expect(ids(list)).toEqual(down(13, 1))
  expect(asked).toEqual(['1×10', '2×10', '2×10', '1×20', '1×20'])
})

test('who wants all rows gets them, though the list is read anew meanwhile, or somebody else wants them, too', async () => {
  const { ask, asked } = office(45)
  const list = usePagedList(ask)
  await list.restart()
  const all = list.readAll().then(() => list.whole.value?.length)
  void list.reload()
  expect(await all).toBe(45)
  await list.restart()
  await Promise.all([list.readAll(), list.readAll(), list.reload()])
  expect(list.whole.value?.length).toBe(45)
  expect(asked.length).toBeLessThan(12)
})

test('a late reply to an older question is dropped, and an office that leaves rows out has an end', async () => {
  const replies: ((ids: number[]) => void)[] = []
  const list = usePagedList(
    () =>
      new Promise<{ code: number; msg: string; data: { records: { id: number }[]; total: number } }>(resolve =>
        replies.push(ids => resolve({ code: 0, msg: '', data: { records: ids.map(id => ({ id })), total: 9 } })),
      ),
  )
  const [first, second] = [list.restart(), list.restart()]
  replies[1]([5, 4])
  replies[0]([1])
  await Promise.all([first, second])
  expect(ids(list)).toEqual([5, 4])
  const more = list.more()
  replies[2]([])
  await more
  expect([ids(list), list.ended.value]).toEqual([[5, 4], true])
})

test('what comes whole is drawn page by page, and not without the names of its codes: a retry asks for both', async () => {
  let isBroken = true
  const names = useReply(async () =>
    isBroken ? Promise.reject(new Error('offline')) : { code: 0, msg: '', data: ['甲'] },
  )
  let asked = 0
  const rows = down(25, 1).map(id => ({ id }))
  const list = usePagedList(
    besides(
      names,
      inPages(async () => (asked++, { code: 0, msg: '', data: rows })),
    ),
  )
  await list.restart()
  expect([list.state.value, ids(list)]).toEqual(['failed', []])
  isBroken = false
  await list.retry()
  expect([names.data.value, ids(list)]).toEqual([['甲'], down(25, 16)])
  await list.more()
  await list.more()
  expect([ids(list), list.ended.value, asked]).toEqual([down(25, 1), true, 2])
})

test('a list that is refused says why; where another try may help, it offers one', async () => {
  const why = async (code: number, msg: string) => {
    const list = usePagedList(async () => ({ code, msg, data: undefined as never }))
    await list.restart()
    return list.why.value
  }
  expect([
    await why(403, '权限不足'),
    await why(500, '服务器内部错误'),
    await why(401, '登录过期，请重新登录'),
  ]).toEqual(['权限不足', true, true])
  const names = useReply(async () => ({ code: 404, msg: '分类不存在', data: undefined }))
  const list = usePagedList(besides(names, async () => ({ code: 0, msg: '', data: { records: [], total: 0 } })))
  await list.restart()
  expect(list.why.value).toBe('分类不存在')
})
