import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, readdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseEnv } from 'node:util'

const run = (command, ...given) => execFileSync(command, given, { stdio: 'inherit', shell: process.platform === 'win32' })

/** Settings may stand in a file, so that a build beforehand has those of the start; the environment goes first. */
export const readSettings = () => {
  if (!existsSync('.env')) return
  // Some editors put a mark before the first line: DEMO=0 there would count for nothing.
  const settings = parseEnv(readFileSync('.env', 'utf8').replace(/^\uFEFF/, ''))
  for (const [name, value] of Object.entries(settings)) process.env[name] ??= value
}

/** Tells what something is made of, and whether a folder holds just that. */
const madeOf = (sources, settings = '') => {
  const hash = createHash('sha256').update(settings)
  const read = path => {
    if (!existsSync(path)) return
    if (statSync(path).isDirectory()) for (const entry of readdirSync(path).sort()) read(join(path, entry))
    else hash.update(path).update(readFileSync(path))
  }
  sources.forEach(read)
  const now = hash.digest('hex')
  const mark = folder => join(folder, '.made')
  return {
    isIn: folder => existsSync(mark(folder)) && readFileSync(mark(folder), 'utf8') === now,
    note: folder => writeFileSync(mark(folder), now),
  }
}

/** All that the build needs, also where a service manager sets NODE_ENV to production. */
export const install = () => {
  const packages = madeOf(['package-lock.json'])
  if (packages.isIn('node_modules')) return
  // An office that runs keeps what hasn't changed.
  const how = existsSync('node_modules') ? ['install', '--no-save'] : ['ci']
  run('npm', ...how, '--include=dev', '--no-audit', '--no-fund')
  packages.note('node_modules')
}

/** Settings with this prefix go into the built app, but the office itself says who answers for it. */
const builtIn = () => Object.entries(process.env).filter(([name]) => /^VITE_(?!FIRM|GROUP)/.test(name)).sort().join('\n')

/** Vite builds here; what is in use stays whole meanwhile. */
const next = 'dist.next'
const running = 'dist/.running'

export const noteRunning = () => writeFileSync(running, String(process.pid))

const isRunning = () => {
  try {
    return process.kill(Number(readFileSync(running, 'utf8')), 0)
  } catch (error) {
    return error.code === 'EPERM'
  }
}

/** `beside`: an office that runs keeps its build, and takes the new one when it starts again. */
export const build = ({ beside = false } = {}) => {
  const release = madeOf(['package-lock.json', 'vite.config.ts', 'vite.server.config.ts', 'scripts/pictures.ts', 'scripts/release.ts', 'model', 'app', 'server'], builtIn())
  if (release.isIn('dist')) return
  // Not at the start, where people wait.
  const old = () => rmSync('dist.old', { recursive: true, force: true })
  if (!release.isIn(next)) {
    old()
    run('npx', '--no-install', 'vite', 'build')
    run('npx', '--no-install', 'vite', 'build', '--config', 'vite.server.config.ts')
    release.note(next)
  }
  if (beside && isRunning()) return console.log('\nBuilt. The office takes it when it starts again.')
  old()
  if (existsSync('dist')) renameSync('dist', 'dist.old')
  renameSync(next, 'dist')
}
