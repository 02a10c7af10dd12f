import { appendFileSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { spawn } from 'node:child_process'
import type { TestProject } from 'vitest/node'

declare module 'vitest' {
  interface ProvidedContext {
    address: string
    /** The file that holds what the operator would read on the terminal. */
    printed: string
  }
}

/** One office for all roads, as a first start would leave it; what it prints (SMS codes) goes to a file. */
export default async (project: TestProject) => {
  const data = mkdtempSync(join(tmpdir(), 'office-'))
  const port = 18_000 + Math.floor(Math.random() * 2000)
  const server = spawn(process.execPath, ['dist/server/main.js'], {
    env: { ...process.env, PORT: String(port), DATA_DIR: data, DEMO_PASSWORD: 'halvo-demo', TIME_ZONE: 'Asia/Shanghai' },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const printed = join(data, 'printed')
  await new Promise<void>((resolve, reject) => {
    server.stdout.on('data', chunk => {
      appendFileSync(printed, chunk)
      if (String(chunk).includes('The office is open')) resolve()
    })
    server.once('exit', code => reject(new Error(`the office closed: ${code}`)))
  })
  project.provide('address', `http://localhost:${port}`)
  project.provide('printed', printed)

  return () => {
    server.kill()
    rmSync(data, { recursive: true, force: true })
  }
}
