import { spawnSync } from 'node:child_process'
import {
  closeSync,
  copyFileSync,
  cpSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { isAbsolute, join, resolve, sep } from 'node:path'
import { become, data, readSettings, stop } from './installAndStart.mjs'

const refuse = text => {
  throw new Error(text)
}

const nameAt = date => {
  const local = new Date(date - date.getTimezoneOffset() * 60_000).toISOString()
  return `office-${local.slice(0, 10)}-${local.slice(11, 19).replaceAll(':', '')}.db`
}
const dayOf = name => /^office-(\d{4}-\d\d-\d\d)-\d{6}\.db$/.exec(name)?.[1]

/** All but those of the last ten days and the first of each of the last twelve months. */
const outdated = names => {
  const copies = names.filter(dayOf).sort()
  const days = [...new Set(copies.map(dayOf))].slice(-10)
  const firsts = copies.filter((name, at) => dayOf(name).slice(0, 7) !== (at && dayOf(copies[at - 1]).slice(0, 7)))
  const kept = new Set([...copies.filter(name => days.includes(dayOf(name))), ...firsts.slice(-12)])
  return copies.filter(name => !kept.has(name))
}

/** A folder of this machine. */
const folderAt = place => ({
  open() {
    // The folders above it may be a disk that isn't mounted.
    if (!existsSync(resolve(place, '..'))) refuse(`there is no folder ${resolve(place, '..')}`)
    mkdirSync(place, { recursive: true })
  },
  names: () => readdirSync(place),
  read: name => readFileSync(join(place, name), 'utf8'),
  /** Uploads never change: those that have arrived whole stay. */
  bringFolder: (from, name) =>
    cpSync(from, join(place, name), {
      recursive: true,
      dereference: true,
      filter(one, other) {
        const [mine, theirs] = [one, other].map(path => statSync(path, { throwIfNoEntry: false }))
        // People delete some meanwhile.
        return !!mine && one !== join(from, 'arriving') && (mine.isDirectory() || theirs?.size !== mine.size)
      },
    }),
  bring(from, name) {
    const half = join(place, 'arriving')
    copyFileSync(from, half)
    const file = openSync(half, 'r+')
    fsyncSync(file)
    closeSync(file)
    renameSync(half, join(place, name))
  },
  drop: names => names.forEach(name => rmSync(join(place, name))),
})

/** As rsync ends. */
const [notWritten, someVanished] = [11, 24]

/** Another machine, which need let this one in for rsync alone. */
const machineAt = place => {
  const folder = place.replace(/([^:/])$/, '$1/')
  const rsync = (...given) => {
    const { status, error, stdout, stderr } = spawnSync('rsync', ['--timeout=600', ...given], {
      stdio: ['inherit', 'pipe', 'pipe'],
      encoding: 'utf8',
      maxBuffer: 1e9,
    })
    if (error) refuse('rsync is missing: install it here and on the other machine')
    // People delete uploads meanwhile.
    if (status === 0 || status === someVanished) return stdout
    process.stderr.write(stderr)
    if (status === notWritten) refuse(`${place} can't be written: its disk is full, or the folder above it is missing`)
    refuse(`${place} can't be reached or written; the lines above tell why`)
  }
  /** With a folder that is empty and goes again. */
  const within = work => {
    const empty = mkdtempSync(join(tmpdir(), 'backup-'))
    try {
      return work(`${empty}/`)
    } finally {
      rmSync(empty, { recursive: true })
    }
  }
  return {
    open: () => within(empty => rsync('-r', empty, folder)),
    names: () => [...rsync('--list-only', folder).matchAll(/\S+$/gm)].map(([name]) => name),
    read: name =>
      within(empty => {
        rsync(folder + name, empty)
        return readFileSync(empty + name, 'utf8')
      }),
    bringFolder: (from, name) => rsync('-aL', '--exclude=/arriving', `${from}/`, `${folder}${name}/`),
    // What an earlier copy holds isn't sent again.
    bring: (from, name) => rsync('-aL', '--fuzzy', from, folder + name),
    drop: names =>
      names.length > 0 &&
      within(empty =>
        rsync('-r', '--delete', ...names.map(name => `--include=/${name}`), '--exclude=*', empty, folder),
      ),
  }
}

const openDatabase = (file, options) => new (createRequire(import.meta.url)('better-sqlite3'))(file, options)

/** All records as they are at one moment, also of an office that is open. */
const copyRecords = (office, copy) => {
  const { bavail, bsize } = statfsSync(data())
  // The office needs the last of it.
  if (bavail * bsize < statSync(office).size + 200e6) refuse(`the disk of ${data()} has no room for a copy`)
  const source = openDatabase(office, { fileMustExist: true, timeout: 60_000 })
  source.prepare('VACUUM INTO ?').run(copy)
  source.close()
  const made = openDatabase(copy)
  if (made.pragma('quick_check(1)', { simple: true }) !== 'ok') refuse(`${office} is damaged`)
  if (!made.prepare('SELECT count(*) FROM "account records"').pluck().get()) refuse(`${office} holds no people`)
  // Phones know what is made from now on. Put back, the office gives none of these numbers to somebody else.
  made.exec('UPDATE last_id SET id = id + 1000000')
  made.close()
}

const readJson = text => {
  try {
    return JSON.parse(text)
  } catch {
    return {}
  }
}

const copyTo = target => {
  const [office, secrets, note, making] = ['office.db', 'secrets.json', 'backup.json', 'backup'].map(name =>
    join(data(), name),
  )
  // Throws where this user may not look.
  if (!statSync(office, { throwIfNoEntry: false }))
    refuse(`there is no office in ${resolve(data())}: mount its disk, or correct DATA_DIR`)
  // An office has at least a folder there.
  const files = join(data(), 'files')
  if (!existsSync(files) || !readdirSync(files).length)
    refuse(`the uploads are missing in ${resolve(files)}: mount their disk`)
  const isMachine = /^[^/\\]{2,}:/.test(target)
  // A machine without its colon would be a folder beside the office.
  if (!isMachine && !isAbsolute(target))
    refuse(`${target} is neither a whole path such as /mnt/backup, nor a machine such as backup.example.com:office`)
  const place = isMachine ? target : resolve(target)
  if (!isMachine && `${place}${sep}`.startsWith(`${resolve(data())}${sep}`))
    refuse(`${place} is lost together with the data: name a folder on another disk, or another machine`)
  // Held until this process ends, however it does.
  const held = join(data(), 'backup.lock')
  const lock = openDatabase(held, { timeout: 0 })
  try {
    lock.pragma('journal_mode = OFF')
    lock.exec('BEGIN EXCLUSIVE')
  } catch (error) {
    if (!/^SQLITE_BUSY/.test(error.code)) throw Object.assign(error, { path: held })
    refuse('another backup is under way')
  }

  // The office tells its managers when this file grows old, also where the first one has failed.
  if (!existsSync(note)) writeFileSync(note, '{}')
  const there = isMachine ? machineAt(place) : folderAt(place)
  there.open()
  const before = there.names()
  if (!before.some(dayOf) && readJson(readFileSync(note, 'utf8')).to === place)
    refuse(`the earlier ones in ${place} are gone: mount its disk, or delete ${note} to begin anew`)
  // An office that was opened anew by mistake must not push out the copies of the real one.
  const own = existsSync(secrets) ? readJson(readFileSync(secrets, 'utf8')) : {}
  if (before.includes('secrets.json') && readJson(there.read('secrets.json')).secret !== own.secret)
    refuse(`${place} holds those of another office: name another folder for this one`)

  try {
    // A killed one has left its half.
    rmSync(making, { recursive: true, force: true })
    mkdirSync(making)
    const copy = join(making, 'office.db')
    copyRecords(office, copy)
    // Put back without its crontab, it tells so.
    for (const name of ['files', 'secrets.json', 'holidays.json', 'backup.json']) {
      const from = join(data(), name)
      if (existsSync(from)) (name === 'files' ? there.bringFolder : there.bring)(from, name)
    }
    // The last to arrive: all that belongs to these records is there.
    const name = nameAt(new Date())
    there.bring(copy, name)
    there.drop(outdated([...before, name]))
    writeFileSync(note, JSON.stringify({ to: place }))
    return name
  } finally {
    rmSync(making, { recursive: true, force: true })
  }
}

const obstacles = [
  [/^(ENOSPC|SQLITE_FULL)$/, place => `the disk of ${place} is full`],
  [
    /^(EACCES|EPERM|EROFS|EEXIST|ENOTDIR|SQLITE_(READONLY|CANTOPEN|IOERR).*)$/,
    (...places) => `this user can't read or write ${[...new Set(places)].join(' or ')}`,
  ],
  [/^SQLITE_(CORRUPT|NOTADB)/, place => `${place} is damaged`],
  [
    /^(MODULE_NOT_FOUND|ERR_DLOPEN_FAILED)$/,
    () =>
      `packages are missing or were made for another Node than ${process.execPath}: call that of the office, or run "npm run build"`,
  ],
]

export const backup = target => {
  process.umask(0o077)
  readSettings()
  become(existsSync(data()) ? data() : '.')
  if (!target)
    stop('Say where to: "npm run backup -- /mnt/backup", or "npm run backup -- office@backup.example.com:office".')
  try {
    const name = copyTo(target)
    // Cron writes a mail of all that it reads: only failures are worth one.
    if (process.stdout.isTTY) console.log(`${target} has a new copy: ${name}`)
  } catch (error) {
    const { code = '', path = join(data(), 'office.db'), dest = path } = error
    const found = obstacles.find(([codes]) => codes.test(code))?.[1](dest, path)
    stop(`No backup was made: ${found ?? error.message}.`)
  }
}
