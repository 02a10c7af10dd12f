/*
 * Makes pictures of many formats and sizes and checks what `copyOf` answers: the path of a new
 * copy, the picture's own path if it is light, or undefined if it is heavy and can't be copied.
 * The first three tests call it on files in a temporary folder, the last goes through upload and
 * download.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { hugePng } from '~/tests/pictures'
import { uploadOffice } from '~/tests/uploadOffice'
import { copyOf } from './thumbnails'

const colleague = '13800000002'
const { office, send } = uploadOffice()

test('photos get small, drawings are never drawn here, whatever they call themselves', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'small-'))
  const isMade = async (name: string, bytes: Buffer) => {
    const path = join(folder, name)
    writeFileSync(path, bytes)
    // Both other answers count as not made: undefined, and the path of the picture itself.
    return (await copyOf(path, 'small', 'a')) === `${path}.small`
  }
  const photo = sharp({ create: { width: 640, height: 480, channels: 3, background: 'teal' } })
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'
  for (const format of ['png', 'jpeg', 'webp', 'gif', 'tiff'] as const)
    expect(await isMade(`a.${format}`, await photo.clone()[format]().toBuffer()), format).toBe(true)
  // None of these starts like a photo, though the third has `ftyp` just where AVIF has it: what
  // follows there is no known brand.
  for (const [at, start] of ['', '\n', '<!--ftyp-->', '<?xml version="1.0"?>'].entries())
    expect(await isMade(`${at}.png`, Buffer.from(start + svg)), start).toBe(false)
  // Its size is read, and 307,200 dots are light, so the answer is the file itself and not a copy.
  expect(await isMade('a.heic', await photo.clone().avif().toBuffer()), 'quick to send, slow to read').toBe(false)
  rmSync(folder, { recursive: true })
})

test('no large picture is given whole, though no copy can be made of it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'whole-'))
  const given = async (name: string, bytes: Buffer) => {
    const path = join(folder, name)
    writeFileSync(path, bytes)
    // `screen` gives back a light picture early, `small` only after trying for a copy; for files
    // that can't be copied both must end alike.
    const given = [await copyOf(path, 'small', 'a'), await copyOf(path, 'screen', 'a')]
    expect(given[0], name).toBe(given[1])
    return given[0] === path
  }
  const avif = await sharp({ create: { width: 64, height: 64, channels: 3, background: 'teal' } })
    .avif()
    .toBuffer()
  expect(await given('a.avif', avif)).toBe(true)
  // Width and height follow the box's name and four bytes of version and flags. The pixels stay 64
  // by 64, but the file now claims 81 million dots, far above the 4 million that may go out whole.
  avif.writeUInt32BE(9000, avif.indexOf('ispe') + 8)
  avif.writeUInt32BE(9000, avif.indexOf('ispe') + 12)
  // A header is enough, since only the first 26 bytes are read. A negative height means rows from
  // the top down, so the product has to be taken without its sign.
  const bitmap = (width: number, height: number) => {
    const head = Buffer.alloc(54)
    head.write('BM')
    head.writeInt32LE(width, 18)
    head.writeInt32LE(-height, 22)
    return head
  }
  // 810,000 dots are light and 81 million are not. The PNG has 121 million, more than are read for
  // a copy, and what can't be measured counts as heavy.
  expect([
    await given('b.avif', avif),
    await given('a.bmp', bitmap(900, 900)),
    await given('b.bmp', bitmap(9000, 9000)),
    await given('c.png', hugePng(11_000)),
    await given('d.png', Buffer.from('no picture')),
  ]).toEqual([false, true, false, false, false])
  rmSync(folder, { recursive: true })
})

test('in a chat a photo is as light as its bubble, and what moves goes on moving', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'chat-'))
  const given = async (name: string, bytes: Buffer) => {
    const path = join(folder, name)
    writeFileSync(path, bytes)
    const { width, height, pages = 1 } = await sharp((await copyOf(path, 'chat', 'a'))!).metadata()
    return [width, height, pages]
  }
  // Orientation 6 is a quarter turn: 2000 by 1500 is seen as 1500 by 2000 and shrinks to 675 by
  // 900. Without turning it first it would come out as 720 by 540.
  const lying = (width: number, height: number) =>
    sharp({ create: { width, height, channels: 3, background: 'teal' } }).withMetadata({ orientation: 6 })
  const frames = await Promise.all(
    ['teal', 'gold'].map(background =>
      sharp({ create: { width: 900, height: 900, channels: 3, background } })
        .png()
        .toBuffer(),
    ),
  )
  // The second is smaller than the bubble and isn't enlarged; the third keeps both frames because
  // the file itself is given.
  expect([
    await given('a.jpg', await lying(2000, 1500).jpeg().toBuffer()),
    await given('b.jpg', await lying(300, 200).jpeg().toBuffer()),
    await given(
      'c.gif',
      await sharp(frames, { join: { animated: true } })
        .gif()
        .toBuffer(),
    ),
  ]).toEqual([
    [675, 900, 1],
    [200, 300, 1],
    [900, 900, 2],
  ])
  rmSync(folder, { recursive: true })
})

test('no picture arrives that unpacks to more than a phone can hold, whatever it is called; pages get copies of large ones', async () => {
  const upload = (side: number, name: string, path?: string) => {
    const form = new FormData()
    form.append('file', new Blob([hugePng(side)]), name)
    return send(colleague, form, path)
  }
  // 64 million dots are refused under either name, so the content decides and not the ending.
  for (const name of ['图.png', '图.txt']) expect((await upload(8000, name)).msg).toBe('图片尺寸过大，请压缩后上传')
  const sides = async ({ data }: { data: { url: string } }) =>
    Promise.all(
      ['', '?screen=1', '?page=1', '?chat=1', '?small=1'].map(async copy => {
        const reply = await fetch(`${office().address}${data.url}${copy}`, { headers: office().pass(colleague) })
        return (await sharp(await reply.arrayBuffer()).metadata()).width
      }),
    )
  // 3000 squared is 9 million dots, so `screen` is a copy 2000 wide; 1900 squared is 3.61 million,
  // light enough to be given as it is.
  expect([await sides(await upload(3000, '图.txt')), await sides(await upload(1900, '图.png'))]).toEqual([
    [3000, 2000, 1080, 720, 320],
    [1900, 1900, 1080, 720, 320],
  ])
})
