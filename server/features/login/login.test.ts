import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

test('only the whole code logs in, and only once', async () => {
  const mobile = '13700000009'
  const terminal = vi.spyOn(console, 'log').mockImplementation(() => {})
  const ask = async (url: string, payload?: object) => (await office.app.inject({ method: 'POST', url: `/api/v1/${url}`, payload })).json()
  const { data: ticket } = await ask(`common/sms/ticket?mobile=${mobile}`)
  const code = /SMS \d+: (\d{6})/.exec(terminal.mock.calls.flat().join('\n'))![1]
  terminal.mockRestore()
  const login = (given: string) => ask('oauth/sms', { mobile, code: given, ticket, clientId: 'test', platform: 2 })
  for (const wrong of [`${code}1`, code.slice(1), '一二三四五六']) expect((await login(wrong)).msg).toBe('验证码错误')
  expect((await login(code)).code).toBe(0)
  expect((await login(code)).code).not.toBe(0)
})
