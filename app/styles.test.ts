import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'

const files = readdirSync('app', { recursive: true, encoding: 'utf8' })
  .filter(file => /(?<!\.test|\.d)\.(ts|vue)$/.test(file))
  .map(file => join('app', file))
const sources = new Map(files.map(file => [file, readFileSync(file, 'utf8')]))

const fileOf = (name: string, from: string) => {
  const path = name.startsWith('~/') ? name.slice(2) : join(dirname(from), name)
  return ['', '.ts', '.vue', '/index.ts'].map(end => path + end).find(it => sources.has(it))
}
const named = (pattern: RegExp) =>
  new Map(
    [...sources].map(([file, text]) => [
      file,
      [...text.matchAll(pattern)].map(([, name]) => fileOf(name, file)).filter(it => it !== undefined),
    ]),
  )
const together = named(/^(?:import|export)\s(?!type\s)(?:[^'"]*?\sfrom\s)?\s*['"]([~.][^'"]+)['"]/gm)
const later = named(/\bimport\(\s*['"]([~.][^'"]+)['"]/g)

/** What has come to the phone once this file runs. */
const withIt = (...roots: string[]) => {
  const all = new Set(roots)
  for (const file of all) for (const next of together.get(file)!) all.add(next)
  return all
}

const partOf = (text: string, tag: string) =>
  [...text.matchAll(new RegExp(`^<${tag}[^>]*>(.*?)^</${tag}>`, 'gms'))].map(([, part]) => part).join('\n')
const stylesOf = (css: string) => [...css.matchAll(/(?:^|\}|,|\/)\s*\.([\w-]+)\s*(?=[,{])/g)].map(([, name]) => name)
const usedBy = (text: string) =>
  [...partOf(text, 'template').matchAll(/\sclass="([^"]+)"/g)].flatMap(([, names]) => names.split(' '))

test('no page borrows the looks of one that may not have been opened yet', () => {
  const everywhere = new Set(stylesOf(readFileSync('app/style.css', 'utf8')))
  const homes = new Map<string, string[]>()
  for (const [file, text] of sources)
    for (const name of stylesOf(partOf(text, 'style'))) homes.set(name, [...(homes.get(name) ?? []), file])
  const start = withIt('app/main.ts', 'app/afterLogin.ts')

  const borrowed = new Set<string>()
  for (const [opener, opened] of later)
    for (const target of opened) {
      // A sheet stands on the page that opens it.
      const there = withIt(target, ...(opener.endsWith('routes.ts') ? [] : [opener]))
      for (const file of withIt(target))
        for (const name of usedBy(sources.get(file)!)) {
          const home = homes.get(name)
          if (home && !everywhere.has(name) && !home.some(it => there.has(it) || start.has(it)))
            borrowed.add(`${file} .${name}: ${home}`)
        }
    }
  expect(homes.size).toBeGreaterThan(100)
  expect([...borrowed]).toEqual([])
})

test('no class means one thing here and another there', () => {
  const homes = new Map<string, string[]>()
  for (const [file, text] of sources)
    for (const name of new Set(stylesOf(partOf(text, 'style')))) homes.set(name, [...(homes.get(name) ?? []), file])
  expect([...homes].filter(([, home]) => home.length > 1)).toEqual([])
})
