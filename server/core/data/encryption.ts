import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from 'node:crypto'

/** For logins that the office must use itself, such as a camera's: unreadable in the database and its backups. */
export const encryptionWith = (secret: string) => {
  const key = Buffer.from(hkdfSync('sha256', secret, '', 'sealed', 32))
  return {
    encrypt(text: string) {
      const start = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', key, start)
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([start, cipher.getAuthTag(), sealed]).toString('base64')
    },
    decrypt(sealed: string) {
      const bytes = Buffer.from(sealed, 'base64')
      const cipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, 12)).setAuthTag(bytes.subarray(12, 28))
      return Buffer.concat([cipher.update(bytes.subarray(28)), cipher.final()]).toString('utf8')
    },
  }
}
