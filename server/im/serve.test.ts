import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(async () => {
  const { attachments, remove } = office.office.files
  await Promise.all(attachments.find({ bizCode: 'im' }).map(({ id }) => remove(id)))
  await office.close()
})

const upload = async (token: string, bytes: Buffer, name = '图.png') => {
  const body = new FormData()
  body.append('file', new Blob([new Uint8Array(bytes)]), name)
  return (await fetch(`${office.address}/im/media`, { method: 'POST', headers: { authorization: `Bearer ${token}` }, body })).json()
}

test('media: up to 100 MiB, for those whose account is open', async () => {
  const { id } = office.account('13800000001')
  const token = office.office.im.tokens.issue(id, 'phone', 2)
  const largest = 100 * 1024 * 1024
  const { code, data } = await upload(token, Buffer.alloc(largest, 1))
  expect(code).toBe(0)
  const back = await fetch(office.address + data.url)
  expect((await back.arrayBuffer()).byteLength).toBe(largest)
  expect((await upload(token, Buffer.alloc(largest + 1))).code).not.toBe(0)
  expect((await upload('made up', Buffer.alloc(1))).code).not.toBe(0)
  const disabled = office.office.im.tokens.issue(office.account('13800000008').id, 'phone', 2)
  expect((await upload(disabled, Buffer.alloc(1))).code).not.toBe(0)
})

test('pictures by name and of groups hold no foreign code and load nothing', async () => {
  const ask = async (path: string) => {
    const { statusCode, body, headers } = await office.app.inject(`/people/${path}`)
    expect([statusCode, headers['content-type']]).toEqual([200, 'image/svg+xml'])
    return body
  }
  expect(await ask(`avatar?name=${encodeURIComponent('欧阳雪晴')}`)).toContain('>雪晴<')
  expect(await ask(`avatar?name=${encodeURIComponent('<script> </svg>')}`)).not.toMatch(/<script|<\/svg>.+<\/svg>/)

  const token = office.office.im.tokens.issue(office.account('13800000001').id, 'phone', 2)
  const { data } = await upload(token, Buffer.from('picture'))
  const members = [{ avatarUrl: data.url }, { avatarUrl: 'http://elsewhere/a.png' }, { avatarUrl: '/static/../../package.json' }, { name: '林晓雯' }]
  const drawn = await ask(`avatar/group?request=${encodeURIComponent(JSON.stringify({ members }))}`)
  expect(drawn.match(/href="[^"]*"/g)).toEqual([`href="data:image/png;base64,${Buffer.from('picture').toString('base64')}"`])
  expect(drawn).toContain('>晓雯<')
  for (const broken of ['', 'no json', '{"members":5}', '{"members":[null]}']) await ask(`avatar/group?request=${encodeURIComponent(broken)}`)
})
