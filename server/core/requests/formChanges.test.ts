import { expect, test } from 'vitest'
import { z } from 'zod'
import { changesBy } from './formChanges'

const schema = z.object({ name: z.string(), gender: z.number().nullish() })

test.each([
  ['left out', {}],
  ['said to be empty', { gender: null }],
])('a field that was filled in by a press without an answer, and is %s by the next one, is empty', (_, then) => {
  const [opened, made] = [{ name: '甲', gender: null }, {}]
  const stands = { name: '甲' }
  const press = (said: object) => {
    const sent = { name: '甲', ...said }
    Object.assign(stands, changesBy({ schema, sent, body: schema.parse(sent), opened, made })(stands))
    return JSON.parse(JSON.stringify(stands, (_, value: unknown) => value ?? undefined)) as object
  }
  expect(press({ gender: 1 })).toEqual({ name: '甲', gender: 1 })
  expect(press(then)).toEqual({ name: '甲' })
  expect(press({ gender: 1 }), 'filled in again').toEqual({ name: '甲', gender: 1 })
})
