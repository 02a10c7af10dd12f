import type { Line } from '~/model/api/service'
import { served } from '~/server/core/requests/http'
import type { Company, Town } from './town'
import type { Person, Question } from './world'

/** Of each kind so many records are looked at. */
const mostRecords = 3
/** Whoever may not see one of a kind may see another one. */
const mostTries = 3

export const isEmpty = (data: unknown): boolean =>
  !data || (data instanceof Object && !Buffer.isBuffer(data) && Object.values(data).every(isEmpty))

/** All fields with their values, as `records[].name`. */
export const walk = (value: unknown, sees: (field: string, value: unknown) => void, field = '') => {
  if (Array.isArray(value)) for (const one of value) walk(one, sees, `${field}[]`)
  else if (value instanceof Object && !Buffer.isBuffer(value))
    for (const [key, one] of Object.entries(value)) {
      const place = field ? `${field}.${key}` : key
      sees(place, one)
      walk(one, sees, place)
    }
}

/** All that can be asked without changing anything. */
export const openQuestions = (town: Town) => {
  const { world } = town
  const begun = town.today()
  /** What people wanted to know, the newest of each kind: they know which ids and words belong together. */
  const heard = new Map<string, Question[]>()
  world.hear = question => {
    const kind = `${question.line.path} ${Object.keys(question.data ?? {}).join()}`
    heard.set(kind, [question, ...(heard.get(kind) ?? [])].slice(0, mostRecords))
  }
  /** Which kinds of records a path leads to, as far as tried. */
  const leads = new Map<Line, Map<string, { isRight?: boolean; tries: number }>>()

  const kindsOfIds = () => {
    const { sql } = world.office.store
    const names = (text: string) => sql.prepare<[], string>(text).pluck().all()
    return new Map(
      names(`SELECT name FROM sqlite_master WHERE type = 'table' AND name LIKE '% records'`).flatMap(table =>
        names(`SELECT id FROM "${table}"`).map((id): [number, string] => [Number(id), table]),
      ),
    )
  }

  const askAs = async (person: Person, company: Company | undefined, kinds: Map<number, string>) => {
    const [first, last] = [`${begun} 00:00:00`, `${town.today()} 23:59:59`]
    const common = {
      ...{ startDate: first, endDate: last, startTime: first, endTime: last },
      ...{ organizationId: company?.id, pageSize: 100 },
    }
    const seen = new Map<string, Set<number>>()
    const ask = async (line: Line, id?: number) => {
      const path = line.path.replace(/\{[^}]+\}/, String(id)) + line.fixed
      const asker = { person, company: company?.id ?? null, home: company?.id ?? null }
      const { code, data } = await world.as(asker, () => world.send(line, path, line.takes && common))
      if (code) return false
      walk(data, (field, value) => {
        const kind = /id$/i.test(field) && kinds.get(Number(value))
        if (kind) seen.set(kind, (seen.get(kind) ?? new Set()).add(Number(value)))
      })
      return !isEmpty(data)
    }
    const lines = [...served().values()].flatMap(({ line, open, writes }) =>
      line.method === 'GET' && !open && !writes ? line : [],
    )
    for (const line of lines) if (!line.ids.length) await ask(line)
    for (const line of lines.filter(({ ids }) => ids.length)) {
      const known = leads.get(line) ?? new Map<string, { isRight?: boolean; tries: number }>()
      leads.set(line, known)
      for (const [kind, ids] of seen) {
        const lead = known.get(kind) ?? { tries: 0 }
        known.set(kind, lead)
        if (lead.isRight || lead.tries++ < mostTries)
          for (const id of [...ids].slice(-mostRecords)) if (await ask(line, id)) lead.isRight = true
      }
    }
  }

  return {
    async askAll() {
      const kinds = kindsOfIds()
      for (const person of town.people.filter(town.isHere))
        for (const company of [town.companiesOf(person), []].flat().slice(0, 2)) await askAs(person, company, kinds)
      for (const { line, path, data, ...asker } of [...heard.values()].flat())
        if (town.isHere(asker.person)) await world.as(asker, () => world.send(line, path, data))
    },
  }
}
