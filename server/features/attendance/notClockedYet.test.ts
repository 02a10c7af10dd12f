import { expect, test } from 'vitest'
import { attendanceApi } from '~/model/api'
import { clockRule } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'
import { linesOf } from '~/tests/sheet'

const { office, boss, at, id, member, organizationId, punch, apply, days } = clockingOffice('2026-11-02T08:00:00')
const [head, away, never] = ['13800000002', '13900000005', '13900000006']
const today = '2026-11-03'

test('at any hour of a workday a head finds all their people: who came, who is away, and who should have come', async () => {
  const { staff } = office().office
  const heads = staff.headed(id(head), organizationId())
  const people = staff.people(organizationId()).filter(({ departmentId }) => departmentId && heads(departmentId))
  expect(people.map(({ userId }) => userId)).toEqual([head, away, never].map(id))
  await office().ask(boss, () => attendanceApi.addRule(clockRule('营销考勤', [head, away, never].map(member))))
  const leave = { startDate: `${today} 09:00:00`, endDate: `${today} 18:00:00`, leaveType: '3', duration: '9' }
  expect(await apply(away, 11, leave)).toBe('审批通过')

  const told = async () => {
    const range = days(today)
    const rows = (await office().ask(head, () => attendanceApi.getStatisticStaffAll(range))).data
    const absent = (await office().ask(head, () => attendanceApi.getAttendanceAll({ ...range, attendanceType: [11] })))
      .data
    const total = (await office().ask(head, () => attendanceApi.getAbnormalAll(range))).data
    expect(total.normal + total.abnormal).toBe(rows.length)
    const sheet = await office().app.inject({
      url: `/api/v1/attendance/export?startDate=${today}&endDate=${today}&userIds=${people.map(it => it.userId)}`,
      headers: { authorization: `Bearer ${office().token(head)}` },
    })
    const names = new Set([...rows.map(row => row.clockUserName), ...absent.map(row => row.applicationUserName)])
    return {
      missing: rows.filter(row => row.notClocked).map(row => row.clockUserId),
      counted: total.notClocked,
      all: names.size,
      sheet: linesOf(sheet.rawPayload).map(line => [line.姓名, line.上班结果]),
    }
  }
  const nameOf = (mobile: string) => office().account(mobile).name
  await at(`${today}T08:50:00`)
  await punch(head)
  expect(await told(), 'work has not begun').toMatchObject({ missing: [], counted: 0 })
  for (const time of ['09:00:30', '12:00:00', '17:59:00']) {
    await at(`${today}T${time}`)
    expect(await told(), time).toMatchObject({ missing: [id(never)], counted: 1, all: 3 })
  }
  expect((await told()).sheet).toEqual([
    [nameOf(head), '正常'],
    [nameOf(never), '未打卡'],
  ])
  // From here on the day itself says it.
  for (const time of [`${today}T18:00:10`, `${today}T20:48:00`, '2026-11-04T09:30:00']) {
    await at(time)
    expect(await told(), time).toMatchObject({ missing: [], counted: 0, all: 3 })
  }
})
