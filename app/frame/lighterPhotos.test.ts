import { afterEach, expect, test, vi } from 'vitest'
import { makeSmaller } from './lighterPhotos'

afterEach(() => vi.unstubAllGlobals())

test.each([
  ['a photo of a camera', 4000, 3000, [2000, 1500]],
  ['a small picture', 800, 600, [800, 600]],
  ['a long screenshot, which stays wide enough to read,', 1080, 9000, [600, 5000]],
])('%s travels with as many dots as a phone needs', async (_, width, height, size) => {
  vi.stubGlobal('createImageBitmap', async () => ({ width, height, close() {} }))
  const context = { fillRect() {}, drawImage() {} }
  const toBlob = (done: (blob: Blob) => void) => done(new Blob())
  vi.stubGlobal('document', { createElement: () => ({ getContext: () => context, toBlob }) })
  const made = await makeSmaller(new File([], '图.bmp', { type: 'image/bmp' }))
  expect([made.width, made.height]).toEqual(size)
})
