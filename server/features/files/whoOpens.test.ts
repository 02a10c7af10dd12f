import { expect, test } from 'vitest'
import { kind } from '~/server/core/data/records'
import { openTestOffice } from '~/tests/office'

const table = `
                   sender  reader  manager  colleague  sister  leaver  partner  stranger  nobody
held               yes     yes     yes      yes        yes     -       -        -         -
in a bulletin      yes     yes     yes      -          -       -       -        -         -
in a report        yes     yes     yes      -          -       -       -        -         -
in an application  yes     yes     yes      -          -       -       -        -         -
in a project       yes     yes     yes      yes        -       -       yes      -         -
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
  const all = [
    holds('material', upload('held')),
    holds('bulletin', upload('in a bulletin'), { visible: [reader] }),
    holds('report', upload('in a report'), { receivers: [reader] }),
    holds('application', upload('in an application'), {
      ...decided,
      steps: [{ userId: reader, organizationId: home }],
    }),
    holds('pm project', upload('in a project'), { ...decided, leaders, managers: [] }),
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
