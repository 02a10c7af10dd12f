import { spawnSync } from 'node:child_process'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { openTestOffice } from './office'

const place = mkdtempSync(join(tmpdir(), 'backup-'))
afterAll(() => rmSync(place, { recursive: true, force: true }))
const at = (...names: string[]) => join(place, ...names)
const backup = (data = 'data', target = at('copies'), path = process.env.PATH) => {
  const { status, stdout, stderr } = spawnSync(process.execPath, ['scripts/backup.mjs', target], {
    // The other machine is this one.
    env: { ...process.env, PATH: path, DATA_DIR: at(data), RSYNC_RSH: `sh -c 'exec "$@"'` },
    encoding: 'utf8',
  })
  return { status, said: stdout + stderr }
}
const copies = () => readdirSync(at('copies')).filter(name => name.endsWith('.db'))
const refused = (why: RegExp) => ({ status: 1, said: expect.stringMatching(why) })

const open = (data: string) => {
  const [settings, secret] = [{ port: 0, timeZone: 'Asia/Shanghai', demo: true, demoPassword: 'halvo-demo' }, data]
  mkdirSync(at(data), { recursive: true })
  if (!existsSync(at(data, 'secrets.json'))) writeFileSync(at(data, 'secrets.json'), JSON.stringify({ secret }))
  return openTestOffice({ settings: { ...settings, secret, data: at(data) } })
}
const close = async ({ close, office }: Awaited<ReturnType<typeof open>>) => {
  await close()
  office.store.close()
}

test('a backup holds all of an office that is open, and nothing less takes its place', async () => {
  const office = await open('data')
  const { id: userId } = office.account('13800000003')
  const about = { fileName: 'a.txt', bizCode: '', bizId: '', organizationId: null, userId }
  const file = await office.office.files.bring(Buffer.from('the text'), about)
  // Killed before.
  mkdirSync(at('data/backup'))
  writeFileSync(at('data/backup/office.db'), 'half')
  expect(backup()).toEqual({ status: 0, said: '' })

  const [copy] = copies()
  const earlier = [
    '2024-12-31',
    '2025-01-02',
    '2025-01-03',
    ...Array.from({ length: 12 }, (_, day) => `2025-02-${day + 10}`),
  ]
  for (const day of earlier) cpSync(at('copies', copy), at('copies', `office-${day}-023000.db`))
  expect(backup().status).toBe(0)
  const all = copies()
  const days = [...new Set(all.map(name => name.slice(7, 17)))]
  expect(days).toEqual([...earlier.slice(0, 2), earlier[3], ...earlier.slice(-9), copy.slice(7, 17)])

  // No disk, an office that was opened anew, and a target that isn't mounted.
  expect(backup('nowhere')).toEqual(refused(/there is no office in \S+nowhere: mount/))
  mkdirSync(at('empty'))
  writeFileSync(at('empty/secrets.json'), '{}')
  expect(backup('empty')).toEqual(refused(/there is no office in/))
  await close(await open('new'))
  expect(backup('new')).toEqual(refused(/copies holds those of another office/))
  renameSync(at('copies'), at('away'))
  mkdirSync(at('copies'))
  expect(backup()).toEqual(refused(/the earlier ones in \S+copies are gone/))
  rmSync(at('copies'), { recursive: true })
  renameSync(at('away'), at('copies'))
  expect(backup('data', at('data/copies'))).toEqual(refused(/is lost together with the data/))
  expect(backup('data', 'backup.example.com')).toEqual(refused(/neither a whole path \S+ \S+ \S+ nor a machine/))
  expect(copies()).toEqual(all)

  // Managers hear when none arrives any more.
  const nine = new Date().setHours(33, 0, 30, 0)
  const overdue = async () => {
    const { data } = await office.as('13800000001')(
      'GET',
      'message/notice/list?typeCode=NOTICE&pageNumber=1&pageSize=9',
    )
    return data.records.flatMap(({ name }: { name: string }) => (name.includes('备份') ? [name] : []))
  }
  await office.office.scheduledJobs.tick(nine)
  expect(await overdue()).toEqual([])
  utimesSync(at('data/backup.json'), new Date(), new Date(Date.now() - 4.5 * 86_400_000))
  await office.office.scheduledJobs.tick(nine + 86_400_000)
  expect(await overdue()).toEqual(['服务器数据已4天没有备份，请联系运维人员处理'])
  const colleague = { mobile: '13811110000', name: '新人', isRealName: 1 } as const
  const { id: lost } = office.office.staff.addAccount(colleague)
  await close(office)

  // As docs/running.md tells to put it back.
  const [, lines] = /^ls \/mnt\/backup\n(.*?)```/ms.exec(readFileSync('docs/running.md', 'utf8'))!
  const putBack = (copy: string) => {
    const here = lines.replaceAll('/mnt/backup', at('copies')).replaceAll(/(?<= )data\//g, at('back/'))
    return spawnSync('sh', ['-c', here.replace(/office-[\d-]+\.db/, copy)]).status
  }
  expect(putBack(all[0]), 'on a new machine').toBe(0)
  writeFileSync(at('back/office.db-wal'), 'the last work of an office that has crashed')
  expect(putBack('missing.db')).not.toBe(0)
  expect(existsSync(at('back/office.db-wal')), 'nothing goes before the copy is there').toBe(true)
  expect(putBack(all.at(-1)!)).toBe(0)
  expect(existsSync(at('back/office.db-wal'))).toBe(false)
  const back = await open('back')
  const reply = await back.app.inject({
    url: back.office.files.address(back.office.files.attachments.get(file.id)!),
    headers: back.pass('13800000003'),
  })
  expect([reply.statusCode, reply.body]).toEqual([200, 'the text'])
  expect(
    back.office.staff.addAccount(colleague).id,
    'phones have chats with who came after the backup',
  ).toBeGreaterThan(lost)
  expect(backup('back').status).toBe(0)
  await close(back)

  // What keeps it from its own lock is no other backup.
  writeFileSync(at('back/backup.lock'), 'something else'.repeat(99))
  expect(backup('back')).toEqual(refused(/backup\.lock is damaged/))
  rmSync(at('back/backup.lock'))

  // The uploads lie on a disk of their own, which isn't mounted.
  renameSync(at('back/files'), at('unmounted'))
  for (const mount of [() => {}, () => mkdirSync(at('back/files'))]) {
    mount()
    expect(backup('back')).toEqual(refused(/the uploads are missing in \S+files: mount/))
  }
  await expect(open('back')).rejects.toThrow(/The uploads are missing in \S+files: mount/)
})

const hasRsync = spawnSync('rsync', ['--version']).status === 0
test.runIf(hasRsync)('another machine keeps backups as a folder does', async () => {
  const target = `backup.example.com:${at('far')}`
  await close(await open('more'))
  // Nobody has ever heard of one.
  expect(backup('more', at('no/such'))).toEqual(refused(/there is no folder/))
  expect(existsSync(at('more/backup.json'))).toBe(true)
  expect(backup('more', target)).toEqual({ status: 0, said: '' })
  const days = Array.from({ length: 12 }, (_, day) => `office-2025-02-${day + 10}-023000.db`)
  for (const name of days) writeFileSync(at('far', name), '')
  expect(backup('more', target).status).toBe(0)
  const kept = readdirSync(at('far'))
  expect(kept.filter(name => days.includes(name))).toEqual([days[0], ...days.slice(-9)])
  expect(kept).toEqual(expect.arrayContaining(['backup.json', 'files', 'secrets.json']))

  await close(await open('other'))
  expect(backup('other', target)).toEqual(refused(/holds those of another office/))
  expect(backup('more', `backup.example.com:${at('no/such')}`)).toEqual(refused(/the folder above it is missing/))
  expect(readdirSync(at('far'))).toEqual(kept)

  // So rsync ends when somebody deletes an upload meanwhile, and on a full disk.
  const endingWith = (status: number) => {
    mkdirSync(at('bin'), { recursive: true })
    const text = `#!/bin/sh\nPATH='${process.env.PATH}'; rsync "$@" || exit; case "$*" in *files/*) exit ${status};; esac`
    writeFileSync(at('bin/rsync'), text, { mode: 0o700 })
    return `${at('bin')}:${process.env.PATH}`
  }
  expect(backup('more', target, endingWith(24))).toEqual({ status: 0, said: '' })
  expect(backup('more', target, endingWith(11))).toEqual(refused(/its disk is full/))
})
