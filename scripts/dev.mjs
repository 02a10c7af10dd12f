import { spawn } from 'node:child_process'
import { build, install, readSettings } from './installAndStart.mjs'

readSettings()
install()
build()
// The office server starts anew after each change; Vite serves the app and passes requests on.
const vite = ['node_modules/vite/bin/vite.js']
const started = [
  [...vite, 'build', '--config', 'vite.server.config.ts', '--outDir', 'dist/server', '--watch'],
  ['--watch-path=dist/server', 'dist/server/main.js'],
  [...vite, '--host'],
].map(given => spawn(process.execPath, given, { stdio: 'inherit' }))
for (const child of started) child.once('exit', () => started.forEach(other => other.kill()))
