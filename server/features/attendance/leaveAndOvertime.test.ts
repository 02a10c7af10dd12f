import { expect, test } from 'vitest'
import { applicationApi, attendanceApi } from '~/model/api'
import { leave } from '~/model/rules/applicationTypes'
import { clockRule } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, id, member, organizationId, apply, sheet } = clockingOffice('2026-11-02T07:00:00')
const [filer, clerk, other] = ['13800000003', '13800000004', '13900000011']
const lastOf = async (mobile: string) => {
  const { data } = await office().ask(mobile, () =>
    applicationApi.myApplication({ applicationType: leave, pageSize: 1 }),
  )
  return Number(data.records[0].id)
}
const recall = async (mobile: string, application: number) =>
  (await office().ask(mobile, () => applicationApi.applicationRevoke(application, {}))).code === 0
const detail = async (mobile: string, applicationId: number) =>
  (await office().ask(mobile, () => applicationApi.auditDetail({ applicationId }))).data

test('agreed leave is taken back by whoever has no gain by it', async () => {
  await office().ask(boss, () => attendanceApi.addRule(clockRule('办公', [filer, other].map(member)) as never))
  const { staff } = office().office
  staff.memberships.change(staff.membership(id(clerk), organizationId())!.id, { roles: ['ROLE_PERSONNEL_MANAGER'] })
  const ask = async (who: string, first: string, last = first) => {
    expect(
      await apply(who, leave, { startDate: `${first} 09:00:00`, endDate: `${last} 18:00:00`, leaveType: '1' }),
    ).toBe('审批通过')
    return lastOf(who)
  }
  await at('2026-11-03T08:00:00')
  const [gone, next, own] = [
    await ask(filer, '2026-11-04', '2026-11-06'),
    await ask(filer, '2026-11-09', '2026-11-13'),
    await ask(clerk, '2026-11-04'),
  ]
  const slip = await ask(other, '2026-11-02')
  const may = async (who: string, application: number) => !!(await detail(who, application))?.mayRecall
  // Whoever agreed has until midnight.
  expect([await may(boss, slip), await may(other, slip)]).toEqual([true, false])
  expect(await recall(boss, slip)).toBe(true)
  expect(await detail(other, slip)).toMatchObject({ status: 2, auditProcess: expect.anything() })

  await at('2026-11-11T12:00:00')
  expect(await may(filer, gone), 'days gone by').toBe(false)
  expect([await may(clerk, gone), await may(clerk, own), await may(boss, own)]).toEqual([true, false, true])
  // Back early: the rest ends, what lies before stays.
  expect(await recall(filer, next)).toBe(true)
  expect((await detail(filer, next)).status).toBe(1)
  await at('2026-11-14T09:00:00')
  const lines = await sheet(filer, '2026-11-09', '2026-11-13')
  expect(lines.map(line => line['请假（小时）'] ?? '')).toEqual(['9', '9', '3', '', ''])
  expect(lines.at(-1)!['旷工（分钟）']).toBe('540')
  expect(await recall(clerk, gone)).toBe(true)
  expect((await sheet(filer, '2026-11-04'))[0]['旷工（分钟）']).toBe('540')
})
