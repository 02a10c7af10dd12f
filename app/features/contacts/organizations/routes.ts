import type { Id } from '~/model/api/service'
import type { OrganizationRecord } from '~/model/records/people'
import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf, Tool } from '~/app/pages'

interface Queries {
  '/subpkg/pages/institutional/selectCompany': NoQuery
  '/subpkg/pages/setup/setup': NoQuery
  '/subpkg/pages/institutional/institutional': { name?: string }
  '/subpkg/pages/adminset/list': NoQuery
  '/subpkg/pages/adminset/addinstitutional': { type: 'add' | 'put'; data?: OrganizationRecord }
  '/subpkg/pages/uploadCard/uploadCard': NoQuery
  '/subpkgRoomClient/pages/managerIdcard/IdcardList': NoQuery
  '/subpkgRoomClient/pages/managerIdcard/IdcardDetail': { id: Id }
  '/subpkgRoomClient/pages/managerOrganize/OrganizeList': NoQuery
  '/subpkgRoomClient/pages/RoleAllocation/RoleAllocation': Tool
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/subpkg/pages/institutional/selectCompany': () => import('./ChooseCompanyPage.vue'),
  '/subpkg/pages/setup/setup': () => import('./SwitchCompanyPage.vue'),
  '/subpkg/pages/institutional/institutional': () => import('./JoinCompanyPage.vue'),
  '/subpkg/pages/adminset/list': () => import('./OrganizationsPage.vue'),
  '/subpkg/pages/adminset/addinstitutional': () => import('./OrganizationForm.vue'),
  '/subpkg/pages/uploadCard/uploadCard': () => import('./realName/RealNamePage.vue'),
  '/subpkgRoomClient/pages/managerIdcard/IdcardList': () => import('./audits/RealNameList.vue'),
  '/subpkgRoomClient/pages/managerIdcard/IdcardDetail': () => import('./audits/RealNameDetail.vue'),
  '/subpkgRoomClient/pages/managerOrganize/OrganizeList': () => import('./audits/JoinRequestList.vue'),
  '/subpkgRoomClient/pages/RoleAllocation/RoleAllocation': () => import('./RolesPage.vue'),
} satisfies PagesOf<Queries>
