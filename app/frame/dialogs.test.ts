/*
 * Drives the lists of questions and sheets and the toast state directly, without any page drawn.
 * The tests share these lists, so each one answers whatever it has opened.
 */
import { expect, test, vi } from 'vitest'
import { ask, choose, questions, sheets, toast, toastState } from './dialogs'

test('a double press answers one question, not the next', async () => {
  const [first, second] = [ask({ title: '一' }), ask({ title: '二' })]
  const { answer } = questions[0]
  answer(true)
  answer(true)
  expect(questions.map(({ title }) => title)).toEqual(['二'])
  questions[0].answer(false)
  expect([await first, await second]).toEqual([true, false])

  const [below, above] = [choose(['甲']), choose(['乙'])]
  // The upper sheet's own `answer` is held and called twice: the second call no longer finds its
  // sheet in the list and leaves the lower one alone.
  const { answer: pick } = sheets[1]
  pick(0)
  pick(0)
  expect(sheets.map(({ choices }) => choices)).toEqual([['甲']])
  sheets[0].answer(-1)
  expect([await below, await above]).toEqual([-1, 0])
})

test('a page that asks each time it shows leaves one question', async () => {
  const [first, second] = [ask({ title: '您还未进行实名' }), ask({ title: '您还未进行实名' })]
  // The second promise resolves to false at once, without an entry in `questions`.
  expect([questions.length, await second]).toEqual([1, false])
  questions[0].answer(true)
  expect([questions.length, await first]).toEqual([0, true])
})

test('what is said twice in one breath is one message, what is said again later is another', () => {
  vi.useFakeTimers()
  const turns = ['权限不足', '权限不足', '名称已存在'].map(text => (toast(text), toastState.turn))
  vi.advanceTimersByTime(1000)
  toast('名称已存在')
  // After 1000 ms the text still stands, as a toast lasts 2500 ms; only the 500 ms that have
  // passed make it a new turn.
  expect([...turns, toastState.turn]).toEqual([1, 1, 2, 3])
  vi.useRealTimers()
})
