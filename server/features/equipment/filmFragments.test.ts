import { expect, test, vi } from 'vitest'
import { openFragments } from './filmFragments'

const box = (type: string, size: number) => {
  const bytes = Buffer.alloc(size, 1)
  bytes.writeUInt32BE(size)
  bytes.write(type, 4, 'latin1')
  return bytes
}

test('a film comes whole, however it is cut, and pieces that no camera makes end it', () => {
  const heads: number[] = []
  const pieces: number[] = []
  const read = openFragments(
    head => heads.push(head.length),
    ({ bytes }) => pieces.push(bytes.length),
  )
  const film = Buffer.concat([
    box('ftyp', 20),
    box('moov', 40),
    box('moof', 30),
    box('mdat', 15_000_000),
    box('moof', 30),
    box('mdat', 9),
  ])
  const joined = vi.spyOn(Buffer, 'concat')
  for (let at = 0; at < film.length; at += 8191) expect(read(film.subarray(at, at + 8191))).toBe(true)
  expect([heads, pieces]).toEqual([[60], [15_000_030, 39]])
  // Each chunk twice, not with every later one again: that took seconds.
  expect(joined.mock.results.reduce((sum, { value }) => sum + value.length, 0)).toBeLessThan(3 * film.length)
  expect(read(box('moof', 8).fill(255, 0, 4))).toBe(false)
})
