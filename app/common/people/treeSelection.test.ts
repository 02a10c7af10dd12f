import { expect, test } from 'vitest'
import type { AddressBookNode } from '~/model/records/people'
import { holdsAll, toggled, withAll, without } from './treeSelection'

const li: AddressBookNode = { id: 21, type: 4, name: '李' }
const wang: AddressBookNode = { id: 22, type: 4, name: '王' }
const zhao: AddressBookNode = { id: 23, type: 4, name: '赵' }
const team: AddressBookNode = { id: 11, type: 3, name: '组', children: [li, zhao] }
const sales: AddressBookNode = { id: 10, type: 3, name: '销售', children: [team, wang] }
const other: AddressBookNode = { id: 99, type: 4, name: '钱' }

test('a ticked department holds everybody below it, once; a second tap takes all out', () => {
  const picked = toggled(toggled([li], wang, false), sales, false)
  expect(picked).toEqual([sales])
  expect(holdsAll(picked, [li, wang, team])).toBe(true)
  expect(toggled(picked, sales, false)).toEqual([])
})

test('whoever is left out of a ticked department leaves the others in', () => {
  expect(toggled([other, sales], li, false)).toEqual([other, zhao, wang])
  expect(toggled([sales], team, false)).toEqual([wang])
})

test('a single pick takes the place of the one before', () => {
  expect(toggled([li], wang, true)).toEqual([wang])
  expect(toggled([wang], wang, true)).toEqual([])
})

test('a level is added and taken out without touching picks made elsewhere', () => {
  const all = withAll([other, wang], [team, wang])
  expect(all).toEqual([other, wang, team])
  expect(without(all, [team, wang])).toEqual([other])
})
