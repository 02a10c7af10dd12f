import type { Pages } from '~/app/pages'

export default {
  '/subpkgRoomClient/pages/customerContact/customerContact': () => import('./own/OverviewPage.vue'),
  '/subpkgRoomClient/pages/customerContact/myclient': () => import('./own/MinePage.vue'),
  '/subpkgRoomClient/pages/customerContact/addclient': () => import('./own/CustomerForm.vue'),
  '/subpkgRoomClient/pages/resignInheritance/resignInheritance': () => import('./inheritance/HomePage.vue'),
  '/subpkgRoomClient/pages/resignInheritance/ClientAssignment': () => import('./inheritance/AssignmentPage.vue'),
  '/subpkgRoomClient/pages/resignInheritance/AllocationRecords': () => import('./inheritance/RecordsPage.vue'),
  '/subpkgRoomClient/pages/resignInheritance/InheritDetail': () => import('./inheritance/InheritedPage.vue'),
  '/subpkgRoomClient/pages/resignInheritance/SelectOrganize': () => import('./inheritance/OrganizationPage.vue'),
  '/subpkgRoomClient/pages/datacenter/datacenter': () => import('./center/CenterPage.vue'),
  '/subpkgRoomClient/pages/datacenter/moreData': () => import('./center/MorePage.vue'),
} satisfies Pages
