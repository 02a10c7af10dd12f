import { randomBytes } from 'node:crypto'
import { openSync, readSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { buildServer } from '~/server/app'
import { nowWorkingFor, blockedThread } from '~/server/core/jobs/blockedThread'
import { shares } from '~/server/core/requests/accountLimits'
import { openOffice } from '~/server/core/office'
import { readSettings } from '~/server/core/settings'

/**
 * The office in a process of its own, which tells how long its thread was held, and by whom: in time of the processor
 * where the system counts that for each thread, since other programs take some of every clock's.
 */
const spent = (() => {
  try {
    const file = openSync('/proc/thread-self/schedstat', 'r')
    const bytes = Buffer.alloc(64)
    return () => Number(bytes.toString('latin1', 0, readSync(file, bytes, 0, 64, 0)).split(' ')[0]) / 1e6
  } catch {
    return () => performance.now()
  }
})()

export interface Held {
  holder: string
  ms: number
}
export type Order =
  | { open: { userId: number; organizationId: number | null }[] }
  | { held: true }
  | { look: boolean }
  | { heap: true }
  | { files: { userId: number; many: number } }
  | { day: { from: number; to: number; every: number } }

let held: Held[] = []
let named = 0
blockedThread.now = spent
blockedThread.told = (holder, ms) => {
  named += ms
  if (ms > 5) held.push({ holder, ms })
}
/** What nobody has put a name to shows as the rest of its turn. */
let begun = spent()
let isLooking = true
const look = () => {
  nowWorkingFor('')
  const now = spent()
  if (now - begun - named > 5) held.push({ holder: '', ms: now - begun - named })
  begun = now
  named = 0
  if (isLooking) setImmediate(look)
}

process.env.TZ = 'Asia/Shanghai'
// A few people ask here what thousands do.
shares.employee.written = Infinity
const office = openOffice(readSettings())
const app = await buildServer(office)
await app.listen({ port: Number(process.env.PORT), host: '127.0.0.1', backlog: 4096 })

look()
const orders = {
  /** Logs people in: their sessions, and what their messages open with. */
  open: (people: { userId: number; organizationId: number | null }[]) =>
    people.map(({ userId, organizationId }) => {
      const { imId } = office.staff.accounts.get(userId)!
      return {
        token: office.sessions.open({ userId, organizationId, deviceToken: null, clientId: imId }),
        im: { id: imId, token: office.im.tokens.issue(userId, imId, 2) },
      }
    }),
  /** Since it was asked last. */
  held() {
    const found = held
    held = []
    return found
  },
  /** Looking at each turn takes time of its own: without it the thread's whole time is the office's. */
  look(on: boolean) {
    isLooking = on
    const now = spent()
    begun = now
    named = 0
    if (on) look()
    return now
  },
  /** In use, garbage taken away. */
  heap() {
    globalThis.gc!()
    const { heapUsed, external } = process.memoryUsage()
    return heapUsed + external
  },
  /** As if somebody had sent so many in chats. */
  files: ({ userId, many }: { userId: number; many: number }) =>
    Array.from({ length: many }, () => {
      const key = randomBytes(18).toString('base64url')
      office.files.attachments.add({
        key,
        fileName: 'a.jpg',
        contentType: 'image/jpeg',
        size: 1,
        bizCode: 'im',
        bizId: '',
        organizationId: null,
        userId,
        secret: true,
      })
      return key
    }),
  /** What happens by itself in such a time. */
  async day({ from, to, every }: { from: number; to: number; every: number }) {
    office.store.sql.prepare('UPDATE clock_task SET until = ?').run(from)
    for (let now = from + every; now <= to; now += every) {
      await office.scheduledJobs.tick(now)
      // Each in a turn of its own, as on any day.
      await new Promise(resolve => setImmediate(resolve))
    }
    return orders.held()
  },
}
process.on('message', (order: Record<string, never>) => {
  const [[name, given]] = Object.entries(order)
  nowWorkingFor('')
  void Promise.resolve(orders[name as keyof typeof orders](given)).then(found => process.send!(found))
})
process.once('disconnect', () => process.exit())
process.send!((app.server.address() as AddressInfo).port)
