import { randomBytes, X509Certificate } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { isIP } from 'node:net'
import { join } from 'node:path'
import { createSecureContext } from 'node:tls'
import { generateVAPIDKeys } from 'web-push'
import { isMobile, withoutCountry } from '~/model/rules/mobileNumbers'
import { newPassword } from './people/passwords'
import { explainingErrors, StartError, withoutSecrets } from './startErrors'
import type { PushSettings } from './notices/pushDelivery'

/** Streams lie below each camera's own address, recordings on one recorder. */
export interface Cameras {
  livePort: number
  /** Behind host and port. */
  livePath: string
  replay?: { host: string; user: string; /** Encoded for an address already. */ password: string; path: string }
}

export interface Settings {
  port: number
  /** The one address that it listens on; without it all of the machine's. */
  host?: string
  /** Folder of everything that the office keeps; `:memory:` keeps nothing. */
  data: string
  tls?: { cert: string; key: string }
  /** Addresses of a proxy in front, which says for whom it asks. */
  proxy?: string
  timeZone: string
  demo: boolean
  demoPassword: string
  /** Names of the companies of an office without demo: the holding, then its members. */
  companies?: string[]
  /** Who answers for people's data, if it isn't the company under its name. */
  firm?: { name?: string; group?: string; mail?: string; phone?: string }
  adminMobile?: string
  adminName?: string
  /** Numbers whose accounts are closed as long as they stand here; with `@company` only their place there. */
  locked?: string[]
  /** Accounts that get another number, `to`; without one theirs is free for somebody else. */
  moved?: { from: string; to?: string }[]
  /** People state their names themselves: nobody audits ID cards in the edition for projects. */
  statesNames?: boolean
  sms?: { url: string; key?: string }
  /** So many people may join in a day from networks that nobody knows. */
  newcomers?: number
  /** Relays calls between networks. */
  turn?: { uri: string; secret: string }
  push?: PushSettings
  /** Where devices speak; without it only those of the demo do. */
  mqtt?: { url: string; user?: string; password?: string }
  cameras?: Cameras
  /** How far two pictures of one face may measure apart. */
  faceDistance?: number
  /** Signs addresses that expire; made at the first start. */
  secret: string
  /** Folder of the built app. */
  app?: string
}

/** What isn't given is made once and kept in the data folder, readable by its owner alone. */
const openSecrets = (folder: string) => {
  const file = join(folder, 'secrets.json')
  const read = () => {
    const text = explainingErrors(folder, () => readFileSync(file, 'utf8'))
    try {
      return JSON.parse(text) as Record<string, string>
    } catch {
      throw new StartError(`${file} is damaged: put that of the last backup in its place, ${withoutSecrets}.`)
    }
  }
  const all = existsSync(file) ? read() : {}
  const write = () =>
    explainingErrors(folder, () => {
      mkdirSync(folder, { recursive: true })
      writeFileSync(`${file}.new`, JSON.stringify(all, null, 2), { mode: 0o600, flush: true })
      renameSync(`${file}.new`, file)
    })
  const isKept = folder !== ':memory:'
  return {
    keep(name: string, make: () => string) {
      if (!all[name]) {
        all[name] = make()
        if (isKept) write()
      }
      return all[name]
    },
    forget(name: string) {
      const kept = all[name]
      delete all[name]
      if (kept) write()
      return kept
    },
  }
}

const wrong = (text: string): never => {
  throw new StartError(text)
}
const tried = <T>(use: () => T): T | undefined => {
  try {
    return use()
  } catch {
    return undefined
  }
}

/** A proxy on this machine may come by either of its own addresses. */
const bothWays = (proxy: string) => (/(^|[\s,])127\./.test(proxy) ? `${proxy},::1` : proxy)

const isNetwork = (text: string) => {
  const [address, range = '1'] = text.split('/')
  return !!isIP(address) && (!!isIP(range) || (Number(range) >= 1 && Number(range) <= (isIP(address) === 4 ? 32 : 128)))
}

export const readTls = ({ TLS_CERT, TLS_KEY }: NodeJS.ProcessEnv = process.env) => {
  if (!TLS_CERT && !TLS_KEY) return
  if (!TLS_CERT || !TLS_KEY) return wrong('TLS_CERT and TLS_KEY belong together: set both or none.')
  const [cert, key] = [TLS_CERT, TLS_KEY].map(file => {
    try {
      return readFileSync(file, 'utf8')
    } catch (error) {
      const isForbidden = (error as { code?: string }).code === 'EACCES'
      return wrong(
        isForbidden
          ? `This user may not read ${file}: see "https" in docs/running.md.`
          : `${file} can't be read: TLS_CERT and TLS_KEY name two files.`,
      )
    }
  })
  if (!tried(() => createSecureContext({ cert, key })))
    wrong(`${TLS_CERT} and ${TLS_KEY} must hold a certificate and its key (PEM).`)
  return { cert, key }
}

/** When the office's certificate ends, from two weeks before: then no phone gets in any more. */
export const certificateEnds = ({ tls }: Pick<Settings, 'tls'>) => {
  const end = tls && new Date(new X509Certificate(tls.cert).validTo)
  return end && end.getTime() < Date.now() + 14 * 86_400_000 ? end : undefined
}

/** As it stands in the contacts: with blanks and the country's code. */
const readMobile = (name: string, text: string | undefined) => {
  const mobile = text && withoutCountry(text.replace(/[\s-]/g, ''))
  return !mobile || isMobile(mobile)
    ? mobile || undefined
    : wrong(`${name} must be a mobile number of 11 digits, not "${text}".`)
}

/** `old:new`, or `old:`. */
const readMove = (text: string) => {
  const numbers = text.split(':')
  if (numbers.length !== 2 || !numbers[0].trim())
    wrong(`Each of MOVED_ACCOUNTS must be two numbers with a colon, such as 13811112222:13933334444, not "${text}".`)
  const [from, to] = numbers.map(number => readMobile('Each number in MOVED_ACCOUNTS', number))
  return { from: from!, to }
}

export const wantsDemo = ({ DEMO = '' }: NodeJS.ProcessEnv = process.env) => !/^(0|no|off|false)$/i.test(DEMO)

export const readSettings = (env: NodeJS.ProcessEnv = process.env): Settings => {
  const port = Number(env.PORT || 8080)
  if (!Number.isInteger(port) || port < 0 || port > 65_535)
    wrong(`PORT must be a number up to 65535, not "${env.PORT}".`)
  if (env.HOST && env.HOST !== 'localhost' && !isIP(env.HOST))
    wrong(`HOST must be an address of this machine such as 127.0.0.1, not "${env.HOST}".`)
  const timeZone = env.TIME_ZONE || 'Asia/Shanghai'
  if (!tried(() => new Intl.DateTimeFormat('en', { timeZone })))
    wrong(`TIME_ZONE must be a name such as Asia/Shanghai, not "${timeZone}".`)
  if (env.MQTT_URL && !/^(mqtts?|wss?):\/\/./.test(env.MQTT_URL))
    wrong(`MQTT_URL must be a whole address such as mqtt://broker.example.com:1883, not "${env.MQTT_URL}".`)
  if (env.SMS_URL && !URL.canParse(env.SMS_URL))
    wrong(`SMS_URL must be a whole address such as https://sms.example.com/send, not "${env.SMS_URL}".`)
  const faceDistance = Number(env.FACE_DISTANCE?.replace(',', '.') || NaN)
  if (env.FACE_DISTANCE && !(faceDistance > 0))
    wrong(`FACE_DISTANCE must be a number such as 0.5, not "${env.FACE_DISTANCE}".`)
  if (env.VITE_EDITION && !['OA', 'PROJECT'].includes(env.VITE_EDITION))
    wrong(`VITE_EDITION must be OA or PROJECT, not "${env.VITE_EDITION}".`)
  const newcomers = Number(env.SMS_NEWCOMERS || 0)
  if (!Number.isInteger(newcomers) || newcomers < 0)
    wrong(`SMS_NEWCOMERS must be a number such as 2000, not "${env.SMS_NEWCOMERS}".`)
  const [tls, adminMobile] = [readTls(env), readMobile('ADMIN_MOBILE', env.ADMIN_MOBILE)]
  const data = env.DATA_DIR || 'data'
  const demo = wantsDemo(env)
  const secrets = openSecrets(data)
  const unknown = (env.TRUSTED_PROXY || undefined)?.split(',').find(address => !isNetwork(address.trim()))
  if (unknown !== undefined)
    wrong(`TRUSTED_PROXY must name addresses such as 127.0.0.1 or 10.0.0.0/8, not "${unknown}".`)
  const firstPassword = () => env.DEMO_PASSWORD || newPassword()
  // An administrator's is nobody else's business: the first start prints it once. Earlier versions kept both here.
  const kept = secrets.forget('demoPassword')
  return {
    port,
    host: env.HOST || undefined,
    data,
    tls,
    proxy: env.TRUSTED_PROXY ? bothWays(env.TRUSTED_PROXY) : undefined,
    timeZone,
    demo,
    // The accounts keep the password of the first start, whatever later ones are given.
    demoPassword: demo ? secrets.keep('demo', () => kept || firstPassword()) : firstPassword(),
    companies: env.COMPANY_NAME?.split(/[;；]/)
      .map(name => name.trim())
      .filter(Boolean),
    firm: { name: env.VITE_FIRM, group: env.VITE_GROUP, mail: env.VITE_FIRM_MAIL, phone: env.VITE_FIRM_PHONE },
    adminMobile,
    adminName: env.ADMIN_NAME?.trim(),
    // Names of companies may have commas, too.
    locked: env.LOCKED_ACCOUNTS?.split(/,(?=\s*(?:[+\d]|$))/).flatMap(text => {
      const [number, ...company] = text.split('@')
      const mobile = readMobile('Each of LOCKED_ACCOUNTS', number)
      return mobile ? [mobile, ...company.map(name => name.trim())].join('@') : []
    }),
    moved: env.MOVED_ACCOUNTS?.split(',').flatMap(text => (text.trim() ? readMove(text) : [])),
    statesNames: env.VITE_EDITION === 'PROJECT',
    sms: env.SMS_URL ? { url: env.SMS_URL, key: env.SMS_KEY } : undefined,
    newcomers,
    mqtt: env.MQTT_URL ? { url: env.MQTT_URL, user: env.MQTT_USER, password: env.MQTT_PASSWORD } : undefined,
    cameras: {
      livePort: 554,
      livePath: env.CAMERA_LIVE_PATH || '/h264/ch33/main/av_stream',
      replay: env.CAMERA_REPLAY_HOST
        ? {
            host: env.CAMERA_REPLAY_HOST,
            user: env.CAMERA_REPLAY_USER ?? '',
            password: env.CAMERA_REPLAY_PASSWORD ?? '',
            path: env.CAMERA_REPLAY_PATH || '/Streaming/tracks/{channel}/?starttime={start}&endtime={end}',
          }
        : undefined,
    },
    turn: env.TURN_URI && env.TURN_SECRET ? { uri: env.TURN_URI, secret: env.TURN_SECRET } : undefined,
    push: {
      keys: JSON.parse(secrets.keep('push', () => JSON.stringify(generateVAPIDKeys()))),
      contact: `mailto:${env.VITE_FIRM_MAIL || 'privacy@example.com'}`,
      hosts: env.PUSH_HOSTS?.split(',').map(host => host.trim()) ?? [],
    },
    faceDistance: faceDistance || undefined,
    secret: secrets.keep('secret', () => randomBytes(32).toString('hex')),
    app: env.APP_DIR || 'dist/app',
  }
}
