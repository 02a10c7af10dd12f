import { once } from 'node:events'
import { IncomingMessage } from 'node:http'
import { connect } from 'node:net'
import { Readable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { setImmediate, setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { drawnAsJpeg } from '~/server/core/data/thumbnails'
import { openLine } from '~/tests/line'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const tokenOf = (mobile: string) => office.office.im.tokens.issue(office.account(mobile).id, 'phone', 2)
/** Never whole in memory, and a turn for the office after each piece: it lives in this process. */
async function* formWith(name: string, bytes: Buffer, times: number) {
  yield Buffer.from(`--end\r\nContent-Disposition: form-data; name="file"; filename="${name}"\r\n\r\n`)
  for (let n = 0; n < times; n++) {
    await setImmediate()
    yield bytes
  }
  yield Buffer.from('\r\n--end--\r\n')
}
const upload = async (token: string, bytes: Buffer, { name = '图.png', times = 1 } = {}) => {
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'multipart/form-data; boundary=end' }
  const body = Readable.toWeb(Readable.from(formWith(name, bytes, times))) as ReadableStream
  const given = { method: 'POST', headers, body, duplex: 'half' }
  return (await fetch(`${office.address}/im/media`, given)).json()
}

/** As a picture in a page of the browser that belongs to this token. */
const open = async (token: string, url: string) => {
  const pass = await fetch(`${office.address}/files/pass`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}` },
  })
  return fetch(office.address + url, {
    headers: { cookie: `theme=gold; ${pass.headers.get('set-cookie')?.split(';')[0]}` },
  })
}

test('media: up to 100 MiB, for those whose account is open', async () => {
  const token = tokenOf('13800000001')
  const piece = Buffer.alloc(64 * 1024, 1)
  const reply = await upload(token, piece, { times: 1600 })
  expect(reply).toMatchObject({ code: 0 })
  const back = await open(token, reply.data.url)
  let come = 0
  for await (const { length } of back.body!) come += length
  expect(come).toBe(100 * 1024 * 1024)
  expect((await upload(token, piece, { times: 1601 })).code).not.toBe(0)
  expect((await upload('made up', Buffer.alloc(1))).code).not.toBe(0)
  expect((await upload(tokenOf('13800000008'), Buffer.alloc(1))).code).not.toBe(0)
})

test('a slow disk loses no file; who is refused on a slow line hears why; who falls silent is let go', async () => {
  // A minute takes 200 ms.
  const quick = 300
  const { setTimeout: wait } = IncomingMessage.prototype
  vi.spyOn(IncomingMessage.prototype, 'setTimeout').mockImplementation(function (this: IncomingMessage, ms, tell) {
    return wait.call(this, ms / quick, tell)
  })
  const { timeout } = AbortSignal
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(ms => timeout(Math.ceil(ms / quick)))
  const { keep } = office.office.files
  vi.spyOn(office.office.files, 'keep').mockImplementation(async (...given) => {
    await sleep(800)
    return keep(...given)
  })
  expect((await upload(tokenOf('13800000001'), Buffer.alloc(1000))).code).toBe(0)

  const begin = (mobile: string) => {
    const line = connect(Number(new URL(office.address).port))
    line.write(
      'POST /im/media HTTP/1.1\r\nHost: x\r\nContent-Type: multipart/form-data; boundary=end\r\n' +
        `Content-Length: 10000\r\nAuthorization: Bearer ${tokenOf(mobile)}\r\n\r\n`,
    )
    return line
  }
  const refused = begin('13800000008')
  for (let sent = 0; sent < 10; sent++) {
    refused.write('a'.repeat(1000))
    await sleep(30)
  }
  // As a browser, which reads when it has sent all.
  expect(await text(refused)).toContain('"msg":"账号已被禁用"')

  await once(begin('13800000001'), 'close')
})

test('pictures by name and of groups hold no foreign code and load nothing', async () => {
  const ask = async (path: string) => {
    const { statusCode, body, headers } = await office.app.inject(`/people/${path}`)
    expect([statusCode, headers['content-type']]).toEqual([200, 'image/svg+xml'])
    return body
  }
  expect(await ask(`avatar?name=${encodeURIComponent('欧阳雪晴')}`)).toContain('>雪晴<')
  expect(await ask(`avatar?name=${encodeURIComponent('<script> </svg>')}`)).not.toMatch(/<script|<\/svg>.+<\/svg>/)

  const { files } = office.office
  const about = { fileName: '图.png', bizCode: 'avatar', bizId: '', organizationId: null, userId: 1 }
  const portrait = files.address(
    await files.receive(
      Readable.from([await drawnAsJpeg('<svg xmlns="http://www.w3.org/2000/svg" width="900" height="900"/>')]),
      about,
    ),
  )
  office.office.staff.accounts.change(office.account('13800000002').id, { avatar: portrait })
  const members = [
    { avatarUrl: portrait },
    { avatarUrl: 'http://elsewhere/a.png' },
    { avatarUrl: '/static/../../package.json' },
    { name: '林晓雯' },
  ]
  const group = await ask(`avatar/group?request=${encodeURIComponent(JSON.stringify({ members }))}`)
  expect(group.match(/href="[^"]{1,23}/g)).toEqual(['href="data:image/webp;base64,'])
  expect(group).toContain('>晓雯<')
  const url = `/people/avatar/group?request=${encodeURIComponent(JSON.stringify({ members }))}`
  const { headers } = await office.app.inject({ url, headers: { 'accept-encoding': 'gzip' } })
  expect(headers['content-encoding']).toBe('gzip')
  const again = await office.app.inject({ url, headers: { 'if-none-match': headers.etag } })
  expect([again.statusCode, again.body]).toEqual([304, ''])
  for (const broken of ['', 'no json', '{"members":5}', '{"members":[null]}'])
    await ask(`avatar/group?request=${encodeURIComponent(broken)}`)
})

test('a file of a chat opens to those who see a message that names it, and goes with the last of them', async () => {
  const person = async (mobile: string) => {
    const { id, imId } = office.account(mobile)
    const token = office.office.im.tokens.issue(id, mobile, 2)
    const line = await openLine(office.address)
    await line.ask('hello', { token, clientId: mobile, platform: 2, position: 0, records: 0 })
    return { ...line, token, imId }
  }
  const [a, b, c, d] = await Promise.all(['13900000011', '13900000012', '13900000013', '13900000014'].map(person))
  const { data } = await upload(a.token, Buffer.from('picture'))
  const opens = async () => Promise.all([a, b, c, d].map(async ({ token }) => (await open(token, data.url)).ok))
  const picture = { type: 3, remoteMediaUrl: data.url }
  const send = (from: typeof a, to: typeof a, key: string, content: object) =>
    from.ask('send', { key, conversation: { type: 0, target: to.imId, line: 0 }, content: content as typeof picture })

  const { uid } = await send(a, b, '1', picture)
  // Whoever has only the address doesn't open it by sending it on.
  await send(c, d, '1', picture)
  expect(await opens()).toEqual([true, true, false, false])
  expect((await fetch(office.address + data.url)).status).toBe(404)

  const record = { ms: [{ ctype: 3, mru: data.url }] }
  const { uid: passedOn } = await send(b, c, '1', {
    type: 11,
    binaryContent: Buffer.from(JSON.stringify(record)).toString('base64'),
  })
  expect(await opens()).toEqual([true, true, true, false])
  await a.ask('recall', { uid })
  expect(await opens()).toEqual([true, true, true, false])
  // A long record is a file of its own.
  const long = (await upload(b.token, Buffer.from(JSON.stringify(record)), { name: 'record.data' })).data.url
  const { uid: asFile } = await send(b, d, '2', { type: 11, remoteMediaUrl: long })
  expect(await opens()).toEqual([true, true, true, true])
  await b.ask('recall', { uid: passedOn })
  expect(await opens()).toEqual([true, true, false, true])
  await b.ask('recall', { uid: asFile })
  expect(await opens()).toEqual([false, false, false, false])
  for (const { close } of [a, b, c, d]) close()
})

test('a record of hundreds of pictures opens whole, and goes whole', async () => {
  const [a, b] = ['13900000011', '13900000012'].map(office.account)
  const { files, im } = office.office
  const pictures = Array.from({ length: 450 }, (_, at) =>
    files.attachments.add({
      key: `${at}`.padStart(24, '-'),
      fileName: '图.jpg',
      contentType: 'image/jpeg',
      size: 1,
      bizCode: 'im',
      bizId: '',
      organizationId: null,
      userId: a.id,
      secret: true,
    }),
  )
  const { ask, close } = await openLine(office.address)
  await ask('hello', { token: im.tokens.issue(a.id, 'a', 2), clientId: 'a', platform: 2, position: 0, records: 0 })
  const { uid } = await ask('send', {
    key: 'record',
    conversation: { type: 0, target: b.imId, line: 0 },
    content: { type: 11, content: pictures.map(({ key }) => `/files/${key}/a.jpg`).join() },
  })
  const opening = () => pictures.filter(file => im.messageFiles.mayOpen(b.id, file)).length
  await vi.waitFor(() => expect(opening()).toBe(450))
  await ask('recall', { uid })
  expect(opening()).toBe(0)
  await vi.waitFor(() => expect(pictures.filter(({ id }) => files.attachments.get(id))).toEqual([]))
  close()
})

test('a login from while the machine’s clock was ahead throws out no later one', () => {
  const { im, sessions, store } = office.office
  const { tokens } = im
  const { id } = office.account('13900000015')
  const ask = (clientId: string, login: { since: number }) => tokens.find(tokens.issue(id, clientId, 2, login))!
  const logIn = (clientId: string) =>
    ask(clientId, sessions.find(sessions.open({ userId: id, organizationId: null, deviceToken: null, clientId }))!)
  const old = logIn('old')
  logIn('early')
  expect(tokens.isReplaced(old)).toBe(true)
  const ahead = Date.now() + 90 * 86_400_000
  for (const table of ['session', 'im_token'])
    store.query(`UPDATE ${table} SET since = ? WHERE userId = ? AND clientId = ?`).run(ahead, id, 'early')
  const next = logIn('next')
  expect(tokens.isReplaced(next)).toBe(false)
  // It wakes up, and asks again with the time of its login.
  const early = ask('early', { since: ahead })
  expect([tokens.isReplaced(next), tokens.isReplaced(early)]).toEqual([false, true])

  // Nothing is left of these logins but their tokens for messages.
  store.query('DELETE FROM session WHERE userId = ?').run(id)
  expect(tokens.isReplaced(logIn('last'))).toBe(false)
})

test('who stays connected for weeks can go on opening and sending pictures', async () => {
  const { tokens } = office.office.im
  const token = tokens.issue(office.account('13900000016').id, 'open', 2)
  const { ask, close } = await openLine(office.address)
  await ask('hello', { token, clientId: 'open', platform: 2, position: 0, records: 0 })
  const day = 86_400_000
  office.office.store.query('UPDATE im_token SET until = ? WHERE clientId = ?').run(Date.now() + day, 'open')
  await ask('ping', {})
  expect(tokens.find(token)!.until).toBeGreaterThan(Date.now() + 6 * day)
  close()
})
