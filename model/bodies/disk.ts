import { z } from 'zod'
import { count, id, ids, many, maybeId, text } from '~/model/records/wire'

const place = { organizationId: maybeId, projectId: maybeId }
/** -1: the root of a space; no branch of the party. */
const orNone = count(-1)

const [most, longestName] = [5000, 100]
const member = z
  .object({
    memberId: maybeId,
    userId: maybeId,
    memberName: z.string().max(longestName).nullish(),
    name: z.string().max(longestName).nullish(),
    opened: many(id, most).optional(),
  })
  .transform(({ memberId, userId, memberName, name, opened }) => ({
    id: memberId ?? userId ?? 0,
    name: memberName ?? name ?? '',
    opened,
  }))
const members = many(member, most)
/** A list has no room beside it: its first entry says who was there when the picker opened, and nothing else when nobody was chosen. */
const chosen = members.transform(list => ({ members: list.filter(({ id }) => id), opened: list[0]?.opened }))

/** As long as the names of uploads may be. */
const longest = 200
const spaces = z.object({ ...place, diskType: count(1, 2), spaceType: count(1, 2), partyBuildingType: orNone })
const files = z.object({
  ...place,
  cloudDiskId: maybeId,
  parentId: orNone,
  name: text(longest),
  isDir: count(0, 1),
  partyBuildingType: orNone,
})
const shares = z.object({ ...place, isCancel: count(0, 1) })
const name = text(longest, '名称不能为空')

/** What the requests of `cloudDiskApi` for files take. */
export const diskBodies = {
  createShareSpace: z.object({
    ...place,
    diskType: count(1, 2),
    spaceType: count(1, 2),
    partyBuildingType: orNone,
    name,
  }),
  putShareSpace: z.object({ ...place, name }),
  setSpaceMember: chosen,
  getSpaceList: spaces,
  getSpaceListParty: spaces,
  getSpaceListMe: spaces,
  addSpaceFile: z.object({
    ...place,
    cloudDiskId: id,
    /** Of a new folder, as it stands among the files. */
    name: text(longest),
    files: many(
      z.object({ id: maybeId, attachmentId: maybeId, name: text(longest), parentId: orNone, isDir: count(0, 1) }),
      200,
      { least: 1, need: '请先上传文件' },
    ),
  }),
  getSpaceFileListMe: files,
  getSpaceFileListParty: files,
  getSpaceFileListMeOwner: files,
  putSpaceFile: z.object({ name }),
  setSpaceFileMember: chosen,
  delSpaceFileALL: z.object({ ids }),
  /** Address and name are those that the office knows. */
  fileShare: z.object({
    ...place,
    cloudDiskFileId: id,
    url: z.unknown().optional(),
    name: z.unknown().optional(),
    members,
  }),
  getfileShareListMe: shares,
  getfileShareListMemberMe: shares,
}
