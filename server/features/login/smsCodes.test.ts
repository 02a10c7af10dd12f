import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { hasLetters } from '~/model/rules/loginCodes'
import { codeWaits } from '~/model/rules/mobileNumbers'
import { blockedThread } from '~/server/core/jobs/blockedThread'
import { openTestOffice } from '~/tests/office'
import { networkOf } from '../../core/requests/knownNetworks'
import { loginTries } from './loginTries'

let office: Awaited<ReturnType<typeof openTestOffice>>
let later = 0
const codes = new Map<string, string>()
const told = vi.spyOn(console, 'warn')
/** What the operator reads of logins: a busy machine says more. */
const toldOfLogins = () => told.mock.calls.flat().filter(text => /^SMS:|passwords/.test(text))

beforeAll(async () => {
  office = await openTestOffice()
  const now = performance.now.bind(performance)
  // Days that a test lets go by kept nobody waiting.
  blockedThread.now = now
  vi.spyOn(performance, 'now').mockImplementation(() => now() + later)
  office.office.sms.send = async (mobile, code) => void codes.set(mobile, code)
})
beforeEach(() => {
  later += 48 * 3_600_000
  told.mockReset().mockReturnValue()
})
afterAll(async () => {
  vi.restoreAllMocks()
  await office.close()
})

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
const ticketOf = async (mobile: string, from?: string) => {
  later += 51_000
  return ask(`common/sms/ticket?mobile=${mobile}`, undefined, from)
}
const login = (mobile: string, code: string, ticket?: string, from?: string) =>
  ask('oauth/sms', { mobile, code, ticket, clientId: 'phone', platform: 2 }, from)

test('only the whole code logs in, only once, in its time, and only who asked for it', async () => {
  const mobile = '13700000009'
  const { data: ticket } = await ticketOf(mobile)
  const code = codes.get(mobile)!
  for (const wrong of [`${code}1`, code.slice(1), '一二三四五六'])
    expect((await login(mobile, wrong, ticket)).msg).toBe('验证码错误')
  const over = '验证码已过期，请重新获取'
  expect((await login('13800000001', code, ticket)).msg).toBe(over)
  const hour = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_000)
  expect((await login(mobile, code, ticket)).msg).toBe(over)
  hour.mockRestore()
  expect((await login(mobile, code, ticket)).code).toBe(0)
  expect((await login(mobile, code, ticket)).msg).toBe(over)
})

test('codes are guessed twenty times a day at most, whatever else is asked; the owner still gets in', async () => {
  const [mobile, thief] = ['13800000002', '6.6.6.6']
  const guess = async (from: string) => {
    let tried = 0
    for (let tickets = 0; tickets < 20; tickets++) {
      const { data: ticket } = await ticketOf(mobile, from)
      if (!ticket) break
      // Many made-up numbers make nothing forgotten.
      await Promise.all(
        Array.from({ length: 50 }, (_, at) =>
          ask(
            `common/sms/ticket?mobile=137${tickets}${String(at).padStart(8 - String(tickets).length, '0')}`,
            undefined,
            from,
          ),
        ),
      )
      const wrong = codes.get(mobile) === '000000' ? '111111' : '000000'
      while ((await login(mobile, wrong, ticket, from)).msg.startsWith('验证码错误')) tried++
    }
    return tried
  }
  expect(await guess(thief)).toBeLessThanOrEqual(20)
  expect(await guess('6.6.6.7')).toBeLessThanOrEqual(20)
  later += 24 * 3_600_000
  expect(await guess(thief)).toBeLessThanOrEqual(20)
  const { data: ticket } = await ticketOf(mobile)
  expect((await login(mobile, codes.get(mobile)!, ticket)).code).toBe(0)
})

test('who guesses the codes of 500 people from thousands of networks comes to nothing, and each of them still gets in', async () => {
  const { staff, knownNetworks } = office.office
  const people = Array.from({ length: 500 }, (_, at) => ({
    mobile: `13500001${String(at).padStart(3, '0')}`,
    home: `10.9.${at % 250}.${at}`,
    away: `127.9.${at % 250}.${at}`,
  }))
  office.office.atomic(() => {
    for (const { mobile, home } of people) knownNetworks.came(staff.addAccount({ mobile }).id, networkOf(home))
  })
  /** How likely one of the guesses was right: all tickets are there before the first guess. */
  const guesses = async (wave: number, victims = people) => {
    const tickets: { mobile: string; from: string; ticket: string; chance: number }[] = []
    for (const [at, { mobile }] of victims.entries())
      for (const from of [`6.${wave}.${at % 250}.${at}`, `7.${wave}.${at % 250}.${at}`]) {
        const { data: ticket } = await ask(`common/sms/ticket?mobile=${mobile}`, undefined, from)
        tickets.push({ mobile, from, ticket, chance: (hasLetters(ticket) ? 30 : 10) ** -6 })
      }
    let sum = 0
    for (const { mobile, from, ticket, chance } of tickets)
      while ((await login(mobile, 'x', ticket, from)).msg.startsWith('验证码错误')) sum += chance
    return sum
  }
  const most = 1000 / 10 ** 6
  expect(await guesses(1)).toBeCloseTo(most, 8)
  later += 3_600_000
  expect(await guesses(2, people.slice(0, 100))).toBeLessThan(most / 100)
  // Now and then six of thirty are all digits.
  expect([...codes.values()].filter(code => /^(?=.*[A-Z])\w{6}$/.test(code)).length).toBeGreaterThan(90)
  expect(toldOfLogins().filter(text => text.includes('wrong'))).toEqual([
    expect.stringMatching(/^SMS: 1000 wrong login codes/),
  ])

  later += 3_600_000
  const entered: Record<string, number> = {}
  for (const { mobile, home, away } of people)
    for (const [way, from] of Object.entries({ away, home })) {
      const { data: ticket } = await ask(`common/sms/ticket?mobile=${mobile}`, undefined, from)
      const { msg } = await login(mobile, codes.get(mobile)!.toLowerCase(), ticket, from)
      const result = `${way}, ${hasLetters(ticket) ? 'letters' : 'digits'}: ${msg}`
      entered[result] = (entered[result] ?? 0) + 1
    }
  expect(entered).toEqual({ 'away, letters: 登录成功': 500, 'home, digits: 登录成功': 500 })
})

test('who asks for all codes of a number, in its owner’s office and everywhere else, locks them out in neither', async () => {
  const [mobile, work] = ['13800000006', '10.5.5.5']
  expect((await login(mobile, 'halvo-demo', undefined, work)).code).toBe(0)
  const [now, begun] = [Date.now.bind(Date), later]
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() + later - begun)
  const sent = vi.spyOn(office.office.sms, 'send')
  const outside = (at: number) => `127.${at >> 8}.1.${at & 255}`
  const codesSent = async (times: number, from: (at: number) => string) => {
    sent.mockClear()
    for (let at = 0; at < times; at++) await ticketOf(mobile, from(at))
    return sent.mock.calls.length
  }
  // Ten at work, fifty in all elsewhere, and from then on one each ten minutes.
  expect([await codesSent(80, () => work), await codesSent(120, outside)]).toEqual([10 + 6, 34 + 7])
  expect(toldOfLogins()).toContainEqual(
    expect.stringMatching(`^SMS: 50 login codes went to ${office.account(mobile).name} \\(${mobile}\\)`),
  )
  for (const from of [work, '6.5.5.5']) {
    later += 10 * 60_000
    // The others were quicker: it is the owner who reads it.
    const first = await ticketOf(mobile, from === work ? work : outside(999))
    const { data: ticket } = await ticketOf(mobile, from)
    expect([first.code, (await login(mobile, codes.get(mobile)!, ticket, from)).msg]).toEqual([0, '登录成功'])
  }
  clock.mockRestore()
  sent.mockRestore()
})

test('from many networks nobody tries more passwords for one number than a day allows; its owner still gets in', async () => {
  const [mobile, home] = ['13800000006', '10.5.5.5']
  expect((await login(mobile, 'halvo-demo', undefined, home)).code).toBe(0)
  for (let at = 0; at < 990; at++) office.office.rateLimits.add(loginTries.wrongPasswordsOfStrangers(mobile))
  const tries = await Promise.all(Array.from({ length: 20 }, (_, at) => login(mobile, 'x', undefined, `127.1.1.${at}`)))
  expect(tries.filter(({ msg }) => msg === '账号或密码错误')).toHaveLength(10)
  expect((await login(mobile, 'halvo-demo', undefined, home)).code).toBe(0)
  expect(toldOfLogins()).toEqual([
    expect.stringMatching(`^1000 wrong passwords .+${office.account(mobile).name} \\(${mobile}\\)`),
  ])
})

test('who shares a desk logs in by code all day; whoever has codes sent to all colleagues is named', async () => {
  const [mobile, desk, elsewhere] = ['13800000003', '10.4.4.4', '6.4.4.4']
  const replies = []
  for (let times = 0; times < 25; times++) {
    const { data: ticket } = await ticketOf(mobile, desk)
    replies.push((await login(mobile, codes.get(mobile)!, ticket, desk)).msg)
  }
  expect(new Set(replies)).toEqual(new Set(['登录成功']))
  expect(toldOfLogins()).toEqual([])
  for (const { mobile } of office.office.staff.accounts.find().slice(0, 20))
    for (let times = 0; times < 10; times++) await ticketOf(mobile, elsewhere)
  expect(toldOfLogins()).toEqual([expect.stringMatching(/100 login codes went to people .+ 6\.4\.4\.4\./)])
})

test('wrong passwords lock out neither the owner elsewhere nor an SMS code', async () => {
  const mobile = '13800000003'
  for (let tries = 0; tries < 12; tries++) await login(mobile, 'wrong')
  expect((await login(mobile, 'halvo-demo')).msg).toContain('频繁')
  expect((await login(mobile, 'halvo-demo', undefined, '10.0.0.2')).code).toBe(0)
  const { data: ticket } = await ticketOf(mobile)
  expect((await login(mobile, codes.get(mobile)!, ticket)).code).toBe(0)
})

test('others who ask for codes all day keep nobody out, be it at home or on the way', async () => {
  const [mobile, home] = ['13800000007', '10.7.7.7']
  expect((await login(mobile, 'halvo-demo', undefined, home)).code).toBe(0)
  for (const from of ['6.6.7.1', '6.6.7.2', '6.6.7.3', '6.6.7.4'])
    for (let at = 0; at < 10; at++) await ticketOf(mobile, from)
  const away = '6.6.7.5'
  const onTheWay = await ticketOf(mobile, away)
  // Somebody else had it sent: it is as good.
  const sentBefore = await ask(`common/sms/ticket?mobile=${mobile}`, undefined, '6.6.7.6')
  expect([
    onTheWay.code,
    sentBefore.code,
    (await login(mobile, codes.get(mobile)!, sentBefore.data, '6.6.7.6')).code,
  ]).toEqual([0, 0, 0])
  const asked = []
  for (let at = 0; at < 5; at++) asked.push((await ticketOf(mobile, away)).msg)
  expect(new Set(asked)).toEqual(new Set(['验证码已发送']))
  expect((await ticketOf(mobile, '6.6.7.4')).msg).toBe('今日获取验证码次数过多，请改用移动数据或明天再试')
  const { data: ticket } = await ticketOf(mobile, home)
  const again = await ask(`common/sms/ticket?mobile=${mobile}`, undefined, home)
  expect([again.code, again.data === ticket]).toEqual([0, false])
  expect((await login(mobile, codes.get(mobile)!, again.data, home)).code).toBe(0)
  expect((await login(mobile, codes.get(mobile)!, ticket, home)).code, 'one code logs in once').not.toBe(0)
})

test('a guest in the building locks out nobody who has logged in there', async () => {
  const [mobile, building] = ['13800000004', '10.8.8.8']
  const get = async () => [
    (await ticketOf(mobile, building)).code,
    (await login(mobile, 'halvo-demo', undefined, building)).code,
  ]
  expect(await get()).toEqual([0, 0])
  const network = networkOf(building)
  for (let at = 0; at < 1000; at++) {
    if (at === 999) expect((await ticketOf('13700000010', building)).code, 'colleagues who are new there').toBe(0)
    office.office.rateLimits.add(loginTries.wrongCodesFrom(network), loginTries.wrongPasswordsFrom(network))
  }
  expect(await get()).toEqual([0, 0])
  for (const other of ['13800000003', '13700000011'])
    expect((await ticketOf(other, building)).msg).toBe('此网络今日验证码错误过多，请改用移动数据或明天再试')
  expect(toldOfLogins()).toEqual([expect.stringMatching(/^SMS: 1000 wrong login codes .+ 10\.8\.8\.8 /)])
  expect((await login('13800000003', 'halvo-demo', undefined, building)).code).not.toBe(0)
})

test('whoever has codes sent to made-up numbers costs the company little, but for the day on which many join', async () => {
  const sentTo = async (people: number, from: (at: number) => string) => {
    later += 48 * 3_600_000
    const replies = await Promise.all(
      Array.from({ length: people }, (_, at) =>
        ask(`common/sms/ticket?mobile=1350000${String(at).padStart(4, '0')}`, undefined, from(at)),
      ),
    )
    return replies.filter(({ code }) => !code).length
  }
  const [one, many] = [() => '6.6.8.1', (at: number) => `6.7.${at % 200}.1`]
  expect([await sentTo(40, one), await sentTo(520, many)]).toEqual([30, 500])
  expect(toldOfLogins()).toEqual([
    expect.stringMatching(/^SMS: 30 .+SMS_NEWCOMERS/),
    expect.stringMatching(/^SMS: 500 .+SMS_NEWCOMERS/),
  ])
  office.office.settings.newcomers = 600
  expect([await sentTo(620, one), await sentTo(620, many)]).toEqual([600, 600])
  // Also where people of the company have logged in, and there from more of them on.
  const work = () => '10.6.6.6'
  await login('13800000001', 'halvo-demo', undefined, work())
  told.mockClear()
  expect(await sentTo(620, work)).toBe(600)
  office.office.settings.newcomers = 700
  expect(await sentTo(720, work)).toBe(700)
  expect(toldOfLogins()).toEqual([
    expect.stringMatching(/^SMS: 600 .+SMS_NEWCOMERS/),
    expect.stringMatching(/^SMS: 700 .+SMS_NEWCOMERS/),
  ])
  office.office.settings.newcomers = undefined
})

test('a page that offers another code gets one, and takes the first when that arrives late', async () => {
  const mobile = '13800000004'
  await ticketOf(mobile)
  const late = codes.get(mobile)!
  codes.delete(mobile)
  later += codeWaits.onPage
  const { data: ticket } = await ask(`common/sms/ticket?mobile=${mobile}`)
  expect(codes.get(mobile)).toMatch(/^\d{6}$/)
  const elsewhere = '6.6.6.7'
  const { data: other } = await ticketOf(mobile, elsewhere)
  expect((await login(mobile, late, other, elsewhere)).msg, 'it was never asked for there').toBe('验证码错误')
  expect((await login(mobile, late, ticket)).code).toBe(0)
  expect((await login(mobile, late, ticket)).msg).toBe('验证码错误')
})

test('whoever has several codes sent to a number guesses none of them more easily', async () => {
  const [mobile, from] = ['13800000004', '6.6.6.8']
  const [sent, tickets]: string[][] = [[], []]
  for (let at = 0; at < 5; at++) {
    tickets.push((await ticketOf(mobile, from)).data)
    sent.push(codes.get(mobile)!)
  }
  let tries = 0
  for (const ticket of tickets.slice(0, 4))
    for (let at = 0; at < 5; at++) tries += Number(!/今日/.test((await login(mobile, '一', ticket, from)).msg))
  later += 48 * 3_600_000
  let counting = 0
  for (const code of sent) counting += Number((await login(mobile, code, tickets[4], from)).code === 0)
  expect(tries * counting).toBe(20)
})

test('a failed SMS is said, and can be asked for again at once', async () => {
  const { send } = office.office.sms
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  office.office.sms.send = () => Promise.reject(new Error('no credit'))
  expect((await ticketOf('13800000004')).msg).toBe('短信发送失败，请稍后再试')
  office.office.sms.send = send
  logged.mockRestore()
  expect((await ask('common/sms/ticket?mobile=13800000004')).code).toBe(0)
})

test('a company behind one address gets in on its first morning', async () => {
  const replies = await Promise.all(
    Array.from({ length: 500 }, (_, at) => ask(`common/sms/ticket?mobile=13600000${String(at).padStart(3, '0')}`)),
  )
  expect(replies.filter(({ code }) => code)).toEqual([])
})

test('where somebody of the company uses the app all others get in, though each mistypes a code', async () => {
  const work = '10.7.9.9'
  const { data } = await login('13800000001', 'halvo-demo', undefined, '10.7.9.8')
  await ask('common/token/refresh', undefined, work, 'POST', data.token)
  const refused = []
  const people = Array.from({ length: 290 }, (_, at) => `13600001${String(at).padStart(3, '0')}`)
  // Each asks for another code a minute later.
  for (const isRight of [false, true]) {
    later += 60_000
    for (const mobile of people) {
      const { data: ticket } = await ask(`common/sms/ticket?mobile=${mobile}`, undefined, work)
      const { code, msg } = await login(mobile, isRight ? codes.get(mobile)! : 'x', ticket, work)
      if (isRight && code) refused.push(msg)
    }
  }
  expect(refused).toEqual([])
  expect(office.office.rateLimits.isReached(loginTries.wrongCodesFrom(work)[0], 1), 'all of it is forgiven').toBe(false)
})

test('a ticket that got lost on its way comes again', async () => {
  const press = async () =>
    (
      await office.app.inject({
        method: 'POST',
        url: '/api/v1/common/sms/ticket?mobile=13700000077',
        headers: { once: 'a press' },
      })
    ).json()
  const { data: ticket } = await press()
  expect((await press()).data).toBe(ticket)
  expect((await login('13700000077', codes.get('13700000077')!, ticket)).code).toBe(0)
})
