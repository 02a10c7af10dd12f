/*
 * Checks, on an in-memory store, that the warning about the main writer comes for a large list
 * read within store.asked, not for the other two reads.
 */
import { expect, test, vi } from 'vitest'
import { openStore } from '../data/database'
import { kind } from '../data/records'
import { openStaff } from './staff'
import { nameWriters } from './whoWroteMost'

test('the operator reads who wrote most of a list that keeps all waiting, and how to end it', () => {
  const told = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const store = openStore(':memory:')
  const staff = openStaff(store)
  nameWriters(store, staff)
  const [one, other] = ['13700000001', '13700000002'].map(mobile => staff.addAccount({ mobile, name: '张伟' }).id)
  const notes = kind<{ userId: number; text: string }>(store, 'note')
  // One account writes 5 million letters, the other 10 million in two notes, hence 15.0 and 10.0
  // in the warning.
  for (const userId of [one, other, other]) notes.add({ userId, text: 'x'.repeat(5e6) })
  notes.find()
  store.asked(() => notes.find({ userId: one }))
  expect(told, 'neither work of the office itself nor a usual list').not.toHaveBeenCalled()
  expect(store.asked(() => notes.find({ userId: [one, other] }))).toHaveLength(3)
  // Both accounts share a name, so the mobile number shows which is meant.
  expect(told.mock.calls.join()).toMatch(/15\.0 million letters, 10\.0 .* 张伟 \(13700000002\).* LOCKED_ACCOUNTS/)
  told.mockRestore()
})
