import { afterAll, test } from 'vitest'
import type { Envelope } from '~/model/api/service'
import { linesOf } from '~/tests/sheet'
import { type Difference, differences, type Row } from './differences'
import { dayAfter } from './hours'
import { liveOn } from './life'
import { isEmpty, openQuestions, walk } from './questions'
import { everything } from './tellYears'
import { tidyAll, type World } from './world'

const { YEARS_SEED, YEARS_FROM } = process.env
/** Days with the earlier server alone, and those that both live through. */
const [before, together] = [173, 10]

interface Kind extends Difference {
  request: string
  people: Set<number>
  times: number
  asked: string
  length: number
}

const shown = (value: unknown, most = 200) => {
  const text = value === undefined ? 'nothing' : JSON.stringify(value)
  return text.length > most ? `${text.slice(0, most)}…` : text
}

const isRandom = /^(?=.*\d)(?=.*[A-Za-z])[\w-]{12,}$/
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
    Object.entries(value).flatMap(([name, one]) =>
      one === null || one === '' ? [] : [[name, cleaned(one, newest, name)]],
    ),
  )
}
const readable = ({ code, msg, data }: Envelope, newest: number): Row => {
  if (code) return { refused: msg }
  if (!Buffer.isBuffer(data)) return cleaned({ data }, newest) as Row
  return { line: linesOf(data) }
}

const openReport = (newest: number) => {
  const kinds = new Map<string, Kind>()
  /** What the earlier server told: fields that it didn't know are no difference. */
  const fields = new Set<string>()
  const silent = new Set<string>()
  const told = new Set<string>()
  let answers = 0
  const compare: World['compare'] = ({ person, company, line, path, data }, ...both) => {
    answers++
    const request = `${line.method} ${line.path.replace('api/v1/', '')}`
    const isTold = !both[0].code && !isEmpty(both[0].data)
    ;(isTold ? told : silent).add(request)
    const [then, now] = both.map(it => readable(it, newest))
    walk(then, field => fields.add(`${request} ${field}`))
    for (const it of differences(then, now)) {
      const name = `${request} ${it.field}`
      const length = shown(it.then, 1e6).length + shown(it.now, 1e6).length
      const known = kinds.get(name) ?? { length: Infinity, people: new Set(), times: 0 }
      const asked = `${person.name} for ${company}: ${path} ${shown(data)}`
      kinds.set(name, {
        ...(length < known.length ? { ...it, length, request, asked } : (known as Kind)),
        people: known.people.add(person.id),
        times: known.times + 1,
      })
    }
  }
  const tell = () => {
    const real = [...kinds].flatMap(([name, kind]) =>
      kind.then !== undefined || fields.has(name) || name.endsWith(']') ? kind : [],
    )
    for (const { request, field, people, times, then, now, row, asked } of real.sort(
      (one, other) => one.length - other.length,
    ))
      console.log(
        `\n${request}  ${field}  ${people.size} people, ${times} times\n  then ${shown(then)}\n  now  ${shown(now)}\n  ${asked}${row ? `\n  ${shown(row)}` : ''}`,
      )
    console.log(`\n${real.length || 'No'} kinds of differences in ${answers} answers to ${told.size} requests.`)
  }
  return { compare, tell }
}

test(`what differs from ${YEARS_FROM}`, { timeout: 3_600_000 }, async () => {
  const start = process.hrtime()
  const log = (text: string) => console.log(`${process.hrtime(start)[0]} s: ${text}`)
  const { town, until } = await liveOn(everything[0][1], Number(YEARS_SEED))
  const { world } = town
  const begun = town.today()
  const afternoon = (days: number) => Date.parse(`${dayAfter(begun, days)}T14:00:00+08:00`)
  const questions = openQuestions(town)
  await until(afternoon(before))
  log('lived')
  await world.part()
  const report = openReport(world.office.store.sql.prepare<[], number>('SELECT id FROM last_id').pluck().get()!)
  world.compare = report.compare
  await questions.askAll()
  log('asked')
  await until(afternoon(before + together))
  log('lived')
  await questions.askAll()
  log('asked')
  await town.close()

  report.tell()
})
afterAll(tidyAll)
