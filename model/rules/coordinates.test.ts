import { expect, test } from 'vitest'
import { wgs84tobd09 } from './coordinates'

test('positions become those of the clock places', () => {
  const expectAt = (from: [number, number], to: [number, number]) =>
    wgs84tobd09(...from).forEach((degrees, at) => expect(degrees).toBeCloseTo(to[at], 8))
  expectAt([116.391305, 39.907325], [116.4039190755533, 39.91506972340307])
  expectAt([104.06, 30.67], [104.06895376934077, 30.67369221119635])
  expectAt([150, 30], [150.00640999932497, 30.006449999864998])
})
