import { expect, test } from 'vitest'
import { concurrencyLimit } from './concurrencyLimit'

test('two work at once, and who asks a hundred times holds up nobody else', async () => {
  const share = concurrencyLimit(2)
  const done: string[] = []
  let [busy, most] = [0, 0]
  const work = (who: string) =>
    share(async () => {
      most = Math.max(most, ++busy)
      await new Promise(resolve => setTimeout(resolve))
      busy--
      done.push(who)
      if (who === 'fails') throw new Error('on purpose')
    }, who).catch(() => {})
  await Promise.all([...Array.from({ length: 100 }, () => work('many')), work('fails'), work('one')])
  expect([most, done.length]).toEqual([2, 102])
  expect(done.indexOf('one')).toBeLessThan(8)
})
