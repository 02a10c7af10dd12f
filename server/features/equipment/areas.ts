/*
 * Keeps a company's areas and says which devices are in them. The link is stored with the device,
 * whose groups hold the ids of its areas: joining and leaving change the device, and an area's
 * count and members are found by its id there. A device can be in several areas. Handlers get the
 * company or area through managed and areaOf first and go on with what these return.
 */
import { deviceApi } from '~/model/api'
import { equipmentBodies } from '~/model/bodies/equipment'
import { kinds } from '~/model/rules/devices'
import { isFound } from '~/model/rules/nameSearch'
import { done } from '../../core/requests/replies'
import { refuse } from '../../core/refusal'
import type { DeviceContext } from './deviceContext'

/** Areas, and which devices belong to them. */
export const serveAreas = ({
  serve,
  book: { devices, areas },
  managed,
  seen,
  areaOf,
  ordered,
  ofArea,
  recordOf,
}: DeviceContext) => {
  serve(deviceApi, equipmentBodies, {
    getdevicegrouplist({ here }) {
      const records = areas
        .find({ organizationId: here() })
        .sort((one, other) => one.orderNo - other.orderNo)
        .map(({ id, name, orderNo }) => ({ id, name, orderNo, deviceNum: devices.count({ groups: { has: id } }) }))
      return { records, total: records.length }
    },
    adddevicegroup(asked) {
      const { name, orderNo = 1, regionX, regionY, regionZ } = asked.body
      const organizationId = managed(asked, asked.body.organizationId)
      // Two of one name would stay for ever.
      if (areas.first({ organizationId, name })) refuse('该区域已存在')
      areas.add({ organizationId, name, orderNo, regionX, regionY, regionZ })
      return done('新增区域成功！')
    },
    getdeviceregion: asked =>
      ofArea(areaOf(asked, asked.params.id).id)
        .filter(({ name }) => isFound(name, asked.query.deviceName))
        .map(device => recordOf(device)),
    getdevicegroupoptioned(asked) {
      const { id, organizationId } = areaOf(asked, asked.params.id)
      // Devices of other areas stay on offer; only those already in this one are left out.
      const others = devices.find({ organizationId, removed: null }).filter(({ groups }) => !groups.includes(id))
      // The keys of kinds are text, hence Number before they are compared. Kinds with no device to
      // offer are left out.
      return Object.entries(kinds).flatMap(([type, { name }]) => {
        const deviceList = ordered(others.filter(({ deviceType }) => deviceType === Number(type))).map(
          ({ id, name }) => ({ id, name }),
        )
        return deviceList.length ? [{ deviceType: Number(type), deviceTypeName: name, deviceList }] : []
      })
    },
    joindevicegroup(asked) {
      const area = areaOf(asked, asked.params.id, true)
      if (!asked.query.deviceIds.length) refuse('请至少选择一个需要添加的设备！')
      for (const id of asked.query.deviceIds) {
        const device = seen(asked, id, true)
        // That seen finds a device doesn't say that it is of the area's company.
        if (device.organizationId !== area.organizationId) refuse('设备不存在或已删除')
        // Who is in already is skipped, or the id would stand in groups twice.
        if (!device.groups.includes(area.id)) devices.change(id, { groups: [...device.groups, area.id] })
      }
      return done('添加设备成功！')
    },
    detachdevicegroup(asked) {
      const area = areaOf(asked, asked.params.id, true)
      // Starts from the area's own devices, so other ids in the request change nothing. Groups of
      // 3 and 5 without 3 leave 5.
      for (const device of devices.find({ groups: { has: area.id } }))
        if (asked.query.deviceIds.includes(device.id))
          devices.change(device.id, { groups: device.groups.filter(id => id !== area.id) })
      return done('移除设备成功！')
    },
  })
}
