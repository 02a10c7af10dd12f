import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestOffice } from '~/tests/office'

const [tech, brand] = ['13800000003', '13800000004']
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

test('people change what is theirs, one field at a time, and nothing that others decide', async () => {
  const call = office.as(tech)
  expect(await call('POST', 'employee/person/change', { nation: '汉族' })).toMatchObject({ code: 0 })
  expect(await call('POST', 'employee/change', { seatCode: 'B-12' })).toMatchObject({ code: 0 })
  for (const body of [
    { status: 1 },
    { age: 20 },
    { seatCode: '1', telephone: '2' },
    { gender: 7 },
    { birthday: '2999-01-01' },
    { birthday: '1949-12-31' },
    null,
  ])
    expect(
      (
        await call(
          'POST',
          Object.keys(body ?? {})[0] === 'status' ? 'employee/change' : 'employee/person/change',
          body as object,
        )
      ).code,
      JSON.stringify(body),
    ).not.toBe(0)
  expect((await call('GET', 'employee/own')).data).toMatchObject({
    nation: '汉族',
    seatCode: 'B-12',
    status: 1,
    departmentName: '舞台技术组',
  })

  const school = {
    educationalBackground: '本科',
    graduationInstitution: '上海戏剧学院',
    enrollmentDate: '2012-09-01',
    graduationDate: '2016-06-30',
    major: '舞台美术',
    degree: '学士',
  }
  expect((await call('POST', 'employee/educational/experience', { ...school, graduationDate: '2012-09-01' })).msg).toBe(
    '入学时间应小于毕业时间!',
  )
  expect((await call('POST', 'employee/educational/experience', school)).code).toBe(0)
  const [mine] = (await call('GET', 'employee/educational/experience/own')).data
  expect((await office.as(brand)('PUT', `employee/educational/experience/${mine.id}`, school)).code).toBe(404)
  expect((await office.as(brand)('DELETE', `employee/educational/experience/${mine.id}`)).code).toBe(404)
})
