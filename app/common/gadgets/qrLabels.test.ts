import { expect, it } from 'vitest'
import { paper } from '~/tests/labelPaper'
import { makeQrCode } from './makeQrCode'
import { drawLabel } from './qrLabels'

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
