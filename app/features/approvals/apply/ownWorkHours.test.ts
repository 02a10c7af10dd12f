import { expect, test } from 'vitest'
import { sendWith } from '~/model/api/service'
import type { OwnRule } from '~/model/records/attendance'
import { leaveHours } from './ownWorkHours'

test('a leave to come takes what the office says of its days, which may be special ones', async () => {
  const day = '2099-01-31'
  const rule = { id: 1, clockType: 1, clockShifts: [] } as unknown as OwnRule
  const days = [{ date: day, spans: [{ in: 600, out: 900 }] }]
  sendWith(() => Promise.resolve({ code: 0, msg: '', data: [{ ...rule, days }] }))
  const [from, to] = ['00:00', '23:00'].map(time => new Date(`${day}T${time}`).getTime())
  expect(await leaveHours(from, to, rule)).toBe(5)
})
