import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

test('who leaves one of their companies leaves groups in which nobody works with them any more; who was asked in again stays', () => {
  const { staff, im, store } = office.office
  const { id: _, ...place } = staff.memberships.first({ userId: office.account('13800000003').id })!
  const [home, sister, other, third] = ['甲', '乙', '丙', '丁'].map(
    name => staff.organizations.add({ name, parentId: null }).id,
  )
  const person = (mobile: string, ...companies: number[]) => {
    const account = staff.addAccount({ mobile })
    for (const organizationId of companies) staff.memberships.add({ ...place, userId: account.id, organizationId })
    return account
  }
  const worker = person('15200000001', home, other, third)
  const [here, there] = [person('15200000002', home), person('15200000003', sister)]
  const found = (name: string, ...members: { imId: string }[]) =>
    store.atomic(() => {
      const ids = members.map(({ imId }) => imId)
      im.groupStore.enter(name, ids, '')
      im.groupStore.save({ target: name, name, owner: ids[0] } as never)
    })
  const groups = () => ['joint', 'own', 'as a guest'].filter(name => im.groupStore.members(name).has(worker.imId))
  const leave = (company: number) => staff.memberships.remove(staff.membership(worker.id, company)!.id)

  found('joint', here, worker, there)
  found('own', worker, here, there)
  leave(home)
  expect(groups()).toEqual(['own'])
  found('as a guest', here, worker)
  leave(third)
  expect(groups()).toEqual(['own', 'as a guest'])
})
