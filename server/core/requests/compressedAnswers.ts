import { hash } from 'node:crypto'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import type { FastifyReply, FastifyRequest } from 'fastify'

const large = 20_000
const pack = promisify<string, Buffer>(gzip)
const json = 'application/json; charset=utf-8'

interface Packed {
  /** The phone's browser keeps the answer and asks with this whether it still holds. */
  tag: string
  packed?: Promise<Buffer>
}
const known = new WeakMap<object, Packed>()

/**
 * Sends an answer as `write` puts it. Large ones travel packed, and only to phones that don't hold them yet; a frozen
 * result is written and packed once for all who ask. Of small and `secret` ones nothing stays with the phone's browser.
 */
export const sendCompressed = (
  request: FastifyRequest,
  reply: FastifyReply,
  result: unknown,
  { write, secret = false }: { write: () => string; secret?: boolean },
) => {
  const kept = result instanceof Object && Object.isFrozen(result) ? result : undefined
  let answer = kept && known.get(kept)
  let text: string | undefined
  if (!answer) {
    text = write()
    if (text.length < large || request.method !== 'GET')
      return reply.type(json).header('cache-control', 'no-store').send(text)
    answer = { tag: `W/"${hash('sha1', text, 'base64url')}"` }
    if (kept) known.set(kept, answer)
  }

  reply.headers({
    etag: answer.tag,
    'cache-control': secret ? 'no-store' : 'private, no-cache',
    vary: 'accept-encoding',
  })
  if (request.headers['if-none-match'] === answer.tag) return reply.code(304).send()
  reply.type(json)
  if (!/\bgzip\b/.test(String(request.headers['accept-encoding']))) return reply.send(text ?? write())
  answer.packed ??= pack(text ?? write())
  return answer.packed.then(bytes => reply.header('content-encoding', 'gzip').send(bytes))
}
