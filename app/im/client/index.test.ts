/*
 * Checks, through the app's shared client, the names and portraits that fill in for what the
 * plugin lacks, and the URL-safe form of base64. A test puts a JSON text into `answers` under a
 * plugin method's name, calls the client and looks at the record that comes back. `calls` keeps
 * what has reached the plugin, so a test can also show that nothing was asked.
 */
import { expect, test } from 'vitest'
import { Config, NullUserInfo, type UserInfo } from '~/model/im'
import { answers, calls, qln, useClients } from '~/tests/imClient'

useClients()

test('whom the plugin lacks has a stand-in', () => {
  expect(qln.getUserInfo('u9')).toMatchObject({
    uid: 'u9',
    displayName: '用户',
    portrait: `${Config.APP_SERVER}/avatar?name=%E7%94%A8%E6%88%B7`,
  })
  expect(qln.getGroupInfo('g9')).toMatchObject({ target: 'g9', portrait: undefined })
  expect(qln.getMessageById(9)).toBeUndefined()
  // Drops the calls made above, so the last check sees those for empty input alone: an empty id or
  // list is answered without asking the plugin.
  calls.length = 0
  expect(qln.getUserInfo('')).toBeInstanceOf(NullUserInfo)
  expect(qln.getUserInfos([])).toEqual([])
  expect(calls).toEqual([])
})

test('portraits without a picture follow the name', () => {
  const made = (displayName: string, portrait: string) => {
    answers.getUserInfo = JSON.stringify({ uid: 'u2', displayName, portrait })
    return qln.getUserInfo('u2').portrait
  }
  expect(made('Li Si', '')).toBe(`${Config.APP_SERVER}/avatar?name=Li%20Si`)
  // A made address counts as no picture, so the one for the old name Li gives way to one for Wu.
  expect(made('Wu', `${Config.APP_SERVER}/avatar?name=Li`)).toBe(`${Config.APP_SERVER}/avatar?name=Wu`)
  expect(made('Wu', '/files/1')).toBe('/files/1')
})

test('a group without a picture shows its first nine members', () => {
  answers.getGroupInfo = '{"target":"g","portrait":""}'
  answers.getGroupMembers = JSON.stringify(
    Array.from({ length: 12 }, (_, at) => ({ groupId: 'g', memberId: `u${at}` })),
  )
  answers.getUserInfos = (ids: string[]) =>
    JSON.stringify(ids.map((uid, at) => ({ uid, displayName: uid, portrait: at ? '' : '/files/1' })))
  const [address, request] = qln.getGroupInfo('g').portrait!.split('?request=')
  expect(address).toBe(`${Config.APP_SERVER}/avatar/group`)
  expect(JSON.parse(decodeURIComponent(request)).members).toEqual([
    { avatarUrl: '/files/1' },
    ...Array.from({ length: 8 }, (_, at) => ({ name: `u${at + 1}` })),
  ])
  // A record keeps its portrait once made, so the change shows only on a group that is asked for
  // again.
  answers.getGroupMembers = '[]'
  expect(qln.getGroupInfo('g').portrait).toBeUndefined()
})

// With borrowsName the alias and the display name are both shown, and the friend alias plays no
// part.
test.each([
  [{ groupAlias: 'in group', friendAlias: 'friend', displayName: 'name' }, 'friend', 'in group'],
  [{ groupAlias: '王总', borrowsName: true, friendAlias: 'friend', displayName: '李明' }, 'friend', '王总（李明）'],
  [{ displayName: 'name' }, 'name', 'name'],
  [{}, '<u2>', '<u2>'],
])('%o is called %s, in a group %s', (names, alone, inGroup) => {
  answers.getUserInfo = JSON.stringify({ uid: 'u2', ...names })
  expect([qln.getUserDisplayName('u2'), qln.getGroupMemberDisplayName('g', 'u2')]).toEqual([alone, inGroup])
  expect(qln.getUserDisplayNameEx({ uid: 'u2', ...names } as UserInfo)).toBe(alone)
})

test('base64 goes through an address and back', () => {
  // The texts differ in padding: 'a' gives YQ== with two signs, '你' gives none. '??>>' gives
  // Pz8+Pg==, whose + has to be replaced.
  for (const text of ['', 'a', '你', '??>>', 'e\u{1F600}']) {
    const base64 = qln.utf8_to_b64(text)
    expect(qln.escape(base64)).toMatch(/^[\w-]*$/)
    expect(qln.b64_to_utf8(qln.unescape(qln.escape(base64)))).toBe(text)
  }
})
