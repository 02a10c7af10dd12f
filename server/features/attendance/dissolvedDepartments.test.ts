import { expect, test } from 'vitest'
import { addressBookApi, attendanceApi } from '~/model/api'
import { clockRule } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, id, member, organizationId, punch, apply, day, said } = clockingOffice('2026-11-02T08:00:00')
const department = (name: string) =>
  office().office.staff.departments.first({ organizationId: organizationId(), name })!.id
const rulesOf = async (mobile: string) =>
  (await office().ask(mobile, () => attendanceApi.getCommuting())).data.map(({ name }) => name)

test('a deleted department leaves its rule to its people, until another one has one for them; who has none is named', async () => {
  const [worker, other] = ['13800000003', '13800000004']
  const { staff } = office().office
  const { data: made } = await office().ask(boss, () =>
    addressBookApi.addepartment({ name: '道具组', organizationId: organizationId() }),
  )
  for (const mobile of [worker, other])
    staff.memberships.change(staff.membership(id(mobile), organizationId())!.id, { departmentId: made })
  await office().ask(boss, () => attendanceApi.addRule(clockRule('道具考勤', [{ objectType: 3, objectId: made }])))
  await office().ask(boss, () =>
    attendanceApi.addRule(clockRule('市场考勤', [{ objectType: 3, objectId: department('市场营销部') }])),
  )
  await at('2026-11-02T09:00:30')
  await at('2026-11-03T08:50:00')
  await punch(worker)
  expect((await office().ask(boss, () => addressBookApi.deldepartment({ id: made }))).msg).toBe('删除成功')
  await at('2026-11-03T18:01:00')
  expect(await punch(worker)).toBe('打卡成功')
  await at('2026-11-05T00:00:10')
  expect([await day(worker, '2026-11-03'), await day(worker, '2026-11-04')]).toEqual(['1/1', '6/6'])
  expect(await rulesOf(other)).toEqual(['道具考勤'])
  staff.memberships.change(staff.membership(id(other), organizationId())!.id, {
    departmentId: department('市场营销部'),
  })
  expect(await rulesOf(other)).toEqual(['市场考勤'])

  const [rule] = (await office().ask(boss, () => attendanceApi.getClockList())).data.records.filter(
    ({ name }) => name === '道具考勤',
  )
  const name = office().account(worker).name
  const before = (await office().ask(boss, () => attendanceApi.getUnruled())).data.total
  await office().ask(boss, () => attendanceApi.addRule(clockRule('别人', [member('13800000005')])))
  expect((await office().ask(boss, () => attendanceApi.delRule(rule.id))).msg).toBe(`删除成功，${name}现在没有打卡规则`)
  const none = (await office().ask(boss, () => attendanceApi.getUnruled())).data
  expect(none.total).toBe(before)
  expect(none.records.map(it => it.name)).toContain(name)
  expect(await said()).not.toContain(`${name}没有打卡规则，请为其设置`)
  await at('2026-11-05T17:00:30')
  expect(await said()).toContain(`${name}没有打卡规则，请为其设置`)

  // Three days later they have one again, and mend a day that nobody asked for.
  await at('2026-11-08T10:00:00')
  await office().ask(boss, () =>
    attendanceApi.addRule(clockRule('道具考勤', [member(worker)], {}, { ALLOW_SPULLY_CLOCK_IN: '1' })),
  )
  expect(await day(worker, '2026-11-06')).toBe('6/6')
  expect(await apply(worker, 51, { repairType: '1', clockAgainDate: '2026-11-06 09:00:00' })).toBe('审批通过')
  expect(await day(worker, '2026-11-06')).toBe('1/6')
})
