import { expect, test } from 'vitest'
import type { WireUser } from '~/model/im/wire'
import { quickest } from '~/tests/quickest'
import { createBorrowedNames } from './borrowedNames'

const names = {
  boss: '王建国',
  own: '李明',
  gone: '赵六',
  latin: 'Anna Berg',
  numbered: '13800000001',
  short: '王伟',
}
const known = {
  users: new Map(Object.entries(names).map(([uid, displayName]) => [uid, { uid, displayName } as WireUser])),
  friends: ['boss', 'own', 'latin', 'numbered', 'short'],
}

test.each([
  ['王建国', true],
  [' 王-建 国！ ', true],
  ['王建国2', true],
  ['王建国（总经理）', true],
  ['【王建国】', true],
  ['王\u200b建国👑', true],
  ['ＡＮＮＡ berg', true],
  ['王建国董事长', true],
  ['王建国的秘书', true],
  ['王建国', true, '王建'],
  ['王建国董事长', true, '王建'],
  // Somebody's own name, with or without their task, and what people call each other.
  ['李明', false],
  ['李明（财务）', false],
  ['李明（王建国秘书）', false],
  ['王伟强', false, '王伟强'],
  ['王伟强的手机', false, '王伟强'],
  ['建国', false],
  ['王总', false],
  ['赵六', false],
  ['123', false],
  ['', false],
])('in a group "%s" is the name of another colleague: %s', (alias, isBorrowed, displayName = '李明') => {
  expect(createBorrowedNames(known).isBorrowed(alias, { displayName })).toBe(isBorrowed)
})

test('whoever is renamed or joins is known by their new name', () => {
  const { users, friends } = known
  const own = { displayName: '李明' }
  const now = { users: new Map(users), friends }
  const borrowedNames = createBorrowedNames(now)
  expect(['王总', '赵六'].map(alias => borrowedNames.isBorrowed(alias, own))).toEqual([false, false])
  now.users.set('boss', { ...users.get('boss')!, displayName: '王总' })
  borrowedNames.forget()
  expect(borrowedNames.isBorrowed('王总', own)).toBe(true)
  now.friends = [...friends, 'gone']
  expect(borrowedNames.isBorrowed('赵六', own)).toBe(true)
})

test('to know it of a hundred members takes less than to read the names of all colleagues once', () => {
  const signs = Array.from({ length: 5000 }, (_, at) => String.fromCharCode(0x4e00 + at))
  const users = new Map(signs.map(uid => [uid, { uid, displayName: `王${uid}国` } as WireUser]))
  const borrowedNames = createBorrowedNames({ users, friends: signs })
  const ask = () => borrowedNames.isBorrowed('售票组的小李', { displayName: '李明' })
  const members = quickest(() => Array.from({ length: 100 }, ask))
  const all = quickest(() => (borrowedNames.forget(), ask()))
  expect(members).toBeLessThan(all)
})
