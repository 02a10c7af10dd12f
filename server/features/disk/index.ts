import { cloudDiskApi } from '~/model/api'
import { diskBodies } from '~/model/bodies/disk'
import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import { getDate } from '~/model/rules/dates'
import { mergeChanges } from '~/model/rules/mergeChanges'
import { branches } from '~/model/rules/partyBranches'
import { noticeTypes } from '~/model/rules/noticeTypes'
import { diskTypes, spaceTypes } from '~/model/rules/diskTypes'
import type { FeatureContext } from '../../core/featureContext'
import { daysAt } from '../../core/jobs/scheduledJobs'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { workplaces } from '../../core/people/peopleAt'
import type { Stored } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import { furnishDisk } from './demo'
import { codes, type Entry, openDisk, type Share, type Space } from './filesAndFolders'

/** The most that a cover shows. */
const cover = 4
/** Every search of a member goes through all of theirs. */
const mostOwned = 500
/** Leads to the disk. */

/** Files of one's own, of shared spaces and albums, and of the party's branches. */
export default ({ office, serve }: FeatureContext) => {
  const { staff, files, scheduledJobs, notices } = office
  const disk = openDisk(office)
  const { spaces, entries, shares } = disk

  for (const code of codes) {
    files.guarded.add(code)
    // Until it has a place, it is for whoever has sent it.
    files.doors[code] = ({ id, userId: sender }, userId) => {
      const places = entries.find({ attachmentId: id })
      return places.length ? places.some(entry => disk.right(userId, entry) > 0) : sender === userId
    }
  }
  staff.whenLeaving('spaces and shared files', place => {
    for (const [heir, names] of disk.leave(place)) {
      const some = names.slice(-3).map(name => `“${name}”`)
      const name = `${personOf(place.userId).name}已离职，共享空间${some.join('、')}${names.length > some.length ? `等${names.length}个` : ''}由您接管`
      notices.send([heir], {
        typeCode: 'NOTICE',
        approvalType: noticeTypes.space,
        name,
        organizationId: place.organizationId,
        params: { createTime: Date.now() },
      })
    }
  })
  scheduledJobs.at('removed disk files', { ends: true, run: span => !!daysAt('03:00', span).length && disk.tidy() })

  const personOf = (id: number) => {
    const { name = '', avatar = '' } = staff.accounts.get(id) ?? {}
    return { name, avatar }
  }
  const membersOf = (ids: number[], organizationId: OrganizationId) => {
    const placeOf = workplaces(staff, organizationId, ids)
    return ids.map(id => {
      const { name, avatar } = personOf(id)
      return { memberId: id, memberName: name, memberAvatar: avatar, ...placeOf(id) }
    })
  }

  const spaceRow = ({ id, name, diskType, spaceType, partyBuildingType }: Stored<Space>, right: number) => ({
    id,
    name,
    diskType,
    spaceType,
    partyBuildingType,
    isOwner: right === 3 ? 1 : 0,
  })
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
  const shareRow = ({ id, entryId, userId, createTime }: Stored<Share>) => {
    const { name, url, size, contentType } = entries.get(entryId)!
    const { name: creatorName, avatar: creatorAvatar } = personOf(userId)
    return { id, name, url, size, contentType, createTime, creatorName, creatorAvatar }
  }

  /** Made when it is first asked for. */
  const ownSpace = (userId: UserId, organizationId: OrganizationId) =>
    spaces.first({ ownerId: userId, spaceType: spaceTypes.own }) ??
    spaces.add({
      name: '我的空间',
      diskType: diskTypes.files,
      spaceType: spaceTypes.own,
      partyBuildingType: -1,
      organizationId,
      ownerId: userId,
      members: [userId],
    })
  const branchSpace = (partyBuildingType: number, organizationId: OrganizationId) =>
    spaces.first({ organizationId, partyBuildingType }) ??
    spaces.add({
      name: branches[partyBuildingType]?.name ?? refuse('空间不存在或已解散'),
      diskType: diskTypes.files,
      spaceType: spaceTypes.shared,
      partyBuildingType,
      organizationId,
      ownerId: 0,
      members: [],
    })
  const spacesOf = (userId: UserId) => [
    ...spaces.find({ members: { has: userId }, spaceType: spaceTypes.shared, removed: null }),
    ...spaces.find({ ownerId: userId, spaceType: spaceTypes.own }),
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
      ? disk.search(
          user.id,
          space ? [space] : spacesOf(user.id).filter(({ diskType }) => diskType === diskTypes.files),
          name ?? '',
          query,
        )
      : disk.inside(user.id, space, parentId, query)
    return {
      records: records.map(entry => ({
        ...fileRow(entry, user.id),
        ...(isSearch ? { cloudDiskName: spaces.get(entry.spaceId)!.name } : {}),
      })),
      total,
    }
  }

  type Member = { id: number; name: string }
  const checkColleagues = ({ user }: Pick<Asked, 'user'>, added: Member[]) => {
    const isColleague = staff.colleagues(user.id)
    const stranger = added.find(({ id }) => !isColleague(id))
    if (stranger) refuse(`${stranger.name || '所选人员'}已不在组织机构中，请重新选择`)
  }
  const idsOf = (members: Member[]) => [...new Set(members.map(({ id }) => id))]
  /** Who is to be on a list once this choice counts: whom others have added or removed meanwhile stays so. */
  const wantedOf = ({ members, opened }: { members: Member[]; opened?: number[] }, now: number[]) =>
    mergeChanges({ ids: now }, { ids: idsOf(members) }, { ids: opened ?? now }).changes.ids ?? now

  serve(cloudDiskApi, diskBodies, {
    createShareSpace({ body, user, here, belongs }) {
      const organizationId = body.organizationId ? belongs(body.organizationId) : here()
      if (spaces.count({ ownerId: user.id, spaceType: spaceTypes.shared, removed: null }) >= mostOwned)
        refuse(`每人最多创建${mostOwned}个共享空间和相册`)
      spaces.add({
        name: body.name,
        diskType: body.diskType ?? 1,
        spaceType: spaceTypes.shared,
        partyBuildingType: -1,
        organizationId,
        ownerId: user.id,
        members: [user.id],
      })
      return done('创建成功')
    },
    putShareSpace({ params, user, changes }) {
      const space = disk.space(user.id, params.id, 2)
      const { name = space.name } = changes(space)
      spaces.change(space.id, { name })
      return done('修改成功')
    },
    delShareSpace({ params, user }) {
      const space = disk.space(user.id, params.id, 3)
      if (space.spaceType === spaceTypes.own || space.partyBuildingType > 0) refuse('该空间不能解散')
      disk.dissolve(space)
      return done('解散成功')
    },
    getSpaceDetail({ params, user }) {
      const space = disk.space(user.id, params.id)
      return {
        ...spaceRow(space, disk.rightIn(user.id, space)),
        ownerId: space.ownerId,
        members: membersOf(space.members, space.organizationId),
        fileQuantity: disk.filesIn(space),
      }
    },
    membereExit: {
      writes: true,
      run({ params, user }) {
        const space = disk.space(user.id, params.id)
        if (space.ownerId === user.id) refuse('您是空间所有者，请解散空间')
        disk.expel(space, [user.id])
        return done('退出成功')
      },
    },
    setSpaceMember(asked) {
      const { params, body, user } = asked
      const space = disk.space(user.id, params.id, 2)
      if (space.spaceType === spaceTypes.own || space.partyBuildingType > 0) refuse('该空间无需设置成员')
      const wanted = wantedOf(body, space.members)
      const gone = space.members.filter(id => id !== space.ownerId && !wanted.includes(id))
      if (gone.length && space.ownerId !== user.id) refuse('只有空间所有者可以移除成员')
      const added = wanted.filter(id => !space.members.includes(id))
      checkColleagues(
        asked,
        body.members.filter(({ id }) => added.includes(id)),
      )
      // In the order in which they came.
      disk.expel(spaces.change(space.id, { members: [...space.members, ...added] }), gone)
      return done('设置成功')
    },

    getSpaceList({ query, user }) {
      const { records, total } = spaces.page(
        query,
        {
          members: { has: user.id },
          spaceType: spaceTypes.shared,
          diskType: query.diskType ?? 1,
          partyBuildingType: -1,
          removed: null,
        },
        '-id',
      )
      const pictures = (space: Stored<Space>) =>
        disk.inside(user.id, space, -1, { pageSize: cover }).records.map(entry => fileRow(entry, user.id))
      return {
        records: records.map(space => ({
          ...spaceRow(space, disk.rightIn(user.id, space)),
          ...(space.diskType === diskTypes.album ? { files: pictures(space) } : {}),
        })),
        total,
      }
    },
    getSpaceListMe: {
      writes: true,
      run: ({ user, here }) => ({ records: [spaceRow(ownSpace(user.id, here()), 3)], total: 1 }),
    },
    getSpaceListParty: {
      writes: true,
      run({ query, user, here }: Asked<unknown, { partyBuildingType?: number }>) {
        const space = branchSpace(query.partyBuildingType ?? 1, here())
        return { records: [spaceRow(space, disk.rightIn(user.id, space))], total: 1 }
      },
    },

    addSpaceFile({ body, user }) {
      const space = disk.space(user.id, body.cloudDiskId)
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
      return {
        ...fileRow(entry, user.id),
        ownerId: entry.creatorId,
        members: membersOf(readersOf(entry), spaces.get(entry.spaceId)!.organizationId),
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
        disk.endShares(entry.spaceId, gone)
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

    fileShare(asked) {
      const { body, user, here, belongs } = asked
      const entry = disk.entry(user.id, body.cloudDiskFileId)
      if (entry.isDir) refuse('文件夹不能转发')
      const members = idsOf(body.members).filter(id => id !== user.id)
      if (!members.length) refuse('请选择人员')
      checkColleagues(asked, body.members)
      shares.add({
        entryId: entry.id,
        userId: user.id,
        organizationId: body.organizationId ? belongs(body.organizationId) : here(),
        createTime: getDate(),
        members,
        readTimes: {},
        isCancel: 0,
      })
      return done('转发成功')
    },
    getfileShareListMe({ query, user }) {
      const { records, total } = shares.page(query, { userId: user.id, isCancel: 0 }, '-id')
      return { records: records.map(shareRow), total }
    },
    getfileShareListMemberMe({ query, user }) {
      const { records, total } = shares.page(query, { members: { has: user.id }, isCancel: 0 }, '-id')
      return { records: records.map(shareRow), total }
    },
    getfileShareMeDateil({ params, user }) {
      const { members, readTimes, organizationId } = ownShare(user.id, params.id)
      const readers = members.filter(id => readTimes[id])
      return {
        readQuantity: readers.length,
        noReadQuantity: members.length - readers.length,
        memberDetails: membersOf(members, organizationId).map(member => ({
          ...member,
          updateTime: readTimes[member.memberId] ?? '',
        })),
      }
    },
    readfileShare({ params, user }) {
      const share = shares.get(params.id)
      if (!share || share.isCancel || !share.members.includes(user.id)) return refuse('分享已关闭')
      if (!share.readTimes[user.id])
        shares.change(share.id, { readTimes: { ...share.readTimes, [user.id]: getDate() } })
    },
    cancelfileShare({ params, user }) {
      shares.change(ownShare(user.id, params.id).id, { isCancel: 1 })
      return done('关闭成功')
    },
  })

  const ownShare = (userId: UserId, id: GivenId) => {
    const share = shares.get(id)
    return share?.userId === userId ? share : refuse('分享不存在')
  }
  /** Who reads everything in the space of an entry. */
  const insideOf = ({ spaceId }: Stored<Entry>) => {
    const { partyBuildingType, organizationId, members } = spaces.get(spaceId)!
    return partyBuildingType > 0 ? staff.people(organizationId).map(({ userId }) => userId) : members
  }
  /** Who has left the space reads it no more, whatever the entry still says. */
  const readersOf = (entry: Stored<Entry>) => insideOf(entry).filter(id => !entry.members || entry.members.includes(id))

  office.demo.scenes.disk = () => furnishDisk(office, disk)
}
