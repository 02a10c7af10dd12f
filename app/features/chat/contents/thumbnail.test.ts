/*
 * Hands thumbnailOf pictures made by sharp and some broken strings, and compares whether an
 * address or an empty string comes back.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { ImageMessageContent } from '~/model/im'
import { thumbnailOf } from './thumbnail'

test('a message’s small picture shows only if it is a small JPEG', async () => {
  const shows = async (width: number, format: 'jpeg' | 'png', how = {}) => {
    // The height stays at 9, so the width that is passed in is the longer side.
    const picture = sharp({ create: { width, height: 9, channels: 3, background: 'teal' } })
    const thumbnail = (await picture.withMetadata()[format](how).toBuffer()).toString('base64')
    return !!thumbnailOf(Object.assign(new ImageMessageContent(), { thumbnail }))
  }
  expect([await shows(180, 'jpeg'), await shows(180, 'jpeg', { progressive: true })]).toEqual([true, true])
  expect([await shows(1001, 'jpeg'), await shows(180, 'png')]).toEqual([false, false])
  // The string goes along as the message of expect, which tells the cases of the loop apart.
  for (const thumbnail of ['/9j/', '/9j/4AAA', '%', 'iVBORw0KGgo='])
    expect(thumbnailOf(Object.assign(new ImageMessageContent(), { thumbnail })), thumbnail).toBe('')
})
