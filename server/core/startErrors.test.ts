import {
  closeSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openCalendar } from './publicHolidays'
import { openStore, type Store } from './data/database'
import { kind } from './data/records'
import { refuseMissingData, rememberData } from './missingData'
import { readSettings } from './settings'
import { tellingFullDisk } from './startErrors'

let folder: string
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'start-'))))
afterEach(() => rmSync(folder, { recursive: true, force: true }))

const fill = () => {
  const store = openStore(folder)
  const notes = kind<{ text: string }>(store, 'note')
  store.atomic(() => Array.from({ length: 2000 }, (_, at) => notes.add({ text: `${at}`.repeat(50) })))
  store.close()
}
const spoil = (at: number) => {
  const file = openSync(join(folder, 'office.db'), 'r+')
  writeSync(file, Buffer.alloc(4096, 0xa5), 0, 4096, at)
  closeSync(file)
}

test('a start that can lead to nothing says what to do', () => {
  fill()
  const { size } = statSync(join(folder, 'office.db'))
  spoil(Math.floor(size / 8192) * 4096)
  expect(() => openStore(folder)).toThrow(/office\.db is damaged: put the last backup/)
  spoil(0)
  expect(() => openStore(folder)).toThrow(/office\.db is damaged/)
  writeFileSync(join(folder, 'secrets.json'), '')
  expect(() => readSettings({ DATA_DIR: folder })).toThrow(/secrets\.json is damaged/)
  expect(() => readSettings({ VITE_EDITION: 'project' })).toThrow(/VITE_EDITION must be OA or PROJECT, not "project"/)
  const file = join(folder, 'office.db')
  expect(() => readSettings({ DATA_DIR: file })).toThrow(/can't be written/)
  expect(() => openStore(file)).toThrow(/can't be written/)
})

test('a full disk is told in one sentence, however many run into it; all else as it is', () => {
  const told: unknown[][] = []
  const tell = tellingFullDisk(folder, (...said) => void told.push(said))
  const [full, slip] = [
    Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' }),
    new Error('slip'),
  ]
  tell('POST', '/api/v1/clock/in', full)
  tell('the task "reminders" failed:', full)
  tell('POST', '/api/v1/clock/in', slip)
  tell(undefined)
  expect(told).toEqual([
    [`The disk of ${folder} is full: nobody can save anything until there is room.`],
    ['POST', '/api/v1/clock/in', slip],
    [undefined],
  ])
})

test('an office that has lost its data does not begin anew; a demo does', () => {
  const before = process.cwd()
  process.chdir(folder)
  try {
    const start = (DEMO?: string, data = 'data') => refuseMissingData(data, { DEMO })
    expect(() => start('0')).not.toThrow()
    rememberData('data')
    // Without its settings an office would be a demo.
    for (const demo of ['0', undefined])
      for (const data of ['data', 'dta'])
        expect(() => start(demo, data)).toThrow(
          /There is no office in \S+ta; the last one here was in \S+\/data\. Mount/,
        )
    expect(() => start('1')).not.toThrow()
    // Somebody opens another one beside it.
    mkdirSync('first')
    writeFileSync('first/office.db', '')
    rememberData('first')
    for (const demo of ['0', undefined])
      expect(() => start(demo)).toThrow(
        /is in (\S+\/first), and whole: DATA_DIR=\1 opens it\. For a second one beside it, delete/,
      )
    expect(() => start('0', 'first')).toThrow(/no secrets\.json/)
    rememberData('data')
    // Half a backup put back.
    mkdirSync('data/files/arriving', { recursive: true })
    expect(() => start('1')).not.toThrow()
    mkdirSync('data/files/aB')
    for (const demo of ['0', '1', undefined])
      expect(() => start(demo)).toThrow(/holds uploads, but no office\.db: put that back/)
    writeFileSync('data/office.db', '')
    for (const demo of ['0', '1', undefined])
      expect(() => start(demo)).toThrow(/holds an office, but no secrets\.json: put that back/)
    writeFileSync('data/secrets.json', '{}')
    for (const demo of ['0', '1', undefined]) expect(() => start(demo)).not.toThrow()
  } finally {
    process.chdir(before)
  }
})

test('one server at a time works with a folder; the next finds all in order', () => {
  const first = openStore(folder)
  expect(() => openStore(folder)).toThrow(`Another office server (process ${process.pid}) works with ${folder}`)
  kind<{ text: string }>(first, 'note').add({ text: 'kept' })
  first.close()
  const next = openStore(folder)
  expect(kind<{ text: string }>(next, 'note').find()).toHaveLength(1)
  next.close()
  expect(statSync(folder).mode & 0o777).toBe(0o700)
})

test('an older version leaves newer data as they are', () => {
  const index = (store: Store) => store.sql.prepare(`SELECT 1 FROM sqlite_master WHERE name LIKE 'note by text'`).get()
  const newer = openStore(folder)
  kind<{ text: string }>(newer, 'note')
  newer.steps([{ name: 'notes without their index', run: 'SELECT 1' }])
  expect(() => newer.refuseNewer()).not.toThrow()
  newer.close()

  const older = openStore(folder)
  kind<{ text: string }>(older, 'note', ['text'])
  expect(index(older)).toBeTruthy()
  expect(() => older.refuseNewer()).toThrow(/written by a newer version/)
  expect(index(older)).toBeUndefined()
  older.close()
})

test("an administrator's password isn't kept, and that of the demo outlasts a start without it", () => {
  const secrets = join(folder, 'secrets.json')
  const word = readSettings({ DATA_DIR: folder }).demoPassword
  // As earlier versions left it.
  writeFileSync(
    secrets,
    JSON.stringify({ ...JSON.parse(readFileSync(secrets, 'utf8')), demoPassword: 'of an administrator' }),
  )
  const { secret, demoPassword } = readSettings({ DATA_DIR: folder, DEMO: '0' })
  const kept = readFileSync(secrets, 'utf8')
  expect(kept).toContain(secret)
  expect(['of an administrator', demoPassword].filter(text => kept.includes(text))).toEqual([])
  expect(readSettings({ DATA_DIR: folder }).demoPassword).toBe(word)
})

test('a wrong setting is told in a sentence', () => {
  for (const [env, text] of [
    [{ PORT: 'abc' }, /^PORT must/],
    [{ TIME_ZONE: 'Beijing' }, /^TIME_ZONE must/],
    [{ ADMIN_MOBILE: '12345' }, /^ADMIN_MOBILE must/],
    [{ SMS_URL: 'sms.example.com' }, /^SMS_URL must/],
    [{ SMS_NEWCOMERS: 'many' }, /^SMS_NEWCOMERS must/],
    [{ TRUSTED_PROXY: '127.0.0.1, 10.0.0.0/99' }, /^TRUSTED_PROXY must/],
    [{ TLS_CERT: 'package.json' }, /set both/],
    [{ TLS_CERT: 'none.pem', TLS_KEY: 'none.pem' }, /none\.pem can't be read/],
    [{ TLS_CERT: 'package.json', TLS_KEY: 'package.json' }, /must hold a certificate/],
  ] as const)
    expect(() => readSettings({ DATA_DIR: folder, ...env }), JSON.stringify(env)).toThrow(text)
  expect(readSettings({ DATA_DIR: folder, DEMO: 'false', ADMIN_MOBILE: '+86 138 1111 2222' })).toMatchObject({
    demo: false,
    adminMobile: '13811112222',
  })
})

test('a slip in the list of public holidays is named, and what was understood is told', () => {
  const own = (text: string | Buffer) => {
    writeFileSync(join(folder, 'holidays.json'), text)
    return openCalendar(folder)
  }
  for (const [text, told] of [
    ['{', /holidays\.json: Expected/],
    ['{"holidays": {\n"2031-01-02": "元旦",\n}}', /near line 3/],
    ['["2031-01-02"]', /holidays\.json: /],
    ['{"holiday": {}}', /holiday/],
    ['{"holidays": {"2031-1-2": "元旦"}}', /"2031-1-2" is not a date/],
    ['{"workdays": {"2031-02-30": "春节"}}', /"2031-02-30" is not a date/],
    ['{"holidays": {"2031-01-02": " "}}', /"2031-01-02" needs a name/],
    ['{"holidays": {"2031-01-02": "元旦"}, "workdays": {"2031-01-02": "元旦"}}', /"2031-01-02" can't be both/],
  ] as const)
    expect(() => own(text), text).toThrow(told)

  const text = '\ufeff{"holidays": {"2031-01-02": "元旦"}}'
  for (const written of [text, Buffer.from(text, 'utf16le')])
    for (const date of ['2031-01-02', '2031-10-01']) expect(own(written)(date)).toMatchObject({ isHoliday: 1 })
  expect(['2031-10-01', '2032-10-01'].map(own(text).knows)).toEqual([true, false])
  // What the law names anyway says nothing about the days around.
  expect(own('{"holidays": {"2031-01-01": "元旦"}}').knows('2031-10-01')).toBe(false)
  const days = ['01-02', '01-03', '12-31'].map(day => `"2031-${day}": "元旦"`)
  expect(own(`{"holidays": {${days}}, "workdays": {"2031-01-04": "元旦"}}`).own).toEqual([
    '2031: days off 01-02 to 01-03, 12-31 (3); make-up workdays 01-04 (1)',
  ])
})
