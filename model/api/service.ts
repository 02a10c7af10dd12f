import type { input, ZodType } from 'zod'

export interface Envelope<T = unknown> {
  code: number
  msg: string
  data: T
}

export interface Page<T> {
  records: T[]
  total: number
}

/** Ids travel as numbers and come back as texts, out of paths and stored selections. */
export type Id = number | string
export type Query = Record<string, unknown> | object

type Takes = 'query' | 'body'

export interface Line {
  method: 'GET' | 'POST' | 'PUT' | 'DELETE'
  /** With `{id}` marks, from `api/` on. */
  path: string
  /** The query that never changes, with its question mark. */
  fixed: string
  ids: string[]
  takes: Takes | undefined
  loading: boolean
  organization: boolean
  bearer: boolean
  toast: boolean
}

/** All are on unless the table or the request says otherwise. */
interface Switches {
  /** Shows the loading indicator; `onDemand`: only for callers who ask for it by one more argument. */
  loading?: boolean | 'onDemand'
  /** Names the user's organization to the office. */
  organization?: boolean
  /** Carries the session's token. */
  bearer?: boolean
  /** Tells the user when it fails. */
  toast?: boolean
}

/** What a line sends, and its own switches. */
type More = [] | [Takes] | [Switches] | [Takes, Switches]

interface Described<Path extends string = string, Own extends More = More> {
  method: Line['method']
  path: Path
  more: Own
}

const describe =
  (method: Line['method']) =>
  <Path extends string, Own extends More>(path: Path, ...more: Own): Described<Path, Own> => ({ method, path, more })

/**
 * The lines of a service's table. Paths lie under `api/v1/` unless they begin with `api/`.
 *
 *     get('organization/own/list')                    no argument
 *     get('meeting/room', 'query')                    one argument, sent as query
 *     put('meeting/room/{id}', 'body')                an id for the path, then the JSON body
 *     put('organization/{.id}', 'body')               the id is read from the body
 *     get('pm/risk/{id}/detail?projectId=1')          a query that never changes
 *     get('role/manager/list', { loading: false })    without the loading indicator
 */
export const get = describe('GET')
export const post = describe('POST')
export const put = describe('PUT')
export const remove = describe('DELETE')

type Ids<Path extends string, Found extends unknown[] = []> = Path extends `${string}{${string}}${infer Rest}`
  ? Ids<Rest, [...Found, Id]>
  : Found

/** A form that changes something may tell what it said when it was opened: only the difference counts. */
type Changing<Given> = Given & { opened?: Partial<Given> }

/** Any request may say it; offices elsewhere want to hear it. */
type Company = { organizationId?: Id | null; projectId?: Id | null }
/** By which lists are read. */
type Paging = { page?: Id; pageNumber?: Id; pageSize?: Id }

/** What is sent: `Given` where a schema says so, else whatever the page has. */
type Data<Own, Given> = Own extends [Takes, ...unknown[]]
  ? unknown extends Given
    ? [given?: Query]
    : Own[0] extends 'query'
      ? [query?: Given & Paging & Company]
      : Given extends undefined
        ? [body?: Company]
        : [body: Changing<Given> & Company]
  : []

type Arguments<Path extends string, Own, Given> = Path extends `${string}{.${string}`
  ? [record: { id: Id } & (unknown extends Given ? object : Given)]
  : Own extends [...unknown[], { loading: 'onDemand' }]
    ? [...Ids<Path>, ...Data<Own, Given>, loading?: boolean]
    : [...Ids<Path>, ...Data<Own, Given>]

type Request<Text, Reply, Given> = ((
  ...given: Text extends Described<infer Path, infer Own> ? Arguments<Path, Own, Given> : never
) => Promise<Envelope<Reply>>) & {
  line: Line
  /** Known to the compiler alone. */
  described?: Text
}

/** Carries a request out: the app sends it, and tests may answer it themselves. */
export type Sender = (line: Line, path: string, data: Query | undefined) => Promise<Envelope>

let sender: Sender = () => Promise.reject(new Error('no sender'))
export const sendWith = (next: Sender) => void (sender = next)

const allOn = { loading: true, organization: true, bearer: true, toast: true }

const lineOf = ({ method, path: address, more }: Described, common: Switches): Line => {
  const [path, fixed] = address.split('?')
  const [takes, own] = typeof more[0] === 'string' ? [more[0], more[1]] : [undefined, more[0]]
  const switches = { ...allOn, ...common, ...(own as Switches) }
  return {
    method,
    path: path.startsWith('api/') ? path : `api/v1/${path}`,
    fixed: fixed ? `?${fixed}` : '',
    ids: [...path.matchAll(/\{([^}]+)\}/g)].map(found => found[1]),
    takes,
    ...switches,
    loading: switches.loading === true,
  }
}

const request = (line: Line) => {
  const call = (...given: unknown[]) => {
    const fromRecord = line.ids[0]?.startsWith('.')
    const ids = fromRecord ? [(given[0] as { id: Id }).id] : given.slice(0, line.ids.length)
    let next = 0
    const path = line.path.replace(/\{[^}]+\}/g, () => encodeURIComponent(String(ids[next++]))) + line.fixed
    const data = line.takes ? (fromRecord ? given[0] : given[line.ids.length]) : undefined
    const shows = given[line.ids.length + 1] === true
    return sender(shows ? { ...line, loading: true } : line, path, data as Query | undefined)
  }
  return Object.assign(call, { line })
}

/** The same request where nobody waits for its answer: no sign covers the page, and a lost network is no news. */
export const quietly = <Call extends { line: Line }>({ line }: Call) =>
  request({ ...line, loading: false, toast: false }) as unknown as Call

/** Only other offices answer these, and know what they read: no handler can be bound to them. */
export type Elsewhere<Name extends string> = Record<Name, unknown>

type Known<Lines, Bodies> = {
  [Name in keyof Lines]: Lines[Name] extends { more: ['body', ...unknown[]] }
    ? Name extends keyof Bodies
      ? Lines[Name]
      : 'needs a schema in model/bodies'
    : Lines[Name]
}

/**
 * A table of requests, one a line. `Replies` names what `data` holds, member by member; a member that isn't named there
 * answers unknown. `Bodies` is the type of the schemas by which the server checks what a member sends: a misspelt field
 * doesn't compile. `common` holds for all lines that don't say otherwise.
 */
export const service =
  <Replies = object, Bodies = object>(common: Switches = {}) =>
  <Lines extends Record<string, Described>>(lines: Lines & Known<Lines, Bodies>) =>
    Object.fromEntries(
      Object.entries(lines).map(([name, line]) => [name, request(lineOf(line, common))]),
    ) as unknown as {
      [Name in keyof Lines]: Request<
        Lines[Name],
        Name extends keyof Replies ? Replies[Name] : unknown,
        Name extends keyof Bodies ? (Bodies[Name] extends ZodType ? input<Bodies[Name]> : unknown) : unknown
      >
    }
