import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { attendanceApi } from '~/model/api'
import { clockRule, inside, shifts } from '~/tests/clocking'
import { openTestOffice } from '~/tests/office'

const data = mkdtempSync(join(tmpdir(), 'whose-rule-'))
const settings = { port: 0, data, timeZone: 'Asia/Shanghai', demo: true, demoPassword: 'halvo-demo', secret: 'test' }
let office: Awaited<ReturnType<typeof openTestOffice>>
const close = async () => {
  await office.close()
  office.office.store.close()
}
const at = async (text: string) => {
  vi.setSystemTime(new Date(`${text}+08:00`))
  await office.office.scheduledJobs.tick()
}
afterAll(async () => {
  await close()
  vi.useRealTimers()
  rmSync(data, { recursive: true, force: true })
})

const boss = '13800000001'
const colleagues = () => {
  const { staff } = office.office
  const [{ id }] = staff.organizationsOf(office.account(boss).id)
  return staff.people(id).filter(({ account }) => account.mobile !== boss)
}
const member = ({ userId }: { userId: number }) => ({ objectType: 4, objectId: userId })
const make = async (...rule: Parameters<typeof clockRule>) => {
  const reply = await office.ask(boss, () => attendanceApi.addRule(clockRule(...rule)))
  expect(reply).toMatchObject({ code: 0 })
  return reply.data.id
}

const clock = async ({ account }: ReturnType<typeof colleagues>[number]) =>
  expect((await office.ask(account.mobile, () => attendanceApi.clockIn(inside))).msg, account.name).toBe('打卡成功')
const retime = async (ruleId: number, clockInTime: string, clockOutTime: string) => {
  const [{ id, ...set }] = (await office.ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const times = { ...set.clockShiftTimeIntervals![0], clockInTime, clockOutTime }
  return office.ask(boss, () => attendanceApi.putTime(id, { ...set, clockShiftTimeIntervals: [times] }))
}
const told = async ({ userId }: { userId: number }, date: string) => {
  const range = { startDate: `${date} 00:00:00`, endDate: `${date} 23:59:59` }
  const { data: days } = await office.ask(boss, () => attendanceApi.getStatisticStaff({ ...range, userId }))
  return days.map(({ isNormal }) => isNormal)
}

test('an update in the middle of a day leaves it to everybody as it began', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-10-13T12:00:00+08:00') })
  office = await openTestOffice({ settings })
  const [moved, removed, anew, harsher, guard, ...others] = colleagues()
  const early = [moved, removed, anew, harsher]
  const ids: number[] = []
  for (const [index, person] of early.entries()) ids.push(await make(`规则${index}`, [member(person)]))
  const nights = await make('夜里', [member(guard)], { clockType: 3, clockShifts: [shifts.night] })
  const [{ id: shiftId }] = (await office.ask(boss, () => attendanceApi.inquireTime({ ruleId: nights }))).data.records
  await office.ask(boss, () =>
    attendanceApi.saveShiftSchedule({
      ruleId: nights,
      startDate: '2026-10-14 00:00:00',
      endDate: '2026-10-14 23:59:59',
      userClockShiftSchedules: [{ userId: guard.userId, clockShiftSchedules: [{ shiftDate: '2026-10-14', shiftId }] }],
    }),
  )
  await at('2026-10-14T21:50:00')
  await clock(guard)
  await at('2026-10-15T08:50:00')
  for (const person of early) await clock(person)

  // Days as an earlier version left them: by the rules with which they had begun.
  const { sql } = office.office.store
  await at('2026-10-15T08:51:00')
  sql.exec('CREATE TABLE begun AS SELECT * FROM day')
  const release = (id: number) =>
    office.ask(boss, () => attendanceApi.putClockAll(id, { ruleMembers: [member(others.pop()!)] }))
  for (const id of [ids[0], ids[1], nights]) await release(id)
  await make('新规则', [member(moved), member(guard)])
  await office.ask(boss, () => attendanceApi.delRule(ids[2]))
  await make('重建', [member(anew)])
  await retime(ids[3], '08:00', '19:00')
  sql.exec(`DELETE FROM day; INSERT INTO day SELECT * FROM begun; DROP TABLE begun; DELETE FROM touched;
            DROP TABLE bound; DROP TABLE rule_version; DELETE FROM step WHERE name LIKE 'whose rule it%'`)
  await close()
  const logged = vi.spyOn(console, 'error')
  office = await openTestOffice({ settings })
  expect(logged).not.toHaveBeenCalled()

  await at('2026-10-15T09:30:00')
  await clock(guard)
  await at('2026-10-15T18:03:00')
  for (const person of early) await clock(person)
  await at('2026-10-16T00:10:00')
  for (const person of early) expect(await told(person, '2026-10-15'), person.account.name).toEqual([1])
  expect(await told(guard, '2026-10-14')).toEqual([1])
})

test('what a rule has learnt while the clock was ahead holds from now on', async () => {
  const [, , , , , worker] = colleagues()
  const id = await make('坐班', [member(worker)])
  await at('2026-10-20T10:00:00')
  await at('2027-03-01T10:00:00')
  expect(await retime(id, '08:00', '18:00')).toMatchObject({ code: 0 })
  for (let minute = 10; minute < 21; minute++) await at(`2026-10-20T10:${minute}:00`)
  await at('2026-10-21T08:50:00')
  await clock(worker)
  await at('2026-10-21T18:02:00')
  await clock(worker)
  await at('2026-10-22T00:10:00')
  expect(await told(worker, '2026-10-21')).toEqual([0])
})

test('days that a mended rule would change are looked for where the faults are, as long as HR waits', async () => {
  await at('2026-10-26T08:00:00')
  const people = colleagues().slice(8, 14)
  const id = await make('门店', people.map(member))
  await at('2026-10-26T08:50:00')
  for (const person of people.slice(0, -1)) await clock(person)
  await at('2026-10-26T09:40:00')
  await clock(people.at(-1)!)
  await at('2026-10-26T18:05:00')
  for (const person of people) await clock(person)
  await at('2026-10-27T08:00:00')
  await retime(id, '10:00', '18:00')
  await at('2026-10-27T08:01:00')
  let time = Date.now()
  const slow = vi.spyOn(Date, 'now').mockImplementation(() => (time += 3000))
  const { data } = await office.ask(boss, () => attendanceApi.getMendable(id))
  slow.mockRestore()
  expect(data.days).toBe(1)
})

test('a rule of thousands changes without holding up the others', async () => {
  const { staff, store } = office.office
  const [{ account: _, ...place }] = colleagues()
  store.atomic(() => {
    for (let index = 0; index < 2000; index++) {
      const { id: userId } = staff.addAccount({ mobile: `${15_000_000_000 + index}` })
      staff.memberships.add({ ...place, userId })
    }
  })
  const id = await make('大家', colleagues().slice(-1500).map(member))
  const begun = performance.now()
  expect(await office.ask(boss, () => attendanceApi.putClockAll(id, { name: '所有人' }))).toMatchObject({ code: 0 })
  expect(performance.now() - begun).toBeLessThan(1500)
})
