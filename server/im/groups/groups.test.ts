import { expect, test, vi } from 'vitest'
import { staffOffice } from '~/tests/staffOffice'

const { office, home, sister, person, place, pass, entryOf, day, wait } = staffOffice()
type Person = ReturnType<typeof person>

/** The first of them makes it, a moment after whatever came before. */
const group = (name: string, ...members: Person[]) => {
  vi.setSystemTime(Date.now() + 1)
  const { im, store } = office().office
  const ids = members.map(({ imId }) => imId)
  const target = `${name} ${ids.join()}`
  store.atomic(() => {
    im.groupStore.enter(target, ids, '')
    im.groupStore.save({ target, name, owner: ids[0] } as never)
  })
}
const groupsOf = ({ imId }: Person) =>
  office()
    .office.im.groupStore.of(imId)
    .map(({ name }) => name)
const leave = ({ mobile }: Person, company?: number) => office().office.staff.endPlace(place(mobile, company)!)

test('groups of a company go on without those who have left it; those of several keep them', () => {
  const [chief, worker, here, there] = [[home(), sister()], [home(), sister()], [home()], [sister()]].map(
    (places, at) => person(`群友${at}`, places),
  )
  group('of one company, made by a boss of both', chief, worker, here)
  group('joint', here, worker, there)
  group('own, joint', worker, here, there)
  group('with somebody who stays near', chief, worker)
  group('own', worker, here)
  group('of the other company', there, worker)
  leave(worker)
  expect(groupsOf(worker)).toEqual(['joint', 'of the other company', 'own, joint', 'with somebody who stays near'])
  leave(worker, sister())
  expect(groupsOf(worker)).toEqual([])
})

test('who leaves one of their companies leaves groups in which nobody works with them any more; who was asked in again stays', () => {
  const [other, third] = ['丙', '丁'].map(name => office().office.staff.organizations.add({ name, parentId: null }).id)
  const [worker, here, there] = [[home(), other, third], [home()], [sister()]].map((places, at) =>
    person(`同事${at}`, places),
  )
  group('joint', here, worker, there)
  group('own', worker, here, there)
  leave(worker)
  expect(groupsOf(worker)).toEqual(['own'])
  group('as a guest', here, worker)
  leave(worker, third)
  expect(groupsOf(worker)).toEqual(['as a guest', 'own'])
})

test('who has left the company that a group has come to belong to goes with the last of those for whom they were there', () => {
  const elsewhere = office().office.staff.organizations.add({ name: '戊', parentId: null }).id
  const [worker, here, there] = [[home(), sister(), elsewhere], [home()], [sister()]].map((places, at) =>
    person(`同伴${at}`, places),
  )
  group('joint', here, worker, there)
  leave(worker)
  leave(there, sister())
  expect(groupsOf(worker)).toEqual(['joint'])
  leave(worker, sister())
  expect(groupsOf(worker)).toEqual([])
})

test('who begins at another company some days later keeps the groups of several, also their own', async () => {
  const [worker, here, there] = [[sister()], [home()], [sister()]].map((places, at) => person(`同行${at}`, places))
  group('joint', here, worker, there)
  group('own', worker, there)
  group('own, joint', worker, here, there)
  await pass('13800000001', 41, entryOf(worker.mobile, worker.name, { joinDate: day(3) }))
  await office().as(worker.mobile)('POST', `organization/join?organizationId=${home()}`)
  leave(worker, sister())
  expect(groupsOf(worker)).toEqual(['joint', 'own, joint'])
})

test('whoever has left one of their companies today hears on a closed phone of those groups that stay theirs at midnight', async () => {
  const [worker, here, there] = [[home(), sister()], [home()], [sister()]].map((places, at) =>
    person(`听众${at}`, places),
  )
  group('of the company', here, worker)
  group('own', worker, here)
  group('joint', here, worker, there)
  group('of the other company', there, worker)
  const { staff, im, push } = office().office
  const heard = () => {
    vi.spyOn(push, 'reaches').mockReturnValue(true)
    const told = vi.spyOn(push, 'tell').mockReturnValue([])
    const hears = ({ target }: { target: string }) => {
      const { imId } = im.groupStore.has(target, here.imId) ? here : there
      im.send(imId, { type: 1, target, line: 0 }, { type: 1, searchableContent: '大家好' })
      return told.mock.calls.splice(0).some(([userId]) => userId === worker.id)
    }
    const groups = im.groupStore.of(worker.imId).filter(hears)
    vi.restoreAllMocks()
    return groups.map(({ name }) => name)
  }
  expect(heard()).toEqual(['joint', 'of the company', 'of the other company', 'own'])
  staff.endPlace(place(worker.mobile)!, { heldUntil: day(0) })
  expect(heard()).toEqual(['joint', 'of the other company'])
  expect(groupsOf(worker)).toHaveLength(4)
  await wait(1)
  expect(groupsOf(worker)).toEqual(['joint', 'of the other company'])
})
