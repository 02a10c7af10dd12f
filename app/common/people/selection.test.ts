import { expect, test } from 'vitest'
import type { AddressBookNode } from '~/model/records/people'
import { toggled, withAll, without } from './selection'

const li: AddressBookNode = { id: 21, type: 4, name: '李' }
const wang: AddressBookNode = { id: 22, type: 4, name: '王' }
const team: AddressBookNode = { id: 11, type: 3, name: '组', children: [li] }
const sales: AddressBookNode = { id: 10, type: 3, name: '销售', children: [team, wang] }

test('a second tap takes a department out with everything picked below it', () => {
  const picked = toggled(toggled([li], wang, false), sales, false)
  expect(picked).toEqual([li, wang, sales])
  expect(toggled(picked, sales, false)).toEqual([])
})

test('a single pick takes the place of the one before', () => {
  expect(toggled([li], wang, true)).toEqual([wang])
  expect(toggled([wang], wang, true)).toEqual([])
})

test('a level is added and taken out without touching picks made elsewhere', () => {
  const other: AddressBookNode = { id: 99, type: 4, name: '赵' }
  const all = withAll([other, wang], [team, wang])
  expect(all).toEqual([other, wang, team])
  expect(without(all, [team, wang])).toEqual([other])
})
