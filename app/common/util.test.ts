import { beforeEach, expect, test, vi } from 'vitest'
import { type Query, sendWith } from '~/model/api/service'
import { storage } from '~/app/frame/storage'
import { util } from './util'

beforeEach(() => {
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
    removeItem: (key: string) => void kept.delete(key),
  })
  storage.clear()
})

test('code from outside finds all that it calls, whatever the app itself calls it', () => {
  const dates = ['getFormattedDate', 'formatDate', 'formatTimestamp', 'getDate', 'formattedTime', 'formatHours']
  const days = ['getPreviousDay', 'getNextMonthDay', 'isTodayFirstDayOfMonth', 'compareDates', 'isBetweenDates']
  const spans = ['getMonthStartAndEndDates', 'calculateAdjacentMonths', 'calculateDateRange', 'calculateDateRange1']
  const others = ['timestampToDateTimeString', 'calculateTime', 'checkCurrentTimeStatus', 'serialize', 'refresh']
  const settings = ['BASE_URL', 'BASEImage_URL', 'projectId', 'currentProject']
  expect(Object.keys(util)).toEqual(
    expect.arrayContaining([...dates, ...days, ...spans, ...others, ...settings, 'accessControl']),
  )
})

test('a role opens what it is named for', () => {
  expect(util.accessControl(['A'])).toBe(false)
  storage.set('roles', [])
  expect(util.accessControl(['A'])).toBe(false)
  storage.set('roles', ['A', 'B'])
  expect([util.accessControl(['C', 'B']), util.accessControl(['C'])]).toEqual([true, false])
})

test('a new token is asked for the session, or for the organization and the join that are named', async () => {
  const asked: (Query | undefined)[] = []
  sendWith(async (_line, _path, data) => {
    asked.push(data)
    return { code: 0, msg: '', data: { token: 'next' } }
  })
  storage.set('OrganizingId', 7)
  await util.refresh()
  storage.set('deviceToken', 'd')
  await util.refresh(9, 3)
  expect(asked.map(query => util.serialize(query!))).toEqual([
    'organizationId=7&deviceToken=&projectId=1',
    'organizationId=9&deviceToken=d&projectId=1&joinMessageId=3',
  ])
})

test('a token that was replaced buys no other: whoever asks meanwhile does so with the next one', async () => {
  const asked: unknown[][] = []
  sendWith(async (_line, _path, data) => {
    const token = storage.get('token')
    asked.push([token, (data as { organizationId: number }).organizationId])
    await new Promise(resolve => setTimeout(resolve, 5))
    return { code: 0, msg: '', data: { token: `${token}+` } }
  })
  storage.set('token', 'a')
  const background = util.refresh().then(() => {})
  const press = util.refresh(7).then(() => storage.set('OrganizingId', 7))
  await Promise.all([background, press, util.refresh()])
  expect(asked).toEqual([
    ['a', undefined],
    ['a+', 7],
    ['a++', 7],
  ])
  const late = util.refresh()
  await vi.waitFor(() => expect(asked).toHaveLength(4))
  storage.remove('token')
  await late
  expect(storage.get('token'), 'after a logout').toBeUndefined()
})

test('the months around a day', () => {
  expect(util.calculateAdjacentMonths('2024-01-15')).toEqual({ startDate: '2023-12-01', endDate: '2024-02-01' })
})

test.each([
  ['2024-01-20 09:00:00', 5, '2024-02-05 23:59:59', false],
  ['2024-01-20 09:00:00', 5, '2024-02-06 00:00:00', true],
  ['2024-01-31 09:00:00', 31, '2024-02-29 12:00:00', false],
  ['2024-01-31 09:00:00', 31, '2024-03-01 00:00:00', true],
])('a record of %s with deadline day %s is too late at %s: %s', (record, day, now, late) => {
  vi.useFakeTimers({ now: util.readMoment(now) })
  expect(util.isBetweenDates(record, day, 2)).toBe(late)
  vi.useRealTimers()
})
