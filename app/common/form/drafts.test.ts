import { expect, test } from 'vitest'
import { retyped } from './drafts'

const [plan, build, show] = ['策划', '装台', '演出'].map((name, at) => ({ id: at + 1, name }))
const renamed = { ...show, name: '首演' }
const added = { id: '', name: '撤台' }
test.each([
  { event: 'nothing', now: [plan, build, show], reads: [plan, renamed, added] },
  { event: 'another row', now: [{ ...plan, status: 2 }, build, show], reads: [{ ...plan, status: 2 }, renamed, added] },
  { event: 'the same row', now: [plan, build, { ...show, name: '公演' }], reads: [plan, { ...show, name: '公演' }, added] },
  { event: 'rows that went and came', now: [plan, { id: 4, name: '彩排' }], reads: [plan, { id: 4, name: '彩排' }, added] },
])('a list that was left half changed keeps what was typed when $event has changed since', ({ now, reads }) => {
  expect(retyped([plan, renamed, added], [plan, build, show], now)).toEqual(reads)
})
