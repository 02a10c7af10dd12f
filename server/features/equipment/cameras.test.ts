/*
 * Drives the camera routes over HTTP against a test office, with real ffmpeg processes and a
 * stand-by camera that notes who pulls from it. `adding` saves a device and gives its id;
 * `watching` opens a route as one person and gives back either the refusal or a reader for the
 * film. The first group works with the demo's picture and with refusals that come before any
 * process starts. The second needs ffmpeg and shares one camera and office among its tests, so a
 * test that leaves a watcher behind would disturb the next.
 */
import { spawnSync } from 'node:child_process'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { openCamera } from '~/tests/camera'
import { openTestOffice } from '~/tests/office'
import { encryptionWith } from '../../core/data/encryption'
import { openDevices } from './storedDevices'

const [boss, tech, sister] = ['13800000001', '13800000003', '13900000022']
/**
 * Where the program is missing, spawnSync doesn't throw but returns an `error`.
 */
const hasTool = !spawnSync('ffmpeg', ['-version']).error
/**
 * The quote, slash, at sign and colon would each break the address or the quoted line handed to
 * ffmpeg if they went in unencoded.
 */
const login = { username: 'eye', password: "o'pen/@:sesame" }

type Office = Awaited<ReturnType<typeof openTestOffice>>
const form = {
  agreementType: 2,
  name: '正门',
  addressIP: '127.0.0.1',
  port: '554',
  channelNum: '101',
  isReplay: 1,
  directorName: '周子昂',
  directorPhone: '13800000003',
  mountAddress: '正门',
  isPassengerFlow: 0,
  isThermalLmaging: 0,
  marking: '',
  manufacturer: '',
  extranetIP: '',
  extranetPort: '',
  ...login,
}
/**
 * Counts on through all tests, so that no two devices share a number.
 */
let number = 0
const adding =
  (office: Office) =>
  async (more: object = {}, isSimulated?: 1) => {
    await office.as(boss)('POST', 'device', { ...form, number: ++number, ...more })
    const { devices } = openDevices(office.office.store)
    // The id is that of the last device in the store, so devices must be added one after another,
    // not side by side.
    const { id } = devices.find({}).at(-1)!
    if (isSimulated) devices.change(id, { isSimulated })
    return id
  }
const watching =
  (office: Office) =>
  async (who: string, id: number, path = 'live') => {
    const abort = new AbortController()
    const reply = await fetch(`${office.address}/api/v1/device/camera/${id}/${path}`, {
      headers: { authorization: `Bearer ${office.token(who)}` },
      signal: abort.signal,
    })
    const isFilm = reply.headers.get('content-type')!.startsWith('video/')
    // A refusal comes as JSON, a film as bytes. The body can be read only once, so it goes either
    // to the JSON or to the reader.
    const { code, msg } = isFilm ? { code: 0, msg: '' } : ((await reply.json()) as { code: number; msg: string })
    const reader = isFilm ? reply.body!.getReader() : undefined
    return {
      code,
      msg,
      type: reply.headers.get('content-type')!,
      async bytes(least: number) {
        // Goes on where the last call stopped and may return more than was asked for. If the film
        // ends too early there is no value to join, and the throw fails the test.
        let bytes = Buffer.alloc(0)
        while (bytes.length < least) bytes = Buffer.concat([bytes, (await reader!.read()).value!])
        return bytes
      },
      /** True once the film has come to its end, false when it was broken off. */
      async ends() {
        // A response closed by `end()` finishes the reading with `done`; one cut by `destroy()`
        // makes the read reject.
        try {
          while (!(await reader!.read()).done);
          return true
        } catch {
          return false
        }
      },
      leave: () => abort.abort(),
    }
  }
const replay = (from: string, to: string) => `replay?from=2026-11-02 ${from}&to=2026-11-02 ${to}`

describe('the demo’s picture', () => {
  let office: Office
  beforeAll(async () => void (office = await openTestOffice()))
  afterAll(() => office.close())

  test('colleagues watch, each from a whole picture on, and miss none; without the tool they read why not', async () => {
    const id = await adding(office)({}, 1)
    const watch = watching(office)
    expect((await watch(sister, id)).code).toBe(403)
    const first = await watch(boss, id)
    // Without ffmpeg the spawn fails with ENOENT, which the route turns into this message; the
    // rest of the test needs film.
    if (!hasTool) return expect(first.msg).toMatch('未安装视频组件')
    expect(first.type).toMatch(/^video\/mp4; codecs="avc1\.[0-9a-f]{6}"$/)
    const second = await watch(tech, id)
    for (const { bytes } of [first, second]) {
      const film = await bytes(500_000)
      // An MP4 box starts with four bytes of length, then four letters of type.
      expect(film.toString('latin1', 4, 8)).toBe('ftyp')
      // An H.264 picture that needs no other one is of kind 5.
      const from = film.indexOf('mdat') + 4
      const kinds = []
      // In `mdat` each unit has its length in four bytes before it, and the low five bits of its
      // first byte are its kind: 0x65 & 31 is 5. A unit of length 10 at 100 puts the next at 114.
      for (let at = from; at + 5 < film.length && kinds.length < 4; at += 4 + film.readUInt32BE(at))
        kinds.push(film[at + 4] & 31)
      expect(kinds).toContain(5)
      const numbers: number[] = []
      // After the letters `mfhd` come four bytes of version and flags, then the fragment's number,
      // hence 8. The bound skips a box cut off at the end.
      for (let at = film.indexOf('mfhd'); at >= 0 && at + 12 < film.length; at = film.indexOf('mfhd', at + 4))
        numbers.push(film.readUInt32BE(at + 8))
      expect(numbers.length).toBeGreaterThan(5)
      // Compared with its own first number, as whoever joins later may start at 7 and must then
      // see 8, 9 and so on.
      expect(numbers).toEqual(numbers.map((_, at) => numbers[0] + at))
    }
    first.leave()
    second.leave()
  })

  test('an address that is none, a lost password, a span that is none, and a camera without a recorder reach no network', async () => {
    const [add, watch] = [adding(office), watching(office)]
    for (const addressIP of [
      "x' /etc/passwd",
      'file:///etc/passwd',
      '127.0.0.1/x',
      'a@b',
      "a'\noption x y",
      '127.0.0.1:80',
    ])
      expect((await watch(boss, await add({ addressIP }))).msg).toBe('摄像头地址不正确，请修改设备信息')
    const id = await add()
    const { devices } = openDevices(office.office.store)
    const { password } = devices.get(id)!
    // Encrypted under another secret, the password can't be decrypted with the office's own.
    devices.change(id, { password: encryptionWith('of before').encrypt(login.password) })
    expect((await watch(boss, id)).msg).toBe('摄像头密码已失效，请在设备信息中重新填写')
    devices.change(id, { password })
    expect((await watch(boss, id, replay('08:00:00', '09:00:00'))).msg).toBe('未配置录像机，无法回放，请联系管理员')
    // The span is checked before the recorder's settings, so these get another message than the
    // valid span above. Equal times fail because the start must be smaller.
    for (const span of [replay('09:00:00', '09:00:00'), replay('x', 'y'), 'replay'])
      expect((await watch(boss, id, span)).msg).toBe('结束时间需晚于开始时间')
    expect((await watch(boss, await add({ isReplay: 0 }), replay('08:00:00', '09:00:00'))).msg).toBe(
      '该摄像头不支持回放',
    )
  })
})

describe.runIf(hasTool)('a camera behind a login', () => {
  let camera: Awaited<ReturnType<typeof openCamera>>
  let office: Office
  beforeAll(async () => {
    camera = await openCamera({ user: login.username, password: login.password })
    // The recorder's login goes into the address as it stands, so it has to be encoded here;
    // encodeURIComponent leaves the quote alone.
    const recorder = {
      host: `127.0.0.1:${camera.port}`,
      user: login.username,
      password: encodeURIComponent(login.password).replace("'", '%27'),
      path: '/tracks/{channel}/?starttime={start}&endtime={end}',
    }
    office = await openTestOffice({ cameras: { livePort: camera.port, livePath: '/main', replay: recorder } })
  })
  afterAll(async () => {
    await office.close()
    await camera.close()
  })

  test('ten watch it with one pull, which ends after the last one; no login shows', async () => {
    const id = await adding(office)()
    // All ten share the key of this device's live picture. The pull is entered in the map before
    // anything is awaited, so even requests at the same time find it.
    const all = await Promise.all(Array.from({ length: 10 }, (_, at) => watching(office)(at % 2 ? tech : boss, id)))
    for (const { bytes } of all) await bytes(20_000)
    expect([camera.seen.pulls, camera.watching()]).toEqual([1, 1])
    expect(camera.seen.asked).toEqual([`rtsp://127.0.0.1:${camera.port}/main`])
    // Without `ps` there is no output and the check is skipped. Finding `pipe:0` proves that
    // ffmpeg is in the list, without which the missing password would mean nothing.
    const running = spawnSync('ps', ['axww', '-o', 'args']).stdout
    if (running) {
      expect(String(running)).toMatch('pipe:0')
      expect(String(running)).not.toMatch('sesame')
    }
    for (const { leave } of all.slice(1)) leave()
    await all[0].bytes(200_000)
    all[0].leave()
    await vi.waitFor(() => expect(camera.watching()).toBe(0))
  })

  test('whoever gives up waiting takes the picture from nobody', async () => {
    const id = await adding(office)()
    // Counted as a guest before the first picture comes, so giving up must lower the count without
    // ending the pull.
    const impatient = fetch(`${office.address}/api/v1/device/camera/${id}/live`, {
      headers: { authorization: `Bearer ${office.token(boss)}` },
      signal: AbortSignal.timeout(200),
    }).catch(() => {})
    const patient = await watching(office)(tech, id)
    await impatient
    // Longer than the five seconds a live pull outlasts its last guest: a wrongly set end would
    // strike within this time.
    const end = Date.now() + 7000
    while (Date.now() < end) await patient.bytes(1000)
    patient.leave()
  })

  test('whoever is logged out sees its end within a minute', async () => {
    // Must come before the watching, which sets the guard's interval. Timeouts stay real, as the
    // film depends on them.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
    const id = await adding(office)()
    const [leaves, stays] = [await watching(office)(tech, id), await watching(office)(boss, id)]
    office.office.sessions.endAll(office.account(tech).id)
    vi.advanceTimersByTime(60_000)
    vi.useRealTimers()
    expect(await leaves.ends()).toBe(true)
    await stays.bytes(200_000)
    stays.leave()
  })

  test('a recording is asked for by the recorder’s clock; the next search breaks it off', async () => {
    const id = await adding(office)()
    const first = await watching(office)(boss, id, replay('08:00:00', '09:30:05'))
    await first.bytes(20_000)
    // The wall clock goes in unshifted: 08:00:00 becomes T080000Z.
    expect(camera.seen.asked.at(-1)).toBe(
      `rtsp://127.0.0.1:${camera.port}/tracks/101/?starttime=20261102T080000Z&endtime=20261102T093005Z`,
    )
    const second = await watching(office)(boss, id, replay('08:30:00', '09:30:05'))
    // The second search destroys this person's earlier replay, so the film breaks off instead of
    // ending.
    expect(await first.ends()).toBe(false)
    await second.bytes(20_000)
    second.leave()
    await vi.waitFor(() => expect(camera.watching()).toBe(0))
    const unknown = await adding(office)({ channelNum: '' })
    expect((await watching(office)(boss, unknown, replay('08:00:00', '09:30:05'))).msg).toBe(
      '该摄像头未填写通道号，无法回放，请修改设备信息',
    )
  })

  test('a wrong password is called so, and stays out of the log', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    const id = await adding(office)({ password: 'sesame, wrong' })
    expect((await watching(office)(boss, id)).msg).toBe('摄像头的用户名或密码不正确，请联系管理员')
    expect(log.mock.calls.flat().join(' ')).toMatch('401')
    expect(log.mock.calls.flat().join(' ')).not.toMatch(/sesame|eye/)
    log.mockRestore()
  })

  test('a camera that goes away ends its film, and plays when it is back; the office closes while somebody watches', async () => {
    const own = await openCamera()
    const other = await openTestOffice({ cameras: { livePort: own.port, livePath: '/' } })
    const id = await adding(other)({ username: 'eye', password: 'open' })
    const status = async () => (await other.as(boss)('GET', `device/detail/${id}`)).data.status
    await vi.waitFor(async () => expect(await status()).toBe(1))
    const film = await watching(other)(boss, id)
    await film.bytes(20_000)
    // ffmpeg exits when its source is gone, and the pull then ends its watchers' responses
    // properly and leaves the map, so the next one to watch starts afresh.
    await own.close()
    expect(await film.ends()).toBe(true)
    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    expect((await watching(other)(boss, id)).msg).toBe('摄像头暂时无法连接，请稍后再试')
    log.mockRestore()
    const back = await openCamera({ port: own.port })
    const again = await watching(other)(boss, id)
    await again.bytes(20_000)
    // Reading begins before the office closes, which must end the open film itself rather than
    // wait for the watcher to leave.
    const end = again.ends()
    await other.close()
    await end
    await vi.waitFor(() => expect(back.watching()).toBe(0))
    await back.close()
  })
})
