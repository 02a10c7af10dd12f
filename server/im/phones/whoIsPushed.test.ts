import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { generateVAPIDKeys } from 'web-push'
import { CallByeMessageContent, CallStartMessageContent } from '~/model/im/callContents'
import type { Say } from '~/model/im/wire'
import { openLine } from '~/tests/line'
import { openTestOffice } from '~/tests/office'
import { openPushService } from '~/tests/push'

let service: Awaited<ReturnType<typeof openPushService>>
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => {
  service = await openPushService()
  office = await openTestOffice({ push: service.settings(generateVAPIDKeys()) })
})
afterAll(() => {
  service.close()
  return office.close()
})

const device = async (mobile: string, clientId = mobile, platform = 2, login = {}) => {
  const { id, imId } = office.account(mobile)
  const token = office.office.im.tokens.issue(id, clientId, platform, login)
  const line = await openLine(office.address)
  await line.ask('hello', { token, clientId, platform, position: 0, records: 0 })
  return { ...line, id: imId, subscribe: () => line.ask('device', { deviceToken: service.subscribe(clientId) }) }
}
const arrived = (count: number) =>
  vi.waitFor(() => expect(service.pushed).toHaveLength(count)).then(() => service.pushed.splice(0))
const words = (searchableContent: string) => ({ type: 1, searchableContent })

test('a message reaches a phone on which nobody reads it, unless its chat is silent', async () => {
  const [one, other] = [await device('13800000002'), await device('13800000003')]
  await other.subscribe()
  let key = 0
  const say = (text: string) =>
    one.ask('send', {
      key: `message ${key++}`,
      conversation: { type: 0, target: other.id, line: 0 },
      content: words(text),
    })

  await say('看到了')
  await other.ask('device', { hidden: true })
  await say('锁屏了')
  other.close()
  await other.closed
  await say('关上了')
  const opens = `/pages/conversation/ConversationPage?type=0&target=${one.id}&line=0`
  const told = await arrived(2)
  expect(told.map(({ notice }) => notice)).toEqual(
    ['锁屏了', '关上了'].map(text => ({ title: '林晓雯', text, tag: opens, opens })),
  )
  expect(told[0].headers.topic).toMatch(/^[\w-]{1,32}$/)
  expect(told[0].headers.topic).toBe(told[1].headers.topic)

  const again = await device('13800000003')
  await again.ask('setting', { scope: 1, key: `0-0-${one.id}`, value: '1' })
  again.close()
  await again.closed
  await say('静音了')
  await one
    .ask('createGroup', { name: '舞台', portrait: '', extra: '', type: 1, members: [other.id] })
    .then(({ groupId }) =>
      one.ask('send', { key: 'group', conversation: { type: 1, target: groupId, line: 0 }, content: words('都来') }),
    )
  expect((await arrived(1))[0].notice).toMatchObject({ title: '舞台', text: '林晓雯: 都来' })
})

test('a call rings on every device that nobody looks at, and stops there', async () => {
  const [one, phone, pad] = [
    await device('13800000002'),
    await device('13800000004'),
    await device('13800000004', 'pad', 9),
  ]
  await phone.subscribe()
  await pad.subscribe()
  pad.close()
  await pad.closed
  const conversation = { type: 0, target: phone.id, line: 0 }
  const callId = crypto.randomUUID()
  const say = (key: string, content: object) =>
    one.ask('send', { key, conversation, content: Object.assign(content, { callId }) as never })
  await say(
    'call',
    Object.assign(new CallStartMessageContent(), {
      callId,
      targetIds: [phone.id, office.account('13800000003').imId],
      audioOnly: true,
    }).encode(),
  )
  const [ring] = await arrived(1)
  expect(ring).toMatchObject({
    to: 'pad',
    notice: { title: '林晓雯', text: '[语音通话]', opens: '/', tag: callId },
    headers: { urgency: 'high' },
  })
  expect(Number(ring.headers.ttl)).toBeLessThanOrEqual(60)
  await say('bye', Object.assign(new CallByeMessageContent(), { callId, reason: 3 }).encode())
  expect((await arrived(1))[0]).toMatchObject({ to: 'pad', notice: { text: '[语音通话] 未接听', quiet: true } })
})

test('a closed app rings also after its owner has logged in by a link in the browser; a new phone ends both', async () => {
  const [mobile, friend] = ['13800000005', '13800000002']
  const { imId } = office.account(mobile)
  const open = async (number: string, clientId: string, { inTab = false, token = '' } = {}) => {
    const payload = { mobile: number, code: 'halvo-demo', clientId, platform: 1, inTab }
    const logIn = () => office.app.inject({ method: 'POST', url: '/api/v1/oauth/sms', payload })
    const given: string = token || (await logIn()).json().data.imLoginResponse.token
    const said: Say[] = []
    const line = await openLine(office.address, it => said.push(it))
    await line.ask('hello', { token: given, clientId, platform: 0, position: 0, records: 0, inTab })
    const close = () => (line.close(), line.closed)
    return {
      ...line,
      close,
      said,
      token: given,
      subscribe: () => line.ask('device', { deviceToken: service.subscribe(clientId) }),
    }
  }
  const sentAway = async ({ closed, said }: Awaited<ReturnType<typeof open>>) => {
    await closed
    expect(said).toContainEqual({ say: 'bye', status: -7 })
  }

  const caller = await open(friend, friend)
  const first = await open(mobile, 'first', { inTab: true })
  const app = await open(mobile, 'app')
  await sentAway(first)
  await app.subscribe()
  await app.close()
  const tab = await open(mobile, 'tab', { inTab: true })
  await tab.close()
  const callId = crypto.randomUUID()
  const start = Object.assign(new CallStartMessageContent(), { callId, targetIds: [imId], audioOnly: true }).encode()
  await caller.ask('send', {
    key: callId,
    conversation: { type: 0, target: imId, line: 0 },
    content: Object.assign(start, { callId }) as never,
  })
  expect((await arrived(1)).map(({ to }) => to)).toEqual(['app'])

  const beside = await open(mobile, 'tab', { inTab: true, token: tab.token })
  const again = await open(mobile, 'app', { token: app.token })
  // Colleagues read one phone.
  await vi.waitFor(() =>
    expect(
      caller.said.flatMap(it => (it.say === 'online' ? it.states : [])).findLast(it => it.userId === imId),
    ).toMatchObject({
      states: [{ platform: 1, state: 0 }],
    }),
  )
  await Promise.all([again, beside].map(({ ask }) => ask('ping', {})))
  await open(mobile, 'new phone')
  await Promise.all([again, beside].map(sentAway))
  for (const account of [mobile, friend]) office.office.im.end(office.account(account).id)
})

test('where tabs hear of notices, too, one phone tells each once, and still does after a logout there', () => {
  const { push } = office.office
  const { id: userId } = office.account('13800000008')
  const reached = () =>
    push.tell(userId, { title: '-', text: '', tag: '-', opens: '/' }, clientId => told.push(clientId) < 0)
  const told: string[] = []
  const owners = ['app', 'tab'].map((clientId, inTab) => ({ clientId, userId, kind: 'phone', inTab, since: 0 }))
  vi.useFakeTimers({ toFake: ['Date'] })
  for (const owner of owners) {
    push.came(owner)
    push.put(owner, service.subscribe(owner.clientId))
    vi.setSystemTime(Date.now() + 1000)
  }
  vi.useRealTimers()
  reached()
  push.forget(userId, 'tab')
  reached()
  expect(told).toEqual(['tab', 'app'])
  push.forget(userId)
})

test('a login that was begun in a tab goes on in the app, where both share it', async () => {
  const { tokens } = office.office.im
  const { id } = office.account('13800000007')
  const since = Date.now()
  const ask = (clientId: string, login: object) => tokens.find(tokens.issue(id, clientId, 9, login))!
  const begun = ask('shared', { since, inTab: true })
  tokens.openIn(begun, { inTab: false })
  // Both ask for further tokens.
  const [inTab, inApp] = [true, false].map(inTab => ask('shared', { since, inTab }))
  ask('other browser', { since: since + 1000, inTab: true })
  expect([inTab, inApp].map(tokens.isReplaced)).toEqual([false, false])
  expect(tokens.isGood(id, 'shared')).toBe(true)
  const computer = tokens.find(tokens.issue(id, 'computer', 3, { inTab: true }))!
  expect(computer.inTab, 'it has no home screen').toBe(0)
})

test('whoever goes on in a browser on another phone hears of messages there, also once the app on the old one was opened', async () => {
  const since = Date.now()
  const [one, tab] = [
    await device('13800000002'),
    await device('13800000005', 'browser', 1, { since: since + 1, inTab: true }),
  ]
  await tab.subscribe()
  const app = await device('13800000005', 'old phone', 1, { since })
  for (const { close, closed } of [tab, app]) {
    close()
    await closed
  }
  const conversation = { type: 0, target: tab.id, line: 0 }
  await one.ask('send', { key: 'to the browser', conversation, content: words('在吗') })
  expect((await arrived(1)).map(({ to }) => to)).toEqual(['browser'])
  office.office.im.end(office.account('13800000005').id)
})

test.each([
  ['an Android browser', 2, true, 2],
  ['an iPhone’s browser', 1, true, 1],
  ['an Android app', 2, false, 2],
  ['an iPhone’s app', 1, false, 2],
])('%s of an earlier login is logged out by one in the browser of a new phone', async (name, platform, inTab, next) => {
  const enter = async (clientId: string, platform: number, said?: boolean) => {
    const payload = { mobile: '13800000003', code: 'halvo-demo', clientId, platform, inTab: said }
    const reply = await office.app.inject({ method: 'POST', url: '/api/v1/oauth/sms', payload })
    const { token } = reply.json().data.imLoginResponse
    return async (inTab: boolean) => {
      const line = await openLine(office.address)
      await line.ask('hello', { token, clientId, platform, position: 0, records: 0, inTab }).finally(line.close)
      return line.closed
    }
  }
  // Earlier versions didn't say where.
  const old = await enter(name, platform)
  await old(inTab)
  const browser = await enter(`after ${name}`, next, true)
  await browser(true)
  await expect(old(inTab)).rejects.toBe('closed')
})

test('whoever logs in in the browser of a pad stays logged in at their computer', () => {
  const { tokens } = office.office.im
  const { id } = office.account('13800000007')
  const since = Date.now()
  const computer = tokens.find(tokens.issue(id, 'at work', 3, { since, inTab: true }))!
  for (const platform of [8, 9]) {
    tokens.issue(id, `pad ${platform}`, platform, { since: since + platform, inTab: true })
    expect(tokens.isReplaced(computer)).toBe(false)
  }
  tokens.end(id)
})

test('only push services are written to, and only as long as they know the phone', async () => {
  const [one, other] = [await device('13800000002'), await device('13800000005')]
  const reaches = () => office.office.push.reaches(office.account('13800000005').id)
  const subscription = service.subscribe('13800000005')
  for (const endpoint of ['http://127.0.0.1/x', 'https://localhost:8080/x', 'https://evil127.0.0.1/x'])
    await other.ask('device', { deviceToken: JSON.stringify({ ...JSON.parse(subscription), endpoint }) })
  expect(reaches()).toBe(false)
  await other.ask('device', { deviceToken: subscription, hidden: true })
  expect(reaches()).toBe(true)
  service.gone.add('13800000005')
  await one.ask('send', { key: 'gone', conversation: { type: 0, target: other.id, line: 0 }, content: words('在吗') })
  await vi.waitFor(() => expect(reaches()).toBe(false))

  await other.ask('device', { deviceToken: subscription })
  office.office.im.end(office.account('13800000005').id)
  expect(reaches()).toBe(false)
})

test('who has closed the app hears what the office wants of them, with details only if they wish', async () => {
  const approver = await device('13800000004')
  await approver.subscribe()
  approver.close()
  await approver.closed
  const { notices, staff } = office.office
  const { id } = office.account('13800000004')
  office.office.push.forget(id, 'pad')
  const opens = '/pages/index/noticeDetails'
  const [company] = staff.organizationsOf(id)
  const send = (more = {}) =>
    notices.send([id, office.account('13800000002').id], {
      typeCode: 'APPROVAL',
      name: '请假',
      asks: false,
      organizationId: company.id,
      ...more,
    })
  vi.useFakeTimers({ toFake: ['Date'] })
  vi.setSystemTime(new Date().setHours(22, 5))
  send({ name: '转交', asks: true, canWait: true })
  send({ name: '今晚的会取消', asks: true, canWait: true, until: new Date().setHours(23, 30) })
  expect((await arrived(1))[0].notice.text, 'in the morning it would be too late').toBe('今晚的会取消')
  vi.setSystemTime(new Date().setHours(24, 5))
  send({ name: '夜里递交', asks: true })
  send({ name: '转交，已处理', asks: true, canWait: true, linkId: 7 })
  notices.settle(7)
  vi.setSystemTime(new Date().setHours(7, 0, 1))
  const rings = (text: string) => ({
    title: '智慧办公通知消息',
    text,
    tag: expect.stringMatching(`^${opens} \\d+$`),
    opens,
    quiet: false,
  })
  expect((await arrived(1))[0].notice).toEqual(rings('夜里递交'))
  await office.office.scheduledJobs.tick()
  expect((await arrived(1))[0].notice, 'what could wait comes in the morning').toEqual(rings('转交'))
  vi.useRealTimers()
  staff.memberships.add({
    ...staff.membership(id, company.id)!,
    organizationId: staff.organizations.find().find(other => other.id !== company.id)!.id,
  })
  send()
  const where = new URLSearchParams({ typeCode: 'APPROVAL', organizationId: String(company.id) })
  expect((await arrived(1))[0].notice).toMatchObject({
    text: `${company.name}：请假`,
    opens: `${opens}?${where}`,
    quiet: true,
  })
  const again = await device('13800000004')
  await again.ask('setting', { scope: 4, key: '', value: '1' })
  again.close()
  await again.closed
  send()
  expect((await arrived(1))[0].notice.text).toBe('')
})

test('an alarm shows where the app is open, and rings on the owner’s other devices; only a fire where all is silenced', async () => {
  const guard = '13900000003'
  const { id } = office.account(guard)
  const heard: string[] = []
  const line = await openLine(
    office.address,
    said => said.say === 'alarm' && heard.push(`${said.name} ${said.isSilent}`),
  )
  const hello = { token: office.office.im.tokens.issue(id, guard, 2), clientId: guard, platform: 2 }
  await line.ask('hello', { ...hello, position: 0, records: 0 })
  for (const clientId of [guard, 'pad'])
    office.office.push.put({ clientId, userId: id, kind: clientId, inTab: 0 }, service.subscribe(clientId))
  const timers = vi.spyOn(globalThis, 'setTimeout')
  /** Half a minute later. */
  const look = () => {
    const calls = timers.mock.calls.filter(([, wait]) => wait === 30_000)
    timers.mockClear()
    for (const [run] of calls) run()
  }
  const alarm = (name: string, kind: 'fire' | 'fault') =>
    office.office.notices.send([id], { typeCode: 'NOTICE', name, asks: true, alarm: kind })

  alarm('泵房水位', 'fault')
  expect((await arrived(1)).map(({ to }) => to)).toEqual(['pad'])
  // A line that only seemed alive is told once more.
  look()
  await vi.waitFor(() => expect(heard).toEqual(['泵房水位 false', '泵房水位 false']))
  await line.ask('ping', {})
  look()
  await line.ask('setting', { scope: 2, key: '', value: '1' })
  alarm('泵房温度', 'fault')
  alarm('东侧火警', 'fire')
  expect((await arrived(1))[0]).toMatchObject({ to: 'pad', notice: { text: expect.stringContaining('东侧火警') } })
  expect(heard.slice(2)).toEqual(['泵房温度 true', '东侧火警 false'])
  timers.mockRestore()
  line.close()
})

test('a push that fails for one keeps nobody else from theirs', async () => {
  const people = ['13800000001', '13900000022'].map(mobile => {
    const { id: userId } = office.account(mobile)
    office.office.push.put({ clientId: mobile, userId, kind: 'phone', inTab: 0 }, service.subscribe(mobile))
    return userId
  })
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const failing = vi.spyOn(office.office.push, 'tell').mockImplementationOnce(() => {
    throw new Error('on purpose')
  })
  office.office.notices.send(people, { typeCode: 'NOTICE', name: '通知', asks: false })
  expect((await arrived(1))[0].to).toBe('13900000022')
  expect(logged).toHaveBeenCalledTimes(1)
  for (const spy of [logged, failing]) spy.mockRestore()
})

test('an office that reaches no push service leaves notices to the devices', async () => {
  const one = await device('13800000002')
  const { id: userId, imId } = office.account('13900000009')
  const clientId = '13900000009'
  /** Whether a device that comes now hears from the push service. */
  const isPushed = async () => {
    const line = await openLine(office.address)
    const { pushKey } = await line.ask('hello', {
      token: office.office.im.tokens.issue(userId, clientId, 2),
      clientId,
      platform: 2,
      position: 0,
      records: 0,
    })
    await line.ask('device', { hidden: true })
    await one.ask('send', {
      key: crypto.randomUUID(),
      conversation: { type: 0, target: imId, line: 0 },
      content: words('在吗'),
    })
    line.close()
    return pushKey !== ''
  }
  const subscription = service.subscribe(clientId)
  const lost = JSON.stringify({ ...JSON.parse(subscription), endpoint: 'https://127.0.0.1:9/x' })
  for (const [now, reached] of [
    [subscription, true],
    [lost, false],
    [subscription, true],
  ] as const) {
    office.office.push.put({ clientId, userId, kind: 'phone', inTab: 0 }, now)
    await vi.waitFor(async () => expect(await isPushed()).toBe(reached))
  }
})
