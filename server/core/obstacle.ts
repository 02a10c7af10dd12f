import { join } from 'node:path'

/** Keeps the office from opening; says in one sentence what the operator can do. */
export class Obstacle extends Error {}

export const damaged = (folder: string) => `${join(folder, 'office.db')} is damaged: put the last backup in its place (see "Backup" in docs/running.md).`

const obstacles: [code: RegExp, text: (folder: string) => string][] = [
  [/^SQLITE_BUSY/, folder => `Another office server works with ${folder}: end it first, or name another folder in DATA_DIR.`],
  [/^SQLITE_(CORRUPT|NOTADB)/, damaged],
  [/^(ENOSPC|SQLITE_FULL)/, folder => `The disk of ${folder} is full: make room and start again.`],
  [/^(E(ACCES|PERM|ROFS|EXIST|NOTDIR)|SQLITE_(READONLY|CANTOPEN|IOERR))/, folder => `${folder} can't be written: let this user own the folder, or name another one in DATA_DIR.`],
]

/** For work with the data folder at start. */
export const explained = <T>(folder: string, work: () => T): T => {
  try {
    return work()
  } catch (error) {
    const { code = '' } = error as { code?: string }
    const text = obstacles.find(([codes]) => codes.test(code))?.[1](folder)
    throw text ? new Obstacle(text) : error
  }
}
