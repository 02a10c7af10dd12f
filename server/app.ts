import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import multipart from '@fastify/multipart'
import files from '@fastify/static'
import fastify, { type FastifyInstance } from 'fastify'
import { failure, server } from './core/http'
import { largest } from './core/files'
import type { Office } from './core/office'
import { features } from './features'

/** What every feature of the server gets: the router, the shared office, and the way to answer a service object. */
export interface Rooms {
  app: FastifyInstance
  /** For requests that bring files. */
  uploads: FastifyInstance
  office: Office
  serve: ReturnType<typeof server>['serve']
}

/** The app may be built for a REST server elsewhere. */
const rest = new URL((import.meta.env.VITE_BASE_URL as string) || '/', 'http://self')
const elsewhere = rest.host === 'self' ? '' : ` ${rest.origin}`

const safety = {
  'content-security-policy': [
    "default-src 'self'",
    "font-src 'self' data:",
    "img-src 'self' data: blob: https: http:",
    "media-src 'self' data: blob: https: http:",
    `connect-src 'self' ws: wss: blob: data:${elsewhere}`,
    "script-src 'self' 'wasm-unsafe-eval'",
    "worker-src 'self' blob:",
    "style-src 'self' 'unsafe-inline'",
    'frame-src https: http: blob:',
    "object-src 'none'",
    "base-uri 'none'",
    "frame-ancestors 'none'",
  ].join('; '),
  'x-content-type-options': 'nosniff',
  'referrer-policy': 'same-origin',
}

/** Pictures are drawings under the names that a company's own picture server would use. */
const drawing = (url: string, built: string) => {
  const [, name] = /^(\/static\/.+)\.(?:png|jpg)(?:$|\?)/.exec(url) ?? []
  try {
    return name && existsSync(`${built}${decodeURIComponent(name)}.svg`) ? `${name}.svg` : url
  } catch {
    return url
  }
}

export const buildServer = async (office: Office) => {
  const { tls } = office.settings
  const built = resolve(office.settings.app ?? 'dist/app')
  const hasApp = existsSync(built)
  const app: FastifyInstance = fastify({
    logger: false,
    bodyLimit: 8 * 1024 * 1024,
    rewriteUrl: ({ url = '/' }: { url?: string }) => drawing(url, built),
    routerOptions: { ignoreTrailingSlash: true, maxParamLength: 300 },
    // A sheet of chosen people names thousands of ids in its address.
    ...(tls ? { https: { ...tls, maxHeaderSize: 262_144 } } : { http: { maxHeaderSize: 262_144 } }),
  } as object)

  await app.register(files, {
    root: hasApp ? built : resolve('.'),
    serve: hasApp,
    wildcard: true,
    preCompressed: true,
    setHeaders(reply, path) {
      // Built names carry a hash of their content.
      reply.setHeader('cache-control', path.includes('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache')
    },
  })

  app.addHook('onRequest', (request, reply, next) => {
    // What a page may do is no matter of the many small answers.
    if (request.url.startsWith('/api/')) reply.header('x-content-type-options', 'nosniff')
    else reply.headers(safety)
    next()
  })
  app.setErrorHandler((error, request, reply) => reply.code(200).send(failure(error, request)))
  app.setNotFoundHandler((request, reply) => {
    const isPage = request.method === 'GET' && request.headers.accept?.includes('text/html') && !request.url.startsWith('/api/')
    if (hasApp && isPage) return reply.header('cache-control', 'no-cache').sendFile('index.html')
    return reply.code(request.url.startsWith('/api/') ? 200 : 404).send({ code: 404, msg: '请求的资源不存在', data: null })
  })

  office.files.serve(app)
  // Apart from all others: what takes files costs every request of its place.
  let uploads!: FastifyInstance
  await app.register(async place => {
    uploads = place
    await place.register(multipart, { limits: { fileSize: largest - 1, files: 20 }, throwFileSizeLimit: false })
  })
  const rooms: Rooms = { app, uploads, office, serve: server(app, office).serve }
  for (const open of features) await open(rooms)
  if (office.demo.isFresh) for (const play of office.demo.scenes) await play()
  return app
}
