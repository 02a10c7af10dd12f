import { cloudDiskApi } from '~/model/api'
import { diskBodies } from '~/model/bodies/disk'
import type { UserId } from '~/model/records/ids'
import { diskTypes, spaceTypes } from '~/model/rules/diskTypes'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import type { Stored } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import { codes, type Entry, type Disk } from './storedFiles'
import { wantedOf } from './chosenMembers'
import type { ShownFiles } from './shownFiles'

/** In bytes of the day's measure: one press makes hundreds, and everybody waits while another removes them all. */
const eachEntry = 2000

/** What lies in spaces: found, added, renamed, removed, and who may read it. */
export const serveFiles = (
  { office: { staff, files, accountLimits }, serve }: FeatureContext,
  disk: Disk,
  { membersOf, fileRow }: ShownFiles,
) => {
  const { spaces, entries } = disk
  const { files: diskType } = diskTypes
  /** Anybody may put everybody into hundreds of them. */
  const spacesOf = (userId: UserId) => [
    ...spaces.ids({ members: { has: userId }, spaceType: spaceTypes.shared, diskType, removed: null }),
    ...spaces.ids({ ownerId: userId, spaceType: spaceTypes.own, diskType }),
  ]
  type Query = {
    cloudDiskId?: number
    parentId?: number
    name?: string
    isDir?: number
    pageNumber?: string
    pageSize?: string
  }
  const list = ({ query, user }: { query: Query; user: { id: number } }) => {
    const { cloudDiskId, parentId = -1, name, isDir } = query
    const space = cloudDiskId ? disk.space(user.id, cloudDiskId) : undefined
    // Whoever asks for files alone wants them from all folders, also without a word.
    const isSearch = !!name || !space || isDir === 0
    const { records, total } = isSearch
      ? disk.search(user.id, space ? [space.id] : spacesOf(user.id), name ?? '', query)
      : disk.inside(user.id, space, parentId, query)
    return {
      records: records.map(entry => ({
        ...fileRow(entry, user.id),
        ...(isSearch ? { cloudDiskName: spaces.get(entry.spaceId)!.name } : {}),
      })),
      total,
    }
  }
  /** Who reads everything in the space of an entry. */
  const insideOf = ({ spaceId }: Stored<Entry>) => {
    const { partyBuildingType, organizationId, members } = spaces.get(spaceId)!
    return partyBuildingType > 0 ? staff.people(organizationId).map(({ userId }) => userId) : members
  }
  /** Who has left the space reads it no more, whatever the entry still says. */
  const readersOf = (entry: Stored<Entry>) => insideOf(entry).filter(id => !entry.members || entry.members.includes(id))

  serve(cloudDiskApi, diskBodies, {
    addSpaceFile({ body, user }) {
      const space = disk.space(user.id, body.cloudDiskId)
      accountLimits.writes(user.id, body.files.length * eachEntry)
      for (const { id, attachmentId, name, parentId = -1, isDir } of body.files) {
        if (isDir) {
          if (!name) refuse('名称不能为空')
          disk.addFolder(user.id, space, parentId, { name })
          continue
        }
        const file = files.attachments.get(attachmentId ?? id)
        if (file?.userId !== user.id || !codes.includes(file.bizCode)) return refuse('附件不存在，请重新上传')
        if (space.diskType === diskTypes.album && !file.contentType.startsWith('image/')) refuse('相册只能上传图片')
        disk.addFile(user.id, space, parentId, { file, name })
      }
      return done(body.files.some(({ isDir }) => isDir) ? '创建成功' : '上传成功')
    },
    getSpaceFileListMe: list,
    getSpaceFileListParty: list,
    getSpaceFileListMeOwner: list,
    putSpaceFile({ params, user, changes }) {
      const entry = disk.entry(user.id, params.id, 3)
      disk.rename(entry, changes(entry))
      return done('修改成功')
    },

    getSpaceFileDetail({ params, user }) {
      const entry = disk.entry(user.id, params.id)
      const { organizationId, partyBuildingType, members } = spaces.get(entry.spaceId)!
      return {
        ...fileRow(entry, user.id),
        ownerId: entry.creatorId,
        members: membersOf(readersOf(entry), organizationId),
        ...(partyBuildingType > 0 ? {} : { spaceMembers: membersOf(members, organizationId) }),
      }
    },
    setSpaceFileMember({ params, body, user }) {
      const entry = disk.entry(user.id, params.id, 3)
      const inside = insideOf(entry)
      const readers = readersOf(entry)
      const wanted = wantedOf(body, readers)
      const added = wanted.filter(id => !readers.includes(id))
      const outsider = body.members.find(({ id }) => added.includes(id) && !inside.includes(id))
      if (outsider) refuse(`${outsider.name || '所选人员'}不是空间成员，请使用转发`)
      const gone = readers.filter(id => !wanted.includes(id))
      if (added.length || gone.length) {
        const members = [...new Set([entry.creatorId, ...wanted])]
        // Once the last one left out is named nobody is, neither who joins later.
        const isOpen = !!added.length && inside.every(id => members.includes(id))
        entries.change(entry.id, { members: isOpen ? undefined : members, isClosed: isOpen ? undefined : 1 })
      }
      return done('设置成功')
    },
    delSpaceFile({ params, user }) {
      disk.remove(user.id, disk.entry(user.id, params.id, 3))
      return done('移除成功')
    },
    delSpaceFileALL({ body, user }) {
      const there = body.ids.flatMap(id => entries.get(id) ?? []).filter(({ removed }) => !removed)
      if (there.some(entry => disk.right(user.id, entry, false) < 3)) refuse('只能删除自己上传的图片')
      for (const entry of there) disk.remove(user.id, entry)
      return done('删除成功')
    },
  })
}
