import * as types from '~/model/rules/applicationTypes'
import { dayAfter, momentAt, wholeDay } from '~/model/rules/dayMinutes'
import type { Values } from '~/model/rules/formFields'
import type { Past } from '../core/demoPast'

/** Somebody isn't there: until the working day that is `days` from today, and for so many `nights` before it. */
export interface Absence {
  name: string
  type: number
  days: number
  from: string
  to: string
  duration: number
  values: Values
  nights?: number
}
export const absences: Absence[] = [
  {
    name: '钱诗涵',
    type: types.leave,
    days: -24,
    from: '09:00',
    to: '18:00',
    duration: 8,
    values: { leaveType: '2', reason: '搬家' },
  },
  {
    name: '林晓雯',
    type: types.leave,
    days: -19,
    from: '09:00',
    to: '18:00',
    duration: 8,
    values: { leaveType: '1', reason: '陪家人去苏州，工作已交给思琪' },
  },
  {
    name: '何雨桐',
    type: types.leave,
    days: -14,
    from: '09:00',
    to: '18:00',
    duration: 8,
    values: { leaveType: '1', reason: '回老家看爸妈' },
  },
  {
    name: '宋嘉宁',
    type: types.trip,
    days: -11,
    from: '08:00',
    to: '20:00',
    duration: 9,
    values: { location: '南京大剧院', reason: '巡演对接' },
  },
  {
    name: '宋嘉宁',
    type: types.trip,
    days: -7,
    nights: 2,
    from: '08:00',
    to: '20:00',
    duration: 27,
    values: { location: '杭州', reason: '参加剧院联盟演出交流会' },
  },
  {
    name: '钱诗涵',
    type: types.leave,
    days: -7,
    from: '13:00',
    to: '18:00',
    duration: 5,
    values: { leaveType: '3', reason: '复查' },
  },
  {
    name: '何雨桐',
    type: types.outing,
    days: -4,
    from: '10:00',
    to: '16:00',
    duration: 6,
    values: { location: '上海展览中心', description: '看场地' },
  },
]
/** They didn't come, and told nobody. */
const missing: [name: string, days: number][] = [
  ['马骏', -9],
  ['丁晨曦', -16],
  ['白露', -12],
]
export const firstDayOf = ({ days, nights = 0 }: Absence, workday: Past['workday']) => dayAfter(workday(days), -nights)

const evenings = ['night', 'night', undefined, undefined] as const
const rounds = ['day', 'day', 'night', 'night', undefined, undefined] as const
/** Whoever takes turns, and how far they are; all others work on workdays. One of the first two has each evening. */
const turns: Record<string, [typeof evenings | typeof rounds, number]> = {
  董婉清: [evenings, 0],
  冯海燕: [evenings, 2],
  石磊: [rounds, 0],
  龙飞: [rounds, 2],
  万里: [rounds, 4],
}

/** Who is at work when: who comes, reports, files and walks patrols in the demo asks here. */
export const planShifts = ({ workday, isFree }: Pick<Past, 'workday' | 'isFree'>): Past['shiftOn'] => {
  const away = new Set([
    ...missing.map(([name, days]) => `${name} ${workday(days)}`),
    ...absences.flatMap(absence => {
      const { name, type, nights = 0 } = absence
      const first = firstDayOf(absence, workday)
      return type === types.outing
        ? []
        : Array.from({ length: nights + 1 }, (_, at) => `${name} ${dayAfter(first, at)}`)
    }),
  ])
  return (name, date) => {
    if (away.has(`${name} ${date}`)) return
    if (!(name in turns)) return isFree(date) ? undefined : 'day'
    const [cycle, ahead] = turns[name]
    return cycle[(Math.round(momentAt(date, 0) / 60_000 / wholeDay) + ahead) % cycle.length]
  }
}
