import type { Id } from '~/model/api/service'
import type { AddressBookNode, OrganizationRecord } from '~/model/records/people'
import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf } from '~/app/pages'
import './book.css'

interface Place {
  title: string
  id: Id
}
interface Department extends Place {
  data?: AddressBookNode
  isreson: boolean
  /** false: another organization's department, to look at only. */
  isShow?: false
  organizingObj?: OrganizationRecord
  count?: number
}

interface Queries {
  '/pages/addressList/addressList': NoQuery
  '/subpkg/pages/addressBook/addressBook': Department
  '/subpkg/pages/addressBook/InviteMembers': Place
  '/subpkg/pages/addressBook/setRespon': Place
  '/subpkg/pages/addressBook/crossInstitution': { data: OrganizationRecord }
  '/subpkg2/pages/addressBook/peopleDetail': { detail: AddressBookNode; organizingObj?: OrganizationRecord }
  '/subpkg2/pages/addressBook/addpeople': NoQuery
  '/subpkg2/pages/addressBook/deldepartment': Place & { count: number }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}
declare module '~/app/frame/storage' {
  interface StorageKeys {
    addressList: AddressBookNode[]
    addressListAll: AddressBookNode[]
  }
}

export default {
  '/pages/addressList/addressList': [
    '通讯录',
    () => import('./AddressBookPage.vue'),
    { look: 'gold', isQuit: true, isTabBar: true },
  ],
  '/subpkg/pages/addressBook/addressBook': ['', () => import('./DepartmentPage.vue')],
  '/subpkg/pages/addressBook/InviteMembers': ['邀请成员', () => import('./InvitePage.vue')],
  '/subpkg/pages/addressBook/setRespon': ['设置部门负责人', () => import('./DepartmentHeadPage.vue')],
  '/subpkg/pages/addressBook/crossInstitution': ['', () => import('./OtherCompanyPage.vue')],
  '/subpkg2/pages/addressBook/peopleDetail': ['', () => import('./PersonPage.vue')],
  '/subpkg2/pages/addressBook/addpeople': ['', () => import('./AppQrCodePage.vue')],
  '/subpkg2/pages/addressBook/deldepartment': ['', () => import('./DeleteDepartmentPage.vue')],
} satisfies PagesOf<Queries>
