import type { Id } from '~/model/api/service'
import type { EmployeeRecord } from '~/model/records/people'
import type { Whole } from '~/app/common/lists/whole'

/** A chosen member, with what the caller already held about them. */
export interface PickedMember extends Partial<EmployeeRecord> {
  memberId: Id
  memberName?: string
  memberAvatar?: string
  /** 2 may read. */
  permission?: number
  forward?: number
  type?: number
}

const same = (one: Id | undefined, other: Id | undefined) => String(one) === String(other)
export const isPicked = (picked: PickedMember[], { userId }: EmployeeRecord) =>
  picked.some(({ memberId }) => same(memberId, userId))

const enter = (person: EmployeeRecord, forwards: boolean): PickedMember => ({
  ...person,
  memberId: person.userId,
  permission: 2,
  ...(forwards ? { forward: 1 } : {}),
})

/** The owner stays in whatever happens. */
export const toggleMember = (
  picked: PickedMember[],
  person: EmployeeRecord,
  { ownerId, forwards = false }: { ownerId: Id; forwards?: boolean },
) => {
  if (same(person.userId, ownerId)) return picked
  return isPicked(picked, person)
    ? picked.filter(({ memberId }) => !same(memberId, person.userId))
    : [...picked, enter(person, forwards)]
}

/** Members beyond these rows, and what known ones may do, stay as they are. */
export const toggleAll = (
  picked: PickedMember[],
  rows: Whole<EmployeeRecord>,
  { ownerId, forwards = false }: { ownerId: Id; forwards?: boolean },
) => {
  const known = new Set(picked.map(({ memberId }) => String(memberId)))
  const missing = rows.filter(({ userId }) => !known.has(String(userId)) && !same(userId, ownerId))
  if (missing.length) return [...picked, ...missing.map(person => enter(person, forwards))]
  const shown = new Set(rows.map(({ userId }) => String(userId)))
  return picked.filter(({ memberId }) => same(memberId, ownerId) || !shown.has(String(memberId)))
}
