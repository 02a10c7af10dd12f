import { cloudDiskApi } from '~/model/api'
import { diskBodies } from '~/model/bodies/disk'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { diskTypes, spaceTypes } from '~/model/rules/diskTypes'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import type { Stored } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import type { Space, Disk } from './storedFiles'
import { checkColleagues, wantedOf } from './chosenMembers'
import type { ShownFiles } from './shownFiles'

/** The most that a cover shows. */
const cover = 4
/** Every search of a member goes through all of theirs. */
const mostOwned = 500

/** Somebody's own space, shared ones, albums, and those of the party's branches: made, named, joined and left. */
export const serveSpaces = (
  { office: { staff }, serve }: FeatureContext,
  disk: Disk,
  { personOf, membersOf, fileRow, isAlbum, spoken, tell }: ShownFiles,
) => {
  const { spaces } = disk
  const spaceRow = ({ id, name, diskType, spaceType, partyBuildingType }: Stored<Space>, right: number) => ({
    id,
    name,
    diskType,
    spaceType,
    partyBuildingType,
    isOwner: right === 3 ? 1 : 0,
  })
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
      const others = space.members.filter(id => id !== user.id && disk.rightIn(id, space))
      disk.dissolve(user.id, space)
      tell(others, space.organizationId, `${personOf(user.id).name}解散了${spoken(space)}`, { isAlbum: isAlbum(space) })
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
        staff,
        asked,
        body.members.filter(({ id }) => added.includes(id)),
      )
      // In the order in which they came.
      disk.expel(spaces.change(space.id, { members: [...space.members, ...added] }), gone)
      return done('设置成功')
    },

    getSpaceList({ query, user }) {
      const where = {
        members: { has: user.id },
        spaceType: spaceTypes.shared,
        diskType: query.diskType ?? 1,
        partyBuildingType: -1,
        removed: null,
      }
      // Until midnight they stand in those of a company that they have left today.
      const gone = staff.held(user.id).length ? spaces.find(where).filter(it => !disk.rightIn(user.id, it)) : []
      const { records, total } = spaces.page(query, { ...where, id: { but: gone.map(({ id }) => id) } }, '-id')
      const pictures = (space: Stored<Space>) =>
        disk.inside(user.id, space, -1, { pageSize: cover }).records.map(entry => fileRow(entry, user.id))
      return {
        records: records.map(space => ({
          ...spaceRow(space, disk.rightIn(user.id, space)),
          organizationName: staff.companyFor(user.id, space.organizationId),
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
        const space = disk.branchSpace(query.partyBuildingType ?? 1, here())
        return { records: [spaceRow(space, disk.rightIn(user.id, space))], total: 1 }
      },
    },
  })
}
