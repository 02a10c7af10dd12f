import { spawn } from 'node:child_process'
import { createHash, randomUUID } from 'node:crypto'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { type AddressInfo, createServer, type Socket } from 'node:net'

const md5 = (...parts: string[]) => createHash('md5').update(parts.join(':')).digest('hex')
const field = (line: string, name: string) => new RegExp(`${name}="([^"]*)"`).exec(line)?.[1] ?? ''

/** A camera on this machine as real ones are: RTSP over TCP, behind a login that is never sent in the clear. */
export const openCamera = async ({
  user = 'eye',
  password = 'open',
  port = 0,
  film = ['-c:v', 'libx264', '-preset', 'ultrafast', '-tune', 'zerolatency', '-g', '15', '-b:v', '1M'],
} = {}) => {
  const udp = createSocket('udp4').bind(0, '127.0.0.1')
  await once(udp, 'listening')
  const lens = spawn(
    'ffmpeg',
    [
      '-loglevel',
      'error',
      '-nostdin',
      '-re',
      '-f',
      'lavfi',
      '-i',
      'testsrc2=size=640x360:rate=15',
      ...film,
      '-pix_fmt',
      'yuv420p',
      '-flags',
      '+global_header',
      '-f',
      'rtp',
      `rtp://127.0.0.1:${udp.address().port}?pkt_size=1200`,
    ],
    { stdio: ['ignore', 'pipe', 'inherit'] },
  )
  const [printed] = (await once(lens.stdout, 'data')) as [Buffer]
  const description = String(printed)
    .replace(/^SDP:\n/, '')
    .trim()
    .replace(/m=video \d+/, 'm=video 0')
    .replaceAll(/\r?\n/g, '\r\n')

  const watching = new Set<Socket>()
  const all = new Set<Socket>()
  /** What came in, and how often it was let in. */
  const seen = { asked: [] as string[], refused: 0, pulls: 0 }
  udp.on('message', packet => {
    const head = Buffer.from([0x24, 0, packet.length >> 8, packet.length & 255])
    for (const socket of watching) socket.write(Buffer.concat([head, packet]))
  })
  const nonce = randomUUID()
  const server = createServer(socket => {
    all.add(socket)
    let rest = ''
    const answer = (request: string) => {
      const [line] = request.split('\r\n')
      const [method, address] = line.split(' ')
      const login = /^Authorization: (.*)$/im.exec(request)?.[1] ?? ''
      const sequence = /^CSeq: (\d+)/im.exec(request)?.[1]
      const say = (status: string, more: string[] = [], body = '') =>
        socket.write(
          [`RTSP/1.0 ${status}`, `CSeq: ${sequence}`, ...more, `Content-Length: ${body.length}`, '', body].join('\r\n'),
        )
      if (method === 'OPTIONS') return say('200 OK', ['Public: DESCRIBE, SETUP, PLAY, TEARDOWN'])
      const isKnown =
        field(login, 'response') === md5(md5(user, 'camera', password), nonce, md5(method, field(login, 'uri')))
      if (!isKnown) {
        if (login) seen.refused++
        return say('401 Unauthorized', [`WWW-Authenticate: Digest realm="camera", nonce="${nonce}"`])
      }
      if (method === 'DESCRIBE') {
        seen.asked.push(address)
        return say('200 OK', ['Content-Type: application/sdp'], `${description}\r\n`)
      }
      if (method === 'SETUP') return say('200 OK', ['Transport: RTP/AVP/TCP;unicast;interleaved=0-1', 'Session: 1'])
      say('200 OK', ['Session: 1'])
      if (method !== 'PLAY') return void watching.delete(socket)
      seen.pulls++
      watching.add(socket)
    }
    socket.on('data', chunk => {
      rest += chunk.toString('latin1')
      for (let end = rest.indexOf('\r\n\r\n'); end >= 0; end = rest.indexOf('\r\n\r\n')) {
        // Reports on what was received stand between the requests.
        answer(rest.slice(0, end).replace(/^[^]*?(?=[A-Z_]+ rtsp:)/, ''))
        rest = rest.slice(end + 4)
      }
    })
    socket.on('error', () => {})
    socket.on('close', () => void (all.delete(socket), watching.delete(socket)))
  }).listen(port, '127.0.0.1')
  await once(server, 'listening')
  return {
    port: (server.address() as AddressInfo).port,
    seen,
    /** How many look through it just now. */
    watching: () => watching.size,
    /** It says nothing any more, but its line stands. */
    freeze: () => void watching.clear(),
    async close() {
      lens.kill('SIGKILL')
      udp.close()
      for (const socket of all) socket.destroy()
      server.close()
      await once(server, 'close')
    },
  }
}
