import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import type { output, ZodType } from 'zod'
import type { Envelope, Line } from '~/model/api/service'
import { mergeChanges } from '~/model/rules/mergeChanges'
import type { Office } from '../office'
import { sendCompressed } from './compressedAnswers'
import { versionOf } from '../data/derivedCache'
import type { Stored } from '../data/records'
import { codes, Refusal, refuse } from '../refusal'
import type { Session } from './sessions'
import { type Account, superAdmin } from '../people/staff'

/** Texts; an absent, empty, "null" or "undefined" value is undefined. */
type Texts = Record<string, string | undefined>

/** What a handler knows of its request. */
export interface Asked<Body = unknown, Query = Texts> {
  params: Record<string, string>
  query: Query
  body: Body
  user: Stored<Account>
  session: Session
  token: string
  /** The organization that the request is for: only ever one that the user belongs to. */
  organizationId: number | undefined
  /** The user's roles in that organization. */
  roles: string[]
  /** Refuses everybody who holds none of the roles. */
  needs(...roles: string[]): void
  /** The organization, refused when there is none or a foreign one was named. */
  here(): number
  /** The same for an organization named in the body or the path. */
  belongs(organizationId: unknown): number
  /**
   * What the form really changes of a record as it stands now: colleagues' work stays. Refused where somebody else has
   * changed the same field; then the form is told how it stands, by `shown` where it reads more of it than it sends.
   * Phones that don't say what they opened change all.
   */
  changes(stands: object, shown?: () => object): Partial<Body>
  address: string
}

export class Done {
  constructor(
    readonly msg: string,
    readonly data: unknown = null,
  ) {}
}
/** A reply with a text of its own for the user. */
export const done = (msg: string, data?: unknown) => new Done(msg, data)

class Sheet {
  constructor(
    readonly name: string,
    readonly bytes: Uint8Array,
  ) {}
}
/** A reply that the phone keeps as a file. */
export const file = (name: string, bytes: Uint8Array) => new Sheet(name, bytes)

type Run<Body, Query = Texts> = (asked: Asked<Body, Query>) => unknown

interface Ways {
  /** Answers without a session. */
  open?: boolean
  /** A GET that changes something. */
  writes?: boolean
  /** Waits for something: runs outside a transaction and wraps its own writes in `office.atomic`. */
  slow?: boolean
  /** Answers what must not stay on a phone after its user has left. */
  secret?: boolean
  /** Only who holds one of these in the organization that the request is for. */
  role?: string | string[]
}

interface Handler extends Ways {
  body?: ZodType
  run: Run<unknown>
}
/** Its body is known to its schema alone. */
type Checked = Ways & { body: ZodType; run: object }

/** A handler whose body must fit a schema before anything happens. */
export const checked = <Body>(body: ZodType<Body>, run: Run<Body>, ways: Ways = {}): Checked => ({
  ...ways,
  body,
  run,
})

type Api = Record<string, { line: Line }>

type Schemas = Record<string, ZodType>
/** A query keeps the texts by which lists are paged beside what its schema reads. */
type Paged = { page?: string; pageNumber?: string; pageSize?: string }
type RunOf<R, Schema> = Schema extends ZodType
  ? R extends { described?: { more: ['query', ...unknown[]] } }
    ? Run<unknown, output<Schema> & Paged>
    : Run<output<Schema>>
  : Run<unknown>
type Handlers<A, Bodies = object> = {
  [Name in keyof A]?:
    | RunOf<A[Name], Name extends keyof Bodies ? Bodies[Name] : undefined>
    | (Ways & { run: RunOf<A[Name], Name extends keyof Bodies ? Bodies[Name] : undefined> })
    | Checked
}

const present = (query: Record<string, unknown>) => {
  const found: Record<string, string | undefined> = {}
  for (const key of Object.keys(query)) {
    const given = query[key]
    const value = String(Array.isArray(given) ? given.at(-1) : (given ?? ''))
    found[key] = value === '' || value === 'null' || value === 'undefined' ? undefined : value
  }
  return found
}

export const bearer = (request: Pick<FastifyRequest, 'headers'>) =>
  /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1] ?? ''

interface Standing {
  version: number | undefined
  named: number | undefined
  user: Stored<Account>
  organizationId: number | undefined
  roles: string[]
}
const standings = new WeakMap<Session, Standing>()

/** Who a session's user is in an organization; worked out anew when anybody's account or place has changed. */
const standing = ({ staff }: Office, session: Session, named: number | undefined): Standing => {
  const version = versionOf(staff.accounts, staff.memberships)
  const known = standings.get(session)
  if (known && known.version === version && known.named === named) return known
  const user = staff.accounts.get(session.userId) ?? refuse('登录过期，请重新登录', codes.ended)
  if (user.state === 'disabled') refuse('账号已被禁用', codes.disabled)
  const places = staff.memberships.find({ userId: user.id })
  const isEverywhere = staff.rolesOf(user.id, undefined, places).includes(superAdmin)
  const worksFor = (id: number | null | undefined) => isEverywhere || places.some(place => place.organizationId === id)
  // Whoever has left one of their companies would find every page of it empty.
  if (session.organizationId && !worksFor(session.organizationId)) refuse('您已离职请重新登录', codes.left)
  const organizationId = worksFor(named) ? named : undefined
  const found = { version, named, user, organizationId, roles: staff.rolesOf(user.id, organizationId, places) }
  if (version !== undefined) standings.set(session, found)
  return found
}

const little = 65_536
const much = 2 * 1024 * 1024

export const sessionOf = (office: Office, request: FastifyRequest) =>
  office.sessions.find(bearer(request)) ?? refuse('登录过期，请重新登录', codes.ended)

/** Before its body is read: what is large holds everybody up, and an account without a company is free. */
const admit = (office: Office, request: FastifyRequest, ways: Ways) => {
  const { userId } = sessionOf(office, request)
  const { 'content-length': length = 0, 'transfer-encoding': isOpenEnded } = request.headers
  if ((isOpenEnded || Number(length) > little) && office.files.isStranger(userId)) refuse('提交的内容过大')
  if (ways.role) enter(office, request, ways)
}

/** Who asks, for what organization, with what rights; refused when the session or the membership has ended. */
export const whoAsks = (office: Office, request: FastifyRequest) => {
  const token = bearer(request)
  const session = sessionOf(office, request)
  office.accountLimits.needs(session.userId, 'busy')
  office.knownNetworks.works(session.userId, request.ip)
  const query = present(request.query as Record<string, unknown>)
  const header = present({ id: request.headers.id }).id
  const named = Number(header ?? query.organizationId ?? session.organizationId) || undefined
  const { user, organizationId, roles } = standing(office, session, named)
  const isMember = (id: number) =>
    !!office.staff.membership(user.id, id) || office.staff.rolesOf(user.id).includes(superAdmin)
  const belongs = (id: unknown) => (isMember(Number(id)) ? Number(id) : refuse('您不属于该组织机构', codes.noRight))
  return {
    token,
    session,
    user,
    query,
    organizationId,
    roles,
    needs(...wanted: string[]) {
      if (!wanted.some(role => roles.includes(role))) refuse('权限不足', codes.noRight)
    },
    belongs,
    here: () => (named ? belongs(named) : refuse('请先选择组织机构')),
  }
}

const enter = (office: Office, request: FastifyRequest, { role }: Ways) => {
  const asked = whoAsks(office, request)
  if (role) asked.needs(...[role].flat())
  return asked
}

/** What a schema refuses, for the user. */
export const explain = (error: { issues: { path: PropertyKey[]; message: string }[] }) => {
  const { path, message } = error.issues[0]
  // Schemas give their own Chinese texts; zod's English ones say nothing to the user.
  return /[\u4e00-\u9fff]/.test(message) ? message : `提交的内容有误：${path.join('.') || '格式'}`
}

const answer = (result: unknown, line: Line): Envelope => {
  if (result instanceof Done) return { code: 0, msg: result.msg, data: result.data }
  return { code: 0, msg: line.method === 'GET' ? '' : '操作成功', data: result ?? null }
}

const texts = new WeakMap<object, string>()
/** A record that nobody can change any more is written once. */
const write = (record: unknown) => {
  if (!(record instanceof Object) || !Object.isFrozen(record)) return JSON.stringify(record ?? null)
  const text = texts.get(record) ?? JSON.stringify(record)
  texts.set(record, text)
  return text
}
/** What the form said when it was opened, read as what it says now; a field that was left out, or would be refused today, is as good as unsaid. */
const openedBy = (schema: ZodType, said: object, sent: object, refused: unknown[] = []): object | undefined => {
  const odd = [...refused, ...Object.keys(said).filter(key => !(key in sent))]
  const pick = (record: object) => Object.fromEntries(Object.entries(record).filter(([key]) => !odd.includes(key)))
  const { data, error } = schema.safeParse({ ...said, ...pick(sent) })
  if (!error) return odd.length ? pick(data as object) : (data as object)
  return refused.length
    ? undefined
    : openedBy(
        schema,
        said,
        sent,
        error.issues.map(({ path }) => path[0]),
      )
}
/** `made`: what the same press has changed before, when its answer was lost. That is no colleague's work. */
const changesFor =
  (asked: Asked, sent: object | undefined, said: object, schema: ZodType | undefined, made: object) =>
  (stands: object, shown?: () => object) => {
    const body = asked.body as Record<string, unknown>
    const opened = sent && schema ? openedBy(schema, said, sent) : sent
    if (!opened) return body
    const { changes, clashes } = mergeChanges(stands, body, { ...opened, ...made })
    if (!clashes.length) {
      Object.assign(made, Object.fromEntries(Object.keys(changes).map(key => [key, body[key]])))
      return changes
    }
    const now =
      shown?.() ?? Object.fromEntries(Object.keys(body).map(key => [key, (stands as Record<string, unknown>)[key]]))
    throw new Refusal('内容已被他人修改，请核对后提交', codes.changed, { clashes, now })
  }

const toText = (reply: Envelope) => {
  const { records, total, ...more } = (reply.data ?? {}) as { records?: unknown[]; total?: number }
  if (!Array.isArray(records) || typeof total !== 'number' || Object.keys(more).length) return JSON.stringify(reply)
  return `{"code":${reply.code},"msg":${JSON.stringify(reply.msg)},"data":{"records":[${records.map(write).join()}],"total":${total}}}`
}

export const failure = (error: unknown, request: FastifyRequest): Envelope => {
  if (error instanceof Refusal) return { code: error.code, msg: error.message, data: error.data }
  const { statusCode: status, code } = error as { statusCode?: number; code?: string }
  if (status === 413) return { code: 1000, msg: '提交的内容过大', data: null }
  if (status && status < 500) return { code: 400, msg: '参数不正确！', data: null }
  // Phones hang up at any time. The path without its query: that may hold phone numbers.
  if (code !== 'ECONNRESET') console.error(request.method, request.url.split('?')[0], error)
  if (code === 'ENOSPC' || code === 'SQLITE_FULL')
    return { code: codes.noRoom, msg: '服务器存储空间不足，请联系管理员', data: null }
  return { code: 500, msg: '服务器内部错误！', data: null }
}

const door = (line: Line) => `${line.method} ${line.path.split('?')[0].replace(/\{[^}]+\}/g, '{}')}`
interface Door extends Pick<Handler, 'body' | 'open' | 'role'> {
  line: Line
}
const doors = new Map<string, Door>()
/** Has the line a handler? Some stand in two service objects. */
export const isServed = (line: Line) => doors.has(door(line))
/** All that can be asked, by whom, with the schemas that check it. */
export const served = (): ReadonlyMap<string, Door> => doors

const repeatable = 1000
/** What was answered to strangers, such as the token of a login whose answer was lost: it is never written down. */
const logins = new Map<string, unknown>()
const doOnce = (press: string, run: () => unknown) => {
  if (logins.has(press)) return logins.get(press)
  const result = run()
  logins.set(press, result)
  if (logins.size > repeatable) logins.delete(logins.keys().next().value!)
  // Whatever failed may be tried again.
  if (result instanceof Promise) result.catch(() => logins.delete(press))
  return result
}

interface Serve {
  <A, Bodies extends Schemas>(api: A, bodies: Bodies, handlers: Handlers<A, Bodies>): void
  <A>(api: A, handlers: Handlers<A>): void
}

/** Binds handlers to the lines of a service object; schemas check what they are sent. */
export const server = (app: FastifyInstance, office: Office) => ({
  serve: ((api: object, first: object, second?: object) => {
    const [schemas, handlers] = second ? [first as Schemas, second] : [{}, first]
    for (const [name, way] of Object.entries(handlers)) {
      const { line } = (api as unknown as Api)[name]
      const handler = {
        body: (schemas as Schemas)[name],
        ...(typeof way === 'function' ? { run: way } : (way as object)),
      } as Handler
      doors.set(door(line), { line, ...handler })
      app.route({
        method: line.method,
        url: `/${line.path
          .split('?')[0]
          .replaceAll(':', '::')
          .replace(/\{\.?(\w+)\}/g, ':$1')}`,
        // Strangers send little, and nothing that is read before they are known.
        bodyLimit: handler.open ? little : much,
        onRequest:
          handler.open || line.method === 'GET' ? [] : (request, _, next) => next(void admit(office, request, handler)),
        handler(request: FastifyRequest, reply: FastifyReply) {
          const asked = (
            handler.open
              ? { query: present(request.query as Record<string, unknown>) }
              : enter(office, request, handler)
          ) as Asked
          asked.params = request.params as Record<string, string>
          const { opened: form, ...said } = (request.body ?? {}) as { opened?: unknown }
          const opened = form instanceof Object && !Array.isArray(form) ? form : undefined
          const body = form ? said : request.body
          asked.body = body
          asked.address = request.ip
          if (handler.body) {
            const isQuery = line.takes === 'query'
            const read = handler.body.safeParse((isQuery ? asked.query : body) ?? {})
            if (!read.success) return refuse(explain(read.error))
            if (isQuery) asked.query = { ...asked.query, ...(read.data as Texts) }
            else asked.body = read.data
          }
          const send = (result: unknown) => {
            if (result instanceof Sheet)
              return reply
                .header('content-disposition', `attachment; filename*=UTF-8''${encodeURIComponent(result.name)}`)
                .type('application/octet-stream')
                .send(Buffer.from(result.bytes))
            return sendCompressed(request, reply, result, () => toText(answer(result, line)), handler.secret)
          }
          const once = line.method === 'GET' ? '' : String(request.headers.once ?? '').slice(0, 100)
          const press = once && !handler.open ? `${asked.user.id} ${once}` : ''
          const before = press ? office.repeatedRequests.answerTo(press, request.body) : undefined
          if (before?.isSame)
            return reply.type('application/json; charset=utf-8').header('cache-control', 'no-store').send(before.answer)
          // Something new was made of what stood there then; a change is simply made once more.
          if (before && line.method === 'POST') refuse('上次的内容已提交成功，如需再提交修改后的内容，请重新点击提交')
          const made = { ...before?.changes }
          asked.changes = changesFor(asked, opened, said, handler.body, made)
          const write = () => {
            const result = handler.run(asked)
            if (press && !(result instanceof Sheet) && !(result instanceof Promise))
              office.repeatedRequests.keep(press, request.body, toText(answer(result, line)), made)
            return result
          }
          const run = () =>
            handler.slow || (line.method === 'GET' && !handler.writes) ? handler.run(asked) : office.atomic(write)
          const result = once && handler.open ? doOnce(once, run) : run()
          // Most answers are ready at once: a promise would only delay them.
          return result instanceof Promise ? result.then(send) : send(result)
        },
      })
    }
  }) as Serve,
})
