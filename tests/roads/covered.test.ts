import { expect, test } from 'vitest'
import { openAbove, openingsFor, phones } from '../phone'

const { as } = phones()

test('a page that lies under another one asks for nothing', async () => {
  const page = await as('13800000001')
  for (const [path, opening] of await openingsFor(page))
    if (typeof opening !== 'string') await openAbove(page, path, await opening())
  await openAbove(page, '/pages/index/noticeDetails', {})
  await expect
    .poll(() => page.locator('.page').count(), { message: 'else they have closed each other' })
    .toBeGreaterThan(200)
  await page.waitForTimeout(5000)
  const asked = new Set<string>()
  page.on('request', request => asked.add(new URL(request.url()).pathname))
  await page.waitForTimeout(7000)
  expect([...asked]).toEqual([])
}, 600_000)
