import { Readable } from 'node:stream'
import type { FastifyReply, FastifyRequest } from 'fastify'
import type { Envelope, Line } from '~/model/api/service'
import { codes, isDiskFull, Refusal } from '../refusal'
import { sendCompressed } from './compressedAnswers'

class Done {
  constructor(
    readonly msg: string,
    readonly data: unknown = null,
  ) {}
}
/** A reply with a text of its own for the user. */
export const done = (msg: string, data?: unknown) => new Done(msg, data)

class Sheet {
  constructor(
    readonly name: string,
    readonly bytes: Uint8Array | Promise<Uint8Array>,
  ) {}
}
/** A reply that the phone keeps as a file. One that is still being made is promised at once: nothing may refuse it any more. */
export const file = (name: string, bytes: Uint8Array | Promise<Uint8Array>) => new Sheet(name, bytes)
/** When nobody works on an answer any more. */
export const whenMade = (result: unknown) => (result instanceof Sheet ? result.bytes : undefined)

const texts = new WeakMap<object, string>()
/** A record that nobody can change any more is written once. */
const write = (record: unknown) => {
  const known = texts.get(record as object)
  if (known) return known
  const text = JSON.stringify(record ?? null)
  if (record instanceof Object && Object.isFrozen(record)) texts.set(record, text)
  return text
}
const envelope = (result: unknown, line: Line): Envelope => {
  if (result instanceof Done) return { code: 0, msg: result.msg, data: result.data }
  return { code: 0, msg: line.method === 'GET' ? '' : '操作成功', data: result ?? null }
}
/** What a handler answers, as it travels; a file travels as it is. */
export const replyText = (result: unknown, line: Line) => {
  if (result instanceof Sheet) return undefined
  const reply = envelope(result, line)
  const { records, total, ...more } = (reply.data ?? {}) as { records?: unknown[]; total?: number }
  if (!Array.isArray(records) || typeof total !== 'number' || Object.keys(more).length) return JSON.stringify(reply)
  return `{"code":${reply.code},"msg":${JSON.stringify(reply.msg)},"data":{"records":[${records.map(write).join()}],"total":${total}}}`
}

/** Its head tells phones and proxies that it comes. If it can't be made, the line breaks off: nobody keeps half a file. */
const sendSheet = (request: FastifyRequest, reply: FastifyReply, { name, bytes }: Sheet) => {
  reply
    .header('content-disposition', `attachment; filename*=UTF-8''${encodeURIComponent(name)}`)
    .type('application/octet-stream')
  if (!(bytes instanceof Promise)) return reply.send(Buffer.from(bytes))
  bytes.catch(error => failure(error, request))
  const body = async function* () {
    reply.raw.flushHeaders()
    yield Buffer.from(await bytes)
  }
  return reply.send(Readable.from(body()))
}

export const sendReply = (
  request: FastifyRequest,
  reply: FastifyReply,
  result: unknown,
  { line, secret = false }: { line: Line; secret?: boolean },
) =>
  result instanceof Sheet
    ? sendSheet(request, reply, result)
    : sendCompressed(request, reply, result, { write: () => replyText(result, line)!, secret })

/** What a schema refuses, for the user. */
export const explain = (error: { issues: { path: PropertyKey[]; message: string }[] }) => {
  const { path, message } = error.issues[0]
  // Schemas give their own Chinese texts; zod's English ones say nothing to the user.
  return /[\u4e00-\u9fff]/.test(message) ? message : `提交的内容有误，请返回重试（${path.join('.') || '格式'}）`
}

export const failure = (error: unknown, request: FastifyRequest): Envelope => {
  if (error instanceof Refusal) return { code: error.code, msg: error.message, data: error.data }
  const { statusCode: status, code } = error as { statusCode?: number; code?: string }
  if (status === 413) return { code: 1000, msg: '提交的内容过大，请精简或压缩后重试', data: null }
  if (status && status < 500) return { code: 400, msg: '参数不正确！', data: null }
  // Phones hang up at any time. The path without its query: that may hold phone numbers.
  if (code !== 'ECONNRESET') console.error(request.method, request.url.split('?')[0], error)
  if (isDiskFull(error)) return { code: codes.noRoom, msg: '服务器存储空间不足，请联系管理员', data: null }
  return { code: 500, msg: '服务器内部错误！', data: null }
}
