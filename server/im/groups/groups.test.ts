import { expect, test } from 'vitest'
import { staffOffice } from '~/tests/staffOffice'

const { office, home, sister, person, place } = staffOffice()

test('groups of a company go on without those who have left it; those of several keep them', () => {
  const { staff, im, store } = office().office
  const [chief, worker, here, there] = [[home(), sister()], [home(), sister()], [home()], [sister()]].map(
    (places, at) => person(`群友${at}`, places),
  )
  const groups: Record<string, ReturnType<typeof person>[]> = {
    'of one company, made by a boss of both': [chief, worker, here],
    joint: [here, worker, there],
    'own, joint': [worker, here, there],
    'with somebody who stays near': [chief, worker],
    own: [worker, here],
    'of the other company': [there, worker],
  }
  store.atomic(() => {
    for (const [name, members] of Object.entries(groups)) {
      im.groupStore.enter(
        name,
        members.map(({ imId }) => imId),
        '',
      )
      im.groupStore.save({ target: name, name, owner: members[0].imId } as never)
    }
  })
  const isIn = () => Object.keys(groups).filter(name => im.groupStore.members(name).has(worker.imId))
  staff.endPlace(place(worker.mobile)!)
  expect(isIn()).toEqual(['joint', 'own, joint', 'with somebody who stays near', 'of the other company'])
  staff.endPlace(place(worker.mobile, sister())!)
  expect(isIn()).toEqual([])
})

test('who leaves one of their companies leaves groups in which nobody works with them any more; who was asked in again stays', () => {
  const { staff, im, store } = office().office
  const { id: _, ...place } = staff.memberships.first({ userId: office().account('13800000003').id })!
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
