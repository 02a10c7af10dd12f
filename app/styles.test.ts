/*
 * Checks the style sheets and components under `app` as plain text, without a browser. Import
 * lines tell which files arrive together, and patterns pick the classes out of sheets, style
 * blocks and templates. The tests then compare the two: whether a class that is used has its sheet
 * at hand, and whether its name is taken twice.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'

/**
 * Paths begin at the working directory, so the tests must run from the root of the project.
 */
const files = readdirSync('app', { recursive: true, encoding: 'utf8' })
  .filter(file => /(?<!\.test|\.d)\.(ts|vue|css)$/.test(file))
  .map(file => join('app', file))
const sources = new Map(files.map(file => [file, readFileSync(file, 'utf8')]))

/**
 * `./pages` in `app/routes.ts` becomes `app/pages`, then `app/pages.ts`. Packages and pictures are
 * not among the sources and give undefined.
 */
const fileOf = (name: string, from: string) => {
  const path = name.startsWith('~/') ? name.slice(2) : join(dirname(from), name)
  return ['', '.ts', '.vue', '/index.ts'].map(end => path + end).find(it => sources.has(it))
}
/**
 * Type imports load nothing and are passed over; so is `import(…)`, which comes later or not at
 * all.
 */
const together = new Map(
  [...sources].map(([file, text]) => [
    file,
    [...text.matchAll(/^(?:import|export)\s(?!type\s)(?:[^'"]*?\sfrom\s)?\s*['"]([~.][^'"]+)['"]/gm)]
      .map(([, name]) => fileOf(name, file))
      .filter(it => it !== undefined),
  ]),
)

/** What has come to the phone once this file runs. */
const withIt = (...roots: string[]) => {
  const all = new Set(roots)
  // A Set also hands out what is added while it is walked, so this reaches imports of imports, and
  // a circle ends by itself.
  for (const file of all) for (const next of together.get(file)!) all.add(next)
  return all
}

/**
 * The closing tag must begin a line: an indented `</template>` inside does not end the block.
 */
const partOf = (text: string, tag: string) =>
  [...text.matchAll(new RegExp(`^<${tag}[^>]*>(.*?)^</${tag}>`, 'gms'))].map(([, part]) => part).join('\n')
const selectorsOf = (css: string) => css.replace(/\/\*.*?\*\/|\{[^{}]*\}/gs, '\n').replace(/\([^()]*\)/g, '')
/**
 * `.card .title` names both here, while `stylesOf` finds neither, as none stands alone.
 */
const namedIn = (css: string) => [...selectorsOf(css).matchAll(/\.([a-z][\w-]*)/g)].map(([, name]) => name)
/** Classes that mean something by themselves. */
const stylesOf = (css: string) =>
  [...selectorsOf(css).matchAll(/(?<=^|,)\s*\.([\w-]+)\s*(?=$|,)/gm)].map(([, name]) => name)
const usedBy = (text: string) =>
  [...partOf(text, 'template').matchAll(/\sclass="([^"]+)"/g)].flatMap(([, names]) => names.split(' '))

const sheets = [...sources].filter(([file]) => file.endsWith('.css'))
const components = [...sources].filter(([file]) => file.endsWith('.vue'))

test('whoever uses the looks of a shared sheet brings it along', () => {
  const start = withIt('app/main.ts', ...files.filter(file => file.endsWith('/routes.ts')))
  const homes = sheets.map(([file, css]) => [file, new Set(namedIn(css))] as const)
  const missing = components.flatMap(([file, text]) => {
    const there = withIt(file)
    const own = new Set(namedIn(partOf(text, 'style')))
    // A class that no sheet names passes; of several sheets that name it, one at hand is enough.
    return usedBy(text).flatMap(name => {
      const looks = own.has(name) ? [] : homes.filter(([, names]) => names.has(name)).map(([home]) => home)
      return !looks.length || looks.some(home => there.has(home) || start.has(home))
        ? []
        : [`${file} .${name}: ${looks}`]
    })
  })
  expect(sheets.length).toBeGreaterThan(5)
  expect(missing).toEqual([])
})

test('no class means one thing in a shared sheet and another elsewhere', () => {
  const homes = new Map<string, string[]>()
  for (const [file, css] of sheets)
    for (const name of new Set(stylesOf(css))) homes.set(name, [...(homes.get(name) ?? []), file])
  // Only names that a sheet already has are followed: two components may share one between
  // themselves.
  for (const [file, text] of components)
    for (const name of new Set(stylesOf(partOf(text, 'style')))) homes.get(name)?.push(file)
  expect(homes.size).toBeGreaterThan(50)
  expect([...homes].filter(([, home]) => home.length > 1)).toEqual([])
})

test('each style asks `--home-bar` for the room of the phone’s own bar: under an open keyboard there is none', () => {
  expect([...sources].flatMap(([file, text]) => (text.includes('safe-area-inset-bottom') ? [file] : []))).toEqual([
    'app/style.css',
  ])
})
