import { expect, test } from 'vitest'
import { applicationApi, attendanceApi } from '~/model/api'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { paramsOf } from '~/model/rules/templateFields'
import { clockRule } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, id, sheet, punch, organizationId } = clockingOffice('2026-12-28T08:00:00')
const [head, late, came] = ['13800000002', '13612340000', '13612340001']

test('who was let in for too early a day misses none before the right one, unless they had come by then', async () => {
  const { departments } = office().office.staff
  const department = departments.add({ name: '设计部', organizationId: organizationId(), parentId: organizationId() })
  await office().ask(boss, () =>
    attendanceApi.addRule(clockRule('办公室', [{ objectType: 3, objectId: department.id }])),
  )
  const enter = async (mobile: string, joinDate: string) => {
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
    await office().ask(boss, () =>
      applicationApi.submit({ applicationType: 41, params, auditUser: [{ id: id(head) }] }),
    )
    const { records } = (await office().ask(head, () => applicationApi.audit({ result: '0,3', pageSize: 100 }))).data
    const [{ id: applicationId }] = records.filter(it => it.applicationType === 41)
    expect((await office().ask(head, () => applicationApi.auditPass({ applicationId }))).msg).toBe('审批通过')
  }
  const missed = async (mobile: string) =>
    (await sheet(mobile, '2026-12-28', '2027-01-04')).flatMap(line =>
      line['旷工（分钟）'] ? line['日期'].slice(5) : [],
    )

  for (const mobile of [late, came]) await enter(mobile, '2026-12-28')
  await at('2026-12-30T08:50:00')
  await punch(came)
  await at('2026-12-30T18:10:00')
  await punch(came)
  for (const day of ['2026-12-31', '2027-01-01', '2027-01-04', '2027-01-05']) await at(`${day}T08:00:00`)
  const before = ['12-29', '12-30', '12-31', '01-04']
  expect(await missed(late)).toEqual(before)
  for (const mobile of [late, came]) await enter(mobile, '2027-01-05')
  expect([await missed(late), await missed(came)]).toEqual([[], ['12-29', '12-31', '01-04']])

  const { records } = (await office().ask(boss, () => applicationApi.myApplication({ pageSize: 2 }))).data
  for (const paper of records) await office().ask(boss, () => applicationApi.applicationRevoke(paper.id, {}))
  expect(await missed(late), 'that was the slip').toEqual(before)
})
