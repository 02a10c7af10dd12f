/*
 * Sends each form a change and, where the server also serves the matching POST, an addition, then
 * looks for the sent values in what the form reads back. Forms with a `sends` of their own stay
 * out. Values come from trying samples on the schema, and a field for which none passes is left
 * out.
 */
import { expect, test } from 'vitest'
import { forms, formsOffice, open } from '~/tests/forms'
import { served } from './http'

formsOffice()

/** What isn't read again, or can't be anything, and why. */
const others: Record<string, Record<string, string>> = {
  'PUT device/{}': { deviceType: 'is a kind', username: 'is secret', password: 'is secret' },
  'PUT person/wages/{}': { turn: 'counts the changes' },
}
/** Nothing is typed there. */
const onlyLists = 'PUT rule/{}/overtime'
/** A picture belongs to one record. */
const needsPicture = 'POST api/v1/material'

/** Each field is given the first that its schema leaves as it is. */
const typed = (at: number, round: number) => [
  `第${round}次${at}`,
  `${at}`,
  `${at}.07`,
  `20${at + 20}-03-0${round}`,
  `2031-03-0${round} ${at}:00:00`,
  `${at}:0${round}`,
]

test.each(Object.entries(forms).filter(([door, { sends }]) => !sends && door !== onlyLists))(
  '%s: what it takes is read again',
  async (door, form) => {
    const { answers, method, address, bodyOf, taken } = await open(door, form)
    const ways = [[method, address]]
    const adds = door.replace(/^PUT (.+)\/\{\}$/, 'POST api/v1/$1')
    if (served().has(adds) && adds !== needsPicture) ways.push(['POST', address.replace(/\/\d+$/, '')])
    for (const [at, [way, path]] of ways.entries()) {
      const said: Record<string, string> = {}
      for (const key of Object.keys(taken({})!)) {
        // The number grows with each field taken, so no two share a value: the first field of
        // round one is tried with `第1次10`, then `10`, `10.07` and so on.
        const value = typed(10 + Object.keys(said).length, at + 1).find(value => {
          const read = taken({ [key]: value })?.[key]
          return read === value || (read === Number(value) && !/id$/i.test(key))
        })
        if (value && !others[door]?.[key]) said[key] = value
      }
      const keys = Object.keys(said)
      expect(keys).not.toEqual([])
      await answers(way, path, bodyOf(said))
      // One field read back as the same text finds the row. If none does, `row` is undefined and
      // all keys count as lost.
      const row = (await form.reads()).find(row => keys.some(key => row[key] === said[key]))
      const lost = keys.filter(key => String(row?.[key]) !== said[key])
      expect(lost, `${way} ${path} loses`).toEqual([])
    }
  },
)
