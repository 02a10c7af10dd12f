import { afterAll, beforeAll, expect, test } from 'vitest'
import { applicationApi, materialApi, noticeApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import { requisition } from '~/model/rules/applicationTypes'
import { openTestOffice } from '~/tests/office'
import { linesOf } from '~/tests/sheet'

const [boss, tech, brand] = ['13800000001', '13800000003', '13800000004']
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => {
  office = await openTestOffice({ scenes: ['materials'] })
})
afterAll(() => office.close())

const idOf = (mobile: string) => office.account(mobile).id
const water = async () =>
  (await office.ask(boss, () => materialApi.getWriteList({ type: 2, name: '矿泉水' }))).data.records[0]

test('what is handed out leaves the stock, comes back when cancelled, and is collected once', async () => {
  const item = await water()
  expect((await office.ask(boss, () => materialApi.putWrite(item.id, { ...item, price: '1,035.5' }))).msg).toBe(
    '修改成功',
  )
  expect((await water()).price).toBe('1035.5')
  const before = { stockQuantity: item.stockQuantity, waitOutQuantity: item.waitOutQuantity }
  const hand = (quantity: number) => ({
    employees: [{ userId: idOf(tech) }, { userId: idOf(brand) }, { userId: idOf(tech) }],
    distributeDetails: [{ materialId: item.id, quantity }],
  })
  expect((await office.ask(tech, () => materialApi.addDistribute(hand(1)))).code).toBe(403)
  expect((await office.ask(boss, () => materialApi.addDistribute(hand(40)))).msg).toBe('矿泉水库存不足')
  expect((await office.ask(boss, () => materialApi.addDistribute(hand(0)))).msg).toBe('请输入合法的物品数量')
  expect((await office.ask(boss, () => materialApi.addDistribute(hand(3)))).msg).toBe('分发成功')
  expect(await water()).toMatchObject({
    stockQuantity: before.stockQuantity - 6,
    waitOutQuantity: before.waitOutQuantity + 6,
  })

  const [mine] = (await office.ask(tech, () => materialApi.getDistributeOwnerList({ status: 0 }))).data.records
  const [theirs] = (await office.ask(brand, () => materialApi.getDistributeOwnerList({ status: 0 }))).data.records
  expect((await office.ask(boss, () => materialApi.delDistribute(theirs.id))).msg).toBe('取消成功')
  expect((await office.ask(brand, () => noticeApi.querynoticelist({ typeCode: 'NOTICE' }))).data.records[0].name).toBe(
    '您的物资领取已取消：矿泉水×3',
  )
  expect((await office.ask(tech, () => materialApi.getDistributeWriteOff({ code: mine.code }))).code).toBe(403)
  const both = await Promise.all(
    [1, 2].map(() => office.ask(boss, () => materialApi.getDistributeWriteOff({ code: mine.code }))),
  )
  expect(both.map(({ msg }) => msg).sort()).toEqual(['核销成功', '该物资已核销'].sort())
  expect((await office.ask(boss, () => materialApi.delDistribute(mine.id))).msg).toBe('该物资已领取，不能取消')
  expect(await water()).toMatchObject({
    stockQuantity: before.stockQuantity - 3,
    waitOutQuantity: before.waitOutQuantity,
  })
  expect((await office.ask(boss, () => materialApi.getMaterialList({ stockType: 0 }))).data.records[0]).toMatchObject({
    name: '矿泉水',
    quantity: 3,
  })
  expect((await office.ask(boss, () => materialApi.delWrite(item.id))).msg).toContain('不能删除')
})

test('what went to everybody by mistake is taken back at once, except where it has been collected', async () => {
  const item = await water()
  const people = ['13800000002', '13800000005', tech, brand].map(mobile => ({ userId: idOf(mobile) }))
  const hand = (employees: object[]) =>
    office.ask(boss, () =>
      materialApi.addDistribute({ employees, distributeDetails: [{ materialId: item.id, quantity: 1 }] }),
    )
  const parcels = async () =>
    (await office.ask(boss, () => materialApi.getDistributeList({}))).data.records.filter(({ status }) => !status)
  await hand([people[0]])
  const before = await parcels()
  await hand(people)
  const [first, second] = await parcels()
  await office.ask(boss, () => materialApi.getDistributeWriteOff({ code: first.code }))
  const { data } = await office.ask(boss, () => materialApi.delDistribute(second.id))
  expect(data).toMatchObject({ others: 2 })
  expect((await office.ask(tech, () => materialApi.delDistributeTogether(data!.together))).code).toBe(403)
  expect((await office.ask(boss, () => materialApi.delDistributeTogether(data!.together))).msg).toBe('已取消2份分发')
  const left = await parcels()
  expect(left, 'an earlier press stays').toEqual(before)
  expect((await water()).stockQuantity).toBe(item.stockQuantity - 2)
  expect((await office.ask(boss, () => materialApi.delDistribute(left[0].id))).data, 'the last one').toBeNull()
})

test('who looks after two warehouses scans what comes from either, wherever their phone stands', async () => {
  const both = '13800000005'
  const { staff } = office.office
  const [here, there] = staff.organizationsOf(idOf(both)).map(({ id }) => id)
  const look = (place: number, roles: string[]) =>
    staff.memberships.change(staff.membership(idOf(both), place)!.id, { roles })
  const keeper = 'ROLE_LOGISTICS_SUPEWRVISOR_MANAGER'
  for (const place of [here, there]) look(place, [keeper])
  staff.changed(idOf(both))
  const { id: materialId } = await water()
  const body = { employees: [{ userId: idOf(tech) }], distributeDetails: [{ materialId, quantity: 1 }] }
  expect((await office.ask(boss, () => materialApi.addDistribute(body))).msg).toBe('分发成功')
  const [{ code }] = (await office.ask(boss, () => materialApi.getDistributeList({}))).data.records

  const scan = async () => (await office.ask(both, () => materialApi.getDistributeList({ code }), there)).data.records
  const hand = async () => (await office.ask(both, () => materialApi.getDistributeWriteOff({ code }), there)).msg
  look(here, [])
  staff.changed(idOf(both))
  expect([await scan(), await hand()]).toEqual([[], '分发记录不存在'])
  look(here, [keeper])
  staff.changed(idOf(both))
  expect(await scan()).toMatchObject([{ code, organizationName: '海澜演艺有限公司' }])
  expect(await hand()).toBe('核销成功')
  expect((await office.ask(boss, () => materialApi.getMaterialList({ stockType: 0 }))).data.records[0]).toMatchObject({
    name: '矿泉水',
    creatorName: staff.nameOf(idOf(both)),
  })
})

test('an approved requisition is one to collect; who comes too late is refused, and may be approved later', async () => {
  const item = await water()
  const submit = (quantity: number, of = item) =>
    office.ask(tech, () =>
      applicationApi.submit({
        applicationType: requisition,
        params: [{ code: 'purpose', value: '排练', name: '用途' }],
        itemDetails: [{ materialId: of.id, name: '音箱', quantity, url: '', stockQuantity: 999 }],
        auditUser: [{ id: idOf(boss) }],
      }),
    )
  expect((await submit(item.stockQuantity + 1)).msg).toBe('矿泉水库存不足')
  expect((await submit(item.stockQuantity)).code).toBe(0)
  expect((await submit(1)).code).toBe(0)
  const waiting = async () =>
    (await office.ask(boss, () => applicationApi.audit({ result: '0,3', pageSize: 50 }))).data.records.filter(
      ({ applicationType }) => applicationType === requisition,
    )
  const [all, one] = await waiting()
  expect(one.itemDetails, 'the approver reads the warehouse’s own words').toEqual([
    { materialId: item.id, name: item.name, quantity: 1, url: item.url, stockQuantity: item.stockQuantity },
  ])
  const pass = (id: Id) => office.ask(boss, () => applicationApi.auditPass({ applicationId: id }))
  expect((await pass(one.id)).code).toBe(0)
  expect((await pass(all.id)).msg).toBe('矿泉水库存不足')
  expect(await waiting()).toHaveLength(1)
  const [mine] = (await office.ask(tech, () => materialApi.getDistributeOwnerList({ status: 0 }))).data.records
  expect(mine).toMatchObject({ distributeType: 2, content: '矿泉水×1' })

  const [tape] = (await office.ask(boss, () => materialApi.getWriteList({ type: 2, name: '舞台地贴' }))).data.records
  await office.ask(boss, () => materialApi.addMaterial({ materialId: tape.id, quantity: 1 }))
  expect((await submit(1, tape)).code).toBe(0)
  await office.ask(boss, () =>
    materialApi.addDistribute({
      employees: [{ userId: idOf(brand) }],
      distributeDetails: [{ materialId: tape.id, quantity: 1 }],
    }),
  )
  const [theirs] = (await office.ask(brand, () => materialApi.getDistributeOwnerList({ status: 0 }))).data.records
  await office.ask(boss, () => materialApi.getDistributeWriteOff({ code: theirs.code }))
  expect((await office.ask(boss, () => materialApi.delWrite(tape.id))).msg).toBe('删除成功')
  const asked = (await waiting()).find(({ itemDetails }) => itemDetails![0].materialId === tape.id)!
  expect((await pass(asked.id)).msg, 'deleted while it was requested').toBe('舞台地贴已被删除')
})

test('what a leaver never collected goes back; lists find things by name, code and owner, also those applied for', async () => {
  const found = async (name: string) =>
    (await office.ask(boss, () => materialApi.getDistributeList({ name: name }))).data
  const [open] = (await found('周子昂')).records.filter(({ status }) => !status)
  expect(open).toMatchObject({ ownerName: '周子昂', distributeType: 2 })
  expect([
    (await found(open.code.toLowerCase())).total,
    (await found('周子昂')).total > 1,
    (await found('没有')).total,
  ]).toEqual([1, true, 0])
  expect(
    (await office.ask(boss, () => materialApi.getMaterialList({ stockType: 1, name: '矿泉' }))).data,
  ).toMatchObject({
    total: 1,
    records: [{ name: '矿泉水' }],
  })
  const sheet = await office.app.inject({
    url: '/api/v1/material/export?type=3&name=',
    headers: { authorization: `Bearer ${office.token(boss)}` },
  })
  expect(linesOf(sheet.rawPayload)).toContainEqual(
    expect.objectContaining({ 领取用户: '周子昂', 部门: '舞台技术组', 领取状态: '未领取' }),
  )

  const before = await water()
  const { staff } = office.office
  staff.memberships.remove(staff.memberships.first({ userId: idOf(tech) })!.id)
  staff.changed(idOf(tech))
  const waiting = (await found('周子昂')).records.filter(({ status }) => !status)
  const after = await water()
  expect([
    waiting,
    after.waitOutQuantity < before.waitOutQuantity,
    after.stockQuantity + after.waitOutQuantity,
  ]).toEqual([[], true, before.stockQuantity + before.waitOutQuantity])
})
