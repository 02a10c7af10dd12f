import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  CallAddParticipantNotification,
  CallAnswerMessageContent,
  CallByeMessageContent,
  CallStartMessageContent,
} from '~/model/im/callContents'
import type { MessageContent, MessagePayload } from '~/model/im/content'
import type { WirePayload } from '~/model/im/wire'
import type { StoredMessage } from '../messages/messageStore'
import { openCalls } from './calls'

beforeEach(() => void vi.useFakeTimers({ now: 1e12 }))
afterEach(() => void vi.useRealTimers())

/** An office with its letters; it may be opened again over them. After a clock that was `ahead` all of them bear that time. */
const openDesk = (ahead?: number) => {
  const messages: StoredMessage[] = []
  const here = new Set(['a', 'b', 'c'])
  const loggedOut = new Set<string>()
  const sentAway = new Set<string>()
  const disk = { isFull: false }
  let calls: ReturnType<typeof openCalls>
  let started = 0
  const write = (sender: string, content: WirePayload, clientId?: string) => {
    if (disk.isFull) throw new Error('database or disk is full')
    const uid = Date.now() * 1000 + messages.length
    const times = ahead ? { time: ahead, clock: Date.now() } : { time: Date.now() }
    messages.push({ uid, chatId: 'g 1', sender, ...times, content, flag: 0 })
    calls.hear(messages.at(-1)!, clientId)
  }
  const open = () => {
    const process = ++started
    calls = openCalls({
      recent: () => [...messages],
      // The process before this one judges nobody any more.
      isHere: person => process !== started || here.has(person),
      belongs: person => !sentAway.has(person),
      hasLeft: (_, clientId) => loggedOut.has(clientId),
      record(uid, change) {
        const message = messages.find(it => String(it.uid) === uid)!
        message.content = change(message.content)
      },
      say: (person, _, content) => write(person, content),
      ring: () => [],
    })
  }
  open()
  return {
    here,
    loggedOut,
    sentAway,
    disk,
    open,
    device: (person: string, call: string) => calls.isIn({ person, clientId: person }, call),
    say: (person: string, content: MessageContent, fields: object = {}) =>
      write(person, Object.assign(content, { callId: 'call' }, fields).encode(), person),
    said: () =>
      messages
        .slice(1)
        .filter(({ content }) => content.type === 402)
        .map(({ sender }) => sender),
    outcome() {
      const start = new CallStartMessageContent()
      start.decode(messages[0].content as MessagePayload)
      return [start.status, start.connectTime ? (start.endTime ?? 0) - start.connectTime : undefined]
    },
    running: () => calls.of('a').length > 0,
    told: () => calls.of('a').length,
    mayAdd: () => calls.mayAdd('a', 'g 1', 'call'),
  }
}
type Desk = ReturnType<typeof openDesk>

const answered = (desk: Desk) => {
  desk.say('a', new CallStartMessageContent(), { targetIds: ['b', 'c'] })
  vi.advanceTimersByTime(5000)
  desk.say('b', new CallAnswerMessageContent())
  vi.advanceTimersByTime(61_500)
}

test.each([
  ['', undefined],
  [', and after a clock that was ahead', 1e12 + 8 * 3_600_000],
])('the record says how a call went, over a restart of the office too%s', (_, ahead) => {
  const desk = openDesk(ahead)
  answered(desk)
  expect(desk.outcome()[0]).toBe(1)
  desk.open()
  vi.advanceTimersByTime(1000)
  expect(desk.running()).toBe(true)
  desk.say('b', new CallByeMessageContent(), { reason: 3 })
  expect([desk.outcome(), desk.running()]).toEqual([[2, 62_000], false])
  desk.open()
  vi.advanceTimersByTime(90_000)
  expect(desk.outcome()).toEqual([2, 62_000])

  const unheard = openDesk(ahead)
  unheard.say('a', new CallStartMessageContent(), { targetIds: ['b'] })
  vi.advanceTimersByTime(62_000)
  expect([unheard.outcome(), unheard.running()]).toEqual([[0, undefined], false])
})

test('an office that was away hangs up for nobody who may still be on the way back', () => {
  const desk = openDesk()
  answered(desk)
  desk.here.clear()
  desk.open()
  vi.advanceTimersByTime(70_000)
  expect([desk.said(), desk.running()]).toEqual([[], true])
  desk.here.add('a')
  vi.advanceTimersByTime(10_000)
  expect([desk.said(), desk.running()]).toEqual([['b'], false])
})

test.each<[what: string, happens: (desk: Desk) => void, after: number]>([
  ['whose phone is gone', ({ here }) => here.delete('b'), 15_000],
  ['who has logged out', ({ here, loggedOut }) => here.delete('b') && loggedOut.add('b'), 0],
  ['who was sent away from the group', ({ sentAway }) => sentAway.add('b'), 0],
  ['whose app has crashed and is back', desk => desk.device('b', ''), -1000],
])('the office hangs up for somebody %s', (_, happens, after) => {
  const desk = openDesk()
  answered(desk)
  desk.device('b', 'call')
  happens(desk)
  vi.advanceTimersByTime(Math.max(0, after))
  expect(desk.said()).toEqual(after < 0 ? ['b'] : [])
  vi.advanceTimersByTime(2000)
  expect([desk.said(), desk.running()]).toEqual([['b'], false])
})

test('people come and go in a call, but nobody makes its story long for those who come back', () => {
  const desk = openDesk()
  answered(desk)
  const add = (person: string) => {
    desk.here.add(person)
    desk.say('a', new CallAddParticipantNotification(), { participants: [person], existParticipants: [] })
  }
  for (let at = 0; at < 20; at++) {
    add(`guest ${at}`)
    desk.say(`guest ${at}`, new CallAnswerMessageContent())
    desk.say(`guest ${at}`, new CallByeMessageContent(), { reason: 3 })
  }
  const before = desk.told()
  for (let at = 0; at < 500; at++) desk.say('b', new CallAnswerMessageContent())
  expect([desk.told(), desk.mayAdd()]).toEqual([before, true])
  for (let at = 0; desk.mayAdd() && at < 500; at++) add('c')
  expect(desk.told()).toBe(100)
})

test('a full disk ends no office: the call ends when there is room', () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const desk = openDesk()
  answered(desk)
  desk.here.delete('b')
  desk.disk.isFull = true
  vi.advanceTimersByTime(20_000)
  expect([logged.mock.calls.length, desk.running()]).toEqual([1, true])
  desk.disk.isFull = false
  vi.advanceTimersByTime(1000)
  expect([desk.said(), desk.running()]).toEqual([['b'], false])
  logged.mockRestore()
})
