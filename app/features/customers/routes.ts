import type { Id } from '~/model/api/service'
import type { OwnCustom } from '~/model/records/customers'
import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf, Tool } from '~/app/pages'

interface Queries {
  '/subpkgRoomClient/pages/customerContact/customerContact': Tool
  '/subpkgRoomClient/pages/customerContact/myclient': NoQuery
  '/subpkgRoomClient/pages/customerContact/addclient': { custom?: OwnCustom }
  '/subpkgRoomClient/pages/resignInheritance/resignInheritance': Tool & { OrganizingId?: Id }
  '/subpkgRoomClient/pages/resignInheritance/ClientAssignment': { allocatenum: number; OrganizingId: Id | null }
  '/subpkgRoomClient/pages/resignInheritance/AllocationRecords': NoQuery
  '/subpkgRoomClient/pages/resignInheritance/InheritDetail': NoQuery
  '/subpkgRoomClient/pages/resignInheritance/SelectOrganize': NoQuery
  '/subpkgRoomClient/pages/datacenter/datacenter': Tool
  '/subpkgRoomClient/pages/datacenter/moreData': { organizeid: number; startTime: string; endTime: string }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/subpkgRoomClient/pages/customerContact/customerContact': () => import('./CustomersOverviewPage.vue'),
  '/subpkgRoomClient/pages/customerContact/myclient': () => import('./OwnCustomersPage.vue'),
  '/subpkgRoomClient/pages/customerContact/addclient': () => import('./CustomerForm.vue'),
  '/subpkgRoomClient/pages/resignInheritance/resignInheritance': () =>
    import('./leaversCustomers/LeaversCustomersPage.vue'),
  '/subpkgRoomClient/pages/resignInheritance/ClientAssignment': () => import('./leaversCustomers/HandOverPage.vue'),
  '/subpkgRoomClient/pages/resignInheritance/AllocationRecords': () => import('./leaversCustomers/HandedOverPage.vue'),
  '/subpkgRoomClient/pages/resignInheritance/InheritDetail': () => import('./leaversCustomers/TakenOverPage.vue'),
  '/subpkgRoomClient/pages/resignInheritance/SelectOrganize': () => import('./leaversCustomers/ChooseCompanyPage.vue'),
  '/subpkgRoomClient/pages/datacenter/datacenter': () => import('./companyFigures/CompanyFiguresPage.vue'),
  '/subpkgRoomClient/pages/datacenter/moreData': () => import('./companyFigures/PerformancesPage.vue'),
} satisfies PagesOf<Queries>
