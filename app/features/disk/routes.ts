import type { Id } from '~/model/api/service'
import type { CloudDisk, CloudDiskShare } from '~/model/records/disk'
import type { PagesOf, Tool } from '~/app/pages'
import type { Folder } from './folderKinds'

/** Names folders, files, spaces and albums, or brings files into a folder. */
interface Upload {
  /** One of `uploadTypes`. */
  uploadType: number
  /** Of the space; -1 a new one. */
  id: Id
  parentId?: number
  projectId?: Id
  projectName?: string
  bizCode?: number
  partyBuildingType?: number
}

interface Queries {
  '/subpkg1/pages/microdisk/index': Tool & { tab?: number; foot?: number }
  '/subpkg1/pages/microdisk/micSearch': { spaceData?: CloudDisk; partyBuildingType?: number }
  '/subpkg1/pages/microdisk/micSpaceSearch': { searchType: number }
  /** 1 a space, 2 an album */
  '/subpkg1/pages/microdisk/micDetail': { data: CloudDisk; micDetailType: 1 | 2 }
  '/subpkg1/pages/microdisk/shareDetail': { fileObj: CloudDiskShare }
  '/subpkg1/pages/microdisk/imgaeLibrary': { data: CloudDisk; imgaeLibraryType: 2 }
  '/subpkg1/pages/Partybuilding/fileStorage/index': Folder
  '/subpkg1/pages/Partybuilding/fileStorage/mySpace': Folder
  '/subpkg1/pages/Partybuilding/fileStorage/partyBuildingFile': Folder
  '/subpkg1/pages/Partybuilding/fileStorage/childFile': Folder
  '/subpkg1/pages/Partybuilding/fileStorage/uploadFile': Upload
  '/subpkg1/pages/Partybuilding/fileStorage/permissionManagement': { id: Id; peopleType: 1 }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/subpkg1/pages/microdisk/index': ['微盘', () => import('./home/DiskHomePage.vue')],
  '/subpkg1/pages/microdisk/micSearch': ['搜索', () => import('./SearchPage.vue')],
  '/subpkg1/pages/microdisk/micSpaceSearch': ['搜索', () => import('./SearchPage.vue')],
  '/subpkg1/pages/microdisk/micDetail': ['基本信息', () => import('./SpaceInfoPage.vue')],
  '/subpkg1/pages/microdisk/shareDetail': ['分享详情', () => import('./SharedFilePage.vue')],
  '/subpkg1/pages/microdisk/imgaeLibrary': [
    '相册',
    () => import('./album/AlbumPage.vue'),
    { still: true, button: 'more' },
  ],
  '/subpkg1/pages/Partybuilding/fileStorage/index': [
    '文件存储',
    () => import('./SharedSpacePage.vue'),
    { button: 'upload' },
  ],
  '/subpkg1/pages/Partybuilding/fileStorage/mySpace': [
    '我的空间',
    () => import('./OwnSpacePage.vue'),
    { button: 'upload' },
  ],
  '/subpkg1/pages/Partybuilding/fileStorage/partyBuildingFile': [
    '文件存储',
    () => import('./PartyFilesPage.vue'),
    { button: 'upload' },
  ],
  '/subpkg1/pages/Partybuilding/fileStorage/childFile': [
    '文件存储',
    () => import('./FolderSamplePage.vue'),
    { button: 'upload' },
  ],
  '/subpkg1/pages/Partybuilding/fileStorage/uploadFile': ['文件上传', () => import('./UploadOrRenamePage.vue')],
  '/subpkg1/pages/Partybuilding/fileStorage/permissionManagement': ['权限管理', () => import('./RightsPage.vue')],
} satisfies PagesOf<Queries>
