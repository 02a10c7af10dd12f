import { computed } from 'vue'
import { deviceApi } from '~/model/api'
import { useReply } from '~/app/common/useReply'

export const path = '/pages/EquipmentIntegration/'

/** The kinds that the office knows, asked for anew by each page. */
export const useTypes = () => {
  const reply = useReply(() => deviceApi.getdevicetypelist({ pageSize: -1 }))
  const types = computed(() => reply.data.value?.records ?? [])
  return {
    ...reply,
    types,
    nameOf: (deviceType: unknown) => types.value.find(({ value }) => value === Number(deviceType))?.name ?? '',
  }
}
