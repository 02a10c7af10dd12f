/*
 * Tests `createLine` against a hand-made socket: when an answer is given up, when the line counts
 * as dead, and in which order frames are heard. `open` and `say` play the office, and `heard`
 * gathers what the line reports, with 'lost' for its end. Where time matters, a test must switch
 * to fake timers before `open`, because the line starts its timers when it is created.
 */
import { gzipSync } from 'node:zlib'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Say } from '~/model/im/wire'
import { createLine } from './socketLine'

let socket: {
  readyState: number
  onopen(): void
  onmessage(event: { data: unknown }): void
  onclose(): void
  send(): void
  close(): void
}
const heard: string[] = []
/**
 * `after` is how many milliseconds the opening takes, from which the line reckons its pace. It
 * needs fake timers.
 */
const open = async (after = 0) => {
  const line = createLine(() => '', { said: (frame: Say) => heard.push(frame.say), lost: () => heard.push('lost') })
  const opened = line.open()
  if (after) await vi.advanceTimersByTimeAsync(after)
  socket.readyState = 1
  socket.onopen()
  await opened
  return line
}
const say = (frame: object, packed = false) => {
  const text = JSON.stringify(frame)
  const bytes = gzipSync(text)
  // A Node buffer may be a window into a larger shared one, so only the frame's own bytes are cut
  // out.
  socket.onmessage({ data: packed ? bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + bytes.byteLength) : text })
}

beforeEach(() => {
  heard.length = 0
  vi.stubGlobal('WebSocket', function () {
    // An object returned from a constructor replaces the new one, so `socket` is the one the line
    // made last.
    return (socket = { readyState: 0, onopen() {}, onmessage() {}, onclose() {}, send() {}, close() {} })
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('an answer may take long while other things arrive, but not in silence', async () => {
  vi.useFakeTimers()
  const line = await open()
  const slow = line.ask('ping', {})
  const lost = line.ask('ping', {}).catch(({ code }) => code)
  // Something comes every 10 s, less than the patience of 15 s, so both questions outlive a
  // minute. The 16 s of silence afterwards end the second.
  for (let at = 0; at < 6; at++) {
    await vi.advanceTimersByTimeAsync(10_000)
    say({ say: 'friends', friends: [] })
  }
  say({ re: 1, serverTime: 5 })
  expect(await slow).toEqual({ serverTime: 5 })
  await vi.advanceTimersByTimeAsync(16_000)
  expect(await lost).toBeGreaterThan(0)
  line.close()
})

test.each([
  ['quick', 1, 7],
  ['slow', 1000, 11],
])('a %s line that has died is given up soon after a question', async (_, after, seconds) => {
  vi.useFakeTimers()
  const line = await open(after)
  line.ask('recall', { uid: '1' }).catch(() => {})
  // Some 4 s of quiet, then a ping with 3 s of patience plus four times the opening: about 7 s
  // after 1 ms, 4 + 3 + 4 = 11 s after 1000 ms.
  await vi.advanceTimersByTimeAsync(seconds * 1000 - 100)
  expect(heard).toEqual([])
  await vi.advanceTimersByTimeAsync(200)
  expect(heard).toEqual(['lost'])
})

test('a phone that was too busy to read an answer in time calls no line dead', async () => {
  vi.useFakeTimers()
  const line = await open()
  const asked = line.ask('ping', {})
  // Moves the clock but runs no timer. The one due after 15 s then finds itself 20 s late and
  // grants the full patience again.
  vi.setSystemTime(Date.now() + 20_000)
  await vi.advanceTimersByTimeAsync(15_000)
  say({ re: 1, serverTime: 5 })
  expect(await asked).toEqual({ serverTime: 5 })
  expect(heard).toEqual([])
  line.close()
})

test('who takes the phone out again learns within two seconds that its line has died', async () => {
  vi.useFakeTimers()
  const document = Object.assign(new EventTarget(), { visibilityState: 'visible' })
  // Must come before `open`, as the line adds its listener to the document when it is created.
  vi.stubGlobal('document', document)
  await open()
  document.dispatchEvent(new Event('visibilitychange'))
  await vi.advanceTimersByTimeAsync(2100)
  expect(heard).toEqual(['lost'])
})

test('packed frames and small ones keep their order', async () => {
  const line = await open()
  const asked = line.ask('ping', {}).then(() => heard.push('answer'))
  say({ say: 'chats', chats: [] }, true)
  say({ say: 'batch' })
  say({ re: 1 })
  say({ say: 'users', users: [] }, true)
  say({ say: 'online' })
  await asked
  await vi.waitFor(() => expect(heard).toEqual(['chats', 'batch', 'answer', 'users', 'online']))
  line.close()
})

test('what the office said before it hung up is heard, also while a frame is unpacked', async () => {
  await open()
  say({ say: 'chats', chats: [] }, true)
  say({ say: 'bye', status: -7 })
  socket.readyState = 3
  // The first frame is still being unpacked, so 'lost' has to wait for it and for the goodbye
  // behind it.
  socket.onclose()
  await vi.waitFor(() => expect(heard).toEqual(['chats', 'bye', 'lost']))
})

test.each([
  ['looks at', false, 20_000, 9],
  ['has put away', true, 20_000, 5],
  ['has put away for long, whose browser looks once a minute,', true, 60_000, 3],
])('a phone that somebody %s says that it is there', async (_, hidden, often, words) => {
  vi.useFakeTimers()
  vi.stubGlobal('document', Object.assign(new EventTarget(), { hidden }))
  const begin = setInterval
  // Puts the browser's own rhythm in place of the interval the line asks for.
  vi.stubGlobal('setInterval', (work: () => void) => begin(work, often))
  const line = await open()
  let said = 0
  socket.send = () => void setTimeout(say, 100, { re: ++said })
  // Looked at, it pings at 20, 40 and so on to 180 s, nine times. Hidden, it skips whatever comes
  // within 30 s of the last: 20, 60, 100, 140, 180. Once a minute leaves 60, 120, 180, still
  // within the 65 s of silence allowed.
  await vi.advanceTimersByTimeAsync(190_000)
  expect([said, heard]).toEqual([words, []])
  line.close()
})
