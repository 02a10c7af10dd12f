import { afterAll, beforeAll, expect, test } from 'vitest'
import { materialApi } from '~/model/api'
import { openTestOffice } from '~/tests/office'

const [boss, tech, brand] = ['13800000001', '13800000003', '13800000004']
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => {
  office = await openTestOffice({ scenes: ['materials'] })
})
afterAll(() => office.close())

const idOf = (mobile: string) => office.account(mobile).id
const water = async () =>
  (await office.ask(boss, () => materialApi.getWriteList({ type: 2, name: '矿泉水' }))).data.records[0]

test('what was booked in by mistake is taken back, once what was handed out of it has come in', async () => {
  const item = await water()
  const records = async () =>
    (await office.ask(boss, () => materialApi.getMaterialList({ stockType: 1, name: '矿泉水' }))).data.records
  const before = await records()
  for (const quantity of [10_000, 20])
    await office.ask(boss, () => materialApi.addMaterial({ materialId: item.id, quantity }))
  const [, wrong] = await records()
  expect((await office.ask(tech, () => materialApi.delMaterial(wrong.id))).code).toBe(403)
  expect((await office.ask(boss, () => materialApi.delMaterial(wrong.id))).msg).toBe('已取消入库：矿泉水，10000箱')
  expect((await office.ask(boss, () => materialApi.delMaterial(wrong.id))).msg).toBe('入库记录不存在')
  const [right] = await records()
  const [employees, quantity] = [[{ userId: idOf(brand) }], (await water()).stockQuantity - 19]
  const distributeDetails = [{ materialId: item.id, quantity }]
  await office.ask(boss, () => materialApi.addDistribute({ employees, distributeDetails }))
  expect((await records())[0].mayCancel).toBe(true)
  expect((await office.ask(boss, () => materialApi.delMaterial(right.id))).msg).toBe(
    '矿泉水库存不足，请先录入正确数量，再取消',
  )
  const [parcel] = (await office.ask(boss, () => materialApi.getDistributeList({}))).data.records
  await office.ask(boss, () => materialApi.delDistribute(parcel.id))
  expect((await office.ask(boss, () => materialApi.delMaterial(right.id))).code).toBe(0)
  expect([await records(), await water()]).toEqual([before, item])
})

test('a code of somebody else’s names nothing here, however long it is', async () => {
  const code = `https://example.com/?${'a=1&'.repeat(900)}`
  for (const list of [materialApi.getWriteList, materialApi.getDistributeList])
    expect((await office.ask(boss, () => list({ code }))).data).toEqual({ records: [], total: 0 })
})

test('what two managers change of one thing at the same time both stands; the same field is asked about', async () => {
  const opened = await water()
  const save = (changes: object, then: object = opened) =>
    office.ask(boss, () => materialApi.putWrite(opened.id, { ...then, ...changes, opened: then }))
  expect((await save({ price: '99.00' })).code).toBe(0)
  expect((await save({ brand: '农夫山泉', endDate: '2027-12-31' })).code).toBe(0)
  expect(await water()).toMatchObject({
    price: '99.00',
    brand: '农夫山泉',
    endDate: '2027-12-31',
    stockQuantity: opened.stockQuantity,
  })
  const clash = await save({ price: '12.00', unit: '箱' })
  expect(clash).toMatchObject({
    code: 1009,
    msg: '内容已被他人修改，请核对后提交',
    data: { clashes: ['price'], now: { price: '99.00' } },
  })
  expect(await water()).toMatchObject({ price: '99.00', unit: opened.unit })
  expect(
    (await save({ price: '12.00', endDate: '' }, { ...opened, ...(clash.data as { now: object }).now })).code,
  ).toBe(0)
  expect(await water()).toMatchObject({ price: '12.00', endDate: '', brand: '农夫山泉' })
})
