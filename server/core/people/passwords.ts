import { randomBytes, scrypt as scryptWith, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'
import { concurrencyLimit } from '~/model/rules/concurrencyLimit'

const scrypt = promisify(scryptWith) as (word: string, salt: Buffer, length: number) => Promise<Buffer>

/** Easy to read aloud: no letters that look like digits. */
export const newPassword = () => [...randomBytes(10)].map(byte => 'abcdefghjkmnpqrstuvwxyz23456789'[byte % 31]).join('')

export const hashPassword = async (word: string) => {
  const salt = randomBytes(16)
  return `${salt.toString('base64')}$${(await scrypt(word, salt, 32)).toString('base64')}`
}

/** Each takes a thread, which files need too. */
const atOnce = concurrencyLimit(2)

/** `from`: who tries; the many tries of one hold up nobody else. */
export const isPassword = (word: string, kept: string | undefined, from: string) =>
  atOnce(async () => {
    const [salt, hash] = (kept ?? '$').split('$').map(part => Buffer.from(part, 'base64'))
    // An unknown account costs the same time as a wrong password.
    const made = await scrypt(word, salt.length ? salt : Buffer.alloc(16), 32)
    return hash.length === made.length && timingSafeEqual(hash, made)
  }, from)
