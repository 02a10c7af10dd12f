import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { firstId, grow } from '~/scripts/bench/thread/years'
import { buildServer } from '~/server/app'
import { openOffice } from '~/server/core/office'
import { furnish } from '~/server/demo'

/** An office of 1,500 people in its third year, in place of the one that lies there. */
export const growOffice = async (data: string) => {
  const file = join(data, 'office.db')
  for (const end of ['', '-wal', '-shm']) rmSync(file + end, { force: true })
  const office = openOffice({
    port: 0,
    data,
    timeZone: 'Asia/Shanghai',
    demo: true,
    demoPassword: 'halvo-demo',
    secret: '',
  })
  office.store.sql.exec(`UPDATE last_id SET id = ${firstId}`)
  await furnish(office)
  const app = await buildServer(office)
  // Phones are told of their notices a moment later.
  await new Promise(done => setTimeout(done, 1500))
  const [, { id: company }] = office.staff.organizations.find()
  await app.close()
  office.store.close()
  grow(file, company, { people: 1500, records: 3000, notices: 100, years: 3 })
}
