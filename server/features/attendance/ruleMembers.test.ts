import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestOffice } from '~/tests/office'
import { openMembers } from './ruleMembers'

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
  expect(Object.keys(members.unspared(whole, rest, organizationId))).toEqual([String(ann.userId)])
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
