import type { GivenId, OrganizationId, RecordId, UserId } from '~/model/records/ids'
import { nowText, readMoment } from '~/model/rules/dates'
import { mostOfPage } from '~/model/rules/listLimits'
import { diskTypes, spaceTypes } from '~/model/rules/diskTypes'
import { branches } from '~/model/rules/partyBranches'
import { typeOf } from '../../core/data/fileTypes'
import type { Attachment } from '../../core/data/attachment'
import type { Office } from '../../core/office'
import { kind, type Asked, partOf, type Stored, type Where } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import { deletionsWait, type Left } from '../../core/people/leaving'
import { type Me, type Right, rightOf } from './rights'

export interface Space {
  name: string
  /** 1 files, 2 an album */
  diskType: number
  /** 1 somebody's own, 2 shared */
  spaceType: number
  /** -1, or the branch of the party */
  partyBuildingType: number
  organizationId: OrganizationId
  ownerId: UserId
  /** In the order in which they came. */
  members: number[]
  removed?: number
  removedBy?: UserId
}

/** A file or folder. No entry ever moves: the folders above are written with it. */
export interface Entry {
  spaceId: number
  parentId: number
  path: number[]
  isDir: number
  name: string
  creatorId: UserId
  createTime: string
  attachmentId?: number
  url: string
  size: number
  contentType: string
  /** Who may read it, when not everybody in the space. */
  members?: number[]
  isClosed?: 1
  removed?: number
  /** Earlier versions didn't write it down. */
  removedBy?: UserId
}

export interface Share {
  entryId: number
  userId: UserId
  organizationId: OrganizationId
  createTime: string
  members: number[]
  readTimes: Record<string, string>
  isCancel: number
}

/** Uploads for the disk: pictures of albums, files of spaces, files of the party's branches. */
export const codes = ['10101', '10102', '10201', '10202', '10203']
const partyManager = 'ROLE_PARTYBUILDING_MANAGER'
/** Deep enough for every archive; a path stands in each entry. */
const deepest = 20

/** Spaces, what lies in them, and who may do what with it. */
export const openDisk = ({ store, staff, files, resumableWork }: Office) => {
  const spaces = kind<Space>(store, 'disk space', [
    'members[]',
    'ownerId spaceType',
    'organizationId partyBuildingType',
  ])
  const entries = kind<Entry>(store, 'disk entry', [
    'spaceId parentId',
    'spaceId isClosed',
    'attachmentId spaceId parentId',
    'removed',
    'removedBy',
    'path[]',
  ])
  const shares = kind<Share>(store, 'disk share', ['entryId', 'userId isCancel', 'members[]'])
  // A search walks through the names of whole spaces: they lie close together.
  store.steps([
    {
      name: 'disk names',
      run: 'CREATE TABLE disk_name (spaceId INTEGER NOT NULL, id INTEGER NOT NULL, name TEXT NOT NULL, path TEXT NOT NULL, PRIMARY KEY (spaceId, id)) WITHOUT ROWID',
    },
  ])
  const isNamed = ({ id, spaceId, name, path }: Stored<Entry>) =>
    void store
      .query('INSERT OR REPLACE INTO disk_name VALUES (?, ?, ?, ?)')
      .run(spaceId, id, name.toLowerCase(), path.join())

  const me = (userId: UserId, { organizationId }: Pick<Space, 'organizationId'>): Me => ({
    id: userId,
    isManager: staff.rolesOf(userId, organizationId).includes(partyManager),
  })
  const isThere = (space: Stored<Space> | undefined): space is Stored<Space> => !!space && !space.removed
  const pathOf = (entry: Stored<Entry>) => [...entry.path.map(id => entries.get(id)!), entry]
  /** The files of a branch are for everybody in the company. */
  const isStranger = (userId: UserId, { partyBuildingType, organizationId }: Space) =>
    partyBuildingType > 0 && !staff.membership(userId, organizationId)
  /** Nobody hands on what isn't open to them; whoever is on the way out reads it no more, though until then it is given. */
  const mayGive = (userId: UserId, entry: Stored<Entry>) => {
    const space = spaces.get(entry.spaceId)
    if (!isThere(space) || entry.removed || isStranger(userId, space)) return false
    return rightOf(me(userId, space), space, pathOf(entry)) > 0
  }
  const isSharedWith = (userId: UserId, entry: Stored<Entry>) =>
    shares
      .values('userId', { entryId: entry.id, isCancel: 0, members: { has: userId } })
      .some(sharer => mayGive(sharer, entry))
  const managerOf = ({ organizationId }: Space) =>
    [...staff.holders(organizationId, 'ROLE_ORGANIZATION_MANAGER'), ...staff.deciders(organizationId).userIds][0]
  const closedIn = ({ id }: Stored<Space>) => entries.find({ spaceId: id, isClosed: 1, removed: null })
  const mayRead = (userId: UserId, { creatorId, members }: Entry) => creatorId === userId || members!.includes(userId)
  /** The owner reads everything: whoever has been there longest of those to whom nothing is closed, or else a manager. */
  const heirOf = (space: Stored<Space>) => {
    const closed = closedIn(space)
    return (
      space.members.find(
        id =>
          closed.every(entry => mayRead(id, entry)) && staff.isActive(id) && staff.membership(id, space.organizationId),
      ) ?? managerOf(space)
    )
  }
  /** Folders and spaces may hold thousands: all of it at once. What has been shared of it is there again with it. */
  const takeAway = (removedBy: UserId, spaceId: number, gone: number[]) => {
    entries.changeAll({ id: gone }, { removed: Date.now(), removedBy })
    store
      .query('DELETE FROM disk_name WHERE spaceId = ? AND id IN (SELECT value FROM json_each(?))')
      .run(spaceId, JSON.stringify(gone))
  }
  const nameAgain = resumableWork('names of files that are back', 500, (ids: number[]) => {
    for (const entry of entries.some(ids)) if (!entry.isDir && !entry.removed) isNamed(entry)
  })
  /** What a leaver has taken away from others is there again, as it was. Answers the spaces that they had dissolved. */
  const bringBack = ({ userId, time }: Left, isLeft: (space: Space) => boolean) => {
    const all = entries.find({ removedBy: userId, removed: { from: time - deletionsWait } })
    /** Put there by a slip, or a photo of theirs in an album of others: nobody was to have it. */
    const isTheirs = ({ diskType, ownerId }: Space, { creatorId, createTime, removed = 0 }: Entry) =>
      creatorId === userId &&
      ((diskType === diskTypes.album && ownerId !== userId) || removed - readMoment(createTime).getTime() < 86_400_000)
    return [...new Set(all.map(({ spaceId }) => spaceId))].flatMap(spaceId => {
      const space = spaces.get(spaceId)
      if (!space || space.spaceType === spaceTypes.own || !isLeft(space)) return []
      const { removed, removedBy } = space
      /** The space goes a moment after its files; what they had taken out before stays away. */
      const wentAlong = (entry: Entry) => removedBy === userId && entry.removed! > removed! - 1000
      const gone = all.filter(entry => entry.spaceId === spaceId && (wentAlong(entry) || !isTheirs(space, entry)))
      if (removed && removedBy !== userId) {
        // It went with the space, and comes back with it.
        entries.changeAll({ id: gone.map(({ id }) => id) }, { removed, removedBy })
        return []
      }
      // What nobody else has written, nor could read, was theirs to remove.
      const others = space.members.filter(id => id !== userId)
      const isOfOthers = (entry: Stored<Entry>) =>
        space.ownerId !== userId ||
        entry.creatorId !== userId ||
        others.some(id => rightOf({ id, isManager: false }, space, pathOf(entry)) > 0)
      const back = gone.filter(isOfOthers)
      if (!back.length) return []
      // Others may have removed the empty folder since.
      const ids = [...new Set(back.flatMap(({ id, path }) => [...path, id]))]
      entries.changeAll({ id: ids }, { removed: undefined, removedBy: undefined })
      nameAgain(`${spaceId} ${userId}`, ids, {})
      return removed ? spaces.change(spaceId, { removed: undefined, removedBy: undefined }) : []
    })
  }
  /** What somebody has handed on out of a space that they leave stays open to their colleagues: its owner may close it. */
  const passShares = (userId: UserId, space: Stored<Space>, ownerId: UserId) => {
    for (const { id, entryId, members } of shares.find({ userId, isCancel: 0 })) {
      const entry = entries.get(entryId)
      if (entry?.spaceId !== space.id || !rightOf(me(userId, space), space, pathOf(entry))) continue
      const readers = members.filter(reader => reader !== ownerId)
      shares.change(id, readers.length ? { userId: ownerId, members: readers } : { isCancel: 1 })
    }
  }

  const disk = {
    spaces,
    entries,
    shares,

    /** Made when it is first asked for. */
    branchSpace: (partyBuildingType: number, organizationId: OrganizationId) =>
      spaces.first({ organizationId, partyBuildingType }) ??
      spaces.add({
        name: branches[partyBuildingType]?.name ?? refuse('空间不存在或已解散'),
        diskType: diskTypes.files,
        spaceType: spaceTypes.shared,
        partyBuildingType,
        organizationId,
        ownerId: 0,
        members: [],
      }),

    /** At the root of a space. */
    rightIn(userId: UserId, space: Stored<Space>): Right {
      const { organizationId, ownerId, spaceType } = space
      // Any member may bring a guest whom the owner doesn't work with: only who is on the way out loses it.
      const isLeaving = spaceType === spaceTypes.shared && !!staff.held(userId).length
      const isGone = isLeaving && !staff.isOpenTo(userId, organizationId, ownerId)
      return isStranger(userId, space) || isGone ? 0 : rightOf(me(userId, space), space)
    },
    right(userId: UserId, entry: Stored<Entry>, withShares = true): Right {
      const space = spaces.get(entry.spaceId)
      if (!isThere(space) || entry.removed) return 0
      const isShared = withShares && !entry.isDir && isSharedWith(userId, entry)
      if (!disk.rightIn(userId, space)) return isShared ? 1 : 0
      return rightOf(me(userId, space), space, pathOf(entry), { isShared })
    },

    /** Refused for whoever may do less. */
    space(userId: UserId, id: GivenId, least = 1) {
      const space = spaces.get(id)
      if (!isThere(space)) return refuse('空间不存在或已解散')
      return disk.rightIn(userId, space) >= least ? space : refuse('权限不足')
    },
    entry(userId: UserId, id: GivenId, least = 1) {
      const entry = entries.get(id)
      if (!entry || entry.removed) return refuse(entry?.isDir ? '文件夹不存在或已被移除' : '文件不存在或已被移除')
      return disk.right(userId, entry, false) >= least ? entry : refuse('权限不足')
    },
    /** Where something is put or listed: the root or a folder. */
    folder(userId: UserId, space: Stored<Space>, parentId: RecordId, { least = 1 }: { least?: number } = {}) {
      if (parentId === -1) return disk.rightIn(userId, space) >= least ? undefined : refuse('权限不足')
      const folder = disk.entry(userId, parentId, least)
      return folder.isDir && folder.spaceId === space.id ? folder : refuse('文件夹不存在')
    },

    /** Closed entries that don't name somebody; what lies below them is hidden, too. */
    hidden(userId: UserId, spaceIds: RecordId[]) {
      // Nearly all of all spaces are there: by that index the database would go through them.
      const closed = store
        .query<{ id: number; spaceId: RecordId }>(
          `SELECT id, data ->> 'spaceId' spaceId FROM ${entries.table}
           WHERE data ->> 'spaceId' IN (SELECT value FROM json_each(?)) AND data ->> 'isClosed' = 1 AND +(data ->> 'removed') IS NULL
             AND data ->> 'creatorId' <> ? AND NOT EXISTS (SELECT 1 FROM json_each(data, '$.members') WHERE value = ?)`,
        )
        .all(JSON.stringify(spaceIds), userId, userId)
      const holding = [...new Set(closed.map(({ spaceId }) => spaceId))]
      const own = new Set(holding.filter(id => disk.rightIn(userId, spaces.get(id)!) === 3))
      return closed.flatMap(({ id, spaceId }) => (own.has(spaceId) ? [] : id))
    },

    /** What a folder shows: folders first, then the newest. */
    inside(userId: UserId, space: Stored<Space>, parentId: RecordId, asked: Asked) {
      disk.folder(userId, space, parentId)
      const id = { but: disk.hidden(userId, [space.id]) }
      return entries.page(asked, { spaceId: space.id, parentId, removed: null, id }, '-isDir')
    },

    /** Files whose names hold a word, wherever they lie in these spaces. */
    search(userId: UserId, spaceIds: RecordId[], word: string, asked: Asked) {
      const found = store
        .query<{ id: number; path: string }>(
          'SELECT id, path FROM disk_name WHERE spaceId IN (SELECT value FROM json_each(?)) AND instr(name, ?) > 0',
        )
        .all(JSON.stringify(spaceIds), word.toLowerCase())
      const out = new Set(disk.hidden(userId, spaceIds))
      const open = out.size
        ? found.filter(
            ({ id, path }) => !out.has(id) && !(path && path.split(',').some(above => out.has(Number(above)))),
          )
        : found
      const { size, from } = partOf(asked, mostOfPage)
      return {
        records: open
          .sort((one, other) => other.id - one.id)
          .slice(from, from + size)
          .map(({ id }) => entries.get(id)!),
        total: open.length,
      }
    },

    addFolder(userId: UserId, space: Stored<Space>, parentId: RecordId, { name }: { name: string }) {
      const above = disk.folder(userId, space, parentId, { least: 2 })
      const path = above ? [...above.path, above.id] : []
      if (path.length >= deepest) refuse(`文件夹最多${deepest}层`)
      return entries.add({
        spaceId: space.id,
        parentId,
        path,
        isDir: 1,
        name,
        creatorId: userId,
        createTime: nowText(),
        url: '',
        size: 0,
        contentType: '',
      })
    },
    /** The same upload twice is one file in each folder: what was sent into a wrong one isn't sent again. */
    addFile(
      userId: UserId,
      space: Stored<Space>,
      parentId: RecordId,
      { file, name }: { file: Stored<Attachment>; name: string },
    ) {
      const above = disk.folder(userId, space, parentId, { least: 2 })
      const known = entries.first({ attachmentId: file.id, spaceId: space.id, parentId, removed: null })
      if (known) return known
      const path = above ? [...above.path, above.id] : []
      const { id: attachmentId, fileName, size } = file
      const entry = entries.add({
        spaceId: space.id,
        parentId,
        path,
        isDir: 0,
        name: name || fileName,
        creatorId: userId,
        createTime: nowText(),
        attachmentId,
        url: files.address({ ...file, secret: false }),
        size,
        contentType: typeOf(fileName),
      })
      isNamed(entry)
      return entry
    },
    rename({ id, isDir, name: before }: Stored<Entry>, { name = before }: Partial<Pick<Entry, 'name'>>) {
      const entry = entries.change(id, { name })
      if (!isDir) isNamed(entry)
    },

    /** With all that lies below it. What others have put there isn't one's own to remove, unless the space is. */
    remove(userId: UserId, entry: Stored<Entry>) {
      const { id, spaceId, isDir } = entry
      const creators = isDir ? entries.values('creatorId', { path: { has: id }, removed: null }) : []
      const isForeign =
        disk.rightIn(userId, spaces.get(spaceId)!) < 3 && creators.some(creatorId => creatorId !== userId)
      if (isForeign) refuse('文件夹内有他人的文件，无法移除')
      takeAway(userId, spaceId, [id, ...(isDir ? entries.ids({ path: { has: id }, removed: null }) : [])])
    },
    /** With the space all of it goes. */
    dissolve(removedBy: UserId, { id }: Stored<Space>) {
      takeAway(removedBy, id, entries.ids({ spaceId: id, removed: null }))
      spaces.change(id, { removed: Date.now(), removedBy })
    },
    /** Of a whole space. */
    filesIn: ({ id }: Stored<Space>) =>
      store.query<{ count: number }>('SELECT count(*) count FROM disk_name WHERE spaceId = ?').get(id)!.count,

    isEmpty: ({ id, spaceId, isDir }: Stored<Entry>) =>
      !!isDir && !entries.first({ spaceId, parentId: id, removed: null }),

    /** Whoever may read it again finds their shares as they were. */
    isOpen({ userId, entryId }: Pick<Share, 'userId' | 'entryId'>) {
      const entry = entries.get(entryId)
      return !!entry && mayGive(userId, entry)
    },
    openShares(where: Where<Share>) {
      const given: Where<Share> = { ...where, isCancel: 0 }
      const closed = shares.sums(['userId', 'entryId'], [], given).filter(share => !disk.isOpen(share))
      return { ...given, id: { but: closed.flatMap(({ userId, entryId }) => shares.ids({ userId, entryId })) } }
    },
    expel(space: Stored<Space>, userIds: UserId[], ownerId = space.ownerId) {
      const members = space.members.filter(id => !userIds.includes(id))
      spaces.change(space.id, { members: members.includes(ownerId) ? members : [...members, ownerId], ownerId })
    },

    /** Nobody stays in the spaces of a company that they leave. Answers what has come to whom, and what was dissolved and is there again. */
    leave(place: Left) {
      const { userId, organizationId, neverCame } = place
      const isColleague = staff.colleagues(userId)
      /** By a slip they were let in where they were a guest: that they are again. Any member may have brought them. */
      const isGuest = (hosts: UserId[]) => !!neverCame && hosts.some(id => id !== userId && isColleague(id))
      const isOpen = (here: OrganizationId, hostId: UserId) =>
        staff.isOpenTo(userId, here, hostId) ||
        (here !== organizationId && staff.coming(here).some(it => it.userId === userId))
      const isLeft = (space: Space) =>
        !isOpen(space.organizationId, space.ownerId) && (space.ownerId === userId || !isGuest(space.members))
      const back = bringBack(place, isLeft)
      const inherited = new Map<number, string[]>()
      for (const space of spaces.find({ members: { has: userId }, spaceType: spaceTypes.shared })) {
        // What is dissolved may come back, with those who are still there.
        if (space.removed && space.ownerId === userId) continue
        if (!isLeft(space)) continue
        const heir = space.ownerId === userId ? heirOf(space) : space.ownerId
        if (heir !== space.ownerId) inherited.set(heir, [...(inherited.get(heir) ?? []), space.name])
        passShares(userId, space, heir)
        disk.expel(space, [userId], heir)
      }
      for (const share of shares.find({ members: { has: userId }, isCancel: 0 }))
        if (!isOpen(share.organizationId, share.userId) && !isGuest([share.userId]))
          shares.change(share.id, { members: share.members.filter(id => id !== userId) })
      return { inherited, back: back.map(({ id }) => spaces.get(id)!) }
    },

    /** Bytes of what was removed a month ago. */
    *tidy() {
      for (const id of entries.ids({ removed: { to: Date.now() - deletionsWait } }))
        yield () => {
          const attachmentId = entries.get(id)?.attachmentId
          entries.remove(id)
          shares.changeAll({ entryId: id, isCancel: 0 }, { isCancel: 1 })
          if (attachmentId && !entries.first({ attachmentId })) files.remove(attachmentId)
        }
    },
  }
  store.steps([
    {
      name: 'spaces that went with their last member',
      run() {
        for (const space of spaces.find({ removed: { from: 1 } })) {
          const ownerId = managerOf(space)
          if (ownerId && entries.first({ spaceId: space.id, parentId: -1, removed: null }))
            spaces.change(space.id, { removed: undefined, ownerId, members: [ownerId] })
        }
        for (const { id, entryId, userId } of shares.find({ isCancel: 0 })) {
          const entry = entries.get(entryId)
          if (!entry || !disk.right(userId, entry, false)) shares.change(id, { isCancel: 1 })
        }
      },
    },
  ])
  return disk
}
export type Disk = ReturnType<typeof openDisk>
