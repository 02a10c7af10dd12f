import { isDeepStrictEqual } from 'node:util'
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import type { output, ZodType } from 'zod'
import type { Line } from '~/model/api/service'
import type { Office } from '../office'
import { codes, refuse } from '../refusal'
import { changesBy } from './formChanges'
import { explain, replyText, sendReply, whenMade } from './replies'
import { type Asker, type Doorway, type Texts, textsOf, whoAsks } from './whoAsks'

/** What a handler knows of its request. */
export interface Asked<Body = unknown, Query = Texts> extends Asker {
  params: Record<string, string>
  query: Query
  body: Body
  /**
   * What the form really changes of a record as it stands now: colleagues' work stays. Refused where somebody else has
   * changed the same field; then the form is told how it stands, by `shown` where it reads more of it than it sends.
   * Phones that don't say what they opened change all.
   */
  changes(stands: object, shown?: () => object): Partial<Body>
  address: string
}

declare module 'fastify' {
  interface FastifyContextConfig {
    always?: boolean
  }
}

type Run<Body, Query = Texts> = (asked: Asked<Body, Query>) => unknown

interface Ways extends Doorway {
  /** Answers without a session. */
  open?: boolean
  /** A GET that changes something. */
  writes?: boolean
  /** Waits for something: runs outside a transaction and wraps its own writes in `office.atomic`. */
  slow?: boolean
  /** A POST that makes nothing new: sent twice, it stands as it was sent last. */
  sets?: boolean
  /** Answers what must not stay on a phone after its user has left. */
  secret?: boolean
  /** See below. */
  always?: boolean
  /** Bytes of its body, where more comes than strangers usually send. */
  most?: number
}

/** Answers also whoever has sent too much today. */
export const always = <Run>(run: Run) => ({ always: true, run })

interface Handler extends Ways {
  body?: ZodType
  run: Run<unknown>
}

type Api = Record<string, { line: Line }>

type Schemas = Record<string, ZodType>
/** A query keeps the texts by which lists are paged beside what its schema reads. */
type Paged = { page?: string; pageNumber?: string; pageSize?: string }
type RunOf<R, Schema> = Schema extends ZodType
  ? R extends { described?: { more: ['query', ...unknown[]] } }
    ? Run<unknown, output<Schema> & Paged>
    : Run<output<Schema>>
  : R extends { described?: { more: ['body', ...unknown[]] } }
    ? 'needs a schema in model/bodies'
    : Run<unknown>
type Handlers<A, Bodies = object> = {
  [Name in keyof A]?:
    | RunOf<A[Name], Name extends keyof Bodies ? Bodies[Name] : undefined>
    | (Ways & { run: RunOf<A[Name], Name extends keyof Bodies ? Bodies[Name] : undefined> })
}

const mostOfBody = 2 * 1024 * 1024
/** So much strangers send at once. */
const mostOfStrangers = 65_536
/** In letters, of what colleagues find in their lists. A body names thousands of people in few of them. */
const longestForm = 200_000
const lettersOf = (value: unknown): number => {
  if (typeof value === 'string') return value.length
  return value instanceof Object ? Object.values(value).reduce<number>((sum, one) => sum + lettersOf(one), 0) : 0
}

const door = (line: Line) => `${line.method} ${line.path.split('?')[0].replace(/\{[^}]+\}/g, '{}')}`
interface Door extends Pick<Handler, 'body' | 'open' | 'anybody' | 'role' | 'writes'> {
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

/** What takes long is asked again by a phone that took its line for dead: it gets the answer that is on its way, not one behind it. */
const underWay = new Map<string, { request: FastifyRequest; answer: unknown }>()
const answerOnce = (question: string, isPress: boolean, request: FastifyRequest, run: () => unknown) => {
  const earlier = underWay.get(question)
  // Who still waits elsewhere may have asked before something changed, and a form may say something else by now.
  if (
    earlier &&
    (isPress ? isDeepStrictEqual(earlier.request.body, request.body) : earlier.request.raw.socket.destroyed)
  )
    return earlier.answer
  const answer = run()
  const made = answer instanceof Promise ? answer.then(whenMade) : whenMade(answer)
  if (!(made instanceof Promise)) return answer
  const mine = { request, answer }
  underWay.set(question, mine)
  const end = () => void (underWay.get(question) === mine && underWay.delete(question))
  made.then(end, end)
  return answer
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
        config: { always: handler.always },
        bodyLimit: handler.most ?? (handler.open || handler.anybody ? mostOfStrangers : mostOfBody),
        // What is large holds everybody up: nothing is read of whoever may not ask.
        onRequest:
          handler.open || line.method === 'GET'
            ? []
            : (request, _, next) => next(void whoAsks(office, request, handler)),
        handler(request: FastifyRequest, reply: FastifyReply) {
          const asked = (handler.open ? { query: textsOf(request.query) } : whoAsks(office, request, handler)) as Asked
          asked.params = request.params as Record<string, string>
          const { opened: form, ...sent } = (request.body ?? {}) as { opened?: unknown }
          const opened = form instanceof Object && !Array.isArray(form) ? form : undefined
          const body = form ? sent : request.body
          asked.body = body
          asked.address = request.ip
          if (handler.body) {
            const isQuery = line.takes === 'query'
            const read = handler.body.safeParse((isQuery ? asked.query : body) ?? {})
            if (!read.success) return refuse(explain(read.error))
            if (isQuery) asked.query = { ...asked.query, ...(read.data as Texts) }
            else asked.body = read.data
          }
          if (!handler.role && lettersOf(asked.body) > longestForm) refuse('提交的内容过大，请精简或压缩后重试')
          const send = (result: unknown) => sendReply(request, reply, result, { line, secret: handler.secret })
          const once = line.method === 'GET' ? '' : String(request.headers.once ?? '').slice(0, 100)
          const press = once && !handler.open ? `${asked.user.id} ${once}` : ''
          const before = press ? office.repeatedRequests.answerTo(press, request.body) : undefined
          if (before?.isSame)
            return reply.type('application/json; charset=utf-8').header('cache-control', 'no-store').send(before.answer)
          const made = { ...before?.changes }
          // Something new was made of what stood there then; a change is simply made once more.
          if (before && line.method === 'POST' && !handler.sets && !Object.keys(made).length)
            refuse('上次已提交成功，修改未保存；再次提交会另外新增一条', codes.filed)
          asked.changes = changesBy({ schema: handler.body, sent, body: asked.body as object, opened, made })
          const write = () => {
            const result = handler.run(asked)
            const text = press && !(result instanceof Promise) ? replyText(result, line) : undefined
            if (text) office.repeatedRequests.keep(press, request.body, text, made)
            return result
          }
          const run = () => {
            if (handler.slow) return handler.run(asked)
            if (line.method === 'GET' && !handler.writes) return office.store.asked(() => handler.run(asked))
            return handler.open
              ? office.atomic(write)
              : office.accountLimits.answers({ userId: asked.user.id, always: !!handler.always }, write)
          }
          const isRead = line.method === 'GET' && !handler.open
          const question = press || (isRead && `${asked.user.id} ${request.headers.id} ${request.url}`)
          const answer = question ? answerOnce(question, !!press, request, run) : once ? doOnce(once, run) : run()
          // Most answers are ready at once: a promise would only delay them.
          return answer instanceof Promise ? answer.then(send) : send(answer)
        },
      })
    }
  }) as Serve,
})
