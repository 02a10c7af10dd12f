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
  '/subpkgRoomClient/pages/customerContact/customerContact': ['客户联系', () => import('./CustomersOverviewPage.vue')],
  '/subpkgRoomClient/pages/customerContact/myclient': ['我的客户', () => import('./OwnCustomersPage.vue')],
  '/subpkgRoomClient/pages/customerContact/addclient': ['添加客户', () => import('./CustomerForm.vue')],
  '/subpkgRoomClient/pages/resignInheritance/resignInheritance': [
    '离职继承',
    () => import('./leaversCustomers/LeaversCustomersPage.vue'),
  ],
  '/subpkgRoomClient/pages/resignInheritance/ClientAssignment': [
    '客户分配',
    () => import('./leaversCustomers/HandOverPage.vue'),
  ],
  '/subpkgRoomClient/pages/resignInheritance/AllocationRecords': [
    '分配记录',
    () => import('./leaversCustomers/HandedOverPage.vue'),
  ],
  '/subpkgRoomClient/pages/resignInheritance/InheritDetail': [
    '继承详情',
    () => import('./leaversCustomers/TakenOverPage.vue'),
  ],
  '/subpkgRoomClient/pages/resignInheritance/SelectOrganize': [
    '选择组织机构',
    () => import('./leaversCustomers/ChooseCompanyPage.vue'),
  ],
  '/subpkgRoomClient/pages/datacenter/datacenter': [
    '数据中心',
    () => import('./companyFigures/CompanyFiguresPage.vue'),
  ],
  '/subpkgRoomClient/pages/datacenter/moreData': ['演出数据', () => import('./companyFigures/PerformancesPage.vue')],
} satisfies PagesOf<Queries>
