import { expect, test } from 'vitest'
import { sendWith } from '~/model/api/service'
import type { OwnRule } from '~/model/records/attendance'
import { leaveHours } from './ownWorkHours'

test('a leave to come says the whole hours of its days, as the office tells them, and what pay counts of these', async () => {
  const day = '2099-01-31'
  const rule = { id: 1, clockType: 1, clockShifts: [] } as unknown as OwnRule
  const days = [{ date: day, spans: [{ in: 600, out: 900 }], rest: [[720, 780]] }]
  sendWith(() => Promise.resolve({ code: 0, msg: '', data: [{ ...rule, days }] }))
  const [from, to] = ['00:00', '23:00'].map(time => new Date(`${day}T${time}`).getTime())
  expect(await leaveHours(from, to, rule)).toEqual({ said: 5, taken: 4 })
})
