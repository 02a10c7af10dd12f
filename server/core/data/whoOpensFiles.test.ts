import { writeFileSync } from 'node:fs'
import { beforeAll, expect, test } from 'vitest'
import { drawnAsJpeg } from '~/server/core/data/thumbnails'
import { openTestOffice } from '~/tests/office'
import { formOf, uploadOffice } from '~/tests/uploadOffice'
import { kind } from './records'

const [manager, colleague, stranger] = ['13800000001', '13800000002', '13800000009']
const { office, send } = uploadOffice()
beforeAll(async () => {
  const { url } = (await send(colleague, formOf(3))).data
  await office().as(colleague)('PUT', 'user/avatar', { avarter: url })
})

test('files of forms are for colleagues, portraits for everybody', async () => {
  const opens = async (url: string, mobile?: string) =>
    (await fetch(office().address + url, { headers: mobile ? office().pass(mobile) : {} })).ok
  const contract = (await send(colleague, formOf(3, '合同.pdf'))).data.url
  const card = (await send(stranger, formOf(3))).data.url
  expect([await opens(contract), await opens(contract, manager), await opens(contract, stranger)]).toEqual([
    false,
    true,
    false,
  ])
  expect([await opens(card, stranger), await opens(office().account(colleague).avatar)]).toEqual([true, true])
  const portrait = office().office.files.attachments.first({ key: office().account(colleague).avatar.split('/')[2] })!
  writeFileSync(
    office().office.files.path(portrait),
    await drawnAsJpeg('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'),
  )
  const tile = (url: string) =>
    fetch(
      `${office().address}/people/avatar/group?request=${encodeURIComponent(JSON.stringify({ members: [{ avatarUrl: url }] }))}`,
    ).then(reply => reply.text())
  expect([
    (await tile(card)).includes('base64'),
    (await tile(office().account(colleague).avatar)).includes('base64'),
  ]).toEqual([false, true])
})

test('who has left one of two companies opens its files no more, but their own, and those that the other one shows', async () => {
  const leaver = '13800000005'
  const { staff, store } = office().office
  const [left, stays] = staff.organizationsOf(office().account(leaver).id).map(({ id }) => id)
  const upload = async (who: string) => (await send(who, formOf(10, undefined, { organizationId: String(left) }))).data
  const files = [await upload(manager), await upload(manager), await upload(leaver)]
  const urls = files.map(({ url }) => url)
  // Somebody of the first company has a part in the work of the other one.
  kind<{ organizationId: number; attachments: object[] }>(store, 'material').add({
    organizationId: stays,
    attachments: [files[1]],
  })
  const opened = async () =>
    Promise.all(urls.map(async url => (await fetch(office().address + url, { headers: office().pass(leaver) })).ok))
  expect(await opened()).toEqual([true, true, true])
  staff.memberships.remove(staff.membership(office().account(leaver).id, left)!.id)
  expect(await opened()).toEqual([false, true, true])
  // An address gives no right, wherever it is written.
  const { imId } = office().account(leaver)
  const { code } = await office().as(leaver)('POST', 'custom/own/add', {
    organizationId: stays,
    name: '客户',
    phone: '13900001111',
    comment: `${office().address}${urls[0]}`,
  })
  office().office.atomic(() =>
    office().office.im.send(imId, { type: 0, target: imId, line: 0 }, { type: 1, searchableContent: urls[0] }),
  )
  staff.accounts.change(office().account(leaver).id, { name: urls[0] })
  expect([code, await opened(), (await fetch(office().address + urls[0])).ok]).toEqual([0, [false, true, true], false])
})

const table = `
                   sender  reader  manager  colleague  sister  leaver  partner  stranger  nobody
held               yes     yes     yes      yes        yes     -       -        -         -
in a bulletin      yes     yes     yes      -          -       -       -        -         -
in a report        yes     yes     yes      -          -       -       -        -         -
in an application  yes     yes     yes      -          -       -       -        -         -
in a project       yes     yes     yes      yes        -       -       yes      -         -
at a meeting       yes     yes     -        -          -       -       -        -         -
in an answer       yes     yes     -        -          -       -       -        -         -
on a patrol        yes     yes     yes      -          -       -       -        -         -
of a fault         yes     yes     yes      yes        -       -       -        -         -
held by none       yes     yes     yes      yes        yes     -       -        -         -
on nobody's disk   yes     -       -        -          -       -       -        -         -
in a chat, gone    -       -       -        -          -       -       -        -         -
a portrait         yes     yes     yes      yes        yes     yes     yes      yes       yes
`

test('who opens a file by its bare address', async () => {
  const office = await openTestOffice()
  const { files, staff, store } = office.office
  const people = {
    sender: '13800000003',
    /** Of bulletins, reports and applications. */
    reader: '13800000002',
    manager: '13800000001',
    colleague: '13800000004',
    sister: '13900000022',
    /** Both work in the sister company only by now; one of them has a part in a project here. */
    leaver: '13800000005',
    partner: '13900000023',
    stranger: '13800000009',
    nobody: undefined,
  }
  const idOf = (mobile: string) => office.account(mobile).id
  const [home, sister] = staff.organizationsOf(idOf(people.leaver)).map(({ id }) => id)
  const { id: _, ...place } = staff.membership(idOf(people.leaver), home)!
  staff.memberships.add({ ...place, userId: idOf(people.partner) })
  for (const who of [people.leaver, people.partner]) staff.memberships.remove(staff.membership(idOf(who), home)!.id)
  const userId = idOf(people.sender)
  const upload = (fileName: string, fields = {}) =>
    files.attachments.add({
      ...{ fileName, key: `key-${files.attachments.count()}`, contentType: '', size: 1, bizCode: '2', bizId: '' },
      ...{ organizationId: home, userId, ...fields },
    })
  const holds = (name: string, file: ReturnType<typeof upload>, fields = {}) => {
    const attachments = [{ id: file.id, url: files.address(file) }]
    kind<object>(store, name).add({ organizationId: home, userId, attachments, ...fields })
    return file
  }
  const leaders = [{ id: 1, userId: idOf(people.partner), organizationId: sister }]
  const reader = idOf(people.reader)
  const decided = { steps: [], copied: [], turn: [], status: 1 }
  const { id: templateId } = kind<object>(store, 'form template').add({ organizationId: home, creatorId: reader })
  const { id: taskId } = kind<object>(store, 'inspection task').add({ organizationId: home, patrolman: [reader] })
  const all = [
    holds('material', upload('held')),
    holds('bulletin', upload('in a bulletin'), { visible: [reader] }),
    holds('report', upload('in a report'), { receivers: [reader] }),
    holds('application', upload('in an application'), {
      ...decided,
      steps: [{ userId: reader, organizationId: home }],
    }),
    holds('pm project', upload('in a project'), { ...decided, leaders, managers: [] }),
    holds('meeting room booking', upload('at a meeting'), { participants: [{ userId: reader, status: 0 }] }),
    holds('form record', upload('in an answer'), { templateId }),
    holds('point log', upload('on a patrol'), { taskId }),
    holds('inspection fault', upload('of a fault'), { taskId }),
    upload('held by none'),
    upload("on nobody's disk", { bizCode: '10201', secret: true }),
    upload('in a chat, gone', { bizCode: 'im', secret: true, userId: idOf(people.stranger) }),
    upload('a portrait'),
  ]
  staff.accounts.change(userId, { avatar: files.address(all.at(-1)!) })

  const cookies = Object.values(people).map(mobile => (mobile ? office.pass(mobile).cookie : ''))
  const answers = all.map(file => [
    file.fileName,
    ...cookies.map(cookie => (files.mayOpen(file, cookie) ? 'yes' : '-')),
  ])
  const rows = table.trim().split('\n')
  expect(rows[0].split(/\s+/)).toEqual(Object.keys(people))
  expect(answers).toEqual(rows.slice(1).map(row => row.split(/\s{2,}/)))
  await office.close()
})

test('each kind of records that holds files says who reads it', async () => {
  const { office, close } = await openTestOffice({ scenes: true })
  const { store, files } = office
  const named = /attach|annex|picture|resource|document/i
  /** Also where nobody has attached anything yet. */
  const holds = (value: unknown): boolean =>
    value instanceof Object &&
    Object.entries(value).some(([field, inner]) => (Array.isArray(inner) && named.test(field)) || holds(inner))
  const tables = store.query<string>(`SELECT name FROM sqlite_master WHERE name LIKE '% records'`).pluck().all()
  const holding = (tables as string[]).flatMap(table => {
    const records = store.query<{ id: number; data: string }>(`SELECT id, data FROM "${table}"`).all()
    const found = records.find(({ data }) => holds(JSON.parse(data)))
    return found ? [{ table, isSaid: files.reads(0, found.id) !== undefined }] : []
  })
  expect(holding.map(({ table }) => table)).toContain('inspection fault records')
  expect(holding.filter(({ isSaid }) => !isSaid)).toEqual([])
  await close()
}, 60_000)
