import { type ChildProcess, spawn } from 'node:child_process'
import type { ServerResponse } from 'node:http'
import type { FastifyReply, FastifyRequest } from 'fastify'
import { camera } from '~/model/rules/devices'
import { readMoment, timestampToDateTimeString } from '~/model/rules/dates'
import { failure } from '../../core/requests/replies'
import { whoAsks } from '../../core/requests/whoAsks'
import { refuse } from '../../core/refusal'
import type { FeatureContext } from '../../core/featureContext'
import { encryptionWith } from '../../core/data/encryption'
import type { Cameras } from '../../core/settings'
import type { Devices, StoredDevice } from './storedDevices'
import { type Fragment, openFragments, typeOf } from './filmFragments'

/** So long a camera may show nothing. */
const patience = 20_000
/** After the last one has left, others may come at once. */
const afterglow = 5000
/** What may wait for a slow phone, in bytes: some seconds of film. */
const most = 1_000_000
/** Pieces since the last whole picture that are kept for those who come later: a minute. */
const longest = 300

interface Watcher {
  out: ServerResponse
  /** Can't keep up: the next whole picture is where it goes on. */
  isBehind: boolean
}
interface Pull {
  process: ChildProcess
  head?: Buffer
  /** Since the last whole picture: whoever comes later starts at once. */
  recent: Buffer[]
  watchers: Set<Watcher>
  /** With those who still wait for the first picture. */
  guests: number
  ready: Promise<unknown>
  end?: NodeJS.Timeout
}

const withoutLogins = (text: string) => text.replace(/\/\/\S*/g, '//…')
const isHost = (host: string) => /^[\w.-]+$|^\[?[\da-fA-F:]+\]?$/.test(host)

/** The recorder's own way: wall clock, with a fixed Z. */
const recorderTime = (time: number) => `${timestampToDateTimeString(time).replaceAll(/[-:]/g, '').replace(' ', 'T')}Z`

const out = [
  '-movflags',
  '+empty_moov+default_base_moof+frag_keyframe',
  '-frag_duration',
  '200000',
  '-flush_packets',
  '1',
  '-f',
  'mp4',
  'pipe:1',
]
const quiet = ['-hide_banner', '-loglevel', 'error', '-nostdin']

/** A camera's stream is pulled once for all who watch, and repacked into what browsers play. */
export const serveCameras = (
  { app, office }: Pick<FeatureContext, 'app' | 'office'>,
  { devices }: Devices,
  { livePort, livePath, replay }: Cameras,
) => {
  const { decrypt } = encryptionWith(office.settings.secret)
  const pulls = new Map<string, Pull>()

  /** The address goes in by stdin: no login among the arguments, no text of a user either. */
  const overNetwork = (address: string) => {
    const process = spawn('ffmpeg', [
      ...quiet.slice(0, 3),
      '-f',
      'concat',
      '-safe',
      '0',
      '-protocol_whitelist',
      'pipe,rtsp,tcp,udp,rtp',
      '-i',
      'pipe:0',
      '-map',
      '0:v:0',
      '-map',
      '0:a:0?',
      '-c:v',
      'copy',
      '-c:a',
      'aac',
      '-b:a',
      '48k',
      ...out,
    ])
    process.stdin.on('error', () => {})
    process.stdin.end(
      `ffconcat version 1.0\nfile '${address.replaceAll("'", '%27')}'\noption rtsp_transport tcp\noption fpsprobesize 0\n`,
    )
    return process
  }
  /** The demo's: a moving picture with the time that is meant. */
  const testPicture = (from: number, to?: number) => {
    const seconds = Math.floor(from / 1000) - new Date(from).getTimezoneOffset() * 60
    const clock = `drawtext=text='%{pts\\:gmtime\\:${seconds}}':x=24:y=h-64:fontsize=34:fontcolor=white:box=1:boxcolor=black@0.6:boxborderw=8`
    return spawn('ffmpeg', [
      ...quiet,
      '-re',
      '-f',
      'lavfi',
      '-i',
      `testsrc2=size=960x540:rate=15,${clock}`,
      ...(to ? ['-t', String((to - from) / 1000)] : []),
      '-c:v',
      'libx264',
      '-preset',
      'ultrafast',
      '-tune',
      'zerolatency',
      '-pix_fmt',
      'yuv420p',
      '-g',
      '30',
      '-b:v',
      '2M',
      '-maxrate',
      '2M',
      '-bufsize',
      '1M',
      ...out,
    ])
  }

  /** Of an office that went on without its secrets, as with half a backup. */
  const passwordOf = ({ password }: StoredDevice) => {
    try {
      return decrypt(password)
    } catch {
      return refuse('摄像头密码已失效，请在设备信息中重新填写')
    }
  }
  const addressOf = (device: StoredDevice, from?: number, to?: number) => {
    const { username, addressIP, channelNum } = device
    if (from === undefined) {
      if (!isHost(addressIP)) refuse('摄像头地址不正确，请修改设备信息')
      return `rtsp://${encodeURIComponent(username)}:${encodeURIComponent(passwordOf(device))}@${addressIP}:${livePort}${livePath}`
    }
    if (!replay) return refuse('未配置录像机，无法回放，请联系管理员')
    if (!channelNum && replay.path.includes('{channel}')) refuse('该摄像头未填写通道号，无法回放，请修改设备信息')
    const path = replay.path
      .replace('{channel}', encodeURIComponent(channelNum))
      .replace('{start}', recorderTime(from))
      .replace('{end}', recorderTime(to!))
    return `rtsp://${replay.user}:${replay.password}@${replay.host}${path}`
  }

  const finish = (key: string, pull: Pull, leave = (out: ServerResponse): unknown => out.end()) => {
    clearTimeout(pull.end)
    if (pulls.get(key) === pull) pulls.delete(key)
    pull.process.kill('SIGKILL')
    // What is still in the pipe is for nobody.
    pull.process.stdout?.resume()
    for (const { out } of pull.watchers) leave(out)
    pull.watchers.clear()
  }

  /** Of what is live a slow phone misses some; what was kept waits for it. */
  const start = (key: string, process: ChildProcess, isLive: boolean): Pull => {
    let [ready, fail]: [(value?: unknown) => void, (error: Error) => void] = [() => {}, () => {}]
    const pull: Pull = {
      process,
      recent: [],
      watchers: new Set(),
      guests: 0,
      ready: new Promise((resolve, reject) => ([ready, fail] = [resolve, reject])),
    }
    pull.ready.catch(() => {})
    const film = process.stdout!
    const silence = setTimeout(() => (film.isPaused() ? silence.refresh() : process.kill('SIGKILL')), patience)
    const take = ({ bytes, isWhole }: Fragment) => {
      if (isWhole) pull.recent = [bytes]
      else if (pull.recent.length && pull.recent.length < longest) pull.recent.push(bytes)
      else pull.recent = []
      ready()
      for (const watcher of pull.watchers) {
        const { out, isBehind } = watcher
        if (isBehind && (!isWhole || out.writableNeedDrain)) continue
        out.write(bytes)
        const isFull = out.writableLength > most
        watcher.isBehind = isLive && isFull
        if (isLive || !isFull || film.isPaused()) continue
        film.pause()
        out.once('drain', () => film.resume())
      }
    }
    const read = openFragments(head => (pull.head = head), take)
    film.on('data', chunk => {
      silence.refresh()
      if (!read(chunk)) process.kill('SIGKILL')
    })
    let said = ''
    process.stderr!.on('data', chunk => (said = `${said}${chunk}`.slice(0, 5000)))
    process.on('error', fail)
    process.on('close', () => {
      clearTimeout(silence)
      const reason = withoutLogins(said).trim()
      if (reason && !pull.head) console.error(`camera, ${key}:`, reason)
      fail(new Error(reason))
      finish(key, pull)
    })
    pulls.set(key, pull)
    return pull
  }

  const refusalOf = ({ code, message }: NodeJS.ErrnoException, isLive: boolean) => {
    const whose = isLive ? '摄像头' : '录像机'
    if (code === 'ENOENT') return '服务器未安装视频组件（ffmpeg），请联系管理员'
    if (message.includes(' 401 ')) return `${whose}的用户名或密码不正确，请联系管理员`
    if (message.includes(' 404 ') && !isLive) return '该时间段没有录像'
    return `${whose}暂时无法连接，请稍后再试`
  }

  const watch = async (request: FastifyRequest, reply: FastifyReply, key: string, make: () => ChildProcess) => {
    const isLive = key.startsWith('live')
    const pull = pulls.get(key) ?? start(key, make(), isLive)
    const { raw } = reply
    const watcher: Watcher = { out: raw, isBehind: false }
    clearTimeout(pull.end)
    pull.guests++
    raw.once('close', () => {
      pull.watchers.delete(watcher)
      if (!--pull.guests) pull.end = setTimeout(() => finish(key, pull), isLive ? afterglow : 0).unref()
    })
    await pull.ready.catch(error => refuse(refusalOf(error, isLive)))
    const type = typeOf(pull.head!) || refuse('画面不是H.264格式，无法播放，请联系管理员')
    if (raw.destroyed) return
    reply.hijack()
    raw.writeHead(200, {
      'content-type': type,
      'cache-control': 'no-store',
      'x-accel-buffering': 'no',
      'x-content-type-options': 'nosniff',
    })
    for (const bytes of [pull.head!, ...pull.recent]) raw.write(bytes)
    watcher.isBehind = !pull.recent.length
    pull.watchers.add(watcher)
    // Whoever loses the company or is logged out elsewhere watches no longer than a minute.
    const guard = setInterval(() => {
      try {
        seen(request)
      } catch {
        pull.watchers.delete(watcher)
        raw.end()
      }
    }, 60_000).unref()
    raw.once('close', () => clearInterval(guard))
  }

  const seen = (request: FastifyRequest) => {
    const { belongs, user } = whoAsks(office, request)
    const device = devices.get((request.params as { id: string }).id)
    if (!device || device.removed || device.deviceType !== camera) return refuse('摄像头不存在或已删除')
    belongs(device.organizationId)
    return { device, userId: user.id }
  }
  const route = (path: string, work: (request: FastifyRequest, reply: FastifyReply) => Promise<unknown>) =>
    app.get(`/api/v1/device/camera/:id/${path}`, async (request, reply) => {
      try {
        return await work(request, reply)
      } catch (error) {
        return reply.send(failure(error, request))
      }
    })

  route('live', (request, reply) => {
    const { device } = seen(request)
    return watch(request, reply, `live ${device.id}`, () =>
      device.isSimulated ? testPicture(Date.now()) : overNetwork(addressOf(device)),
    )
  })
  route('replay', (request, reply) => {
    const { device, userId } = seen(request)
    if (!device.isReplay) refuse('该摄像头不支持回放')
    const { from, to } = request.query as { from?: string; to?: string }
    const [start, end] = [from, to].map(text => readMoment(text ?? '').getTime())
    if (!(start < end)) refuse('结束时间需晚于开始时间')
    // One for each person: another search breaks the last one off. Ended, a second page would take it back at once.
    for (const [key, pull] of pulls) if (key.startsWith(`replay ${userId} `)) finish(key, pull, out => out.destroy())
    return watch(request, reply, `replay ${userId} ${start} ${end} ${device.id}`, () =>
      device.isSimulated ? testPicture(start, end) : overNetwork(addressOf(device, start, end)),
    )
  })

  app.addHook('preClose', finished => {
    for (const [key, pull] of pulls) finish(key, pull)
    finished()
  })
}
