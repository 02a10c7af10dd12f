/*
 * Turns the groups of a stored member declaration into the values that their form edits, with each
 * person in the shape of the people picker.
 */
import type { Id } from '~/model/api/service'
import type { PmGroupPerson, PmMemberDeclaration } from '~/model/records/projects'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import type { Picked } from '~/app/common/people/pickerPages'

/** Groups as their form holds them. */
export type Person = Picked & { id: Id; organizationId?: Id | null; personnelId?: Id }
export interface Group {
  id?: Id
  name: string
  duty: string
  leader?: Person
  members: Person[]
}
/**
 * The id changes its meaning here: the user's id becomes id, and the id of the stored row moves to
 * personnelId.
 */
const personOf = ({ id, userId, userName, userAvatar, userOrganizationId, ...place }: PmGroupPerson): Person => ({
  ...place,
  id: userId,
  name: userName,
  avatar: userAvatar,
  organizationId: userOrganizationId,
  personnelId: id,
  type: nodeTypes.person,
})
/**
 * A function, so that no two groups share a members array.
 */
export const empty = (): Group => ({ name: '', duty: '', members: [] })
/**
 * Only the first leader is kept; an empty list leaves leader undefined.
 */
export const groupsOf = (record: PmMemberDeclaration): Group[] =>
  record.memberGroups.map(({ id, name, duty, groupLeaders, groupMembers }) => ({
    id,
    name,
    duty,
    leader: groupLeaders[0] && personOf(groupLeaders[0]),
    members: groupMembers.map(personOf),
  }))
