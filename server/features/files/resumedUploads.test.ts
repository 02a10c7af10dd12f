import { createHash, randomBytes } from 'node:crypto'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { type ClientRequest, type IncomingMessage, request as ask } from 'node:http'
import { dirname } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const [owner, other, stranger] = ['13800000002', '13800000003', '13800000009']
const bytes = randomBytes(24 * 1024 * 1024)
const begin = (mobile: string, mark: string, size = bytes.length) =>
  office.as(mobile)('POST', 'attachment/rest', { mark, size, fileName: '片.mp4', bizCode: 1001 })

/** Sends from there on, `until` a byte where the phone falls silent. */
const rest = (mobile: string, key: string, from: number, until = bytes.length) => {
  let sent!: ClientRequest
  const reply = new Promise<{ code: number; data: { id: number; from?: number } } | undefined>(resolve => {
    const headers = {
      authorization: `Bearer ${office.token(mobile)}`,
      'content-type': 'application/octet-stream',
      'content-length': bytes.length - from,
    }
    sent = ask(
      `${office.address}/api/v1/attachment/rest/${key}?from=${from}`,
      { method: 'PATCH', headers },
      reply =>
        void text(reply).then(
          said => resolve(JSON.parse(said)),
          () => resolve(undefined),
        ),
    )
    sent.on('error', () => resolve(undefined))
    sent.write(bytes.subarray(from, until))
    if (until === bytes.length) sent.end()
  })
  return { reply, cut: () => sent.destroy() }
}
const stored = (id: number) => readFileSync(office.office.files.path(office.office.files.attachments.get(id)!))
const print = (some: Buffer) => createHash('sha256').update(some).digest('hex')

test('a large file goes on after cuts, silence and races, and comes out byte for byte', async () => {
  let at = (await begin(owner, 'a')).data as { key: string; from: number }
  expect(at.from).toBe(0)
  // A line cut in the middle of a write, one that is silent and never closed, and two that bring the same at once.
  for (const how of ['cut', 'silent', 'cut', 'silent', 'both']) {
    const [until, before] = [at.from + 4e6 + 12_345, at.from]
    const line = rest(owner, at.key, at.from, until)
    if (how === 'both') void rest(owner, at.key, at.from, until - 1e6)
    await sleep(how === 'cut' ? 8 : 60)
    if (how === 'cut') line.cut()
    at = (await begin(owner, 'a')).data
    expect(at.from).toBeGreaterThanOrEqual(before)
    expect(at.from).toBeLessThanOrEqual(until)
  }
  // A phone that is wrong about what the office has is told, and nothing is written there; more may have come meanwhile.
  const from = (await rest(owner, at.key, at.from - 1).reply)!.data.from!
  expect(from).toBeGreaterThanOrEqual(at.from)
  const done = (await rest(owner, at.key, from).reply)!
  expect(print(stored(done.data.id))).toBe(print(bytes))

  // The answer may have been lost; a deleted one begins anew.
  expect((await begin(owner, 'a')).data).toEqual(done.data)
  expect((await office.as(owner)('DELETE', `attachment/${done.data.id}`)).code).toBe(0)
  expect((await begin(owner, 'a')).data.from).toBe(0)
})

test('after a power cut, what the disk may have lost at the end of a half is sent again', async () => {
  const { key } = (await begin(owner, 'd')).data
  const { id } = (await rest(owner, key, 0).reply)!.data
  // Deleted: the office knows nothing of it any more, as after a start.
  await office.as(owner)('DELETE', `attachment/${id}`)
  writeFileSync(office.office.files.arriving(key), Buffer.concat([bytes.subarray(0, 5e6), Buffer.alloc(4096)]))
  const { from } = (await begin(owner, 'd')).data
  expect(from).toBeGreaterThan(4.9e6)
  expect(print(stored((await rest(owner, key, from).reply)!.data.id))).toBe(print(bytes))
})

test('nobody goes on with the file of somebody else; what is refused leaves nothing', async () => {
  const { key } = (await begin(owner, 'b')).data
  expect((await rest(other, key, 0).reply)?.code).toBe(404)
  expect((await begin(other, 'b')).data.key).not.toBe(key)
  // Who has room for small files only sends them in one piece.
  expect((await begin(stranger, 'b')).code).toBe(404)
  expect((await begin(owner, 'b', 1_048_576_000)).msg).toBe('文件最大支持1GB')
  expect(readdirSync(dirname(office.office.files.arriving(key)))).toEqual([])
})

test('an upload that broke off keeps its bytes, and nothing of its request', async () => {
  setFlagsFromString('--expose-gc')
  const collect = runInNewContext('gc') as () => void
  const asked: WeakRef<object>[] = []
  const note = (request: IncomingMessage) =>
    void (request.method === 'PATCH' && asked.push(new WeakRef<object>(request)))
  office.app.server.on('request', note)
  const line = rest(owner, (await begin(owner, 'c')).data.key, 0, 5e6)
  await expect.poll(() => asked.length).toBe(1)
  line.cut()
  // A value that `poll` has seen would live on.
  await expect
    .poll(() => {
      collect()
      return !asked[0].deref()
    })
    .toBe(true)
  office.app.server.off('request', note)
})
