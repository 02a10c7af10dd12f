import { expect, test } from 'vitest'
import { applicationApi, attendanceApi, reportApi } from '~/model/api'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { paramsOf } from '~/model/rules/templateFields'
import { clockRule, shifts } from '~/tests/clocking'
import { boss, head, reportOffice, tech } from '~/tests/reportOffice'

const { office, at, idOf, templateOf, members, write, cycles } = reportOffice()
type Template = { id: number; reportType: number; templateRules: { code: string; value: string; name: string }[] }

test('who heads a department follows its people, and nobody else', async () => {
  const { staff } = office().office
  const own = staff.people(staff.organizationsOf(idOf(head))[0].id).find(({ account }) => account.name === '唐一鸣')!
    .account.mobile
  const ids = await Promise.all(
    [own, tech].map(
      async who =>
        (await write(who, 4, { content: '见附件' }, { recipientUsers: [{ id: idOf(boss) }] })).data.id as number,
    ),
  )
  expect(await Promise.all(ids.map(async id => (await office().as(head)('GET', `report/${id}/detail?`)).code))).toEqual(
    [0, 403],
  )
  const counted = async (who: string) =>
    (await office().as(who)('GET', 'statistics/report/type/total')).data.find(
      (it: { reportTemplateVo: Template }) => it.reportTemplateVo.reportType === 4,
    )?.haveReport
  expect([await counted(head), await counted(tech)]).toEqual([1, undefined])
  const { roles } = (await office().as(head)('POST', 'common/token/refresh')).data
  expect(roles).toContain('ROLE_DEPARTMENT_MANAGER')
})

test('who has left the company reads what a colleague elsewhere has sent them since, and nothing of before', async () => {
  const { staff } = office().office
  const [author, reader] = ['13800000005', '13900000022']
  const { id: _, ...place } = staff.memberships.first({ userId: idOf(tech) })!
  const { id: here } = staff.memberships.add({ ...place, userId: idOf(reader) })
  const send = async () =>
    (await write(author, 4, { content: '见附件' }, { recipientUsers: [{ id: idOf(reader) }] })).data.id as number
  const before = await send()
  at('2026-11-02T10:00:00')
  staff.memberships.remove(here)
  const reads = async (report: number) => (await office().as(reader)('GET', `report/${report}/detail?`)).code
  const since = await send()
  expect([await reads(before), await reads(since)]).toEqual([403, 0])
  const { records } = (await office().ask(reader, () => reportApi.myReceive({}))).data
  expect(records.flatMap(({ reports }) => reports.map(({ id }) => id))).toEqual([since])
})

test('nobody owes a report of a period that they are on leave for', async () => {
  // A Monday.
  at('2026-11-16T08:00')
  await members(1, [idOf(tech), idOf(head)], { reportEndCurrent: '0', reportEndTime: '23:59' })
  for (const [type, reportEndTime] of [
    [5, '18:00'],
    [8, '10:00'],
  ] as const)
    await members(type, [idOf(tech), idOf(head)], { reportEndCurrent: '1', reportEndTime })
  await members(2, [idOf(tech)])
  for (const [who, startDate, endDate] of [
    [tech, '2026-11-16 09:00:00', '2026-11-18 18:00:00'],
    [head, '2026-11-17 14:00:00', '2026-11-17 18:00:00'],
    [tech, '2026-12-07 00:00:00', '2026-12-11 23:59:00'],
  ]) {
    const values = { leaveType: '1', startDate, endDate, duration: '4', reason: '休息' }
    const params = paramsOf(fieldsOf(kindOf(11)!), values)
    await office().ask(who, () =>
      applicationApi.submit({ applicationType: 11, params, auditUser: [{ id: idOf(boss) }] }),
    )
    const [{ id }] = (await office().ask(who, () => applicationApi.myApplication())).data.records
    expect(
      (await office().ask(boss, () => applicationApi.auditPass({ applicationId: id, auditOpinion: '' }))).code,
    ).toBe(0)
  }
  at('2026-11-20T12:00')
  const missing = async (type: number) => (await cycles(type, '2026-11-16', '2026-11-19')).map(([, , names]) => names)
  const [one, other] = [head, tech].map(who => office().account(who).name)
  // Also where there was still time on the next day.
  for (const type of [1, 5, 8]) expect(await missing(type)).toEqual([one, one, one, `${one},${other}`])
  expect(await missing(2), 'two days of the week were worked').toEqual([other])

  const { id } = await templateOf(2)
  const begunFor = async () =>
    (await office().ask(tech, () => reportApi.getTemplate(id))).data.periods!.find(({ isFirst }) => isFirst)?.period
  at('2026-12-07T08:00')
  expect(await begunFor()).toBe(new Date('2026-11-30T00:00:00+08:00').getTime())
  at('2026-12-14T08:00')
  expect(await begunFor(), 'back from a week of leave').toBeUndefined()
})

test('who works some days of the week, or rests by plan, owes no report of the others', async () => {
  at('2026-12-21T08:00')
  const ruleFor = async (name: string, who: string, more: object) => {
    const rule = clockRule(name, [{ objectType: 4, objectId: idOf(who) }], more)
    return (await office().ask(boss, () => attendanceApi.addRule(rule))).data.id
  }
  const [set] = clockRule('', []).clockShifts
  await ruleFor('三天', tech, { clockShifts: [{ ...set, week: '1,2,4' }] })
  const ruleId = await ruleFor('排班', head, { clockType: 3, clockShifts: [shifts.day] })
  const { records } = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data
  const days = [21, 22, 23, 24, 25].map(day => `2026-12-${day}`)
  const clockShiftSchedules = days.map(shiftDate => ({
    shiftDate,
    shiftId: records.find(({ name }) => name === (shiftDate.endsWith('22') ? '休息' : '早班'))!.id,
  }))
  await office().ask(boss, () =>
    attendanceApi.saveShiftSchedule({
      ruleId,
      startDate: `${days[0]} 00:00:00`,
      endDate: `${days[4]} 23:59:59`,
      userClockShiftSchedules: [{ userId: idOf(head), days, clockShiftSchedules }],
    }),
  )
  for (const day of [22, 23, 24, 25, 26]) {
    at(`2026-12-${day}T00:00:30`)
    await office().office.scheduledJobs.tick()
  }
  const all = await cycles(1, '2026-12-21', '2026-12-25')
  const missing = (who: string) =>
    all.flatMap(([date, , names]) => (names.includes(office().account(who).name) ? date : []))
  expect(missing(tech)).toEqual(['12-21', '12-22', '12-24'])
  expect(missing(head)).toEqual(['12-21', '12-23', '12-24', '12-25'])
})
