import { expect, test } from 'vitest'
import { ask, choose, questions, sheets } from './dialogs'

test('a double press answers one question, not the next', async () => {
  const [first, second] = [ask({ title: '一' }), ask({ title: '二' })]
  const { answer } = questions[0]
  answer(true)
  answer(true)
  expect(questions.map(({ title }) => title)).toEqual(['二'])
  questions[0].answer(false)
  expect([await first, await second]).toEqual([true, false])

  const [below, above] = [choose(['甲']), choose(['乙'])]
  const { answer: pick } = sheets[1]
  pick(0)
  pick(0)
  expect(sheets.map(({ choices }) => choices)).toEqual([['甲']])
  sheets[0].answer(-1)
  expect([await below, await above]).toEqual([-1, 0])
})
