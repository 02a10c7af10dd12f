/*
 * Runs the outbox against a stubbed phone and an `office` that each test sets to answer, refuse or
 * fail. `send` and `later` push entries through it, `asked` records what went out, and `mine`
 * shows what is still kept. Storage, `document` and `addEventListener` must be stubbed before the
 * outbox is imported, since it reads what is kept and adds its listeners while loading. Entries
 * outlive a test, so a test that leaves some behind is followed by one with another user.
 */
import { expect, test, vi } from 'vitest'
import { type Envelope, sendWith } from '~/model/api/service'
import { phoneStorage } from '~/tests/phoneStorage'

const kept = phoneStorage()
vi.stubGlobal('localStorage', kept)
const { storage } = await import('~/app/frame/storage')
await import('~/app/frame/dialogs')
const phone = new EventTarget()
vi.stubGlobal('document', phone)
vi.stubGlobal('addEventListener', phone.addEventListener.bind(phone))
// Only `Date` stands still, which makes `waited` exact; the timers that `soon` and the outbox use
// stay real.
vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-12-01T08:00:00') })
const { offlineOutbox } = await import('./offlineOutbox')

let office: () => Envelope
const asked: { key: string; waited: number; pointCode: string }[] = []
sendWith(async (_, __, data) => {
  // Noted before the office answers, so attempts that fail count too.
  asked.push(data as (typeof asked)[number])
  return office()
})
const noNetwork = () => {
  throw new Error('no network')
}
const says = (code: number, msg: string) => () => ({ code, msg, data: null })
const send = (pointCode: string, refusal?: string) =>
  offlineOutbox.send('log', `${pointCode}打卡`, { taskId: 1, pointCode }, [], () => refusal)
const logIn = (userId: number) => {
  storage.set('token', 'a')
  storage.set('userId', userId)
}
const later = async (minutes: number) => {
  vi.setSystemTime(Date.now() + minutes * 60_000)
  await offlineOutbox.sendWaiting()
}

test('every refusal of the moment is said, and nothing of it is kept', async () => {
  logIn(1)
  // For some codes forms think that others have spoken.
  for (const code of [403, 1000]) {
    office = says(code, '您不是该任务的巡检人员')
    // `send` drops the entry and turns whatever code the office gave into 1.
    expect(await send('a')).toEqual({ code: 1, msg: '您不是该任务的巡检人员', data: null })
  }
  office = noNetwork
  expect((await send('a', '下次巡检从08:00开始')).msg).toBe('下次巡检从08:00开始')
  expect(offlineOutbox.mine()).toEqual([])
})

test('what waits goes out once, for its owner alone; a refusal stays until it is read', async () => {
  logIn(1)
  office = noNetwork
  asked.length = 0
  for (const point of ['a', 'b']) expect((await send(point)).code).toBe(0)
  logIn(2)
  office = says(0, '')
  await later(5)
  // Still the two attempts of user 1: `sendWaiting` passes over entries of anybody else.
  expect([asked.length, offlineOutbox.mine()]).toEqual([2, []])

  logIn(1)
  office = says(403, '您不是该任务的巡检人员')
  await later(5)
  // The same keys go out again, and two steps of five minutes make `waited` 600,000 ms.
  expect(asked.slice(2).map(({ key, waited }) => [key, waited])).toEqual(
    asked.slice(0, 2).map(({ key }) => [key, 600_000]),
  )
  expect(offlineOutbox.mine().map(({ name, refused }) => [name, refused])).toEqual([
    ['a打卡', '您不是该任务的巡检人员'],
    ['b打卡', '您不是该任务的巡检人员'],
  ])
  for (const waiting of offlineOutbox.mine()) offlineOutbox.drop(waiting)

  office = noNetwork
  await send('c')
  asked.length = 0
  // One minute past fourteen days: `transmit` refuses by itself, so the office is not asked.
  await later(14 * 1440 + 1)
  expect([asked, offlineOutbox.mine().map(({ refused }) => refused)]).toEqual([[], ['已超过14天，无法提交']])
})

test('a full phone says so, and keeps what it has written before', async () => {
  logIn(3)
  office = noNetwork
  await send('a')
  const before = { ...kept }
  const full = vi.spyOn(Object.getPrototypeOf(kept) as typeof kept, 'setItem').mockImplementation(() => {
    throw new Error('the phone is full')
  })
  expect((await send('b')).msg).toBe('手机存储空间不足，联网提交前请勿关闭应用')
  expect({ ...kept }).toEqual(before)
  office = says(0, '')
  // Writing still fails here, yet both entries must go out and leave the list.
  await later(5)
  expect(offlineOutbox.mine()).toEqual([])
  // Nothing else restores it, and the next test has to write.
  full.mockRestore()
})

test('an office without room for more is no refusal; a refused one can be sent again', async () => {
  logIn(4)
  office = says(507, '服务器存储空间不足，请联系管理员')
  await send('a')
  await later(5)
  // No refusal is noted, so the next `sendWaiting` tries this entry again.
  expect(offlineOutbox.mine().map(({ refused }) => refused)).toEqual([undefined])
  office = says(1000, '路线已调整，本次巡检仍按原路线打卡')
  await later(5)
  office = says(0, '')
  // `sendWaiting` skips refused entries, so `retry` has to clear the mark first.
  await offlineOutbox.retry(offlineOutbox.mine()[0])
  expect(offlineOutbox.mine()).toEqual([])
})
