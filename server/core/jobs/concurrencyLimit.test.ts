import { setImmediate } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { concurrencyLimit } from './concurrencyLimit'

test('two work at once, and who asks a hundred times holds up nobody else', async () => {
  const share = concurrencyLimit(2)
  const done: string[] = []
  let [busy, most] = [0, 0]
  const work = (who: string) =>
    share(who, async () => {
      most = Math.max(most, ++busy)
      await setImmediate()
      busy--
      done.push(who)
      if (who === 'fails') throw new Error('on purpose')
    }).catch(() => {})
  await Promise.all([...Array.from({ length: 100 }, () => work('many')), work('fails'), work('one')])
  expect([most, done.length]).toEqual([2, 102])
  expect(done.indexOf('one')).toBeLessThan(8)
})
