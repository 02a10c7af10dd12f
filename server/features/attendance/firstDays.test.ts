import { expect, test } from 'vitest'
import { applicationApi, attendanceApi } from '~/model/api'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { paramsOf } from '~/model/rules/templateFields'
import { clockRule, interval } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, id, sheet, punch, organizationId } = clockingOffice('2026-12-28T08:00:00')
const [head, late, came, moved, paid] = ['13800000002', ...[0, 1, 2, 3].map(at => `1361234000${at}`)]

const open = async (name: string, from: string, to: string) => {
  const parentId = organizationId()
  const department = office().office.staff.departments.add({ name, organizationId: parentId, parentId })
  const clockShifts = [
    {
      week: '1,2,3,4,5',
      isWorkday: 1,
      clockShiftTimeIntervals: [interval(from, to, ['04:00', '12:59'], ['13:00', '23:59'])],
    },
  ]
  const rule = clockRule(name, [{ objectType: 3, objectId: department.id }], { clockShifts })
  await office().ask(boss, () => attendanceApi.addRule(rule))
  return department
}
const enter = async (mobile: string, joinDate: string, department: { id: number; name: string }) => {
  const params = paramsOf(fieldsOf(kindOf(41)!), {
    employeeName: '吴敏',
    gender: '1',
    employeeType: '1',
    department: [{ id: department.id, name: department.name }],
    directSuperior: [],
    position: '-',
    mobile,
    joinDate,
  })
  await office().ask(boss, () => applicationApi.submit({ applicationType: 41, params, auditUser: [{ id: id(head) }] }))
  const { records } = (await office().ask(head, () => applicationApi.audit({ result: '0,3', pageSize: 100 }))).data
  const [{ id: applicationId }] = records.filter(it => it.applicationType === 41)
  expect((await office().ask(head, () => applicationApi.auditPass({ applicationId }))).msg).toBe('审批通过')
}

test('who was let in for too early a day misses none before the right one, unless they had come by then', async () => {
  const department = await open('设计部', '09:00', '18:00')
  const missed = async (mobile: string) =>
    (await sheet(mobile, '2026-12-28', '2027-01-04')).flatMap(line =>
      line['旷工（分钟）'] ? line['日期'].slice(5) : [],
    )

  for (const mobile of [late, came]) await enter(mobile, '2026-12-28', department)
  await at('2026-12-30T08:50:00')
  await punch(came)
  await at('2026-12-30T18:10:00')
  await punch(came)
  for (const day of ['2026-12-31', '2027-01-01', '2027-01-04', '2027-01-05']) await at(`${day}T08:00:00`)
  const before = ['12-29', '12-30', '12-31', '01-04']
  expect(await missed(late)).toEqual(before)
  for (const mobile of [late, came]) await enter(mobile, '2027-01-05', department)
  expect([await missed(late), await missed(came)]).toEqual([[], ['12-29', '12-31', '01-04']])

  const { records } = (await office().ask(boss, () => applicationApi.myApplication({ pageSize: 2 }))).data
  for (const paper of records) await office().ask(boss, () => applicationApi.applicationRevoke(paper.id, {}))
  expect(await missed(late), 'that was the slip').toEqual(before)
})

test('who was let in to a wrong department has had the hours of the right one since they began', async () => {
  const [wrong, right] = [await open('市场部', '08:00', '16:00'), await open('剧场部', '10:00', '19:00')]
  await at('2027-01-11T07:00:00')
  for (const who of [moved, paid]) await enter(who, '2027-01-11', wrong)
  for (const time of ['12T09:50', '12T19:05', '13T10:30', '13T19:05']) {
    await at(`2027-01-${time}:00`)
    for (const who of [moved, paid]) await punch(who)
  }
  await at('2027-01-14T08:00:00')
  const minutesLate = async (who: string) =>
    (await sheet(who, '2027-01-12', '2027-01-13')).map(line => line['迟到（分钟）'])
  expect(await minutesLate(moved)).toEqual(['110', '150'])
  await enter(moved, '2027-01-11', right)
  expect(await minutesLate(moved)).toEqual([undefined, '30'])
  await at('2027-02-25T08:00:00')
  await enter(paid, '2027-01-11', right)
  expect(await minutesLate(paid), 'after payday').toEqual(['110', '150'])
})
