import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { buildServer } from '../app'
import { openOffice } from '../core/office'
import { furnish } from './index'

test('a first start that is cut short goes on where it stopped: nothing is missing, and nothing comes twice', async () => {
  /** How many records of each kind a start leaves behind; `files` are the last that the disk takes. */
  const start = async (data: string, files = Infinity) => {
    const office = openOffice({
      port: 0,
      data,
      timeZone: 'Asia/Shanghai',
      demo: true,
      demoPassword: 'halvo-demo',
      secret: 'test',
    })
    await furnish(office)
    // It would still be at it when the data are closed.
    office.files.tidy = () => Promise.resolve()
    const bring = office.files.bring
    office.files.bring = (...file) => (files-- > 0 ? bring(...file) : Promise.reject(new Error('full')))
    const now = Date.now
    const app = await buildServer(office).catch((error: Error) => error.message)
    expect(Date.now).toBe(now)
    const kinds = office.store
      .query<string>(
        `SELECT name FROM sqlite_master WHERE type = 'table' AND name LIKE '% records' OR name = 'im_message'`,
      )
      .pluck()
      .all()
    const found = Object.fromEntries(
      kinds.map(name => [name, office.store.query<number>(`SELECT count(*) FROM "${name}"`).pluck().get()!]),
    )
    if (typeof app !== 'string') await app.close()
    office.store.close()
    return { end: typeof app === 'string' ? app : 'open', found }
  }
  const [cut, whole] = ['cut', 'whole'].map(name => mkdtempSync(join(tmpdir(), `demo-${name}-`)))
  const { found } = await start(whole)
  const first = await start(cut, 20)
  expect(first.end).toBe('full')
  expect(first.found['report records']).toBeGreaterThan(100)
  expect(first.found['report records']).toBeLessThan(found['report records'])
  expect(await start(cut)).toEqual({ end: 'open', found })
  for (const data of [cut, whole]) rmSync(data, { recursive: true })
})
