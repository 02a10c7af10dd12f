import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { departure } from '~/model/rules/applicationTypes'
import { dayAfter } from '~/model/rules/dayMinutes'
import { getFormattedDate } from '~/model/rules/dates'
import { openTestOffice } from '~/tests/office'
import { kind } from '../../core/data/records'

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
