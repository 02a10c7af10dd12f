import type { OrganizationId } from '~/model/records/ids'
import { movements, stockRecordNames, stockRecords } from '~/model/rules/stockRecordTypes'
import { largeRead } from '../../core/jobs/readThread'
import { kind, type Where } from '../../core/data/records'
import { type Column, sheetOf } from '../../core/requests/spreadsheets'
import { openStaff } from '../../core/people/staff'
import { peopleAt } from '../../core/people/whoWorksWhere'
import type { Distribution, Movement } from './storedMaterials'

interface SheetAsked {
  /** One of `stockRecords`. */
  type: number
  organizationId: OrganizationId
  words: string
}
export const materialSheet = largeRead('material sheet', (store, { type, organizationId, words }: SheetAsked) => {
  const staff = openStaff(store)
  const found = <T extends object>(name: string, where: Where<T>) =>
    kind<T>(store, name).find({ ...where, organizationId, words: { like: words } }, '-id')
  const title = stockRecordNames[type]
  if (type === stockRecords.distributed) {
    const all = found<Distribution>('material distribution', {})
    const owners = new Map(
      peopleAt(staff, organizationId)
        .named(new Set(all.map(({ ownerId }) => ownerId)))
        .map(owner => [owner.userId, owner]),
    )
    const columns: Column<Distribution>[] = [
      { header: '分发内容', width: 40, value: it => it.content },
      { header: '领取用户', value: it => owners.get(it.ownerId)?.name },
      { header: '部门', width: 20, value: it => owners.get(it.ownerId)?.departmentName },
      { header: '领取状态', value: it => (it.status ? '已领取' : '未领取') },
      { header: '操作人', value: it => staff.nameOf(it.userId) },
      { header: '操作时间', width: 20, value: it => it.createTime },
      { header: '领取时间', width: 20, value: it => it.updateTime },
    ]
    return sheetOf(title, columns, all)
  }
  const columns: Column<Movement>[] = [
    { header: '物品名称', width: 24, value: it => it.name },
    { header: '商品码', width: 26, value: it => it.code },
    { header: `${title.slice(0, 2)}数量`, value: it => it.quantity },
    { header: '操作人', value: it => staff.nameOf(it.userId) },
    { header: '操作时间', width: 20, value: it => it.createTime },
  ]
  return sheetOf(
    title,
    columns,
    found<Movement>('stock movement', { stockType: type === stockRecords.in ? movements.in : movements.out }),
  )
})
