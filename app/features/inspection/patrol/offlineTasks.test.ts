/*
 * Walks a phone through patrols of one task, mostly without a network, and checks what walkOf and
 * runNow make of the kept state plus the waiting entries. Stubs and clock are set before the
 * dynamic imports, so that the modules start on them. Each case stores a state with keep and
 * toKeep, sets the time and reads the state back through keptOf. Storage, outbox, clock and the
 * office's time offset are shared: the later cases rely on the user and the offset that the first
 * one sets, and so on their order.
 */
import { expect, test, vi } from 'vitest'
import { sendWith } from '~/model/api/service'
import type { InspectionTask, TaskPoint } from '~/model/records/inspection'

const drawers = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => drawers.get(key) ?? null,
  setItem: (key: string, text: string) => drawers.set(key, text),
  removeItem: (key: string) => drawers.delete(key),
})
// Loaded while document is not yet stubbed, so its top-level code does not meet the bare
// EventTarget below.
await import('~/app/frame/dialogs')
const phone = new EventTarget()
vi.stubGlobal('document', phone)
// Bound, because a bare addEventListener() call would not have the EventTarget as its this.
vi.stubGlobal('addEventListener', phone.addEventListener.bind(phone))
/**
 * Without a zone the text is read as local time, so the cases hold in whatever zone the machine
 * runs.
 */
const at = (time: string) => new Date(`2026-12-01T${time}`).getTime()
// Only Date is faked: it stands still until setSystemTime, while promises and timers run as usual.
vi.useFakeTimers({ toFake: ['Date'], now: at('03:15') })

const { storage } = await import('~/app/frame/storage')
const { officeTime } = await import('~/app/common/officeTime')
const { offlineOutbox } = await import('~/app/common/offlineOutbox')
const { keep, keptOf, runNow, toKeep, walkOf } = await import('./offlineTasks')

const point = (id: number, more: object = {}) =>
  ({ id, code: `c${id}`, pointName: `${id}号`, status: 0, check: false, name: '', time: '', ...more }) as TaskPoint
const task = {
  id: 5,
  name: '夜巡',
  route: { name: '路线', duration: 40 },
  patrolman: [
    { userId: 1, name: '周子昂' },
    { userId: 2, name: '何雨桐' },
  ],
  frequency: 3,
  timeInterval: 2,
  timeUnit: 2,
  startDate: '2026-12-01',
  endDate: '2026-12-01',
  startTime: '08:00',
  endTime: '18:00',
} as unknown as InspectionTask
/**
 * Reads storage anew at each call, so it also sees what onSent wrote there. A ticked row becomes
 * name and HH:mm, cut from places 11 to 16 of the date text.
 */
const shown = () => {
  const { rows, waiting, hint } = walkOf(task, keptOf(5)!)
  return [
    rows.map(({ point: { check, name, time }, waits }) =>
      check ? `${name} ${time.slice(11, 16)}${waits ? ' waits' : ''}` : '-',
    ),
    waiting,
    hint,
  ]
}

test('a phone far away, without a network, shows the walk as the office will have it', async () => {
  storage.set('token', 'a')
  storage.set('userId', 1)
  sendWith(() => Promise.reject(new Error('no network')))
  // Here it is 03:15, in the office 08:15.
  officeTime.hear(`${Date.now()} ${300 - new Date().getTimezoneOffset()}`, Date.now())

  // Moments are the phone's; toKeep moves them to the office's clock, five hours ahead. The visit
  // at 03:10 is therefore shown as 08:10.
  const began = {
    day: '2026-12-01',
    from: at('03:00'),
    to: at('05:00'),
    until: at('05:40'),
    points: [1, 2],
    visits: [{ userId: 2, pointId: 1, at: at('03:10') }],
  }
  keep(
    5,
    toKeep(task, {
      records: [point(1, { check: true, name: '何雨桐', time: '2026-12-01 08:10:00' }), point(2)],
      patrol: { points: [1, 2], runs: [began], reported: 0 },
    }),
  )
  expect(shown()).toEqual([['何雨桐 08:10', '-'], 0, undefined])
  // The send fails, so the entry stays in the outbox and asItStands lays it over the kept run as a
  // visit of user 1.
  await offlineOutbox.send('log', '', { taskId: 5, pointCode: 'c2' }, [])
  expect(shown()).toEqual([['何雨桐 08:10', '周子昂 08:15 waits'], 1, undefined])
  // The next round.
  vi.setSystemTime(at('05:10'))
  // At 05:10 the earlier round is past its end at 05:00 and has both its visits, so this one opens
  // a new run. The count stays 1: the waiting visit to c2 belongs to the earlier run.
  await offlineOutbox.send('log', '', { taskId: 5, pointCode: 'c1' }, [])
  expect(shown()).toEqual([['周子昂 10:10 waits', '-'], 1, undefined])

  sendWith(async () => ({ code: 0, msg: '打卡成功', data: null }))
  // On success onSent writes the visits into the kept patrol. They keep the moment of the scan, so
  // 10:10 stays and only the waiting mark goes.
  await offlineOutbox.sendWaiting()
  expect(shown()).toEqual([['周子昂 10:10', '-'], 0, undefined])
})

test('a fault that waits is seen at its point, also between two rounds', async () => {
  vi.setSystemTime(at('05:15'))
  const until = at('07:00')
  // A count marks the run as reported, so the fault has no open run to join and reaches its row
  // only through the set of broken points.
  const over = { day: '2026-12-01', from: at('05:00'), to: until, until, points: [1, 2], visits: [], count: 1 }
  keep(5, toKeep(task, { records: [point(1), point(2)], patrol: { points: [1, 2], runs: [over], reported: 1 } }))
  sendWith(() => Promise.reject(new Error('no network')))
  await offlineOutbox.send('fault', '', { taskId: 5, pointCode: 'c2', repairmen: [{ userId: 2 }] }, [])
  const { rows, waiting } = walkOf(task, keptOf(5)!)
  expect(rows.map(({ point: { status, check }, waits }) => ({ status, check, waits }))).toEqual([
    { status: 0, check: false, waits: false },
    { status: 1, check: false, waits: true },
  ])
  expect(waiting, 'holds up no report').toBe(0)
  // Empties the outbox; otherwise the fault at c2 would show up in later walks of task 5 that know
  // this point.
  sendWith(async () => ({ code: 0, msg: '提交成功', data: null }))
  await offlineOutbox.sendWaiting()
})

test('hours that were changed after the page was opened count on the phone, too', () => {
  vi.setSystemTime(at('05:15'))
  // The page's task still says 08:00, but toKeep prefers the patrol's own plan. At 10:15 office
  // time the walk has therefore not begun.
  const patrol = { plan: { ...task, startTime: '11:30' }, points: [1], runs: [], reported: 0 }
  keep(5, toKeep(task, { records: [point(1)], patrol }))
  expect(shown()).toEqual([['-'], 0, '下次巡检从2026-12-01 11:30开始'])
})

test('the next round leads along the new route, also in a cellar', () => {
  const [from, to, until] = ['03:00', '05:00', '05:40'].map(at)
  const visits = [{ userId: 1, pointId: 1, at: at('03:10') }]
  // While this run lasts its own points 1 and 3 count; after 05:40 the patrol's points 1 and 2 do.
  // Point 2 is known only because toKeep also stores those under next.
  const begun = { day: '2026-12-01', from, to, until, points: [1, 3], visits }
  keep(
    5,
    toKeep(task, {
      records: [point(1), point(3)],
      next: [point(2)],
      patrol: { points: [1, 2], runs: [begun], reported: 0 },
    }),
  )
  const names = () => walkOf(task, keptOf(5)!).rows.map(({ point: { pointName } }) => pointName)
  vi.setSystemTime(at('03:15'))
  const before = names()
  vi.setSystemTime(at('05:50'))
  expect([before, names()]).toEqual([
    ['1号', '3号'],
    ['1号', '2号'],
  ])
})

test('what an earlier version kept still leads through a cellar', () => {
  // Written past keep, in the shape without a patrol: user 1, task 5. keptOf then fills in the
  // points and a plan from the task, with no runs.
  storage.set('patrol 1 5', { task, points: [point(1), point(2)] })
  expect(shown()).toEqual([['-', '-'], 0, undefined])
})

test('a point’s half-filled check waits as long as its run, whoever begins that, and for no other one', () => {
  const run = (from: string, more: object = {}) => ({
    day: '2026-12-01',
    from: at(from),
    to: at(from) + 2 * 3_600_000,
    until: at(from) + 160 * 60_000,
    points: [1, 2],
    visits: [{ userId: 2, pointId: 1, at: at(from) + 60_000 }],
    ...more,
  })
  // Gives runNow's key for a half-filled form as text: the start of the round and how many of its
  // runs are reported. Equal texts mean that the form may be kept.
  const known = (time: string, ...runs: ReturnType<typeof run>[]) => {
    vi.setSystemTime(at(time))
    keep(6, toKeep(task, { records: [point(1), point(2)], patrol: { points: [1, 2], runs, reported: 0 } }))
    return JSON.stringify(runNow(6).run)
  }
  const before = known('07:02')
  expect(known('07:10', run('07:00')), 'a colleague was there first').toBe(before)
  expect(known('09:10', run('07:00')), 'begun in time it goes on').toBe(before)
  // The office's 14:40 is turned back into the phone's clock: 09:10 now plus the 30 minutes left.
  expect(runNow(6).until).toBe(at('09:40'))
  // The start is the same, but one reported run now counts, so a second run in this round gets a
  // key of its own.
  expect(known('07:50', run('07:00', { count: 1 })), 'reported').not.toBe(before)
  expect(known('09:50')).not.toBe(before)
})
