import { spawn } from 'node:child_process'
import { needBrowser, wantFfmpeg, wantShell } from './browser.mjs'
import { build, install } from './prepare.mjs'

install()
process.env.CHROMIUM = needBrowser()
process.env.CHROMIUM_SHELL = wantShell()
wantFfmpeg()
const step = (title, ...given) =>
  new Promise(done => {
    console.log(`\n— ${title}`)
    const child = spawn('npx', ['--no-install', ...given], { stdio: 'inherit', shell: process.platform === 'win32' })
    child.on('exit', status => (status === 0 ? done() : process.exit(status ?? 1)))
  })
// Side by side with the build.
const checks = [step('types', 'vue-tsc', '--noEmit'), step('lint', 'eslint', '.', '--concurrency', 'auto')]
build()
await Promise.all(checks)
await step('tests', 'vitest', 'run', ...process.argv.slice(2))
