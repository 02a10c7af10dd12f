import { networkInterfaces } from 'node:os'
import { buildServer } from './app'
import { openOffice } from './core/office'
import { readSettings } from './core/settings'
import { furnish } from './demo'

const settings = readSettings()
// Days, clock windows and texts are those of the office, wherever the machine stands.
process.env.TZ = settings.timeZone

const office = openOffice(settings)
const welcome = await furnish(office)
const app = await buildServer(office)
await app.listen({ port: settings.port, host: '0.0.0.0' }).catch((error: NodeJS.ErrnoException) => {
  if (error.code !== 'EADDRINUSE') throw error
  console.error(`Port ${settings.port} is taken: name another one in PORT.`)
  process.exit(1)
})

office.clock.start()

const scheme = settings.tls ? 'https' : 'http'
const outside = Object.values(networkInterfaces()).flatMap(found => found ?? []).find(it => it.family === 'IPv4' && !it.internal)
console.log(`\nThe office is open: ${scheme}://localhost:${settings.port}`)
if (outside) console.log(`In your network:    ${scheme}://${outside.address}:${settings.port}`)
if (!settings.tls) console.log('Location, camera and microphone of other devices need https: see TLS_CERT in the README.')
console.log(welcome)

const close = async () => {
  office.clock.stop()
  await app.close()
  office.store.close()
  process.exit(0)
}
process.once('SIGINT', close)
process.once('SIGTERM', close)
