import { deviceApi } from '~/model/api'
import { equipmentBodies } from '~/model/bodies/equipment'
import type { DeviceAlarmRecord } from '~/model/records/equipment'
import { readMoment, timestampToDateTimeString } from '~/model/rules/dates'
import { spans } from '~/model/rules/devices'
import { done } from '../../core/requests/replies'
import type { Stored } from '../../core/data/records'
import type { Alarm } from './storedDevices'
import type { DeviceContext } from './deviceContext'

const day = 86_400_000
const msOf = (time: string | undefined, otherwise: number) => (time ? readMoment(time).getTime() : otherwise)
const alarmRow = ({
  id,
  deviceId,
  deviceName,
  deviceType,
  deviceMountAddress,
  type,
  ruleType,
  content,
  isHandle,
  createTime,
  updateTime = createTime,
  isOver,
}: Stored<Alarm>): DeviceAlarmRecord => ({
  id,
  deviceId,
  deviceName,
  deviceType,
  deviceMountAddress,
  type,
  ruleType,
  content,
  isHandle,
  createTime,
  updateTime,
  isOver,
})

/** What devices have measured, what went wrong, and who has passed. */
export const serveHistory = ({
  serve,
  book,
  live,
  alarms,
  averages,
  passersBy,
  seen,
  areaOf,
  ofArea,
  rowOf,
}: DeviceContext) => {
  serve(deviceApi, equipmentBodies, {
    getstatisticsregion(asked) {
      const { groupId, startTime, endTime, type = spans.day } = asked.query
      const [from, to] = [msOf(startTime, Date.now() - day), msOf(endTime, Date.now())]
      const devices = ofArea(areaOf(asked, groupId).id)
      live.sumUp(devices.map(({ id }) => id))
      return devices.map(device => ({
        deviceId: device.id,
        deviceName: device.name,
        deviceType: device.deviceType,
        isPipeTemp: live.stateOf(device.id).isPipeTemp ?? 0,
        deviceStatisticsDataVOS: { deviceStatisticsDetailDataVOS: averages.between(device.id, from, to, { type }) },
      }))
    },
    getdeviceIdDetail(asked) {
      const { deviceId, startTime, endTime, type = spans.day } = asked.query
      const { id } = seen(asked, deviceId)
      live.sumUp([id])
      const [from, to] = [msOf(startTime, Date.now() - day), msOf(endTime, Date.now())]
      return { deviceStatisticsDetailDataVOS: averages.between(id, from, to, { type }) }
    },
    getDevicesHistory(asked) {
      const { deviceIds, startTime, endTime } = asked.query
      const [from, to] = [msOf(startTime, 0), msOf(endTime, Date.now()) + 999]
      return deviceIds.flatMap(id => {
        const row = rowOf(seen(asked, id))
        return live
          .readingsOf(id)
          .filter(({ at }) => at >= from && at <= to)
          .reverse()
          .map(({ at, state }) => ({ ...row, ...state, status: 1, createTime: timestampToDateTimeString(at) }))
      })
    },
    getdeviceIdPolice(asked) {
      const { deviceIds, groupId, isHandle, startTime, endTime } = asked.query
      const wanted = groupId
        ? ofArea(areaOf(asked, groupId).id).map(({ id }) => id)
        : deviceIds.map(id => seen(asked, id).id)
      if (!wanted.length) return { records: [], total: 0 }
      const { records, total } = book.alarms.page(
        asked.query,
        { deviceId: wanted, isHandle, createTime: { from: startTime, to: endTime } },
        '-id',
      )
      return { records: records.map(alarmRow), total }
    },
    warningReset(asked) {
      alarms.reset(
        asked.query.deviceIds.map(id => seen(asked, id, true).id),
        asked.user.id,
      )
      return done('重置成功')
    },
    getpassengerflow({ query, here }) {
      // With those of cameras that are gone.
      const ids = book.devices.ids({ organizationId: here() })
      return { records: [passersBy.between(ids, msOf(query.startTime, 0), msOf(query.endTime, Date.now()))], total: 1 }
    },
  })
}
