import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { thumbnailPath, thumbnailOf } from './thumbnails'

test('photos get small, drawings are never drawn here, whatever they call themselves', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'small-'))
  const isMade = async (name: string, bytes: Buffer) => {
    const path = join(folder, name)
    writeFileSync(path, bytes)
    return (await thumbnailOf(path, 'a')) === thumbnailPath(path)
  }
  const photo = sharp({ create: { width: 640, height: 480, channels: 3, background: 'teal' } })
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'
  for (const format of ['png', 'jpeg', 'webp', 'gif', 'tiff'] as const)
    expect(await isMade(`a.${format}`, await photo.clone()[format]().toBuffer()), format).toBe(true)
  for (const [at, start] of ['', '\n', '<!--ftyp-->', '<?xml version="1.0"?>'].entries())
    expect(await isMade(`${at}.png`, Buffer.from(start + svg)), start).toBe(false)
  expect(await isMade('a.heic', await photo.clone().avif().toBuffer()), 'quick to send, slow to read').toBe(false)
  rmSync(folder, { recursive: true })
})
