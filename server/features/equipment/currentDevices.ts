import { deviceApi } from '~/model/api'
import { equipmentBodies } from '~/model/bodies/equipment'
import type { OrganizationId } from '~/model/records/ids'
import { camera, commands, kinds } from '~/model/rules/devices'
import { isFound } from '~/model/rules/nameSearch'
import { versionOf } from '../../core/data/derivedCache'
import type { DeviceContext } from './deviceContext'

/** How long one answer of the live lists is good for all who ask, whatever devices say meanwhile; what people do shows at once. */
const fresh = 250

/** Devices as they stand now. */
export const serveCurrentDevices = ({ serve, book, live, runs, ofTypes, rowOf, recordOf }: DeviceContext) => {
  /** Hundreds look at the same tables: each answer is written once. */
  const lists = new Map<string, { at: number; heard: number; version: number | undefined; found: object }>()
  const listOf = (organizationId: OrganizationId, deviceTypes: number[]) => {
    const key = `${organizationId} ${deviceTypes.join()}`
    const known = lists.get(key)
    const now = Date.now()
    const heard = live.version()
    const version = versionOf(book.devices, book.alarms)
    if (known && known.version === version && Math.abs(now - known.at) < (known.heard === heard ? 10_000 : fresh))
      return known.found
    const found = Object.freeze(
      Object.fromEntries(deviceTypes.map(type => [type, ofTypes(organizationId, [type]).map(rowOf)])),
    )
    if (lists.size > 500) lists.clear()
    if (version !== undefined) lists.set(key, { at: now, heard, version, found })
    return found
  }

  serve(deviceApi, equipmentBodies, {
    getdevicetypelist() {
      const records = Object.entries(kinds).map(([value, { name }]) => ({ value: Number(value), name }))
      return { records, total: records.length }
    },
    getdevicelist: ({ query, here }) =>
      listOf(
        here(),
        Object.keys(kinds)
          .map(Number)
          .filter(type => query.deviceTypes.includes(type)),
      ),
    getdevicesdetail({ query, user, here }) {
      const organizationId = here()
      const may = runs(user.id, organizationId)
      return ofTypes(organizationId, query.deviceTypes)
        .filter(({ name }) => isFound(name, query.deviceName))
        .map(device => ({
          deviceType: device.deviceType,
          basicDataJSON: { ...rowOf(device), id: device.id },
          deviceCommandList: may
            ? Object.entries(commands).flatMap(([type, { deviceType }]) =>
                deviceType === device.deviceType
                  ? [{ type: Number(type), subTheme: '', deviceId: device.id, commandValue: '' }]
                  : [],
              )
            : [],
        }))
    },
    getjklist({ query, here }) {
      const records = ofTypes(here(), [camera])
        .filter(({ name }) => isFound(name, query.name))
        .map(device => ({ ...recordOf(device), addressIP: '' }))
      return { records, total: records.length }
    },
  })
}
