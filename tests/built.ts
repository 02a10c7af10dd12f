import { appendFileSync, mkdtempSync, rmSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { spawn } from 'node:child_process'

const freePort = () =>
  new Promise<number>(resolve => {
    const server = createServer().listen(0, () => {
      const { port } = server.address() as AddressInfo
      server.close(() => resolve(port))
    })
  })

/** The built office, as a first start would leave it; what the operator would read (SMS codes) goes to a file. */
export const openBuiltOffice = async () => {
  const data = mkdtempSync(join(tmpdir(), 'office-'))
  const port = await freePort()
  const server = spawn(process.execPath, ['--import', './tests/leash.mjs', 'dist/server/main.js'], {
    env: {
      ...process.env,
      PORT: String(port),
      DATA_DIR: data,
      DEMO_PASSWORD: 'halvo-demo',
      TIME_ZONE: 'Asia/Shanghai',
      TURN_URI: 'turn:localhost:9',
      TURN_SECRET: 'relay',
    },
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  const printed = join(data, 'printed')
  await new Promise<void>((resolve, reject) => {
    server.stdout.on('data', chunk => {
      appendFileSync(printed, chunk)
      if (String(chunk).includes('The office is open')) resolve()
    })
    server.once('exit', code => reject(new Error(`the office closed: ${code}`)))
  })
  return {
    address: `http://localhost:${port}`,
    printed,
    close() {
      server.kill()
      rmSync(data, { recursive: true, force: true })
    },
  }
}
