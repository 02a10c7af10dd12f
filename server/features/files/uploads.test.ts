import { expect, test, vi } from 'vitest'
import { formOf, uploadOffice } from '~/tests/uploadOffice'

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
const [manager, colleague, foreignManager] = ['13800000001', '13800000002', '13900000022']
const { office, send, isThere } = uploadOffice()

test('only owners and the managers of a file’s own company delete it, and nothing that is still shown', async () => {
  const { im, staff } = office().office
  const organizationId = String(staff.organizationsOf(office().account(colleague).id)[0].id)
  const upload = async (fields = {}) =>
    (await send(colleague, formOf(10, undefined, { organizationId, ...fields }))).data
  const drop = async (mobile: string, id: number) => (await office().as(mobile)('DELETE', `attachment/${id}`)).code

  const { id } = await upload()
  expect(await drop(foreignManager, id)).toBe(403)
  expect(isThere(id)).toBe(true)
  expect(await drop(manager, id)).toBe(0)
  await vi.waitFor(() => expect(isThere(id)).toBe(false))

  const picture = await upload({ bizCode: 'im' })
  expect([await drop(manager, picture.id), await drop(colleague, picture.id)]).toEqual([403, 403])

  const sent = await upload()
  office().office.atomic(() =>
    im.send(
      office().account(colleague).imId,
      { type: 0, target: office().account(manager).imId, line: 0 },
      { type: 3, remoteMediaUrl: `http://office${sent.url}` },
    ),
  )
  expect(await drop(colleague, sent.id)).toBe(0)
  expect(isThere(sent.id)).toBe(true)
})

test('on a full disk people read, hear what is wrong, and go on when there is room', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { store, sessions } = office().office
  const { id } = (await send(colleague, formOf(10))).data
  disk.room = 100_000
  expect((await send(colleague, formOf(5e6))).msg).toBe('服务器存储空间不足，请联系管理员')
  disk.room = Infinity

  const read = office().as(colleague)
  const token = office().token(colleague)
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
