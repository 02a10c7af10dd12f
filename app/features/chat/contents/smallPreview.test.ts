/*
 * Checks previewOf with pictures that sharp makes on the spot, with broken strings, and with JPEGs
 * built by hand so that a simple reader of segments finds a false size in them.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { ImageMessageContent } from '~/model/im'
import { previewOf } from './smallPreview'

test('a message’s small picture shows only if it is a small JPEG', async () => {
  const shows = async (width: number, format: 'jpeg' | 'png', how = {}) => {
    // At a height of 9 the width is the longer side, the one that is held against the limit of
    // 1000.
    const picture = sharp({ create: { width, height: 9, channels: 3, background: 'teal' } })
    const thumbnail = (await picture.withMetadata()[format](how).toBuffer()).toString('base64')
    return !!previewOf(Object.assign(new ImageMessageContent(), { thumbnail }))
  }
  expect([await shows(180, 'jpeg'), await shows(180, 'jpeg', { progressive: true })]).toEqual([true, true])
  expect([await shows(1001, 'jpeg'), await shows(180, 'png')]).toEqual([false, false])
  // None of these may throw; the second argument of expect names the string that failed.
  for (const thumbnail of ['/9j/', '/9j/4AAA', '%', 'iVBORw0KGgo='])
    expect(previewOf(Object.assign(new ImageMessageContent(), { thumbnail })), thumbnail).toBe('')

  // Browsers skip a byte that fills, and a mark without a length: what follows says how large the picture is.
  const huge = await sharp({ create: { width: 1001, height: 9, channels: 3, background: 'teal' } })
    .jpeg()
    .toBuffer()
  // A frame header that claims 9 by 9: two bytes of mark, then a length of 11 that counts itself
  // and the rest.
  const said = Buffer.from([0xff, 0xc0, 0, 11, 8, 0, 9, 0, 9, 1, 1, 0x11, 0])
  // Where a reader lands that takes the odd mark for one with a length. After the first, it reads
  // 0xe0ff as the length at offset 4 and goes on at 4 + 0xe0ff, right where the false header lies.
  for (const [mark, lands] of [
    [[0xff], 0xe0ff + 4],
    [[0xff, 0x01], 0xffe0 + 4],
  ] as const) {
    // The longest segment there can be, 0xffff bytes and its mark, so that the false header fits
    // inside it in both cases.
    const note = Buffer.alloc(0xffff + 2, Buffer.from([0xff]))
    note.writeUInt16BE(0xffe0)
    const bytes = Buffer.concat([Buffer.from([0xff, 0xd8, ...mark]), note, huge.subarray(2)])
    said.copy(bytes, lands)
    // Proves the premise: a real decoder skips the segment and finds the width of 1001.
    expect(await sharp(bytes, { failOn: 'none' }).metadata()).toMatchObject({ width: 1001 })
    const thumbnail = bytes.toString('base64')
    expect(previewOf(Object.assign(new ImageMessageContent(), { thumbnail })), `${mark}`).toBe('')
  }
})
