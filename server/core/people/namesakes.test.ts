import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestOffice } from '~/tests/office'

const [boss, tech, brand] = ['13800000001', '13800000003', '13800000004']
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())
const idOf = (mobile: string) => office.account(mobile).id

test('of two who share name and department the number tells who is who, for pay, leave and in pickers', async () => {
  const { staff } = office.office
  const [one, other] = [tech, brand].map(idOf)
  const [name, place] = [office.account(brand).name, staff.memberships.first({ userId: other })!]
  const seen = async () => {
    const paths = [
      'person/wages/manager/user',
      'leave/member/list',
      `address/book/list?name=${office.account(tech).name}`,
      'employee/list?pageSize=-1',
    ]
    const [pay, leave, book, people] = await Promise.all(paths.map(path => office.as(boss)('GET', path)))
    return [
      pay.data.find(({ userId }: { userId: number }) => userId === one).departmentName,
      leave.data.find(({ employeeVo }: { employeeVo: { id: number } }) => employeeVo.id === one).employeeVo
        .departmentName,
      book.data.records.find(({ id }: { id: number }) => id === one).path,
      people.data.records.find(({ userId }: { userId: number }) => userId === one).departmentName,
    ]
  }
  const before = await seen()
  staff.accounts.change(other, { name: office.account(tech).name })
  expect(await seen(), 'another department is enough').toEqual(before)
  staff.memberships.change(place.id, { departmentId: staff.memberships.first({ userId: one })!.departmentId })
  expect(await seen()).toEqual(before.map(text => `${text} · 尾号0003`))
  for (const { id } of staff.organizations.find())
    for (const { userId } of staff.people(id))
      expect(staff.placesOfNamesakes(id).get(userId), 'in lists of thousands').toBe(staff.placeOfNamesake(userId, id))
  staff.memberships.change(place.id, { departmentId: null })
  expect(staff.placeOfNamesake(other), 'nothing else tells a newcomer apart').toBe('尾号0004')
  staff.accounts.change(other, { name })
  staff.memberships.change(place.id, { departmentId: place.departmentId })
})
