import type { Pages } from '~/app/pages'
import './book.css'

export default {
  '/pages/addressList/addressList': () => import('./AddressBookPage.vue'),
  '/subpkg/pages/addressBook/addressBook': () => import('./DepartmentPage.vue'),
  '/subpkg/pages/addressBook/InviteMembers': () => import('./InvitePage.vue'),
  '/subpkg/pages/addressBook/setRespon': () => import('./HeadPage.vue'),
  '/subpkg/pages/addressBook/crossInstitution': () => import('./CrossBookPage.vue'),
  '/subpkg2/pages/addressBook/peopleDetail': () => import('./PersonPage.vue'),
  '/subpkg2/pages/addressBook/addpeople': () => import('./QrPage.vue'),
  '/subpkg2/pages/addressBook/deldepartment': () => import('./DeletePage.vue'),
} satisfies Pages
