import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { z } from 'zod'
import * as api from '~/model/api'
import { formPress } from '~/model/api/presses'
import { get, type Line, post, put, service } from '~/model/api/service'
import { count, id, nothing, text } from '~/model/records/wire'
import { functions } from '~/model/rules/staffRoles'
import { openTestOffice } from '~/tests/office'
import { waysBack } from '~/tests/waysBack'
import { file } from './replies'
import { served, server } from './http'
import { kind } from '../data/records'
import { codes } from '../refusal'

const note = z.object({ title: text(5, '请输入标题'), owner: id })
const bodies = {
  slowly: note,
  addNote: note,
  putNote: note,
  changeNote: note,
  notes: z.object({ owner: count() }),
  drop: nothing,
}
const noteApi = service<object, typeof bodies>()({
  addNote: post('note', 'body'),
  putNote: put('note/{id}', 'body'),
  changeNote: post('note/{id}', 'body'),
  notes: get('note', 'query'),
  seen: get('note/{id}/seen'),
  sheet: get('note/sheet', 'query'),
  book: get('note/book'),
  pay: get('note/pay'),
  sum: get('note/sum'),
  slowly: post('note/slowly', 'body'),
  drop: post('note/drop', 'body'),
})

let office: Awaited<ReturnType<typeof openTestOffice>>
let rights: string[]
const sums: ((sum: number) => void)[] = []
beforeAll(async () => {
  office = await openTestOffice({
    rooms({ app, office }) {
      rights = [...served()].map(
        ([door, { open, anybody, role }]) =>
          `${door}: ${open ? 'open' : [role ?? (anybody ? 'anybody' : 'works here')].flat().join(' or ')}`,
      )
      const notes = kind<{ title: string; owner: number; seen?: boolean }>(office.store, 'note', ['owner'])
      server(app, office).serve(noteApi, bodies, {
        addNote: ({ body }) => notes.add(body).id,
        putNote: asked => void notes.change(asked.params.id, asked.changes(notes.get(asked.params.id)!)),
        changeNote: asked => void notes.change(asked.params.id, asked.changes(notes.get(asked.params.id)!)),
        notes: ({ query }) => notes.page(query, { owner: query.owner }),
        seen: { writes: true, run: ({ params }) => void notes.change(params.id, { seen: true }) },
        sheet: ({ query }) => file('通讯录.xlsx', Buffer.from(`${query.ids?.length}`)),
        book: () => 'a'.repeat(30_000),
        sum: () => new Promise(resolve => sums.push(resolve)),
        slowly: {
          slow: true,
          run: ({ body }) => new Promise(resolve => setTimeout(() => resolve(notes.add(body).id), 100)),
        },
        pay: { secret: true, run: () => 'a'.repeat(30_000) },
        drop: { role: ['ROLE_HUMAN_MANAGER', 'ROLE_REPORT_MANAGER'], run: () => 'dropped' },
      })
      // Never called: these lines hold when they don't compile.
      // @ts-expect-error a misspelt field
      void (() => noteApi.addNote({ titel: '', owner: 1 }))
      // @ts-expect-error a body that is missing
      void (() => noteApi.addNote())
      // @ts-expect-error a body that no schema reads
      void (() => server(app, office).serve(noteApi, { drop: () => 'dropped' }))
    },
  })
})
afterAll(() => office.close())

test('who may ask what is as it is written down', async () => {
  // After a change that is meant: -u writes it anew.
  await expect(`${rights.sort().join('\n')}\n`).toMatchFileSnapshot('rights.snapshot.txt')
})

test('whatever people do can be undone, or a question comes before it', () => {
  const textOf = (name: string) => readFileSync(new URL(name, import.meta.url), 'utf8')
  const writing = rights.map(right => right.split(': ')[0]).filter(door => !door.startsWith('GET'))
  expect([...waysBack.keys()].sort(), 'a new one needs its line in undo.txt').toEqual(writing.sort())

  const services = Object.values(api) as unknown as Record<string, { line?: Line }>[]
  const asked = new Set(
    services
      .flatMap(service => Object.values(service))
      .flatMap(({ line }) => (line ? `${line.method} ${line.path.replace(/\{.*?\}/g, '{}')}` : [])),
  )
  const said = textOf('../../../tests/texts.txt') + textOf('../../../tests/knownTexts.txt')
  const isWay = (way: string) => {
    const [, question] = /^asks “(.+)”$/.exec(way) ?? []
    return question ? said.includes(question) : way === 'again' || /^nothing: ./.test(way) || asked.has(way)
  }
  const parts = (way: string) => way.split('; ').map(part => part.replace(/ \(.+\)$/, ''))
  expect([...waysBack].filter(([, { way }]) => !parts(way).every(isWay))).toEqual([])

  const mayAsk = new Map(rights.map(right => right.split(': ') as [string, string]))
  const rolesIn = (text = '') => text.match(/ROLE_\w+/g) ?? []
  expect([...waysBack].filter(([, { by }]) => !by || rolesIn(by).some(role => !(role in functions)))).toEqual([])
  const isTheirs = (door: string, by: string) => {
    const needed = rolesIn(mayAsk.get(door))
    return !needed.length || needed.some(role => by.includes(role))
  }
  const helpless = [...waysBack].filter(
    ([door, { way, by }]) => !parts(way).every(part => isTheirs(part === 'again' ? door : part, by)),
  )
  expect(helpless, 'who undoes it may do so').toEqual([])
})

test('a role is asked for before the body is read', async () => {
  const drop = async (mobile: string, body: string) => {
    const headers = { authorization: `Bearer ${office.token(mobile)}`, 'content-type': 'application/json' }
    return (await fetch(`${office.address}/api/v1/note/drop`, { method: 'POST', headers, body })).json()
  }
  expect(await drop('13800000003', '{')).toMatchObject({ code: codes.noRight })
  expect([await drop('13800000001', '{'), await drop('13800000001', '{}')]).toMatchObject([
    { code: 400 },
    { data: 'dropped' },
  ])
})

test('a schema reads what a request brings, and refuses with its own text', async () => {
  const ask = office.as('13800000002')
  expect(await ask('POST', 'note', { title: ' ', owner: 3 })).toMatchObject({ code: 1000, msg: '请输入标题' })
  expect(await ask('POST', 'note', { title: 'a', owner: 'x' })).toMatchObject({
    code: 1000,
    msg: '提交的内容有误，请返回重试（owner）',
  })
  const { data } = await ask('POST', 'note', { title: ' a ', owner: '3' })
  await ask('POST', 'note', { title: 'b', owner: 3 })
  expect((await ask('GET', `note/${data}/seen`)).code).toBe(0)
  expect((await ask('GET', 'note?owner=3&pageSize=1')).data).toEqual({
    records: [{ id: data, title: 'a', owner: 3, seen: true }],
    total: 2,
  })
})

test('what a colleague has changed stays, also in a record that lacked what every form needs today', async () => {
  const ask = office.as('13800000002')
  const { data } = await ask('POST', 'note', { title: 'a', owner: 7 })
  const put = async (title: string, owner: number, opened: object) =>
    (await ask('PUT', `note/${data}`, { title, owner, opened })).code
  expect(await put('a', 8, { title: 'a', owner: 7 })).toBe(0)
  expect(await put('a', 7, { title: '', owner: 7 })).toBe(0)
  expect((await ask('GET', 'note?owner=8')).data).toMatchObject({ records: [{ title: 'a' }] })
  // Somebody else has given it a title since.
  expect(await put('b', 8, { title: '', owner: 8 })).toBe(1009)
  expect(await put('b', 8, { title: 'a', owner: 8 })).toBe(0)
  expect(await put('b', 9, { title: '', owner: 7 })).not.toBe(0)
  // No form says so.
  for (const opened of ['x', 7, ['x']]) expect(await put('b', 7, opened as object)).toBe(0)
})

test.each(['PUT', 'POST'])(
  'what somebody’s own press has changed before its answer was lost is no colleague’s work, and can be taken back: %s',
  async method => {
    const ask = office.as('13800000002')
    const owner = method === 'PUT' ? 11 : 12
    const { data } = await ask('POST', 'note', { title: 'a', owner })
    const headers = {
      authorization: `Bearer ${office.token('13800000002')}`,
      'content-type': 'application/json',
      once: `change by ${method}`,
    }
    const put = async (title: string) => {
      const reply = await fetch(`${office.address}/api/v1/note/${data}`, {
        method,
        headers,
        body: JSON.stringify({ title, owner, opened: { title: 'a', owner } }),
      })
      return [(await reply.json()).code, (await ask('GET', `note?owner=${owner}`)).data.records[0].title]
    }
    expect([await put('b'), await put('c'), await put('a')]).toEqual([
      [0, 'b'],
      [0, 'c'],
      [0, 'a'],
    ])
    await ask('PUT', `note/${data}`, { title: 'd', owner })
    expect(await put('e')).toEqual([1009, 'd'])
  },
)

test('thousands of ids fit into an address, and a sheet comes as a file', async () => {
  const ids = '1234567,'.repeat(5000)
  const reply = await fetch(`${office.address}/api/v1/note/sheet?ids=${ids}`, {
    headers: { authorization: `Bearer ${office.token('13800000002')}` },
  })
  expect(await reply.text()).toBe('40000')
  expect(decodeURIComponent(reply.headers.get('content-disposition')!)).toContain('通讯录.xlsx')
})

test('of secret answers nothing stays with the browser', async () => {
  const headers = { authorization: `Bearer ${office.token('13800000002')}` }
  const kept = async (path: string) =>
    (await fetch(`${office.address}/api/v1/${path}`, { headers })).headers.get('cache-control')
  expect([await kept('note/book'), await kept('note/pay'), await kept('person/wages/own/list')]).toEqual([
    'private, no-cache',
    'no-store',
    'no-store',
  ])
})

test('browsers keep built files for good, and ask for the app itself each time', async () => {
  const app = mkdtempSync(join(tmpdir(), 'app-'))
  mkdirSync(join(app, 'assets'))
  for (const name of ['index.html', 'assets/page-1a2b.js']) writeFileSync(join(app, name), name)
  const demo = { port: 0, data: ':memory:', timeZone: 'Asia/Shanghai', demo: true, demoPassword: 'halvo-demo' }
  const { address, close } = await openTestOffice({ settings: { ...demo, secret: 'test', app } })
  const ask = async (path: string, accept = 'text/html') => {
    const reply = await fetch(`${address}${path}`, { headers: { accept } })
    return [reply.status, reply.headers.get('cache-control'), await reply.text()]
  }
  for (const path of ['/', '/pages/login/login']) expect(await ask(path)).toEqual([200, 'no-cache', 'index.html'])
  expect(await ask('/assets/page-1a2b.js', '*/*')).toEqual([
    200,
    'public, max-age=31536000, immutable',
    'assets/page-1a2b.js',
  ])
  // An update may bring it yet.
  expect((await ask('/assets/page-3c4d.js', '*/*')).slice(0, 2)).toEqual([404, 'no-cache'])
  await close()
  rmSync(app, { recursive: true })
})

test('a press that got no answer and comes again is done once', async () => {
  const press = async (once: string, mobile = '13800000002') => {
    const headers = { authorization: `Bearer ${office.token(mobile)}`, 'content-type': 'application/json', once }
    return (
      await fetch(`${office.address}/api/v1/note`, {
        method: 'POST',
        headers,
        body: JSON.stringify({ title: 'c', owner: 4 }),
      })
    ).json()
  }
  const first = await press('one')
  expect(await press('one')).toEqual(first)
  expect([(await press('two')).data, (await press('one', '13800000003')).data]).not.toContain(first.data)
  expect((await office.as('13800000002')('GET', 'note?owner=4')).data.total).toBe(3)
})

test('a long read that its phone gave up and asks for again goes on; who still waits gets an answer of their own', async () => {
  const headers = { authorization: `Bearer ${office.token('13800000002')}` }
  const ask = (signal?: AbortSignal) =>
    fetch(`${office.address}/api/v1/note/sum`, { headers, signal }).then(
      async reply => (await reply.json()).data,
      () => 'given up',
    )
  const impatient = new AbortController()
  const first = ask(impatient.signal)
  await vi.waitFor(() => expect(sums).toHaveLength(1))
  impatient.abort()
  expect(await first).toBe('given up')
  await new Promise(resolve => setTimeout(resolve, 50))
  const again = ask()
  await new Promise(resolve => setTimeout(resolve, 50))
  expect(sums).toHaveLength(1)
  sums[0](1)
  expect(await again).toBe(1)
  const both = [ask(), ask()]
  await vi.waitFor(() => expect(sums).toHaveLength(3))
  sums[1](2)
  sums[2](3)
  expect((await Promise.all(both)).sort()).toEqual([2, 3])
})

test('a press that is still under way and comes again is done once, unless its form says something else by now', async () => {
  const headers = {
    authorization: `Bearer ${office.token('13800000002')}`,
    'content-type': 'application/json',
    once: 'slow',
  }
  const press = async (title: string) => {
    const body = JSON.stringify({ title, owner: 8 })
    return (await (await fetch(`${office.address}/api/v1/note/slowly`, { method: 'POST', headers, body })).json()).data
  }
  const [first, again, changed] = await Promise.all([press('a'), press('a'), press('b')])
  expect([again === first, changed === first]).toEqual([true, false])
})

test('a form whose answer was lost weeks ago is filed once, and what was changed in it since is not taken for filed', async () => {
  const press = async (title: string, once = `${formPress}1`) => {
    const headers = { authorization: `Bearer ${office.token('13800000002')}`, 'content-type': 'application/json', once }
    return (
      await fetch(`${office.address}/api/v1/note`, {
        method: 'POST',
        headers,
        body: JSON.stringify({ title, owner: 6 }),
      })
    ).json()
  }
  const first = await press('a')
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 20 * 86_400_000 })
  office.office.repeatedRequests.dropOld()
  vi.useRealTimers()
  expect(await press('a')).toEqual(first)
  expect((await press('b')).code).toBe(codes.filed)
  expect((await office.as('13800000002')('GET', 'note?owner=6')).data.total).toBe(1)
})

test('a line that asks without waiting for answers ends; a few questions at once are answered', async () => {
  const answered = (times: number) =>
    new Promise<number>(resolve => {
      let heard = ''
      const line = connect(Number(new URL(office.address).port), '127.0.0.1', () =>
        line.write('GET /firm.json HTTP/1.1\r\nHost: office\r\n\r\n'.repeat(times)),
      )
      line.on('error', () => {})
      line.on('data', text => (heard += text).split('HTTP/1.1 200').length > times && line.end())
      line.on('close', () => resolve(heard.split('HTTP/1.1 200').length - 1))
    })
  expect([await answered(10), (await answered(1000)) <= 20]).toEqual([10, true])
})

test('a line on which nothing was asked ends without a word; a question that was begun hears why', async () => {
  const { headersTimeout } = office.app.server
  office.app.server.headersTimeout = 100
  const heard = (begun: string) =>
    new Promise<string>(resolve => {
      let all = ''
      const line = connect(Number(new URL(office.address).port), '127.0.0.1', () => line.write(begun))
      line.on('data', text => (all += text))
      line.on('close', () => resolve(all))
    })
  const [idle, begun] = await Promise.all(['', 'GET /firm.json HTTP/1.1\r\nHost: off'].map(heard))
  office.app.server.headersTimeout = headersTimeout
  expect([idle, begun]).toEqual(['', expect.stringMatching(/^HTTP\/1.1 408 /)])
})

test('brackets by the megabyte are never parsed, wherever they are sent', async () => {
  const deep = '['.repeat(1_500_000)
  const authorization = `Bearer ${office.token('13800000002')}`
  const send = async (path: string, body: string, headers = {}) => {
    const reply = await fetch(office.address + path, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      body,
    }).then(
      reply => reply.json(),
      () => ({ code: 'closed' }),
    )
    return reply.code
  }
  // Unfinished as they are, the parser would have refused them.
  expect([await send('/nope', deep), await send('/api/v1/nope', deep)]).toEqual([404, 404])
  expect(await send('/api/v1/note', deep, { authorization })).toBe(400)
  expect(await send('/api/v1/note', `{"title":${'['.repeat(60)}${']'.repeat(60)}}`, { authorization })).toBe(400)
  expect(await send('/api/v1/note', '{"title":"[[\\"{{","owner":5}', { authorization })).toBe(0)
  expect(await send('/files/pass', `"${'a'.repeat(70_000)}"`)).toBe(1000)
})
