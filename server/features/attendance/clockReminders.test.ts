import { afterEach, expect, test, vi } from 'vitest'
import { clockRule } from '~/tests/clocking'
import { openTestOffice } from '~/tests/office'

afterEach(() => void vi.useRealTimers())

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
