import { cloudDiskApi } from '~/model/api'
import { diskBodies } from '~/model/bodies/disk'
import type { GivenId, UserId } from '~/model/records/ids'
import { nowText } from '~/model/rules/dates'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import type { Stored } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import type { Share, Disk } from './storedFiles'
import { checkColleagues, idsOf } from './chosenMembers'
import type { ShownFiles } from './shownFiles'

/** Files that people give to colleagues, and who has read them. */
export const serveShares = (
  { office: { staff }, serve }: FeatureContext,
  disk: Disk,
  { personOf, membersOf, tell }: ShownFiles,
) => {
  const { entries, shares } = disk
  const shareRow = ({ id, entryId, userId, createTime }: Stored<Share>) => {
    const { name, url, size, contentType } = entries.get(entryId)!
    const { name: creatorName, avatar: creatorAvatar } = personOf(userId)
    return { id, name, url, size, contentType, createTime, creatorName, creatorAvatar }
  }
  const ownShare = (userId: UserId, id: GivenId) => {
    const share = shares.get(id)
    return share?.userId === userId ? share : refuse('分享不存在')
  }

  serve(cloudDiskApi, diskBodies, {
    fileShare(asked) {
      const { body, user, here, belongs } = asked
      const entry = disk.entry(user.id, body.cloudDiskFileId)
      if (entry.isDir) refuse('文件夹不能转发')
      const members = idsOf(body.members).filter(id => id !== user.id)
      if (!members.length) refuse('请选择人员')
      checkColleagues(staff, asked, body.members)
      const organizationId = body.organizationId ? belongs(body.organizationId) : here()
      shares.add({
        entryId: entry.id,
        userId: user.id,
        organizationId,
        createTime: nowText(),
        members,
        readTimes: {},
        isCancel: 0,
      })
      tell(members, organizationId, `${personOf(user.id).name}向您分享了“${entry.name}”`, { isShare: true })
      return done('转发成功')
    },
    getfileShareListMe({ query, user }) {
      const { records, total } = shares.page(query, disk.openShares({ userId: user.id }), '-id')
      return { records: records.map(shareRow), total }
    },
    getfileShareListMemberMe({ query, user }) {
      const { records, total } = shares.page(query, disk.openShares({ members: { has: user.id } }), '-id')
      return { records: records.map(shareRow), total }
    },
    getfileShareMeDateil({ params, user }) {
      const { members, readTimes, organizationId } = ownShare(user.id, params.id)
      const readers = members.filter(id => readTimes[id])
      return {
        readQuantity: readers.length,
        noReadQuantity: members.length - readers.length,
        // Whoever has left may still close it, but reads nothing of their former colleagues.
        memberDetails: membersOf(staff.isOpenTo(user.id, organizationId) ? members : [], organizationId).map(
          member => ({
            ...member,
            updateTime: readTimes[member.memberId] ?? '',
          }),
        ),
      }
    },
    readfileShare({ params, user }) {
      const share = shares.get(params.id)
      if (!share || share.isCancel || !disk.isOpen(share) || !share.members.includes(user.id))
        return refuse('分享已关闭')
      if (!share.readTimes[user.id])
        shares.change(share.id, { readTimes: { ...share.readTimes, [user.id]: nowText() } })
    },
    cancelfileShare({ params, user }) {
      shares.change(ownShare(user.id, params.id).id, { isCancel: 1 })
      return done('关闭成功')
    },
  })
}
