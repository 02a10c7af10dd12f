import { expect, test } from 'vitest'
import { UserOnlineState } from '.'

test('online states read as a text', () => {
  const state = (...clients: [platform: number, state: number][]) =>
    new UserOnlineState(
      'a',
      undefined,
      clients.map(([platform, state]) => ({ platform, state, lastSeen: 0 })),
    ).desc()
  expect([state([1, 0], [3, 0]), state([3, 1]), state([2, 1]), state([1, 1], [5, 0])]).toEqual([
    'iOS Windows 在线',
    '',
    'Android 不久前在线',
    'Web 在线',
  ])
})
