import type { ChildProcess } from 'node:child_process'
import { Agent, request } from 'node:http'
import Database from 'better-sqlite3'
import { queryText } from '~/model/rules/queryText'
import { served } from '~/server/core/requests/http'
import type { Held, Order } from './office'
import { bodies, fields, firstNewcomer, leaver as leaverNumber, senders, subjects } from './sent'
import { fieldsOf, type Known, largest, usual } from './values'

export interface Stored extends Record<string, unknown> {
  id: number
  userId?: number
}
interface Asker {
  userId: number
  token: string
}
interface Envelope {
  code: number
  msg: string
}
export interface Measured extends Held {
  what: string
}

/** An order for the office's process, and what it answers. */
export const tell = <T>(office: ChildProcess, order: Order) =>
  new Promise<T>(resolve => {
    office.once('message', resolve as (found: unknown) => void)
    office.send(order)
  })

const agent = new Agent({ keepAlive: true, maxSockets: 4 })
export const send = (
  port: number,
  method: string,
  path: string,
  headers: Record<string, string>,
  body?: string,
  by = agent,
) =>
  new Promise<Envelope>(resolve => {
    const length =
      body === undefined ? {} : { 'content-type': 'application/json', 'content-length': Buffer.byteLength(body) }
    const asked = request(
      { port, method, path, agent: by, headers: { 'accept-encoding': 'gzip', ...headers, ...length } },
      reply => {
        let text = ''
        // Of a long answer only the beginning says something, and of one that comes packed, as phones ask for it, its status.
        reply.setEncoding('utf8').on('data', part => void (text.length < 10_000 && (text += part)))
        reply.on('end', () =>
          resolve({
            code: Number(/^\{"code":(-?\d+)/.exec(text)?.[1] ?? (reply.statusCode === 200 ? 0 : reply.statusCode)),
            msg: /"msg":"([^"]*)/.exec(text)?.[1] ?? '',
          }),
        )
      },
    )
    // The office hangs up on what is too large.
    asked.on('error', ({ message }) => resolve({ code: 413, msg: message }))
    asked.end(body)
  })

/** A record may lack what a page would show of it. */
const madeOf = (make: () => unknown) => {
  try {
    return make()
  } catch {
    return undefined
  }
}

/** As long as the office takes them. */
const longestAddress = 240_000
const longestBody = 2_000_000
/** Whom a record names in its lists, such as who is invited, walks or repairs. */
const namedIn = (record: object = {}) =>
  Object.values(record).flatMap((list: unknown) => {
    const [first] = Array.isArray(list) ? (list as unknown[]) : []
    const id = typeof first === 'number' ? first : (first as { userId?: unknown } | undefined)?.userId
    return typeof id === 'number' ? id : []
  })

/** So many senders and records are tried until a request is answered as its page wants it. */
const patience = 60

export const openAsker = (office: ChildProcess, port: number, file: string, company: number) => {
  const sql = new Database(file, { readonly: true })
  const all = <T = Stored>(text: string, ...given: unknown[]) => sql.prepare(text).all(...given) as T[]
  const isThere = (table: string) => !!all(`SELECT 1 FROM sqlite_master WHERE name = ?`, table).length
  const read = ({ id, data }: { id: number; data: string }): Stored => ({ ...(JSON.parse(data) as object), id })

  const people = all<{ userId: number }>(
    `SELECT a.id userId FROM "membership records" m JOIN "account records" a ON a.id = m.data ->> 'userId' WHERE m.data ->> 'organizationId' = ? AND a.data ->> 'state' = 'active' ORDER BY m.id`,
    company,
  ).map(({ userId }) => userId)
  const [boss, admin, free, leaver] = ['13800000001', '13800000007', '13800000009', `${leaverNumber}`].map(
    mobile => all<{ id: number }>(`SELECT id FROM "account records" WHERE data ->> 'mobile' = ?`, mobile)[0].id,
  )

  const here = new Set(people)
  /** Nobody has asked to check their names yet. */
  const newcomers = () =>
    all<{ id: number }>(
      `SELECT id FROM "account records" WHERE data ->> 'mobile' BETWEEN ? AND ? AND data ->> 'isRealName' = 0 AND id NOT IN (SELECT data ->> 'userId' FROM "real name records")`,
      `${firstNewcomer}`,
      `${firstNewcomer + 99}`,
    ).map(({ id }) => id)
  const samples = new Map<string, Stored[]>()
  /** Some of the oldest, who belong to those that manage, and some of the newest, each state among them. */
  const some = (kind: string): Stored[] => {
    if (samples.has(kind)) return samples.get(kind)!
    const ends = (table: string) =>
      `SELECT * FROM (SELECT * FROM ${table} ORDER BY id LIMIT 400) UNION SELECT * FROM (SELECT * FROM ${table} ORDER BY id DESC LIMIT 400)`
    const notices = `SELECT n.id, n.userId FROM notice n JOIN notice_text t ON t.id = n.text`
    const found =
      kind === 'notice'
        ? all(`${notices} WHERE n.userId = ? LIMIT 5`, boss)
        : kind === 'request notice'
          ? all(`${notices} WHERE t.linkId IN (SELECT id FROM "request records") ORDER BY n.id DESC LIMIT 40`)
          : kind === 'punch'
            ? all(`${ends('punch')}`)
            : isThere(`${kind} records`)
              ? all<{ id: number; data: string }>(ends(`"${kind} records"`)).map(read)
              : []
    const states = new Map<unknown, Stored[]>()
    for (const record of found.filter(
      ({ organizationId = company }) => organizationId === company || kind === 'organization',
    )) {
      const state = `${record.what} ${record.status} ${record.isRelease} ${record.partyBuildingType} ${(record.steps as unknown[] | undefined)?.length}`
      states.set(state, [...(states.get(state) ?? []), record])
    }
    // The newest, the oldest, the next to them.
    const mixed = Array.from({ length: 12 }, (_, at) =>
      [...states.values()].flatMap(list =>
        at < list.length ? [list.at(at % 2 ? Math.floor(at / 2) : -1 - at / 2)!] : [],
      ),
    ).flat()
    samples.set(kind, mixed)
    return mixed
  }

  const askers = new Map<number, Asker>()
  const login = async (userId: number) => {
    const known = askers.get(userId)
    if (known) return known
    const organizationId = here.has(userId) ? company : null
    const [{ token }] = await tell<{ token: string }[]>(office, { open: [{ userId, organizationId }] })
    askers.set(userId, { userId, token })
    return askers.get(userId)!
  }

  const measured: Measured[] = []
  const ask = async (what: string, method: string, path: string, { token }: Asker, body?: string) => {
    const reply = await send(port, method, path, { authorization: `Bearer ${token}`, id: String(company) }, body)
    for (const held of await tell<Held[]>(office, { held: true })) measured.push({ what, ...held })
    return reply
  }

  const related = (kind: string, field: string, value: unknown) =>
    all<{ id: number; data: string }>(
      `SELECT * FROM "${kind} records" WHERE data ->> '${field}' = ? LIMIT 200`,
      value,
    ).map(read)
  const own = (userId: number, kind: string) => related(kind, 'userId', userId).filter(({ secret }) => !secret)
  const of = (userId: number, kind: string) => own(userId, kind).map(({ id }) => id)
  const ownersOf = (kind: string) =>
    all<{ userId: number }>(
      `SELECT DISTINCT data ->> 'userId' userId FROM "${kind} records" WHERE data ->> 'organizationId' = ?`,
      company,
    )
      .map(({ userId }) => userId)
      .filter(userId => here.has(userId))
  const get = (kind: string, id: unknown) =>
    all<{ id: number; data: string }>(`SELECT * FROM "${kind} records" WHERE id = ?`, id ?? 0).map(read)[0]
  const it = { company, boss, free, leaver, newcomers, people, get, some, of, own, related, ownersOf }
  const knownOf =
    (record: Stored | undefined, userId: number, door: string): Known =>
    (name, at) => {
      const own = bodies[door]?.({ ...it, record, userId }) as Record<string, unknown> | undefined
      if (!name) return []
      const given = fields[name]?.({ ...it, record, userId, at })
      return [own?.[name], ...(Array.isArray(given) ? [given, ...given] : [given]), record?.[name]]
    }

  /** What a request is about, and where it goes for one of these. */
  const aim = (door: string) => {
    const { line, body } = served().get(door)!
    const template = line.path.replace('api/v1/', '')
    const [, kind = '', within] =
      subjects
        .filter(([start]) => template.startsWith(start) || `${line.method} ${template}`.startsWith(start))
        .sort(([one], [other]) => other.length - one.length)[0] ?? []
    const address = (record: Stored | undefined, userId: number) => {
      const inner = within ? (record?.[within] as Stored[] | undefined)?.at(-1) : undefined
      if (within && !inner && line.ids.length) return undefined
      const ids = line.ids.map(name =>
        encodeURIComponent(
          String(
            (name !== 'id' && name !== '.id' && fields[name]?.({ ...it, record, userId, at: 0 })) ||
              (inner ?? record)?.id,
          ),
        ),
      )
      return `/${line.path.replace(/\{[^}]+\}/g, () => ids.shift()!)}${line.fixed}`
    }
    return { line, body, kind, path: door.replace('api/v1/', ''), address }
  }
  const asQuery = (address: string, values: object) =>
    `${address}${address.includes('?') ? '&' : '?'}${queryText(values)}`

  /** People by thousands where a list may be, else one of what the field holds. */
  const most = [10_000, 5000, 1000, 500, 200, 100, 50, 20, 9, 5].map(count => people.slice(0, count))
  const uploaded = of(boss, 'attachment').map(id => ({ annexId: id, id }))
  const many: Known = (name, at) => {
    if (/^(start|from)/.test(name)) return ['2000-01-01 00:00:00']
    if (/^(end|to)/.test(name)) return ['2099-12-31 23:59:59']
    const given = fields[name]?.({ ...it, userId: boss, at })
    return [
      ...(name ? most : []),
      ...(Array.isArray(given) ? [] : [given]),
      ...(name ? [uploaded, uploaded.slice(0, 9)] : []),
    ]
  }

  return {
    measured,
    people,
    /** Sends a request as its page does, and tells why it wasn't answered so. */
    async usual(door: string): Promise<string> {
      const { line, body, kind, path, address } = aim(door)
      const records = some(kind)
      const refusals = new Set(records.length || !line.ids.length ? [] : [`no ${kind || path}`])
      let tries = 0
      for (const record of records.length ? records : [undefined]) {
        const steps = (record?.steps ?? []) as { userId: number; time?: string }[]
        const who = [
          senders[path]?.(it),
          boss,
          record?.userId,
          steps.find(({ time }) => !time)?.userId,
          record?.ownerId as number,
          ...[record, get('pm project', record?.pmProjectId)].flatMap(namedIn).filter(id => here.has(id)),
          admin,
        ]
        for (const userId of new Set(who)) {
          if (!userId || ++tries > patience) continue
          const made = madeOf(() => {
            const own = bodies[path]?.({ ...it, record, userId }) ?? {}
            const given = body && !Array.isArray(own) ? usual(body, knownOf(record, userId, path)) : own
            return Array.isArray(given) ? given : { ...own, ...(given as object) }
          })
          const to = address(record, userId)
          if (!made || !to) continue
          const whole =
            line.takes === 'query'
              ? asQuery(to, { pageNumber: 1, page: 1, pageSize: 10, projectId: 1, organizationId: company, ...made })
              : to
          const reply = await ask(
            door,
            line.method,
            whole,
            await login(userId),
            line.takes === 'body' ? JSON.stringify(made) : undefined,
          )
          // Somebody has logged out, or the office has logged them out.
          if (reply.code === 10013) askers.delete(userId)
          if (!reply.code) return ''
          refusals.add(`${reply.code} ${reply.msg}`)
        }
      }
      return [...refusals].join(', ')
    },

    /** The worst that may come: all there is since ever, the longest lists, texts within texts, and nothing right in it. */
    async worst(door: string) {
      const { line, body, kind, address } = aim(door)
      const to = address(some(kind)[0], boss)
      if (!to || !line.takes) return
      const send = async (path: string, text?: string) =>
        void (await ask(`${door} at its worst`, line.method, path, await login(boss), text))
      if (line.takes === 'query') {
        const ever = {
          pageNumber: 1,
          page: 1,
          pageSize: -1,
          organizationId: company,
          ...Object.fromEntries(
            (body ? fieldsOf(body) : []).flatMap(name => (/^(start|end)/.test(name) ? [[name, many(name, 0)[0]]] : [])),
          ),
        }
        await send(asQuery(to, ever))
        if (body)
          await send(
            asQuery(to, {
              ...ever,
              ...(largest(body, many, longestAddress, made => queryText(made as object)) as object),
            }),
          )
        return
      }
      if (!body) return
      await send(to, JSON.stringify(largest(body, many, longestBody)))
      const names = fieldsOf(body)
      if (!names.length) return
      const share = Math.floor(longestBody / names.length)
      for (const wrong of ['['.repeat(share), Array.from({ length: Math.floor(share / 3) }, () => ({}))])
        await send(to, JSON.stringify(Object.fromEntries(names.map(name => [name, wrong]))))
    },
    boss,
    free,
    forget: () => samples.clear(),
    close: () => sql.close(),
  }
}
