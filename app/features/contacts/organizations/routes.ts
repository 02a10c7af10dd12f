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
  '/subpkg/pages/institutional/selectCompany': ['选择组织机构', () => import('./ChooseCompanyPage.vue')],
  '/subpkg/pages/setup/setup': ['组织机构切换', () => import('./SwitchCompanyPage.vue')],
  '/subpkg/pages/institutional/institutional': ['', () => import('./JoinCompanyPage.vue'), { look: 'themed' }],
  '/subpkg/pages/adminset/list': ['', () => import('./OrganizationsPage.vue')],
  '/subpkg/pages/adminset/addinstitutional': ['', () => import('./OrganizationForm.vue')],
  '/subpkg/pages/uploadCard/uploadCard': [
    '上传身份证',
    () => import('./realName/RealNamePage.vue'),
    { look: 'themed' },
  ],
  '/subpkgRoomClient/pages/managerIdcard/IdcardList': ['管理身份验证', () => import('./audits/RealNameList.vue')],
  '/subpkgRoomClient/pages/managerIdcard/IdcardDetail': ['身份验证审核', () => import('./audits/RealNameDetail.vue')],
  '/subpkgRoomClient/pages/managerOrganize/OrganizeList': [
    '管理组织机构验证',
    () => import('./audits/JoinRequestList.vue'),
    { look: 'themed' },
  ],
  '/subpkgRoomClient/pages/RoleAllocation/RoleAllocation': ['职能分配', () => import('./RolesPage.vue')],
} satisfies PagesOf<Queries>
