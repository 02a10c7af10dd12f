import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { noticeApi } from '~/model/api'
import { openStore } from '~/server/core/data/database'
import { refuseMissingData, rememberData } from '~/server/core/missingData'
import { startErrorIn } from '~/server/core/startErrors'
import { openMessageStore } from '~/server/im/messages/messageStore'
import { openUserSettings } from '~/server/im/people/userSettings'
import { endOfCertificate } from '~/server/startHints'
import { openTestOffice } from './office'
import { cert, key } from './push'

const before = process.cwd()
const folder = mkdtempSync(join(tmpdir(), 'outside-'))
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterEach(() => {
  process.chdir(before)
  vi.restoreAllMocks()
  vi.useRealTimers()
})
afterAll(() => rmSync(folder, { recursive: true }))

const at = (time: string) => vi.setSystemTime(new Date(`${time}:00+08:00`))
const tls = { cert, key }
const startIn = (name: string, last: string) => {
  process.chdir(folder)
  rememberData(last)
  refuseMissingData(name, { DEMO: '0' })
}

/** What ends or lies outside the program, and what the operator reads of it on the terminal. */
const terminal: [what: string, happens: () => unknown, reads: RegExp | ''][] = [
  ['a certificate for months', () => [at('2126-11-10T08:00'), endOfCertificate({ tls })][1], ''],
  [
    'a certificate for days',
    () => [at('2126-11-20T08:00'), endOfCertificate({ tls })][1],
    /certificate in TLS_CERT ends on 2126-11-29: no phone gets in after that\. Put the renewed one/,
  ],
  [
    'a certificate that has ended',
    () => [at('2126-12-09T08:00'), endOfCertificate({ tls })][1],
    /certificate in TLS_CERT ended on 2126-11-29/,
  ],
  [
    'a clock that was ahead',
    () => {
      const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
      const store = openStore(':memory:')
      openUserSettings(store)
      const messages = openMessageStore(store)
      for (const time of ['18:00', '10:00']) {
        at(`2026-12-29T${time}`)
        messages.nextUid()
      }
      return warn.mock.lastCall![0]
    },
    /clock is 480 minutes behind the newest message: it was ahead when that was written, or is slow now\. Check it/,
  ],
  [
    'a full disk',
    () => startErrorIn('data', Object.assign(new Error('full'), { code: 'ENOSPC' })),
    /The disk of data is full: make room/,
  ],
  [
    'a disk that isn’t mounted',
    () => startIn('mounted', 'mounted'),
    /There is no office in \S+mounted; the last one here was in \S+mounted\. Mount its disk/,
  ],
  [
    'a second office beside the first',
    () => {
      mkdirSync(join(folder, 'first'))
      writeFileSync(join(folder, 'first/office.db'), '')
      startIn('second', 'first')
    },
    /The office of this folder is in \S+first, and whole: DATA_DIR=\S+first opens it\. For a second one/,
  ],
]
test.each(terminal)('the terminal tells of %s', (_, happens, reads) => {
  let said: unknown
  try {
    said = happens()
  } catch (error) {
    said = error
  }
  const text = said instanceof Error ? said.message : String(said)
  if (reads) expect(text).toMatch(reads)
  else expect(text).toBe('')
})

const managers: [what: string, today: string, room: number, reads: string[]][] = [
  ['nothing', '2126-11-10', 0.5, []],
  [
    'a certificate for days',
    '2126-11-20',
    0.5,
    ['服务器证书2126-11-29到期，之后所有手机都无法连接，请联系运维人员更换'],
  ],
  ['a disk with little room', '2126-11-10', 0.08, ['服务器存储空间仅剩8%，请联系运维人员扩容']],
]
test.each(managers)('managers read of %s at nine', async (_, today, room, reads) => {
  at(`${today}T08:00`)
  const office = await openTestOffice()
  office.office.settings.tls = tls
  vi.spyOn(office.office.files, 'freeShare').mockReturnValue(room)
  await office.office.scheduledJobs.tick()
  at(`${today}T09:01`)
  await office.office.scheduledJobs.tick()
  const { records } = (await office.ask('13800000001', () => noticeApi.querynoticelist({ typeCode: 'NOTICE' }))).data
  expect(records.flatMap(({ name }) => (name.includes('运维人员') ? [name] : []))).toEqual(reads)
  await office.close()
})
