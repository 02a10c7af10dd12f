import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import Database from 'better-sqlite3'
import { afterAll, expect, test } from 'vitest'

const place = mkdtempSync(join(tmpdir(), 'update-'))
afterAll(() => rmSync(place, { recursive: true }))
const write = (name: string, text: string) => writeFileSync(join(place, name), text)

/** An app of two scripts, built as the real one is. */
const furnish = () => {
  for (const folder of ['app', 'server', 'model']) mkdirSync(join(place, folder))
  symlinkSync(resolve('node_modules'), join(place, 'node_modules'))
  write('package.json', '{ "type": "module" }')
  write(
    'vite.config.ts',
    `
    import { lastRelease } from '${resolve('scripts/keepLastRelease.ts')}'
    export default { root: 'app', logLevel: 'error', plugins: [lastRelease('${place}')], build: { outDir: '../dist.next/app', emptyOutDir: true } }`,
  )
  write(
    'vite.server.config.ts',
    `export default { logLevel: 'error', build: { ssr: 'server/main.js', outDir: 'dist.next/server' } }`,
  )
  write('app/index.html', '<script type="module" src="/main.js"></script>')
  write('app/main.js', `import('./page.js').then(it => console.log(it.text))`)
  write('server/main.js', 'console.log(1)')
}
const run = (call: string) =>
  execFileSync(
    process.execPath,
    [
      '--input-type=module',
      '-e',
      `import { build, readSettings } from '${resolve('scripts/installAndStart.mjs')}'; ${call}`,
    ],
    { cwd: place, encoding: 'utf8' },
  )
const release = (text: string) => write('app/page.js', `export const text = '${text}'`)
/** The texts of all pages that phones can still have. */
const texts = (folder = 'dist') => {
  const assets = join(place, folder, 'app/assets')
  return readdirSync(assets)
    .flatMap(name => /page .+?(?=`)/.exec(readFileSync(join(assets, name), 'utf8'))?.[0] ?? [])
    .sort()
}

test('an update waits beside the office that runs, and keeps the code of the release before', () => {
  furnish()
  release('page one')
  run('build({ beside: true })')
  expect(texts()).toEqual(['page one'])

  // This process stands for the office, whose service alone knows where its data lie.
  const data = join(place, 'elsewhere')
  mkdirSync(data)
  write('.cache/company-data', data)
  const lock = new Database(join(data, 'office.lock')).exec('BEGIN EXCLUSIVE')
  release('page two')
  run('build({ beside: true })')
  expect([texts(), texts('dist.next')]).toEqual([['page one'], ['page one', 'page two']])

  lock.close()

  // The start finds it ready.
  write('dist.next/not-built-again', '')
  run('build()')
  expect([texts(), existsSync(join(place, 'dist/not-built-again'))]).toEqual([['page one', 'page two'], true])

  write('server/main.js', 'console.log(2)')
  run('build()')
  expect(texts()).toEqual(['page one', 'page two'])
  release('page three')
  run('build()')
  expect(texts()).toEqual(['page three', 'page two'])
})

test('settings in the file count for a build as for a start', () => {
  write('app/page.js', 'export const text = `page for ${import.meta.env.VITE_PLACE}`')
  write('.env', '\uFEFFVITE_PLACE=Harbour')
  run('readSettings(); build()')
  expect(texts()).toContain('page for Harbour')

  writeFileSync(join(place, '.env'), '\uFEFFVITE_PLACE=Quay', 'utf16le')
  expect(run('readSettings(); console.log(process.env.VITE_PLACE)')).toBe('Quay\n')
})
