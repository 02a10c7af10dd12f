import { randomBytes } from 'node:crypto'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { request as ask } from 'node:http'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { build } from 'vite'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { ConversationKey, WireMessage } from '~/model/im/wire'
import { openOffice } from '~/server/core/office'
import { furnish } from '~/server/demo'
import { type Line, openLine } from './line'

const port = 20_000 + Math.floor(Math.random() * 5000)
const address = `http://127.0.0.1:${port}`
let folder: string
let server: ChildProcess

const start = () =>
  new Promise<void>((open, reject) => {
    server = spawn(process.execPath, ['--import', './tests/leash.mjs', join(folder, 'server/main.js')], {
      env: { ...process.env, PORT: String(port), DATA_DIR: join(folder, 'data'), DEMO: '1' },
      stdio: ['pipe', 'pipe', 'inherit'],
    })
    server.stdout!.on('data', text => String(text).includes('The office is open') && open())
    server.once('exit', () => reject(new Error('the office closed')))
  })
const kill = async () => {
  if (!server || server.exitCode !== null || server.signalCode) return
  const gone = new Promise(gone => server.once('exit', gone))
  server.kill('SIGKILL')
  await gone
}

beforeAll(async () => {
  // Within the project, where the built server finds its packages.
  mkdirSync('.cache', { recursive: true })
  folder = mkdtempSync(resolve('.cache/killed-'))
  mkdirSync(join(folder, 'data'))
  writeFileSync(join(folder, 'data/secrets.json'), '{}')
  await build({ configFile: 'vite.server.config.ts', logLevel: 'error', build: { outDir: join(folder, 'server') } })
})
afterEach(kill)
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const settings = () => ({
  port,
  data: join(folder, 'data'),
  timeZone: 'Asia/Shanghai',
  demo: true,
  demoPassword: 'halvo-demo',
  secret: 'test',
})

/** Somebody who stays connected as well as the office allows, and sends until it is acknowledged. */
const person = (id: string, token: string) => {
  const heard: WireMessage[] = []
  const sent = new Map<string, { uid: string; conversation: ConversationKey }>()
  let position = 1
  let line: Line | undefined
  let isOver = false

  const stay = async () => {
    while (!isOver) {
      try {
        const opened = await openLine(address, said => {
          if (said.say !== 'batch') return
          heard.push(...said.messages)
          position = said.position
        })
        await opened.ask('hello', { token, clientId: id, platform: 2, position, records: 0 })
        line = opened
        await opened.closed
      } catch {
        await sleep(20)
      }
      line = undefined
    }
  }
  void stay()

  return {
    id,
    heard,
    sent,
    async ask<T>(work: (line: Line) => Promise<T>): Promise<T> {
      for (;;) {
        try {
          if (line) return await work(line)
        } catch (reason) {
          if (reason !== 'closed') throw reason
        }
        await sleep(5)
      }
    },
    async send(conversation: ConversationKey, key: string) {
      const { uid } = await this.ask(line =>
        line.ask('send', { key, conversation, content: { type: 1, searchableContent: key } }),
      )
      sent.set(key, { uid, conversation })
      return uid
    },
    leave() {
      isOver = true
      line?.close()
    },
  }
}

test('what was acknowledged is there once, however often the office is killed', { timeout: 1_200_000 }, async () => {
  const office = openOffice(settings())
  await furnish(office)
  const accounts = ['13800000001', '13800000002', '13800000003', '13800000004', '13800000005', '13800000007'].map(
    mobile => office.staff.accounts.first({ mobile })!,
  )
  const logins = accounts.map(({ id, imId }) => [imId, office.im.tokens.issue(id, imId, 2)])
  const organizationId = office.staff.organizationsOf(accounts[0].id)[0].id
  const session = office.sessions.open({ userId: accounts[0].id, organizationId, deviceToken: null, clientId: null })
  office.store.close()

  await start()
  const people = logins.map(([id, token]) => person(id, token))
  const { groupId } = await people[0].ask(line =>
    line.ask('createGroup', {
      name: '值班',
      portrait: '',
      extra: '',
      type: 1,
      members: people.slice(1).map(({ id }) => id),
    }),
  )
  const group = { type: 1, target: groupId, line: 0 }

  let isOver = false
  onTestFinished(() => {
    isOver = true
    people.forEach(({ leave }) => leave())
  })
  const written = () => people.reduce((sum, { sent }) => sum + sent.size, 0)
  const writers = people.flatMap((writer, at) => {
    const other = { type: 0, target: people[(at + 1) % people.length].id, line: 0 }
    return [0, 1, 2].map(async hand => {
      for (let n = 0; !isOver; n++) {
        await writer.send(n % 4 ? other : group, `${at}.${hand}.${n}`)
        await sleep(2)
      }
    })
  })
  const departments: string[] = []
  const records = (async () => {
    for (let n = 0; !isOver; n++) {
      const name = `部门 ${n}`
      // A press whose answer was lost comes again under its name: it was written once or not at all.
      for (let reply; !reply && !isOver;) {
        reply = await fetch(`${address}/api/v1/department`, {
          method: 'POST',
          headers: { authorization: `Bearer ${session}`, 'content-type': 'application/json', once: `press ${n}` },
          body: JSON.stringify({ name, organizationId }),
        }).then(
          reply => reply.json(),
          () => sleep(5),
        )
        if (reply) expect(reply.code).toBe(0)
        if (reply) departments.push(name)
      }
    }
  })()

  for (let times = 0; times < 6; times++) {
    // Killed at any moment while they write; a busy machine writes less in the same time.
    const enough = written() + 50 + Math.random() * 100
    while (written() < enough) await sleep(1)
    await kill()
    await start()
  }
  isOver = true
  await Promise.all([...writers, records])
  await kill()
  await start()

  // A phone that missed the answer asks again.
  for (const writer of people)
    for (const [key, { uid, conversation }] of [...writer.sent].slice(-20))
      expect(await writer.send(conversation, key)).toBe(uid)

  const everything = people.flatMap(({ sent }) => [...sent])
  for (const [at, reader] of people.entries()) {
    const before = people.at(at - 1)!
    const expected = everything
      .filter(
        ([key, { conversation }]) =>
          conversation === group || reader.sent.has(key) || (before.sent.has(key) && conversation.target === reader.id),
      )
      .map(([key, { uid }]) => `${uid} ${key}`)
      .sort()
    // The demo has talked before.
    const heard = () =>
      reader.heard
        .filter(({ content }) => content.type === 1 && /^[\d.]+$/.test(content.searchableContent ?? ''))
        .map(({ uid, content }) => `${uid} ${content.searchableContent}`)
    await expect.poll(() => heard().length).toBeGreaterThanOrEqual(expected.length)
    // Uids rise with time: the order in which everybody heard them is the same.
    expect(heard()).toEqual(expected)
  }

  await kill()
  const after = openOffice(settings())
  const names = after.staff.departments.find({ parentId: organizationId }).map(({ name }) => name)
  after.store.close()
  expect(departments.length).toBeGreaterThan(20)
  expect(names).toEqual([...new Set(names)])
  expect(names).toEqual(expect.arrayContaining(departments))
})

test('a large upload goes on after the office was killed', { timeout: 1_200_000 }, async () => {
  const bytes = randomBytes(40 * 1024 * 1024)
  await start()
  const post = async (path: string, body: object, token = '') => {
    const reply = await fetch(`${address}/api/v1/${path}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
    })
    return (await reply.json()).data
  }
  const { token, imLoginResponse } = await post('oauth/sms', {
    mobile: '13800000002',
    code: 'halvo-demo',
    clientId: 'phone',
    platform: 2,
  })
  const begin = () =>
    post('attachment/rest', { mark: 'a', size: bytes.length, fileName: '合同.zip', bizCode: 2 }, token)
  const headers = { 'content-type': 'application/octet-stream', authorization: `Bearer ${token}` }
  let half = await begin()
  for (let times = 0; times < 3; times++) {
    const { key, from } = half
    const sent = ask(`${address}/api/v1/attachment/rest/${key}?from=${from}`, {
      method: 'PATCH',
      headers: { ...headers, 'content-length': bytes.length - from },
    }).on('error', () => {})
    await new Promise(gone => sent.write(bytes.subarray(from, from + 9e6), gone))
    await sleep(300)
    await kill()
    await start()
    half = await begin()
    expect(half.from).toBeGreaterThan(from)
  }
  const reply = await fetch(`${address}/api/v1/attachment/rest/${half.key}?from=${half.from}`, {
    method: 'PATCH',
    headers,
    body: bytes.subarray(half.from),
  })
  const { url } = (await reply.json()).data
  const pass = await fetch(`${address}/files/pass`, {
    method: 'POST',
    headers: { authorization: `Bearer ${imLoginResponse.token}` },
  })
  const whole = await fetch(address + url, { headers: { cookie: pass.headers.get('set-cookie')!.split(';')[0] } }).then(
    reply => reply.arrayBuffer(),
  )
  expect(Buffer.from(whole).equals(bytes)).toBe(true)
})

test("an office that doesn't find its data says so, and begins anew only when it is told to", async () => {
  const at = (name: string) => join(folder, name)
  const open = async (data: string) => {
    const child = spawn(process.execPath, ['--import', resolve('tests/leash.mjs'), at('server/main.js')], {
      cwd: folder,
      env: { ...process.env, PORT: '0', DATA_DIR: data, DEMO: '0', ADMIN_MOBILE: '13811112222' },
      stdio: 'pipe',
    })
    let said = ''
    for (const stream of [child.stdout, child.stderr])
      stream.on('data', text => (said += text).includes('The office is open') && child.kill())
    await once(child, 'exit')
    return said
  }
  expect(await open('own')).toContain('Administrator: 13811112222')
  renameSync(at('own'), at('moved'))
  mkdirSync(at('own'))
  expect(await open('own')).toMatch(/^There is no office in \S+own; the last one here was in \S+own\. Mount[^\n]+\n$/)
  expect(readdirSync(at('own'))).toEqual([])
  expect(await open('moved')).toContain('The office is open')
  const [, other, note] = /DATA_DIR=(\S+) opens it.+ delete (\S+);/.exec(await open('own'))!
  expect(await open(other)).toContain('The office is open')
  rmSync(note)
  expect(await open('own')).toContain('Administrator: 13811112222')
})

test('whoever closes the terminal in which it was started leaves the office open', async () => {
  await start()
  server.stdout!.destroy()
  // Their codes are printed.
  for (const mobile of ['13811112221', '13811112222', '13811112223']) {
    const reply = await fetch(`${address}/api/v1/common/sms/ticket?mobile=${mobile}`, { method: 'POST' })
    expect(await reply.json()).toMatchObject({ code: 0 })
    await sleep(200)
  }
  expect(server.exitCode).toBeNull()
})
