import { appendFileSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { spawn } from 'node:child_process'

/** The built office, as a first start would leave it; what the operator would read (SMS codes, faults of the app) goes to a file. */
export const openBuiltOffice = async () => {
  const data = mkdtempSync(join(tmpdir(), 'office-'))
  const server = spawn(process.execPath, ['--import', './tests/leash.mjs', 'dist/server/main.js'], {
    env: {
      ...process.env,
      PORT: '0',
      DATA_DIR: data,
      DEMO: '1',
      DEMO_PASSWORD: 'halvo-demo',
      TIME_ZONE: process.env.TZ,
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
  return {
    address,
    printed,
    close() {
      server.kill()
      rmSync(data, { recursive: true, force: true })
    },
  }
}
