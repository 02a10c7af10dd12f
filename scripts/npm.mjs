import { spawn } from 'node:child_process'

// npm itself goes on for a minute after Ctrl+C, and after its caller has gone: the next start would meet it at work.
const npm = spawn('npm', process.argv.slice(2), { stdio: 'inherit', shell: process.platform === 'win32' })
const end = () => {
  npm.kill('SIGKILL')
  process.exit(130)
}
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, end)
const caller = process.ppid
setInterval(() => process.ppid === caller || end(), 300)
npm.on('error', error => {
  console.error(error.message)
  process.exit(1)
})
npm.on('exit', status => process.exit(status ?? 1))
