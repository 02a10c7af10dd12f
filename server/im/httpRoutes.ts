/*
 * Connects messaging to the HTTP app: WebSocket upgrades on `/im`, uploads from chats, the cookie
 * that opens files, and drawn portraits. A phone's token comes as a bearer or, for pictures and
 * films that a browser fetches, in the `im` cookie; both end at `office.im.tokens.find`. Upgraded
 * sockets go past the routes to `office.im.connect`. Besides its routes, `serveMessages` sets
 * `office.files.visitor` and the chat scene of the demo, so `office` must be built before it is
 * called.
 */
import { join, resolve } from 'node:path'
import { WebSocketServer } from 'ws'
import { z } from 'zod'
import { largestFrame } from '~/model/im/wire'
import { largestInChat } from '~/model/rules/uploadLimits'
import { readJson } from '~/model/records/json'
import { many } from '~/model/records/wire'
import { tinyThumbnail } from '../core/data/thumbnails'
import type { FeatureContext } from '../core/featureContext'
import { codes, refuse } from '../core/refusal'
import { sendText } from '../core/requests/compressedAnswers'
import { bearer } from '../core/requests/whoAsks'
import { furnishChats } from './demo'
import { groupPortrait, namePortrait, type Tile } from './people/drawnPortraits'

/** So many are drawn into one picture. */
const most = 9
const longestRequest = 4000

/**
 * Both fields may be missing: a member without either still takes a tile, with an empty name.
 */
const groupRequest = z.object({
  members: many(z.object({ avatarUrl: z.string().optional(), name: z.string().optional() }), most),
})

/** Pictures go out as drawings that load nothing. */
const drawing = {
  'content-type': 'image/svg+xml',
  'cache-control': 'public, max-age=86400',
  'content-security-policy': "default-src 'none'; img-src data:; style-src 'unsafe-inline'",
}

export const serveMessages = ({ app, uploads, office }: FeatureContext) => {
  // Beside the routes: thousands of idle phones keep nothing of the request that opened their line.
  const lines = new WebSocketServer({ noServer: true, maxPayload: largestFrame, perMessageDeflate: false })
  // With `noServer` the WebSocket library listens to nothing itself, so this handler decides for
  // the whole server. Any path other than `/im` is cut off, so a second WebSocket address would
  // have to be let through here. The query is left out of the comparison: `/im?v=1` passes.
  app.server.on('upgrade', (request, socket, head) => {
    if (request.url?.split('?')[0] !== '/im') return socket.destroy()
    lines.handleUpgrade(request, socket, head, line => office.im.connect(line, socket))
  })
  // Only phones behind a proxy that keeps their wish to itself ask so.
  let isTold = false
  app.get('/im', (request, reply) => {
    // A proper upgrade goes to the handler above and doesn't come here. A key header on a plain
    // GET therefore shows that the upgrade was lost on the way. `isTold` keeps the warning to one
    // for each process, however often phones try again.
    if (request.headers['sec-websocket-key'] && !isTold) {
      console.warn(
        'The proxy in front passes no WebSockets on: there are no messages and no calls. docs/running.md says what it needs.',
      )
      isTold = true
    }
    return reply.code(426).header('upgrade', 'websocket').send({ code: 426, msg: '请使用WebSocket连接', data: null })
  })
  // Closing the HTTP server waits for upgraded sockets too but doesn't end them, so open lines
  // would hold up the shutdown. `terminate` drops them at once, without waiting for the phones to
  // answer.
  app.addHook('preClose', done => {
    for (const line of lines.clients) line.terminate()
    done()
  })

  uploads.post('/im/media', async request => {
    // `refuse` doesn't return, so below this line there is a token, and below the next ones an
    // active account and a file. The account is looked up again because a token may outlast it.
    const token = office.im.tokens.find(bearer(request)) ?? refuse('登录过期，请重新登录', codes.ended)
    if (office.staff.accounts.get(token.userId)?.state !== 'active') refuse('账号已被禁用', codes.disabled)
    const file = (await request.file({ limits: { fileSize: largestInChat } })) ?? refuse('请选择文件')
    const saved = await office.files.receive(file.file, {
      fileName: file.filename,
      bizCode: 'im',
      bizId: '',
      organizationId: null,
      userId: token.userId,
      secret: true,
    })
    // Only the copy handed to `address` says `secret: false`. The stored file stays secret, which
    // also keeps it out of the group portraits below.
    return { code: 0, msg: '', data: { url: office.files.address({ ...saved, secret: false }) } }
  })

  // The browser itself fetches pictures and films: a cookie tells for whom.
  app.post('/files/pass', (request, reply) => {
    const token = bearer(request)
    // Checked before the token goes into the header, so an unknown one is refused and sets no
    // cookie.
    if (!office.im.tokens.find(token)) refuse('登录过期，请重新登录', codes.ended)
    // How long it opens anything is the token's business.
    reply.header(
      'set-cookie',
      `im=${token}; Path=/files; Max-Age=31536000; HttpOnly; SameSite=Strict${request.protocol === 'https' ? '; Secure' : ''}`,
    )
    return { code: 0, msg: '', data: null }
  })
  // The name must stand at the start or after `; `: in `xim=a; im=b` the token is `b`.
  office.files.visitor = cookies => office.im.tokens.find(/(?:^|; )im=([\w-]+)/.exec(cookies)?.[1] ?? '')?.userId

  app.get<{ Querystring: { name?: string | string[] } }>('/people/avatar', (request, reply) =>
    sendText(request, reply.headers(drawing), namePortrait(String(request.query.name ?? ''))),
  )

  /** Only our own pictures are looked at; any other portrait becomes a name tile. */
  const read = (portrait: string) => {
    // `/files/abc/me.png` gives the key `abc`; an address with a host in front gives none and ends
    // as a name tile.
    const [, key] = /^\/files\/([\w-]+)\//.exec(portrait) ?? []
    const own = key ? office.files.attachments.first({ key }) : undefined
    // Folders and names may hold only word characters, so `/static/a/b1.png` fits and
    // `/static/../b1.png` doesn't. Without this the address could lead out of the app's folder.
    const [drawn] = /^\/static\/(?:\w+\/)*\w+\.(?:png|jpg)$/.exec(portrait) ?? []
    if (own)
      return own.secret || !office.files.isPortrait(own)
        ? undefined
        : tinyThumbnail(office.files.path(own), office.files.uploader(own))
    // `join` keeps the path below the app's folder although it begins with a slash; `resolve`
    // would start again from the root.
    return drawn && tinyThumbnail(join(resolve(office.settings.app ?? 'dist/app'), drawn))
  }

  app.get<{ Querystring: { request?: string } }>('/people/avatar/group', async (request, reply) => {
    const asked = groupRequest.safeParse(readJson(String(request.query.request ?? ''), longestRequest))
    // A request that doesn't fit the schema, such as one with too many members, gives no tiles
    // instead of an error. `Promise.all` keeps the order of the members, whichever picture is
    // ready first.
    const tiles = await Promise.all(
      (asked.data?.members ?? []).map(async ({ avatarUrl, name = '' }): Promise<Tile> => ({
        picture: avatarUrl && (await read(avatarUrl)),
        name,
      })),
    )
    return sendText(request, reply.headers(drawing), groupPortrait(tiles))
  })

  office.demo.scenes.chats = past => furnishChats(office, past)

  // The groups of this office have no announcements of their own.
  app.get('/people/get_group_announcement', () => ({ code: 0, message: '', result: null }))
}
