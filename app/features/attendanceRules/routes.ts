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
  '/subpkg1/pages/clockIn/management': ['', () => import('./ManagementTab.vue')],
  '/subpkg1/pages/clockRule/clockRule': ['打卡规则详细', () => import('./OwnRulePage.vue')],
  '/subpkg1/pages/clockRule/setclockRule': ['新建规则', () => import('./editor/RuleEditorPage.vue')],
  '/subpkg2/pages/clock/ruleList': ['上下班规则', () => import('./RulesPage.vue')],
  '/subpkg2/pages/clock/timeList': ['打卡时间', sets],
  '/subpkg2/pages/clock/timeDetail': ['添加打卡时间', set],
  '/subpkg2/pages/clock/timeFrame': ['打卡时段设置', windows],
  '/subpkg2/pages/clock/selectWork': ['工作日', () => import('./settings/WorkdaysPage.vue')],
  '/subpkg2/pages/clock/Holidays': ['假日与特殊日期', () => import('./settings/SpecialDatesPage.vue')],
  '/subpkg2/pages/clock/addHolidays': ['', () => import('./settings/SpecialDatePage.vue')],
  '/subpkg2/pages/clock/location': ['打卡位置', () => import('./settings/ClockPlacesPage.vue')],
  '/subpkg2/pages/clock/overtime': ['加班规则', () => import('./settings/OvertimePage.vue')],
  '/subpkg2/pages/clock/leave': ['补卡和请假设置', () => import('./settings/MissedPunchesPage.vue')],
  '/subpkg2/pages/clock/manySet': ['更多设置', () => import('./settings/MoreSettingsPage.vue')],
  '/subpkg2/pages/clock/gout/gout': ['外出打卡规则', () => import('./settings/OutsideClockingPage.vue')],
  '/subpkg2/pages/clock/shift/index': ['排班设置', () => import('./shifts/ShiftSettingsPage.vue')],
  '/subpkg2/pages/clock/shift/shiftList': ['班次', sets],
  '/subpkg2/pages/clock/shift/setShift': ['编辑班次', set],
  '/subpkg2/pages/clock/shift/shiftFrame': ['打卡时段设置', windows],
  '/subpkg2/pages/clock/shift/shiftCycleList': ['排班周期', () => import('./shifts/CyclesPage.vue')],
  '/subpkg2/pages/clock/shift/setCycle': ['编辑排班周期', () => import('./shifts/CyclePage.vue')],
  '/subpkg2/pages/clock/shift/shiftArrangement': [
    '排班',
    () => import('./shifts/SchedulePage.vue'),
    { button: 'confirm' },
  ],
  '/subpkg2/pages/clock/working': ['排班设置', () => import('./samples/ShiftSettingsSamplePage.vue')],
  '/subpkg2/pages/clock/workingPeriod': ['新建排班周期', () => import('./samples/CycleSamplePage.vue')],
} satisfies PagesOf<Queries>
