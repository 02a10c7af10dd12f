import { afterAll, beforeAll, expect, test } from 'vitest'
import { applicationApi, personnelProfileApi } from '~/model/api'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { paramsOf } from '~/model/rules/templateFields'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice({ scenes: true })))
afterAll(() => office.close())

const [hr, head, tech, brand, lights] = ['13800000001', '13800000002', '13800000003', '13800000004', '13900000011']
const id = (mobile: string) => office.account(mobile).id

const file = async (leaveType: string, from: string, to: string, duration: number, who = brand) => {
  const params = paramsOf(fieldsOf(kindOf(11)!), {
    leaveType,
    startDate: `${from}:00`,
    endDate: `${to}:00`,
    duration: String(duration),
    reason: '休息',
  })
  return (
    await office.ask(who, () => applicationApi.submit({ applicationType: 11, params, auditUser: [{ id: id(head) }] }))
  ).msg as string
}
const limit = (leaveType: number, year: number, leaveUnit: number, duration: number, who = brand) =>
  office.ask(hr, () =>
    personnelProfileApi.setLeaveMemberList({
      members: [{ userId: id(who), year, leaveType, isLimit: 1, leaveUnit, duration, seen: '' }],
    }),
  )

test('leave ends at the limit of its calendar year, whatever waits counted; what is withdrawn or refused is free again', async () => {
  expect((await limit(0, 2031, 1, 2)).msg).toBe('设置成功')
  expect((await limit(1, 2031, 0, 10)).msg).toBe('设置成功')
  // A Monday; 2031-01-01 is a holiday.
  expect(await file('1', '2031-03-03 09:00', '2031-03-04 18:00', 18)).toBe('提交成功')
  expect(await file('1', '2031-03-05 09:00', '2031-03-05 18:00', 9)).toBe(
    '超出2031年年假限额：共2天，连同本次已申请3天',
  )
  const [{ id: waiting }] = (await office.ask(brand, () => applicationApi.myApplication({ applicationType: 11 }))).data
    .records
  await office.ask(brand, () => applicationApi.applicationRevoke(waiting, {}))
  expect(await file('1', '2031-03-05 09:00', '2031-03-05 18:00', 9)).toBe('提交成功')
  expect(await file('2', '2031-03-06 09:00', '2031-03-07 18:00', 18), 'another kind has hours of its own').toBe(
    '超出2031年事假限额：共10小时，连同本次已申请16小时',
  )
  expect(await file('3', '2031-03-10 09:00', '2031-03-21 18:00', 90), 'without a limit').toBe('提交成功')
  expect(
    await file('1', '2032-12-30 09:00', '2033-01-04 18:00', 36),
    'what was set last holds on, for each year by itself',
  ).toBe('提交成功')
})

test('leave from shifts that nobody has planned yet counts as from their usual week', async () => {
  // On Monday, Thursday and Friday, from 15:00 on.
  await limit(0, 2031, 1, 1, lights)
  await limit(1, 2031, 0, 12, lights)
  expect(await file('1', '2031-03-03 09:00', '2031-03-06 18:00', 27, lights)).toBe(
    '超出2031年年假限额：共1天，连同本次已申请1.3天',
  )
  expect(await file('1', '2031-03-03 09:00', '2031-03-05 18:00', 18, lights)).toBe('提交成功')
  expect(await file('2', '2031-03-06 09:00', '2031-03-07 18:00', 18, lights)).toBe(
    '超出2031年事假限额：共12小时，连同本次已申请12.5小时',
  )
  expect(await file('2', '2031-03-06 09:00', '2031-03-06 18:00', 3, lights)).toBe('提交成功')
})

test("a limit binds who needn't clock, too, without their weekends", async () => {
  const { staff } = office.office
  staff.memberships.change(staff.membership(id(tech), staff.organizationsOf(id(tech))[0].id)!.id, {
    departmentId: null,
  })
  await limit(2, 2031, 1, 2, tech)
  expect(await file('3', '2031-03-14 09:00', '2031-03-18 18:00', 27, tech)).toBe(
    '超出2031年病假限额：共2天，连同本次已申请3天',
  )
  expect(await file('3', '2031-03-14 09:00', '2031-03-17 18:00', 18, tech)).toBe('提交成功')
})
