import { expect, test, vi } from 'vitest'
import { openTestOffice } from '~/tests/office'
import { moveAccounts } from './accountsMovedBySettings'

test('whoever came back with a new number keeps their place when the operator moves the old one there, and so does a namesake', async () => {
  const told = [vi.spyOn(console, 'log'), vi.spyOn(console, 'warn')].map(spy => spy.mockReturnValue())
  const office = await openTestOffice()
  const { staff } = office.office
  const [{ id: organizationId }] = staff.organizationsOf(office.account('13800000001').id)
  const person = (mobile: string, joined: number) => {
    const { id: userId } = staff.addAccount({ mobile, name: '王伟', isRealName: 1 })
    const place = { userId, organizationId, departmentId: null, roles: [], employeeType: 1, status: 1 }
    return staff.memberships.add({ ...place, joined, position: mobile })
  }
  const long = Date.now() - 300 * 86_400_000
  const [former, again, namesake] = [
    person('13600000001', long),
    person('13600000002', Date.now()),
    person('13600000003', long),
  ]
  staff.endPlace(former)
  const move = (to: string) => office.office.atomic(() => moveAccounts(office.office, [{ from: '13600000001', to }]))
  move('13600000003')
  expect(office.account('13600000003').id, 'nobody of theirs').toBe(namesake.userId)
  move('13600000002')
  expect(office.account('13600000002').id).toBe(former.userId)
  expect(staff.membership(former.userId, organizationId)?.position).toBe(again.position)
  for (const spy of told) spy.mockRestore()
  await office.close()
})
