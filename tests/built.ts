import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync, cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'

const start = async (data: string, zone?: string) => {
  const server = spawn(process.execPath, ['--import', './tests/leash.mjs', 'dist/server/main.js'], {
    env: {
      ...process.env,
      PORT: '0',
      DATA_DIR: data,
      DEMO: '1',
      DEMO_PASSWORD: 'halvo-demo',
      TZ: zone,
      TIME_ZONE: zone,
      TURN_URI: 'turn:localhost:9',
      TURN_SECRET: 'relay',
    },
    stdio: 'pipe',
  })
  const printed = join(data, 'printed')
  server.stderr.on('data', chunk => {
    appendFileSync(printed, chunk)
    process.stderr.write(chunk)
  })
  const address = await new Promise<string>((resolve, reject) => {
    server.stdout.on('data', chunk => {
      appendFileSync(printed, chunk)
      const [, open] = /The office is open: (\S+)/.exec(String(chunk)) ?? []
      if (open) resolve(open)
    })
    server.once('exit', code => reject(new Error(`the office closed: ${code}`)))
  })
  return { server, address, printed }
}
const newFolder = () => mkdtempSync(join(tmpdir(), 'office-'))

/** Founds one office before all roads: each file of them goes on from a copy, which takes half the work. */
export default async ({ config }: TestProject) => {
  const founded = newFolder()
  const { server, printed } = await start(founded, config.env.TZ)
  server.kill()
  await once(server, 'exit')
  rmSync(printed)
  process.env.FOUNDED_OFFICE = founded
  return () => rmSync(founded, { recursive: true, force: true })
}

/**
 * The built office, as a first start would leave it, or as `furnish` changes that in its folder; what the operator would
 * read (SMS codes, faults of the app) goes to a file.
 */
export const openBuiltOffice = async (furnish?: (data: string) => void | Promise<void>) => {
  const data = newFolder()
  if (process.env.FOUNDED_OFFICE) cpSync(process.env.FOUNDED_OFFICE, data, { recursive: true })
  await furnish?.(data)
  const { server, address, printed } = await start(data, process.env.TZ)
  return {
    address,
    printed,
    close() {
      server.kill()
      rmSync(data, { recursive: true, force: true })
    },
  }
}
