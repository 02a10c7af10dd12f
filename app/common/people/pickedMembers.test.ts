import { expect, test } from 'vitest'
import { asWhole } from '~/app/common/lists/whole'
import type { EmployeeRecord } from '~/model/records/people'
import { toggleAll, toggleMember, type PickedMember } from './pickedMembers'

const person = (userId: number) => ({ userId, name: `员工${userId}` }) as EmployeeRecord
const ids = (picked: PickedMember[]) => picked.map(({ memberId }) => Number(memberId))
const owner: PickedMember = { memberId: '1', memberName: '空间主人', permission: 1 }
const editor: PickedMember = { memberId: 2, memberName: '编辑', permission: 3 }

test('choosing all adds who is missing and keeps what members may do', () => {
  const all = toggleAll([owner, editor], asWhole([person(1), person(2), person(3)]), { ownerId: 1 })
  expect(ids(all)).toEqual([1, 2, 3])
  expect(all.map(({ permission }) => permission)).toEqual([1, 3, 2])
})

test('taking all back spares the owner and members that the search hides', () => {
  const picked = [owner, editor, { memberId: 3 }, { memberId: 9 }]
  expect(ids(toggleAll(picked, asWhole([person(1), person(2), person(3)]), { ownerId: 1 }))).toEqual([1, 9])
})

test('a tap never moves the owner', () => {
  expect(toggleMember([owner], person(1), { ownerId: 1 })).toEqual([owner])
  expect(ids(toggleMember([owner, editor], person(2), { ownerId: 1 }))).toEqual([1])
})
