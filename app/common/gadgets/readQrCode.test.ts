import { expect, it, vi } from 'vitest'
import { paper } from '~/tests/labelPaper'
import { makeQrCode } from './makeQrCode'
import { drawLabel, labelSize } from './qrLabels'
import { readQrCode } from './readQrCode'

vi.mock('zxing-wasm/reader/zxing_reader.wasm?url', async () => {
  const { readFileSync } = await import('node:fs')
  const { createRequire } = await import('node:module')
  const bytes = readFileSync(createRequire(import.meta.url).resolve('zxing-wasm/reader/zxing_reader.wasm'))
  return { default: `data:application/wasm;base64,${bytes.toString('base64')}` }
})
vi.stubGlobal('DOMRectReadOnly', class {})

it.each(['WP20261223001', '{"code":"XJ-0007","id":42}', '东区配电室 3 号点位', 'x'.repeat(300)])(
  'reads a printed label: %s',
  async text => {
    const { pen, picture } = paper()
    drawLabel(pen, await makeQrCode(text), '配电室')
    expect(await readQrCode(picture)).toBe(text)
  },
)

it('finds nothing in a picture without a code', async () => {
  const { pen, picture } = paper()
  pen.fillStyle = '#fff'
  pen.fillRect(0, 0, labelSize, labelSize)
  expect(await readQrCode(picture)).toBeUndefined()
})

it('is missing where there was no network yet, and comes with the next one', async () => {
  vi.resetModules()
  const { fetchQrReader } = await import('./readQrCode')
  const line = fetch
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  await expect(fetchQrReader()).rejects.toThrow('Failed to fetch')
  vi.stubGlobal('fetch', line)
  expect(await fetchQrReader()).toBeDefined()
})
