import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { wantsDemo } from './settings'
import { StartError, withoutSecrets } from './startErrors'

/** Where a company's data lie, written down apart from them: a disk that isn't mounted looks like a first start. */
const note = join('.cache', 'company-data')

export const refuseMissingData = (folder: string, env: NodeJS.ProcessEnv = process.env) => {
  if (existsSync(join(folder, 'office.db'))) {
    if (existsSync(join(folder, 'secrets.json'))) return
    throw new StartError(
      `${resolve(folder)} holds an office, but no secrets.json: put that back, too (see "Backup" in docs/running.md), ${withoutSecrets}.`,
    )
  }
  const files = join(folder, 'files')
  if (existsSync(files) && readdirSync(files).some(name => name !== 'arriving'))
    throw new StartError(
      `${resolve(folder)} holds uploads, but no office.db: put that back, too (see "Backup" in docs/running.md), or delete the folder to begin anew.`,
    )
  // Demos come and go. But one that nobody has named may stand for settings that are lost as well.
  if (!existsSync(note) || (env.DEMO && wantsDemo(env))) return
  const last = readFileSync(note, 'utf8')
  if (existsSync(join(last, 'office.db')))
    throw new StartError(
      `The office of this folder is in ${last}, and whole: DATA_DIR=${last} opens it. For a second one beside it, delete ${resolve(note)}; for the demo, set DEMO=1.`,
    )
  throw new StartError(
    `There is no office in ${resolve(folder)}; the last one here was in ${last}. Mount its disk, correct DATA_DIR or put the backup back (see "Backup" in docs/running.md). To begin a new office, delete ${resolve(note)}.`,
  )
}

export const rememberData = (folder: string) => {
  try {
    mkdirSync(dirname(note), { recursive: true })
    writeFileSync(note, resolve(folder))
  } catch (error) {
    console.error(`Should the data be missing at a later start, nobody will be warned: ${(error as Error).message}`)
  }
}
