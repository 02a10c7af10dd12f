import { expect, test } from 'vitest'
import { addressBookApi, attendanceApi } from '~/model/api'
import { clockRule } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, id, days, member, organizationId, apply, punch } = clockingOffice('2026-10-30T08:00:00')

test('a month that is over stays with the heads whose people they were then, whoever moves, comes back or goes', async () => {
  const { staff } = office().office
  const [former, next, above, mover, leaver, stays] = [
    '13900000011',
    '13900000012',
    '13900000013',
    '13900000014',
    '13900000015',
    '13900000016',
  ]
  const place = (mobile: string) => staff.membership(id(mobile), organizationId())!
  const add = (name: string, parentId: number) =>
    staff.departments.add({ name, organizationId: organizationId(), parentId }).id
  const whole = add('工程部', organizationId())
  const [one, other] = ['一队', '二队'].map(name => add(name, whole))
  for (const [who, at, heads] of [
    [former, one, [one]],
    [next, other, [other]],
    [above, whole, [whole]],
    [mover, one, []],
    [leaver, one, []],
    [stays, other, []],
  ] as const)
    staff.memberships.change(place(who).id, { departmentId: at, heads: [...heads] })
  const people = [mover, leaver, stays]
  await office().ask(boss, () => attendanceApi.addRule(clockRule('工地', people.map(member))))

  const november = days('2026-11-01', '2026-11-30')
  const told = async (head: string) => {
    const ask = <T>(request: () => Promise<{ data: T }>) =>
      office()
        .ask(head, request)
        .then(({ data }) => data)
    return {
      total: await ask(() => attendanceApi.getAbnormalAll(november)),
      list: await ask(() => attendanceApi.getStatisticStaffAll(november)),
      leave: await ask(() => attendanceApi.getAttendanceAll(november)),
      away: await ask(() => attendanceApi.getAttendanceListAll(november)),
      overtime: await ask(() => attendanceApi.getOvertimeDetailAll({ ...november, dateTypes: [] } as never)),
      outside: await ask(() => attendanceApi.getEgressDetail(november)),
    }
  }
  const heads = [boss, former, next, above]
  const photograph = async () => {
    const found = []
    for (const head of heads) found.push(await told(head))
    // Names are told apart by where people are now.
    return JSON.stringify(found, (key, value: unknown) => (key === 'departmentName' ? undefined : value), 1)
  }

  expect(
    await apply(mover, 11, { startDate: '2026-11-05 09:00:00', endDate: '2026-11-05 18:00:00', leaveType: '1' }),
  ).toBe('审批通过')
  expect(await apply(mover, 14, { startDate: '2026-11-07 09:00:00', endDate: '2026-11-07 12:00:00' })).toBe('审批通过')
  await at('2026-11-03T08:55:00')
  for (const who of people) expect(await punch(who)).toBe('打卡成功')
  for (let date = 4; date <= 30; date++) await at(`2026-11-${String(date).padStart(2, '0')}T00:00:10`)
  await at('2026-12-01T00:00:10')
  const before = await photograph()
  const absences = async (head: string) =>
    (await told(head)).list.map(({ clockUserId, detail }) => [
      clockUserId,
      detail.find(({ result }) => result === 5)?.time,
    ])
  expect(await absences(former)).toEqual([
    [id(mover), 19],
    [id(leaver), 20],
  ])

  const move = (mobile: string, departmentId: number) => staff.memberships.change(place(mobile).id, { departmentId })
  move(mover, other)
  staff.memberships.remove(place(leaver).id)
  expect(await photograph()).toBe(before)
  expect((await absences(next)).length, 'nobody is gained for the month before').toBe(1)
  for (let date = 2; date <= 9; date++) await at(`2026-12-0${date}T00:00:10`)
  // Once more, and out of sight of both.
  move(mover, whole)
  await at('2026-12-10T00:00:10')
  expect(await photograph()).toBe(before)

  // Their team is dissolved: whoever is above it had them all the same.
  expect((await office().ask(boss, () => addressBookApi.deldepartment({ id: one }))).msg).toBe('删除成功')
  expect((await absences(above)).length).toBe(3)

  const seen = async (head: string, range: ReturnType<typeof days>) => {
    const { data, code } = await office().ask(head, () =>
      attendanceApi.getStatisticStaff({ ...range, userId: id(mover) } as never),
    )
    return code ? code : (data as unknown[]).length
  }
  const december = days('2026-12-01', '2026-12-31')
  expect(await Promise.all([former, next, above].map(head => seen(head, november)))).toEqual([403, 403, 21])
  expect(await Promise.all([former, next, above].map(head => seen(head, december)))).toEqual([403, 6, 7])
})
