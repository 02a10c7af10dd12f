import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const run = (command, ...given) => execFileSync(command, given, { stdio: 'inherit', shell: process.platform === 'win32' })

/** Does the work only when what it makes is missing or its sources have changed since. */
const once = (made, sources, work, settings = '') => {
  const hash = createHash('sha256').update(settings)
  const read = path => {
    if (!existsSync(path)) return
    if (statSync(path).isDirectory()) for (const entry of readdirSync(path).sort()) read(join(path, entry))
    else hash.update(path).update(readFileSync(path))
  }
  sources.forEach(read)
  const mark = join(made, '.made')
  const now = hash.digest('hex')
  if (existsSync(mark) && readFileSync(mark, 'utf8') === now) return
  work()
  writeFileSync(mark, now)
}

/** All that the build needs, also where a service manager sets NODE_ENV to production. */
export const install = () => once('node_modules', ['package-lock.json'], () => run('npm', 'ci', '--include=dev', '--no-audit', '--no-fund'))

/** Settings with this prefix go into the built app. */
const builtIn = () => Object.entries(process.env).filter(([name]) => name.startsWith('VITE_')).sort().join('\n')

export const build = () =>
  once('dist', ['package-lock.json', 'vite.config.ts', 'vite.server.config.ts', 'scripts/pictures.ts', 'model', 'app', 'server'], () =>
    run('npm', 'run', '--silent', 'build'),
    builtIn(),
  )
