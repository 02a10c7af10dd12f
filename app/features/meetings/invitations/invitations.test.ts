/*
 * Checks that listFor corrects the list named in an address by what the detail says of the person
 * who opens it.
 */
import { expect, test } from 'vitest'
import { all, joined, listFor, sent } from './invitations'

// A status of 0 still counts as invited, since listFor compares with undefined. A missing
// isInviter leaves `sent` as it was asked.
test.each([
  ['the inviter', sent, { isInviter: true }, sent],
  ['the inviter, where the office doesn’t say so', sent, {}, sent],
  ['an invitee with the inviter’s address', sent, { isInviter: false, invitationUserStatus: 0 }, joined],
  ['a manager with it', sent, { isInviter: false }, all],
  ['the inviter with an invitee’s address', joined, { isInviter: true }, sent],
  ['an invitee', joined, { isInviter: false, invitationUserStatus: 1 }, joined],
])('%s finds an invitation as their own list shows it', (_, asked, detail, shown) =>
  expect(listFor(asked, detail)).toBe(shown),
)
