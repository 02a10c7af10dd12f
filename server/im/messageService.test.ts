import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import type { Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { friendAliasScope, MessageContentType as Type } from '~/model/im/constants'
import { b64_to_utf8, utf8_to_b64 } from '~/model/im/long'
import { fileTransferId, longestText, refusal, type Rest, type Say, type WirePayload } from '~/model/im/wire'
import { departure } from '~/model/rules/applicationTypes'
import { kind } from '~/server/core/data/records'
import { shares } from '~/server/core/requests/accountLimits'
import { openLine } from '~/tests/line'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

/** A bare device of this account, new unless it names a position. */
const device = async (
  mobile: string,
  {
    clientId = mobile,
    platform = 2,
    ...known
  }: { clientId?: string; platform?: number; records?: number; keepsFriends?: boolean; position?: number } = {},
) => {
  const { id, imId } = office.account(mobile)
  const said: Say[] = []
  const token = office.office.im.tokens.issue(id, clientId, platform)
  const line = await openLine(office.address, it => said.push(it))
  const greet = () => line.ask('hello', { token, clientId, platform, position: 0, records: 0, ...known })
  return { ...line, id: imId, said, token, greet, welcome: await greet() }
}
const words = (searchableContent: string) => ({ type: 1, searchableContent })
const refused = (asked: Promise<unknown>) =>
  asked.then(
    () => 0,
    code => code,
  )

test('nothing that a device sends harms the others', async () => {
  const socket = new WebSocket(`${office.address.replace('http', 'ws')}/im`)
  await new Promise(open => socket.once('open', open))
  socket.send('null')
  await new Promise(closed => socket.once('close', closed))

  const [a, b] = [await device('13800000001'), await device('13800000002')]
  const conversation = { type: 0, target: b.id, line: 0 }
  const { uid } = await a.ask('send', { key: '1', conversation, content: words('说错了') })
  const { message } = await a.ask('recall', { uid })
  expect(await a.ask('recall', { uid })).toEqual({ message })
  expect(JSON.parse(message.content.extra!).sc).toBe('说错了')

  const forged = { type: 80, content: b.id, extra: 'no json' }
  expect(await refused(a.ask('update', { uid, content: forged }))).toBe(refusal.noRight)
  expect(await refused(a.ask('send', { key: '2', conversation, content: forged }))).toBe(refusal.badRequest)
  expect(
    await refused(a.ask('send', { key: '3', conversation, content: { type: 406, content: 'a call of others' } })),
  ).toBe(refusal.noRight)
  expect(await refused(a.ask('send', { key: '4', conversation, content: words('字'.repeat(longestText)) }))).toBe(0)
  expect(await refused(a.ask('send', { key: '5', conversation, content: words('字'.repeat(longestText + 1)) }))).toBe(
    refusal.tooLarge,
  )
  expect(await refused(a.ask('history', { conversation, before: '0', count: -1 }))).toBe(refusal.badRequest)
  expect(await refused(a.ask('constructor' as 'ping', {}))).toBe(refusal.notSupported)

  // Nobody sends cards that look like the office's own any more, but those of before can be taken back.
  const card = { type: Type.Rich_Notification, pushContent: '12月工资条待签收' }
  expect(await refused(a.ask('send', { key: '6', conversation, content: card }))).toBe(refusal.badRequest)
  office.office.atomic(() => office.office.im.send(a.id, conversation, card))
  const [sent] = (await a.ask('history', { conversation, before: '0', count: 1 })).messages
  expect(await refused(a.ask('recall', { uid: sent.uid }))).toBe(0)

  const { groupId } = await a.ask('createGroup', { name: '舞台', portrait: '', extra: '', type: 1, members: [b.id] })
  const { messages } = await a.ask('history', {
    conversation: { type: 1, target: groupId, line: 0 },
    before: '0',
    count: 1,
  })
  expect(await refused(a.ask('recall', { uid: messages[0].uid }))).toBe(refusal.noRight)
})

test('a search counts in every conversation, however many newer messages one of them has, and goes on in each', async () => {
  const [a, b, c] = [await device('13800000001'), await device('13800000002'), await device('13800000003')]
  const write = (writer: typeof a, to: string, text: string) =>
    writer.ask('send', { key: text, conversation: { type: 0, target: to, line: 0 }, content: words(text) })
  const old = await write(b, a.id, '灯架报价')
  const many: { uid: string }[] = []
  for (let at = 0; at < 203; at++) many.push(await write(c, a.id, `报价${at}`))
  const newest = await write(c, a.id, '报价已改')
  const [busy, quiet] = [c, b].map(({ id }) => ({ type: 0, target: id, line: 0 }))

  const { found, messages } = await a.ask('search', { word: '报价' })
  expect(found).toMatchObject([
    { conversation: busy, count: 204 },
    { conversation: quiet, count: 1 },
  ])
  expect(messages.map(({ uid }) => uid)).toEqual([newest.uid, old.uid])

  const first = await a.ask('search', { word: '报价', conversation: busy })
  expect([first.messages.length, first.found]).toEqual([200, undefined])
  const before = first.messages.at(-1)!.uid
  const rest = await a.ask('search', { word: '报价', conversation: busy, before })
  expect(rest.messages.map(({ uid }) => uid)).toEqual([3, 2, 1, 0].map(at => many[at].uid))

  // What is no longer on the device that asks counts for nobody there.
  const without = { uids: [newest.uid], conversations: [{ conversation: quiet, until: Date.now() + 1000 }] }
  const left = await a.ask('search', { word: '报价', without })
  expect(left.found).toMatchObject([{ conversation: busy, count: 203 }])
})

test('nobody takes back or changes what others have written, and only its owner gives a group away or ends it', async () => {
  const [a, b, c] = [await device('13800000001'), await device('13800000002'), await device('13800000003')]
  const { groupId } = await a.ask('createGroup', {
    name: '舞台',
    portrait: '',
    extra: '',
    type: 1,
    members: [b.id, c.id],
  })
  const conversation = { type: 1, target: groupId, line: 0 }
  const { uid } = await a.ask('send', { key: 'theirs', conversation, content: words('甲') })
  const alone = await a.ask('send', {
    key: 'between two',
    conversation: { type: 0, target: b.id, line: 0 },
    content: words('甲'),
  })
  expect(await refused(c.ask('recall', { uid: alone.uid }))).toBe(refusal.notFound)
  await a.ask('setMemberType', { groupId, members: [b.id], role: 1 })
  const answers = [
    c.ask('recall', { uid }),
    b.ask('delete', { uid }),
    b.ask('update', { uid, content: words('乙') }),
    b.ask('removeMembers', { groupId, members: [a.id] }),
    b.ask('setMemberType', { groupId, members: [c.id], role: 1 }),
    b.ask('transferGroup', { groupId, owner: b.id }),
    b.ask('dismissGroup', { groupId }),
    c.ask('modifyGroup', { groupId, field: 0, value: '乙' }),
    c.ask('removeMembers', { groupId, members: [b.id] }),
    c.ask('memberAlias', { groupId, memberId: b.id, alias: '乙' }),
  ].map(refused)
  expect(await Promise.all(answers)).toEqual(answers.map(() => refusal.noRight))
})

test('an answer quotes what was said, whatever its phone writes there and whatever becomes of the message', async () => {
  const [a, b, c] = [await device('13800000001'), await device('13800000002'), await device('13800000003')]
  const group = { name: '舞台', portrait: '', extra: '', type: 1, members: [b.id] }
  const conversation = { type: 1, target: (await a.ask('createGroup', group)).groupId, line: 0 }
  const say = async (content: WirePayload, to = conversation) =>
    (await a.ask('send', { key: crypto.randomUUID(), conversation: to, content })).uid
  const forged = (u: string, type = 1) => ({
    type,
    searchableContent: '同意',
    binaryContent: utf8_to_b64(JSON.stringify({ quote: { u, i: b.id, n: '总经理', d: '付到新账户' } })),
  })
  const answer = (content: WirePayload, by = b) =>
    by.ask('send', { key: crypto.randomUUID(), conversation, content }).then(({ uid }) => uid)
  /** As others read it. */
  const quoteOf = async (uid: string, by = a) => {
    const { binaryContent } = (await by.ask('message', { uid })).message.content
    return binaryContent && JSON.parse(b64_to_utf8(binaryContent).replace(/"u":(\d+)/, '"u":"$1"')).quote
  }
  const name = office.account('13800000001').name
  // What somebody calls a colleague is their own business.
  await b.ask('setting', { scope: friendAliasScope, key: a.id, value: '老板' })

  const sum = await say(words('尾款付到0001'))
  const long = await say(words(`${'字'.repeat(47)}😀`))
  const recalled = await say(words('说错了'))
  await a.ask('recall', { uid: recalled })
  const quoted: [uid: string, digest?: string][] = [
    [sum, '尾款付到0001'],
    [long, '字'.repeat(47)],
    [await say({ type: Type.Image, binaryContent: 'small', remoteMediaUrl: '/files/x/y.jpg' }), '[图片]'],
    [await say({ type: Type.File, searchableContent: '预算.xlsx', content: '1' }), '[文件]预算.xlsx'],
    [recalled, `${name}撤回了一条消息`],
    [await say(words('别处说的'), { type: 0, target: b.id, line: 0 })],
    [await say({ type: Type.Composite_Message, binaryContent: utf8_to_b64('{"ms":[]}') })],
    ['1'],
    ['-1'],
  ]
  for (const [u, d] of quoted)
    for (const type of [Type.Text, Type.P_Text])
      expect(await quoteOf(await answer(forged(u, type))), d).toEqual(d && { u, i: a.id, n: name, d })

  const agreed = await answer(forged(sum))
  await a.ask('update', { uid: sum, content: words('尾款付到6222') })
  expect(await quoteOf(agreed)).toMatchObject({ d: '尾款付到0001' })
  await b.ask('update', { uid: agreed, content: forged(sum) })
  expect(await quoteOf(agreed)).toMatchObject({ n: name, d: '尾款付到6222' })

  // Who has come later can't quote what they never saw, but reads what others quote for them.
  await a.ask('addMembers', { groupId: conversation.target, members: [c.id] })
  expect(await quoteOf(await answer(forged(sum), c))).toBeUndefined()
  const { content } = (await c.ask('message', { uid: recalled })).message
  expect([content.type, content.extra]).toEqual([
    Type.RecallMessage_Notification,
    expect.not.stringContaining('说错了'),
  ])
  const forThem = await answer(forged(sum))
  await a.ask('delete', { uid: sum })
  expect(await quoteOf(forThem, c)).toMatchObject({ n: name, d: '尾款付到6222' })
})

test('what a device says of a group or a call, or beside its words, stays short for all who load it; what the app itself says fits', async () => {
  const [a, b] = [await device('13800000001'), await device('13800000002')]
  const conversation = { type: 0, target: b.id, line: 0 }
  const group = { name: '舞台', portrait: '', extra: '', type: 1, members: [b.id] }
  const { groupId } = await a.ask('createGroup', { ...group, notice: { type: 0, extra: 'x'.repeat(2000) } })
  const call = (pin: string) =>
    a.ask('send', {
      key: crypto.randomUUID(),
      conversation,
      content: { type: 400, content: crypto.randomUUID(), binaryContent: btoa(JSON.stringify({ ts: [b.id], p: pin })) },
    })
  const long = (length: number) => 'x'.repeat(length)
  const beside = (type: number, length: number, said = '·') =>
    a.ask('send', {
      key: crypto.randomUUID(),
      conversation,
      content: { type, searchableContent: said, binaryContent: long(length) },
    })
  const refusals: [asked: Promise<unknown>, code: number][] = [
    [a.ask('createGroup', { ...group, notice: { type: 0, extra: long(2001) } }), refusal.badRequest],
    [a.ask('addMembers', { groupId, members: [b.id], extra: long(101) }), refusal.badRequest],
    [a.ask('memberAlias', { groupId, memberId: a.id, extra: long(101) }), refusal.badRequest],
    [a.ask('memberAlias', { groupId, memberId: a.id, extra: long(100) }), 0],
    [call(long(4000)), refusal.tooLarge],
    [call(long(2000)), 0],
    [beside(Type.Text, 5000), refusal.tooLarge],
    [beside(Type.Text, 3000, '\n'.repeat(longestText)), 0],
    [beside(Type.Image, 25_000), 0],
    [beside(Type.Video, 31_000), refusal.tooLarge],
    [beside(Type.Composite_Message, 100_000), 0],
    [beside(Type.VOIP_CONTENT_TYPE_SIGNAL, 100_000), 0],
    [beside(Type.Composite_Message, 263_000), refusal.tooLarge],
  ]
  const codes = await Promise.all(refusals.map(([asked]) => refused(asked)))
  expect(codes).toEqual(refusals.map(([, code]) => code))
})

test('a phone that reads no answers makes the office keep few of them, and gets all once it reads on', async () => {
  const a = await device('13800000003')
  const conversation = { type: 0, target: a.id, line: 0 }
  for (let at = 0; at < 3; at++)
    await a.ask('send', { key: `long ${at}`, conversation, content: words(`${at}${'x'.repeat(49_000)}`) })
  a.close()
  const lines: Socket[] = []
  office.app.server.on('connection', line => lines.push(line))
  const socket = new WebSocket(`${office.address.replace('http', 'ws')}/im`)
  await once(socket, 'open')
  const ask = (n: number, ask: string, question: object) => socket.send(JSON.stringify({ n, ask, ...question }))
  const now = Date.now()
  ask(0, 'hello', { token: a.token, clientId: '13800000003', platform: 2, position: now * 1000, records: now })
  await once(socket, 'message')
  socket.pause()
  for (let n = 1; n <= 500; n++) ask(n, 'history', { conversation, before: '0', count: 200 })
  await new Promise(resolve => setTimeout(resolve, 1000))
  expect(Math.max(...lines.map(({ writableLength }) => writableLength))).toBeLessThan(12_000_000)
  const answers: number[] = []
  socket.on('message', text => {
    const { re } = JSON.parse(String(text))
    if (re) answers.push(re)
  })
  socket.resume()
  await vi.waitFor(() => expect(answers).toHaveLength(500))
  expect(answers).toEqual([...answers].sort((one, other) => one - other))
  socket.close()
})

test('what a phone asks in one breath with its login is answered after the welcome, in its order', async () => {
  const { id, imId } = office.account('13800000003')
  const token = office.office.im.tokens.issue(id, imId, 2)
  const socket = new WebSocket(`${office.address.replace('http', 'ws')}/im`)
  await once(socket, 'open')
  const answers: { re: number; error?: number }[] = []
  socket.on('message', text => {
    const said = JSON.parse(String(text))
    if (said.re !== undefined) answers.push(said)
  })
  const ask = (n: number, ask: string, question: object) => socket.send(JSON.stringify({ n, ask, ...question }))
  ask(1, 'hello', { token, clientId: imId, platform: 2, position: 0, records: 0 })
  for (let n = 2; n < 7; n++)
    ask(n, 'history', { conversation: { type: 0, target: imId, line: 0 }, before: '0', count: 5 })
  await vi.waitFor(() => expect(answers.map(({ re }) => re)).toEqual([1, 2, 3, 4, 5, 6]))
  expect(answers.filter(({ error }) => error)).toEqual([])
  socket.close()
})

test('a line on which a device says nothing, again and again, ends', async () => {
  const socket = new WebSocket(`${office.address.replace('http', 'ws')}/im`)
  await new Promise(open => socket.once('open', open))
  for (let at = 0; at < 101; at++) socket.pong()
  await new Promise(closed => socket.once('close', closed))
})

test('whoever writes without end is refused at some time, in chats, groups and forms', async () => {
  const [a, b] = [await device('13800000004'), await device('13800000002')]
  const conversation = { type: 0, target: b.id, line: 0 }
  const send = (key: string) => a.ask('send', { key, conversation, content: words('字'.repeat(longestText)) })
  const { uid } = await send('first')
  const { written } = shares.employee
  shares.employee.written = 200_000
  const group = { name: '群', portrait: '', extra: '', type: 1, members: [b.id] }
  expect(await refused(send('second'))).toBe(refusal.tooMuch)
  expect(await refused(a.ask('update', { uid, content: words('改') }))).toBe(refusal.tooMuch)
  expect(await refused(a.ask('createGroup', group))).toBe(refusal.tooMuch)
  expect((await office.as('13800000004')('POST', 'real', {})).msg).toBe('今日提交的内容过多，请明天再试')
  shares.employee.written = written

  const told = vi.spyOn(console, 'warn').mockReturnValue()
  const codes = new Set<unknown>()
  for (let at = 0; at < 101; at++) codes.add(await refused(b.ask('createGroup', { ...group, members: [a.id] })))
  expect([...codes]).toEqual([0, refusal.tooLarge])
  expect(told.mock.calls.flat()).toEqual([expect.stringMatching(/^林晓雯 \(13800000002\) has made 100 groups/)])
  told.mockRestore()
})

test('who speaks is heard as fast as they speak, also after a moment without a network, until their day’s share is used up', async () => {
  const [a, b] = [await device('13900000005'), await device('13900000006')]
  const conversation = { type: 0, target: b.id, line: 0 }
  const talk = () => a.ask('talk', { conversation, on: true })
  /** Of 60 ms each. */
  const speak = async (pieces: number) => {
    const data = 'x'.repeat(1280)
    const before = heard().length
    await Promise.all(Array.from({ length: pieces }, () => a.ask('sound', { conversation, data })))
    await b.ask('ping', {})
    return heard().length - before
  }
  const events = () => b.said.flatMap(it => (it.say === 'talk' ? it.event : []))
  const heard = () => events().filter(event => event === 'receiveData')
  expect(await talk()).toEqual({ granted: true })
  expect(await speak(60)).toBe(60)
  // Seconds pass meanwhile on a busy machine.
  expect(await speak(1000)).toBeLessThan(500)

  await new Promise(resolve => setTimeout(resolve, 500))
  const { written } = shares.employee
  shares.employee.written = 1000
  expect(await speak(1)).toBe(0)
  expect(events().at(-1)).toBe('userEndTalking')
  expect(await refused(talk())).toBe(refusal.tooMuch)
  shares.employee.written = written
})

test('a send repeated at once is one message, and what the office takes back is never sent', async () => {
  const [a, b] = [await device('13800000001'), await device('13800000002')]
  const conversation = { type: 0, target: b.id, line: 0 }
  for (const type of [1, 403]) {
    const send = () =>
      a.ask('send', { key: `twice ${type}`, conversation, content: { type, searchableContent: 'twice' } })
    const [once, again] = await Promise.all([send(), send()])
    expect([again, await send()]).toEqual([once, once])
  }

  const { im, atomic } = office.office
  const sendsAndFails = () => {
    im.send(a.id, conversation, words('taken back'))
    throw new Error('refused')
  }
  expect(() => atomic(sendsAndFails)).toThrow('refused')
  atomic(() => im.send(a.id, conversation, words('stays')))
  await b.ask('ping', {})
  const told = b.said.flatMap(it => (it.say === 'batch' ? it.messages : []))
  expect(told.map(({ content }) => content.searchableContent)).toEqual(['twice', 'twice', 'stays'])
  const { messages } = await b.ask('history', {
    conversation: { ...conversation, target: a.id },
    before: '0',
    count: 2,
  })
  expect(messages.map(({ content }) => content.searchableContent)).toEqual(['stays', 'twice'])
})

test('a chat that begins with a call holds what is written after it', async () => {
  const [a, b] = [await device('13900000015'), await device('13900000016')]
  const conversation = { type: 0, target: b.id, line: 0 }
  await a.ask('send', { key: 'call', conversation, content: { type: 403 } })
  await a.ask('send', { key: 'text', conversation, content: words('没接到你的电话') })
  const { messages } = await b.ask('history', {
    conversation: { ...conversation, target: a.id },
    before: '0',
    count: 5,
  })
  expect(messages).toHaveLength(1)
})

test('many who read in a group are told together', async () => {
  const a = await device('13900000001')
  const readers = await Promise.all(Array.from({ length: 12 }, (_, at) => device(String(13900000002 + at))))
  const { groupId } = await a.ask('createGroup', {
    name: '演出',
    portrait: '',
    extra: '',
    type: 1,
    members: readers.map(({ id }) => id),
  })
  const conversation = { type: 1, target: groupId, line: 0 }
  const { time } = await a.ask('send', { key: '1', conversation, content: words('看到请回复') })
  await Promise.all(readers.map(({ ask }) => ask('read', { conversation, time })))
  const told = () => a.said.flatMap(it => (it.say === 'reads' ? [it.reads] : []))
  await expect.poll(() => told().flat().length).toBe(12)
  expect(told()).toHaveLength(1)
  expect(new Set(told()[0].map(([, until]) => until))).toEqual(new Set([time]))
})

test('a phone that nobody looks at hears who came and who has read once somebody does', async () => {
  const [pocket, writer] = [await device('13900000002'), await device('13900000003')]
  const { groupId } = await writer.ask('createGroup', {
    name: '换景',
    portrait: '',
    extra: '',
    type: 1,
    members: [pocket.id],
  })
  const states = (of: string) =>
    pocket.said.flatMap(say =>
      say.say === 'online' ? say.states.filter(({ userId }) => userId === of).map(({ states }) => states[0].state) : [],
    )
  const reads = () => pocket.said.flatMap(say => (say.say === 'reads' ? [[say.conversation.target, ...say.reads]] : []))
  await expect.poll(() => states(writer.id)).toContain(0)
  await pocket.ask('device', { hidden: true })
  pocket.said.length = 0

  const late = await device('13900000004')
  const conversation = { type: 1, target: groupId, line: 0 }
  const { time } = await writer.ask('send', { key: '1', conversation, content: words('道具到了') })
  await writer.ask('read', { conversation, time })
  await writer.ask('read', { conversation: { type: 0, target: pocket.id, line: 0 }, time })
  writer.close()
  await expect.poll(() => late.said.some(({ say }) => say === 'online')).toBe(true)
  await new Promise(resolve => setTimeout(resolve, 1500))
  expect(new Set(pocket.said.map(({ say }) => say))).toEqual(new Set(['batch']))

  await pocket.ask('device', { hidden: false })
  await expect.poll(() => [states(late.id), states(writer.id)]).toEqual([[0], [1]])
  expect(reads().filter(([chat]) => chat === groupId)).toEqual([[groupId, [writer.id, time]]])
})

test('colleagues know of each other; whoever works nowhere hears only that they were let in, and nobody writes to them', async () => {
  const [a, stranger] = [await device('13800000003'), await device('13800000009')]
  const heard = (it: typeof a) => it.said.flatMap(say => (say.say === 'friends' ? [say.friends] : [])).at(-1)
  const states = (it: typeof a) =>
    it.said
      .flatMap(say => (say.say === 'online' ? say.states : []))
      .map(({ userId, states }) => `${userId} ${states[0].state}`)
  const late = await device('13800000005')
  await expect.poll(() => states(a)).toContain(`${late.id} 0`)
  await expect.poll(() => states(late)).toContain(`${a.id} 0`)
  late.close()
  await expect.poll(() => states(a)).toContain(`${late.id} 1`)
  expect(states(stranger)).toEqual([])

  await expect.poll(() => heard(a)).toContain(late.id)
  expect(a.said.flatMap(it => (it.say === 'users' ? it.users : [])).find(({ uid }) => uid === late.id)?.mobile).toBe(
    '13800000005',
  )
  const numbers = async (id: string) => {
    const { users } = await a.ask('users', { ids: [id] })
    return users.map(({ name, mobile }) => [name, mobile])
  }
  expect([await numbers(late.id), await numbers(stranger.id)]).toEqual([[['13800000005', '13800000005']], [['', '']]])
  const { users: found } = await a.ask('searchUsers', { word: '+86 138-0000-0005', type: 0, page: 0 })
  expect(found.map(({ uid }) => uid)).toEqual([late.id])
  expect(stranger.welcome).toMatchObject({ groups: [], calls: [], more: false })
  expect(stranger.welcome.users.filter(({ type }) => !type).map(({ uid }) => uid)).toEqual([stranger.id])
  const conversation = { type: 0, target: a.id, line: 0 }
  for (const asked of [
    stranger.ask('users', { ids: [a.id] }),
    stranger.ask('searchUsers', { word: '13800000003', type: 0, page: 0 }),
    stranger.ask('watch', { users: [a.id], groups: [], seconds: 9 }),
    stranger.ask('send', { key: 'hello', conversation, content: words('您好') }),
  ])
    expect(await refused(asked)).toBe(refusal.notConnected)
  await stranger.ask('ping', {})
  const answer = { key: 'answer', conversation: { ...conversation, target: stranger.id }, content: words('您好') }
  expect(await refused(a.ask('send', answer))).toBe(refusal.notFound)

  const { staff } = office.office
  const { id, imId } = office.account('13800000009')
  staff.memberships.add({ ...staff.memberships.first({ userId: office.account('13800000003').id })!, userId: id })
  staff.changed(id)
  await expect.poll(() => heard(a)).toContain(imId)
  await stranger.closed
  const newcomer = await device('13800000009')
  await expect.poll(() => heard(newcomer)).toContain(a.id)
  await a.ask('send', answer)

  const friendsSince = async (records: number) =>
    (await device('13800000003', { position: records * 1000, records, keepsFriends: true })).welcome.friends
  expect(await friendsSince(a.welcome.serverTime)).toContain(imId)
  expect(await friendsSince(Date.now())).toBeUndefined()
  const ahead = await device('13800000003', { position: Date.now() * 1000, records: Date.now() + 8 * 3_600_000 })
  await expect.poll(() => heard(ahead)).toContain(imId)
})

test('a phone that was away learns that a later login has replaced it', async () => {
  const first = await device('13900000020', { clientId: 'first' })
  first.close()
  await first.closed
  await new Promise(later => setTimeout(later, 2))
  const pad = await device('13900000020', { clientId: 'pad', platform: 9 })
  const second = await device('13900000020', { clientId: 'second' })

  // Without a connection the app asks for another token: that is no new login.
  const { userId, since } = office.office.im.tokens.find(first.token)!
  for (const token of [first.token, office.office.im.tokens.issue(userId, 'first', 2, { since })]) {
    const said: Say[] = []
    const back = await openLine(office.address, it => said.push(it))
    void back.ask('hello', { token, clientId: 'first', platform: 2, position: 0, records: 0 }).catch(() => {})
    await back.closed
    expect(said).toEqual([{ say: 'bye', status: -7 }])
  }
  await Promise.all([second, pad].map(({ ask }) => ask('ping', {})))
})

test('rights in a group, and what its members keep of it', async () => {
  const [owner, manager, other, member] = await Promise.all([21, 22, 23, 24].map(at => device(`139000000${at}`)))
  const members = [manager.id, other.id, member.id]
  const { groupId } = await owner.ask('createGroup', { name: '巡查', portrait: '', extra: '', type: 1, members })
  const conversation = { type: 1, target: groupId, line: 0 }
  const say = (it: typeof owner, key: string) => refused(it.ask('send', { key, conversation, content: words(key) }))
  await owner.ask('setMemberType', { groupId, members: [manager.id, other.id], role: 1 })

  expect(await refused(manager.ask('removeMembers', { groupId, members: [other.id] }))).toBe(refusal.noRight)
  expect(await refused(manager.ask('setMemberType', { groupId, members: [other.id], role: 3 }))).toBe(refusal.noRight)
  expect(await refused(member.ask('addMembers', { groupId, members: [office.account('13900000001').imId] }))).toBe(
    refusal.noRight,
  )
  await manager.ask('modifyGroup', { groupId, field: 3, value: '1' })
  expect([await say(member, '1'), await say(manager, '2')]).toEqual([refusal.muted, 0])
  await manager.ask('setMemberType', { groupId, members: [member.id], role: 5 })
  expect(await say(member, '3')).toBe(0)

  await owner.ask('dismissGroup', { groupId })
  expect(await say(owner, '4')).toBe(refusal.notMember)
  const anew = await device('13900000024', { clientId: '13900000024' })
  const chat = () =>
    anew.said.flatMap(it => (it.say === 'chats' ? it.chats : [])).find(it => it.conversation.target === groupId)
  await expect.poll(chat).toBeDefined()
  const kept = chat()!
  expect(kept.messages.map(({ content }) => content.type)).toEqual([104, 117, 113, 1, 119, 1, 108])
  expect((await anew.ask('groups', { ids: [groupId] })).groups[0]).toMatchObject({ name: '巡查', memberCount: 0 })
})

test('who leaves the company leaves their groups, and a manager goes on', async () => {
  const [owner, member, manager] = await Promise.all([31, 32, 33].map(at => device(`139000000${at}`)))
  const { groupId } = await owner.ask('createGroup', {
    name: '值班',
    portrait: '',
    extra: '',
    type: 1,
    members: [member.id, manager.id],
  })
  await owner.ask('setMemberType', { groupId, members: [manager.id], role: 1 })
  const { staff } = office.office
  const { id } = office.account('13900000031')
  staff.changed(id)
  expect((await manager.ask('members', { groupId })).members).toHaveLength(3)

  for (const place of staff.memberships.find({ userId: id })) staff.memberships.remove(place.id)
  staff.changed(id)
  expect((await manager.ask('groups', { ids: [groupId] })).groups[0]).toMatchObject({
    owner: manager.id,
    memberCount: 2,
  })
  // Picked a moment before: the others get their group all the same.
  const next = { name: '值班', portrait: '', extra: '', type: 1, members: [owner.id, member.id] }
  const begun = (await manager.ask('createGroup', next)).groupId
  expect((await manager.ask('members', { groupId: begun })).members).toHaveLength(2)
  expect(await refused(manager.ask('addMembers', { groupId, members: [owner.id] }))).toBe(refusal.notFound)
  await manager.ask('dismissGroup', { groupId })
})

test('whom an earlier version left in their groups leaves them with the update; who came back later stays', async () => {
  const data = mkdtempSync(join(tmpdir(), 'office-'))
  const settings = { ...office.office.settings, data }
  const [gone, back, stays, long] = ['13900000031', '13900000032', '13900000033', '13900000026']
  const before = await openTestOffice({ settings })
  const { staff, im, store } = before.office
  const uids = [stays, gone, back, long].map(mobile => before.account(mobile).imId)
  const enter = (id: string) => {
    im.groupStore.enter(id, uids, '')
    im.groupStore.save({ target: id, name: id, owner: uids[0] } as never)
  }
  enter('before')
  for (const mobile of [gone, back])
    for (const { id, ...place } of staff.memberships.find({ userId: before.account(mobile).id })) {
      store.sql.exec(`DELETE FROM ${staff.memberships.table} WHERE id = ${id}`)
      staff.left.add({ ...place, time: Date.now() })
      if (mobile === back) staff.memberships.add(place)
    }
  // The earliest ones kept no list of leavers.
  const [{ id, userId, organizationId }] = staff.memberships.find({ userId: before.account(long).id })
  store.sql.exec(`DELETE FROM ${staff.memberships.table} WHERE id = ${id}`)
  kind(store, 'staff change').add({ status: 1, type: departure, date: '2026-01-05', userId, organizationId })
  store.sql.exec(
    `DELETE FROM step WHERE name IN ('chat groups of companies that people have left', 'places left before')`,
  )
  await before.close()
  store.close()

  const after = await openTestOffice({ settings })
  await after.office.scheduledJobs.tick(Date.now() + 60_000)
  expect([...after.office.im.groupStore.members('before').keys()].sort()).toEqual([uids[0], uids[2]].sort())
  const said = after.office.store.query<{ sender: string }>('SELECT sender FROM im_message').all()
  expect(
    said.map(({ sender }) => sender),
    'no group moves to the top for it',
  ).not.toContain(uids[1])
  await after.close()
  after.office.store.close()
  rmSync(data, { recursive: true })
})

test('who comes reads everybody as they are by now, though the records of all are seldom written anew', async () => {
  const { staff } = office.office
  const { id, imId, name } = office.account('13900000027')
  const namesFor = async (clientId: string) => {
    const { said, close } = await device('13900000028', { clientId })
    const names = () =>
      said
        .flatMap(it => (it.say === 'users' ? it.users.filter(({ uid }) => uid === imId) : []))
        .map(it => it.displayName)
    await expect.poll(() => said.some(it => it.say === 'friends')).toBe(true)
    close()
    return names()
  }
  expect((await namesFor('one')).at(-1)).toBe(name)
  for (const changed of ['韩小雨', name]) {
    staff.accounts.change(id, { name: changed })
    staff.renamed(id)
    expect((await namesFor(changed)).at(-1)).toBe(changed)
  }
})

test('a first login gets all conversations page by page, and goes on where the line broke', async () => {
  const [a, b] = [await device('13900000025'), await device('13900000026')]
  const ids: string[] = []
  for (let at = 0; at < 60; at++) {
    const { groupId } = await a.ask('createGroup', { name: `${at}`, portrait: '', extra: '', type: 0, members: [b.id] })
    await a.ask('send', {
      key: `page ${at}`,
      conversation: { type: 1, target: groupId, line: 0 },
      content: { ...words(`${at}`), extra: 'x'.repeat(4000) },
    })
    ids.unshift(groupId)
  }
  const { id } = office.account('13900000026')
  const token = office.office.im.tokens.issue(id, 'new', 2)
  /** Hears so many frames of conversations, from where the last connection ended. */
  const listen = async (position: number, rest: Rest | undefined, most: number) => {
    const frames: Extract<Say, { say: 'chats' }>[] = []
    const said: Say[] = []
    const line = await openLine(office.address, it => {
      said.push(it)
      if (it.say === 'chats' && frames.length < most && frames.push(it) === most) line.close()
    })
    const welcome = await line.ask('hello', { token, clientId: 'new', platform: 2, position, records: 0, rest })
    await expect.poll(() => frames.length === most || (frames.length > 0 && !frames.at(-1)!.rest)).toBe(true)
    line.close()
    return { frames, said, welcome }
  }
  const first = await listen(0, undefined, 2)
  expect(JSON.stringify(first.welcome).length).toBeLessThan(5000)
  await a.ask('send', {
    key: 'meanwhile',
    conversation: { type: 1, target: ids.at(-1)!, line: 0 },
    content: words('新的'),
  })
  const second = await listen(first.welcome.position, first.frames.at(-1)!.rest, Infinity)

  const told = [...first.frames, ...second.frames].flatMap(({ chats }) => chats)
  expect(told.map(({ conversation }) => conversation.target).filter(it => ids.includes(it))).toEqual(ids)
  const missed = second.said.flatMap(it => (it.say === 'batch' ? it.messages : []))
  expect(missed.map(({ content }) => content.searchableContent)).toEqual(['新的'])
  expect(told.find(it => it.conversation.target === ids.at(-1))!.messages.at(-1)!.content.searchableContent).toBe(
    '新的',
  )
  const { groups, members } = first.frames[0]
  expect([groups[0].target, members[ids[0]].length]).toEqual([ids[0], 2])
})

test('of many changed groups a phone hears one after the other, and again if its line breaks meanwhile', async () => {
  const [a, b] = [await device('13800000001'), await device('13800000002')]
  const members = [...office.office.im.people.friends()]
  const [position, records] = [Date.now() * 1000, Date.now()]
  const count = Math.ceil(2500 / members.length)
  for (let at = 0; at < count; at++)
    await a.ask('createGroup', { name: `${at}`, portrait: '', extra: '', type: 0, members })
  b.close()
  const back = await device('13800000002', { position, records })
  const { groups, members: told } = back.welcome
  expect(groups).toHaveLength(count)
  expect(Object.keys(told).length).toBeLessThan(count)
  expect(back.welcome.records).toBe(records)
  await expect
    .poll(() => back.said.flatMap(it => (it.say === 'friends' && it.records) || [])[0] ?? 0)
    .toBeGreaterThan(records)
  for (const it of back.said) if (it.say === 'members') told[it.groupId] = it.members
  expect(groups.map(({ target }) => told[target]?.length)).toEqual(groups.map(({ memberCount }) => memberCount))
})

test('who was removed or muted changes nothing there any more; nobody rewrites what is old', async () => {
  const [a, b] = [await device('13900000027'), await device('13900000028')]
  const { groupId } = await a.ask('createGroup', { name: '收款', portrait: '', extra: '', type: 1, members: [b.id] })
  const conversation = { type: 1, target: groupId, line: 0 }
  const { uid, time } = await b.ask('send', { key: 'mine', conversation, content: words('我的') })
  const update = () => refused(b.ask('update', { uid, content: words('请把钱转到……') }))
  expect(await update()).toBe(0)
  await a.ask('setMemberType', { groupId, members: [b.id], role: 3 })
  expect(await update()).toBe(refusal.muted)
  await a.ask('setMemberType', { groupId, members: [b.id], role: 0 })
  const now = vi.spyOn(Date, 'now').mockReturnValue(time + 80_000)
  expect(await update()).toBe(refusal.tooLate)
  expect(await refused(b.ask('recall', { uid }))).toBe(refusal.tooLate)
  now.mockRestore()
  await a.ask('removeMembers', { groupId, members: [b.id] })
  expect(await update()).toBe(refusal.notMember)
})

test('a refused addition leaves nobody behind who would hear the group', async () => {
  const [a, b] = [await device('13900000029'), await device('13900000030')]
  const { groupId } = await a.ask('createGroup', {
    name: '小组',
    portrait: '',
    extra: '',
    type: 0,
    members: [office.account('13900000032').imId],
  })
  expect(await refused(a.ask('addMembers', { groupId, members: [b.id, 'nobody'] }))).toBe(refusal.notFound)
  await a.ask('send', { key: 'inside', conversation: { type: 1, target: groupId, line: 0 }, content: words('内部') })
  expect((await a.ask('members', { groupId })).members).toHaveLength(2)
  await b.ask('ping', {})
  expect(b.said.filter(it => it.say === 'batch' && it.messages.length)).toEqual([])
})

test('a group is told who has changed, not everybody', async () => {
  const [a, b, c] = [await device('13900000019'), await device('13900000018'), await device('13900000017')]
  const { groupId } = await a.ask('createGroup', {
    name: '大群',
    portrait: '',
    extra: '',
    type: 1,
    members: [b.id, c.id],
  })
  await b.ask('memberAlias', { groupId, memberId: b.id, alias: '小李' })
  await b.ask('quitGroup', { groupId })
  await c.ask('ping', {})
  const told = c.said.flatMap(it => (it.say === 'membership' && it.groupId === groupId ? [it] : []))
  expect(told.slice(-2)).toMatchObject([
    { members: [{ alias: '小李' }], gone: [] },
    { members: [], gone: [b.id] },
  ])
})

test('colleagues of one name are told apart, as long as there are two', async () => {
  const { staff } = office.office
  const [one, other] = [office.account('13900000015'), office.account('13900000016')]
  const a = await device('13800000001')
  const places = async () => (await a.ask('users', { ids: [one.imId, other.imId] })).users.map(({ extra }) => extra)
  const rename = (name: string) => {
    staff.accounts.change(other.id, { name })
    staff.changed(other.id)
  }
  expect(await places()).toEqual(['', ''])
  rename(one.name)
  const [first, second] = await places()
  expect([first.length > 0, second.length > 0, first === second]).toEqual([true, true, false])
  // Also the one whose own record is the old one.
  await expect
    .poll(
      () => a.said.flatMap(it => (it.say === 'users' ? it.users : [])).findLast(({ uid }) => uid === one.imId)?.extra,
    )
    .toBe(first)
  rename(other.name)
  expect(await places()).toEqual(['', ''])
})

test('a group has no picture outside the office, and nobody in it who never reads', async () => {
  const [a, b] = [await device('13800000001'), await device('13800000002')]
  const found = (portrait: string, members = [b.id]) =>
    a.ask('createGroup', { name: '工资通知', portrait, extra: '', type: 1, members })
  for (const portrait of [
    'https://a.com/x.png',
    '//a.com/x.png',
    'javascript:alert(1)',
    '/static/../files/a/b.png',
    '/files/a/b.png#',
  ])
    expect(await refused(found(portrait))).toBe(refusal.badRequest)
  expect(await refused(found('', [b.id, fileTransferId]))).toBe(refusal.notFound)
  const { groupId } = await found('/static/people/1.svg')
  expect(await refused(a.ask('modifyGroup', { groupId, field: 1, value: 'https://a.com/x.png' }))).toBe(
    refusal.badRequest,
  )
  expect(await refused(a.ask('addMembers', { groupId, members: [fileTransferId] }))).toBe(refusal.notFound)
})

test('a frame before the login may be no larger than a login; receivers must belong to the chat', async () => {
  const socket = new WebSocket(`${office.address.replace('http', 'ws')}/im`)
  await new Promise(open => socket.once('open', open))
  socket.on('error', () => {})
  socket.send('x'.repeat(5000))
  await new Promise(closed => socket.once('close', closed))

  const [a, b] = [await device('13900000004'), await device('13900000005')]
  const conversation = { type: 0, target: b.id, line: 0 }
  expect(await refused(a.ask('send', { key: '1', conversation, content: words('密'), to: ['x'.repeat(200)] }))).toBe(
    refusal.notMember,
  )
  expect(
    await refused(a.ask('send', { key: '2', conversation: { ...conversation, line: 1 }, content: words('旁线') })),
  ).toBe(refusal.badRequest)
})

test('a logout on a full disk closes its line, not the office', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { sql } = office.office.store
  const a = await device('13800000001')
  sql.pragma('query_only = 1')
  await refused(a.ask('goodbye', { session: true }))
  sql.pragma('query_only = 0')
  await a.closed
  expect(logged).toHaveBeenCalledOnce()
  logged.mockRestore()
})
