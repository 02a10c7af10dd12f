import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

export interface Settings {
  port: number
  /** Folder of everything that the office keeps; `:memory:` keeps nothing. */
  data: string
  tls?: { cert: string; key: string }
  timeZone: string
  demo: boolean
  demoPassword: string
  /** Name of the company that a first start without demo creates. */
  company?: string
  adminMobile?: string
  /** People state their names themselves: nobody audits ID cards in the edition for projects. */
  statesNames?: boolean
  sms?: { url: string; key?: string }
  /** Relays calls between networks. */
  turn?: { uri: string; secret: string }
  /** Signs addresses that expire; made at the first start. */
  secret: string
  /** Folder of the built app. */
  app?: string
}

/** What isn't given is made once and kept in the data folder, readable by its owner alone. */
const kept = (folder: string, name: string, make: () => string): string => {
  if (folder === ':memory:') return make()
  const file = join(folder, 'secrets.json')
  const all = existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as Record<string, string>) : {}
  if (!all[name]) {
    all[name] = make()
    mkdirSync(folder, { recursive: true })
    writeFileSync(file, JSON.stringify(all, null, 2), { mode: 0o600 })
  }
  return all[name]
}

/** Easy to read aloud: no letters that look like digits. */
const password = () => [...randomBytes(10)].map(byte => 'abcdefghjkmnpqrstuvwxyz23456789'[byte % 31]).join('')

export const readSettings = (env: NodeJS.ProcessEnv = process.env): Settings => {
  const data = env.DATA_DIR || 'data'
  return {
    port: Number(env.PORT || 8080),
    data,
    tls: env.TLS_CERT && env.TLS_KEY ? { cert: readFileSync(env.TLS_CERT, 'utf8'), key: readFileSync(env.TLS_KEY, 'utf8') } : undefined,
    timeZone: env.TIME_ZONE || 'Asia/Shanghai',
    demo: env.DEMO !== '0',
    // The accounts keep the password of the first start, whatever later ones are given.
    demoPassword: kept(data, 'demoPassword', () => env.DEMO_PASSWORD || password()),
    company: env.COMPANY_NAME,
    adminMobile: env.ADMIN_MOBILE,
    statesNames: env.VITE_EDITION === 'PROJECT',
    sms: env.SMS_URL ? { url: env.SMS_URL, key: env.SMS_KEY } : undefined,
    turn: env.TURN_URI && env.TURN_SECRET ? { uri: env.TURN_URI, secret: env.TURN_SECRET } : undefined,
    secret: kept(data, 'secret', () => randomBytes(32).toString('hex')),
    app: env.APP_DIR || 'dist/app',
  }
}
