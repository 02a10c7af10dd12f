import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { applicationApi, attendanceApi, noticeApi, personnelProfileApi } from '~/model/api'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { leave, overtime, reclock } from '~/model/rules/applicationTypes'
import { dayAfter } from '~/model/rules/dayMinutes'
import { paramsOf } from '~/model/rules/templateFields'
import { clockRule, inside, interval } from '~/tests/clocking'
import { openTestOffice } from '~/tests/office'
import { linesOf } from '~/tests/sheet'

/** Two who do the same as others, without their mistakes. */
const [boss, works, asWorks, stays, asStays, ruleless] = [
  '13800000001',
  '13800000003',
  '13900000015',
  '13800000004',
  '13900000016',
  '13900000014',
]
let office: Awaited<ReturnType<typeof openTestOffice>>
const at = async (text: string) => {
  vi.setSystemTime(new Date(`${text}+08:00`))
  await office?.office.scheduledJobs.tick()
}
const id = (mobile: string) => office.account(mobile).id
const members = (...mobiles: string[]) => mobiles.map(mobile => ({ objectType: 4, objectId: id(mobile) }))

/** Agreed to; the id of the application. */
const agree = async (who: string, type: number, values: object, more: object = {}) => {
  const params = paramsOf(fieldsOf(kindOf(type)!), { leaveType: '1', duration: '1', reason: '-', ...values })
  const auditUser = [{ id: id(boss) }]
  const filed = await office.ask(who, () =>
    applicationApi.submit({ applicationType: type, params, auditUser, ...more }),
  )
  expect(filed.msg).toBe('提交成功')
  const { data } = await office.ask(boss, () => applicationApi.audit({ result: '0,3', pageSize: 1 }))
  const applicationId = Number(data.records[0].id)
  expect((await office.ask(boss, () => applicationApi.auditPass({ applicationId }))).msg).toBe('审批通过')
  return applicationId
}
const recall = async (who: string, application: number) =>
  (await office.ask(who, () => applicationApi.applicationRevoke(application, {}))).msg
const between = (first: string, last = first) => ({ startDate: `${first} 09:00:00`, endDate: `${last} 18:00:00` })
const clock = (who: string) => office.ask(who, () => attendanceApi.clockIn(inside))
/** What the sheet says of each day: the lines that pay is made of. */
const sheetOf = async (who: string, first: string, last = first) => {
  const { rawPayload } = await office.app.inject({
    url: `/api/v1/attendance/export/me?startDate=${first}%2000:00:00&endDate=${last}%2023:59:59`,
    headers: { authorization: `Bearer ${office.token(who)}` },
  })
  return linesOf(rawPayload)
}

beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  await at('2026-10-30T07:00:00')
  office = await openTestOffice()
})
afterAll(async () => {
  await office.close()
  vi.useRealTimers()
})

/** Without what names the person. */
const plain = (lines: Record<string, string>[]) =>
  lines.map(({ 姓名: _, 部门: __, 手机号: ___, 工号: ____, ...line }) => line)

test('agreed leave, overtime and re-clocks are taken back: the days read as if they had never been', async () => {
  const rule = clockRule('办公', members(works, asWorks, stays, asStays), {}, { ALLOW_SPULLY_CLOCK_IN: '1' })
  await office.ask(boss, () => attendanceApi.addRule(rule))
  // Nobody misses anything on their first day under a rule.
  await at('2026-11-02T07:00:00')
  const [monday, friday] = ['2026-11-02', '2026-11-06']
  for (const who of [works, stays, ruleless]) {
    const quota = { userId: id(who), year: 2026, leaveType: 0, isLimit: 1, leaveUnit: 1, duration: 5, seen: '' }
    await office.ask(boss, () => personnelProfileApi.setLeaveMemberList({ members: [quota] }))
  }
  const taken = new Map<string, number>()
  for (const who of [works, stays, ruleless]) taken.set(who, await agree(who, leave, between(monday, friday)))
  const saturday = { startDate: '2026-11-07 09:00:00', endDate: '2026-11-07 19:00:00' }
  const extra = await agree(stays, overtime, saturday)
  for (let day = monday; day <= friday; day = dayAfter(day))
    for (const time of ['08:55', '18:05']) {
      await at(`${day}T${time}:00`)
      for (const who of [works, asWorks]) await clock(who)
    }
  await at('2026-11-09T10:00:00')
  // Nobody came at all, and a re-clock says they had.
  const again = { repairType: '1', clockAgainDate: `${friday} 09:00:00` }
  expect(plain(await sheetOf(works, monday, friday))).not.toEqual(plain(await sheetOf(asWorks, monday, friday)))
  expect((await sheetOf(stays, '2026-11-07'))[0]?.['加班（小时）']).toBe('9')
  // Of days gone by HR decides.
  expect(await recall(boss, extra)).toBe('撤回成功')

  for (const [who, as] of [
    [works, asWorks],
    [stays, asStays],
  ]) {
    expect(await recall(boss, taken.get(who)!)).toBe('撤回成功')
    expect(plain(await sheetOf(who, monday, '2026-11-08'))).toEqual(plain(await sheetOf(as, monday, '2026-11-08')))
  }
  const mended = await agree(stays, reclock, again)
  expect(plain(await sheetOf(stays, friday))).not.toEqual(plain(await sheetOf(asStays, friday)))
  expect(await recall(boss, mended)).toBe('撤回成功')
  expect(plain(await sheetOf(stays, friday))).toEqual(plain(await sheetOf(asStays, friday)))

  expect(await recall(ruleless, taken.get(ruleless)!), 'whoever took it').not.toBe('撤回成功')
  const { records } = (await office.ask(works, () => noticeApi.querynoticelist({ typeCode: 'APPROVAL' }))).data
  expect(records[0].name).toContain('驳回')
})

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
  const { data: rule } = await office.ask(boss, () => attendanceApi.addRule(wrong))
  const move = async (from: string, to: string) => {
    const { data } = await office.ask(boss, () => attendanceApi.inquireTime({ ruleId: rule.id }))
    const [set] = data.records
    const [hours] = set.clockShiftTimeIntervals!
    const mended = { ...hours, clockInTime: from, clockOutTime: to }
    await office.ask(boss, () => attendanceApi.putTime(set.id, { ...set, clockShiftTimeIntervals: [mended] } as never))
  }
  const results = async (date: string) =>
    Object.fromEntries(
      await Promise.all(
        people.map(async who => {
          const [line] = await sheetOf(who, date)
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
    await clock(who)
  }
  await at('2026-11-11T10:00:00')
  await move('09:00', '18:00')
  await at('2026-11-11T17:02:00')
  await clock(early)
  await at('2026-11-11T18:02:00')
  for (const who of [usual, late]) await clock(who)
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
  let { id: ruleId } = (await office.ask(boss, () => attendanceApi.addRule(rule))).data
  const name = (ruleMembers: object[], more: object = {}) =>
    office.ask(boss, () => attendanceApi.putClockAll(ruleId, { ruleMembers, ...more } as never))
  const results = async (date: string) =>
    Promise.all(
      people.map(async who => {
        const [line] = await sheetOf(who, date)
        return line && [line['迟到（分钟）'], line.上班结果].join(' ').trim()
      }),
    )
  await at('2026-11-17T09:55:00')
  await name(members(spared), { ruleWhiteList: members(spared) })
  await at('2026-11-17T10:00:00')
  await name(members(...people), { ruleWhiteList: [] })
  await at('2026-11-17T10:30:00')
  for (const who of [late, fresh]) await clock(who)
  await at('2026-11-18T09:55:00')
  await office.ask(boss, () => attendanceApi.delRule(ruleId))
  await at('2026-11-18T10:00:00')
  ruleId = (await office.ask(boss, () => attendanceApi.addRule({ ...rule, ruleMembers: members(...people) }))).data.id
  await at('2026-11-18T10:30:00')
  for (const who of [late, fresh]) await clock(who)
  await at('2026-11-19T00:10:00')
  // Whoever comes for the first time at ten is late from then on.
  expect([await results('2026-11-17'), await results('2026-11-18')]).toEqual([
    ['未打卡', '90 迟到', '未打卡', '30 迟到'],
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
  const ruleId = Number((await office.ask(boss, () => attendanceApi.addRule(rule))).data.id)
  for (const date of ['2026-11-23', '2026-11-24']) {
    await at(`${date}T08:50:00`)
    await clock(usual)
    await at(`${date}T09:20:00`)
    await clock(late)
    await at(`${date}T17:05:00`)
    for (const who of [usual, late]) await clock(who)
  }
  await at('2026-11-25T10:00:00')
  const results = async () =>
    Promise.all(
      [usual, late].map(async who =>
        (await sheetOf(who, '2026-11-23', '2026-11-24')).map(line =>
          [line['迟到（分钟）'], line.上班结果, line.下班结果].join(' ').trim(),
        ),
      ),
    )
  const count = async () => (await office.ask(boss, () => attendanceApi.getMendable(ruleId))).data.days
  const move = async (from: string) => {
    const [set] = (await office.ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
    const [{ clockShiftTimeIntervals }] = hours(from)
    const [interval] = set.clockShiftTimeIntervals!
    const mended = [{ ...interval, ...clockShiftTimeIntervals[0] }]
    await office.ask(boss, () => attendanceApi.putTime(set.id, { ...set, clockShiftTimeIntervals: mended } as never))
  }
  expect(await results()).toEqual([
    ['50 迟到 地点异常', '50 迟到 地点异常'],
    ['80 迟到 地点异常', '80 迟到 地点异常'],
  ])
  await move('07:00')
  expect(await count(), 'harsher hours').toBe(0)
  await move('09:00')
  expect(await count()).toBe(2)
  expect((await office.ask(usual, () => attendanceApi.mendDays(ruleId))).code).toBe(403)
  await office.ask(boss, () => attendanceApi.mendDays(ruleId))
  expect(await results()).toEqual([
    ['地点异常 地点异常', '地点异常 地点异常'],
    ['20 迟到 地点异常', '20 迟到 地点异常'],
  ])
  const [known] = (await office.ask(boss, () => attendanceApi.inquireLocation({ ruleId } as never))).data.records
  await office.ask(boss, () => attendanceApi.putLocation(ruleId, known.id!, { ...known, lat: inside.lat }))
  expect(await count()).toBe(2)
  await office.ask(boss, () => attendanceApi.mendDays(ruleId))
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
  await office.ask(boss, () => attendanceApi.addRule(clockRule('票务', members(number))))
  await at('2026-11-28T10:00:00')
  const leavers = async () => {
    const query = { startDate: joinDate, endDate: '2026-11-27' }
    return (await office.ask(boss, () => attendanceApi.getLeavers(query))).data.map(person => person.name)
  }
  expect(await recall(stays, entry)).toBe('撤回成功')
  expect(await leavers()).not.toContain('秦朗')
})
