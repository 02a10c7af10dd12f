import { type AlarmContent, alarmText, camera, fire, kinds, measuredOf } from '~/model/rules/devices'
import { getDate } from '~/model/rules/days'
import type { Office } from '../../core/office'
import type { Devices, StoredDevice } from './devices'
import type { State } from './live'

const manager = 'ROLE_OPERATION_MANAGER'
const notice = 100
/** Kinds whose alarms name no measure: each has one that matters. */
const single = new Set([3, 9, 10, 11])
/** Who is still beyond the limit after a reset speaks up again. */
const patience = 15 * 60_000
const minute = 60_000

/** What is beyond its limit: one open alarm for each measure of a device, without flicker at the limit. */
export const openAlarms = ({ store, staff, notices }: Pick<Office, 'store' | 'staff' | 'notices'>, { alarms }: Devices) => {
  const open = new Map<number, Set<string>>()
  for (const { deviceId, point } of alarms.find({ isHandle: 0 })) open.set(deviceId, (open.get(deviceId) ?? new Set()).add(point))
  const watched = new Map<string, { streak: number; isOut: boolean; quietUntil: number }>()
  /** When each measure was beyond its limit last; what was so before the start may be so still. */
  const last = new Map<string, number>()
  const start = performance.now()
  /** A power cut raises hundreds: one notice per kind and minute. */
  const told = new Map<string, number>()

  /** After the last one has left, a fire must still reach somebody. */
  const guardsOf = (organizationId: number) => {
    const own = staff.holders(organizationId, manager)
    return own.length ? { userIds: own, organizationId } : staff.deciders(organizationId)
  }
  const isKnown = (deviceId: number, point: string) => !!open.get(deviceId)?.has(point)
  /** An alarm that nobody has seen to must not hide the next one, months later. */
  const isAnew = (key: string, before: number) => {
    const now = performance.now()
    const was = last.get(key) ?? before
    last.set(key, now)
    return now - was >= patience
  }

  const raise = (device: StoredDevice, point: string, type: number, ruleType: number | null, content: AlarmContent) => {
    const { id: deviceId, organizationId, deviceType, name, mountAddress } = device
    const alarm = { organizationId, deviceId, deviceType, deviceName: name, deviceMountAddress: mountAddress, type, ruleType, content: JSON.stringify(content), point, isHandle: 0, createTime: getDate() }
    const known = isKnown(deviceId, point) && alarms.find({ deviceId, isHandle: 0 }).find(other => other.point === point)
    const key = `${organizationId} ${deviceType}`
    const now = performance.now()
    const isTold = now - (told.get(key) ?? -Infinity) < minute
    store.atomic(() => {
      if (known) alarms.change(known.id, { ruleType, content: alarm.content, updateTime: alarm.createTime })
      else alarms.add(alarm)
      if (isTold) return
      const guards = guardsOf(organizationId)
      notices.send(guards.userIds, {
        typeCode: 'NOTICE', approvalType: notice, name: `${kinds[deviceType]?.tab ?? '设备'}：${name} ${alarmText(alarm)}`, organizationId: guards.organizationId, asks: true, params: { deviceType, createTime: alarm.createTime },
      })
    })
    if (!isTold) told.set(key, now)
    open.set(deviceId, (open.get(deviceId) ?? new Set()).add(point))
  }

  const isOpen = (deviceId: number) => !!open.get(deviceId)?.size

  return {
    isOpen,

    /** Two readings in a row beyond a limit; the figure counts as good again 2 % inside. Says whether no alarm is open. */
    watch(device: StoredDevice, { isPipeTemp = 0 }: State, news: State) {
      const now = performance.now()
      const { deviceType } = device
      const limits = (device.isHaveRule && device.limits) || {}
      for (const [at, measured] of measuredOf(deviceType, isPipeTemp).entries()) {
        const value = measured && news[measured.reading]
        if (value === undefined) continue
        const [upper, lower] = [limits[`${measured!.limit}UpperValue`], limits[`${measured!.limit}LowerValue`]]
        if (upper === undefined && lower === undefined) continue
        const point = measured!.limit
        const key = `${device.id} ${point}`
        const own = watched.get(key) ?? { streak: 0, isOut: false, quietUntil: 0 }
        watched.set(key, own)
        const ruleType = upper !== undefined && value > upper ? 1 : lower !== undefined && value < lower ? 2 : null
        if (!ruleType) {
          own.streak = 0
          const inside = (limit: number | undefined, side: number) => limit === undefined || (limit - value) * side >= Math.abs(limit) * 0.02
          if (inside(upper, 1) && inside(lower, -1)) own.isOut = false
          continue
        }
        own.streak++
        if (own.streak < 2) continue
        const isNext = isAnew(key, start) && own.streak === 2
        if (isKnown(device.id, point) ? !isNext : own.isOut && now < own.quietUntil) continue
        raise(device, point, single.has(deviceType) ? 1 : 2, ruleType, { type: at + 1, isPipeTemp })
        own.isOut = true
        own.quietUntil = now + patience
      }
      return !isOpen(device.id)
    },

    /** What a device has found out itself: a fire, a heat picture. */
    hear(device: StoredDevice, alarm: AlarmContent) {
      if (device.deviceType !== fire && device.deviceType !== camera) return
      const text = (value: unknown) => (value instanceof Object ? '' : String(value ?? '')).slice(0, 200)
      const now = new Date()
      const time = [now.getFullYear(), now.getMonth() + 1, now.getDate(), now.getHours(), now.getMinutes()].map(part => String(part).padStart(2, '0')).join()
      const content = device.deviceType === fire ? { address: text(alarm.address), command: text(alarm.command), typeName: text(alarm.typeName), time } : { tempAlarmName: text(alarm.tempAlarmName), tempLevel: text(alarm.tempLevel) }
      const point = (device.deviceType === fire ? content.address : content.tempAlarmName) ?? ''
      const isNext = isAnew(`${device.id} ${point}`, -Infinity)
      if (isNext || !isKnown(device.id, point)) raise(device, point, 2, null, content)
    },

    reset(deviceIds: number[], userId: number) {
      for (const deviceId of deviceIds) {
        for (const { id, point } of alarms.find({ deviceId, isHandle: 0 })) {
          alarms.change(id, { isHandle: 1, handledBy: userId, handleTime: getDate() })
          const own = watched.get(`${deviceId} ${point}`)
          if (own) own.quietUntil = performance.now() + patience
        }
        open.delete(deviceId)
      }
    },
  }
}
export type Alarms = ReturnType<typeof openAlarms>
