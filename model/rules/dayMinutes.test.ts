import { afterEach, expect, test, vi } from 'vitest'
import { momentAt } from './dayMinutes'

afterEach(() => void vi.unstubAllEnvs())

test('a day begins at the midnight of where the phone is now', () => {
  const begun = ['Europe/Berlin', 'Asia/Shanghai', 'Asia/Kolkata', 'Asia/Dhaka'].map(zone => {
    vi.stubEnv('TZ', zone)
    return new Date(momentAt('2026-03-05', 540)).toISOString().slice(11, 16)
  })
  expect(begun).toEqual(['08:00', '01:00', '03:30', '03:00'])
})
