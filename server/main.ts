import type { AddressInfo } from 'node:net'
import { networkInterfaces } from 'node:os'
import { buildServer } from './app'
import { wholeCheck } from './core/jobs/readThread'
import { isLarge } from './core/data/database'
import { dataIsDamaged, StartError, startErrorIn, tellingFullDisk } from './core/startErrors'
import { openOffice } from './core/office'
import { refuseMissingData, rememberData } from '~/server/core/missingData'
import { readSettings } from './core/settings'
import { furnish, isDemo } from './demo'
import { endOfCertificate, lacksOfCalendar } from './startHints'

// Messages, ID numbers and pictures are for no other user of the machine.
process.umask(0o077)
// One forgotten promise must not end everybody's office.
process.on('unhandledRejection', error => console.error('unhandled:', error))

// Nor may whoever closes the terminal in which it was started.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {})

const stop = (text: string): never => {
  console.error(text)
  process.exit(1)
}
/** An operator gets a sentence, not a stack. */
const orTell = async <T>(open: () => T | Promise<T>, folder: string): Promise<T> => {
  try {
    return await open()
  } catch (error) {
    const told = startErrorIn(folder, error)
    if (told instanceof StartError) stop(told.message)
    throw error
  }
}
const folder = process.env.DATA_DIR || 'data'
const settings = await orTell(() => {
  refuseMissingData(folder)
  return readSettings()
}, folder)
// Days, clock windows and texts are those of the office, wherever the machine stands.
process.env.TZ = settings.timeZone

const { data } = settings
console.error = tellingFullDisk(data, console.error)
const office = await orTell(() => openOffice(settings), data)
const welcome = await orTell(() => furnish(office), data)
if (!isDemo(office) && office.staff.organizations.count()) rememberData(data)
// The first administrator's password isn't shown again.
if (!settings.demo) for (const told of [welcome, lacksOfCalendar(office)]) if (told) console.log(told)
for (const year of office.calendar.own) console.log(`  holidays.json, ${year}`)
const { free, kept } = await office.files.room()
if (free < kept)
  console.log(`
  The disk of ${data} is almost full: nobody can send files before ${(kept / 1e9).toFixed(1)} GB are free.`)
const app = await orTell(() => buildServer(office), data)
/** After a restart thousands of phones come at once: whom the system turns away tries again after seconds. */
const listen = (host: string) => app.listen({ port: settings.port, host, backlog: 4096 })
/** Machines without IPv6 know no `::`, which is all addresses of both sorts. */
const isUnknown = ({ code }: NodeJS.ErrnoException) => code === 'EAFNOSUPPORT' || code === 'EADDRNOTAVAIL'
await listen(settings.host ?? '::')
  .catch(error => (isUnknown(error) ? listen('0.0.0.0') : Promise.reject(error)))
  .catch((error: NodeJS.ErrnoException) => {
    const reason = {
      EADDRINUSE: 'is taken: name another one in PORT',
      EACCES: `isn't open to this user: name another one in PORT, or see "https" in docs/running.md`,
    }[error.code ?? '']
    if (!reason) throw error
    stop(`Port ${settings.port} ${reason}.`)
  })

office.scheduledJobs.start()
if (isLarge(data)) void office.inReadThread(wholeCheck, undefined).then(isWhole => isWhole || stop(dataIsDamaged(data)))

// PORT=0 takes any that is free.
const { port } = app.server.address() as AddressInfo
const scheme = settings.tls ? 'https' : 'http'
const addresses = Object.values(networkInterfaces())
  .flatMap(found => found ?? [])
  .filter(it => !it.internal)
const outside =
  addresses.find(it => it.family === 'IPv4')?.address ??
  addresses.flatMap(it => (it.scopeid ? [] : `[${it.address}]`))[0]
console.log(`\nThe office is open: ${scheme}://localhost:${port}`)
if (outside && !settings.host) console.log(`In your network:    ${scheme}://${outside}:${port}`)
if (!settings.tls && !settings.proxy)
  console.log('Location, camera and microphone of other devices need https: see docs/running.md.')
if (settings.demo) console.log(welcome)
const ending = endOfCertificate(settings)
if (ending) console.log(ending)

const close = async () => {
  office.scheduledJobs.stop()
  await app.close()
  office.store.close()
  process.exit(0)
}
process.once('SIGINT', close)
process.once('SIGTERM', close)
