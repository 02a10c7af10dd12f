import type { Pages } from '~/app/pages'

export default {
  '/subpkg/pages/userInfo/userInfo': () => import('./file/FilePage.vue'),
  '/subpkg/pages/userInfo/putuserinfo': () => import('./file/FieldPage.vue'),
  '/subpkg/pages/userInfo/middle': () => import('./file/SectionPage.vue'),
  '/subpkg/pages/personnel/personnel': () => import('./assistant/AssistantPage.vue'),
  '/subpkg/pages/personnel/rosterdetail': () => import('./assistant/RosterPage.vue'),
  '/subpkg/pages/personnel/Onboarding': () => import('./assistant/ChangesPage.vue'),
  '/subpkg/pages/personnel/payroll': () => import('./pay/MinePage.vue'),
  '/subpkg/pages/personnel/payrolldetail': () => import('./pay/PayslipPage.vue'),
  '/subpkg/pages/personnel/payrollpeople': () => import('./pay/PeoplePage.vue'),
  '/subpkg/pages/personnel/addpayroll': () => import('./pay/PayPage.vue'),
  '/subpkg/pages/personnel/vacationManage': () => import('./leave/PeoplePage.vue'),
  '/subpkg/pages/personnel/vacationholidayManage': () => import('./leave/QuotaPage.vue'),
  '/subpkg/pages/personnel/holiday': () => import('./leave/MinePage.vue'),
  '/subpkg/pages/notice/notice': () => import('./bulletins/ListPage.vue'),
  '/subpkg/pages/notice/noticedetail': () => import('./bulletins/BulletinPage.vue'),
  '/subpkg/pages/notice/announce': () => import('./bulletins/PublishPage.vue'),
  '/subpkg/pages/personnel/become': () => import('./samples/BecomePage.vue'),
  '/subpkg/pages/excel/excel': () => import('./samples/SheetPage.vue'),
  '/subpkg/pages/learnGarden/learnGarden': () => import('./samples/GardenPage.vue'),
} satisfies Pages
