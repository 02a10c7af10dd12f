import { X509Certificate } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { connect } from 'node:tls'
import { afterEach, expect, test, vi } from 'vitest'
import { buildServer } from '~/server/app'
import { openOffice } from '~/server/core/office'
import { cert, key } from './push'

const renewed = {
  key: `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgFVRMV5qgWdDHicZH
2Bq5DlM+cio9yfJpCUhABCiw1lyhRANCAAQONvT7RVH130udCgrhKYbCKV127iqW
RUFU1BPop5gwqJ2e7+XzUD76VN0rD5hurMgGO/3sAjbLvQovl0tsGWY7
-----END PRIVATE KEY-----`,
  cert: `-----BEGIN CERTIFICATE-----
MIIBgDCCASWgAwIBAgIUbqVdHwQQbKgL/pZQ88CtBnkEnkswCgYIKoZIzj0EAwIw
FDESMBAGA1UEAwwJbG9jYWxob3N0MCAXDTI2MTIyNDAyMTI0OVoYDzIxMjYxMTMw
MDIxMjQ5WjAUMRIwEAYDVQQDDAlsb2NhbGhvc3QwWTATBgcqhkjOPQIBBggqhkjO
PQMBBwNCAAQONvT7RVH130udCgrhKYbCKV127iqWRUFU1BPop5gwqJ2e7+XzUD76
VN0rD5hurMgGO/3sAjbLvQovl0tsGWY7o1MwUTAdBgNVHQ4EFgQUtA/jjb74Wtey
uJ1R4L3CsPukDTQwHwYDVR0jBBgwFoAUtA/jjb74WteyuJ1R4L3CsPukDTQwDwYD
VR0TAQH/BAUwAwEB/zAKBggqhkjOPQQDAgNJADBGAiEAmPsXWRWTwGUiXZl3cJI5
yqWeL1v0oi9B+x8M3s5aH1ICIQDAMjJVYCmmUQfpmm0RkcqAoD5XZ0gcoXynRI6D
DqipBg==
-----END CERTIFICATE-----`,
}

afterEach(() => vi.unstubAllEnvs())

test('a renewed certificate counts from the next night on, once it is whole', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'certificate-'))
  const put = (name: string, text: string) => writeFileSync(join(folder, name), text)
  vi.stubEnv('TLS_CERT', join(folder, 'cert'))
  vi.stubEnv('TLS_KEY', join(folder, 'key'))
  const office = openOffice({
    port: 0,
    data: ':memory:',
    timeZone: 'Asia/Shanghai',
    demo: false,
    demoPassword: '',
    secret: 'test',
    tls: { cert, key },
  })
  const app = await buildServer(office)
  await app.listen({ port: 0, host: '127.0.0.1' })
  const shown = () =>
    new Promise<string>((resolve, reject) => {
      const line = connect(
        { port: (app.server.address() as AddressInfo).port, host: '127.0.0.1', rejectUnauthorized: false },
        () => {
          resolve(line.getPeerCertificate().fingerprint256)
          line.destroy()
        },
      ).on('error', reject)
    })
  const before = await shown()
  put('cert', renewed.cert)
  put('key', key)
  const told = vi.spyOn(console, 'error').mockImplementation(() => {})
  await office.scheduledJobs.tick(Date.now() + 86_400_000)
  expect(await shown()).toBe(before)
  expect(told.mock.calls).toEqual([[expect.stringMatching(/certificate that it has: .+cert and .+key must hold/)]])
  told.mockRestore()
  put('key', renewed.key)
  await office.scheduledJobs.tick(Date.now() + 2 * 86_400_000)
  expect([before, await shown()]).toEqual([cert, renewed.cert].map(text => new X509Certificate(text).fingerprint256))
  await app.close()
  rmSync(folder, { recursive: true })
})
