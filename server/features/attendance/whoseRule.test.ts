import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, describe, expect, test, vi } from 'vitest'
import { applicationApi, attendanceApi } from '~/model/api'
import { clockRule, inside, interval, shifts } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'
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
  const begun = process.cpuUsage()
  expect(await office.ask(boss, () => attendanceApi.putClockAll(id, { name: '所有人' }))).toMatchObject({ code: 0 })
  expect(process.cpuUsage(begun).user, 'µs of its own work').toBeLessThan(1_500_000)
})

describe('mistakes that are mended', () => {
  const { office, boss, at, member, punch, apply, sheet } = clockingOffice('2026-11-10T07:00:00')
  const stays = '13800000004'
  const members = (...mobiles: string[]) => mobiles.map(member)
  const recall = async (who: string, application: number) =>
    (await office().ask(who, () => applicationApi.applicationRevoke(application, {}))).msg
  /** Agreed to; the id of the application. */
  const agree = async (who: string, type: number, values: object) => {
    expect(await apply(who, type, { leaveType: '1', ...values })).toBe('审批通过')
    const { data } = await office().ask(who, () => applicationApi.myApplication({ pageSize: 1 }))
    return Number(data.records[0].id)
  }

  test('hours that were wrong are mended for the day under way, where that finds less fault', async () => {
    const people = ['13900000005', '13900000006', '13900000007', '13900000008']
    const [early, usual, late, none] = people
    await at('2026-11-10T07:00:00')
    const wrong = clockRule('八点', members(...people), {
      clockShifts: [
        {
          week: '1,2,3,4,5',
          isWorkday: 1,
          clockShiftTimeIntervals: [interval('08:00', '17:00', ['04:00', '16:59'], ['08:01', '23:59'])],
        },
      ],
    })
    const { data: rule } = await office().ask(boss, () => attendanceApi.addRule(wrong))
    const move = async (from: string, to: string) => {
      const { data } = await office().ask(boss, () => attendanceApi.inquireTime({ ruleId: rule.id }))
      const [set] = data.records
      const [hours] = set.clockShiftTimeIntervals!
      const mended = { ...hours, clockInTime: from, clockOutTime: to }
      await office().ask(boss, () =>
        attendanceApi.putTime(set.id, { ...set, clockShiftTimeIntervals: [mended] } as never),
      )
    }
    const results = async (date: string) =>
      Object.fromEntries(
        await Promise.all(
          people.map(async who => {
            const [line] = await sheet(who, date)
            return [who, [line['迟到（分钟）'], line['早退（分钟）'], line.上班结果, line.下班结果].join(' ').trim()]
          }),
        ),
      )
    for (const [who, time] of [
      [early, '07:50'],
      [usual, '08:55'],
      [late, '09:20'],
    ]) {
      await at(`2026-11-11T${time}:00`)
      await punch(who)
    }
    await at('2026-11-11T10:00:00')
    await move('09:00', '18:00')
    await at('2026-11-11T17:02:00')
    await punch(early)
    await at('2026-11-11T18:02:00')
    for (const who of [usual, late]) await punch(who)
    await at('2026-11-12T00:10:00')
    expect(await results('2026-11-11')).toEqual({
      [early]: '正常 正常',
      [usual]: '正常 正常',
      [late]: '20  迟到 正常',
      [none]: '未打卡 未打卡',
    })
  })

  test('who was out of their rule for some minutes is asked as before', async () => {
    const people = ['13900000009', '13900000010', '13900000011', '13900000012']
    const [absent, late, spared, fresh] = people
    await at('2026-11-16T07:00:00')
    const rule = clockRule('九点', members(absent, late, spared))
    let { id: ruleId } = (await office().ask(boss, () => attendanceApi.addRule(rule))).data
    const name = (ruleMembers: object[], more: object = {}) =>
      office().ask(boss, () => attendanceApi.putClockAll(ruleId, { ruleMembers, ...more } as never))
    const results = async (date: string) =>
      Promise.all(
        people.map(async who => {
          const [line] = await sheet(who, date)
          return line && [line['迟到（分钟）'], line.上班结果].join(' ').trim()
        }),
      )
    await at('2026-11-17T09:55:00')
    await name(members(spared), { ruleWhiteList: members(spared) })
    await at('2026-11-17T10:00:00')
    await name(members(...people), { ruleWhiteList: [] })
    await at('2026-11-17T10:30:00')
    for (const who of [late, fresh]) await punch(who)
    await at('2026-11-18T09:55:00')
    await office().ask(boss, () => attendanceApi.delRule(ruleId))
    await at('2026-11-18T10:00:00')
    ruleId = (await office().ask(boss, () => attendanceApi.addRule({ ...rule, ruleMembers: members(...people) }))).data
      .id
    await at('2026-11-18T10:30:00')
    for (const who of [late, fresh]) await punch(who)
    await at('2026-11-19T00:10:00')
    // Nobody is late on their first day.
    expect([await results('2026-11-17'), await results('2026-11-18')]).toEqual([
      ['未打卡', '90 迟到', '未打卡', '正常'],
      ['未打卡', '90 迟到', '未打卡', '90 迟到'],
    ])
  })

  test('a rule that was wrong from its first day on is mended for the days of this month, once somebody wants it', async () => {
    const [usual, late] = ['13900000018', '13900000019']
    await at('2026-11-22T07:00:00')
    const hours = (from: string) => [
      {
        week: '1,2,3,4,5',
        isWorkday: 1,
        clockShiftTimeIntervals: [interval(from, '17:00', ['04:00', '16:59'], ['17:00', '23:59'])],
      },
    ]
    // A kilometre off.
    const place = { name: '工地', address: '', lat: inside.lat + 0.01, lon: inside.lon, rangeLimit: 300 }
    const rule = clockRule('工地', members(usual, late), { clockShifts: hours('08:00'), clockPositions: [place] })
    const ruleId = Number((await office().ask(boss, () => attendanceApi.addRule(rule))).data.id)
    for (const date of ['2026-11-23', '2026-11-24']) {
      await at(`${date}T08:50:00`)
      await punch(usual)
      await at(`${date}T09:20:00`)
      await punch(late)
      await at(`${date}T17:05:00`)
      for (const who of [usual, late]) await punch(who)
    }
    await at('2026-11-25T10:00:00')
    const results = async () =>
      Promise.all(
        [usual, late].map(async who =>
          (await sheet(who, '2026-11-23', '2026-11-24')).map(line =>
            [line['迟到（分钟）'], line.上班结果, line.下班结果].join(' ').trim(),
          ),
        ),
      )
    const count = async () => (await office().ask(boss, () => attendanceApi.getMendable(ruleId))).data.days
    const move = async (from: string) => {
      const [set] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
      const [{ clockShiftTimeIntervals }] = hours(from)
      const [interval] = set.clockShiftTimeIntervals!
      const mended = [{ ...interval, ...clockShiftTimeIntervals[0] }]
      await office().ask(boss, () =>
        attendanceApi.putTime(set.id, { ...set, clockShiftTimeIntervals: mended } as never),
      )
    }
    expect(await results()).toEqual([
      ['50 迟到 地点异常', '50 迟到 地点异常'],
      ['80 迟到 地点异常', '80 迟到 地点异常'],
    ])
    await move('07:00')
    expect(await count()).toBe(2)
    await move('09:00')
    expect(await count()).toBe(2)
    expect((await office().ask(usual, () => attendanceApi.mendDays(ruleId))).code).toBe(403)
    await office().ask(boss, () => attendanceApi.mendDays(ruleId))
    expect(await results()).toEqual([
      ['地点异常 地点异常', '地点异常 地点异常'],
      ['20 迟到 地点异常', '20 迟到 地点异常'],
    ])
    const [known] = (await office().ask(boss, () => attendanceApi.inquireLocation({ ruleId } as never))).data.records
    await office().ask(boss, () => attendanceApi.putLocation(ruleId, known.id!, { ...known, lat: inside.lat }))
    expect(await count()).toBe(2)
    await office().ask(boss, () => attendanceApi.mendDays(ruleId))
    expect(await results()).toEqual([
      ['正常 正常', '正常 正常'],
      ['20 迟到 正常', '20 迟到 正常'],
    ])
    expect(await count(), 'once').toBe(0)
  })

  test('who was let in by mistake, and never came, was never absent', async () => {
    const joinDate = '2026-11-26'
    await at(`${joinDate}T08:00:00`)
    const number = '13600000079'
    const entry = await agree(stays, 41, {
      employeeName: '秦朗',
      gender: '1',
      mobile: number,
      employeeType: '1',
      department: [{ id: -1, name: '无' }],
      directSuperior: [],
      position: '-',
      joinDate,
    })
    await office().ask(boss, () => attendanceApi.addRule(clockRule('票务', members(number))))
    await at('2026-11-28T10:00:00')
    const leavers = async () => {
      const query = { startDate: joinDate, endDate: '2026-11-27' }
      return (await office().ask(boss, () => attendanceApi.getLeavers(query))).data.map(person => person.name)
    }
    expect(await recall(stays, entry)).toBe('撤回成功')
    expect(await leavers()).not.toContain('秦朗')
  })

  test('hours of the evening typed for those of the day are mended, though the next morning had ended each day without a fault', async () => {
    const who = '13900000020'
    await at('2026-12-01T08:00:00')
    const rule = clockRule('场务', members(who))
    const [{ clockShiftTimeIntervals: own }] = rule.clockShifts
    const evening = [interval('19:00', '23:00', ['04:00', '22:59'], ['19:01', '23:59'])]
    const ruleId = Number((await office().ask(boss, () => attendanceApi.addRule(rule))).data.id)
    const says = async (hours: typeof own) => {
      const [set] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
      const clockShiftTimeIntervals = [{ ...set.clockShiftTimeIntervals![0], ...hours![0] }]
      await office().ask(boss, () => attendanceApi.putTime(set.id, { ...set, clockShiftTimeIntervals } as never))
    }
    await says(evening)
    for (const time of ['01T09:00', '01T19:00', '02T09:00', '02T19:00', '03T09:00']) {
      await at(`2026-12-${time}:00`)
      await punch(who)
    }
    await at('2026-12-03T13:00:00')
    await says(own)
    expect((await office().ask(boss, () => attendanceApi.getMendable(ruleId))).data.days).toBe(2)
    await office().ask(boss, () => attendanceApi.mendDays(ruleId))
    await at('2026-12-04T08:00:00')
    expect((await sheet(who, '2026-12-01', '2026-12-02')).map(line => [line.上班打卡, line.下班打卡])).toEqual([
      ['2026-12-01 09:00', '2026-12-01 19:00'],
      ['2026-12-02 09:00', '2026-12-02 19:00'],
    ])
  })
})
