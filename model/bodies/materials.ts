/*
 * Checks what the `materialApi` requests send about goods, their stock and their distribution.
 * Nearly all schemas go through `withOthers` with the company's other spelling. Adding to stock
 * and handing out share one rule for quantities.
 */
import { z } from 'zod'
import { ungrouped } from '~/model/rules/moneyText'
import { count, day, figure, files, id, many, nothing, people, scanned, text, withOthers } from '~/model/records/wire'

/**
 * Whole numbers from 1 to a million: 3 passes, 2.5 and a missing quantity fail. `Number` changes
 * no value that passed; it rids the type of undefined.
 */
const amount = figure(1, 1e6, '请输入合法的物品数量')
  .refine(value => value !== undefined && Number.isInteger(value), '请输入合法的物品数量')
  .transform(Number)
/**
 * `ungrouped` runs before the pattern, which has no room for separators. The price stays text and
 * may be empty: '1234.5' passes, '1234.567' doesn't. Missing days become empty text.
 */
const material = z.object({
  name: text(100, '商品名称不能为空'),
  unit: text(40),
  specification: text(100),
  brand: text(100),
  price: text(20)
    .transform(ungrouped)
    .refine(value => /^(\d{1,9}(\.\d{1,2})?)?$/.test(value), '请输入正确的价格'),
  startDate: day.transform(value => value ?? ''),
  endDate: day.transform(value => value ?? ''),
  shelves: text(60),
  attachments: files.refine(list => list.length > 0, '商品图片不能为空'),
})

/** The company, as other offices spell it. */
const spelled = 'organizationiId'

/** What the requests of `materialApi` take. */
export const materialBodies = {
  getWriteList: withOthers(z.object({ type: count(1, 2), name: text(100), code: scanned }), spelled),
  addWrite: withOthers(material, spelled),
  putWrite: withOthers(material, spelled),
  delWrite: nothing,
  getMaterialList: withOthers(z.object({ stockType: count(0, 1), name: text(100) }), spelled),
  addMaterial: withOthers(z.object({ materialId: id, quantity: amount }), spelled),
  addDistribute: withOthers(
    z.object({
      employees: people.refine(list => list.length > 0, '请选择分发人员'),
      distributeDetails: many(z.object({ materialId: id, quantity: amount }), 200, {
        least: 1,
        need: '请选择分发的物品',
      }),
    }),
    'distributeType',
    spelled,
  ),
  getDistributeList: withOthers(z.object({ name: text(100), code: scanned, distributeType: count() }), spelled),
  getDistributeOwnerList: z.object({ status: count(0, 1) }),
}
