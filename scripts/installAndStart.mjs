import './node.mjs'
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { createRequire } from 'node:module'
import { homedir, uptime, userInfo } from 'node:os'
import { delimiter, dirname, join, resolve } from 'node:path'
import util from 'node:util'

export const stop = (text, status = 1) => {
  console.error(`\n${text}`)
  process.exit(status)
}

const tried = work => {
  try {
    work()
    return true
  } catch {
    return false
  }
}

/** Whoever started it gets a sentence, not a stack. */
const orTell = work => {
  try {
    return work()
  } catch (error) {
    const place = error.path ? resolve(error.path) : process.cwd()
    if (error.code === 'ENOSPC') stop('The disk is full: make room and start again.')
    if (error.code === 'EROFS') stop(`${place} can't be written: run "npm run build" where it can, and start then.`)
    if (error.code !== 'EACCES' && error.code !== 'EPERM') throw error
    stop(
      process.getuid
        ? `${place} belongs to another user: "sudo chown -R ${process.getuid()} ${process.cwd()}" gives this one the whole folder.`
        : `${place} can't be changed: end what uses it, and start again.`,
    )
  }
}

const run = (otherwise, ...given) => {
  const { status } = spawnSync(process.execPath, given, { stdio: 'inherit' })
  if (status !== 0) stop(otherwise, status ?? 1)
}

/** Settings may stand in a file, so that a build beforehand has those of the start; the environment goes first. */
export const readSettings = () => {
  if (!existsSync('.env')) return
  // Containers make one for a file that isn't there.
  if (statSync('.env').isDirectory())
    stop(`${resolve('.env')} is a folder: put the file with your settings there, or delete it.`)
  const bytes = orTell(() => readFileSync('.env'))
  // Windows writes it in either way, with a mark at the beginning: DEMO=0 there must count, too.
  const settings = util.parseEnv(new TextDecoder(bytes[0] === 0xff ? 'utf-16le' : 'utf-8').decode(bytes))
  for (const [name, value] of Object.entries(settings)) process.env[name] ??= value
}

const textOf = file => (existsSync(file) ? readFileSync(file, 'utf8') : '')
const hashOf = (sources, settings = '') => {
  const hash = createHash('sha256').update(settings)
  const read = path => {
    if (!existsSync(path)) return
    if (statSync(path).isDirectory()) for (const entry of readdirSync(path).sort()) read(join(path, entry))
    else hash.update(path).update(readFileSync(path))
  }
  sources.forEach(read)
  return hash.digest('hex')
}

/** The process that has left its number there. */
const livingIn = file => {
  const id = Number(textOf(file))
  try {
    return id > 0 && id !== process.pid && process.kill(id, 0) ? id : 0
  } catch (error) {
    return error.code === 'EPERM' ? id : 0
  }
}

/** Two at a time would clear away each other's files. */
const busy = '.cache/busy'
const alone = work =>
  orTell(() => {
    // Numbers of processes come again: after a while, or a new start of the machine, it is another one's.
    const other = livingIn(busy)
    if (other && statSync(busy).mtimeMs > Date.now() - Math.min(uptime(), 900) * 1000)
      stop(`Another command (process ${other}) installs or builds here: start again when it has ended.`)
    mkdirSync(dirname(busy), { recursive: true })
    writeFileSync(busy, String(process.pid))
    work()
    rmSync(busy, { force: true })
  })

// What is installed here, and for which machine and Node.

const machine = `${process.platform} ${process.arch} ${process.versions.modules}`
const installed = 'node_modules/.made'
/** npm's own list tells of what somebody has added or taken away by hand. */
const packages = () => `${machine} ${hashOf(['package-lock.json', 'node_modules/.package-lock.json'])}`

/** Packages made on the spot need the headers of this very Node; npm fetches them where there are none. */
const findHeaders = () => {
  const fits = place =>
    new RegExp(`NODE_MODULE_VERSION ${process.versions.modules}\\b`).test(
      textOf(join(place, 'include/node/node_version.h')),
    )
  const found = [process.env.npm_config_nodedir, resolve(process.execPath, '../..')].find(place => place && fits(place))
  if (found) process.env.npm_config_nodedir = found
  else delete process.env.npm_config_nodedir
}

/** All that the build needs, also where a service manager sets NODE_ENV to production. */
export const install = () => {
  const before = orTell(() => textOf(installed))
  if (before === packages()) return
  alone(() => {
    // An office that runs keeps what hasn't changed; a folder without its mark may lack anything.
    const how = before.startsWith(machine) ? ['install', '--no-save'] : ['ci']
    rmSync(installed, { force: true })
    console.log('\nInstalling its packages: a minute or two.')
    // Not that of another Node, which would fetch what fits itself.
    process.env.PATH = dirname(process.execPath) + delimiter + process.env.PATH
    findHeaders()
    // A user made for a service may have no home.
    if (!tried(() => accessSync(homedir(), constants.W_OK))) process.env.npm_config_cache = resolve('.cache/npm')
    run(
      'The packages could not be installed; the lines above tell why. See "Installing" in docs/running.md, and start again.',
      join(import.meta.dirname, 'npm.mjs'),
      ...how,
      '--include=dev',
      '--no-audit',
      '--no-fund',
    )
    writeFileSync(installed, packages())
  })
}

// What is built.

/** Vite builds here; what is in use stays whole meanwhile. */
const next = 'dist.next'
const made = folder => join(folder, '.made')

/** Settings with this prefix go into the built app, but the office itself says who answers for it. */
const builtIn = () =>
  Object.entries(process.env)
    .filter(([name]) => /^VITE_(?!FIRM|GROUP)/.test(name))
    .sort()
    .join('\n')

const vite = (...given) =>
  run(
    'The office could not be built; the lines above tell why.',
    'node_modules/vite/bin/vite.js',
    'build',
    '--logLevel',
    'warn',
    ...given,
  )

/** `beside`: an office that runs keeps its build, and takes the new one when it starts again. */
export const build = ({ beside = false } = {}) => {
  const release = hashOf(
    [
      'package-lock.json',
      'vite.config.ts',
      'vite.server.config.ts',
      'scripts/drawnPictures.ts',
      'scripts/licences.ts',
      'scripts/keepLastRelease.ts',
      'model',
      'app',
      'server',
    ],
    builtIn(),
  )
  if (textOf(made('dist')) === release) return
  alone(() => {
    // Not at the start, where people wait.
    const old = () => rmSync('dist.old', { recursive: true, force: true })
    if (textOf(made(next)) !== release) {
      old()
      console.log('\nBuilding the office: half a minute, or several on a small machine.')
      vite()
      vite('--config', 'vite.server.config.ts')
      writeFileSync(made(next), release)
    }
    if (beside && isRunning()) return console.log('\nBuilt. The office takes it when it starts again.')
    old()
    if (existsSync('dist')) renameSync('dist', 'dist.old')
    renameSync(next, 'dist')
  })
}

// What runs, and as whom.

export const data = () => process.env.DATA_DIR || 'data'
/** An office that works with these data holds their lock; one that is just ending gets a moment. */
const worksWith = folder => {
  const lock = join(folder, 'office.lock')
  if (!existsSync(lock)) return false
  try {
    const Database = createRequire(import.meta.url)('better-sqlite3')
    new Database(lock, { timeout: 2000 }).exec('BEGIN EXCLUSIVE').close()
    return false
  } catch (error) {
    return error.code === 'SQLITE_BUSY'
  }
}
/** `DATA_DIR` may stand in its service alone: a company's office notes where its data lie. */
const isRunning = () => [data(), textOf('.cache/company-data')].some(folder => folder && worksWith(folder))

/** Root takes on the owner of a folder: what root makes would later be in this one's way. */
export const become = folder => {
  const { uid, gid } = statSync(folder)
  if (process.getuid?.() !== 0 || !uid) return
  const left = ['node_modules', 'dist', 'dist.next', 'dist.old', '.cache'].filter(existsSync)
  if (left.length && statSync('.').uid === uid) spawnSync('chown', ['-R', `${uid}:${gid}`, ...left])
  const isNamed = tried(() => process.initgroups(uid, gid))
  if (!isNamed) process.setgroups([gid])
  process.setgid(gid)
  process.setuid(uid)
  process.env.HOME = isNamed ? userInfo().homedir : resolve('.cache')
  // npm tells what it starts where root keeps these.
  for (const name of ['npm_config_cache', 'npm_config_userconfig']) delete process.env[name]
}

export const update = () => {
  readSettings()
  become('.')
  install()
  build({ beside: true })
}

/** Whoever ends npm means the office. Some shells stand between the two, and stay when npm has gone. */
const endWithNpm = () => {
  if (process.env.npm_lifecycle_event !== 'start') return
  const callers = () => `${process.ppid} ${/^\d+ \(\w*sh\) \S (\d+)/.exec(textOf(`/proc/${process.ppid}/stat`))?.[1]}`
  const before = callers()
  const timer = setInterval(() => {
    if (callers() === before) return
    clearInterval(timer)
    process.kill(process.pid, 'SIGTERM')
  }, 500).unref()
}

export const start = async () => {
  readSettings()
  become(existsSync(data()) ? data() : '.')
  endWithNpm()
  install()
  build({ beside: true })
  try {
    await import('../dist/server/main.js')
  } catch (error) {
    if (!/^ERR_(MODULE_NOT_FOUND|DLOPEN_FAILED)$/.test(error.code)) {
      console.error(error)
      process.exit(1)
    }
    // Somebody has changed them by hand.
    rmSync(installed, { force: true })
    stop('Some packages are missing or were made for another Node: start again, which installs them anew.')
  }
}
