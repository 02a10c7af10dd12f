/*
 * Maps the addresses of the clock rule pages to the loaders of their components. Entries are bare
 * functions, without the titles that the tables of projects, reports and staff hold, and
 * `satisfies` checks them against `Pages` without widening their type. A component is fetched when
 * its loader is called.
 */
import type { Pages } from '~/app/pages'

/**
 * The three loaders here serve two addresses each, one for clock and one for shift: timeDetail and
 * setShift both open SetPage. A change to such a page shows at both, and the loader doesn't say
 * which address asked for it.
 */
const set = () => import('./times/SetPage.vue')
const sets = () => import('./times/SetsPage.vue')
const windows = () => import('./times/WindowsPage.vue')

export default {
  '/subpkg1/pages/clockIn/management': () => import('./Management.vue'),
  '/subpkg1/pages/clockRule/clockRule': () => import('./RulePage.vue'),
  '/subpkg1/pages/clockRule/setclockRule': () => import('./editor/EditorPage.vue'),
  '/subpkg2/pages/clock/ruleList': () => import('./RulesPage.vue'),
  '/subpkg2/pages/clock/timeList': sets,
  '/subpkg2/pages/clock/timeDetail': set,
  '/subpkg2/pages/clock/timeFrame': windows,
  '/subpkg2/pages/clock/selectWork': () => import('./settings/WorkdaysPage.vue'),
  '/subpkg2/pages/clock/Holidays': () => import('./settings/DatesPage.vue'),
  '/subpkg2/pages/clock/addHolidays': () => import('./settings/DatePage.vue'),
  '/subpkg2/pages/clock/location': () => import('./settings/PlacesPage.vue'),
  '/subpkg2/pages/clock/overtime': () => import('./settings/OvertimePage.vue'),
  '/subpkg2/pages/clock/leave': () => import('./settings/ReclockPage.vue'),
  '/subpkg2/pages/clock/manySet': () => import('./settings/MorePage.vue'),
  '/subpkg2/pages/clock/gout/gout': () => import('./settings/OutsidePage.vue'),
  '/subpkg2/pages/clock/shift/index': () => import('./shifts/ShiftSettingsPage.vue'),
  '/subpkg2/pages/clock/shift/shiftList': sets,
  '/subpkg2/pages/clock/shift/setShift': set,
  '/subpkg2/pages/clock/shift/shiftFrame': windows,
  '/subpkg2/pages/clock/shift/shiftCycleList': () => import('./shifts/CyclesPage.vue'),
  '/subpkg2/pages/clock/shift/setCycle': () => import('./shifts/CyclePage.vue'),
  '/subpkg2/pages/clock/shift/shiftArrangement': () => import('./shifts/SchedulePage.vue'),
  '/subpkg2/pages/clock/working': () => import('./samples/WorkingPage.vue'),
  '/subpkg2/pages/clock/workingPeriod': () => import('./samples/PeriodPage.vue'),
} satisfies Pages
