import { hash } from 'node:crypto'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import type { FastifyReply, FastifyRequest } from 'fastify'

/** A packet's worth goes as it is. */
const small = 1000
const large = 20_000
const pack = promisify<string, Buffer>(gzip)
const json = 'application/json; charset=utf-8'

const tagOf = (text: string | Buffer) => `W/"${hash('sha1', text, 'base64url')}"`
/** By what the packed answer holds: that is some twenty times shorter, and the thread isn't held by it. */
const packShared = async (text: string) => {
  const bytes = await pack(text)
  return { tag: tagOf(bytes), bytes }
}
const shared = new WeakMap<object, ReturnType<typeof packShared>>()

/** What travels, packed to phones that unpack it. */
interface Parcel {
  text(): string
  packed(): Buffer | Promise<Buffer>
}
const parcelOf = (text: string): Parcel => ({ text: () => text, packed: () => pack(text) })
const send = (request: FastifyRequest, reply: FastifyReply, { text, packed }: Parcel) => {
  if (!/\bgzip\b/.test(String(request.headers['accept-encoding']))) return reply.send(text())
  return Promise.resolve(packed()).then(bytes => reply.header('content-encoding', 'gzip').send(bytes))
}
/** Only to phones that don't hold it yet. */
const sendUnlessHeld = (request: FastifyRequest, reply: FastifyReply, tag: string, parcel: Parcel) => {
  reply.headers({ etag: tag, vary: 'accept-encoding' })
  return request.headers['if-none-match'] === tag ? reply.code(304).send() : send(request, reply, parcel)
}

/** A text whose headers say what it is, and how long phones may keep it. */
export const sendText = (request: FastifyRequest, reply: FastifyReply, text: string) =>
  sendUnlessHeld(request, reply, tagOf(text), parcelOf(text))

/**
 * Sends an answer as `write` puts it, packed. Large ones travel only to phones that don't hold them yet: the phone's
 * browser keeps the answer and asks by its tag whether it still holds. A frozen result is written and packed once for all
 * who ask. Of other and `secret` ones nothing stays with the phone's browser.
 */
export const sendCompressed = (
  request: FastifyRequest,
  reply: FastifyReply,
  result: unknown,
  { write, secret = false }: { write: () => string; secret?: boolean },
) => {
  reply.headers({ 'content-type': json, 'cache-control': secret ? 'no-store' : 'private, no-cache' })
  const kept = result instanceof Object && Object.isFrozen(result) ? result : undefined
  const known = kept && shared.get(kept)
  if (known)
    return known.then(({ tag, bytes }) => sendUnlessHeld(request, reply, tag, { text: write, packed: () => bytes }))
  const text = write()
  if (text.length < large || request.method !== 'GET') {
    reply.header('cache-control', 'no-store')
    return text.length < small ? reply.send(text) : send(request, reply, parcelOf(text))
  }
  if (!kept) return sendText(request, reply, text)
  const packed = packShared(text)
  shared.set(kept, packed)
  return packed.then(({ tag, bytes }) => sendUnlessHeld(request, reply, tag, { text: () => text, packed: () => bytes }))
}
