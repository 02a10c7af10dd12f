import { materialApi } from '~/model/api'
import { appProjectId } from '~/app/common/buildSettings'
import { reportFault } from '~/app/frame/appFaults'
import { storage } from '~/app/frame/storage'
import type { Item } from './StockSheet.vue'

const warehouse = 2
/** The chosen things with what the warehouse has of them by now; nothing where that is as they say. */
export const currentStock = async (chosen: () => Item[]): Promise<Item[] | undefined> => {
  const asked = chosen()
  const place = {
    projectId: appProjectId,
    organizationiId: storage.get('OrganizingId'),
    type: warehouse,
    pageSize: 100,
  }
  const reading = Promise.all(asked.map(({ name }) => materialApi.getWriteList({ ...place, name })))
  const replies = (await reading.catch(reportFault)) ?? []
  const stock = new Map<number, number>()
  for (const [at, { code, data }] of replies.entries()) {
    const { materialId } = asked[at]
    if (!code) stock.set(materialId, data.records.find(({ id }) => Number(id) === materialId)?.stockQuantity ?? 0)
  }
  const hasNews = chosen().some(
    ({ materialId, stockQuantity }) => (stock.get(materialId) ?? stockQuantity) !== stockQuantity,
  )
  return hasNews
    ? chosen().map(item => ({ ...item, stockQuantity: stock.get(item.materialId) ?? item.stockQuantity }))
    : undefined
}
