import { randomBytes } from 'node:crypto'
import type { Taken } from '~/model/records/files'
import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import type { Material, MaterialDistribution, StockMovement } from '~/model/records/materials'
import { nowText } from '~/model/rules/dates'
import { noticeTypes } from '~/model/rules/noticeTypes'
import { kind, type Stored } from '../../core/data/records'
import type { Office } from '../../core/office'
import { codes, refuse } from '../../core/refusal'

export type KeptMaterial = Omit<Material, 'id' | 'attachments'> & {
  attachments: Taken[]
  organizationId: OrganizationId
  /** Taken out of the catalogue; old records still name it. */ gone?: boolean
}
export type Distribution = Omit<MaterialDistribution, 'id' | 'ownerName' | 'ownerAvatar' | 'creatorName'> & {
  organizationId: OrganizationId
  ownerId: UserId
  userId: UserId
  /** The same for all that were handed out by one press. */ together?: number
  /** What a search looks through. */ words: string
}
export type Movement = Omit<StockMovement, 'id' | 'creatorName' | 'mayCancel'> & {
  organizationId: OrganizationId
  materialId: number
  userId: UserId
  /** 1 in, 0 out */ stockType: number
  words: string
}
export type Wanted = { materialId: number; quantity: number }

/** Who looks after the warehouse. */
export const manager = 'ROLE_LOGISTICS_SUPEWRVISOR_MANAGER'

/** Nobody guesses a code that hands out things. */
export const newCode = (start: string) => `${start}${randomBytes(9).toString('hex').toUpperCase()}`

/** What is there, what is handed out, and what came in and went out. */
export const openWarehouse = ({ staff, store, notices, files }: Office) => {
  const materials = kind<KeptMaterial>(store, 'material', ['organizationId', 'code'])
  const distributions = kind<Distribution>(store, 'material distribution', [
    'organizationId',
    'organizationId words',
    'ownerId organizationId status',
    'code organizationId',
    'together',
  ])
  const movements = kind<Movement>(store, 'stock movement', [
    'organizationId',
    'organizationId stockType',
    'organizationId stockType words',
  ])
  files.forColleagues(materials)
  const { nameOf } = staff
  store.steps([
    {
      name: 'searched words of materials',
      run: `UPDATE ${movements.table} SET data = json_set(data, '$.words', concat_ws(' ', data ->> 'name', data ->> 'code'));
            UPDATE ${distributions.table} AS d SET data = json_set(data, '$.words', concat_ws(' ', data ->> 'name', data ->> 'content', data ->> 'code',
              (SELECT a.data ->> 'name' FROM ${staff.accounts.table} a WHERE a.id = d.data ->> 'ownerId')))`,
    },
  ])

  const material = (organizationId: OrganizationId, id: GivenId) => {
    const found = materials.get(id)
    if (found?.organizationId !== organizationId) return refuse('物品不存在', codes.notFound)
    // One of many on a form: say which.
    return found.gone ? refuse(`${found.name}已被删除`, codes.notFound) : found
  }
  /** Moves what is handed out from the stock into waiting; refuses when somebody was quicker. */
  const reserve = (wanted: Wanted[], times: number, organizationId: OrganizationId) =>
    wanted.map(({ materialId, quantity }) => {
      const found = material(organizationId, materialId)
      if (quantity * times > found.stockQuantity) refuse(`${found.name}库存不足`)
      materials.change(found.id, {
        stockQuantity: found.stockQuantity - quantity * times,
        waitOutQuantity: found.waitOutQuantity + quantity * times,
      })
      return { materialId: found.id, name: found.name, url: found.url, quantity }
    })
  const handOut = (
    userId: UserId,
    organizationId: OrganizationId,
    given: Pick<Distribution, 'ownerId' | 'distributeType' | 'materialDistributeDetails' | 'together'>,
  ) => {
    const { ownerId, distributeType, materialDistributeDetails } = given
    const code = newCode('FF')
    const name = distributeType === 1 ? '物资分发' : '物资领用'
    const content = materialDistributeDetails.map(({ name, quantity }) => `${name}×${quantity}`).join('、')
    const words = [name, content, code, nameOf(ownerId)].join(' ')
    return distributions.add({
      ...given,
      organizationId,
      userId,
      status: 0,
      code,
      name,
      content,
      words,
      createTime: nowText(),
    })
  }
  /** What nobody has applied for: its receiver reads that it waits. */
  const give = (
    userId: UserId,
    organizationId: OrganizationId,
    given: Pick<Distribution, 'ownerId' | 'materialDistributeDetails' | 'together'>,
  ) => {
    const { id, content } = handOut(userId, organizationId, { ...given, distributeType: 1 })
    notices.send([given.ownerId], {
      typeCode: 'NOTICE',
      approvalType: noticeTypes.goods,
      name: `您有物资待领取：${content}`,
      asks: false,
      linkId: id,
      organizationId,
      params: { createTime: Date.now() },
    })
    return id
  }
  /** What wasn't collected goes back into the stock. */
  const takeBack = (found: Stored<Distribution>) => {
    for (const { materialId, quantity } of found.materialDistributeDetails) {
      const item = materials.get(materialId)!
      materials.change(item.id, {
        stockQuantity: item.stockQuantity + quantity,
        waitOutQuantity: item.waitOutQuantity - quantity,
      })
    }
    distributions.remove(found.id)
    notices.touch(found.id)
  }
  const move = (
    userId: UserId,
    organizationId: OrganizationId,
    { id: materialId, name, code }: Stored<KeptMaterial>,
    { quantity, stockType }: { quantity: number; stockType: number },
  ) =>
    movements.add({
      organizationId,
      materialId,
      name,
      code,
      quantity,
      stockType,
      userId,
      words: `${name} ${code}`,
      createTime: nowText(),
    })

  const collect = (userId: UserId, found: Stored<Distribution>) => {
    distributions.change(found.id, { status: 1, updateTime: nowText() })
    notices.touch(found.id, found.ownerId)
    for (const { materialId, quantity } of found.materialDistributeDetails) {
      const item = materials.get(materialId)!
      materials.change(item.id, { waitOutQuantity: item.waitOutQuantity - quantity })
      move(userId, found.organizationId, item, { quantity, stockType: 0 })
    }
  }

  /** Nobody comes for them any more. */
  const takeBackOf = (where: { ownerId?: UserId; organizationId?: OrganizationId } = {}) => {
    for (const found of distributions.find({ ...where, status: 0 }))
      if (!staff.membership(found.ownerId, found.organizationId)) takeBack(found)
  }
  staff.whenLeaving('goods to collect', ({ userId: ownerId, organizationId }) =>
    takeBackOf({ ownerId, organizationId }),
  )
  store.steps([{ name: 'what leavers never collected', run: () => takeBackOf() }])

  return { materials, distributions, movements, material, reserve, handOut, give, takeBack, collect, move }
}
export type Warehouse = ReturnType<typeof openWarehouse>
