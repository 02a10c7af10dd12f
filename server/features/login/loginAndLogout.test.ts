import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const ask = async (
  url: string,
  payload?: object,
  remoteAddress = '10.0.0.1',
  method: 'POST' | 'PUT' = 'POST',
  token = '',
) =>
  (
    await office.app.inject({
      method,
      url: `/api/v1/${url}`,
      payload,
      remoteAddress,
      headers: token ? { authorization: `Bearer ${token}` } : {},
    })
  ).json()
const login = (mobile: string, code: string, ticket?: string, from?: string) =>
  ask('oauth/sms', { mobile, code, ticket, clientId: 'phone', platform: 2 }, from)

test('a logout ends every token of its login, and no other login', async () => {
  const mobile = '13800000005'
  const [phone, other] = [await login(mobile, 'halvo-demo'), await login(mobile, 'halvo-demo')].map(
    ({ data }) => data.token as string,
  )
  const [here, there] = office.office.staff.organizationsOf(office.account(mobile).id)
  const refresh = (token: string, id?: number) =>
    ask(`common/token/refresh${id ? `?organizationId=${id}` : ''}`, undefined, undefined, 'POST', token)
  const first = (await refresh(phone, here.id)).data.token
  const second = (await refresh(first, there.id)).data.token
  expect(new Set([phone, first, second]).size).toBe(3)

  // The first answer may have been lost; other than that a replaced token buys nothing.
  expect((await refresh(first, there.id)).data.token).toBe(second)
  expect((await refresh(phone, there.id)).code).toBe(10013)
  expect((await refresh(second, there.id)).data.token).toBe(second)

  const message = (await ask('im/login?clientId=elsewhere', undefined, undefined, 'POST', second)).data.token
  expect(office.office.im.tokens.find(message)).toMatchObject({
    clientId: 'phone',
    since: office.office.sessions.find(phone)!.since,
  })
  const { token, imLoginResponse } = (await login('13800000006', 'halvo-demo')).data
  expect(office.office.im.tokens.find(imLoginResponse.token)!.since).toBe(office.office.sessions.find(token)!.since)
  expect((await ask('wx/quit/login', undefined, undefined, 'PUT', second)).code).toBe(0)
  for (const token of [phone, first, second]) expect((await refresh(token)).code).toBe(10013)
  expect(office.office.im.tokens.find(message)).toBeUndefined()
  expect((await refresh(other)).code).toBe(0)
})

test('on a full disk people still log in, choose their company and read', async () => {
  const { sql } = office.office.store
  sql.exec('CREATE TABLE filler (text)')
  sql.pragma(`max_page_count = ${sql.pragma('page_count', { simple: true })}`)
  for (const size of [3000, 1])
    try {
      for (;;) sql.prepare('INSERT INTO filler VALUES (zeroblob(?))').run(size)
    } catch {
      /* Full. */
    }
  const replies = []
  for (let turn = 0; turn < 60; turn++) {
    const clientId = `phone ${turn}`.padEnd(60)
    replies.push(await ask('oauth/sms', { mobile: '13800000003', code: 'halvo-demo', clientId }, `10.9.${turn}.1`))
  }
  const [company] = office.office.staff.organizationsOf(office.account('13800000003').id)
  const { data } = replies.at(-1)
  const chosen = await ask(
    `common/token/refresh?organizationId=${company.id}`,
    undefined,
    undefined,
    'POST',
    data.token,
  )
  const { token } = await ask('im/login?platform=2', undefined, undefined, 'POST', chosen.data.token).then(
    it => it.data,
  )
  const written = ['session', 'im_token'].map(table => sql.prepare(`SELECT count(*) FROM ${table}`).pluck().get())
  sql.pragma('max_page_count = 1073741823')
  sql.exec('DROP TABLE filler')
  for (const count of written) expect(count, 'else there was room for all of them').toBeLessThan(replies.length)
  expect(new Set(replies.map(({ msg }) => msg))).toEqual(new Set(['登录成功']))
  expect(chosen.data.organization.id).toBe(company.id)
  expect(office.office.im.tokens.find(token)?.userId).toBe(office.account('13800000003').id)
  expect(office.office.sessions.find(data.token)?.userId).toBe(office.account('13800000003').id)
})
