/*
 * Gives the staff pages their addresses, the values they are opened with, their titles and
 * components. The opening values are typed in `Queries` and merged into the frame's `Addresses`;
 * titles and loaders stand in the exported table, which `satisfies` checks against `Queries`. A
 * page's component is fetched when its loader runs.
 */
import type { Id } from '~/model/api/service'
import type { EmployeeLeaveQuotas } from '~/model/records/staff'
import type { SectionName } from '~/model/rules/personnelFileFields'
import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf, Tool } from '~/app/pages'

/**
 * vacationholidayManage takes the whole quota record, whereas payrolldetail and noticedetail take
 * an id. middle takes a `SectionName`, the same names by which `callsOf` finds its requests.
 */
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
/**
 * Merges with the declarations in the routes of projects and reports, so an address could be
 * declared by several features only with the same type.
 */
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

/**
 * An entry reads title, loader, options. Only userInfo and excel have options, a look and a bottom
 * of 100. Two payslip addresses share the title 我的工资条 and two bulletin addresses 公告, so titles
 * can't serve as keys.
 */
export default {
  '/subpkg/pages/userInfo/userInfo': [
    '个人中心',
    () => import('./personnelFile/PersonnelFilePage.vue'),
    { look: 'themed' },
  ],
  '/subpkg/pages/userInfo/putuserinfo': ['', () => import('./personnelFile/FieldPage.vue')],
  '/subpkg/pages/userInfo/middle': ['', () => import('./personnelFile/SectionPage.vue')],
  '/subpkg/pages/personnel/personnel': ['人事助手', () => import('./assistant/AssistantPage.vue')],
  '/subpkg/pages/personnel/rosterdetail': ['花名册', () => import('./assistant/RosterPage.vue')],
  '/subpkg/pages/personnel/Onboarding': ['', () => import('./assistant/JoinersAndLeaversPage.vue')],
  '/subpkg/pages/personnel/payroll': ['我的工资条', () => import('./pay/OwnPayslipsPage.vue')],
  '/subpkg/pages/personnel/payrolldetail': ['我的工资条', () => import('./pay/PayslipPage.vue')],
  '/subpkg/pages/personnel/payrollpeople': ['', () => import('./pay/PayrollPage.vue')],
  '/subpkg/pages/personnel/addpayroll': ['', () => import('./pay/PayslipForm.vue')],
  '/subpkg/pages/personnel/vacationManage': ['假期管理', () => import('./leave/EverybodysLeavePage.vue')],
  '/subpkg/pages/personnel/vacationholidayManage': ['假期设置', () => import('./leave/LeaveQuotaForm.vue')],
  '/subpkg/pages/personnel/holiday': ['我的假期', () => import('./leave/OwnLeavePage.vue')],
  '/subpkg/pages/notice/notice': ['公告', () => import('./bulletins/BulletinsPage.vue')],
  '/subpkg/pages/notice/noticedetail': ['公告', () => import('./bulletins/BulletinPage.vue')],
  '/subpkg/pages/notice/announce': ['发公告', () => import('./bulletins/PublishPage.vue')],
  '/subpkg/pages/personnel/become': ['', () => import('./samples/BecomePage.vue')],
  '/subpkg/pages/excel/excel': ['导出excel', () => import('./samples/SpreadsheetPage.vue'), { bottom: 100 }],
  '/subpkg/pages/learnGarden/learnGarden': ['学习', () => import('./samples/LearningPage.vue')],
} satisfies PagesOf<Queries>
