/*
 * Shows and saves the limits beyond which a device raises alarms. Both handlers look at a device
 * through ruleOf, which names just the keys that its kind measures and gives null where no limit
 * is set; a save therefore drops whatever else was sent.
 */
import { deviceApi } from '~/model/api'
import { equipmentBodies } from '~/model/bodies/equipment'
import { measuredOf, wrongLimit } from '~/model/rules/devices'
import { done } from '../../core/requests/replies'
import { refuse } from '../../core/refusal'
import { limitsOf, type StoredDevice } from './storedDevices'
import type { DeviceContext } from './deviceContext'

/** From where on a device raises an alarm. */
export const serveAlarmLimits = ({ serve, book: { devices }, live, changed, seen }: DeviceContext) => {
  const ruleOf = (device: StoredDevice) => {
    const limits = limitsOf(device)
    // A measure with the limit waterLevel gives waterLevelUpperValue and waterLevelLowerValue.
    const keys = measuredOf(device.deviceType, live.stateOf(device.id).isPipeTemp).flatMap(measured =>
      measured ? [`${measured.limit}UpperValue`, `${measured.limit}LowerValue`] : [],
    )
    return {
      ruleName: (device.isHaveRule && device.ruleName) || '',
      limits: Object.fromEntries(keys.map(key => [key, limits[key] ?? null])),
    }
  }

  serve(deviceApi, equipmentBodies, {
    getdeviceIdrule: asked => ruleOf(seen(asked, asked.params.id)),
    adddeviceIdrule(asked) {
      const device = seen(asked, asked.body.deviceId, true)
      const now = ruleOf(device)
      const stands = { ...now.limits, ruleName: now.ruleName }
      const { ruleName = now.ruleName, ...sent } = asked.changes(stands, () => stands)
      if (!ruleName) refuse('规则名称不能为空！')
      const limits = { ...limitsOf(device) }
      const known = Object.entries(sent as Record<string, unknown>).filter(([key]) => key in now.limits)
      // The stored limits lie beneath the sent ones, so the check sees the whole set as it would
      // stand after saving.
      const wrong = wrongLimit({ ...limits, ...Object.fromEntries(known) })
      if (wrong) refuse(wrong.text)
      for (const [key, value] of known) {
        const text = String(value ?? '').trim()
        // An emptied field takes the limit away, while 0 stays a limit, as its text isn't empty.
        if (text) limits[key] = Number(text)
        else delete limits[key]
      }
      // Without isHaveRule, ruleOf would go on giving an empty name.
      devices.change(device.id, { ruleName, limits, isHaveRule: 1 })
      changed()
      return done('保存成功')
    },
  })
}
