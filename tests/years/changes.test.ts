import { isDeepStrictEqual } from 'node:util'
import { unzipSync } from 'fflate'
import { afterAll, expect, test, vi } from 'vitest'
import { attendanceApi } from '~/model/api'
import type { Envelope } from '~/model/api/service'
import { linesOf } from '~/tests/sheet'
import { type Difference, differences } from './differences'
import { sheets } from './attendance'
import { leave } from './hours'
import { liveOn } from './life'
import { openQuestions, walk } from './questions'
import { leaves } from './leaves'
import { everything } from './tellYears'
import type { Town } from './town'
import { type Question, tidyAll } from './world'

const { YEARS_SEED, YEARS_FROM, YEARS_EACH } = process.env
/** One for each earlier release: then the office gets the next one, at last today's. */
const updates = ['2026-01-03', '2026-04-03'].slice(-YEARS_FROM!.split(',').length)
const end = '2026-04-13'
/** Wages are paid some days after a month's end: nobody has those of March yet. */
const paid = ['2025-10-01', '2026-02-28']
const unpaid = ['2026-03-01', '2026-05-31']

interface Kind extends Difference {
  request: string
  people: Set<number>
  times: number
  asked: string
}

const isNothing = (value: unknown) => value === null || value === undefined || value === ''
/** Neither a word in capitals nor a name such as `leaveType`. */
const isRandom = /^(?=.*[A-Za-z])(?=.*[\dA-Z])(?=.*[\da-z])(?![a-z]+([A-Z][a-z]+)+$)[\w-]{12,}$/
/** Without what differs between any two offices: keys of files, codes, and the ids of what is new. */
const cleaned = (value: unknown, newest: number, key = ''): unknown => {
  if (typeof value === 'string') {
    if (/^[[{]/.test(value))
      try {
        return cleaned(JSON.parse(value), newest, key)
      } catch {
        // It only begins so.
      }
    return isRandom.test(value) ? '…' : value.replace(/\/files\/[^/]+/, '/files/…')
  }
  if (typeof value === 'number') return /id$/i.test(key) && value > newest ? 'new' : value
  if (Array.isArray(value)) return value.map(one => cleaned(one, newest, key))
  if (!(value instanceof Object)) return value
  return Object.fromEntries(
    Object.entries(value).flatMap(([name, one]) => (isNothing(one) ? [] : [[name, cleaned(one, newest, name)]])),
  )
}
const sheetsIn = (bytes: Uint8Array) => {
  const books = Object.entries(unzipSync(bytes)).filter(([name]) => name.endsWith('.xlsx'))
  return books.length ? books.map(([name, book]) => ({ name, line: linesOf(book) })) : { line: linesOf(bytes) }
}

const shown = (value: unknown, most = 160) => {
  const text = value === undefined ? 'nothing' : JSON.stringify(value)
  return text.length > most ? `${text.slice(0, most)}…` : text
}
/** Of these each is told, of others one for all. */
const isWanted = (title: string) => !!YEARS_EACH && title.includes(YEARS_EACH)
/** What tells one row, or question, from another. */
const inShort = (value: object = {}) =>
  Object.entries(value)
    .filter(
      ([key, one]) =>
        !(one instanceof Object) && !/avatar|url|^(start|end)(Date|Time)$|^page|^organizationId$/i.test(key),
    )
    .map(([key, one]) => `${key} ${one}`)
    .join(', ')
    .slice(0, 160)

/** What one report has told the next ones leave out. */
const told = new Set<string>()
/** Where all should be the same, each other value is a kind of its own. */
const openReport = ({ companies, world }: Town, { isSame = false } = {}) => {
  const newest = world.office.store.sql.prepare<[], number>('SELECT id FROM last_id').pluck().get()!
  const kinds = new Map<string, Kind>()
  /** What the earlier server told: a new field is no difference. */
  const fields = new Set<string>()
  let answers = 0

  const compare = ({ person, company, line, path, data }: Question, then: Envelope, now: Envelope) => {
    answers++
    const request = `${line.method} ${line.path.replace('api/v1/', '')}`
    const learn = (told: unknown) => walk(told, (field, value) => isNothing(value) || fields.add(`${request} ${field}`))
    learn({ data: then.data })
    const read = ({ data }: Envelope) => cleaned(Buffer.isBuffer(data) ? sheetsIn(data) : { data }, newest)
    const compareData = () => {
      const before = read(then)
      if (Buffer.isBuffer(then.data)) learn(before)
      return differences(before, read(now))
    }
    const refusal = ({ code, msg }: Envelope) => (code ? msg : false)
    const found =
      refusal(then) !== refusal(now)
        ? [{ field: 'is refused', then: refusal(then), now: refusal(now) }]
        : isDeepStrictEqual(then.data, now.data)
          ? []
          : compareData()
    for (const it of found) {
      const title = `${request} ${it.field}`
      const values = shown([isWanted(title) && it.row, it.then, it.now], 1e6)
      const name = isSame || isWanted(title) ? `${title} ${values}` : title
      const known = kinds.get(name)
      const people = known?.people ?? new Set()
      const isShorter = !known || lengthOf(it) < lengthOf(known)
      const asked = `${person.name}, ${companies.find(({ id }) => id === company)?.name}: ${path.replace('api/v1/', '')} ${inShort(data)}`
      kinds.set(name, {
        ...(isShorter ? { ...it, request, asked } : known),
        people: people.add(person.id),
        times: (known?.times ?? 0) + 1,
      })
    }
  }
  const lengthOf = ({ then, now }: Difference) => shown(then, 1e6).length + shown(now, 1e6).length

  const tell = (about: string) => {
    expect(answers, 'everybody has asked').toBeGreaterThan(0)
    const real = [...kinds.values()]
      .filter(
        ({ request, field, then }) => then !== undefined || fields.has(`${request} ${field.replace(/\[\]$/, '')}`),
      )
      .sort((one, other) => lengthOf(one) - lengthOf(other))
    // Several requests may tell of the same.
    const stories = new Map<string, Kind[]>()
    for (const kind of real) {
      const { request, field, then, now, row } = kind
      const story = shown([field.split('.').at(-1), then, now, isWanted(`${request} ${field}`) && row], 1e6)
      if (!told.has(story)) stories.set(story, [...(stories.get(story) ?? []), kind])
    }
    console.log(`\n${about}: ${answers} answers, kinds of differences: ${stories.size}`)
    for (const [story, all] of stories) {
      told.add(story)
      const [{ request, field, then, now, asked, row }] = all
      const places = all.map(it => `${it.request}  ${it.field}  (${it.people.size} people, ${it.times} times)`)
      const example = [`${shown(then)} → ${shown(now)}`, inShort(row), isWanted(`${request} ${field}`) && asked]
      console.log([...places, ...example.flatMap(it => (it ? `    ${it}` : []))].join('\n'))
    }
  }
  return { compare, tell }
}

/** People are paid by these sheets; of leave that is still to come only the statistics tell. */
const askForHours = async ({ companies, places, ask }: Town, [first, last]: string[]) => {
  const range = { startDate: `${first} 00:00:00`, endDate: `${last} 23:59:59` }
  for (const company of companies) {
    const userIds = places.filter(place => place.company === company).map(({ person }) => person.id)
    const asked = { ...range, organizationId: company.id, userIds, result: 1 }
    await ask(company.boss, () => sheets.team(asked), company)
    await ask(company.boss, () => attendanceApi.getAttendanceAll({ ...range, attendanceType: leave } as never), company)
  }
}

test(`what differs from ${YEARS_FROM}`, { timeout: 3_600_000 }, async () => {
  // Offices greet whoever starts them.
  const greetings = vi.spyOn(console, 'log').mockImplementation(() => {})
  const { town, until } = await liveOn([...everything[0][1], leaves], Number(YEARS_SEED))
  const { world } = town
  const afternoon = (date: string) => Date.parse(`${date}T14:00:00+08:00`)
  const questions = openQuestions(town)
  await world.part()
  for (const date of updates) {
    await until(afternoon(date))
    await world.update()
  }
  const [ofPaid, ofUnpaid, ofAll] = [{ isSame: true }, { isSame: true }, {}].map(it => openReport(town, it))
  const askAll = async () => {
    world.compare = (question, now, [, last]) => ofPaid.compare(question, last, now)
    await askForHours(town, paid)
    world.compare = (question, now, [always]) => ofUnpaid.compare(question, always, now)
    await askForHours(town, unpaid)
    world.compare = (question, now, [, last]) => ofAll.compare(question, last, now)
    await questions.askAll()
  }
  await askAll()
  await until(afternoon(end))
  await askAll()
  await town.close()
  greetings.mockRestore()
  ofPaid.tell('Months that were paid, last version → this one')
  ofUnpaid.tell('Months not paid yet and leave to come, an office that always had this version → the updated one')
  ofAll.tell('All that can be asked, last version → this one')
  if (!YEARS_EACH) console.log('\nOne of each kind is shown: --each attendance/export tells all of that request.')
})
afterAll(tidyAll)
