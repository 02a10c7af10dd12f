import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { availableParallelism, loadavg, tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { noBrowser, wantBrowser, wantFfmpeg, wantShell, wantWebkit } from './testBrowsers.mjs'
import { build, install } from './installAndStart.mjs'

install()
const browser = wantBrowser()
if (browser) {
  process.env.CHROMIUM = browser
  process.env.CHROMIUM_SHELL = wantShell()
  wantFfmpeg()
}
const failed = []
const folder = mkdtempSync(join(tmpdir(), 'tests-'))
const lastWords = (process.env.LAST_WORDS = join(folder, 'last words'))
/** The rest still runs after a failure, so that one run tells everything. */
const run = (title, command, ...given) =>
  new Promise(done => {
    console.log(`\n— ${title}`)
    const begun = Date.now()
    const child = spawn(command, given, { stdio: 'inherit', shell: process.platform === 'win32' })
    child.on('exit', status => {
      console.log(`\n— ${title}: ${Math.round((Date.now() - begun) / 1000)} s`)
      if (status !== 0) failed.push(title)
      done()
    })
  })
const step = (title, ...given) => run(title, 'npx', '--no-install', ...given)
const given = process.argv.slice(2)
const tests = (...projects) =>
  step(`tests: ${projects.join(', ')}`, 'vitest', 'run', ...projects.flatMap(name => ['--project', name]))

/** Taken until it is closed or this process ends; undefined while another run has it. */
const take = name => {
  const Database = createRequire(import.meta.url)('better-sqlite3')
  const lock = new Database(join(tmpdir(), `${name}-${process.getuid?.() ?? ''}.lock`), { timeout: 0 })
  try {
    return lock.exec('BEGIN EXCLUSIVE')
  } catch (error) {
    lock.close()
    if (error.code !== 'SQLITE_BUSY') throw error
  }
}

const checks = [
  run('types', 'node', 'scripts/types.mjs'),
  step('lint', 'eslint', '--cache', '--cache-location', '.cache/lint', '.'),
  step('format', 'prettier', '--check', '--cache', '--log-level', 'warn', '.'),
]
if (given.length) {
  build()
  await step('tests', 'vitest', 'run', ...given)
} else {
  // Two runs beside each other take turns with their phones: one that gets no turn itself looks like a broken one.
  let turn = take('phones')
  const next = turn ? undefined : take('next-phones')
  const isAlone = () => {
    const free = turn && take('next-phones')
    free?.close()
    return !!free
  }
  const logic = tests('logic')
  // They need no build, and keep two cores busy.
  checks.push(tests('years'))
  build()
  checks.push(tests('apart', 'app'))
  await logic
  const cores = availableParallelism()
  // On few cores, or beside other work, phones would wait for all the rest, and nobody waits for minutes on a phone.
  const calm = () => (cores < 6 || !isAlone() || loadavg()[0] > 4 * cores) && Promise.all(checks)
  await calm()
  while (!(turn ??= take('phones'))) await pause(1000)
  next?.close()
  const webkit = browser && wantWebkit() && tests('webkit')
  if (webkit) checks.push(webkit)
  await calm()
  if (browser) await tests('roads')
  await webkit
  turn.close()
}
await Promise.all(checks)
if (existsSync(lastWords)) console.error(`\nTests that…\n${readFileSync(lastWords, 'utf8')}`)
rmSync(folder, { recursive: true })
if (failed.length) {
  console.error(`\nFailed: ${failed.join(', ')}`)
  process.exitCode = 1
}
if (!browser && !given.length) {
  console.error(`\n${noBrowser}`)
  process.exitCode = 1
}
