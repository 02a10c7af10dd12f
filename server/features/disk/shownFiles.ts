import type { OrganizationId, UserId } from '~/model/records/ids'
import { workplaces } from '../../core/people/whoWorksWhere'
import type { Stored } from '../../core/data/records'
import type { Entry, Disk } from './storedFiles'
import type { Office } from '../../core/office'

/** Files, folders and whoever reads them, as lists show them. */
export const openShownFiles = ({ staff }: Pick<Office, 'staff'>, disk: Disk) => {
  const personOf = (id: number) => ({ name: staff.nameOf(id), avatar: staff.accounts.get(id)?.avatar ?? '' })
  const membersOf = (ids: number[], organizationId: OrganizationId) => {
    const placeOf = workplaces(staff, organizationId, ids)
    return ids.map(id => {
      const { name = '', avatar = '' } = staff.accounts.get(id) ?? {}
      return { memberId: id, memberName: name, memberAvatar: avatar, ...placeOf(id) }
    })
  }
  const fileRow = (entry: Stored<Entry>, userId: UserId) => {
    const { id, name, isDir, parentId, url, size, contentType, createTime, creatorId } = entry
    const creator = personOf(creatorId)
    return {
      id,
      name,
      isDir,
      parentId,
      url,
      size,
      contentType,
      createTime,
      creatorId,
      creatorName: creator.name,
      creatorAvatar: creator.avatar,
      isOwner: disk.right(userId, entry, false) === 3 ? 1 : 0,
      ...(isDir ? { isEmpty: disk.isEmpty(entry) ? 1 : 0 } : {}),
    }
  }
  return { personOf, membersOf, fileRow }
}
export type ShownFiles = ReturnType<typeof openShownFiles>
