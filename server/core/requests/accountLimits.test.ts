import { afterEach, expect, test, vi } from 'vitest'
import { openAccountLimits, shares } from './accountLimits'

afterEach(() => void vi.useRealTimers())

const [stranger, employee] = [1, 2]
const open = () => openAccountLimits({ worksHere: userId => userId === employee })

test('whoever has written the day’s measure waits for the next day; at work nobody comes there', () => {
  vi.useFakeTimers({ now: new Date(2026, 11, 1, 9) })
  const { writes } = open()
  const write = () => [stranger, employee].forEach(who => writes(who, shares.stranger.written / 2))
  write()
  write()
  expect(write).toThrow('今日提交的内容过多，请明天再试')
  writes(employee, shares.stranger.written)
  vi.setSystemTime(new Date(2026, 11, 2, 0, 1))
  write()
})

test('whoever keeps the office rests for it, as long after a thousand answers as after the first', () => {
  const { restAfter } = open()
  const rests = Array.from({ length: 1000 }, () => [20, 200, 60_000].map(ms => restAfter(employee, ms)))
  expect([rests[0], rests.at(-1)]).toEqual([
    [80, 800, 10_000],
    [80, 800, 10_000],
  ])
  expect(restAfter(stranger, 20)).toBe(400)
})
