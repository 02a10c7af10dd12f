import { deviceApi } from '~/model/api'
import { equipmentBodies } from '~/model/bodies/equipment'
import { measuredOf } from '~/model/rules/devices'
import { readJson } from '~/model/records/json'
import { done } from '../../core/http'
import { refuse } from '../../core/refusal'
import { limitsOf, type StoredDevice } from './devices'
import type { Room } from './room'

/** From where on a device raises an alarm. */
export const serveLimits = ({ serve, book: { devices }, live, changed, seen }: Room) => {
  const keysOf = (device: StoredDevice) =>
    measuredOf(device.deviceType, live.stateOf(device.id).isPipeTemp).flatMap(measured => (measured ? [`${measured.limit}UpperValue`, `${measured.limit}LowerValue`] : []))

  serve(deviceApi, equipmentBodies, {
    getdeviceIdrule(asked) {
      const device = seen(asked, asked.params.id)
      const limits = limitsOf(device)
      return { ruleName: (device.isHaveRule && device.ruleName) || '', limits: Object.fromEntries(keysOf(device).map(key => [key, limits[key] ?? null])) }
    },
    adddeviceIdrule(asked) {
      const { deviceId, name, content } = asked.body
      const device = seen(asked, deviceId, true)
      const sent = (readJson(content) ?? refuse('提交的内容有误')) as Record<string, unknown>
      const keys = keysOf(device)
      // What it measures is known once it has spoken: limits that the form didn't show stay.
      const limits = Object.fromEntries(Object.entries(limitsOf(device)).filter(([key]) => !keys.includes(key)))
      for (const key of keys) {
        const value = sent?.[key]
        if (value === undefined || value === null || String(value).trim() === '') continue
        if (!Number.isFinite(Number(value))) refuse('限值必须为数字')
        limits[key] = Number(value)
      }
      for (const key of Object.keys(limits)) if (key.endsWith('UpperValue') && limits[key] < limits[key.replace('UpperValue', 'LowerValue')]) refuse('下限值不能高于上限值')
      devices.change(device.id, { ruleName: name, limits, isHaveRule: 1 })
      changed()
      return done('保存成功')
    },
  })
}
