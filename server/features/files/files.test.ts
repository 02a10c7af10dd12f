import { existsSync, mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { Agent, request as ask } from 'node:http'
import { dirname } from 'node:path'
import { text } from 'node:stream/consumers'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { shares } from '~/server/core/requests/accountLimits'
import { kind } from '~/server/core/data/records'
import { drawnAsJpeg } from '~/server/core/data/thumbnails'
import { openTestOffice } from '~/tests/office'
import { hugePng } from '~/tests/pictures'

/** A disk that is full after so many bytes. */
const disk = vi.hoisted(() => ({ room: Infinity }))
vi.mock('node:fs', async load => {
  const fs = await load<typeof import('node:fs')>()
  const createWriteStream: typeof fs.createWriteStream = (...given) => {
    const stream = fs.createWriteStream(...given)
    const write = stream._write.bind(stream)
    stream._writev = undefined
    stream._write = (chunk, encoding, done) => {
      disk.room -= (chunk as Buffer).length
      if (disk.room < 0) done(Object.assign(new Error('no space left on device'), { code: 'ENOSPC' }))
      else write(chunk, encoding, done)
    }
    return stream
  }
  return { ...fs, createWriteStream }
})

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const [manager, colleague, foreignManager, stranger] = ['13800000001', '13800000002', '13900000022', '13800000009']
const agent = new Agent({ keepAlive: true, maxSockets: 1 })

/** Over one connection, as a phone's requests may come. */
const send = async (mobile: string, body: FormData, path = '/api/v1/attachment/upload') => {
  const form = new Response(body)
  const bytes = Buffer.from(await form.arrayBuffer())
  const headers = {
    authorization: `Bearer ${office.token(mobile)}`,
    'content-type': form.headers.get('content-type')!,
    'content-length': bytes.length,
  }
  return new Promise<{ code: number; msg: string; data: { id: number; url: string } }>((resolve, reject) => {
    const sent = ask(
      office.address + path,
      { method: 'POST', headers, agent },
      reply => void text(reply).then(said => resolve(JSON.parse(said))),
    )
    sent.on('error', reject)
    sent.end(bytes)
  })
}
const formOf = (size: number, name = '图.png', fields: Record<string, string> = {}) => {
  const form = new FormData()
  for (const [key, value] of Object.entries(fields)) form.append(key, value)
  form.append('file', new Blob([new Uint8Array(size)], { type: 'image/png' }), name)
  return form
}
const isThere = (id: number) => {
  const found = office.office.files.attachments.get(id)
  return !!found && existsSync(office.office.files.path(found))
}

test('only owners and the managers of a file’s own company delete it, and nothing that is still shown', async () => {
  const { im, staff } = office.office
  const organizationId = String(staff.organizationsOf(office.account(colleague).id)[0].id)
  const upload = async (fields = {}) =>
    (await send(colleague, formOf(10, undefined, { organizationId, ...fields }))).data
  const drop = async (mobile: string, id: number) => (await office.as(mobile)('DELETE', `attachment/${id}`)).code

  const { id } = await upload()
  expect(await drop(foreignManager, id)).toBe(403)
  expect(isThere(id)).toBe(true)
  expect(await drop(manager, id)).toBe(0)
  await vi.waitFor(() => expect(isThere(id)).toBe(false))

  const picture = await upload({ bizCode: 'im' })
  expect([await drop(manager, picture.id), await drop(colleague, picture.id)]).toEqual([403, 403])

  const sent = await upload()
  office.office.atomic(() =>
    im.send(
      office.account(colleague).imId,
      { type: 0, target: office.account(manager).imId, line: 0 },
      { type: 3, remoteMediaUrl: `http://office${sent.url}` },
    ),
  )
  expect(await drop(colleague, sent.id)).toBe(0)
  expect(isThere(sent.id)).toBe(true)
})

test('names may be long and broken, and their files still open', async () => {
  const face = '😀'
  const { files } = office.office
  const { data } = await send(colleague, formOf(3, `${face.repeat(300)}.png`))
  const broken = files.attachments.change((await send(colleague, formOf(3))).data.id, { fileName: `${face[1]}.png` })
  for (const url of [data.url, files.address(broken)]) {
    const { status, headers } = await fetch(office.address + url, { headers: office.pass(colleague) })
    expect([status, headers.get('content-type')]).toEqual([200, 'image/png'])
  }
})

test('a portrait is an own, open picture, stored by its short address', async () => {
  const set = async (avarter: string) => (await office.as(colleague)('PUT', 'user/avatar', { avarter })).code
  const { url } = (await send(colleague, formOf(3))).data
  expect(await set(`${url}?${'x'.repeat(1000)}`)).toBe(0)
  expect(office.account(colleague).avatar).toBe(url)
  const card = await send(colleague, formOf(3), '/api/v1/real/idcard/upload')
  const secret = office.office.files.address(office.office.files.attachments.get(card.data.id)!)
  const letter = (await send(colleague, formOf(3, '简历.pdf'))).data.url
  for (const wrong of [secret, letter, `${url}${'x'.repeat(1e6)}`]) expect(await set(wrong)).not.toBe(0)
})

test('no picture arrives that unpacks to more than a phone can hold, whatever it is called; pages get copies of large ones', async () => {
  const upload = (side: number, name: string, path?: string) => {
    const form = new FormData()
    form.append('file', new Blob([hugePng(side)]), name)
    return send(colleague, form, path)
  }
  for (const name of ['图.png', '图.txt']) expect((await upload(8000, name)).msg).toBe('图片尺寸过大，请压缩后上传')
  const sides = async ({ data }: { data: { url: string } }) =>
    Promise.all(
      ['', '?screen=1', '?page=1', '?chat=1', '?small=1'].map(async copy => {
        const reply = await fetch(`${office.address}${data.url}${copy}`, { headers: office.pass(colleague) })
        return (await sharp(await reply.arrayBuffer()).metadata()).width
      }),
    )
  expect([await sides(await upload(3000, '图.txt')), await sides(await upload(1900, '图.png'))]).toEqual([
    [3000, 2000, 1080, 720, 320],
    [1900, 1900, 1080, 720, 320],
  ])
})

test('files of forms are for colleagues, portraits for everybody', async () => {
  const opens = async (url: string, mobile?: string) =>
    (await fetch(office.address + url, { headers: mobile ? office.pass(mobile) : {} })).ok
  const contract = (await send(colleague, formOf(3, '合同.pdf'))).data.url
  const card = (await send(stranger, formOf(3))).data.url
  expect([await opens(contract), await opens(contract, manager), await opens(contract, stranger)]).toEqual([
    false,
    true,
    false,
  ])
  expect([await opens(card, stranger), await opens(office.account(colleague).avatar)]).toEqual([true, true])
  const portrait = office.office.files.attachments.first({ key: office.account(colleague).avatar.split('/')[2] })!
  writeFileSync(
    office.office.files.path(portrait),
    await drawnAsJpeg('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'),
  )
  const tile = (url: string) =>
    fetch(
      `${office.address}/people/avatar/group?request=${encodeURIComponent(JSON.stringify({ members: [{ avatarUrl: url }] }))}`,
    ).then(reply => reply.text())
  expect([
    (await tile(card)).includes('base64'),
    (await tile(office.account(colleague).avatar)).includes('base64'),
  ]).toEqual([false, true])
})

test('who has left one of two companies opens its files no more, but their own, and those that the other one shows', async () => {
  const leaver = '13800000005'
  const { staff, store } = office.office
  const [left, stays] = staff.organizationsOf(office.account(leaver).id).map(({ id }) => id)
  const upload = async (who: string) => (await send(who, formOf(10, undefined, { organizationId: String(left) }))).data
  const files = [await upload(manager), await upload(manager), await upload(leaver)]
  const urls = files.map(({ url }) => url)
  // Somebody of the first company has a part in the work of the other one.
  kind<{ organizationId: number; attachments: object[] }>(store, 'material').add({
    organizationId: stays,
    attachments: [files[1]],
  })
  const opened = async () =>
    Promise.all(urls.map(async url => (await fetch(office.address + url, { headers: office.pass(leaver) })).ok))
  expect(await opened()).toEqual([true, true, true])
  staff.memberships.remove(staff.membership(office.account(leaver).id, left)!.id)
  expect(await opened()).toEqual([false, true, true])
  // An address gives no right, wherever it is written.
  const { imId } = office.account(leaver)
  const { code } = await office.as(leaver)('POST', 'custom/own/add', {
    organizationId: stays,
    name: '客户',
    phone: '13900001111',
    comment: `${office.address}${urls[0]}`,
  })
  office.office.atomic(() =>
    office.office.im.send(imId, { type: 0, target: imId, line: 0 }, { type: 1, searchableContent: urls[0] }),
  )
  staff.accounts.change(office.account(leaver).id, { name: urls[0] })
  expect([code, await opened(), (await fetch(office.address + urls[0])).ok]).toEqual([0, [false, true, true], false])
})

test('people without a company store 50 MB, however many files come at once; a flood of fields stops nobody', async () => {
  const replies = await Promise.all(
    [1, 2, 3].map(() =>
      fetch(`${office.address}/api/v1/attachment/upload`, {
        method: 'POST',
        headers: { authorization: `Bearer ${office.token(stranger)}` },
        body: formOf(20e6),
      }).then(reply => reply.json()),
    ),
  )
  expect(replies.filter(({ code }) => !code)).toHaveLength(2)
  const many = formOf(
    10,
    undefined,
    Object.fromEntries(Array.from({ length: 60 }, (_, at) => [`field ${at}`, 'x'.repeat(1e6)])),
  )
  expect((await send(stranger, many)).msg).toBe('提交的内容过大，请精简或压缩后重试')
  expect((await send(stranger, formOf(10))).code).toBe(0)
})

test('thousands of empty files end, too, and at work those that nothing shows', async () => {
  let taken = 0
  for (let at = 0; at < 201; at++) if (!(await send('13800000006', formOf(0))).code) taken++
  expect(taken).toBe(200)
  const { stored } = shares.employee
  shares.employee.stored = 300_000
  const notes = kind<{ text: string }>(office.office.store, 'note')
  const afterFour = async (mobile: string, isShown: boolean) => {
    for (const at of [1, 2, 3, 4]) {
      office.office.files.attachments.add({
        key: `${mobile}-${at}`,
        fileName: 'a',
        contentType: '',
        size: 1,
        bizCode: '',
        bizId: '',
        organizationId: null,
        userId: office.account(mobile).id,
      })
      if (isShown) notes.add({ text: `/files/${mobile}-${at}/a` })
    }
    return (await send(mobile, formOf(0))).msg
  }
  expect([await afterFour('13800000003', true), await afterFour('13800000004', false)]).toEqual([
    '上传成功',
    '未提交的附件过多，请先提交或删除',
  ])
  shares.employee.stored = stored
})

test('on a full disk people read, hear what is wrong, and go on when there is room', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { store, sessions } = office.office
  const { id } = (await send(colleague, formOf(10))).data
  disk.room = 100_000
  expect((await send(colleague, formOf(5e6))).msg).toBe('服务器存储空间不足，请联系管理员')
  disk.room = Infinity

  const read = office.as(colleague)
  const token = office.token(colleague)
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3 * 86_400_000 })
  store.sql.pragma('query_only = 1')
  expect(sessions.find(token)).toBeDefined()
  expect((await read('GET', 'user/person')).code).toBe(0)
  expect((await read('DELETE', `attachment/${id}`)).code).toBe(500)
  expect(isThere(id)).toBe(true)
  store.sql.pragma('query_only = 0')
  vi.useRealTimers()
  expect((await read('DELETE', `attachment/${id}`)).code).toBe(0)
  logged.mockRestore()
})

test('at night goes what was never sent, in a chat or by a form; what is shown, secret or young stays', async () => {
  const { scheduledJobs, files, im } = office.office
  const month = new Date(Date.now() - 31 * 86_400_000)
  const upload = async (fields = {}, path?: string, time = month) => {
    const { id } = (await send(colleague, formOf(3, undefined, fields), path)).data
    utimesSync(files.path(files.attachments.get(id)!), time, time)
    return id
  }
  const [unsent, young, card, shown] = [
    await upload(),
    await upload({}, undefined, new Date()),
    await upload({}, '/api/v1/real/idcard/upload'),
    await upload(),
  ]
  const [kept, packed, forgotten] = [1, 2, 3].map(at => {
    const { id, key } = files.attachments.add({
      key: `${at}`.repeat(24),
      fileName: '图.png',
      contentType: '',
      size: 3,
      bizCode: 'im',
      bizId: '',
      organizationId: null,
      userId: office.account(colleague).id,
      secret: true,
    })
    mkdirSync(dirname(files.path({ key })), { recursive: true })
    writeFileSync(files.path({ key }), 'abc')
    utimesSync(files.path({ key }), month, month)
    return { id, url: `/files/${key}/a.png` }
  })
  const say = (content: object) =>
    office.office.atomic(() =>
      im.send(
        office.account(colleague).imId,
        { type: 0, target: office.account(manager).imId, line: 0 },
        content as { type: number },
      ),
    )
  say({ type: 3, remoteMediaUrl: kept.url })
  say({
    type: 11,
    binaryContent: Buffer.from(JSON.stringify({ ms: [{ remoteMediaUrl: packed.url }] })).toString('base64'),
  })
  await office.as(colleague)('PUT', 'user/avatar', { avarter: files.address(files.attachments.get(shown)!) })
  const half = files.arriving('half')
  writeFileSync(half, '')
  utimesSync(half, month, month)

  await scheduledJobs.tick(Date.now() + 24 * 3_600_000)
  await vi.waitFor(() =>
    expect([isThere(unsent), isThere(forgotten.id), existsSync(half)]).toEqual([false, false, false]),
  )
  expect([young, card, kept.id, packed.id, shown].map(isThere)).toEqual([true, true, true, true, true])
})
