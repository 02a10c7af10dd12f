import type { Pages } from '~/app/pages'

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
} satisfies Pages
