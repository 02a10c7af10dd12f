import { expect, test } from 'vitest'
import { applicationApi, attendanceApi } from '~/model/api'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { paramsOf } from '~/model/rules/templateFields'
import { clockRule, interval } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, id, member, apply, sheet } = clockingOffice('2026-12-21T08:00:00')
const [whole, morning, waits, before] = ['13900000012', '13900000013', '13900000014', '13900000015']
const leave = (from: string, to: string) => ({ startDate: `${from}:00`, endDate: `${to}:00`, leaveType: '1' })

const hours = (from: string, to: string) => interval(from, to, ['04:00', '11:59'], ['12:00', '23:59'])
const addRule = async (people: string[], from: string, to: string) => {
  const clockShifts = [{ week: '1,2,3,4,5', isWorkday: 1, clockShiftTimeIntervals: [hours(from, to)] }]
  const rule = clockRule('办公室', people.map(member), { clockShifts })
  return (await office().ask(boss, () => attendanceApi.addRule(rule))).data.id
}
/** Of what they filed last. */
const periodOf = async (who: string) => {
  const [{ params }] = (await office().ask(who, () => applicationApi.myApplication({ pageSize: 1 }))).data.records
  return ['startDate', 'endDate'].map(code =>
    new Date(Number(params.find(it => it.code === code)!.value) + 8 * 3_600_000).toISOString().slice(8, 16),
  )
}

test('leave that lasts until work is over still does when HR puts its hours right, and back again', async () => {
  const ruleId = await addRule([whole, morning, waits, before], '09:00', '17:00')
  const put = async (from: string, to: string) => {
    const [set] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
    const clockShiftTimeIntervals = [{ ...set.clockShiftTimeIntervals![0], ...hours(from, to) }]
    expect(
      (await office().ask(boss, () => attendanceApi.putTime(set.id, { ...set, clockShiftTimeIntervals }))).msg,
    ).toBe('修改成功')
  }

  await at('2026-12-23T08:00:00')
  expect(await apply(before, 11, leave('2026-12-22 09:00', '2026-12-22 17:00'))).toBe('审批通过')
  expect(await apply(whole, 11, leave('2026-12-24 09:00', '2026-12-25 17:00'))).toBe('审批通过')
  expect(await apply(morning, 11, leave('2026-12-25 09:00', '2026-12-25 12:00'))).toBe('审批通过')
  const params = paramsOf(fieldsOf(kindOf(11)!), { ...leave('2026-12-25 09:00', '2026-12-25 17:00'), reason: '-' })
  await office().ask(waits, () => applicationApi.submit({ applicationType: 11, params, auditUser: [{ id: id(boss) }] }))
  // A slip on the way.
  await put('08:30', '21:00')
  await at('2026-12-23T08:05:00')
  await put('08:30', '18:00')
  expect(await Promise.all([whole, morning, waits, before].map(periodOf))).toEqual([
    ['24T08:30', '25T18:00'],
    ['25T08:30', '25T12:00'],
    ['25T08:30', '25T18:00'],
    ['22T09:00', '22T17:00'],
  ])
  const [{ id: applicationId }] = (await office().ask(boss, () => applicationApi.audit({ result: '0,3' }))).data.records
  expect((await office().ask(boss, () => applicationApi.auditPass({ applicationId }))).msg).toBe('审批通过')
  // Days gone by, too.
  await office().ask(boss, () => attendanceApi.mendDays(ruleId))

  await at('2026-12-28T08:00:00')
  const told = async (who: string, date: string) =>
    (await sheet(who, date)).map(line => `${line['旷工（分钟）'] || 0} ${line['请假（小时）']}`)
  expect(await told(whole, '2026-12-25')).toEqual(['0 9.5'])
  expect(await told(morning, '2026-12-25'), 'the afternoon').toEqual(['360 3.5'])
  expect(await told(waits, '2026-12-25')).toEqual(['0 9.5'])
  expect(await told(before, '2026-12-22')).toEqual(['0 9.5'])
})

test('the same where the rule is deleted and made anew', async () => {
  const who = '13900000016'
  const ruleId = await addRule([who], '09:00', '17:00')
  expect(await apply(who, 11, leave('2026-12-30 09:00', '2026-12-30 17:00'))).toBe('审批通过')
  await at('2026-12-28T08:05:00')
  await office().ask(boss, () => attendanceApi.delRule(ruleId, {}))
  await at('2026-12-28T08:10:00')
  await addRule([who], '09:00', '18:00')
  expect(await periodOf(who)).toEqual(['30T09:00', '30T18:00'])
})
