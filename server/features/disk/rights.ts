import type { UserId } from '~/model/records/ids'
import { spaceTypes } from '~/model/rules/diskTypes'

/** 0 nothing, 1 read, 2 add inside, 3 own. Whoever reads a file may also take a copy and send it on. */
export type Right = 0 | 1 | 2 | 3

export interface Me {
  id: number
  /** Looks after the files of the party's branches. */
  isManager: boolean
}
interface Place {
  ownerId: UserId
  spaceType: number
  partyBuildingType: number
  members: readonly number[]
}
interface Step {
  creatorId: UserId
  members?: readonly number[]
}

/** What somebody may do with an entry, or with the root of a space. `path`: the folders from the root down, and the entry itself. */
export const rightOf = (
  me: Me,
  space: Place,
  path: readonly Step[] = [],
  { isShared = false }: { isShared?: boolean } = {},
): Right => {
  const isParty = space.partyBuildingType > 0
  if (isParty ? me.isManager : space.ownerId === me.id) return 3
  const isInside = isParty || (space.spaceType === spaceTypes.shared && space.members.includes(me.id))
  const isOpen =
    isInside && path.every(step => !step.members || step.creatorId === me.id || step.members.includes(me.id))
  if (!isOpen) return isShared ? 1 : 0
  return path.at(-1)?.creatorId === me.id ? 3 : isParty ? 1 : 2
}
