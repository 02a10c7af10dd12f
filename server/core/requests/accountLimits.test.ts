import { Readable } from 'node:stream'
import { afterEach, expect, test, vi } from 'vitest'
import { attendanceApi, meetingApi, noticeApi } from '~/model/api'
import { outOfOffice } from '~/model/rules/attendance/clockTypes'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import { clockRule } from '~/tests/clocking'
import { openTestOffice } from '~/tests/office'
import { openAccountLimits, shares } from './accountLimits'

afterEach(() => void vi.useRealTimers())

const [stranger, employee] = [1, 2]
const open = () =>
  openAccountLimits(
    { worksHere: userId => userId === employee, accounts: { get: () => undefined } },
    { changes: () => 0, atomic: work => work() },
  )

test('whoever has written the day’s measure waits for the next day; at work nobody comes there', () => {
  vi.useFakeTimers({ now: new Date(2026, 11, 1, 9) })
  const { writes } = open()
  const write = () => [stranger, employee].forEach(who => writes(who, shares.stranger.written / 2))
  write()
  write()
  expect(write).toThrow('今日提交的内容过多，请明天再试')
  writes(employee, shares.stranger.written)
  vi.setSystemTime(new Date(2026, 11, 2, 0, 1))
  write()
})

test('whoever keeps the office rests for it, as long after a thousand answers as after the first', () => {
  const { restAfter } = open()
  const rests = Array.from({ length: 1000 }, () => [20, 200, 60_000].map(ms => restAfter(employee, ms)))
  expect([rests[0], rests.at(-1)]).toEqual([
    [80, 800, 10_000],
    [80, 800, 10_000],
  ])
  expect(restAfter(stranger, 20)).toBe(400)
})

test('whoever orders long work again and again rests for it, too, and nobody for ordering it once', () => {
  const { restAfter, answers, orders } = open()
  const order = (ms: number) => answers({ userId: employee, always: false }, () => orders(ms))
  order(60_000)
  expect(restAfter(employee, 1)).toBe(4)
  order(60_000)
  expect(restAfter(employee, 1)).toBe(10_000)
  expect(restAfter(stranger, 1)).toBe(20)
})

test('whoever comes to any limit is named once a day, and clocks in all the same', async () => {
  const office = await openTestOffice()
  const { staff, files, accountLimits } = office.office
  const told = vi.spyOn(console, 'warn').mockReturnValue()
  const tooMuch = '今日提交的内容过多，请明天再试'
  const [{ id: company }] = staff.organizationsOf(office.account('13800000003').id)
  const people = staff.people(company)
  const idOf = (who: string) => office.account(who).id
  const invite = (who: string, many: number) =>
    office.ask(who, () =>
      meetingApi.addInvitation({
        meetingName: '联排',
        meetingAddress: '剧场',
        startTime: '2031-03-05 09:00:00',
        endTime: '2031-03-05 10:00:00',
        userBaseVos: people.slice(0, many).map(({ userId }) => ({ id: userId })),
      }),
    )
  const upload = (who: string) =>
    files.receive(Readable.from([Buffer.alloc(1000)]), {
      ...{ fileName: 'a.txt', bizCode: '2', bizId: '', organizationId: company, userId: idOf(who) },
    })
  const before = { ...shares.employee }
  Object.assign(shares.employee, { written: 100_000, stored: 60_000 })

  const limits: Record<string, (who: string) => unknown> = {
    async 'has sent half'(who) {
      // Each is short, and stands in the lists of others.
      const replies = []
      for (let at = 0; at < 6; at++) replies.push((await invite(who, 1)).msg)
      expect(replies).toEqual([...Array.from({ length: 4 }, () => '会议邀请成功'), tooMuch, tooMuch])
      const clocked = await office.ask(who, () =>
        attendanceApi.clockIn({ clockType: outOfOffice, lat: 31, lon: 121, address: '车站' }),
      )
      expect(clocked.msg).not.toBe(tooMuch)
      expect((await office.ask(who, () => noticeApi.querybulletin({}))).code, 'whoever only reads').toBe(0)
    },
    async 'has as many files'(who) {
      await expect(upload(who)).rejects.toThrow('未提交的附件过多')
    },
    'has uploaded more than 20 GB': who => accountLimits.uploads(idOf(who), 21e9),
    'has kept the office busy'(who) {
      for (let at = 0; at < 70; at++) accountLimits.restAfter(idOf(who), 60_000)
    },
  }
  const mobiles = ['13800000002', '13800000003', '13800000004', '13800000005']
  for (const [at, come] of Object.values(limits).entries()) await come(mobiles[at])
  expect(told.mock.calls.flat()).toEqual(
    Object.keys(limits).map((what, at) =>
      expect.stringMatching(new RegExp(`^${office.account(mobiles[at]).name} \\(${mobiles[at]}\\) ${what}`)),
    ),
  )

  // What is ordered for thousands counts for each of them, also where it follows at the end of the transaction.
  Object.assign(shares.employee, before)
  const writes = vi.spyOn(accountLimits, 'writes')
  const boss = '13800000001'
  const counted = () => writes.mock.calls.splice(0).flatMap(([who, bytes]) => (who === idOf(boss) ? bytes : []))
  await invite(boss, 20)
  expect(counted()).toContain(10_000)
  const early = clockRule('早班', [{ objectType: nodeTypes.person, objectId: idOf(mobiles[0]) }])
  expect((await office.ask(boss, () => attendanceApi.addRule(early as never))).code).toBe(0)
  expect(counted(), 'who is to come at other hours hears of it').toContain(500)
  vi.restoreAllMocks()
  await office.close()
})
