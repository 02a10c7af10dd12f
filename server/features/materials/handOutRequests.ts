import { materialApi } from '~/model/api'
import { materialBodies } from '~/model/bodies/materials'
import type { UserId } from '~/model/records/ids'
import type { MaterialDistribution } from '~/model/records/materials'
import { requisition } from '~/model/rules/applicationTypes'
import { noticeTypes } from '~/model/rules/noticeTypes'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import { nextId, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { type Distribution, type Wanted, manager, type Warehouse } from './storedMaterials'

/** Things that people are given or have applied for, each collected once by its code. */
export const serveHandOut = ({ office, serve }: FeatureContext, warehouse: Warehouse) => {
  const { staff, applicationEffects, notices, store } = office
  const { distributions, material, reserve, handOut, give, takeBack, collect } = warehouse
  const { nameOf } = staff
  const shown = (record: Stored<Distribution>, reader: UserId): MaterialDistribution => {
    const { ownerId, userId, organizationId, words: _, together: __, ...more } = record
    const ownerAvatar = staff.accounts.get(ownerId)?.avatar ?? ''
    const organizationName = staff.companyFor(reader, organizationId)
    return { ...more, organizationName, ownerName: nameOf(ownerId), ownerAvatar, creatorName: nameOf(userId) }
  }
  const merged = (wanted: Wanted[]) => {
    const found = new Map<number, number>()
    for (const { materialId, quantity } of wanted) found.set(materialId, (found.get(materialId) ?? 0) + quantity)
    return [...found].map(([materialId, quantity]) => ({ materialId, quantity }))
  }

  /** What somebody has in their hand may come from any warehouse that they look after, wherever their phone stands. */
  const warehousesOf = (userId: UserId) =>
    staff.organizationsOf(userId).flatMap(({ id }) => (staff.rolesOf(userId, id).includes(manager) ? id : []))

  const cancel = (found: Stored<Distribution>[]) => {
    for (const one of found) takeBack(one)
    const [{ content, organizationId }] = found
    notices.send(
      found.map(({ ownerId }) => ownerId),
      {
        typeCode: 'NOTICE',
        approvalType: noticeTypes.news,
        name: `您的物资领取已取消：${content}`,
        asks: false,
        organizationId,
        params: { createTime: Date.now() },
      },
    )
  }

  serve(materialApi, materialBodies, {
    addDistribute: {
      role: manager,
      run(asked) {
        const organizationId = asked.here()
        const { employees, distributeDetails } = asked.body
        const gone = employees.find(id => !staff.membership(id, organizationId) || !staff.isActive(id))
        if (gone) refuse(staff.goneText([gone], organizationId))
        const details = reserve(merged(distributeDetails), employees.length, organizationId)
        const together = nextId(store)
        for (const ownerId of employees)
          give(asked.user.id, organizationId, { together, ownerId, materialDistributeDetails: details })
        return done('分发成功')
      },
    },
    delDistribute: {
      role: manager,
      run(asked) {
        const organizationId = asked.here()
        const found = distributions.get(asked.params.id)
        if (found?.organizationId !== organizationId) return refuse('分发记录不存在', codes.notFound)
        if (found.status) refuse('该物资已领取，不能取消')
        cancel([found])
        const { together } = found
        const others = together ? distributions.count({ together, status: 0 }) : 0
        return done('取消成功', others ? { together, others } : null)
      },
    },
    /** All of one press that nobody has collected. */
    delDistributeTogether: {
      role: manager,
      run(asked) {
        const found = distributions.find({
          together: Number(asked.params.together),
          organizationId: asked.here(),
          status: 0,
        })
        if (!found.length) return refuse('该物资已领取或取消')
        cancel(found)
        return done(`已取消${found.length}份分发`)
      },
    },
    getDistributeList: {
      role: manager,
      run(asked) {
        const { name, code, distributeType } = asked.query
        const { records, total } = distributions.page(
          asked.query,
          {
            organizationId: code ? warehousesOf(asked.user.id) : asked.here(),
            code: code || undefined,
            distributeType: distributeType || undefined,
            words: { like: name },
          },
          '-id',
        )
        return { records: records.map(it => shown(it, asked.user.id)), total }
      },
    },
    getDistributeOwnerList({ query, user, here }) {
      const { records, total } = distributions.page(
        query,
        { organizationId: here(), ownerId: user.id, status: query.status },
        '-id',
      )
      return { records: records.map(it => shown(it, user.id)), total }
    },
    /** Once: the second scanner is told so. */
    getDistributeWriteOff: {
      role: manager,
      run(asked) {
        const { code } = asked.query
        const found = code ? distributions.first({ organizationId: warehousesOf(asked.user.id), code }) : undefined
        if (!found) return refuse('分发记录不存在', codes.notFound)
        if (found.status) refuse('该物资已核销')
        collect(asked.user.id, found)
        return done('核销成功')
      },
    },
  })

  const wantedIn = (details: Record<string, unknown>[] = []) =>
    merged(details.map(({ materialId, quantity }) => ({ materialId: Number(materialId), quantity: Number(quantity) })))
  applicationEffects.on(requisition, {
    fill: ({ itemDetails, organizationId }) => ({
      itemDetails: wantedIn(itemDetails).map(({ materialId, quantity }) => {
        const { name, url, stockQuantity } = material(organizationId ?? 0, materialId)
        return { materialId, name, quantity, url, stockQuantity }
      }),
    }),
    check({ itemDetails, organizationId }) {
      for (const { materialId, quantity } of wantedIn(itemDetails)) {
        const found = material(organizationId ?? 0, materialId)
        if (!Number.isInteger(quantity) || quantity < 1) refuse('请输入合法的物品数量')
        if (quantity > found.stockQuantity) refuse(`${found.name}库存不足`)
      }
    },
    apply(record, by) {
      if (record.organizationId)
        handOut(by, record.organizationId, {
          ownerId: record.userId,
          distributeType: 2,
          materialDistributeDetails: reserve(wantedIn(record.itemDetails), 1, record.organizationId),
        })
    },
  })
}
