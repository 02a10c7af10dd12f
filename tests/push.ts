import { createDecipheriv, createECDH, createPublicKey, hkdfSync, randomBytes, verify } from 'node:crypto'
import { Agent, createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import type { PushSettings } from '~/server/core/notices/pushDelivery'

/** Of this stand-in alone; nobody else trusts it. */
export const key = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQg7gs8RmNWYbsPXJyV
i8J8KUDJwJiiFhaDj1+sphDeY7qhRANCAAQI4+3BUaYm6FXR1Pyy/sNsXtfDuubC
cSfu4lflT6ukkOa1LV4374qFI/6Xf2o4AI1/q+BXdqySFEh5cIsbBmhN
-----END PRIVATE KEY-----`
export const cert = `-----BEGIN CERTIFICATE-----
MIIBmzCCAUGgAwIBAgIUQsr1GpnQNMVufNcK4j6QyvFEfMUwCgYIKoZIzj0EAwIw
FDESMBAGA1UEAwwJbG9jYWxob3N0MCAXDTI2MTIyMzAzNDE1M1oYDzIxMjYxMTI5
MDM0MTUzWjAUMRIwEAYDVQQDDAlsb2NhbGhvc3QwWTATBgcqhkjOPQIBBggqhkjO
PQMBBwNCAAQI4+3BUaYm6FXR1Pyy/sNsXtfDuubCcSfu4lflT6ukkOa1LV4374qF
I/6Xf2o4AI1/q+BXdqySFEh5cIsbBmhNo28wbTAdBgNVHQ4EFgQUQnYCd4hGdvqM
JmZD3JL/aZNzu8MwHwYDVR0jBBgwFoAUQnYCd4hGdvqMJmZD3JL/aZNzu8MwDwYD
VR0TAQH/BAUwAwEB/zAaBgNVHREEEzARgglsb2NhbGhvc3SHBH8AAAEwCgYIKoZI
zj0EAwIDSAAwRQIhAPrOM6A/vDz6GXD9s5Gfx4m9LMFhz7eeC3OVOYqkUDpRAiBt
s2jburGpEDPl5hi0cBFx62ifOCH+rJqSOgHmyuKtZw==
-----END CERTIFICATE-----`

export interface Pushed {
  /** Which phone it is for. */
  to: string
  headers: Record<string, string>
  notice: { title: string; text: string; tag: string; opens: string; quiet?: boolean }
}

const readBase64 = (text: string) => Buffer.from(text, 'base64url')

/** A push service as browsers have one, on this machine: it reads what only the phones could. */
export const openPushService = async () => {
  const phones = new Map<string, { auth: Buffer; own: ReturnType<typeof createECDH> }>()
  const pushed: Pushed[] = []
  const gone = new Set<string>()

  const decrypt = (to: string, body: Buffer) => {
    const { auth, own } = phones.get(to)!
    const [salt, sender] = [body.subarray(0, 16), body.subarray(21, 21 + body[20])]
    const secret = hkdfSync(
      'sha256',
      own.computeSecret(sender),
      auth,
      Buffer.concat([Buffer.from('WebPush: info\0'), own.getPublicKey(), sender]),
      32,
    )
    const derive = (info: string, length: number) =>
      Buffer.from(hkdfSync('sha256', Buffer.from(secret), salt, `Content-Encoding: ${info}\0`, length))
    const sealed = body.subarray(21 + body[20])
    const opened = createDecipheriv('aes-128-gcm', derive('aes128gcm', 16), derive('nonce', 12)).setAuthTag(
      sealed.subarray(-16),
    )
    const text = Buffer.concat([opened.update(sealed.subarray(0, -16)), opened.final()])
    return JSON.parse(text.subarray(0, text.lastIndexOf(2)).toString())
  }
  const isSigned = (authorization = '') => {
    const [, token, sender] = /^vapid t=([^,]+), ?k=(.+)$/.exec(authorization) ?? []
    if (!token) return false
    const point = readBase64(sender)
    const jwk = {
      kty: 'EC',
      crv: 'P-256',
      x: point.subarray(1, 33).toString('base64url'),
      y: point.subarray(33).toString('base64url'),
    }
    const [header, claims, signature] = token.split('.')
    return verify(
      'sha256',
      Buffer.from(`${header}.${claims}`),
      { key: createPublicKey({ key: jwk, format: 'jwk' }), dsaEncoding: 'ieee-p1363' },
      readBase64(signature),
    )
  }

  const server = createServer({ key, cert }, async (request, response) => {
    const parts: Buffer[] = []
    for await (const part of request) parts.push(part)
    const to = request.url!.slice(1)
    const headers = request.headers as Record<string, string>
    if (gone.has(to)) return response.writeHead(410).end()
    if (!phones.has(to) || !isSigned(headers.authorization)) return response.writeHead(403).end()
    pushed.push({ to, headers, notice: decrypt(to, Buffer.concat(parts)) })
    response.writeHead(201).end()
  })
  await new Promise<void>(listening => server.listen(0, '127.0.0.1', listening))
  const { port } = server.address() as AddressInfo

  return {
    pushed,
    gone,
    settings: (keys: PushSettings['keys']): PushSettings => ({
      keys,
      contact: 'mailto:test@example.com',
      hosts: ['127.0.0.1'],
      agent: new Agent({ rejectUnauthorized: false }),
    }),
    /** What a browser gives to the office. */
    subscribe(phone: string) {
      const own = createECDH('prime256v1')
      own.generateKeys()
      const auth = randomBytes(16)
      phones.set(phone, { auth, own })
      return JSON.stringify({
        endpoint: `https://127.0.0.1:${port}/${phone}`,
        keys: { p256dh: own.getPublicKey('base64url'), auth: auth.toString('base64url') },
      })
    },
    close: () => server.close(),
  }
}
