import { z } from 'zod'
import { materialApi } from '~/model/api'
import { get, service } from '~/model/api/service'
import { materialBodies } from '~/model/bodies/materials'
import type { UserId } from '~/model/records/ids'
import type { MaterialDistribution } from '~/model/records/materials'
import { count, text } from '~/model/records/wire'
import { requisition } from '~/model/rules/applicationTypes'
import { getDate } from '~/model/rules/dates'
import { noticeTypes } from '~/model/rules/noticeTypes'
import { stockRecordNames } from '~/model/rules/materials'
import type { FeatureContext } from '../../core/featureContext'
import { done, file } from '../../core/requests/replies'
import { pageOf, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { furnishMaterials } from './demo'
import { materialSheet } from './sheets'
import { type Distribution, newCode, openWarehouse, type Wanted } from './warehouse'

const manager = 'ROLE_LOGISTICS_SUPEWRVISOR_MANAGER'
/** Leads to what one has to collect. */
const records = service()({ sheet: get('material/export', 'query') })
const sheetQuery = z.object({ type: count(1, 3), name: text(100) })

/** Things of the warehouse: booked in, handed out, collected once by their code. */
export default ({ office, serve }: FeatureContext) => {
  const { staff, applicationEffects, files, notices } = office
  const warehouse = openWarehouse(office)
  const { materials, distributions, movements, material, reserve, handOut, takeBack, move } = warehouse
  const nameOf = (id: number) => staff.accounts.get(id)?.name ?? ''
  const shown = (record: Stored<Distribution>): MaterialDistribution => {
    const { ownerId, userId, organizationId: _, words: __, ...more } = record
    const owner = staff.accounts.get(ownerId)
    return { ...more, ownerName: owner?.name ?? '', ownerAvatar: owner?.avatar ?? '', creatorName: nameOf(userId) }
  }
  const has = (wanted: string, ...texts: string[]) => texts.some(it => it.toLowerCase().includes(wanted.toLowerCase()))

  type Fields = (typeof materialBodies)['addWrite']['_output']
  const pictureOf = ([picture]: Fields['attachments'], userId: UserId) => {
    const attachments = files.taken([picture], userId)
    return { attachments, url: attachments[0].url }
  }

  const merged = (wanted: Wanted[]) => {
    const found = new Map<number, number>()
    for (const { materialId, quantity } of wanted) found.set(materialId, (found.get(materialId) ?? 0) + quantity)
    return [...found].map(([materialId, quantity]) => ({ materialId, quantity }))
  }
  serve(materialApi, materialBodies, {
    /** Who applies for things sees what the warehouse has. */
    getWriteList({ query, needs, here }) {
      if (query.type !== 2) needs(manager)
      const organizationId = here()
      return pageOf(
        materials
          .find({ organizationId, code: query.code || undefined }, '-id')
          .filter(it => !it.gone && (!query.name || has(query.name, it.name, it.code))),
        query,
      )
    },
    addWrite: {
      role: manager,
      run(asked) {
        const organizationId = asked.here()
        const { body, user } = asked
        materials.add({
          ...body,
          ...pictureOf(body.attachments, user.id),
          organizationId,
          code: newCode('WP'),
          stockQuantity: 0,
          waitOutQuantity: 0,
        })
        return done('添加成功')
      },
    },
    putWrite: {
      role: manager,
      run(asked) {
        const found = material(asked.here(), asked.params.id)
        const { attachments, ...fields } = asked.changes(found)
        const isNew = attachments && attachments[0].id !== found.attachments[0]?.id
        materials.change(found.id, { ...fields, ...(isNew ? pictureOf(attachments, asked.user.id) : {}) })
        return done('修改成功')
      },
    },
    delWrite: {
      role: manager,
      run(asked) {
        const found = material(asked.here(), asked.params.id)
        if (found.stockQuantity || found.waitOutQuantity) refuse('该物品仍有库存或待领取，不能删除')
        materials.change(found.id, { gone: true })
        return done('删除成功')
      },
    },

    getMaterialList: {
      role: manager,
      run(asked) {
        const { stockType, name } = asked.query
        const { records, total } = movements.page(
          asked.query,
          { organizationId: asked.here(), stockType, words: { like: name } },
          '-id',
        )
        return {
          records: records.map(({ userId, words: _, ...more }) => ({ ...more, creatorName: nameOf(userId) })),
          total,
        }
      },
    },
    addMaterial: {
      role: manager,
      run(asked) {
        const organizationId = asked.here()
        const { materialId, quantity } = asked.body
        const found = material(organizationId, materialId)
        materials.change(found.id, { stockQuantity: found.stockQuantity + quantity })
        move(asked.user.id, organizationId, found, { quantity, stockType: 1 })
        return done('入库成功')
      },
    },

    addDistribute: {
      role: manager,
      run(asked) {
        const organizationId = asked.here()
        const { employees, distributeDetails } = asked.body
        if (employees.some(id => !staff.membership(id, organizationId) || !staff.isActive(id)))
          refuse('所选领取人已不在组织机构中，请重新选择')
        const details = reserve(merged(distributeDetails), employees.length, organizationId)
        for (const id of employees) {
          const { id: linkId, content } = handOut(asked.user.id, organizationId, {
            ownerId: id,
            distributeType: 1,
            materialDistributeDetails: details,
          })
          notices.send([id], {
            typeCode: 'NOTICE',
            approvalType: noticeTypes.goods,
            name: `您有物资待领取：${content}`,
            linkId,
            organizationId,
            params: { createTime: Date.now() },
          })
        }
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
        takeBack(found)
        notices.send([found.ownerId], {
          typeCode: 'NOTICE',
          approvalType: noticeTypes.news,
          name: `您的物资领取已取消：${found.content}`,
          organizationId,
          params: { createTime: Date.now() },
        })
        return done('取消成功')
      },
    },
    getDistributeList: {
      role: manager,
      run(asked) {
        const { name, code, distributeType } = asked.query
        const { records, total } = distributions.page(
          asked.query,
          {
            organizationId: asked.here(),
            code: code || undefined,
            distributeType: distributeType || undefined,
            words: { like: name },
          },
          '-id',
        )
        return { records: records.map(shown), total }
      },
    },
    getDistributeOwnerList({ query, user, here }) {
      const { records, total } = distributions.page(
        query,
        { organizationId: here(), ownerId: user.id, status: query.status },
        '-id',
      )
      return { records: records.map(shown), total }
    },
    /** Once: the second scanner is told so. */
    getDistributeWriteOff: {
      role: manager,
      run(asked) {
        const organizationId = asked.here()
        const found = asked.query.code ? distributions.first({ organizationId, code: asked.query.code }) : undefined
        if (!found) return refuse('分发记录不存在', codes.notFound)
        if (found.status) refuse('该物资已核销')
        distributions.change(found.id, { status: 1, updateTime: getDate() })
        notices.touch(found.id)
        for (const { materialId, quantity } of found.materialDistributeDetails) {
          const item = materials.get(materialId)!
          materials.change(item.id, { waitOutQuantity: item.waitOutQuantity - quantity })
          move(asked.user.id, organizationId, item, { quantity, stockType: 0 })
        }
        return done('核销成功')
      },
    },
  })

  serve(
    records,
    { sheet: sheetQuery },
    {
      sheet: {
        role: manager,
        async run({ query: { type = 1, name }, here, user }) {
          return file(
            `${stockRecordNames[type]}.xlsx`,
            await office.inReadThread(materialSheet, { type, organizationId: here(), words: name }, user.id),
          )
        },
      },
    },
  )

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

  office.demo.scenes.materials = () => furnishMaterials(office, warehouse)
}
