import { beforeAll, expect, test, vi } from 'vitest'
import { attendanceApi, noticeApi } from '~/model/api'
import { reminderKinds } from '~/model/rules/noticeTypes'
import { kind } from '~/server/core/data/records'
import { clockRule, inside } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'
import { openTestOffice } from '~/tests/office'
import type { KeptRule } from './storedRules'

const { office, boss, member } = clockingOffice('2026-11-02T07:00:00')
const staff = '13800000003'
const at = (text: string) => vi.setSystemTime(new Date(`${text}+08:00`))

beforeAll(async () => {
  await office().ask(boss, () => attendanceApi.addRule(clockRule('上班', [member(staff)])))
})

test('who has not clocked is reminded once at that time, who has is not; a broken rule keeps it from nobody', async () => {
  const rules = kind<Partial<KeptRule>>(office().office.store, 'clockRule', ['organizationId'])
  const [rule] = rules.find()
  const broken = rules.add({ ...rule, ruleMembers: [], specialDates: undefined })
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const reminders = async () =>
    (await office().ask(staff, () => noticeApi.querynoticelist({ typeCode: 'NOTICE' }))).data.records.filter(
      ({ approvalType, operateType }) => approvalType === 31 && operateType !== reminderKinds.shifts,
    )
  at('2026-11-04T08:59:00')
  await office().office.scheduledJobs.tick()
  const before = await reminders()
  at('2026-11-04T09:00:00')
  await office().office.scheduledJobs.tick()
  expect(await reminders()).toHaveLength(1)
  expect((await reminders())[0].name).toBe('上班打卡提醒')
  expect(before.map(({ name }) => name)).not.toContain('上班打卡提醒')
  await office().ask(staff, () => attendanceApi.clockIn(inside))
  at('2026-11-04T18:00:30')
  await office().ask(staff, () => attendanceApi.clockIn(inside))
  await office().office.scheduledJobs.tick()
  expect((await reminders())[0].name).toBe('上班打卡提醒')
  expect(logged).toHaveBeenCalled()
  logged.mockRestore()
  rules.remove(broken.id)
})

test('each kind of reminder stands until the next of its kind; free hours are reminded of re-clocks, too', async () => {
  at('2027-03-01T07:00:00')
  const [ann, ben] = ['13900000014', '13900000016']
  const mending = { ALLOW_SPULLY_CLOCK_IN: '1', SPULLY_CLOCK_IN_REMINDER: '1', SPULLY_CLOCK_IN_REMINDER_DATE: '0,3' }
  const duty = {
    specialDate: '2027-03-06',
    isNeedClock: 1,
    isTimeInterval: 0,
    isRepeat: 0,
    specialDateClockTimes: [{ clockInTime: '10:30', clockOutTime: '16:00' }],
    reason: '值班',
  }
  await office().ask(boss, () => attendanceApi.addRule(clockRule('坐班提醒', [member(ann)], {}, mending)))
  await office().ask(boss, () =>
    attendanceApi.addRule(
      clockRule(
        '自由提醒',
        [member(ben)],
        {
          clockType: 4,
          clockShifts: [{ week: '1,2,3,4,5', isWorkday: 1, workDuration: 480, startNewDayClockTime: '00:00' }],
          specialDates: [duty],
        },
        mending,
      ),
    ),
  )
  // Nobody comes on Tuesday.
  for (const time of ['02T12:00:00', '03T08:59:00', '03T09:00:00', '03T18:00:00']) {
    at(`2027-03-${time}`)
    await office().office.scheduledJobs.tick()
  }
  const reminders = async (mobile: string) =>
    (await office().ask(mobile, () => noticeApi.querynoticelist({ typeCode: 'NOTICE' }))).data.records.flatMap(
      ({ name, operateType }) => (operateType === reminderKinds.shifts ? [] : name),
    )
  expect((await reminders(ann)).sort()).toEqual(
    ['上班打卡提醒', '下班打卡提醒', '您有考勤异常待处理，请及时补卡'].sort(),
  )
  expect(await reminders(ben)).toEqual(['您有考勤异常待处理，请及时补卡'])
  at('2027-03-06T10:30:00')
  await office().office.scheduledJobs.tick()
  expect(await reminders(ben), 'a date with times of its own').toContain('上班打卡提醒')
  const [{ clockShifts }] = (await office().ask(ben, () => attendanceApi.getCommuting())).data
  expect(
    clockShifts.map(({ date }) => date),
    'told apart from the hours of each week',
  ).toEqual(['2027-03-06', undefined])
})

test('managers hear each week from December on that nobody has named the public holidays, until they have', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2030-11-29T08:00:00+08:00') })
  const { office, as, account, close } = await openTestOffice()
  // Logins end meanwhile.
  const boss: ReturnType<typeof as> = (...asked) => as('13800000001')(...asked)
  const at = async (text: string) => {
    vi.setSystemTime(new Date(`${text}+08:00`))
    await office.scheduledJobs.tick()
    const { data } = await boss('GET', 'message/notice/list?typeCode=NOTICE&pageNumber=1&pageSize=50')
    return data.records
      .filter(({ approvalType }: { approvalType: number }) => approvalType === 113)
      .map(({ name, createTime }: { name: string; createTime: string }) => `${name} ${createTime.slice(0, 10)}`)
  }
  const people = [{ objectType: 4, objectId: account('13800000003').id }]
  const { data: rule } = await boss('POST', 'clock/rule/', clockRule('办公', people))

  expect(await at('2030-11-30T10:00:00')).toEqual([])
  expect(await at('2030-12-01T10:00:00')).toEqual(['请录入2031年放假安排 2030-12-01'])
  // Closed meanwhile; the new notice takes the place of the last one.
  expect(await at('2031-01-07T10:00:00')).toEqual(['请录入2031年放假安排 2031-01-07'])

  const named = await boss('POST', `rule/${rule.id}/clock/date/special`, {
    isNeedClock: 0,
    isTimeInterval: 1,
    isRepeat: 0,
    specialDate: '2031-01-22,2031-01-29',
    specialDateClockTimes: [{ clockInTime: '09:00', clockOutTime: '17:00' }],
    reason: '春节',
  })
  expect(named.code, named.msg).toBe(0)
  expect(await at('2031-01-14T10:00:00')).toEqual(['请录入2031年放假安排 2031-01-07'])
  await close()
})
