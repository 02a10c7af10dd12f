import { expect, test } from 'vitest'
import { kind } from '~/server/core/data/records'
import { served } from '~/server/core/requests/http'
import { openTestOffice } from './office'

/** What everybody may write, and colleagues find in their lists. */
const written = [
  ...['application', 'meeting invitation', 'meeting room booking', 'customer', 'report', 'inspection fault'],
  ...['disk space', 'disk entry', 'disk share', 'form record', 'pm project', 'pm progress', 'pm progress report'],
  ...['pm member', 'pm archives', 'pm financial', 'pm contract', 'pm risk', 'pm risk assignment', 'pm daily record'],
]

test('no list reads more of what others have written than it shows', async () => {
  const office = await openTestOffice({ scenes: true })
  const { store, staff } = office.office
  const long = { filler: '长'.repeat(5000) }
  for (const name of written) {
    const records = kind<object>(store, name)
    const [known, ...others] = records.find()
    expect(known, name).toBeDefined()
    for (const record of [known, ...others.slice(-1)])
      for (let at = 0; at < 120; at++) records.add({ ...record, ...long })
  }
  const { asked } = store
  // A day of reports shows fifty; of each kind there are twice as many and more.
  store.asked = work => asked(() => ((store.mostRead = () => 400_000), work()))
  const refused: string[] = []
  for (const mobile of ['13800000001', '13800000003']) {
    const id = staff.organizationsOf(office.account(mobile).id)[0].id
    const headers = { authorization: `Bearer ${office.token(mobile)}`, id: String(id) }
    const query = `organizationId=${id}&projectId=1&startDate=2026-12-01 00:00:00&endDate=2026-12-31 00:00:00`
    for (const door of served().keys()) {
      const [method, path] = door.split(' ')
      if (method !== 'GET' || path.includes('{')) continue
      for (const search of ['', '&name=会&pmProjectName=会']) {
        const { payload } = await office.app.inject({ url: `/${path}?${query}${search}`, headers })
        if (payload.slice(0, 100).includes('查询范围过大')) refused.push(path + search)
      }
    }
  }
  await office.close()
  expect(refused).toEqual([])
})
