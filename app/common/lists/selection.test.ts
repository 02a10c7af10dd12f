import { computed, effectScope, nextTick, ref, shallowRef } from 'vue'
import { expect, test, vi } from 'vitest'

const ticked = shallowRef<unknown[]>([])
vi.mock('~/app/frame/pageEvents', () => ({ useKept: () => ticked }))
const { usePagedList } = await import('./pagedList')
const { useSelection } = await import('./selection')
vi.mock('~/app/common/showReply', () => ({ showRefusal: () => false }))

const office = (length: number) => {
  const rows = Array.from({ length }, (_, at) => ({ id: at + 1 }))
  return vi.fn(({ pageNumber, pageSize }: Record<string, number>) =>
    Promise.resolve({
      code: 0,
      msg: '',
      data: { records: rows.slice((pageNumber - 1) * pageSize, pageNumber * pageSize), total: rows.length },
    }),
  )
}

test('what was ticked further down is ticked again after a reload: the list reads on until it is there, or has gone', async () => {
  const ask = office(50)
  const scope = effectScope()
  const open = (ids: number[]) => {
    ticked.value = ids
    const list = usePagedList<{ id: number }>(ask)
    return { list, selection: useSelection(list) }
  }
  await scope.run(async () => {
    const { list, selection } = open([2, 25])
    await list.reload()
    await vi.waitFor(() => expect(selection.rows.value).toEqual([{ id: 2 }, { id: 25 }]))
    expect(list.items.value.length).toBe(40)
  })
  await scope.run(async () => {
    const { list } = open([2, 99])
    await list.reload()
    await vi.waitFor(() => expect(ticked.value).toEqual([2]))
    expect(list.ended.value).toBe(true)
  })
  scope.stop()
})

test('a ticked row that a colleague has removed makes no phone walk through thousands by tens', async () => {
  const ask = office(5000)
  ticked.value = [2, 5001]
  const scope = effectScope()
  await scope.run(async () => {
    const list = usePagedList<{ id: number }>(ask)
    useSelection(list)
    await list.reload()
    await vi.waitFor(() => expect(ticked.value).toEqual([2]), 5000)
  })
  expect(ask.mock.calls.length).toBeLessThan(40)
  scope.stop()
})

test('contacts that are still on their way drop nobody', async () => {
  const items = shallowRef<{ id: number }[]>([])
  const ended = ref(false)
  ticked.value = [7]
  const scope = effectScope()
  const { rows } = scope.run(() => useSelection({ items, ended: computed(() => ended.value) }))!
  items.value = [{ id: 1 }]
  await nextTick()
  items.value = [{ id: 1 }, { id: 7 }]
  await nextTick()
  expect(rows.value).toEqual([{ id: 7 }])
  items.value = [{ id: 1 }]
  ended.value = true
  await nextTick()
  expect(ticked.value).toEqual([])
  scope.stop()
})
