import { expect, test } from 'vitest'
import { type Right, rightOf } from './rights'

test('one function says what somebody may do', () => {
  const [me, you] = [{ id: 1, isManager: false }, 2]
  const own = { ownerId: 1, spaceType: 1, partyBuildingType: -1, members: [1] }
  const shared = { ownerId: 2, spaceType: 2, partyBuildingType: -1, members: [2, 1] }
  const left = { ...shared, members: [2] }
  const party = { ownerId: 0, spaceType: 2, partyBuildingType: 1, members: [] }
  const by = (creatorId: number, ...members: number[]) => ({ creatorId, ...(members.length ? { members } : {}) })
  const table: [right: Right, ...asked: Parameters<typeof rightOf>][] = [
    [3, me, own],
    [0, me, { ...own, ownerId: 2, members: [2] }, [by(2)]],
    [1, me, { ...own, ownerId: 2, members: [2] }, [by(2)], { isShared: true }],
    [2, me, shared],
    [2, me, shared, [by(you)]],
    [3, me, shared, [by(1)]],
    [3, me, { ...shared, ownerId: 1 }, [by(you, you)]],
    [0, me, shared, [by(you, you)]],
    [2, me, shared, [by(you, you, 1)]],
    [3, me, shared, [by(1, 1)]],
    [1, me, shared, [by(you, you)], { isShared: true }],
    [0, me, shared, [by(you, you), by(1)]],
    [0, me, shared, [by(you, you), by(you, you, 1)]],
    [0, me, left, [by(you, you, 1)]],
    [0, me, left, [by(1)]],
    [1, me, party, [by(you)]],
    [3, { id: 1, isManager: true }, party],
  ]
  for (const [at, [right, ...asked]] of table.entries()) expect(rightOf(...asked), `case ${at}`).toBe(right)
})
