import { expect, test } from 'vitest'
import { openPersonQueues } from './personQueues'

test('whoever asks much at once lets others come between', async () => {
  const queue = openPersonQueues(() => 0, 3)
  const answered: string[] = []
  const ask = (who: string) =>
    queue(who, () => {
      for (const begun = performance.now(); performance.now() < begun + 3;);
      answered.push(who)
    })
  expect(['many', 'many', 'many', 'many', 'many'].map(ask)).toEqual([true, true, true, true, false])
  ask('one')
  await expect.poll(() => answered).toEqual(['many', 'one', 'many', 'many', 'many'])
})
