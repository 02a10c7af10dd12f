import { existsSync } from 'node:fs'
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http'
import type { Server as TlsServer } from 'node:https'
import type { Socket } from 'node:net'
import { join, resolve } from 'node:path'
import { finished } from 'node:stream/promises'
import multipart from '@fastify/multipart'
import files from '@fastify/static'
import fastify, { type FastifyInstance, type FastifyReply, type FastifyRequest } from 'fastify'
import { daysAt } from './core/jobs/scheduledJobs'
import { dropFormerIndexes } from './core/data/records'
import { bearer } from './core/requests/whoAsks'
import { failure } from './core/requests/replies'
import { server } from './core/requests/http'
import { nowWorkingFor } from '~/server/core/jobs/blockedThread'
import { openPersonQueues } from './core/requests/personQueues'
import type { UserId } from '~/model/records/ids'
import { isTooMuch } from '~/model/records/json'
import { largestUpload } from '~/model/rules/uploadLimits'
import type { Office } from './core/office'
import { codes, refuse } from './core/refusal'
import type { FeatureContext } from './core/featureContext'
import { readTls } from './core/settings'
import { playScenes } from './demo'
import { features } from './features'

/** The app may be built for a REST server or a picture server elsewhere. */
const [rest, pictures] = [import.meta.env.VITE_BASE_URL, import.meta.env.VITE_PICTURE_URL].map(address => {
  const { host, origin } = new URL((address as string) || '/', 'http://self')
  return host === 'self' ? '' : ` ${origin}`
})

/** Of all that doesn't say otherwise. */
const pageHeaders = {
  'cache-control': 'no-cache',
  'content-security-policy': [
    "default-src 'self'",
    "font-src 'self' data:",
    // Somebody else's server would learn when and from where each phone shows a picture. A company's own one may keep them anywhere.
    `img-src 'self' data: blob:${rest ? ' https: http:' : pictures}`,
    "media-src 'self' data: blob: https: http:",
    `connect-src 'self' ws: wss: blob: data:${rest}${pictures}`,
    "script-src 'self' 'wasm-unsafe-eval'",
    "worker-src 'self' blob:",
    "style-src 'self' 'unsafe-inline'",
    'frame-src https: http: blob:',
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'self'",
    "frame-ancestors 'none'",
  ].join('; '),
  'x-content-type-options': 'nosniff',
  'referrer-policy': 'same-origin',
}

/** Some pictures are drawings under the names that a company's own picture server would use. */
const drawing = (url: string, built: string) => {
  const [, name, ending] = /^(\/static\/.+)\.(png|jpg)(?:$|\?)/.exec(url) ?? []
  const is = (kind: string) => existsSync(`${built}${decodeURIComponent(name)}.${kind}`)
  try {
    return name && !is(ending) && is('svg') ? `${name}.svg` : url
  } catch {
    return url
  }
}

const nameOf = ({ method, routeOptions }: FastifyRequest) => `${method} ${routeOptions.url ?? 'an unknown address'}`

/** So long a body may take, and a file may fall silent. */
const patience = 30_000
const silence = 60_000
/** On a slow line the rest of a refused film takes minutes. */
const longestRest = 300_000
const [tooLong, longestForStrangers] = ['/too-long', 16_384]
/** No page asks so many things at the same time. */
const mostAtOnce = 500
/** Nor waits on one line for so many answers: browsers send one question after the other. */
const mostOfLine = 20
/** A sheet of chosen people names thousands of ids in its address. Whoever never ends a head is let go. */
const heads = { maxHeaderSize: 262_144, headersTimeout: 20_000, connectionsCheckingInterval: 5000 }

export const buildServer = async (office: Office) => {
  const { tls, proxy } = office.settings
  const built = resolve(office.settings.app ?? 'dist/app')
  const hasApp = existsSync(built)
  const app: FastifyInstance = fastify({
    logger: false,
    // Routes that know who asks take more.
    bodyLimit: 64 * 1024,
    trustProxy: proxy ?? false,
    // An unfinished request doesn't keep the server from ending.
    forceCloseConnections: true,
    // A stranger's long address costs everybody the time to read it.
    rewriteUrl: ({ url = '/', headers }: IncomingMessage) =>
      url.length > longestForStrangers && !office.sessions.find(bearer({ headers })) ? tooLong : drawing(url, built),
    routerOptions: { ignoreTrailingSlash: true, maxParamLength: 500 },
    ...(tls ? { https: { ...tls, ...heads } } : { http: heads }),
  } as object)

  // Thousands of questions may come in one piece: whoever doesn't wait for answers ends before the rest of them is read.
  type Asking = Socket & { waiting?: number; parser?: { onIncoming(): number } }
  /** One for all: a listener made for each answer takes as long as the answer. */
  const answered = function (this: ServerResponse) {
    ;(this.req.socket as Asking).waiting!--
  }
  const [answer] = app.server.listeners('request') as RequestListener[]
  app.server.removeAllListeners('request').on('request', (request, reply) => {
    const socket = request.socket as Asking
    const all = (socket.waiting ?? 0) + 1
    if (socket.destroyed) return
    if (all > mostOfLine) {
      // As for another protocol: nothing that follows is a question.
      if (socket.parser) socket.parser.onIncoming = () => 2
      return void socket.destroy()
    }
    socket.waiting = all
    reply.on('close', answered)
    answer(request, reply)
  })

  // Browsers open lines in advance, and phones fall silent in tunnels: what nobody has asked would stand there as the page.
  const [explain] = app.server.listeners('clientError') as ((error: Error, socket: Socket) => void)[]
  app.server
    .removeAllListeners('clientError')
    .on('clientError', (error, socket: Socket) => (socket.bytesRead ? explain(error, socket) : socket.destroy()))

  await app.register(files, {
    root: hasApp ? built : resolve('.'),
    serve: hasApp,
    preCompressed: true,
    cacheControl: false,
  })
  // Built names carry a hash of their content. A route of the package's own would list the whole folder for each.
  if (hasApp)
    app.get<{ Params: { '*': string } }>('/assets/*', (request, reply) =>
      reply.sendFile(request.params['*'], join(built, 'assets'), {
        cacheControl: true,
        maxAge: '365d',
        immutable: true,
      }),
    )

  const queue = openPersonQueues<UserId | Socket>(
    // Nobody knows yet who is on a new line.
    (who, ms) => office.accountLimits.restAfter(typeof who === 'number' ? who : 0, ms),
    mostAtOnce,
  )
  /** Whoever asks a hundred things at once, or a line that doesn't wait for its answers, lets others come between. */
  const inTurn = (request: FastifyRequest, work: () => void) => {
    const isTaken = queue(office.sessions.find(bearer(request))?.userId ?? request.raw.socket, () => {
      if (request.raw.socket?.destroyed) return
      nowWorkingFor(nameOf(request))
      work()
    })
    if (!isTaken) request.raw.destroy()
  }

  const parse = app.getDefaultJsonParser('error', 'error')
  app.removeContentTypeParser('application/json')
  app.addContentTypeParser('application/json', { parseAs: 'buffer' }, (request, body, done) => {
    inTurn(request, () => {
      if (isTooMuch(body as Buffer)) return done(Object.assign(new Error('too much'), { statusCode: 400 }))
      const { userId } = office.sessions.find(bearer(request)) ?? {}
      try {
        if (userId) office.accountLimits.writes(userId, body.length, request.routeOptions.config.always)
      } catch (error) {
        return done(error as Error)
      }
      parse(request, String(body), done)
    })
  })

  app.all(tooLong, (_, reply) => reply.code(414).send({ code: 414, msg: '请求地址过长', data: null }))

  const isNowhere = (request: FastifyRequest, reply: FastifyReply) => {
    const { accept, 'sec-fetch-mode': mode } = request.headers
    // A worker of WebKit asks for a page with any type.
    const isPage =
      request.method === 'GET' &&
      (accept?.includes('text/html') || mode === 'navigate') &&
      !request.url.startsWith('/api/')
    if (hasApp && isPage) return reply.sendFile('index.html')
    return reply
      .code(request.url.startsWith('/api/') ? 200 : 404)
      .send({ code: 404, msg: '请求的资源不存在', data: null })
  }
  const bodies = new WeakMap<IncomingMessage, NodeJS.Timeout>()
  app.addHook('onRequest', (request, reply, next) => {
    const { url, protocol, raw } = request
    // What a page may do is no matter of the many small answers; phones take the office's time from them.
    if (url.startsWith('/api/'))
      reply.headers({
        'x-content-type-options': 'nosniff',
        'office-time': `${Date.now()} ${-new Date().getTimezoneOffset()} ${office.settings.timeZone}`,
      })
    else reply.headers(pageHeaders)
    if (protocol === 'https') reply.header('strict-transport-security', 'max-age=31536000')
    if (Number(raw.headers['content-length']) || raw.headers['transfer-encoding']) {
      const timer = setTimeout(() => raw.destroy(), patience)
      bodies.set(raw, timer)
      raw.once('close', () => clearTimeout(timer))
      // Before its body is read: nobody waits for what is for nobody.
      if (request.is404) return void isNowhere(request, reply)
      return next()
    }
    inTurn(request, () => (request.is404 ? void isNowhere(request, reply) : next()))
  })
  // Certificates last some months, an office for years.
  if (tls)
    office.scheduledJobs.at('certificate', {
      run(span) {
        if (!daysAt('03:00', span).length) return
        try {
          office.settings.tls = readTls()!
          ;(app.server as unknown as TlsServer).setSecureContext(office.settings.tls)
        } catch (error) {
          console.error(`The office goes on with the certificate that it has: ${(error as Error).message}`)
        }
      },
    })
  app.setErrorHandler((error, request, reply) => reply.code(200).send(failure(error, request)))
  app.setNotFoundHandler(isNowhere)

  office.files.serve(app)
  // Apart from all others: what takes files costs every request of its place.
  let uploads!: FastifyInstance
  await app.register(async place => {
    uploads = place
    await place.register(multipart, {
      limits: { fileSize: largestUpload - 1, files: 20, fields: 20, fieldSize: 10_000, parts: 40 },
      throwFileSizeLimit: false,
    })
    // Handlers read it as it comes.
    place.addContentTypeParser('application/octet-stream', (_request, _body, next) => next(null))
    place.addHook('onRequest', (request, reply, next) => {
      const { raw } = request
      const token = bearer(request)
      if (!office.sessions.find(token) && !office.im.tokens.find(token)) refuse('登录过期，请重新登录', codes.ended)
      clearTimeout(bodies.get(raw))
      // A phone may not fall silent; a slow disk may, while what the phone has sent waits.
      raw.setTimeout?.(silence, () =>
        raw.readableLength && !reply.raw.writableEnded ? raw.setTimeout(silence) : raw.destroy(),
      )
      reply.raw.on('timeout', () => {})
      next()
    })
    // Who is still sending reads no answer: the rest is taken first, and thrown away.
    place.setErrorHandler(async (error, request, reply) => {
      request.raw.unpipe().resume()
      await finished(request.raw, { signal: AbortSignal.timeout(longestRest) }).catch(() => {})
      return reply.code(200).header('connection', 'close').send(failure(error, request))
    })
  })
  const context: FeatureContext = { app, uploads, office, serve: server(app, office).serve }
  for (const open of features) await open(context)
  office.decisions.update()
  office.store.refuseNewer()
  dropFormerIndexes(office.store)
  if (office.demo.isFresh) await playScenes(office)
  // Read once, before anybody could wait for it.
  for (const { id } of office.staff.organizations.find()) office.staff.people(id)
  return app
}
