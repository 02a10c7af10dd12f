import type { Id } from '~/model/api/service'
import type { ClockShiftCycle, SpecialDate } from '~/model/records/attendance'
import type { Interval, Shift } from '~/model/rules/attendance/workTimesEditor'
import type { NoQuery } from '~/app/frame/pages'
import type { ForPage } from '~/app/frame/pageWork'
import type { PagesOf } from '~/app/pages'
import type { RuleQuery } from './ruleDraft'

interface Shifts extends RuleQuery {
  list?: Shift[]
  data?: Shift
  putIndex?: number
}
interface Windows extends ForPage {
  data: Interval[]
}
interface Dates extends RuleQuery {
  title: string
  list: SpecialDate[]
  putDetail?: SpecialDate
  putIndex?: number
}

interface Queries {
  '/subpkg1/pages/clockIn/management': NoQuery
  '/subpkg1/pages/clockRule/clockRule': NoQuery
  '/subpkg1/pages/clockRule/setclockRule': { type?: 'put'; id?: Id }
  '/subpkg2/pages/clock/ruleList': NoQuery
  '/subpkg2/pages/clock/timeList': RuleQuery & { type?: string }
  '/subpkg2/pages/clock/timeDetail': Shifts
  '/subpkg2/pages/clock/timeFrame': Windows
  '/subpkg2/pages/clock/selectWork': RuleQuery
  '/subpkg2/pages/clock/Holidays': RuleQuery
  '/subpkg2/pages/clock/addHolidays': Dates
  '/subpkg2/pages/clock/location': RuleQuery
  '/subpkg2/pages/clock/overtime': RuleQuery
  '/subpkg2/pages/clock/leave': RuleQuery
  '/subpkg2/pages/clock/manySet': RuleQuery
  '/subpkg2/pages/clock/gout/gout': NoQuery
  '/subpkg2/pages/clock/shift/index': RuleQuery
  '/subpkg2/pages/clock/shift/shiftList': RuleQuery & { type?: undefined }
  '/subpkg2/pages/clock/shift/setShift': Shifts
  '/subpkg2/pages/clock/shift/shiftFrame': Windows
  '/subpkg2/pages/clock/shift/shiftCycleList': RuleQuery
  '/subpkg2/pages/clock/shift/setCycle': RuleQuery & { data?: Partial<ClockShiftCycle> }
  '/subpkg2/pages/clock/shift/shiftArrangement': RuleQuery
  '/subpkg2/pages/clock/working': NoQuery
  '/subpkg2/pages/clock/workingPeriod': NoQuery
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

const set = () => import('./times/ShiftOrWorkTimesForm.vue')
const sets = () => import('./times/ShiftsAndWorkTimesPage.vue')
const windows = () => import('./times/ClockWindowsPage.vue')

export default {
  '/subpkg1/pages/clockIn/management': () => import('./ManagementTab.vue'),
  '/subpkg1/pages/clockRule/clockRule': () => import('./OwnRulePage.vue'),
  '/subpkg1/pages/clockRule/setclockRule': () => import('./editor/RuleEditorPage.vue'),
  '/subpkg2/pages/clock/ruleList': () => import('./RulesPage.vue'),
  '/subpkg2/pages/clock/timeList': sets,
  '/subpkg2/pages/clock/timeDetail': set,
  '/subpkg2/pages/clock/timeFrame': windows,
  '/subpkg2/pages/clock/selectWork': () => import('./settings/WorkdaysPage.vue'),
  '/subpkg2/pages/clock/Holidays': () => import('./settings/SpecialDatesPage.vue'),
  '/subpkg2/pages/clock/addHolidays': () => import('./settings/SpecialDatePage.vue'),
  '/subpkg2/pages/clock/location': () => import('./settings/ClockPlacesPage.vue'),
  '/subpkg2/pages/clock/overtime': () => import('./settings/OvertimePage.vue'),
  '/subpkg2/pages/clock/leave': () => import('./settings/MissedPunchesPage.vue'),
  '/subpkg2/pages/clock/manySet': () => import('./settings/MoreSettingsPage.vue'),
  '/subpkg2/pages/clock/gout/gout': () => import('./settings/OutsideClockingPage.vue'),
  '/subpkg2/pages/clock/shift/index': () => import('./shifts/ShiftSettingsPage.vue'),
  '/subpkg2/pages/clock/shift/shiftList': sets,
  '/subpkg2/pages/clock/shift/setShift': set,
  '/subpkg2/pages/clock/shift/shiftFrame': windows,
  '/subpkg2/pages/clock/shift/shiftCycleList': () => import('./shifts/CyclesPage.vue'),
  '/subpkg2/pages/clock/shift/setCycle': () => import('./shifts/CyclePage.vue'),
  '/subpkg2/pages/clock/shift/shiftArrangement': () => import('./shifts/SchedulePage.vue'),
  '/subpkg2/pages/clock/working': () => import('./samples/ShiftSettingsSamplePage.vue'),
  '/subpkg2/pages/clock/workingPeriod': () => import('./samples/CycleSamplePage.vue'),
} satisfies PagesOf<Queries>
