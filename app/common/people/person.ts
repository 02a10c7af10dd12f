import type { Id } from '~/model/api/service'

/** People reach a page as nodes of the address book, as members and as creators of something. */
export interface Person {
  id?: Id
  userId?: Id
  memberId?: Id
  type?: number
  name?: string
  memberName?: string
  creatorName?: string
  avatar?: string
  memberAvatar?: string
  creatorAvatar?: string
  departmentName?: string
  hasLeft?: boolean
}

export const personOf = (it: Person) => ({
  id: it.memberId ?? it.userId ?? it.id,
  name: it.name ?? it.memberName ?? it.creatorName ?? '',
  avatar: it.avatar ?? it.memberAvatar ?? it.creatorAvatar ?? '',
  isDepartment: it.type === 3,
})
