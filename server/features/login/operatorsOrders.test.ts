import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { departure } from '~/model/rules/applicationTypes'
import { getFormattedDate } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import { openTestOffice } from '~/tests/office'
import { staffOffice } from '~/tests/staffOffice'
import { kind } from '../../core/data/records'

const tech = '13800000003'
const { office, idOf, home, nameOf, wait, pass, leaves, entryOf, person, companyOf, ownerOf, start } = staffOffice()

test('what the operator writes down: each line once, and what can’t be is told', async () => {
  const { staff } = office().office
  const away = person('不来的', [home()])
  const { mobile } = away
  expect(start([], [{ from: mobile }])).toContain(`write ${mobile}@<company> in LOCKED_ACCOUNTS`)
  expect(ownerOf(mobile)).toBe(away.id)
  expect(start([mobile], [{ from: mobile }])).toContain('works here')
  expect([ownerOf(mobile), staff.isActive(away.id), companyOf(mobile)]).toEqual([away.id, false, [nameOf(home())]])

  // Managers have renamed it since.
  const founded = nameOf(home())
  kind(office().office.store, 'founded company').add({ name: founded, organizationId: home() })
  staff.organizations.change(home(), { name: '新名字' })
  const lines = [`${mobile}@${founded}`]
  start(lines, [{ from: mobile }])
  expect([staff.worksHere(away.id), ownerOf(mobile)]).toEqual([false, undefined])
  staff.organizations.change(home(), { name: founded })

  await pass(tech, 41, entryOf(mobile, '新来的'))
  expect([idOf(mobile) === away.id, start(lines, [{ from: mobile }])], 'they still stand there').toEqual([false, ''])
  expect(companyOf(mobile)).toEqual([founded])
  start()
  expect(start(lines)).toContain('新来的')
  expect(companyOf(mobile)).toEqual([])
  await pass(tech, 41, entryOf(mobile, '新来的'))
  expect(companyOf(mobile), 'an entry brings them back').toEqual([founded])
})

test('the number of who has left today is free at once where the operator says so', async () => {
  const leaver = person('今天走的', [home()])
  await leaves(leaver.mobile, -1)
  const lines = [`${leaver.mobile}@${nameOf(home())}`]
  expect(start(lines, [{ from: leaver.mobile }])).toContain(`${leaver.mobile} is free`)
  expect(ownerOf(leaver.mobile)).toBeUndefined()
})

test('a line is cleared after an agreed departure: they stay gone', async () => {
  const leaver = person('先锁后离', [home()])
  await leaves(leaver.mobile, 5)
  start([`${leaver.mobile}@${nameOf(home())}`])
  await wait(7)
  start()
  await wait(1)
  expect([companyOf(leaver.mobile), office().office.staff.left.count({ userId: leaver.id })]).toEqual([[], 1])
})

test('places that an earlier version had closed stay so as long as their line stands, or until a departure ends them', async () => {
  const told = vi.spyOn(console, 'log').mockImplementation(() => {})
  const first = await openTestOffice()
  const data = mkdtempSync(join(tmpdir(), 'office-'))
  const settings = { ...first.office.settings, data }
  await first.close()
  const before = await openTestOffice({ settings })
  const { staff, store } = before.office
  const mobiles = ['13900000031', '13900000032', '13900000033', '13900000034']
  const closed = mobiles.map(mobile => {
    const { id, ...place } = staff.memberships.first({ userId: before.account(mobile).id })!
    const line = `${mobile}@${staff.organizations.get(place.organizationId)!.name}`
    store.sql.exec(`DELETE FROM ${staff.memberships.table} WHERE id = ${id}`)
    staff.left.add({ ...place, time: Date.now() - 2 * 86_400_000, closedBy: line })
    return { line, place }
  })
  const leaves = (at: number) => {
    const { userId, organizationId } = closed[at].place
    const applicationId = kind(store, 'application').add({ applicationType: departure, params: [], steps: [] }).id
    const date = dayAfter(getFormattedDate(), -1)
    kind(store, 'staff change').add({ status: 1, type: departure, date, userId, organizationId, applicationId })
  }
  // One without a line, one with it; both have agreed to go.
  leaves(2)
  leaves(3)
  store.sql.exec(`DELETE FROM step WHERE name = 'places closed for a while'`)
  await before.close()
  store.close()

  const open = async (locked: string[]) => {
    const office = await openTestOffice({ settings: { ...settings, locked } })
    await office.office.scheduledJobs.tick(Date.now() + 86_400_000)
    const there = closed.map(({ place }) => {
      const { membership, left } = office.office.staff
      const owed = left.first({ userId: place.userId, organizationId: place.organizationId })
      return membership(place.userId, place.organizationId) ? 'here' : owed?.closedBy ? 'closed' : 'left'
    })
    await office.close()
    office.office.store.close()
    return there
  }
  const [, second, , fourth] = closed.map(({ line }) => line)
  told.mockClear()
  expect(await open([second, fourth])).toEqual(['here', 'closed', 'left', 'left'])
  expect(told.mock.calls.flat().join()).toContain(`${second} was written for an earlier version`)
  expect(await open([]), 'without the line').toEqual(['here', 'here', 'left', 'left'])
  expect(await open([second]), 'written anew').toEqual(['here', 'left', 'left', 'left'])
  told.mockRestore()
  rmSync(data, { recursive: true })
})

test('a line that found nobody concerns nobody who comes later: neither the next owner of the number nor who comes back', async () => {
  const { staff, store, settings } = office().office
  const [former, back] = ['前任', '回来的'].map(name => person(name, [home()]))
  const lines = [former, back].map(({ mobile }) => `${mobile}@${nameOf(home())}`)
  for (const { id } of [former, back]) staff.endPlace(staff.membership(id, home())!)
  const moves = [{ from: former.mobile }]
  expect(start(lines, moves)).toContain('changes nothing')
  const comes = () => [former, back].map(({ mobile }) => companyOf(mobile).join())
  await wait(1)
  await pass(tech, 41, entryOf(former.mobile, '新人甲'))
  await pass(tech, 41, entryOf(back.mobile, '回来的'))
  const here = [nameOf(home()), nameOf(home())]
  expect(comes()).toEqual(here)
  start(lines, moves)
  expect(comes()).toEqual(here)

  // As an earlier version left it, which wrote down only what it had done.
  store.sql.exec(`DELETE FROM step WHERE name LIKE 'since when the operator%'`)
  for (const { id } of kind(store, 'moved account').find()) kind(store, 'moved account').remove(id)
  settings.locked = lines
  start(lines)
  settings.locked = undefined
  expect(comes()).toEqual(here)
})
