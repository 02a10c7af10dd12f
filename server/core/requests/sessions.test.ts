/*
 * Runs sessions and message tokens on one store in memory, with a clock set behind the machine's
 * by `behind`, to see which logins last and which are replaced.
 */
import { expect, test } from 'vitest'
import { openTokens } from '../../im/phones/tokens'
import { openStore } from '../data/database'
import { openSessions } from './sessions'

test('after weeks without the office, whoever logs in or looks in stays, once the hour of the machine is believed', () => {
  const store = openStore(':memory:')
  const day = 86_400_000
  let behind = 0
  const time = () => Date.now() - behind
  const sessions = openSessions(store, 'secret', time)
  const tokens = openTokens(store, {} as never, time)
  const who = { userId: 1, organizationId: null, deviceToken: null, clientId: null }
  behind = 40 * day
  const before = sessions.open(who)
  // Twenty days on by the office's clock is twenty days ago by the machine's. `find` must move the
  // end to 30 days after the machine's hour, or the session is gone once `behind` is 0.
  store.query('UPDATE session SET until = ?').run(time() + 20 * day)
  sessions.find(before)
  const [login, messages] = [sessions.open(who), tokens.issue(1, 'phone', 2)]
  behind = 0
  expect([before, login].map(token => sessions.find(token)?.userId)).toEqual([1, 1])
  expect(tokens.find(messages)?.userId).toBe(1)
})

test('the last login stays, also when the clock has gone back since the one before', () => {
  const store = openStore(':memory:')
  let behind = 0
  const time = () => Date.now() - behind
  const sessions = openSessions(store, 'secret', time)
  const tokens = openTokens(store, {} as never, time)
  const logIn = (clientId: string) => {
    const { since } = sessions.find(sessions.open({ userId: 1, organizationId: null, deviceToken: null, clientId }))!
    return tokens.find(tokens.issue(1, clientId, 2, { since }))!
  }
  // The clock goes back by about a minute, then by nine. `since` still rises, by 1000 ms over the
  // last login each time, so only the third stays.
  const logins = [0, 59_500, 540_000].map(late => {
    behind = late
    return logIn(`after ${late}`)
  })
  expect(logins.map(tokens.isReplaced)).toEqual([true, true, false])
})
