/*
 * Runs the whole plugin against faked timers, storage and sockets, and checks when it connects
 * again. Sockets and token requests are logged in seconds of the faked clock, so the expected
 * lists are exact schedules.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createPlugin } from '.'
import { mostTries } from './retries'

/** When sockets were opened, and fresh tokens asked for, in seconds. */
let opened: number[]
let asked: number[]
const seconds = () => Math.round(performance.now() / 1000)
/**
 * Resolves with undefined, so the connection keeps its old token and doesn't retry at once.
 */
const renew = async () => void asked.push(seconds())

beforeEach(() => {
  vi.useFakeTimers()
  ;[opened, asked] = [[], []]
  const drawer = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => drawer.get(key) ?? null,
    setItem: (key: string, value: string) => drawer.set(key, value),
    removeItem: (key: string) => drawer.delete(key),
  })
  vi.stubGlobal('WebSocket', function () {
    opened.push(seconds())
    const socket = { readyState: 0, onerror() {}, close() {} }
    // A microtask later, since the handler is set only after the constructor has returned.
    queueMicrotask(() => socket.onerror())
    return socket
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('an office that is away is tried at growing intervals; after eight times the user is told, and the line goes on trying', async () => {
  const plugin = createPlugin(() => 'http://office', renew)
  plugin.connect('', 'me', 'token')
  await vi.advanceTimersByTimeAsync(130_000)
  // The gaps double from 2 to 16 seconds, then stay at 30.
  expect(asked).toEqual([1, 3, 7, 15, 31, 61, 91, 121])
  expect(plugin.tries.value).toBe(mostTries)
  await vi.advanceTimersByTimeAsync(60_000)
  // Past the eighth try no token is asked for, though sockets still open every 30 seconds.
  expect(asked).toHaveLength(8)
  expect(opened.slice(-2)).toEqual([151, 181])

  plugin.tryAgain()
  await vi.advanceTimersByTimeAsync(0)
  // The count starts over, so this try asks for a token again.
  expect([asked.length, plugin.tries.value]).toEqual([9, 1])

  plugin.disconnect(false, false)
  const { length } = opened
  await vi.advanceTimersByTimeAsync(60_000)
  expect(opened).toHaveLength(length)
})

test('a network that swallows the line of the messages cuts off nothing beside it', async () => {
  const cut = vi.fn()
  vi.stubGlobal('stop', cut)
  vi.stubGlobal('fetch', async () => new Response(null, { status: 503 }))
  vi.stubGlobal('WebSocket', function () {
    opened.push(seconds())
    // It opens but never answers, so the greeting can only time out; as no greeting has ever
    // succeeded, the connection doesn't take the other lines for dead.
    const socket = { readyState: 0, onopen() {}, send() {}, close() {} }
    queueMicrotask(() => {
      socket.readyState = 1
      socket.onopen()
    })
    return socket
  })
  const plugin = createPlugin(() => 'http://office', renew)
  plugin.connect('', 'me', 'token')
  await vi.advanceTimersByTimeAsync(120_000)
  // Shows that it did try again; otherwise the next check would pass without proving anything.
  expect(opened.length).toBeGreaterThan(2)
  expect(cut).not.toHaveBeenCalled()
  plugin.disconnect(false, false)
})
