import { execFileSync, spawn, spawnSync } from 'node:child_process'
import {
  chownSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'

/** An office whose only package builds it. */
const place = mkdtempSync(join(tmpdir(), 'slips-'))
afterAll(() => rmSync(place, { recursive: true }))
const at = (name: string) => join(place, name)
const write = (name: string, text: string) => {
  mkdirSync(dirname(at(name)), { recursive: true })
  writeFileSync(at(name), text)
}
const builder = 'node_modules/vite/bin/vite.js'
const installed = 'node_modules/.made'

beforeAll(() => {
  for (const name of ['node', 'installAndStart', 'npm', 'start', 'build'])
    cpSync(`scripts/${name}.mjs`, at(`scripts/${name}.mjs`))
  write('package/package.json', '{ "name": "vite", "version": "1.0.0", "type": "module" }')
  write(
    'package/bin/vite.js',
    `
    import { cpSync, mkdirSync } from 'node:fs'
    mkdirSync('dist.next/server', { recursive: true })
    cpSync('server/main.js', 'dist.next/server/main.js')`,
  )
  execFileSync('tar', ['czf', 'vite.tgz', 'package'], { cwd: place })
  write(
    'package.json',
    '{ "type": "module", "dependencies": { "vite": "file:vite.tgz" }, "scripts": { "postinstall": "node last.js", "start": "node scripts/start.mjs" } }',
  )
  write(
    'package-lock.json',
    JSON.stringify({
      lockfileVersion: 3,
      packages: {
        '': { dependencies: { vite: 'file:vite.tgz' }, hasInstallScript: true },
        'node_modules/vite': { version: '1.0.0', resolved: 'file:vite.tgz' },
      },
    }),
  )
  write('last.js', '')
  write('server/main.js', `console.log('open')`)
})

const env = { ...process.env, DATA_DIR: '' }
const call = (name: string) => {
  const { status, stdout, stderr } = spawnSync(process.execPath, [`scripts/${name}.mjs`], {
    cwd: place,
    env,
    encoding: 'utf8',
  })
  return { status, said: `${stdout}${stderr}` }
}

test('the office opens after every slip with its packages', async () => {
  // Ctrl+C while they are being installed.
  write('last.js', 'setTimeout(() => {}, 60_000)')
  const first = spawn(process.execPath, ['scripts/start.mjs'], { cwd: place, env, detached: true, stdio: 'ignore' })
  await vi.waitFor(() => expect(existsSync(at(builder))).toBe(true))
  expect(call('start').said).toMatch(/^\nAnother command \(process \d+\) installs or builds here: [^\n]+\n$/)
  process.kill(-first.pid!, 'SIGINT')
  await new Promise(done => first.once('exit', done))

  write('last.js', 'process.exit(1)')
  const { status, said } = call('start')
  expect([status, said.split('\n').at(-2)]).toEqual([
    1,
    expect.stringMatching(/^The packages could not be installed; .+docs\/running\.md/),
  ])
  expect(said).not.toContain('    at ')
  write('last.js', '')

  const slips: [what: string, slip: () => void][] = [
    ['cut short', () => {}],
    ['another Node', () => write(installed, readFileSync(at(installed), 'utf8').replace(/ \d+ /, ' 1 '))],
    ['taken away by hand', () => write('node_modules/.package-lock.json', '{}')],
  ]
  for (const [what, slip] of slips) {
    slip()
    rmSync(at('node_modules/vite'), { recursive: true, force: true })
    write('server/main.js', `console.log('${what}: open')`)
    expect(call('start'), what).toEqual({ status: 0, said: expect.stringContaining(`${what}: open`) })
  }
})

test.runIf(process.platform !== 'win32')('whoever ends npm ends the office', async () => {
  write('server/main.js', `console.log('open in', process.pid); setInterval(() => {}, 1000)`)
  for (const signal of ['SIGTERM', 'SIGHUP', 'SIGKILL'] as const) {
    const npm = spawn('npm', ['start'], { cwd: place, env })
    const office = await new Promise<number>(open =>
      npm.stdout.on('data', text => /open in \d/.test(text) && open(Number(/open in (\d+)/.exec(text)![1]))),
    )
    npm.kill(signal)
    await vi.waitFor(() => expect(() => process.kill(office, 0), signal).toThrow(), 30_000)
  }
})

test.runIf(process.getuid?.() === 0)('what root builds belongs to whom the office belongs', () => {
  const owner = 12_345
  const all = () =>
    readdirSync(place, { recursive: true, encoding: 'utf8' }).filter(name => !/^(package|scripts)\b/.test(name))
  for (const name of ['', ...all().filter(name => !/^(dist|node_modules|\.cache)/.test(name))])
    chownSync(at(name), owner, owner)
  write('last.js', '// new')
  write('server/main.js', `console.log('newer')`)
  rmSync(at(installed))
  expect(call('build')).toMatchObject({ status: 0 })
  expect(all().filter(name => statSync(at(name)).uid !== owner)).toEqual([])
})
