import { isDeepStrictEqual } from 'node:util'
import { unzipSync } from 'fflate'
import { afterAll, expect, test, vi } from 'vitest'
import type { Envelope } from '~/model/api/service'
import { linesOf } from '~/tests/sheet'
import { type Difference, differences } from './differences'
import { sheets } from './attendance'
import { dayAfter } from './hours'
import { liveOn } from './life'
import { openQuestions, walk } from './questions'
import { leaves } from './leaves'
import { everything } from './tellYears'
import type { Town } from './town'
import { tidyAll, type World } from './world'

const { YEARS_SEED, YEARS_FROM, YEARS_EACH } = process.env
/** Days with the earlier server alone, and those that both live through. */
const [before, together] = [173, 10]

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

const openReport = ({ companies, world }: Town) => {
  const newest = world.office.store.sql.prepare<[], number>('SELECT id FROM last_id').pluck().get()!
  const kinds = new Map<string, Kind>()
  const requests = new Set<string>()
  /** What the earlier server told: a new field is no difference. */
  const fields = new Set<string>()
  let answers = 0

  const compare: World['compare'] = ({ person, company, line, path, data }, then, now) => {
    answers++
    const request = `${line.method} ${line.path.replace('api/v1/', '')}`
    requests.add(request)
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
      const name = isWanted(title) ? `${title} ${shown([it.row, it.then, it.now], 1e6)}` : title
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

  const tell = () => {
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
      stories.set(story, [...(stories.get(story) ?? []), kind])
    }
    for (const all of stories.values()) {
      const [{ then, now, asked, row }] = all
      console.log(
        [
          '',
          ...all.map(
            ({ request, field, people, times }) => `${request}  ${field}  (${people.size} people, ${times} times)`,
          ),
          `    then  ${shown(then)}`,
          `    now   ${shown(now)}`,
          ...(row ? [`    in    ${inShort(row)}`] : []),
          `    asked by ${asked}`,
        ].join('\n'),
      )
    }
    expect(answers, 'everybody has asked').toBeGreaterThan(0)
    console.log(`\n${answers} answers to ${requests.size} requests compared: ${real.length || 'no'} differences.`)
    if (real.length && !YEARS_EACH)
      console.log(`One of each is shown: add --each ${real[0].request.split(' ')[1]} for all that are told there.`)
  }
  return { compare, tell }
}

/** People were paid by these: nothing but what names those very days may change them. */
const openPaidMonths = () => {
  const found: string[] = []
  let lines = 0
  return {
    async compare({ world, companies, places, ask, today }: Town, begun: string) {
      const { compare } = world
      for (let first = `${begun.slice(0, 7)}-01`; ;) {
        const next = `${dayAfter(first, 31).slice(0, 7)}-01`
        if (next > today()) break
        const range = { startDate: `${first} 00:00:00`, endDate: `${dayAfter(next, -1)} 23:59:59` }
        for (const company of companies) {
          world.compare = (_, ...answers) => {
            const [then, now] = answers.map(({ data }) =>
              (data ? [sheetsIn(data as Uint8Array)].flat() : []).flatMap(({ line }) =>
                line.map(cells => JSON.stringify(cells)),
              ),
            )
            const left = [...now]
            const gone = then.filter(line => {
              const at = left.indexOf(line)
              if (at >= 0) left.splice(at, 1)
              return at < 0
            })
            lines += then.length
            const changed = Math.max(gone.length, left.length)
            if (changed) found.push(`    ${first.slice(0, 7)}, ${company.name}: ${changed} of ${then.length} lines`)
          }
          const userIds = places.filter(place => place.company === company).map(({ person }) => person.id)
          const asked = { ...range, organizationId: company.id, userIds, result: 1 }
          await ask(company.boss, () => sheets.team(asked), company)
        }
        first = next
      }
      world.compare = compare
    },
    tell() {
      expect(lines, 'somebody has worked').toBeGreaterThan(0)
      console.log(
        `\nAttendance sheets of closed months, ${lines} lines: ${found.length ? 'these differ' : 'none differs'}`,
      )
      if (found.length) console.log(found.join('\n'))
    },
  }
}

test(`what differs from ${YEARS_FROM}`, { timeout: 3_600_000 }, async () => {
  // Offices greet whoever starts them.
  const greetings = vi.spyOn(console, 'log').mockImplementation(() => {})
  const { town, until } = await liveOn([...everything[0][1], leaves], Number(YEARS_SEED))
  const { world } = town
  const begun = town.today()
  const afternoon = (days: number) => Date.parse(`${dayAfter(begun, days)}T14:00:00+08:00`)
  const questions = openQuestions(town)
  await until(afternoon(before))
  await world.part()
  const report = openReport(town)
  world.compare = report.compare
  await questions.askAll()
  await until(afternoon(before + together))
  await questions.askAll()
  const paid = openPaidMonths()
  await paid.compare(town, begun)
  await town.close()
  greetings.mockRestore()
  paid.tell()
  report.tell()
})
afterAll(tidyAll)
