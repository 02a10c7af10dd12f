import { afterEach, expect, test, vi } from 'vitest'
import { allowances, openAccountLimits } from './accountLimits'
import type { Staff } from '../people/staff'

afterEach(() => void vi.useRealTimers())

test('whoever has had the day’s measure waits for the next day, but for no machine that stood still', () => {
  vi.useFakeTimers({ now: new Date(2026, 11, 1, 9) })
  const measure = openAccountLimits({
    memberships: { first: ({ userId }: { userId: number }) => userId > 1, version: () => undefined },
  } as unknown as Staff)
  const [free, employee] = [1, 2]
  for (let minute = 0; minute < 60; minute++) for (const who of [free, employee]) measure.pay(who, 60_000)
  measure.needs(free, 'busy')
  measure.needs(employee, 'busy')
  for (let at = 0; at < allowances.free.busy / 100; at++) for (const who of [free, employee]) measure.pay(who, 100)
  expect(() => measure.needs(free, 'busy')).toThrow('请明天再试')
  measure.needs(employee, 'busy')
  vi.setSystemTime(new Date(2026, 11, 2, 0, 1))
  const rests = [200, 20].map(ms => Array.from({ length: 400 }, () => measure.pay(employee, ms)).at(-1))
  expect(rests, 'whoever made all wait for long answers waits for the next themselves').toEqual([100, 4])
  vi.setSystemTime(new Date(2026, 11, 3, 0, 1))
  measure.needs(free, 'busy')
})
