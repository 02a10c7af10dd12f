import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { build, loadConfigFromFile } from 'vite'

const week = 7 * 86_400_000

/** Who holds the office's only thread, in an office of thousands after years. */
export const benchThread = async (port, some = '') => {
  const made = '.cache/bench'
  const { config } = await loadConfigFromFile({ command: 'build', mode: 'production' }, 'vite.server.config.ts')
  config.build.rollupOptions.input = {
    main: 'scripts/bench/thread/main.ts',
    office: 'scripts/bench/thread/office.ts',
    hostile: 'scripts/bench/thread/hostile.ts',
    readThreadMain: 'server/readThreadMain.ts',
  }
  config.build.outDir = made
  await build({ ...config, configFile: false, logLevel: 'error' })

  // Data of earlier versions open: only what the office grows out of makes another one of it, and time, since much ends with it.
  const demos = readdirSync('server', { recursive: true, encoding: 'utf8' })
    .filter(name => /demo.*\.ts$/.test(name))
    .sort()
    .map(name => join('server', name))
  const shape = createHash('sha256').update(String(Math.floor(Date.now() / week)))
  for (const file of ['scripts/bench/thread/years.ts', ...demos]) shape.update(readFileSync(file))

  const child = spawn(process.execPath, [join(made, 'main.js'), '.cache/years', shape.digest('hex'), some], {
    env: { ...process.env, PORT: String(port), TZ: 'Asia/Shanghai', TLS_CERT: '', TLS_KEY: '' },
    stdio: 'inherit',
  })
  return new Promise(resolve => child.once('exit', status => resolve(status ?? 1)))
}
