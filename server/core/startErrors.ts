import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { codes, isDiskFull } from './refusal'

/** Keeps the office from opening; says in one sentence what the operator can do. */
export class StartError extends Error {}

export const dataIsDamaged = (folder: string) =>
  `${join(folder, 'office.db')} is damaged: put the last backup in its place (see "Backup" in docs/running.md).`

export const withoutSecrets = 'or write {} into a new one: then cameras need their passwords again'

/** Names the process that holds the lock of the data folder. */
export const holder = 'office.pid'
const processIn = (folder: string) => {
  const file = join(folder, holder)
  return existsSync(file) ? ` (process ${readFileSync(file, 'utf8')})` : ''
}

/** On a full disk whatever people press fails: a sentence now and then says more than a stack for each. */
export const tellingFullDisk = (folder: string, tell: (...said: unknown[]) => void) => {
  let told = -Infinity
  return (...said: unknown[]) => {
    if (!said.some(isDiskFull)) return tell(...said)
    if (performance.now() < told + 60_000) return
    told = performance.now()
    tell(`The disk of ${folder} is full: nobody can save anything until there is room.`)
  }
}

const obstacles: [code: RegExp, text: (folder: string, place: string) => string][] = [
  [
    /^SQLITE_BUSY/,
    folder =>
      `Another office server${processIn(folder)} works with ${folder}: end it first, or name another folder in DATA_DIR.`,
  ],
  [/^SQLITE_(CORRUPT|NOTADB)/, dataIsDamaged],
  [
    new RegExp(`^(ENOSPC|SQLITE_FULL|${codes.noRoom}$)`),
    folder => `The disk of ${folder} is full: make room and start again.`,
  ],
  [
    /^(E(ACCES|PERM|ROFS|EXIST|NOTDIR)|SQLITE_(READONLY|CANTOPEN|IOERR))/,
    (folder, place) =>
      `${place} can't be written: let this user own all of ${folder} (chown -R), or name another folder in DATA_DIR.`,
  ],
]

/** What an error at the start says to the operator, if it is about the data folder. */
export const startErrorIn = (folder: string, error: unknown) => {
  const { code = '', path = folder } = error as { code?: string | number; path?: string }
  const text = obstacles.find(([codes]) => codes.test(String(code)))?.[1](folder, path)
  return text ? new StartError(text) : error
}

export const explainingErrors = <T>(folder: string, work: () => T): T => {
  try {
    return work()
  } catch (error) {
    throw startErrorIn(folder, error)
  }
}
