import type { Line } from '~/model/api/service'
import { served } from '~/server/core/requests/http'
import type { Company, Town } from './town'
import type { Person, Question } from './world'

const mostAskers = 40
/** Of each kind so many records are looked at. */
const mostRecords = 3
/** Whoever may not see one of a kind may see another one. */
const mostTries = 2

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
  /** What people wanted to know, the newest of each kind: they know which words belong together. */
  const heard = new Map<string, Question[]>()
  world.hear = question => {
    const kind = `${question.line.path} ${Object.keys(question.data ?? {}).join()}`
    heard.set(kind, [question, ...(heard.get(kind) ?? [])].slice(0, mostRecords))
  }
  /** Which kinds of records a path leads to, as far as tried. */
  const leads = new Map<string, { isRight?: boolean; tries: number }>()

  /** Known once today's server has been opened. */
  const linesToAsk = () =>
    [...served().values()].flatMap(({ line, open, writes }) => (line.method === 'GET' && !open && !writes ? line : []))
  const kindsOfIds = () => {
    const { sql } = world.office.store
    const names = (text: string) => sql.prepare<[], string>(text).pluck().all()
    return new Map(
      names(
        `SELECT name FROM sqlite_master WHERE type = 'table' AND (name LIKE '% records' OR name = 'punch')`,
      ).flatMap(table => names(`SELECT id FROM "${table}"`).map((id): [number, string] => [Number(id), table])),
    )
  }

  const askAs = async (person: Person, company: Company, kinds: Map<number, string>) => {
    const [first, last] = [`${begun} 00:00:00`, `${town.today()} 23:59:59`]
    const common = {
      ...{ startDate: first, endDate: last, startTime: first, endTime: last },
      ...{ organizationId: company.id, pageSize: 100 },
    }
    /** By the kinds of their records, and by the names of their fields. */
    const [ids, values] = [new Map<string, Set<number>>(), new Map<string, unknown>()]
    const ask = async (line: Line, id?: number, more: object = {}) => {
      const path = line.path.replace(/\{[^}]+\}/, String(id)) + line.fixed
      const answer = await world.as({ person, company: company.id, home: company.id }, () =>
        world.send(line, path, line.takes && { ...common, ...more }),
      )
      walk(answer.data, (field, value) => {
        const key = field.split('.').at(-1)!
        if (value && !(value instanceof Object)) values.set(key, value)
        const kind = /id$/i.test(key) && kinds.get(Number(value))
        if (kind) ids.set(kind, (ids.get(kind) ?? new Set()).add(Number(value)))
      })
      return answer
    }
    const valueOf = (name: string) =>
      values.get(name) ??
      [...ids]
        .find(([kind]) => kind.toLowerCase().includes(name.replace(/Ids?$/, '').toLowerCase()))?.[1]
        .values()
        .next().value

    const lines = linesToAsk()
    const unanswered: [Line, string][] = []
    for (const line of lines.filter(({ ids }) => !ids.length)) {
      const { code, msg } = await ask(line)
      if (code && line.takes && !msg.startsWith('权限不足')) unanswered.push([line, msg])
    }
    const people = town.places.filter(place => place.company === company).map(it => it.person.id)
    for (const [line, refusal] of unanswered) {
      const more: Record<string, unknown> = {
        applicationId: valueOf('applicationId'),
        ...{ userIds: people, reportUserIds: people },
      }
      // The office says what it misses.
      for (let msg = refusal, tries = 0; msg && tries < 3; tries++) {
        const [, name] = /（(\w+)）$/.exec(msg) ?? []
        if (name) more[name] = valueOf(name)
        ;({ msg } = await ask(line, undefined, more))
      }
    }
    for (const line of lines.filter(({ ids }) => ids.length))
      for (const [kind, own] of ids) {
        const name = `${line.path} ${kind}`
        const lead = leads.get(name) ?? { tries: 0 }
        leads.set(name, lead)
        if (!lead.isRight && lead.tries++ >= mostTries) continue
        for (const id of [...own].slice(-mostRecords)) {
          const { code, data } = await ask(line, id)
          if (!code && !isEmpty(data)) lead.isRight = true
        }
      }
  }

  return {
    async askAll() {
      const kinds = kindsOfIds()
      for (const boss of town.bosses) await askAs(boss, town.ledBy(boss), kinds)
      const others = town.places.filter(
        ({ person, company }) =>
          person !== company.boss && town.isHere(person) && town.companiesOf(person).includes(company),
      )
      const apart = Math.max(1, others.length / (mostAskers - town.bosses.length))
      for (const [at, { person, company }] of others.entries()) if (at % apart < 1) await askAs(person, company, kinds)
      const paths = new Set(linesToAsk().map(({ path }) => path))
      for (const { line, path, data, ...asker } of [...heard.values()].flat())
        if (paths.has(line.path) && town.isHere(asker.person)) await world.as(asker, () => world.send(line, path, data))
    },
  }
}
