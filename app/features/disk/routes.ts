import type { Id } from '~/model/api/service'
import type { CloudDisk, CloudDiskShare } from '~/model/records/disk'
import type { PagesOf, Tool } from '~/app/pages'
import type { Folder } from './browsers'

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
  '/subpkg1/pages/microdisk/index': Tool & { tab?: number }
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
  '/subpkg1/pages/microdisk/index': () => import('./portal/PortalPage.vue'),
  '/subpkg1/pages/microdisk/micSearch': () => import('./SearchPage.vue'),
  '/subpkg1/pages/microdisk/micSpaceSearch': () => import('./SearchPage.vue'),
  '/subpkg1/pages/microdisk/micDetail': () => import('./SpacePage.vue'),
  '/subpkg1/pages/microdisk/shareDetail': () => import('./SharePage.vue'),
  '/subpkg1/pages/microdisk/imgaeLibrary': () => import('./album/AlbumPage.vue'),
  '/subpkg1/pages/Partybuilding/fileStorage/index': () => import('./SharedPage.vue'),
  '/subpkg1/pages/Partybuilding/fileStorage/mySpace': () => import('./MinePage.vue'),
  '/subpkg1/pages/Partybuilding/fileStorage/partyBuildingFile': () => import('./PartyPage.vue'),
  '/subpkg1/pages/Partybuilding/fileStorage/childFile': () => import('./SamplePage.vue'),
  '/subpkg1/pages/Partybuilding/fileStorage/uploadFile': () => import('./UploadPage.vue'),
  '/subpkg1/pages/Partybuilding/fileStorage/permissionManagement': () => import('./RightsPage.vue'),
} satisfies PagesOf<Queries>
