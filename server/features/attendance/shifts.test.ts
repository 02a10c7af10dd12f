import { beforeAll, expect, test } from 'vitest'
import { attendanceApi } from '~/model/api'
import { clockRule } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, member } = clockingOffice('2026-11-02T07:00:00')

beforeAll(async () => {
  await office().ask(boss, () => attendanceApi.addRule(clockRule('上班', [member('13800000003')])))
})

test("two managers can't give a day two sets of times, nor take the last one away", async () => {
  const [rule] = (await office().ask(boss, () => attendanceApi.getClockList())).data.records.filter(
    it => it.name === '上班',
  )
  const [{ id, ...set }] = rule.clockShifts
  const [times] = set.clockShiftTimeIntervals!
  const add = async (more: object) =>
    (await office().ask(boss, () => attendanceApi.addTime({ ...set, ruleId: rule.id, ...more }))).msg
  expect(await add({ week: '5,6' })).toBe('当前日期已被占用')
  expect(
    await add({
      week: '6',
      clockShiftTimeIntervals: [times, { ...times, clockInTime: '17:00', clockOutTime: '20:00' }],
    }),
  ).toBe('请设置合理的时间段')
  expect(await office().ask(boss, () => attendanceApi.delTime(id))).toMatchObject({ msg: '至少需要一个班次' })
})
