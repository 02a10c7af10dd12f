import { expect, test, vi } from 'vitest'
import { openTestOffice } from '~/tests/office'
import { staffOffice } from '~/tests/staffOffice'
import { moveAccounts } from './accountsMovedBySettings'

const tech = '13800000003'
const { office, idOf, home, nameOf, person, ownerOf, clocks, start } = staffOffice()

test('who joined with their new number before the operator moved it is one person again, unless it may be a namesake', async () => {
  const real = person('换号的', [home()])
  const joins = () => person('换号的', [home()], { joined: Date.now(), firstDay: undefined })
  const [second, namesake] = [joins(), joins()]
  clocks(namesake.id, 0)
  const refused = start([], [{ from: real.mobile, to: namesake.mobile }])
  expect(refused).toContain(`换号的 works here with the number ${namesake.mobile}, and 换号的 has had ${real.mobile}`)
  expect(refused, 'the way out').toContain(`write ${namesake.mobile}@<company> in LOCKED_ACCOUNTS`)
  start([], [{ from: real.mobile, to: second.mobile }])
  expect([ownerOf(second.mobile), ownerOf(real.mobile)]).toEqual([real.id, undefined])
  expect([office().office.staff.worksHere(second.id), office().office.staff.left.count({ userId: second.id })]).toEqual(
    [false, 0],
  )
})

test.each([
  ['has never left', 0],
  ['has come back with it', 1],
])(
  'who %s and has clocked with a new number keeps those days, once the operator names it in both settings',
  (_, isBack) => {
    const { staff, store } = office().office
    const real = person('换号又打卡的', [home()])
    const joins = { joined: Date.now(), firstDay: undefined, position: '新岗位' }
    if (isBack) staff.endPlace(staff.membership(real.id, home())!)
    const second = person('换号又打卡的', [home()], joins)
    clocks(second.id, -1)
    clocks(second.id, 0)
    const moves = [{ from: real.mobile, to: second.mobile }]
    expect(start([], moves)).toContain(`write ${second.mobile}@<company> in LOCKED_ACCOUNTS`)
    const ends = [`${second.mobile}@${nameOf(home())}`]
    start(ends, moves)
    expect(start(ends, moves), 'both still stand there').toBe('')
    expect([ownerOf(second.mobile), ownerOf(real.mobile)]).toEqual([real.id, undefined])
    expect(staff.membership(real.id, home())?.position).toBe(isBack ? '新岗位' : undefined)
    expect([staff.worksHere(real.id), staff.worksHere(second.id), staff.left.count({ userId: second.id })]).toEqual([
      true,
      false,
      0,
    ])
    const pressesOf = (userId: number) => store.query('SELECT date FROM punch WHERE userId = ?').all(userId).length
    expect([pressesOf(real.id), pressesOf(second.id)]).toEqual([2, 0])
  },
)

test('the operator gives an account another number once, and never that of somebody who works here', async () => {
  const [one, fresh, owner] = ['13900000009', '13600000001', idOf('13900000009')]
  const told = [vi.spyOn(console, 'log'), vi.spyOn(console, 'warn')].map(spy => spy.mockImplementation(() => {}))
  const move = (from: string, to?: string) => {
    for (const spy of told) spy.mockClear()
    office().office.atomic(() => moveAccounts(office().office, [{ from, to }]))
    return told.flatMap(({ mock }) => mock.calls.flat()).join()
  }
  const ownerOf = (mobile: string) => office().office.staff.accounts.first({ mobile })?.id
  const session = office().as(one)
  expect(move(one, tech)).toContain(`works here with the number ${tech}`)
  expect([ownerOf(one), (await session('GET', 'user/person')).code]).toEqual([owner, 0])
  // They had logged in with it before anybody wrote it down.
  const begun = office().office.staff.addAccount({ mobile: fresh }).id
  expect(move(one, fresh)).toContain(`now logs in with ${fresh}`)
  expect([ownerOf(fresh), ownerOf(one), (await session('GET', 'user/person')).code]).toEqual([owner, undefined, 10013])

  const newcomer = office().office.staff.addAccount({ mobile: one, name: '新同事' }).id
  expect([move(one, fresh), ownerOf(one)], 'it still stands there').toEqual(['', newcomer])
  expect(move(one)).toContain(`${one} is free`)
  const last = office().office.staff.addAccount({ mobile: one, name: '又一人' }).id
  expect(move(one, '13600000002'), 'who of the two?').toContain('several people')
  office().office.staff.addAccount({ mobile: '13600000002', name: '新同事' })
  move(one, '13600000002')
  expect([ownerOf('13600000002'), ownerOf(one)]).toEqual([newcomer, last])
  expect(begun).not.toBe(owner)
  for (const spy of told) spy.mockRestore()
})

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
