import { expect, test } from 'vitest'
import { openStore } from '../data/database'
import { type Account, type Employee, openStaff } from './staff'
import type { Membership } from './membership'

const account = (at: number): Account => ({
  mobile: `138${String(at).padStart(8, '0')}`,
  name: `同事${at}`,
  avatar: '',
  isRealName: 0,
  imId: `u${at}`,
  state: 'active',
})
const place = (userId: number, organizationId: number): Membership => ({
  userId,
  organizationId,
  departmentId: null,
  roles: [],
  employeeType: 1,
  status: 1,
  joined: 0,
})

test('who works where follows each change, also within a transaction and after one that was undone', () => {
  const store = openStore(':memory:')
  const { accounts, memberships, people, membership } = openStaff(store)
  const [here, there] = [1, 2]
  const ids = Array.from({ length: 12 }, (_, at) => accounts.add(account(at)).id)
  for (const id of ids) memberships.add(place(id, id % 3 ? here : there))

  const read = (text: string, ...given: unknown[]) =>
    store
      .query<{ id: number; data: string }>(text)
      .all(...given)
      .map(({ id, data }) => ({ ...JSON.parse(data), id }))
  const check = () => {
    for (const organizationId of [here, there]) {
      const all: Employee[] = read(
        `SELECT * FROM ${memberships.table} WHERE data ->> 'organizationId' = ? ORDER BY id`,
        organizationId,
      ).map(found => ({ ...found, account: read(`SELECT * FROM ${accounts.table} WHERE id = ?`, found.userId)[0] }))
      expect(people(organizationId)).toEqual(all.filter(({ account }) => account.state === 'active'))
      for (const { account, ...member } of all)
        expect([membership(member.userId, organizationId), accounts.get(member.userId)]).toEqual([member, account])
    }
  }
  const [ann, ben, cem, dora] = ids
  const placeOf = (id: number) => (membership(id, here) ?? membership(id, there))!.id
  const changes = [
    () => accounts.change(ann, { name: '改名' }),
    () => accounts.change(ben, { state: 'disabled' }),
    () => memberships.change(placeOf(cem), { departmentId: 7 }),
    () => memberships.remove(placeOf(dora)),
    () => memberships.add(place(dora, here)),
    () => memberships.add(place(ann, ann % 3 ? there : here)),
    () => accounts.change(ben, { state: 'active' }),
    () => memberships.changeAll({ organizationId: here }, { position: '灯光' }),
    // More than anybody remembers one by one.
    () => {
      for (let at = 0; at < 2500; at++) accounts.change(cem, { name: `第${at}次` })
    },
  ]
  check()
  for (const change of changes) {
    expect(() =>
      store.atomic(() => {
        change()
        check()
        throw new Error('undone')
      }),
    ).toThrow('undone')
    check()
    store.atomic(() => {
      change()
      check()
    })
    check()
  }
})

test('whose place was undone doesn’t get the one of whoever comes next', () => {
  const store = openStore(':memory:')
  const { accounts, memberships, people, membership } = openStaff(store)
  const [ann, ben] = [1, 2].map(at => accounts.add(account(at)).id)
  expect(() =>
    store.atomic(() => {
      memberships.add(place(ann, 1))
      people(1)
      throw new Error('undone')
    }),
  ).toThrow('undone')
  memberships.add({ ...place(ben, 1), roles: ['ROLE_ORGANIZATION_MANAGER'] })
  expect(membership(ann, 1)).toBeUndefined()
})

test('people of one name are told apart by where they work, by their number where that sounds the same, and only there', () => {
  const store = openStore(':memory:')
  const staff = openStaff(store)
  const [here, there] = ['剧院', '酒店'].map(name => staff.organizations.add({ name, parentId: null }).id)
  const department = (name: string) => staff.departments.add({ name, organizationId: here, parentId: here }).id
  const employ = (at: number, name: string, departmentId: number | null, organizationId = here) => {
    const { id } = staff.accounts.add({ ...account(at), name })
    if (organizationId) staff.memberships.add({ ...place(id, organizationId), departmentId })
    return id
  }
  const [office, otherOffice, design] = ['综合科', '综合科', '设计组'].map(department)
  const people = [
    employ(1, '张伟', office),
    employ(2, '张伟', otherOffice),
    employ(3, '张伟', design),
    employ(4, '李雷', office),
    employ(5, '李雷', null, there),
    employ(6, '张伟', null, 0),
  ]
  const names = () => people.map(staff.nameOf)
  const told = ['张伟（尾号0001）', '张伟（尾号0002）', '张伟（设计组）', '李雷', '李雷', '张伟（尾号0006）']
  expect(names()).toEqual(told)
  const inChats = people.map(id => staff.placeAmongAll(staff.accounts.get(id)!))
  expect(inChats, 'of all companies').toEqual([
    '综合科 · 尾号0001',
    '综合科 · 尾号0002',
    '设计组',
    '剧院',
    '酒店',
    '尾号0006',
  ])
  expect(staff.nameAmongAll(people[4])).toBe('李雷（酒店）')
  staff.memberships.remove(staff.membership(people[0], here)!.id)
  expect(names(), 'their records stay').toEqual(told)
  staff.accounts.change(people[2], { name: '张玮' })
  expect(names()[2]).toBe('张玮')
  const placeOf = staff.placeNames(staff.people(here))
  expect(staff.people(here).map(placeOf)).toEqual(['综合科', '设计组', '综合科'])
})
