import type { OrganizationId, UserId } from '~/model/records/ids'
import { noticeTypes } from '~/model/rules/noticeTypes'
import { workplaces } from '../../core/people/whoWorksWhere'
import type { Stored } from '../../core/data/records'
import { diskTypes } from '~/model/rules/diskTypes'
import type { Entry, Disk, Space } from './storedFiles'
import type { Office } from '../../core/office'

/** Files, folders and whoever reads them, as lists and notices show them. */
export const openShownFiles = ({ staff, notices }: Pick<Office, 'staff' | 'notices'>, disk: Disk) => {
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
  const isAlbum = ({ diskType }: Pick<Space, 'diskType'>) => diskType === diskTypes.album
  const spoken = (space: Pick<Space, 'diskType' | 'name'>) => `共享${isAlbum(space) ? '相册' : '空间'}“${space.name}”`
  /** Leads to the spaces or albums, or to what colleagues have shared. */
  const tell = (
    userIds: UserId[],
    organizationId: OrganizationId,
    name: string,
    opens: { isShare?: boolean; isAlbum?: boolean } = {},
  ) =>
    notices.send(userIds, {
      typeCode: 'NOTICE',
      approvalType: noticeTypes.space,
      name,
      asks: false,
      organizationId,
      params: { ...opens, createTime: Date.now() },
    })
  return { personOf, membersOf, fileRow, isAlbum, spoken, tell }
}
export type ShownFiles = ReturnType<typeof openShownFiles>
