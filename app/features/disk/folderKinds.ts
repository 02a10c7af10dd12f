import { cloudDiskApi } from '~/model/api'
import type { Envelope, Page } from '~/model/api/service'
import type { CloudDisk, CloudDiskFile } from '~/model/records/disk'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import type { Cache } from '~/app/common/openedFiles'
import type { Action } from './fileActions'

/** A step of the way down: the difference of two `num` is that of their pages. */
export interface Level {
  num: number
  name: string
}

/** What a browser is opened with. */
export interface Folder {
  data: CloudDisk
  navList: Level[]
  parentId?: number
  /** 1 to 3 a branch of the party, 4 the user's own space, 5 a shared one. */
  type?: number
}

export interface Browser {
  ask(query: object): Promise<Envelope<Page<CloudDiskFile>>>
  /** Where its folders open. */
  folders: `${typeof path}${'index' | 'partyBuildingFile'}`
  /** When it is always the same. */
  type?: number
  /** The role without which nothing can be added. */
  adds?: string
  cache?: Cache
  sheet: Action[]
}

const path = '/subpkg1/pages/Partybuilding/fileStorage/'

export const browsers = {
  shared: {
    ask: cloudDiskApi.getSpaceFileListMe,
    folders: `${path}index`,
    sheet: ['转发', '权限管理', '重命名', '移除'],
  },
  mine: {
    ask: cloudDiskApi.getSpaceFileListMeOwner,
    folders: `${path}index`,
    type: nodeTypes.person,
    sheet: ['转发', '重命名', '移除'],
  },
  party: {
    ask: cloudDiskApi.getSpaceFileListParty,
    folders: `${path}partyBuildingFile`,
    adds: 'ROLE_PARTYBUILDING_MANAGER',
    cache: 'partyBuildingFile',
    sheet: ['下载', '权限管理', '重命名', '移除'],
  },
} satisfies Record<string, Browser>

/** What uploads are for, by the type of the browser. */
export const bizCodes: Record<number, number> = { 1: 10201, 2: 10202, 3: 10203, 4: 10102, 5: 10102 }
