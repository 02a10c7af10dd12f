/*
 * Puts a fake in place of the browser's storage, makes its writes throw, and checks what `lasting`
 * answers and reads back.
 */
import { expect, test, vi } from 'vitest'
import { phoneStorage } from '~/tests/phoneStorage'
import { lasting } from './storage'

test('a full phone holds what came last until the app closes, also when it is what stood there before', () => {
  const phone = phoneStorage()
  vi.stubGlobal('localStorage', phone)
  expect(lasting.set('clientId', 'first')).toBe(true)
  phone.setItem = () => {
    throw new Error('full')
  }
  // `olderStays` leaves `first` in the storage, yet the value that couldn't be written wins for
  // reading.
  expect([lasting.set('clientId', 'second', { olderStays: true }), lasting.get('clientId')]).toEqual([false, 'second'])
  // The storage still holds just this text, so the throwing `setItem` isn't called: hence true.
  expect([lasting.set('clientId', 'first'), lasting.get('clientId')]).toEqual([true, 'first'])
})
