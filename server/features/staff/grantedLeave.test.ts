import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestOffice } from '~/tests/office'

const [boss, tech] = ['13800000001', '13800000003']
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())
const idOf = (mobile: string) => office.account(mobile).id

test('a limit of leave holds until HR sets another one, the next year too', async () => {
  const set = (year: number, duration: number) =>
    office.as(boss)('POST', 'leave/member', {
      members: [{ userId: idOf(tech), year, leaveType: 0, isLimit: 1, leaveUnit: 1, duration }],
    })
  const own = async (year: number) =>
    (await office.as(tech)('GET', `leave/member/list/me?startDate=${year}-01-01 00:00:00`)).data[0]
  expect((await set(2030, 5)).code).toBe(0)
  expect([await own(2029), await own(2030), await own(2031)]).toMatchObject([
    { isLimit: 0 },
    { duration: 5 },
    { isLimit: 1, duration: 5 },
  ])
  await set(2031, 7)
  expect([await own(2030), await own(2032)]).toMatchObject([{ duration: 5 }, { duration: 7 }])
  const all = (await office.as(boss)('GET', 'leave/member/list?startDate=2032-01-01')).data
  expect(
    all.find(({ employeeVo }: { employeeVo: { id: number } }) => employeeVo.id === idOf(tech)).leaveMembers[0],
  ).toMatchObject({ name: '年假', duration: 7 })
})
