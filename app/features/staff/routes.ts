import type { Id } from '~/model/api/service'
import type { EmployeeLeaveQuotas } from '~/model/records/staff'
import type { SectionName } from '~/model/rules/personnelFileFields'
import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf, Tool } from '~/app/pages'

interface Queries {
  '/subpkg/pages/userInfo/userInfo': NoQuery
  '/subpkg/pages/userInfo/putuserinfo': { type: number }
  '/subpkg/pages/userInfo/middle': { type: SectionName }
  '/subpkg/pages/personnel/personnel': Tool
  '/subpkg/pages/personnel/rosterdetail': { code: number }
  /** Who comes, who is to stay, who leaves. */
  '/subpkg/pages/personnel/Onboarding': { boardcode: 1 | 2 | 3 }
  '/subpkg/pages/personnel/payroll': NoQuery
  '/subpkg/pages/personnel/payrolldetail': { id: Id; noticeid?: Id }
  '/subpkg/pages/personnel/payrollpeople': NoQuery
  '/subpkg/pages/personnel/addpayroll': { userId: Id; name: string }
  '/subpkg/pages/personnel/vacationManage': NoQuery
  '/subpkg/pages/personnel/vacationholidayManage': { data: EmployeeLeaveQuotas }
  '/subpkg/pages/personnel/holiday': NoQuery
  '/subpkg/pages/notice/notice': Tool
  '/subpkg/pages/notice/noticedetail': { id: Id }
  '/subpkg/pages/notice/announce': NoQuery
  '/subpkg/pages/personnel/become': NoQuery
  '/subpkg/pages/excel/excel': NoQuery
  '/subpkg/pages/learnGarden/learnGarden': NoQuery
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/subpkg/pages/userInfo/userInfo': () => import('./personnelFile/PersonnelFilePage.vue'),
  '/subpkg/pages/userInfo/putuserinfo': () => import('./personnelFile/FieldPage.vue'),
  '/subpkg/pages/userInfo/middle': () => import('./personnelFile/SectionPage.vue'),
  '/subpkg/pages/personnel/personnel': () => import('./assistant/AssistantPage.vue'),
  '/subpkg/pages/personnel/rosterdetail': () => import('./assistant/RosterPage.vue'),
  '/subpkg/pages/personnel/Onboarding': () => import('./assistant/JoinersAndLeaversPage.vue'),
  '/subpkg/pages/personnel/payroll': () => import('./pay/OwnPayslipsPage.vue'),
  '/subpkg/pages/personnel/payrolldetail': () => import('./pay/PayslipPage.vue'),
  '/subpkg/pages/personnel/payrollpeople': () => import('./pay/PayrollPage.vue'),
  '/subpkg/pages/personnel/addpayroll': () => import('./pay/PayslipForm.vue'),
  '/subpkg/pages/personnel/vacationManage': () => import('./leave/EverybodysLeavePage.vue'),
  '/subpkg/pages/personnel/vacationholidayManage': () => import('./leave/LeaveQuotaForm.vue'),
  '/subpkg/pages/personnel/holiday': () => import('./leave/OwnLeavePage.vue'),
  '/subpkg/pages/notice/notice': () => import('./bulletins/BulletinsPage.vue'),
  '/subpkg/pages/notice/noticedetail': () => import('./bulletins/BulletinPage.vue'),
  '/subpkg/pages/notice/announce': () => import('./bulletins/PublishPage.vue'),
  '/subpkg/pages/personnel/become': () => import('./samples/BecomePage.vue'),
  '/subpkg/pages/excel/excel': () => import('./samples/SpreadsheetPage.vue'),
  '/subpkg/pages/learnGarden/learnGarden': () => import('./samples/LearningPage.vue'),
} satisfies PagesOf<Queries>
