import { timestampToDateTimeString } from '~/model/rules/dates'
import type { Office } from '../../core/office'
import { nextId } from '../../core/data/records'
import { newCode, type Warehouse } from './storedMaterials'

/** A stocked warehouse, and something to collect. */
export const furnishMaterials = ({ staff, store }: Office, { materials, move, handOut, reserve }: Warehouse) => {
  const organizationId = staff.organizations.first({ name: '海澜演艺有限公司' })!.id
  const [boss, tech, brand] = ['陈立远', '周子昂', '何雨桐'].map(name => staff.accounts.first({ name })!.id)
  const createTime = timestampToDateTimeString(Date.now() - 6 * 86_400_000)
  const things: [
    name: string,
    unit: string,
    specification: string,
    brand: string,
    price: string,
    shelves: string,
    quantity: number,
  ][] = [
    ['矿泉水', '箱', '550ml×24', '山泉', '36.00', 'A-01', 60],
    ['抽纸', '提', '3层×10包', '柔棉', '25.90', 'A-02', 45],
    ['5号电池', '盒', '24粒', '长能', '48.00', 'B-03', 30],
    ['黑色电工胶布', '卷', '18mm×20m', '恒力', '4.50', 'B-05', 120],
    ['对讲机耳麦', '个', 'K型接口', '讯通', '68.00', 'C-01', 16],
    ['舞台地贴', '卷', '50mm×33m', '恒力', '22.00', 'C-04', 0],
  ]
  const picture = {
    id: nextId(store),
    url: '/static/other/cangku.png',
    name: '仓库.png',
    fileName: '仓库.png',
    contentType: 'image/png',
    size: 0,
  }
  const made = things.map(([name, unit, specification, brandName, price, shelves, quantity]) => {
    const code = newCode('WP')
    const material = materials.add({
      organizationId,
      code,
      name,
      unit,
      specification,
      brand: brandName,
      price,
      startDate: '',
      endDate: '',
      shelves,
      url: picture.url,
      attachments: [picture],
      stockQuantity: quantity,
      waitOutQuantity: 0,
    })
    if (quantity) move(boss, organizationId, material, { quantity, stockType: 1, createTime })
    return material.id
  })
  for (const owner of [tech, brand])
    handOut(boss, organizationId, {
      ownerId: owner,
      distributeType: 1,
      materialDistributeDetails: reserve(
        [
          { materialId: made[0], quantity: 1 },
          { materialId: made[2], quantity: 1 },
        ],
        1,
        organizationId,
      ),
    })
}
