import { build, install, noteRunning, readSettings } from './prepare.mjs'

readSettings()
install()
build()
noteRunning()
await import('../dist/server/main.js')
