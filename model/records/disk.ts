/** Somebody who may read a space, an entry or a share. */
export interface CloudDiskMember {
  memberId: number
  memberName: string
  memberAvatar: string
  departmentName?: string
  /** Of another company than the list's. */
  organizationName?: string
}

/** A space: somebody's own, a shared one, an album, or that of a party branch. */
export interface CloudDisk {
  id: number
  name: string
  /** 1 files, 2 album */
  diskType: number
  /** 1 one's own, 2 shared */
  spaceType: number
  /** -1 none; 1 党建, 2 纪检, 3 工会 */
  partyBuildingType: number
  /** 1: the user's */
  isOwner: number
  /** In lists, where their reader couldn't tell. */
  organizationName?: string
  /** In details. */
  ownerId?: number
  members?: CloudDiskMember[]
  /** In details: how many files would go with the space. */
  fileQuantity?: number
  /** Of albums in lists: the newest pictures, four at most. */
  files?: CloudDiskFile[]
}

/** A file or folder. */
export interface CloudDiskFile {
  id: number
  name: string
  /** 1: a folder */
  isDir: number
  /** -1: at the top */
  parentId: number
  /** Of files; a folder has "". */
  url: string
  size?: number
  contentType?: string
  createTime: string
  creatorId: number
  creatorName: string
  creatorAvatar: string
  isOwner: number
  /** 1: a folder without content */
  isEmpty?: number
  /** In searches through all spaces. */
  cloudDiskName?: string
  /** In details. */
  ownerId?: number
  members?: CloudDiskMember[]
  /** In details: who can be given the right, unless that is everybody in the company. */
  spaceMembers?: CloudDiskMember[]
}

/** One file that was given to colleagues. */
export interface CloudDiskShare {
  id: number
  name: string
  url: string
  size: number
  contentType: string
  createTime: string
  creatorName: string
  creatorAvatar: string
}

export interface CloudDiskShareDetail {
  readQuantity: number
  noReadQuantity: number
  memberDetails: (CloudDiskMember & { updateTime?: string })[]
}
