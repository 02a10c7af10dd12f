import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { pages } from '~/app/pages'
import { routes } from '~/app/routes'
import * as apis from '~/model/api'
import type { Line } from '~/model/api/service'
import { isServed } from '~/server/core/requests/http'
import { openTestOffice } from './office'

const folders = ['app', 'model', 'server', 'scripts', 'tests'].flatMap(folder =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' }).map(file => join(folder, file)),
)
const files = [...readdirSync('.'), ...folders]
  .filter(path => /\.(ts|vue|mjs)$/.test(path))
  .map(path => {
    const text = readFileSync(path, 'utf8')
    return { path, text, words: new Set(text.match(/[\w$]+/g)) }
  })
const resolve = (path: string, from: string) => (from.startsWith('~/') ? from.slice(2) : join(path, '..', from))

const sources = files
  .filter(({ path }) => /^app.*\.(ts|vue)$/.test(path) && !path.endsWith('.test.ts') && path !== 'app/routes.ts')
  .map(({ path, text }) => ({ file: path, text }))

/** Every match with the file where it stands. */
const found = (pattern: RegExp) =>
  sources.flatMap(({ file, text }) => [...text.matchAll(pattern)].map(([, ...parts]) => ({ file, parts })))

test('every path that the app opens or binds is in the route table', () => {
  const packages = [...new Set(Object.keys(routes).map(path => path.split('/')[1]))].join('|')
  // Paths also stand in tables, and are handed on from there.
  const named = found(new RegExp(`['"\`](/(?:${packages})/[\\w/-]*\\w)(?=['"\`?])`, 'g'))
  expect(named.length).toBeGreaterThan(20)
  const unknown = named
    .filter(({ parts: [path] }) => !routes[path])
    .map(({ file, parts: [path] }) => `${file}: ${path}`)
  expect([...new Set(unknown)]).toEqual([])
  expect(Object.keys(pages).filter(path => !routes[path])).toEqual([])
})

/** Called by pages that stand already; the office answers them when their feature is built. */
const later = [
  'materialApi.getWriteList',
  'pmProjectApi.projectchangedetail',
  'pmProgressApi.getScheduleChangeDetail',
  'pmRiskApi.riskassigndetail',
]

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

test('the office answers every request that the app makes', () => {
  const calls = found(/\b(\w+Api)\.(\w+)/g)
  expect(calls.length).toBeGreaterThan(20)
  const unanswered = calls.flatMap(({ file, parts: [api, member] }) => {
    const { line } = (apis as unknown as Record<string, Record<string, { line: Line }>>)[api][member]
    return isServed(line) || later.includes(`${api}.${member}`) ? [] : `${file}: ${api}.${member}`
  })
  expect(unanswered).toEqual([])
})

test('the way into the code names what is there', () => {
  const named = [...readFileSync('docs/code.md', 'utf8').matchAll(/`((?:app|model|server|tests|docs)\/[\w./]*)`/g)]
  const paths = named.map(([, path]) => path)
  expect(paths.length).toBeGreaterThan(20)
  expect(paths.filter(path => !existsSync(path))).toEqual([])
})

test('what is exported somebody asks for, here or among those who rely on it', () => {
  // Some are asked for with all that they hold.
  const whole = new Set(
    files.flatMap(({ path, text }) =>
      [...text.matchAll(/\* (?:as \w+ )?from '([^']+)'/g)].map(([, from]) => resolve(path, from)),
    ),
  )
  const relied = readFileSync('docs/code.md', 'utf8').split('## What others rely on')[1].split('\n## ')[0]
  const names = [...relied.matchAll(/`([\w./]+)`/g)].map(([, name]) => name)
  expect(names.filter(name => !name.includes('/') && !files.some(({ words }) => words.has(name)))).toEqual([])

  const unasked = files
    .filter(({ path }) => !whole.has(path.replace(/(\/index)?\.ts$/, '')) && !names.some(name => path.startsWith(name)))
    .flatMap(({ path, text }) =>
      [...text.matchAll(/^export (?:async )?(?:const|let|function|class) ([\w$]+)/gm)]
        // Lives are found by the names of their files.
        .filter(([, name]) => path !== `tests/years/${name}.ts`)
        .filter(([, name]) => !files.some(other => other.path !== path && other.words.has(name)))
        .map(([, name]) => `${path}: ${name}`),
    )
  expect(unasked).toEqual([])
})

test('no file asks, by way of others, for itself', () => {
  const paths = new Set(files.map(({ path }) => path))
  const asked = new Map(
    files.map(({ path, text }) => [
      path,
      [...text.matchAll(/^\s*(?:import|export) (?:[^'"`;=()]* from )?'([~.][^']*)'/gm)]
        .map(([, from]) => resolve(path, from))
        .flatMap(to => [to, `${to}.ts`, `${to}/index.ts`].find(path => paths.has(path)) ?? []),
    ]),
  )
  expect([...asked.values()].flat().length).toBeGreaterThan(1000)
  // Whoever asks for nobody, or whom nobody asks for, is in no circle: without them, others aren't either.
  for (let before = 0; before !== asked.size;) {
    before = asked.size
    const wanted = new Set([...asked.values()].flat())
    for (const [path, others] of asked) if (!wanted.has(path) || !others.some(to => asked.has(to))) asked.delete(path)
  }
  expect([...asked.keys()]).toEqual([])
})
