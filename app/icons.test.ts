/*
 * Checks that the picture addresses written in the sources, and those of the sticker list, lead to
 * a drawing or to a file below `app/public/static`. The sources are read as plain text by relative
 * paths, so the tests have to run from the project's root.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { drawings } from '../scripts/drawnPictures'
import { emojiStickerList } from './features/chat/stickers'

/**
 * Drawings are known without their ending: `entranceIcon/daka.png` is looked up as
 * `entranceIcon/daka`, while a file needs its full name.
 */
const isThere = (path: string) => drawings.has(path.replace(/\.\w+$/, '')) || existsSync(`app/public/static/${path}`)

test('every picture that the app or the server names can be drawn', () => {
  const sources = ['app', 'model', 'server'].flatMap(room =>
    readdirSync(room, { recursive: true, encoding: 'utf8' })
      .filter(file => /(?<!\.test)\.(ts|vue)$/.test(file))
      .map(file => readFileSync(`${room}/${file}`, 'utf8')),
  )
  // Only an address with a folder counts: `'/static/other/jilu.png'` gives `other/jilu.png`. It
  // may also follow a `}` within a template, but holds no `${` itself.
  const named = sources.flatMap(text =>
    [...text.matchAll(/['"`}](?:\/static\/)?((?:[\w-]+\/)+[^\s'"`$}]+\.(?:png|jpg|gif))['"`]/g)].map(
      ([, path]) => path,
    ),
  )
  // A pattern that finds nothing would let the next check pass on an empty list.
  expect(named).toContain('entranceIcon/daka.png')
  expect(named.filter(path => !isThere(path))).toEqual([])
})

test('each sticker leads to its picture; only the large ones are encoded', () => {
  expect(emojiStickerList.map(({ emojis, stickers }) => (emojis ?? stickers)!.length)).toEqual([58, 100, 98, 9])
  const [, , small, large] = emojiStickerList.map(({ stickers }) => stickers!)
  expect(small).toContain('/static/expression/face/让我看看.png')
  expect(large[0]).toBe(
    '/static/sticker/b/B%E6%95%B0%EF%BC%8C%E6%B2%A1%E6%9C%89%EF%BC%8C%E6%88%91%E5%BE%88%E8%86%A8%E8%83%80.png',
  )
  // Drawings and files bear the plain names, so an encoded address has to be decoded before it is
  // looked up.
  expect(
    [...small, ...large].filter(address => !isThere(decodeURIComponent(address.slice('/static/'.length)))),
  ).toEqual([])
})
