import type { Field, Values } from '~/model/rules/formFields'
import { type Interval, isTooEarly } from '~/model/rules/attendance/workTimesEditor'

const minutes = Array.from({ length: 73 }, (_, at) => ({ code: String(at * 5), name: `${at * 5}分钟` }))
const ways: Record<string, string> = { 1: '允许早到早走、晚到晚走', 2: '允许迟到早退' }
const intervalsOf = (values: Values) => values.clockShiftTimeIntervals as Interval[]

const limit = (way: string, label: string, name: string): Field => ({
  key: `ELASTIC_CLOCK_${name}_LIMIT`,
  label,
  kind: 'choice',
  need: '请选择',
  options: minutes,
  when: values => !!values.enableElastic && values.ELASTIC_CLOCK_TYPE === way,
})

const hasNoRest = ({ restLimitStart, restLimitEnd }: Values) => isTooEarly(String(restLimitEnd), String(restLimitStart))

/** What a set of work times or a shift says besides its name, days and intervals. */
export const timeFields = (isShift: boolean, overMidnight: boolean): Field[] => [
  {
    key: 'windows',
    label: '打卡时段设置',
    kind: 'part',
    apart: true,
    says(values) {
      const [first, last = first] = [intervalsOf(values)[0], intervalsOf(values).at(-1)]
      return `${first.clockInLimitStart}-${isShift && last.clockOutLimitEndNextDay ? '次日' : ''}${last.clockOutLimitEnd}`
    },
  },
  {
    key: 'enableRestTime',
    label: '休息时间',
    kind: 'switch',
    apart: true,
    still: overMidnight,
    when: values => intervalsOf(values).length === 1,
  },
  { key: 'restLimitStart', label: '开始', kind: 'time', wrong: hasNoRest, when: values => !!values.enableRestTime },
  { key: 'restLimitEnd', label: '结束', kind: 'time', wrong: hasNoRest, when: values => !!values.enableRestTime },
  { key: 'enableElastic', label: '设置弹性打卡', kind: 'switch', apart: true, still: overMidnight },
  {
    key: 'ELASTIC_CLOCK_TYPE',
    label: '弹性打卡方式',
    kind: 'choice',
    need: '请选择',
    options: [{ code: '2', name: ways[2] }],
    says: values => ways[String(values.ELASTIC_CLOCK_TYPE)] ?? '未设置',
    when: values => !!values.enableElastic,
  },
  limit('2', '上班允许迟到', 'ALLOW_LATE_ARRIVAL'),
  limit('2', '下班允许早退', 'ALLOW_EARLY_DEPARTURE'),
  limit('1', '最多早到早走', 'ERALY_ARRIVAL_DEPARTURE'),
  limit('1', '最多晚到晚走', 'LATE_ARRIVAL_DEPARTURE'),
]
