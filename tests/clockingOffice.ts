import { afterAll, beforeAll, expect, vi } from 'vitest'
import { applicationApi, attendanceApi, noticeApi } from '~/model/api'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { byShifts } from '~/model/rules/attendance/clockTypes'
import { dayAfter } from '~/model/rules/dayMinutes'
import { paramsOf } from '~/model/rules/templateFields'
import { clockRule, inside } from './clocking'
import { openTestOffice } from './office'
import { linesOf } from './sheet'

const boss = '13800000001'

/** An office that opens at a time of the test's own, and whose people clock, apply, and are looked at by their boss. */
export const clockingOffice = (opens: string) => {
  let office: Awaited<ReturnType<typeof openTestOffice>>
  const at = async (text: string) => {
    vi.setSystemTime(new Date(`${text}+08:00`))
    await office?.office.scheduledJobs.tick()
  }
  beforeAll(async () => {
    vi.useFakeTimers({ toFake: ['Date'] })
    await at(opens)
    office = await openTestOffice()
  })
  afterAll(async () => {
    await office.close()
    vi.useRealTimers()
  })
  const id = (mobile: string) => office.account(mobile).id
  const member = (mobile: string) => ({ objectType: 4, objectId: id(mobile) })
  const days = (first: string, last = first) => ({ startDate: `${first} 00:00:00`, endDate: `${last} 23:59:59` })
  return {
    office: () => office,
    boss,
    at,
    id,
    days,
    member,
    organizationId: () => office.office.staff.organizationsOf(id(boss))[0].id,
    punch: async (mobile: string) => (await office.ask(mobile, () => attendanceApi.clockIn(inside))).msg,
    /** People who work by shifts: `plan` names those of their days by first letters, again and again, and leaves a day open with "-". */
    async inShifts(name: string, people: string[], clockShifts: object[], settings?: Record<string, string>) {
      const rule = clockRule(name, people.map(member), { clockType: byShifts, clockShifts }, settings)
      const { id: ruleId } = (await office.ask(boss, () => attendanceApi.addRule(rule))).data
      const { records } = (await office.ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data
      const plan = async (who: string, from: string | string[], letters: string) => {
        const dates = typeof from === 'string' ? [...letters].map((_, day) => dayAfter(from, day)) : from
        const clockShiftSchedules = dates.flatMap((shiftDate, day) => {
          const letter = letters[day % letters.length]
          return letter === '-' ? [] : { shiftDate, shiftId: records.find(it => it.name?.startsWith(letter))!.id }
        })
        const userClockShiftSchedules = [{ userId: id(who), days: dates, clockShiftSchedules }]
        const body = { ruleId, startDate: dates[0], endDate: dates.at(-1)!, userClockShiftSchedules }
        expect((await office.ask(boss, () => attendanceApi.saveShiftSchedule(body))).msg).toBe('保存成功')
      }
      return { ruleId, plan }
    },
    /** What they read when it can't be filed, else what the boss reads who agrees to it. */
    async apply(mobile: string, type: number, values: object, more: object = {}) {
      const params = paramsOf(fieldsOf(kindOf(type)!), {
        reason: '-',
        handover: '-',
        position: '-',
        duration: '0.1',
        ...values,
      })
      const auditUser = [{ id: id(boss) }]
      const filed = await office.ask(mobile, () =>
        applicationApi.submit({ applicationType: type, params, ...more, auditUser }),
      )
      if (filed.code) return filed.msg
      const { records } = (await office.ask(boss, () => applicationApi.audit({ result: '0,3', pageSize: 500 }))).data
      return (await office.ask(boss, () => applicationApi.auditPass({ applicationId: records.at(-1)!.id }))).msg
    },
    /** The results of both punches. */
    async day(mobile: string, date: string) {
      const query = { startDate: date, endDate: date, userIds: id(mobile) }
      const { records } = (await office.ask(boss, () => attendanceApi.getAttendanceRecord(query))).data
      return records[0]?.attendanceDetails.map(it => `${it.clockInResult}/${it.clockOutResult}`).join(' ')
    },
    /** What the boss has been told. */
    said: async () =>
      (await office.ask(boss, () => noticeApi.querynoticelist({ typeCode: 'NOTICE', pageSize: 100 }))).data.records.map(
        ({ name }) => name,
      ),
    /** The lines that pay is made of. */
    async sheet(mobile: string, first: string, last = first, result = 1) {
      const { startDate, endDate } = days(first, last)
      const reply = await office.app.inject({
        url: `/api/v1/attendance/export?startDate=${startDate}&endDate=${endDate}&userIds=${id(mobile)}&result=${result}`,
        headers: {
          authorization: `Bearer ${office.token(boss)}`,
          id: String(office.office.staff.organizationsOf(id(boss))[0].id),
        },
      })
      expect(reply.statusCode).toBe(200)
      return linesOf(reply.rawPayload)
    },
  }
}
