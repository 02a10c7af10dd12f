import { expect, it, vi } from 'vitest'
import { makeQrCode } from './makeQrCode'
import { drawLabel, labelSize } from './qrLabels'
import { readQrCode } from './readQrCode'

vi.mock('zxing-wasm/reader/zxing_reader.wasm?url', async () => {
  const { readFileSync } = await import('node:fs')
  const { createRequire } = await import('node:module')
  const bytes = readFileSync(createRequire(import.meta.url).resolve('zxing-wasm/reader/zxing_reader.wasm'))
  return { default: `data:application/wasm;base64,${bytes.toString('base64')}` }
})
// What the reader asks of a browser.
class Pixels {
  constructor(
    readonly data: Uint8ClampedArray,
    readonly width: number,
    readonly height: number,
  ) {}
}
vi.stubGlobal('ImageData', Pixels)
vi.stubGlobal('DOMRectReadOnly', class {})

/** A canvas as far as labels need one; each letter is 16 px wide. */
const paper = () => {
  const data = new Uint8ClampedArray(labelSize * labelSize * 4)
  const texts: { text: string; x: number; y: number; look: string }[] = []
  const pen = {
    fillStyle: '',
    font: '',
    fillRect(x: number, y: number, width: number, height: number) {
      for (let row = y; row < y + height; row++)
        for (let column = x; column < x + width; column++)
          data.set(pen.fillStyle === '#fff' ? [255, 255, 255, 255] : [0, 0, 0, 255], (row * labelSize + column) * 4)
    },
    measureText: (text: string) => ({ width: text.length * 16 }) as TextMetrics,
    fillText: (text: string, x: number, y: number) =>
      void texts.push({ text, x, y, look: `${pen.font} ${pen.fillStyle}` }),
  }
  const picture = new ImageData(data, labelSize, labelSize)
  const dark = () =>
    [...data.keys()]
      .filter(at => at % 4 === 0 && !data[at])
      .map(at => [(at / 4) % labelSize, Math.floor(at / 4 / labelSize)])
  return { pen, picture, texts, dark }
}

it.each(['WP20261223001', '{"code":"XJ-0007","id":42}', '东区配电室 3 号点位', 'x'.repeat(300)])(
  'reads a printed label: %s',
  async text => {
    const { pen, picture } = paper()
    drawLabel(pen, await makeQrCode(text), '配电室')
    expect(await readQrCode(picture)).toBe(text)
  },
)

it('has the code and its caption where the cutter expects them', async () => {
  const { pen, texts, dark } = paper()
  drawLabel(pen, await makeQrCode('A1'), '东区配电室')
  const [xs, ys] = [0, 1].map(axis => dark().map(place => place[axis]))
  for (const places of [xs, ys])
    expect([places.reduce((a, b) => Math.min(a, b)), places.reduce((a, b) => Math.max(a, b))]).toEqual([53, 202])
  drawLabel(pen, await makeQrCode('A1'), '一个比标签还要宽得多的点位名称不会从左边出去')
  expect(texts).toMatchObject([
    { x: 87.5, y: 226.5, look: '16px sans-serif #333' },
    { x: 0, y: 226.5 },
  ])
})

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
