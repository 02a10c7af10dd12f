import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())
afterEach(() => vi.restoreAllMocks())

const fault = { message: 'TypeError: Invalid time value', code: 'e.date.toISOString()', page: '/pages/login/login' }
/** From a phone on which nobody is logged in. */
const tell = async (body: object, remoteAddress = '10.0.0.1') =>
  (
    await office.app.inject({
      method: 'POST',
      url: '/api/v1/common/fault',
      payload: { ...fault, version: '1.1.51', engine: 'Chrome', ...body },
      remoteAddress,
    })
  ).json().code
const morning = (date: string) => office.office.scheduledJobs.tick(new Date(`${date} 08:00`).getTime())

test('the operator reads each fault once, and in the morning how often it came', async () => {
  const printed = vi.spyOn(console, 'error').mockReturnValue()
  const lines = () => printed.mock.calls.splice(0).map(([text]) => text)
  await morning('2035-01-01')
  for (const from of ['10.0.0.1', '10.0.0.2', '10.0.0.3']) expect(await tell({}, from)).toBe(0)
  await tell({ message: 'Error: another' })
  expect(lines()).toEqual([
    'A fault in the app: TypeError: Invalid time value, on /pages/login/login\n  e.date.toISOString()\n  1.1.51; Chrome',
    expect.stringContaining('another'),
  ])
  await morning('2035-01-02')
  expect(lines()).toEqual([
    'A fault in the app, 3 times within a day: TypeError: Invalid time value, on /pages/login/login',
  ])
  await tell({})
  expect(lines()).toHaveLength(1)
})

test('nobody fills the terminal, nor writes there what it would obey or what people wrote', async () => {
  const printed = vi.spyOn(console, 'error').mockReturnValue()
  for (const wrong of [{ message: '\u001b[2J' }, { message: '请假事由' }, { code: 'x'.repeat(2000) }, { page: 5 }])
    expect(await tell(wrong)).not.toBe(0)
  expect(printed).not.toHaveBeenCalled()
  for (let n = 0; n < 120; n++) await tell({ message: `Error: ${n % 40}` }, '10.0.0.9')
  expect(printed).toHaveBeenCalledTimes(20)
  await tell({ message: 'Error: a real one' }, '10.0.0.10')
  expect(printed).toHaveBeenLastCalledWith(expect.stringContaining('a real one'))
  for (let n = 0; n < 100; n++) await tell({ message: `Error: more ${n}` }, `10.1.${n >> 3}.1`)
  expect(printed.mock.calls.length).toBeLessThanOrEqual(50)
})
