import { spawnSync } from 'node:child_process'
import { needBrowser, wantFfmpeg, wantShell } from './browser.mjs'
import { build, install } from './prepare.mjs'

install()
process.env.CHROMIUM = needBrowser()
process.env.CHROMIUM_SHELL = wantShell()
wantFfmpeg()
const step = (title, ...given) => {
  console.log(`\n— ${title}`)
  const { status } = spawnSync('npx', ['--no-install', ...given], { stdio: 'inherit', shell: process.platform === 'win32' })
  if (status) process.exit(status)
}
step('types', 'vue-tsc', '--noEmit')
step('lint', 'eslint', '.')
build()
step('tests', 'vitest', 'run', ...process.argv.slice(2))
