import { afterAll, beforeAll, expect, test, vi } from 'vitest'
// Its database has to be there before the files look for one.
import { breakAll, messages, network, openDevices, pause, send, single, words } from '~/tests/devices'
import { b64_to_utf8, utf8_to_b64 } from '~/model/im/long'
import { refusal } from '~/model/im/wire'
import { isLocal, keepFile, fileAtHand } from '~/app/frame/files'
import { TransferError } from '~/app/frame/http'
import type { MessagingPlugin } from '.'
import type { PluginContext } from './context'
import { createLocalRecords } from './localRecords'
import { createOutbox } from './outbox'
import { LineError } from './socketLine'

/** How long each file takes, by its name; what is 'lost' never gets through, 'away' not at once, 'refused' is refused. */
let tries: string[] = []
vi.mock('~/app/frame/http', async original => ({
  ...(await original<object>()),
  async sendFile(url: string, file: File, { headers }: { headers: Record<string, string> }) {
    tries.push(file.name)
    if (file.name.startsWith('lost')) throw new TransferError('network')
    if (file.name === 'away' && tries.filter(name => name === 'away').length < 2)
      return { status: 502, data: 'Bad Gateway' }
    if (file.name === 'refused') return { status: 500, data: { code: 500 } }
    await pause(Number(file.name) || 0)
    const body = new FormData()
    body.append('file', file, file.name)
    const reply = await fetch(url, { method: 'POST', headers, body })
    return { status: reply.status, data: await reply.json() }
  },
}))

let devices: Awaited<ReturnType<typeof openDevices>>
let [a, b]: MessagingPlugin[] = []
let [toB, toA] = ['', '']
beforeAll(async () => {
  devices = await openDevices()
  ;[a, b] = [await devices.device('13800000001'), await devices.device('13800000002')]
  ;[toB, toA] = [single(b.getUserId()), single(a.getUserId())]
})
afterAll(() => devices.close())

const sendPhoto = (name: string) => {
  const localMediaPath = keepFile(new Blob([name]), name)
  a.sendMessage(
    toB,
    JSON.stringify({ type: 3, searchableContent: name, binaryContent: 'small', localMediaPath }),
    [],
    0,
  )
  return localMediaPath
}

test('photos and texts arrive in the order in which they were sent, whichever is ready first', async () => {
  const paths = [sendPhoto('300'), sendPhoto('5'), sendPhoto('refused'), sendPhoto('away')]
  void send(a, toB, '看第三页')
  expect(words(messages(a, toB))).toEqual(['300', '5', 'refused', 'away', '看第三页'])
  await vi.waitFor(() => expect(words(messages(b, toA))).toEqual(['300', '5', 'away', '看第三页']))
  expect(words(messages(a, toB))).toEqual(['300', '5', 'refused', 'away', '看第三页'])
  expect(words(messages(a, toB).filter(({ status }) => status === 2))).toEqual(['refused'])
  // What has arrived isn't kept here as well; what failed can be sent again.
  expect(paths.map(path => !!fileAtHand(path))).toEqual([false, false, true, false])
  expect(messages(a, toB).filter(({ content }) => isLocal(content.localMediaPath))).toHaveLength(1)
})

test('an upload that fails again and again is tried at growing intervals, and a deleted one no more', async () => {
  tries = []
  const triesOf = (name: string) => tries.filter(it => it === name).length
  const begun = performance.now()
  sendPhoto('lost')
  sendPhoto('lost too')
  await vi.waitFor(() => expect(triesOf('lost')).toBe(2))
  a.deleteMessage(messages(a, toB).at(-2)!.messageId)
  await vi.waitFor(() => expect(triesOf('lost too')).toBe(3))
  expect(performance.now() - begun).toBeGreaterThan(2900)
  expect(triesOf('lost')).toBe(2)
  a.deleteMessage(messages(a, toB).at(-1)!.messageId)
})

test('what is larger than the line takes fails at once, and what is written after it leaves', async () => {
  const failed = send(a, toB, '字'.repeat(150_000)).catch(code => code)
  await send(a, toB, '短')
  expect(await failed).toBe(refusal.tooLarge)
  await vi.waitFor(() => expect(words(messages(b, toA)).at(-1)).toBe('短'))
})

test('the phone that answers shows the quote as all others get it', async () => {
  const u = await send(a, toB, '九点彩排')
  const binaryContent = utf8_to_b64(JSON.stringify({ quote: { u, d: '十点彩排' } }))
  const answer = JSON.stringify({ type: 1, searchableContent: '收到', binaryContent })
  await new Promise(sent => a.sendMessage(toB, answer, [], 0, undefined, undefined, sent))
  await vi.waitFor(() => expect(words(messages(b, toA)).at(-1)).toBe('收到'))
  const [own, theirs] = [messages(a, toB), messages(b, toA)].map(list => list.at(-1)!.content)
  expect(own).toEqual(theirs)
  expect(b64_to_utf8(own.binaryContent!)).toContain('九点彩排')
})

/** Answers the newest message here, which may not have left yet. */
const answerNewest = (text: string, by = a) => {
  const { messageId, content } = messages(by, toB).at(-1)!
  const quote = { u: String(-1 - messageId), d: content.searchableContent }
  const binaryContent = utf8_to_b64(JSON.stringify({ quote }))
  by.sendMessage(toB, JSON.stringify({ type: 1, searchableContent: text, binaryContent }), [], 0)
  return messageId
}
const quoteIn = ({ content: { binaryContent } }: ReturnType<typeof messages>[number]) =>
  binaryContent && (JSON.parse(b64_to_utf8(binaryContent)).quote.d as string)

test('what is answered before it has left is quoted all the same, unless it never leaves', async () => {
  const sendFile = (name: string) =>
    a.sendMessage(
      toB,
      JSON.stringify({
        type: 5,
        searchableContent: name,
        content: '1',
        localMediaPath: keepFile(new Blob([name]), name),
      }),
      [],
      0,
    )
  const before = messages(b, toA).length
  void send(a, toB, '六点装台')
  answerNewest('改到七点')
  // Whatever is written after a file that takes long passes it.
  const { setTimeout } = globalThis
  const noGrace = vi
    .spyOn(globalThis, 'setTimeout')
    .mockImplementation(((work: () => void, ms = 0) => setTimeout(work, ms === 10_000 ? 0 : ms)) as never)
  sendFile('400')
  noGrace.mockRestore()
  answerNewest('最终版')
  void send(a, toB, '先吃饭')
  sendFile('refused')
  answerNewest('看附件')
  void send(a, toB, '不算').catch(() => {})
  a.deleteMessage(answerNewest('算了'))
  const theirs = () => messages(b, toA).slice(before)
  await vi.waitFor(() => expect(theirs()).toHaveLength(7))
  expect(theirs().map(it => [it.content.searchableContent, quoteIn(it)])).toEqual([
    ['六点装台', undefined],
    ['改到七点', '六点装台'],
    ['先吃饭', undefined],
    ['看附件', undefined],
    ['算了', undefined],
    ['400', undefined],
    ['最终版', '[文件]400'],
  ])
  const own = messages(a, toB)
  for (const it of theirs())
    expect(own.find(({ messageUid }) => messageUid === it.messageUid)?.content).toEqual(it.content)
})

test('what is answered without a network is quoted after a reload', async () => {
  let isAway = false
  const c = devices.make(() => isAway)
  devices.connect(c, '13800000003')
  await vi.waitFor(() => expect(c.getConnectionStatus()).toBe(1))
  const toC = single(c.getUserId())
  isAway = true
  breakAll()
  await vi.waitFor(() => expect(c.getConnectionStatus()).not.toBe(1))
  void send(c, toB, '六点装台').catch(() => {})
  answerNewest('改到七点', c)
  const next = await devices.reload(c)
  devices.connect(next, '13800000003')
  await vi.waitFor(() => expect(messages(b, toC).map(quoteIn)).toEqual([undefined, '六点装台']), 10_000)
})

test('what is deleted while it is on its way to the office is taken back there, also where the answer was lost', async () => {
  const isTakenBack = () =>
    vi.waitFor(() => {
      for (const last of [messages(a, toB), messages(b, toA)].map(all => all.at(-1)!.content))
        expect(last).toMatchObject({ type: 80, content: a.getUserId() })
    }, 10_000)
  const deleteLast = () => a.deleteMessage(messages(a, toB).at(-1)!.messageId)
  const { send: write } = WebSocket.prototype
  const line = vi.spyOn(WebSocket.prototype, 'send').mockImplementation(function (this: WebSocket, data) {
    if (String(data).includes('发错人了')) deleteLast()
    write.call(this, data)
  })
  void send(a, toB, '发错人了')
  await isTakenBack()
  line.mockRestore()

  await send(a, toB, '好')
  await vi.waitFor(() => expect(words(messages(b, toA)).at(-1)).toBe('好'))
  network.isDeaf = true
  void send(a, toB, '又发错了').catch(() => {})
  await pause()
  deleteLast()
  breakAll()
  network.isDeaf = false
  for (const [phone, mobile] of [
    [a, '13800000001'],
    [b, '13800000002'],
  ] as const)
    devices.connect(phone, mobile)
  await isTakenBack()
})

test('a message that failed because its answer was lost, sent again, is the same message', async () => {
  const before = messages(b, toA).length
  network.isDeaf = true
  const failed = send(a, toB, '在吗').catch(code => code)
  await pause()
  const now = Date.now
  const later = vi.spyOn(Date, 'now').mockImplementation(() => now() + 2 * 3_600_000)
  breakAll()
  expect(await failed).toBe(1)
  later.mockRestore()
  const { messageId, status } = messages(a, toB).at(-1)!
  expect(status).toBe(2)
  a.resendMessage(messageId)
  expect(messages(a, toB).at(-1)).toMatchObject({ messageId, status: 0 })

  network.isDeaf = false
  devices.connect(b, '13800000002')
  await vi.waitFor(() => expect(messages(a, toB).at(-1)).toMatchObject({ messageId, status: 1 }))
  await send(a, toB, '好')
  await vi.waitFor(() => expect(words(messages(b, toA)).slice(before)).toEqual(['在吗', '好']))
})

test('a photo that is made ready while the messages come to this window stays with its message', async () => {
  const local = createLocalRecords()
  local.clear('me')
  let open = () => {}
  const opened = new Promise<void>(resolve => (open = resolve))
  const connection = {
    opened: () => opened,
    connected: () => new Promise(() => {}),
    hasSession: () => true,
    status: () => -1,
    serverDelta: () => 0,
    now: Date.now,
    bringHere() {},
  }
  const context = { local, connection, inbox: { nextKey: () => 'key' }, emit() {}, call() {} }
  const outbox = createOutbox(context as unknown as PluginContext)
  const localMediaPath = keepFile(new Blob(['a photo']), '舞台.png')
  outbox.sendMessage(single('them'), JSON.stringify({ type: 3, localMediaPath }), [], 0)
  const [written] = local.messages.values()

  local.clear('me')
  await vi.waitFor(() => expect(written.content.type).toBe(5))
  local.chatOf(written.chatId)
  local.addMessage({ ...written })
  open()
  await pause()
  expect(fileAtHand(localMediaPath)).toBeDefined()
})

test('whoever writes into a group that the office doesn’t know is out of it', async () => {
  const local = createLocalRecords()
  local.clear('me')
  const said = vi.fn()
  const connection = {
    opened: () => Promise.resolve(),
    connected: () => Promise.resolve(),
    hasSession: () => true,
    status: () => 1,
    serverDelta: () => 0,
    now: Date.now,
    bringHere() {},
    line: { ask: () => Promise.reject(new LineError(refusal.notMember)) },
  }
  const context = { local, connection, inbox: { nextKey: () => 'key', said }, emit() {}, call() {} }
  const group = JSON.stringify({ type: 1, target: 'made after the backup', line: 0 })
  const text = JSON.stringify({ type: 1, searchableContent: '在吗' })
  createOutbox(context as unknown as PluginContext).sendMessage(group, text, [], 0)
  await vi.waitFor(() =>
    expect(said).toHaveBeenCalledWith({ say: 'members', groupId: 'made after the backup', members: [] }, false),
  )
})

test.each([
  { it: 'ten minutes ago, the app closed since', written: 10, hasLeft: true },
  { it: 'just now, the phone asleep since', asleep: 10, hasLeft: true },
  { it: 'just now, the phone in a pocket since', inPocket: 2, hasLeft: true },
  { it: 'as the session ended, two minutes before the next login', onForm: 2, hasLeft: true },
  { it: 'two hours ago', written: 120, hasLeft: false },
])('written $it: it leaves with the next connection: $hasLeft', async row => {
  const { written = 0, asleep = 0, inPocket = 0, onForm = 0, hasLeft } = row
  vi.useFakeTimers()
  const local = createLocalRecords()
  local.clear('me')
  let [isUp, hasSession] = [false, true]
  const connection = {
    hasSession: () => hasSession,
    connected: (isOver: () => boolean) =>
      new Promise<void>((resolve, reject) => {
        const looking = setInterval(() => {
          if (!isUp && !isOver()) return
          clearInterval(looking)
          if (isUp) resolve()
          else reject(new LineError(refusal.notConnected))
        }, 1000)
      }),
    status: () => (isUp ? 1 : -1),
    serverDelta: () => 0,
    line: { ask: async () => ({ uid: '7', time: Date.now() }) },
  }
  const outbox = createOutbox({ local, connection, emit() {}, call() {} } as unknown as PluginContext)
  const chat = local.chat(JSON.parse(single('them')))
  const message = {
    uid: '',
    chatId: chat.id,
    from: 'me',
    content: { type: 1, searchableContent: '到了' },
    direction: 0,
  }
  const time = Date.now() - written * 60_000
  local.addMessage({ ...message, id: 1, time, status: 0, key: 'key' })
  outbox.resume()
  await vi.advanceTimersByTimeAsync(3000)
  vi.setSystemTime(Date.now() + asleep * 60_000)
  vi.stubGlobal('document', { hidden: true, images: [], querySelectorAll: () => [] })
  await vi.advanceTimersByTimeAsync(inPocket * 60_000)
  vi.unstubAllGlobals()
  hasSession = false
  await vi.advanceTimersByTimeAsync(onForm * 60_000)
  hasSession = true
  await vi.advanceTimersByTimeAsync(3000)
  isUp = true
  await vi.advanceTimersByTimeAsync(3000)
  const isMarked = () => !!local.entryOf(chat).unsent
  local.addMessage({ ...message, id: 2, uid: '8', from: 'them', direction: 1, time: Date.now() + 1, status: 5 })
  expect([chat.list[0].status, isMarked()]).toEqual(hasLeft ? [1, false] : [2, true])
  // Who has sent something since knows of it.
  local.addMessage({ ...message, id: 3, uid: '9', time: Date.now() + 2, status: 1 })
  expect(isMarked()).toBe(false)
  vi.useRealTimers()
})
