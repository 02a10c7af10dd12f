import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { buildServer } from '../app'
import { openOffice } from '../core/office'
import { furnish } from './index'

test('a first start that is cut short leaves the rest of the demo to the next one, and nothing comes twice', async () => {
  const data = mkdtempSync(join(tmpdir(), 'demo-'))
  const start = async (isFull = false) => {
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
    if (isFull) office.files.bring = () => Promise.reject(new Error('full'))
    const app = await buildServer(office).catch((error: Error) => error.message)
    const rows = (kind: string) => office.store.sql.prepare(`SELECT count(*) FROM "${kind} records"`).pluck().get()
    const found = {
      reports: rows('report'),
      groups: rows('pm member'),
      spaces: rows('disk space'),
      devices: rows('device'),
    }
    if (typeof app !== 'string') await app.close()
    office.store.close()
    return { app, found }
  }
  const first = await start(true)
  expect(first).toMatchObject({ app: 'full', found: { groups: 0, spaces: 0, devices: 0 } })
  const second = await start()
  expect(second.found).toMatchObject({
    reports: first.found.reports,
    groups: 1,
    spaces: 2,
    devices: expect.any(Number),
  })
  expect(second.found.devices).toBeGreaterThan(20)
  expect((await start()).found).toEqual(second.found)
  rmSync(data, { recursive: true })
})
