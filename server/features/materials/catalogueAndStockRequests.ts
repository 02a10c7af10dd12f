import { z } from 'zod'
import { materialApi } from '~/model/api'
import { get, service } from '~/model/api/service'
import { materialBodies } from '~/model/bodies/materials'
import type { UserId } from '~/model/records/ids'
import { count, text } from '~/model/records/wire'
import { movements as stockTypes, stockRecordNames } from '~/model/rules/stockRecordTypes'
import type { FeatureContext } from '../../core/featureContext'
import { done, file } from '../../core/requests/replies'
import { pageOf } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { materialSheet } from './exportedSheet'
import { type Movement, newCode, manager, type Warehouse } from './storedMaterials'

const records = service()({ sheet: get('material/export', 'query') })
const sheetQuery = z.object({ type: count(1, 3), name: text(100) })

/** What the warehouse has: the catalogue, what comes in, and lists of what was booked. */
export const serveCatalogue = (
  { office, serve }: FeatureContext,
  { materials, movements, material, move }: Warehouse,
) => {
  const { staff, files } = office
  const { nameOf } = staff
  const has = (wanted: string, ...texts: string[]) => texts.some(it => it.toLowerCase().includes(wanted.toLowerCase()))

  type Fields = (typeof materialBodies)['addWrite']['_output']
  const pictureOf = ([picture]: Fields['attachments'], userId: UserId) => {
    const attachments = files.taken([picture], userId)
    return { attachments, url: attachments[0].url }
  }

  /** Of what came in, and can be taken out again as if it had never come. */
  const itemOf = ({ stockType, materialId }: Movement) => {
    const item = stockType === stockTypes.in ? materials.get(materialId) : undefined
    return item?.gone ? undefined : item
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
          records: records.map(record => {
            const { userId, words: _, ...more } = record
            return { ...more, creatorName: nameOf(userId), ...(itemOf(record) ? { mayCancel: true } : {}) }
          }),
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
    delMaterial: {
      role: manager,
      run({ params, here }) {
        const found = movements.get(params.id)
        if (found?.organizationId !== here() || found.stockType !== stockTypes.in)
          return refuse('入库记录不存在', codes.notFound)
        const item = itemOf(found) ?? refuse(`${found.name}已被删除`)
        // A part of what never came has been handed out since.
        if (item.stockQuantity < found.quantity) refuse(`${found.name}库存不足，请先录入正确数量，再取消`)
        materials.change(item.id, { stockQuantity: item.stockQuantity - found.quantity })
        movements.remove(found.id)
        // Whoever has pressed the wrong one can book it in again.
        return done(`已取消入库：${found.name}，${found.quantity}${item.unit}`)
      },
    },
  })

  serve(
    records,
    { sheet: sheetQuery },
    {
      sheet: {
        role: manager,
        run({ query: { type = 1, name }, here, user }) {
          return file(
            `${stockRecordNames[type]}.xlsx`,
            office.inReadThread(materialSheet, { type, organizationId: here(), words: name }, user.id),
          )
        },
      },
    },
  )
}
