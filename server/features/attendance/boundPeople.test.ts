import { afterAll, beforeAll, expect, test } from 'vitest'
import { attendanceApi } from '~/model/api'
import { clockRule } from '~/tests/clocking'
import { openTestOffice } from '~/tests/office'
import { openMembers } from './boundPeople'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

test('a white list follows its departments until somebody of them has to clock again', () => {
  const { staff } = office.office
  const { id: organizationId } = staff.organizations.first({ name: '海澜演艺有限公司' })!
  const members = openMembers(staff)
  const department = staff.departments.first({ organizationId, name: '票务组' })!
  const [ann, ben] = staff.people(organizationId).filter(({ departmentId }) => departmentId === department.id)
  const entry = (id: number, objectType = 4) => ({ objectType, objectId: id, objectName: '' })
  const keys = (list: { objectId: unknown }[]) => list.map(({ objectId }) => objectId)

  const whole = members.spared(
    [],
    { came: [entry(department.id, 3), entry(ann.userId), entry(ben.userId)] },
    organizationId,
  )
  expect(keys(whole)).toEqual([department.id])
  const rest = members.spared(whole, { went: [entry(ann.userId)] }, organizationId)
  expect(keys(rest)).toEqual([ben.userId])
})

test('who needn’t clock still needn’t after their account was locked for a while', () => {
  const { staff } = office.office
  const { id: organizationId } = staff.organizations.first({ name: '海澜演艺有限公司' })!
  const members = openMembers(staff)
  const [team, other] = ['票务组', '舞台技术组'].map(name => staff.departments.first({ organizationId, name })!.id)
  const [ann] = staff
    .people(organizationId)
    .filter(({ departmentId }) => departmentId === team)
    .map(({ userId }) => userId)
  const entry = (id: number, objectType = 3) => ({ objectType, objectId: id, objectName: '' })
  const known = members.rebound(members.bound([entry(team)], organizationId), { went: [entry(ann, 4)] }, organizationId)
  expect(known.leftOut).toEqual([ann])
  staff.accounts.change(ann, { state: 'disabled' })
  expect(members.leftOf(known, organizationId)).toEqual([ann])
  expect(members.rebound(known, { came: [entry(other)] }, organizationId).leftOut).toEqual([ann])
  staff.accounts.change(ann, { state: 'active' })
  staff.memberships.remove(staff.membership(ann, organizationId)!.id)
  expect(members.leftOf(known, organizationId), 'gone for good').toEqual([])
})

test('the list of rules names nobody who has left, until they come back', async () => {
  const { staff } = office.office
  const { id: organizationId } = staff.organizations.first({ name: '海澜演艺有限公司' })!
  const [, ann, ben] = staff.people(organizationId).map(({ userId }) => userId)
  const ask = <T>(request: () => Promise<T>) => office.ask('13800000001', request)
  const both = [ann, ben].map(objectId => ({ objectType: 4, objectId }))
  const { data: made } = await ask(() => attendanceApi.addRule(clockRule('两人', both) as never))
  const named = async () => {
    const { data } = await ask(() => attendanceApi.getClockList())
    return data.records.find(({ id }) => id === (made as { id: number }).id)?.ruleMembers?.map(it => it.objectId)
  }
  expect(await named()).toEqual([ann, ben])
  const place = staff.membership(ben, organizationId)!
  staff.memberships.remove(place.id)
  expect(await named()).toEqual([ann])
  staff.memberships.add(place)
  expect(await named()).toEqual([ann, ben])
})
