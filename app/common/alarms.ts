import { shallowReactive } from 'vue'
import type { Say } from '~/model/im/wire'

type Alarm = Extract<Say, { say: 'alarm' }>

/** They stand above any page until somebody has tapped them, or wiped them away. */
export const alarms = shallowReactive<Alarm[]>([])
const known = new Set<number>()

/** A line that had seemed dead tells of it once more. */
export const takeAlarm = (alarm: Alarm) => {
  if (known.has(alarm.id)) return
  known.add(alarm.id)
  alarms.push(alarm)
}
export const dropAlarm = (alarm: Alarm) => {
  const at = alarms.indexOf(alarm)
  if (at >= 0) alarms.splice(at, 1)
}
export const dropAlarms = () => void alarms.splice(0)
