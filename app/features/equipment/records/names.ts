import { shallowRef } from 'vue'
import { deviceApi } from '~/model/api'
import type { DeviceType } from '~/model/records/equipment'

export const path = '/pages/EquipmentIntegration/'

/** The kinds that the office knows, asked for anew by each page. */
export const useTypes = () => {
  const types = shallowRef<DeviceType[]>([])
  const loaded = deviceApi.getdevicetypelist({ pageSize: -1 }).then(
    ({ code, data }) => void (code || (types.value = data.records)),
    () => undefined,
  )
  return { types, loaded, nameOf: (deviceType: unknown) => types.value.find(({ value }) => value === Number(deviceType))?.name ?? '' }
}
