import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import {
  constants,
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import Database from 'better-sqlite3'
import { buildServer } from '~/server/app'
import { served } from '~/server/core/requests/http'
import { openOffice } from '~/server/core/office'
import { kind } from '~/server/core/data/records'
import { furnish } from '~/server/demo'
import { type Measured, openAsker, tell } from './asker'
import { type Person, plays, waitsDuring } from './hostile'
import { saidAtWorst } from './line'
import { morning } from './morning'
import type { Held } from './office'
import { fileShortOnes } from './short'
import { firstNewcomer, last, leaver, long, unmeasured } from './sent'
import { firstId, grow } from './years'

const port = Number(process.env.PORT)
const password = 'halvo-demo'

const openFor = (data: string, demo = true) =>
  openOffice({ port: 0, data, timeZone: 'Asia/Shanghai', demo, demoPassword: password, secret: '' })

const start = async (data: string) => {
  const child = fork(new URL('office.js', import.meta.url), {
    execArgv: ['--expose-gc'],
    // Of this edition people state their names themselves.
    env: { ...process.env, DATA_DIR: data, DEMO_PASSWORD: password, DEMO: '1', VITE_EDITION: 'PROJECT' },
  })
  await once(child, 'message')
  return child
}
const stop = async (child: ChildProcess) => {
  child.disconnect()
  await once(child, 'exit')
}

/** A small office of some weeks, with ids that can be told from all other numbers. */
const furnishSmall = async (data: string) => {
  const office = openFor(data)
  office.store.sql.exec(`UPDATE last_id SET id = ${firstId}`)
  await furnish(office)
  const app = await buildServer(office)
  const files = kind<{ secret?: boolean; userId: number; bizCode: string }>(office.store, 'attachment')
  const file = files.find().find(({ secret }) => !secret)!
  for (const { id } of office.staff.accounts.find())
    for (let at = 0; at < 3; at++) files.add({ ...file, bizCode: '10201', userId: id })
  // What comes about only with time: people who prove their names and want to join, and customers of somebody who has left.
  const gone = office.staff.addAccount({ mobile: `${leaver}` })
  const { id: organizationId, name: nowName } = office.staff.organizations.find()[1]
  for (let at = 0; at < 12; at++) {
    const { id: userId } = office.staff.addAccount({ mobile: `${firstNewcomer + at}` })
    const ids = [0, 1].map(() => files.add({ ...file, userId, secret: true }).id)
    const card = { userId, name: '沈小满', idNo: '110101199003078515', ids, reason: '', status: 0 }
    if (at % 2) kind(office.store, 'real name').add(card)
    const asked = { what: 'organization', userId, organizationId, departmentId: null, originalName: '', nowName }
    kind(office.store, 'request').add({ ...asked, status: 0, created: Date.now() })
    kind(office.store, 'customer').add({ userId: gone.id, organizationId, name: '程先生', phone: `${at}` })
  }
  // Phones are told of their notices a moment later.
  await sleep(1500)
  await app.close()
  office.store.close()
}

const companyIn = (data: string) => {
  const office = openFor(data)
  const [, { id }] = office.staff.organizations.find()
  office.store.close()
  return id
}

/** What no request brings about: an uploaded signature, a project with stages and no budget yet, 2,000 shows on a day. */
const complete = (data: string) => {
  const office = openFor(data)
  const plans = kind<{ pmProjectId: number }>(office.store, 'pm financial')
  const { pmProjectId } = plans.first({}, '-pmProjectId')!
  for (const { id } of plans.find({ pmProjectId })) plans.remove(id)
  const applications = kind<{ steps: { proof?: number }[] }>(office.store, 'application')
  const { id, steps } = applications.first({}, '-id')!
  const proof = office.files.attachments.first({})!.id
  applications.change(id, { steps: steps.map(step => ({ ...step, proof })) })
  const shows = kind(office.store, 'pm performance')
  const show = shows.first({}, '-id')!
  office.store.atomic(() => Array.from({ length: 2000 }, () => shows.add(show)))
  office.store.close()
}

/** The office of years, made once and kept; `shape` says what it was made by. */
const keep = async (folder: string, shape: string) => {
  const mark = join(folder, 'made')
  if (existsSync(mark) && readFileSync(mark, 'utf8') === shape) return
  console.log('  An office of 5,000 people and three years is made; it is kept for the next time.')
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true })
  await furnishSmall(folder)
  const company = companyIn(folder)
  // Whatever the demo doesn't show, such as changes and those that still wait, comes from the requests themselves.
  const young = await start(folder)
  const asker = openAsker(young, port, join(folder, 'office.db'), company)
  for (const method of ['POST', 'PUT', 'POST', 'POST']) {
    for (const door of served().keys())
      if (door.startsWith(method) && !last.some(one => door.endsWith(one.split(' ')[1]))) await asker.usual(door)
    asker.forget()
  }
  asker.close()
  await stop(young)
  grow(join(folder, 'office.db'), company, { people: 5000, records: 100_000, notices: 1300, years: 3 })
  const old = await start(folder)
  const manager = openAsker(old, port, join(folder, 'office.db'), company)
  for (let at = 0; at < 24; at++)
    for (const door of [
      'POST api/v1/py/trainings/admin',
      'POST api/v1/form/template',
      'PUT api/v1/form/template/{}/member',
    ]) {
      const refused = await manager.usual(door)
      if (refused) throw new Error(`${door}: ${refused}`)
      if (door.includes('template')) manager.forget()
    }
  manager.close()
  // Else each measuring would begin with what is left of it.
  const sql = new Database(join(folder, 'office.db'), { readonly: true })
  while (sql.prepare('SELECT 1 FROM portion').get()) await sleep(500)
  sql.close()
  // Then all that was written reaches its place.
  await sleep(2000)
  await stop(old)
  writeFileSync(mark, shape)
}

/** A copy of the office of years, which may change. */
const copyOf = (kept: string) => {
  const data = mkdtempSync(join(tmpdir(), 'thread-'))
  cpSync(join(kept, 'secrets.json'), join(data, 'secrets.json'))
  copyFileSync(join(kept, 'office.db'), join(data, 'office.db'), constants.COPYFILE_FICLONE)
  // Without this folder it would miss the uploads, which nobody measures.
  mkdirSync(join(data, 'files/arriving'), { recursive: true })
  return data
}

/** What people read once somebody has filed without end. */
const measureShortOnes = async (kept: string) => {
  const data = copyOf(kept)
  try {
    const company = companyIn(data)
    const file = join(data, 'office.db')
    fileShortOnes(file, company)
    const office = await start(data)
    await tell(office, { held: true })
    const asker = openAsker(office, port, file, company)
    for (const door of doors()) if (door.startsWith('GET')) await asker.usual(door)
    asker.close()
    await stop(office)
    return asker.measured
  } finally {
    rmSync(data, { recursive: true, force: true })
  }
}

const methods = ['GET', 'POST', 'PUT', 'DELETE']
/** Not what answers others' questions: it would leave none to who answers them otherwise. */
const makes = (door: string) => door.startsWith('POST') && !door.includes('audit:')
const doors = () =>
  [...served().keys()].sort((one, other) => methods.indexOf(one.split(' ')[0]) - methods.indexOf(other.split(' ')[0]))

const measure = async (kept: string, some: string) => {
  const data = copyOf(kept)
  try {
    const company = companyIn(data)
    complete(data)
    const office = await start(data)
    await tell(office, { held: true })
    const asker = openAsker(office, port, join(data, 'office.db'), company)
    const isWanted = (part: string) => !some || some === part
    const early = isWanted('the morning') ? await morning(office, port, company, asker.people) : undefined
    const inTheMorning = (await tell<Held[]>(office, { held: true })).map((held): Measured => ({
      what: 'the morning',
      ...held,
    }))
    const refused = new Map<string, string>()
    const answered = new Set<string>()
    const wanted = doors().filter(door => door.includes(some))
    const ask = async (door: string) => {
      const reason = await asker.usual(door)
      if (!reason) answered.add(door)
      if (answered.has(door)) refused.delete(door)
      else refused.set(door, reason)
    }
    for (const door of wanted) {
      await ask(door)
      if (![...last, ...long].includes(door)) await asker.worst(door)
    }
    // What these have made lets others through: a project has to be agreed to before anybody plans it.
    for (let round = 0; round < 4 && refused.size; round++)
      for (const method of methods) {
        asker.forget()
        for (const door of wanted)
          if (door.startsWith(method) && !last.includes(door) && (makes(door) || refused.has(door))) await ask(door)
      }
    const now = Math.floor(Date.now() / 60_000) * 60_000
    const tasks = isWanted('a day')
      ? await tell<Held[]>(office, { day: { from: now - 86_400_000, to: now, every: 5 * 60_000 } })
      : []
    const found: Measured[] = [...inTheMorning, ...asker.measured, ...tasks.map(held => ({ what: 'a day', ...held }))]
    const crowd: [name: string, waits: number[]][] = []
    const [free, employee, colleague] = await tell<Person[]>(office, {
      open: [asker.free, asker.people.at(-1)!, asker.boss].map(userId => ({ userId, organizationId: company })),
    })
    // By the wall's clock: who measures the rest looks at each turn.
    await tell(office, { look: false })
    if (isWanted('hostile'))
      for (const name of Object.keys(plays))
        crowd.push([name, await waitsDuring(name, port, { free, employee }, colleague)])
    const said =
      !some || some.startsWith('line') ? await saidAtWorst(office, port, company, asker.people, some.slice(5)) : []
    for (const it of said) if (it.refused && !(it.what in unmeasured)) refused.set(it.what, String(it.refused))
    asker.close()
    await stop(office)
    return { found, refused, early, crowd, said }
  } finally {
    rmSync(data, { recursive: true, force: true })
  }
}

const goal = 50
/** What one hostile colleague may cost the others. */
const goalOfCrowd = 250
const [, , folder, shape, some = ''] = process.argv
// It tells what can be asked.
await buildServer(openFor(':memory:', false))
await keep(folder, shape)
const longestOf = (found: Measured[]) => {
  const longest = new Map<string, Measured>()
  for (const one of found) {
    const name = one.holder ? `${one.holder}${one.what.endsWith('worst') ? ', at its worst' : ''}` : `after ${one.what}`
    if ((longest.get(name)?.ms ?? 0) < one.ms) longest.set(name, one)
  }
  return longest
}
/** Of 500 some turn is always odd once: what misses its goal is measured twice more, and the middle counts. */
const measureAgain = async (longest: Map<string, Measured>) => {
  for (const [name, one] of longest) {
    if (one.ms <= goal) continue
    const all = [one.ms]
    while (all.length < 3) {
      const { found } = await measure(folder, one.what.replace(' at its worst', ''))
      all.push(longestOf(found).get(name)?.ms ?? one.ms)
    }
    console.log(`  ${name}: ${all.map(ms => ms.toFixed(0)).join(', ')} ms`)
    longest.set(name, { ...one, ms: all.sort((one, other) => one - other)[1] })
  }
  return longest
}
const showLongest = (longest: Map<string, Measured>, goal: number) => {
  const worst = [...longest].sort(([, one], [, other]) => other.ms - one.ms)
  // `MOST=100 npm run bench thread` shows more.
  for (const [name, { ms }] of worst.slice(0, Number(process.env.MOST) || 10))
    console.log(`${ms > goal ? '✗' : ' '} ${name.padEnd(72)} ${ms.toFixed(0).padStart(5)} ms    goal: at most ${goal}`)
}
if (!some || some === 'short') {
  const found = await measureShortOnes(folder)
  console.log('  what the boss reads after one employee has filed 100,000 projects, applications and reports for them')
  showLongest(longestOf(found), goalOfCrowd)
  if (some) process.exit()
}
const { found, refused, early, crowd, said } = await measure(folder, some)
const longest = await measureAgain(longestOf(found))
console.log(
  `  who holds up the others in an office of 5,000 after three years: the longest of ${served().size} requests and all tasks`,
)
showLongest(longest, goal)
if (early) {
  // A stretch of the ten minutes before nine, by the wall's clock: a busy machine shows here.
  const show = (what: string, ms: number, goal?: number) =>
    console.log(
      `${goal && ms > goal ? '✗' : ' '} ${what.padEnd(72)} ${ms.toFixed(0).padStart(5)} ms${goal ? `    goal: at most ${goal}` : ''}`,
    )
  const { answers, messages, busy } = early
  console.log(
    `  the morning, 33 people a second while 2,000 chat: the office's thread works ${Math.round(busy * 100)} % of the time`,
  )
  show('  99 of 100 answers within', answers[Math.floor(answers.length * 0.99)], 50)
  show('  the longest answer', answers.at(-1)!, 200)
  show('  99 of 100 messages within', messages[Math.floor(messages.length * 0.99)])
}
if (crowd.length)
  console.log('  what 99 of 100 answers to a colleague take at most, while somebody plays against the office')
for (const [name, waits] of crowd) {
  const ms = waits[Math.floor(waits.length * 0.99)]
  console.log(
    `${ms > goalOfCrowd ? '✗' : ' '} ${`  ${name}`.padEnd(72)} ${ms.toFixed(0).padStart(5)} ms    goal: at most ${goalOfCrowd}`,
  )
}
if (said.length)
  console.log('  all that a phone may say over its line, at its worst, with 500 phones connected: the longest of each')
for (const [figure, text, unit, most] of [
  ['ms', 'holds the thread', 'ms', goal],
  ['start', "takes another phone's next start longer", 'KB', 300],
  // That of a group of 500.
  ['kept', 'stays in memory', 'KB', 200],
] as const)
  for (const one of [...said]
    .sort((one, other) => other[figure] - one[figure])
    .slice(0, Number(process.env.MOST) || 3)) {
    const value = one[figure] / (unit === 'KB' ? 1000 : 1)
    console.log(
      `${value > most ? '✗' : ' '} ${`  ${one.what}: ${text}`.padEnd(72)} ${value.toFixed(0).padStart(5)} ${unit}    goal: at most ${most}`,
    )
  }
console.log(`  ${refused.size} requests were refused, so less of them was measured${refused.size ? ':' : ''}`)
for (const [door, reason] of refused) console.log(`    ${door} · ${reason}`)
for (const [what, reason] of Object.entries(unmeasured)) console.log(`  "${what}" can't be measured: ${reason}`)
process.exit()
