import { cpSync, existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { vi } from 'vitest'
import { type Envelope, type Line, type Query, sendWith } from '~/model/api/service'
import { formatDate, timestampToDateTimeString } from '~/model/rules/dates'
import { buildServer } from '~/server/app'
import { blockedThread } from '~/server/core/jobs/blockedThread'
import { type Office, openOffice } from '~/server/core/office'
import type { Store } from '~/server/core/data/database'
import type { Settings } from '~/server/core/settings'
import { furnish } from '~/server/demo'
import { injectLine } from '../office'
import { lostIn, watchLost } from './told'

export interface Person {
  id: number
  mobile: string
  name: string
}
type Asked = { person: Person; company: number | null; home: number | null }
export interface Question extends Asked {
  line: Line
  path: string
  data?: Query
}

/** What an office that has ended sees of its data, though its last request still finds its way out. */
const ended = (sql: Store['sql']) =>
  new Proxy(sql, {
    get(_, key) {
      const found = key === 'open' ? false : (Reflect.get(sql, key) as unknown)
      return typeof found === 'function' ? found.bind(sql) : found
    },
  })
/** The office does what is due when people act, and at least so often. */
const hour = 3_600_000
const beat = 3 * hour
/** After so many presses the office ends in the middle of one. */
const cutEvery = 60

const present = { blockedThread, buildServer, furnish, openOffice }
const { YEARS_FROM, YEARS_CHANGES } = process.env
/** `npm run changes`: what people do is all the same, and what the office answers is only compared. */
const isCompared = !!YEARS_CHANGES
/** Those of earlier commits, in their order, and today's. Each works for some time, and leaves half-finished things of every kind to the next one. */
const servers: (typeof present)[] = [present]
for (const at of (YEARS_FROM || undefined)?.split(',').keys() ?? [])
  servers.splice(at, 0, await import(resolve(`.cache/earlier/${at}/dist.next/server/parts.js`)))
const earlierFor = 10 * 24 * hour

const root = mkdtempSync(join(existsSync('/dev/shm') ? '/dev/shm' : tmpdir(), 'years-'))
const newFolder = () => mkdtempSync(join(root, 'data-'))
/** The first day of the demo by its date, made once and copied for each life. */
const firstDays = new Map<string, string>()

const realNow = performance.now.bind(performance)
// Half a year in a minute: that something takes its time is no news.
for (const server of servers) server.blockedThread.told = () => {}
const drop = (folder: string) => rmSync(folder, { recursive: true, force: true })
export const tidyAll = () => drop(root)

/** Books call people by their names alone. */
const placesOfNamesakes = /(?<=张伟)（[^）]*）/g

/** Whoever refuses says why, in the language of the office. */
const isSaid = (text: unknown) => typeof text === 'string' && /[\u4e00-\u9fff]/.test(text)

/** An office on a disk in memory, with its clock in the hands of the story. Everything that is asked of it goes into the story. */
export const openWorld = async (begin = '2025-10-13', settings: Partial<Settings> = {}) => {
  vi.useFakeTimers({ toFake: ['Date'] })
  vi.setSystemTime(new Date(`${begin}T08:00:00+08:00`))
  const begun = Date.now()
  /** What ends some time after it began, such as a limit, does so in the story's time. */
  performance.now = () => realNow() + Date.now() - begun
  const told: string[] = []
  /** What the office could only tell its operator, such as a task that failed. */
  const complaints = vi
    .spyOn(console, 'error')
    .mockImplementation(
      (...said) => void told.push(`  ! ${said.map(it => (it instanceof Error ? it.stack : String(it))).join(' ')}`),
    )
  const given: Settings = {
    port: 0,
    data: newFolder(),
    timeZone: 'Asia/Shanghai',
    demo: true,
    demoPassword: 'halvo-demo',
    secret: 'test',
    ...settings,
  }
  /** Its clocks end with its process, here with its part of the story. */
  const timers = [vi.spyOn(globalThis, 'setInterval'), vi.spyOn(globalThis, 'setTimeout')]
  /** As when the process ends once a request is on disk: nobody hears of it, and the next office has to make do with that. */
  let isCut = false
  const open = async ({ server, data }: { server: typeof present; data: string }) => {
    const office = server.openOffice({ ...given, data })
    const said = await server.furnish(office)
    office.demo.isFresh = false
    const { store } = office
    office.atomic = work =>
      store.atomic(() => {
        if (isCut) store.after(() => void (store.sql = ended(store.sql)))
        return work()
      })
    const app = await server.buildServer(office)
    // Who is locked out is so from the start, not from the first request.
    await app.ready()
    if (server === present) watchLost(store)
    return { server, office, app, said, data, tokens: new Map<string, string>() }
  }
  const key = `${begin} ${JSON.stringify(settings)}`
  const firstDay = firstDays.get(key)
  if (firstDay) cpSync(firstDay, given.data, { recursive: true })
  type Opened = Awaited<ReturnType<typeof open>>
  /** The office, and beside it those that live through the same with other servers, to be compared: each has data of its own. */
  let all: Opened[] = [await open({ server: servers[0], data: given.data })]
  const tick = async (at?: number) => {
    for (const { office } of all) await office.scheduledJobs.tick(at)
    alignIds()
  }
  /** What is new has the same id in each. */
  const alignIds = () => {
    if (all.length < 2) return
    const stores = all.map(({ office }) => office.store)
    const last = Math.max(...stores.map(({ sql }) => sql.prepare<[], number>('SELECT id FROM last_id').pluck().get()!))
    for (const { sql } of stores) sql.prepare('UPDATE last_id SET id = ?').run(last)
  }
  /** Between two things that people do there is time for what the first one has ordered. */
  const finish = async () => {
    const isBusy = ({ office: { store } }: Opened) => !!store.query('SELECT 1 FROM portion').get()
    while (all.some(isBusy) && !complaints.mock.calls.length) await new Promise(setImmediate)
    alignIds()
  }
  const shut = async () => {
    for (const { office, app } of all) {
      office.scheduledJobs.stop()
      await app.close()
    }
    for (const made of timers) {
      for (const { value } of made.mock.results) clearTimeout(value as NodeJS.Timeout)
      made.mockClear()
    }
    for (const { office } of all) office.store.close()
  }
  const move = (before: string) => {
    const data = newFolder()
    cpSync(before, data, { recursive: true })
    return data
  }
  const reopen = async (minutes = 0, offices: Pick<Opened, 'server' | 'data'>[] = all) => {
    if (!isCut) await tick()
    isCut = false
    await shut()
    vi.setSystemTime(Date.now() + minutes * 60_000)
    const isUpdated = !isCompared && Date.now() >= begun + earlierFor
    const moved = offices.map(({ server, data }) => ({ server: isUpdated ? present : server, data: move(data) }))
    for (const { data } of all) drop(data)
    given.data = moved[0].data
    const lists = join(given.data, 'holidays.json')
    const opened: Opened[] = []
    for (const it of moved) {
      if (opened.length && existsSync(lists)) cpSync(lists, join(it.data, 'holidays.json'))
      opened.push(await open(it))
    }
    all = opened
    // Its first minute, unless that is the next day's: whoever leaves today is still there.
    const next = Date.now() + 60_000
    if (formatDate(new Date(next)) === world.today()) await tick(next)
  }
  if (!firstDay) {
    firstDays.set(key, newFolder())
    cpSync(given.data, firstDays.get(key)!, { recursive: true })
  }

  let asking: Asked | undefined
  let presses = 0
  const tokenOf = ({ office, tokens }: Opened, { person, home }: Asked) => {
    const key = `${person.id} ${home}`
    const known = tokens.get(key)
    if (known && office.sessions.find(known)) return known
    const token = office.sessions.open({
      userId: person.id,
      organizationId: home,
      deviceToken: null,
      clientId: null,
    })
    tokens.set(key, token)
    return token
  }
  const write = (text: string) => void told.push(`${timestampToDateTimeString(Date.now()).slice(0, 16)} ${text}`)
  /** As the app's own sender does it. */
  const send = async (line: Line, path: string, data?: Query): Promise<Envelope> => {
    if (!asking) throw new Error(`who asks for ${path}?`)
    const asked = asking
    const { person, company } = asked
    world.lastAsked.set(person.id, Date.now())
    const once = line.method === 'GET' ? undefined : `years-${presses++}`
    const ends = line.method !== 'GET' && presses % cutEvery === 0
    // Its last minute, as in life.
    if (ends) await tick()
    isCut = ends && !world.isEarlier && all.length < 2
    const answerOf = async (at: Opened) => {
      const reply = await injectLine(at.app, { token: tokenOf(at, asked), company, once }, line, path, data)
      const isText = reply.headers['content-type']?.toString().includes('json')
      const answer = isText
        ? (JSON.parse(reply.payload.replace(placesOfNamesakes, '')) as Envelope)
        : { code: 0, msg: '', data: reply.rawPayload }
      return { reply, answer }
    }
    const { reply, answer } = await answerOf(all[0])
    const question = { ...asked, line, path, data }
    if (!once) world.hear(question)
    const others: Envelope[] = []
    for (const other of all.slice(1)) others.push((await answerOf(other)).answer)
    if (others.length) world.compare(question, answer, others)
    if (once) alignIds()
    if (line.method !== 'GET')
      write(
        `${person.name}: ${line.method} ${path.replace('api/v1/', '')} ${data ? JSON.stringify(data) : ''} → ${answer.code} ${answer.msg}`,
      )
    if (ends) {
      write('The office ends before anybody hears of that, and is opened again')
      await reopen()
    }
    if (isCompared) return answer
    if (answer.code === 500 || reply.statusCode >= 500) throw new Error(`The office failed at ${line.method} ${path}`)
    if (answer.code && !isSaid(answer.msg))
      throw new Error(`${line.method} ${path} is refused without a word: ${answer.code} ${answer.msg}`)
    return answer
  }
  sendWith(send)

  const world = {
    told,
    write,
    send,
    /** From now on an office with today's server lives through the same beside it, with a copy of its data. */
    part: () => reopen(0, [...all, { ...all[0], server: present }]),
    /** It gets the next server. Once that is today's, one that keeps the last goes on beside it. */
    update() {
      const [last, ...beside] = all
      const server = servers[servers.indexOf(last.server) + 1]
      return reopen(0, [{ ...last, server }, ...beside, ...(server === present ? [last] : [])])
    },
    /** Hears what the office and those beside it have answered. */
    compare: (_question: Question, _answer: Envelope, _others: Envelope[]) => {},
    /** What people wanted to know. */
    hear: (_question: Question) => {},
    /** When each of them last opened the app. */
    lastAsked: new Map<number, number>(),
    /** Days that were named a holiday, or weren't any more, after they had been lived. */
    renamed: new Set<string>(),
    /** What people do at each full hour, whatever else happens. */
    hourly: [] as (() => Promise<unknown>)[],
    /** What they do at a certain minute. */
    later: [] as { at: number; does(): Promise<unknown> }[],
    get office() {
      return all[0].office
    },
    get app() {
      return all[0].app
    },
    /** Not yet the one that these lives describe. */
    get isEarlier() {
      return all[0].server !== present
    },
    settings: given,
    /** What comes there without a request, such as bytes. */
    async inside<T>(work: (at: { office: Office; app: Opened['app'] }) => T | Promise<T>): Promise<T> {
      alignIds()
      const results: T[] = []
      for (const it of all) results.push(await work(it))
      alignIds()
      return results[0]
    },
    /** What its last start told the operator. */
    get said() {
      return all[0].said
    },
    today: () => formatDate(new Date()),

    /** Asks as the pages do: `ask(who, company, home, () => diskApi.…)`. */
    as<T>(asked: Asked, request: () => T): T {
      asking = asked
      try {
        return request()
      } finally {
        asking = undefined
      }
    },

    /** Closed and opened again, as after an update, or some time later. */
    async restart(minutes = 0) {
      write(`The office is closed${minutes ? ` for ${minutes} minutes` : ''} and opened again`)
      await reopen(minutes)
    },

    /** Lets time go by; the office does what is due, and `midnight` is called at each new day. */
    async wait(minutes: number, midnight: () => Promise<void> = async () => {}) {
      await finish()
      const [until, zone] = [Date.now() + minutes * 60_000, new Date().getTimezoneOffset() * 60_000]
      // Midnight in the office is a beat.
      const first = (Math.floor((Date.now() - zone) / hour) + 1) * hour + zone
      const keepDates = async (before: number) => {
        for (;;) {
          const due = world.later.filter(({ at }) => at <= before).sort((one, other) => one.at - other.at)
          if (!due.length) return
          world.later.splice(world.later.indexOf(due[0]), 1)
          vi.setSystemTime(Math.max(Date.now(), due[0].at))
          await due[0].does()
        }
      }
      for (let next = first; next <= until; next += hour) {
        await keepDates(next)
        vi.setSystemTime(next + 2000)
        if ((next - zone) % beat === 0) await tick()
        world.listen()
        for (const work of world.hourly) await world.try(work)
        if (new Date().getHours() === 0) await midnight()
      }
      await keepDates(until)
      vi.setSystemTime(until)
      await tick()
      world.listen()
    },

    /** Where servers are compared, nobody minds what one of them does otherwise. */
    async try(work: () => Promise<unknown>) {
      try {
        await work()
      } catch (error) {
        // Unless it can't be opened any more.
        if (!isCompared || !world.office.store.sql.open) throw error
        write(`  otherwise than promised: ${(error as Error).message}`)
      }
    },

    /** A task that fails says so to nobody but the operator, and of a lost notice nobody says anything. */
    listen() {
      if (isCompared) return
      if (complaints.mock.calls.length) throw new Error('The office complained on its terminal')
      const lost = world.isEarlier ? [] : lostIn(world.office)
      if (lost.length) throw new Error(`Nobody will read what they were told:\n${lost.join('\n')}`)
    },

    async close() {
      await shut()
      for (const { data } of all) drop(data)
      for (const spy of [complaints, ...timers]) spy.mockRestore()
      performance.now = realNow
      vi.useRealTimers()
    },
  }
  return world
}
export type World = Awaited<ReturnType<typeof openWorld>>
