import type { input, ZodType } from 'zod'

/**
 * A service object is a table with one line per request:
 *
 *     GET organization/own/list          no argument
 *     GET meeting/room ?                 one argument, sent as query
 *     PUT meeting/room/{id} body         an id for the path, then the JSON body
 *     PUT organization/{.id} body        the id is read from the object
 *     LO: GET role/manager/list          own switches instead of the object's
 *     l: GET clock/rule/list ?           one more argument asks for the loading indicator
 *     GET pm/risk/{id}/detail?projectId=1   a query that never changes
 *
 * Paths lie under `api/v1/` unless they begin with `api/`. Switches that are off: L the loading
 * indicator, O the organization header, B the bearer token, T the toast when it fails; `-` alone leaves all on.
 */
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

export interface Line {
  method: 'GET' | 'POST' | 'PUT' | 'DELETE'
  /** With `{id}` marks, from `api/` on. */
  path: string
  /** The query that never changes, with its question mark. */
  fixed: string
  ids: string[]
  takes: 'query' | 'body' | undefined
  loading: boolean
  organization: boolean
  bearer: boolean
  toast: boolean
}

type Ids<Text extends string, Found extends unknown[] = []> = Text extends `${string}{${infer Name}}${infer Rest}`
  ? Ids<Rest, Name extends `.${string}` ? Found : [...Found, Id]>
  : Found

/** A form that changes something may tell what it said when it was opened: only the difference counts. */
type Changing<Given> = Given & { opened?: Partial<Given> }

/** What a line takes: `Given` where a schema says so, else whatever the page has. */
type Last<Given, Name extends 'query' | 'body'> = unknown extends Given
  ? [given?: Query]
  : Name extends 'query'
    ? [query?: Given]
    : [body: Changing<Given>]

type Arguments<Text extends string, Given> = Text extends `l: ${infer Rest}`
  ? [...Arguments<Rest, Given>, loading?: boolean]
  : Text extends `${string}{.${string}}${string}`
    ? [record: { id: Id } & (unknown extends Given ? object : Given)]
    : Text extends `${string} ?`
      ? [...Ids<Text>, ...Last<Given, 'query'>]
      : Text extends `${string} body`
        ? [...Ids<Text>, ...Last<Given, 'body'>]
        : Ids<Text>

export type Request<Text extends string = string, Reply = unknown, Given = unknown> = ((
  ...given: Arguments<Text, Given>
) => Promise<Envelope<Reply>>) & { line: Line; /** Known to the compiler alone. */ text?: Text }

/** Carries a request out: the app sends it, and tests may answer it themselves. */
export type Sender = (line: Line, path: string, data: Query | undefined) => Promise<Envelope>

let sender: Sender = () => Promise.reject(new Error('no sender'))
export const sendWith = (next: Sender) => void (sender = next)

export const readLine = (text: string, off: string): Line => {
  const own = /^([lLOBT-]+): /.exec(text)
  const switches = own ? own[1] : off
  const [method, address, takes] = (own ? text.slice(own[0].length) : text).split(' ')
  const [path, fixed] = address.split('?')
  return {
    method: method as Line['method'],
    path: path.startsWith('api/') ? path : `api/v1/${path}`,
    fixed: fixed ? `?${fixed}` : '',
    ids: [...path.matchAll(/\{([^}]+)\}/g)].map(found => found[1]),
    takes: takes === '?' ? 'query' : takes === 'body' ? 'body' : undefined,
    loading: !/l/i.test(switches),
    organization: !switches.includes('O'),
    bearer: !switches.includes('B'),
    toast: !switches.includes('T'),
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

/**
 * `Replies` names what `data` holds, member by member; a member that isn't named there answers unknown. `Bodies` is
 * the type of the schemas by which the server checks what a member sends: a misspelt field doesn't compile.
 */
export const service =
  <Replies = object, Bodies = object>() =>
  <const Lines extends Record<string, string>>(off: string, lines: Lines) =>
    Object.fromEntries(
      Object.entries(lines).map(([name, text]) => [name, request(readLine(text, off))]),
    ) as unknown as {
      [Name in keyof Lines]: Request<
        Lines[Name],
        Name extends keyof Replies ? Replies[Name] : unknown,
        Name extends keyof Bodies ? (Bodies[Name] extends ZodType ? input<Bodies[Name]> : unknown) : unknown
      >
    }
