import { networkInterfaces } from 'node:os'
import { buildServer } from './app'
import { wholeCheck } from './core/apart'
import { isLarge } from './core/database'
import { damaged, Obstacle } from './core/obstacle'
import { openOffice } from './core/office'
import { readSettings } from './core/settings'
import { furnish } from './demo'

// Messages, ID numbers and pictures are for no other user of the machine.
process.umask(0o077)
// One forgotten promise must not end everybody's office.
process.on('unhandledRejection', error => console.error('unhandled:', error))

const stop = (text: string): never => {
  console.error(text)
  process.exit(1)
}
/** An operator gets a sentence, not a stack. */
const orTell = <T>(open: () => T): T => {
  try {
    return open()
  } catch (error) {
    if (error instanceof Obstacle) stop(error.message)
    throw error
  }
}
const settings = orTell(readSettings)
// Days, clock windows and texts are those of the office, wherever the machine stands.
process.env.TZ = settings.timeZone

const office = orTell(() => openOffice(settings))
const welcome = await furnish(office)
const app = await buildServer(office)
await app.listen({ port: settings.port, host: '0.0.0.0' }).catch((error: NodeJS.ErrnoException) => {
  const reason = { EADDRINUSE: 'is taken', EACCES: "isn't open to this user" }[error.code ?? '']
  if (!reason) throw error
  // The first administrator's password isn't shown again.
  stop(`${settings.demo ? '' : welcome}Port ${settings.port} ${reason}: name another one in PORT.`)
})

office.clock.start()
if (isLarge(settings.data)) void office.apart(wholeCheck, undefined).then(isWhole => isWhole || stop(damaged(settings.data)))

const scheme = settings.tls ? 'https' : 'http'
const outside = Object.values(networkInterfaces()).flatMap(found => found ?? []).find(it => it.family === 'IPv4' && !it.internal)
console.log(`\nThe office is open: ${scheme}://localhost:${settings.port}`)
if (outside) console.log(`In your network:    ${scheme}://${outside.address}:${settings.port}`)
if (!settings.tls && !settings.proxy) console.log('Location, camera and microphone of other devices need https: see docs/running.md.')
console.log(welcome)

const close = async () => {
  office.clock.stop()
  await app.close()
  office.store.close()
  process.exit(0)
}
process.once('SIGINT', close)
process.once('SIGTERM', close)
