import { deviceApi } from '~/model/api'
import { equipmentBodies } from '~/model/bodies/equipment'
import { commands, orders, setPoints, startStop } from '~/model/rules/devices'
import { done } from '../../core/requests/replies'
import { refuse } from '../../core/refusal'
import type { DeviceContext } from './deviceContext'

/** What devices are told to do. */
export const serveCommands = ({ serve, live, gateway, seen }: DeviceContext) => {
  serve(deviceApi, equipmentBodies, {
    /** The command is the office's own: nothing that a phone has written reaches a device. */
    deviceoperate(asked) {
      const { deviceId, type, figure, condMode } = asked.body
      const device = seen(asked, deviceId, true)
      const command = commands[type ?? 0]
      if (command?.deviceType !== device.deviceType) return refuse('该设备不支持此操作')
      if (!live.isOnline(device.id)) refuse('设备离线，请稍后再试')
      const state = live.stateOf(device.id)
      if (device.deviceType === startStop && type === orders.start && (state.isOperable ?? 1) !== 1)
        refuse('请关闭其他设备再进行操作！')
      for (const [key, value] of Object.entries(command.while ?? {})) {
        if (state[key] === undefined) refuse('设备尚未上报当前状态，无法操作')
        if (state[key] !== value) refuse('设备状态已变化，请重试')
      }
      let wish = command.wish
      if (type === orders.setTemperature) {
        const range = setPoints[condMode ?? 0]
        if (!range || figure === undefined) return refuse('设置温度超出范围')
        const degrees = Math.round(figure)
        // Its own remote goes further: from there it comes back by steps.
        const now = state[range.key] ?? range.from
        if (degrees < Math.min(range.from, now) || degrees > Math.max(range.to, now)) refuse('设置温度超出范围')
        wish = { [range.key]: degrees }
      }
      if (!gateway.wish(device, wish)) refuse('设备网关未连接，请稍后再试')
      return done('操作成功')
    },
  })
}
