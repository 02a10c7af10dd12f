import type { Pages } from '~/app/pages'

export default {
  '/subpkg/pages/institutional/selectCompany': () => import('./ChoicePage.vue'),
  '/subpkg/pages/setup/setup': () => import('./SwitchPage.vue'),
  '/subpkg/pages/institutional/institutional': () => import('./JoinPage.vue'),
  '/subpkg/pages/adminset/list': () => import('./ListPage.vue'),
  '/subpkg/pages/adminset/addinstitutional': () => import('./EditPage.vue'),
  '/subpkg/pages/uploadCard/uploadCard': () => import('./realName/RealNamePage.vue'),
  '/subpkgRoomClient/pages/managerIdcard/IdcardList': () => import('./audits/RealNameList.vue'),
  '/subpkgRoomClient/pages/managerIdcard/IdcardDetail': () => import('./audits/RealNameDetail.vue'),
  '/subpkgRoomClient/pages/managerOrganize/OrganizeList': () => import('./audits/JoinRequestList.vue'),
  '/subpkgRoomClient/pages/RoleAllocation/RoleAllocation': () => import('./RolesPage.vue'),
} satisfies Pages
