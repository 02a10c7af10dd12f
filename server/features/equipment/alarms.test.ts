/*
 * Plays alarms through a test office with its own store and push service, on a clock that the
 * tests move by hand. A test adds a device, lets it speak through hear, watch or stand, and reads
 * what the guard was told; minuteEnds then does what is due each minute and tells the rest. Each
 * test starts with a new openAlarms, so nothing is left in memory, but devices and alarm rows stay
 * in the shared book: what one test leaves untold would turn up in the next. The last block goes
 * the whole way, from a broker's message to a manager's notice.
 */
import { afterAll, afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { generateVAPIDKeys } from 'web-push'
import { alarmText } from '~/model/rules/devices'
import { boss, deviceOffice } from '~/tests/deviceOffice'
import { openTestOffice } from '~/tests/office'
import { openPushService } from '~/tests/push'
import { openAlarms } from './alarms'
import { type Device, openDevices } from './storedDevices'

const service = await openPushService()
const { office, account, close } = await openTestOffice({ push: service.settings(generateVAPIDKeys()) })
const guard = account('13800000001').id
const [{ id: organizationId }] = office.staff.organizationsOf(guard)
const book = openDevices(office.store)
afterAll(() => {
  service.close()
  return close()
})

let alarms: ReturnType<typeof openAlarms>
beforeEach(() => {
  // Just Date is faked, so that minutes pass by later, while timeouts stay real for the push
  // service.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 4, 14, 9) })
  office.notices.removeAll(guard, undefined, 'NOTICE')
  alarms = openAlarms(office, book)
})
afterEach(() => vi.useRealTimers())

/**
 * Given limits also switch the rule on; without them isHaveRule is 0.
 */
const add = (deviceType: number, name: string, limits?: Device['limits']) =>
  book.devices.add({
    organizationId,
    deviceType,
    name,
    mountAddress: '一层',
    agreementType: 1,
    groups: [],
    isHaveRule: limits ? 1 : 0,
    limits,
  } as Partial<Device> as Device)
const later = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000)
/**
 * The clock moves first: sumUp belongs to the end of the minute, and clears what holds further
 * faults back.
 */
const minuteEnds = () => {
  later(1)
  office.atomic(alarms.sumUp)
}
/** What the guards have read since, without the name of its kind. */
const told = () => {
  // Reading also empties the list, so each call gives just what came since the one before. The
  // pattern stops at the first colon, as summaries have another one in their text.
  const { records } = office.notices.page(guard, undefined, 'NOTICE', { pageSize: -1 })
  office.notices.removeAll(guard, undefined, 'NOTICE')
  return records.map(({ name }) => name!.replace(/^.*?：/, '')).reverse()
}
const records = (deviceId: number) =>
  book.alarms.find({ deviceId }).map(alarm => `${alarmText(alarm)} ${alarm.isHandle}`)

test('each fire is told at once, whatever else was reported before', () => {
  const [hall, store] = [add(2, '展厅'), add(2, '库房')]
  const burn = (device: typeof hall, address: string, command = '火警') => alarms.hear(device, { address, command })
  // A fault, the first of its company and kind in this minute, is told at once and makes the later
  // one at 西侧 wait for sumUp. Fires neither wait nor make others wait.
  burn(hall, '东侧', '故障')
  expect(told()).toEqual(['展厅 东侧-故障'])
  burn(hall, '东侧')
  burn(store, '货架')
  burn(store, '门口')
  burn(hall, '西侧', '故障')
  expect(told()).toEqual(['展厅 东侧-火警', '库房 货架-火警', '库房 门口-火警'])
  expect(records(hall.id)).toHaveLength(3)
  minuteEnds()
  expect(told()).toEqual(['展厅 西侧-故障'])

  // What goes on is no news, also for another office process; what was quiet is.
  for (let at = 0; at < 6; at++) {
    // Ten minutes are less than the 15 that make silence news, and each hearing sets heard anew,
    // so a whole hour tells nothing. This rests on the stored row, as a new openAlarms has no
    // memory.
    later(10)
    alarms = openAlarms(office, book)
    burn(store, '门口')
  }
  expect(told()).toEqual([])
  // 16 minutes after the last hearing the open row is too old to go on with, so a second one is
  // added.
  later(16)
  burn(store, '门口')
  expect(told()).toEqual(['库房 门口-火警'])
  // A reset closes the rows, and hear looks for open ones only, so the next report needs no quiet
  // before it.
  alarms.reset([store.id], guard)
  burn(store, '门口')
  expect(told()).toEqual(['库房 门口-火警'])
})

test('what burns again after it was over is told again; a fault that is over ends no fire', () => {
  const hall = add(2, '剧场')
  const say = (...commands: string[]) => {
    for (const command of commands) alarms.hear(hall, { address: '台口', command })
    return told()
  }
  const [fire, over] = ['剧场 台口-火警', '剧场 台口-火警恢复']
  // 火警恢复 marks the row of 火警 at the same address as over, so the third word is a new fire; the
  // fourth merely goes on with it.
  expect(say('火警', '火警恢复', '火警', '火警')).toEqual([fire, over, fire])
  // 故障恢复 waits for the end of the minute. It ends 故障 alone, so 火警 still goes on and isn't told.
  expect(say('故障', '故障恢复', '火警')).toEqual(['剧场 台口-故障'])
  // A bare 恢复 has nothing before it and so ends whatever else is open at that address.
  expect(say('恢复', '火警')).toEqual([fire])
  // 故障恢复 and 恢复 are still untold in the book and are cleared away here.
  minuteEnds()
  told()
})

// A bare word becomes the command and leaves the address before the dash empty; true says no more
// than that there is an alarm and becomes 报警. For kind 6 the word is the level, under the name 温度.
test.each([
  [2, '火警', ['单说 -火警']],
  [2, true, ['单说 -报警']],
  [2, { address: '三楼' }, ['单说 三楼-报警']],
  [2, '0', []],
  [2, '正常', []],
  [6, '高温', ['单说 温度-高温']],
])('of kind %i, %j is told as %j', (deviceType, said, expected) => {
  alarms.hear(add(deviceType, '单说'), said)
  expect(told()).toEqual(expected)
  minuteEnds()
})

test('however many burn at once, all are told; a device that babbles has no more than 100 open alarms', () => {
  const hall = add(2, '大厅')
  const burn = () => {
    for (let at = 0; at < 110; at++) {
      // A second passes before 0, 50 and 100, so no second has more than the 50 that are let
      // through and only the limit of 100 open alarms is at work.
      if (at % 50 === 0) later(1 / 60)
      alarms.hear(hall, { address: `探头${at}`, command: '火警' })
    }
  }
  burn()
  expect(told()).toHaveLength(100)
  minuteEnds()
  expect(told()).toEqual([
    `大厅 另有10条告警：${Array.from({ length: 10 }, (_, at) => `探头${at + 100}-火警`).join('、')}`,
  ])
  // The first 100 go on with their rows, and the other 10 keep their isTold, so neither are news.
  burn()
  minuteEnds()
  expect(told()).toEqual([])
  // Nobody has seen to them, and months later it burns somewhere else.
  later(100_000)
  alarms.hear(hall, { address: '机房', command: '火警' })
  expect(told()).toEqual(['大厅 机房-火警'])
  // One stale row was closed to make room for the new fire: still 100 open, but 101 in all.
  expect(book.alarms.count({ deviceId: hall.id, isHandle: 0 })).toBe(100)
  expect(book.alarms.count({ deviceId: hall.id })).toBe(101)
})

test('a broken line with a hundred faults delays no fire', () => {
  const loop = add(2, '回路')
  for (let at = 0; at < 120; at++) {
    if (at % 50 === 0) later(1 / 60)
    alarms.hear(loop, { address: `探头${at}`, command: '故障' })
  }
  told()
  // All 100 places are taken by faults heard just now, so each fire closes one of them.
  for (const address of ['探头7', '探头119']) alarms.hear(loop, { address, command: '火警' })
  expect(told()).toEqual(['回路 探头7-火警', '回路 探头119-火警'])
  expect(book.alarms.count({ deviceId: loop.id, isHandle: 0 })).toBe(100)
  minuteEnds()
  // 探头0 was told at once, so 99 rows wait, and 20 more faults found no room. A fault that gave way
  // to a fire still counts, since sumUp goes by told and not by isHandle.
  expect(told()).toEqual(['回路 探头1-故障 等99条告警', expect.stringMatching('另有20条告警：探头100-故障、探头101')])
})

test('a system that says thousands of things a second stops nobody, and its fire is heard', () => {
  const loop = add(2, '旧回路')
  // The clock stands still, so all of this is one second: 50 faults become rows, the next 1000 are
  // kept in words, and the others are dropped. Fires are counted apart, so this one gets through.
  for (let at = 0; at < 20_000; at++) alarms.hear(loop, { address: `探头${at}`, command: '故障' })
  alarms.hear(loop, { address: '后台', command: '火警' })
  expect(told()).toEqual(['旧回路 探头0-故障', '旧回路 后台-火警'])
  expect(book.alarms.count({ deviceId: loop.id })).toBe(51)
  minuteEnds()
  expect(told().at(-1)).toMatch('另有1000条告警：探头50-故障、探头51')
})

test('a power cut is one notice at once and one for the rest, also when the office starts anew in between', () => {
  const sensors = Array.from({ length: 12 }, (_, at) => add(9, `水箱${at}`, { waterLevelLowerValue: 50 }))
  // The list goes round twice because an alarm needs two readings in a row.
  for (const sensor of [...sensors, ...sensors]) alarms.watch(sensor, {}, { waterLevelValue: 1 })
  expect(told()).toEqual(['水箱0 小于水位值-报警'])
  // 水箱5 is reset before it was told, which also sets told, so 10 of the 11 that wait are left.
  alarms.reset([sensors[5].id], guard)
  alarms = openAlarms(office, book)
  minuteEnds()
  expect(told()).toEqual(['水箱1 小于水位值-报警 等10条告警'])
  minuteEnds()
  expect(told()).toEqual([])
})

test('too low after too high is an alarm of its own, and a limit makes none twice', () => {
  const tank = add(9, '水箱', { waterLevelUpperValue: 200, waterLevelLowerValue: 50 })
  const say = (...levels: number[]) => {
    for (const waterLevelValue of levels) alarms.watch(tank, {}, { waterLevelValue })
    later(1)
    office.atomic(alarms.sumUp)
  }
  // One reading above 200 is no alarm, as 190 takes the count back to 0. In the next row 201 and
  // 202 make one; 199 is less than 4 (2 %) inside and ends nothing, 150 does, and the last two go
  // on with the same row.
  say(210, 190)
  expect(told()).toEqual([])
  // In and out at the limit.
  say(201, 202, 199, 205, 150, 201, 201)
  say(100, 40, 40)
  expect(told()).toEqual(['水箱 大于水位值-报警', '水箱 小于水位值-报警'])
  // Reset, but it is as low as before.
  alarms.reset([tank.id], guard)
  // A new openAlarms counts from 0, so two readings are needed again; the reset row, heard just
  // now, keeps them quiet.
  alarms = openAlarms(office, book)
  say(40, 40, 40)
  expect(alarms.isOpen(tank.id)).toBe(false)
  // With the minute in say it is 16 since the reset, past the 15 of patience.
  later(15)
  say(40)
  expect(told()).toEqual(['水箱 小于水位值-报警'])
  // Here 100 lies between, which marks the reset row as over, so two low readings suffice without
  // waiting.
  alarms.reset([tank.id], guard)
  say(100, 40, 40)
  expect(told()).toEqual(['水箱 小于水位值-报警'])
  expect(records(tank.id)).toEqual(['大于水位值-报警 1', '小于水位值-报警 1', '小于水位值-报警 1', '小于水位值-报警 0'])
})

test('a figure that is said but once, as it doesn’t change, is an alarm after a minute', () => {
  // The reading counts 1 and each stand 0.5: that makes 1.5 at first and 2 a minute later, when
  // the alarm is raised.
  const tank = add(9, '水池', { waterLevelUpperValue: 200 })
  alarms.watch(tank, {}, { waterLevelValue: 300 })
  alarms.stand(tank, { waterLevelValue: 300 })
  expect(told()).toEqual([])
  // While it lasts, heard is renewed once it is 5 minutes old, so the hour never brings a second
  // notice.
  for (let at = 0; at < 60; at++) {
    later(1)
    alarms.stand(tank, { waterLevelValue: 300 })
  }
  expect(told()).toEqual(['水池 大于水位值-报警'])
})

test('alarms of earlier versions go on', () => {
  const [hall, tank] = [add(2, '旧楼'), add(9, '旧水箱', { waterLevelUpperValue: 200 })]
  // With its entry gone the step runs again when the store is next opened, now on rows without
  // told and heard.
  office.store.query("DELETE FROM step WHERE name = 'alarms know whether they were told'").run()
  const old = (deviceId: number, deviceType: number, point: string, ruleType: number | null, content: object) =>
    void book.alarms.add({
      organizationId,
      deviceId,
      deviceType,
      deviceName: '旧',
      deviceMountAddress: '',
      type: 2,
      ruleType,
      content: JSON.stringify(content),
      point,
      isHandle: 0,
      createTime: '2026-01-01 08:00:00',
    } as never)
  old(hall.id, 2, '东侧', null, { address: '东侧', command: '故障' })
  old(tank.id, 9, 'waterLevel', 1, { type: 1 })
  for (let at = 0; at < 120; at++) old(hall.id, 2, `探头${at}`, null, { address: `探头${at}`, command: '故障' })
  openDevices(office.store)
  // The office has kept them in its memory.
  book.alarms.add({ deviceId: 0, told: 1 } as never)
  minuteEnds()
  // The hall had 121 open rows, more than a device may have.
  expect(book.alarms.count({ deviceId: hall.id, isHandle: 0 })).toBe(100)
  // judge looks for the point "waterLevel 1", while the old row was added with "waterLevel" and a
  // ruleType of 1. Silence shows that it is found and goes on.
  for (const waterLevelValue of [300, 300]) alarms.watch(tank, {}, { waterLevelValue })
  expect(told()).toEqual([])
  alarms.hear(hall, { address: '东侧', command: '火警' })
  expect(told()).toEqual(['旧楼 东侧-火警'])
})

test('a fire wakes a closed phone, and stays there beside the bulletin that follows', async () => {
  office.push.put({ clientId: 'guard', userId: guard, kind: 'phone', inTab: 0 }, service.subscribe('guard'))
  alarms.hear(add(2, '机房'), { address: '东墙', command: '火警' })
  office.notices.send([guard], { typeCode: 'BULLETIN', name: '周五停水', asks: false })
  await vi.waitFor(() => expect(service.pushed).toHaveLength(2))
  const [fire, bulletin] = service.pushed
  expect(fire).toMatchObject({
    notice: { text: expect.stringContaining('机房 东墙-火警') },
    headers: { urgency: 'high' },
  })
  expect(bulletin).toMatchObject({ notice: { text: expect.stringContaining('周五停水'), quiet: true } })
  // Notices of one tag replace each other on the phone, and messages of one topic do so while they
  // wait at the push service.
  expect(fire.notice.tag).not.toBe(bulletin.notice.tag)
  expect(fire.headers.topic).not.toBe(bulletin.headers.topic)
})

describe('who hears of them', () => {
  const { office, broker, add, says } = deviceOffice()

  test('alarms reach the company’s managers when nobody looks after its devices any more', async () => {
    const { staff, notices } = office().office
    const place = staff.membership(office().account(boss).id, staff.organizationsOf(office().account(boss).id)[0].id)!
    await add('顶层烟感', 2)
    await says('顶层烟感', 2, { loop: 1 })
    // Nobody holds the role now, so the notice must find its way to somebody without it.
    staff.memberships.change(place.id, { roles: place.roles.filter(role => role !== 'ROLE_OPERATION_MANAGER') })
    broker().say('say/顶层烟感', { alarm: { address: '顶层', command: '火警' } })
    await expect
      .poll(() => notices.page(office().account(boss).id, undefined, 'NOTICE', {}).records[0].name)
      .toMatch('顶层烟感')
    // The office is shared by the block, so the role is given back.
    staff.memberships.change(place.id, { roles: place.roles })
  })
})
