import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { licences } from '~/scripts/licences'

test('the page of licences has the terms of all that the app and the office carry, drawings too', () => {
  const entries = licences('.').split('<details>')
  const { dependencies, devDependencies } = JSON.parse(readFileSync('package.json', 'utf8')) as Record<string, object>
  const drawing = readFileSync('scripts/drawnPictures.ts', 'utf8').replace(/^import type .*/gm, '')
  // That one only puts the portraits together.
  const drawn = Object.keys(devDependencies).filter(name => name !== '@dicebear/core' && drawing.includes(`'${name}`))
  const without = [...Object.keys(dependencies), ...drawn].filter(
    name => !entries.some(entry => entry.startsWith(`<summary>${name} `) && /<pre>|under the MIT License/.test(entry)),
  )
  expect(drawn).toContain('@twemoji/svg')
  expect(without).toEqual([])
  expect(entries[0]).toMatch(/Twemoji, © Twitter.*href="https:\/\/creativecommons.org\/licenses\/by\/4.0\/"/)
})
