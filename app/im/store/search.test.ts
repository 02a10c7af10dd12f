/*
 * Runs the store's searches with the office's answers replaced by mocks: finding people by name,
 * letting out one request at a time, and going on through older results. Fake timers skip the
 * pause for typing. The mocks are restored at the end of their tests, because the tests share one
 * client.
 */
import { expect, test, vi } from 'vitest'
import { Conversation } from '~/model/im'
import { devices, mine, openPhone } from '~/tests/storePhone'
import store from '.'

// Pages need a browser.
vi.mock('~/app/frame/pages', () => ({ relaunch: vi.fn(), switchTab: vi.fn() }))
openPhone()

test('people are found by what the user calls them and by their own name, and whoever has no spelling hinders nobody', () => {
  // The first user has neither pinyin nor initials, so the filter has to bear undefined fields. 李明
  // is found only through displayName, as the second user is shown as 张三.
  const users = [
    { uid: '@all', displayName: '所有人' },
    { uid: 'a', displayName: '李明', _displayName: '张三', _pinyin: 'zhangsan', _firstLetters: 'zs' },
  ] as never[]
  for (const word of ['zhang', '张', '李明']) expect(store.filterUsers(users, word)).toEqual([users[1]])
})

test('a word that is typed while the office still searches for the last one is asked for next', async () => {
  // The answers are held back and given by hand, which keeps the first request open while further
  // words are typed.
  const answers: (() => void)[] = []
  const asked = vi.spyOn(mine, 'searchOfficeBefore').mockImplementation((_chat, _word, _before, found) => {
    answers.push(() => (found as (added: number) => void)(0))
  })
  const words = () => asked.mock.calls.map(([, word]) => word)
  vi.useFakeTimers()
  // Each step of 500 ms outlasts the 400 ms pause, so every word gets past its timer. Only 彩 is
  // asked at once; 彩排 waits and is displaced by 彩排时间.
  for (const word of ['彩', '彩排', '彩排时间']) {
    store.searchOffice(word)
    vi.advanceTimersByTime(500)
  }
  vi.useRealTimers()
  expect(words()).toEqual(['彩'])
  answers[0]()
  expect(words()).toEqual(['彩', '彩排时间'])
  answers[1]()
  asked.mockRestore()
})

test('the list of what was found in a chat goes on at its end, also after a lost request', async () => {
  const chat = new Conversation(0, devices.account('13800000003').imId, 0)
  const ways: string[] = []
  const asked = vi.spyOn(mine, 'searchOfficeBefore').mockImplementation((_chat, _word, before, found, failed) => {
    ways.push(before)
    if (ways.length === 2) (failed as () => void)()
    else (found as (added: number, last: string) => void)(0, ways.length === 1 ? '77' : '')
  })
  vi.useFakeTimers()
  store.searchOffice('场地', chat)
  vi.advanceTimersByTime(500)
  vi.useRealTimers()
  // Four calls, but three requests are expected: the failed one is repeated from '77', and the
  // answer after that leaves nothing older to ask for.
  for (let at = 0; at < 4; at++) {
    await new Promise(done => setTimeout(done, 20))
    store.searchOlder()
  }
  expect(ways).toEqual(['0', '77', '77'])
  asked.mockRestore()
})
