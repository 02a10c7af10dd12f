/*
 * Follows one person's belongings through being locked out, let back in and leaving the company.
 * The test first gives the leaver something of each sort: applications, disk spaces, a share,
 * goods, trainings, an invitation and a request to decide. A table then names, for each, how to
 * read its state and what is expected while they are held and after the leaving; the same reading
 * is compared at every stage. The leaving itself is done by the scheduled jobs, with the date
 * moved one day ahead, and a second person's failing step shows that the work is made up for.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { fieldsOf, kindOf, rows } from '~/model/rules/applicationForms'
import { dayOf } from '~/model/rules/dates'
import { ended, pending } from '~/model/rules/decisionStates'
import type { Field, FieldKind, Values } from '~/model/rules/formFields'
import { paramsOf } from '~/model/rules/templateFields'
import { granted, openTestOffice } from '~/tests/office'
import { lockAccounts } from '../../features/login/accountsLockedBySettings'
import { kind } from '../data/records'
import type { Filed } from '../decisions/applicationEffects'

const [boss, colleague, leaver, unlucky, stranger] = [
  '13800000001',
  '13800000003',
  '13800000004',
  '13800000002',
  '13900000022',
]
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice({ scenes: true })))
afterAll(() => office.close())
const idOf = (mobile: string) => office.account(mobile).id
const day = (from: number) => dayOf(Date.now() + from * 86_400_000)
const need = (who: string, method: string, path: string, body?: object) => granted(office.as(who)(method, path, body))

/** As anybody would type it. */
const typed = ({ key, kind, options }: Field) => {
  // Moments whose key contains "end" or "leave" fall at 12:00 and others at 10:00 of the same day,
  // so that a period doesn't end before it begins.
  const known: Partial<Record<FieldKind, unknown>> = {
    day: day(9),
    moment: `${day(9)} ${/end|leave/.test(key) ? 12 : 10}:00:00`,
    digits: '1',
    money: '1',
    stepper: 1,
    computed: '0.1',
    choice: options?.[0].code,
    phone: '13700000001',
    people: [],
    pictures: [],
    files: [],
  }
  // Asks whether the kind is listed, not whether it has a value: a choice without options stays
  // undefined instead of becoming text.
  return kind in known ? known[kind] : '某'
}
const valuesFor = (fields: Field[]) => Object.fromEntries(fields.map(field => [field.key, typed(field)]))
/** The id of the application. */
const file = async (who: string, type: number, own: Values = {}, more: object = {}) => {
  const [fields, detail] = [fieldsOf(kindOf(type)!), rows[type]]
  // A form with a detail table gets one row, with every column filled in.
  const details = detail ? { [detail.key]: [valuesFor(detail.columns!)] } : {}
  // Later entries win: `own` replaces generated values, and `more` can replace even the generated
  // details, as type 22 does with its `itemDetails`.
  await need(who, 'POST', 'application/submit', {
    applicationType: type,
    params: paramsOf(fields, { ...valuesFor(fields), ...own }),
    auditUser: [{ id: idOf(boss) }],
    ...details,
    ...more,
  })
  // Takes the first of the person's own applications for the one just filed, so filings must be
  // awaited one after the other.
  return (await need(who, 'GET', 'application/list/me?pageSize=1')).records[0].id as number
}

/** What is owed to who has left is still decided; what was for them alone ends. */
const owed = [11, 12, 13, 14, 23, 24, 26, 31, 32, 33, 34, 35, 36, 41, 45, 46]
const forThemselves = [21, 22, 25, 28, 29, 42, 43]

test('what somebody holds stays theirs while they are locked out; when they leave, each thing goes its own way', async () => {
  const { store, atomic } = office.office
  const filed = kind<Filed>(store, 'application')
  const room = (await need(boss, 'GET', 'meeting/room')).find(({ status }: { status: number }) => !status)
  // More than one in stock, because application 22 asks for one and the boss hands out another
  // below.
  const item = (await need(boss, 'GET', 'material/list?type=1')).records.find(
    ({ stockQuantity }: { stockQuantity: number }) => stockQuantity > 1,
  )
  // Two hours on a given day; types 12, 13 and 14 get different days, so their periods don't
  // overlap.
  const on = (from: number) => ({ startDate: `${day(from)} 10:00:00`, endDate: `${day(from)} 12:00:00` })
  const own: Record<number, [Values, object?]> = {
    12: [on(10)],
    13: [on(11)],
    14: [on(12)],
    21: [{ meetingRoom: room.name, scheduleTime: '10:00-11:00' }, { meetingRoomId: room.id }],
    22: [
      {},
      {
        itemDetails: [
          { materialId: item.id, name: item.name, quantity: 1, url: '', stockQuantity: item.stockQuantity },
        ],
      },
    ],
  }
  const ids = new Map<number, number>()
  for (const type of [...owed, ...forThemselves]) ids.set(type, await file(leaver, type, ...(own[type] ?? [])))
  // Gives the distinct statuses, so a single `[pending]` means that all of these types are
  // pending. It returns a function because the table reads again at each stage.
  const statusOf = (types: number[]) => () => [...new Set(types.map(type => filed.get(ids.get(type))!.status))]

  const disk = (who: string, method: string, path: string, body?: object) =>
    need(who, method, `cloud/disk${path}`, body)
  const newSpace = async (name: string, ...members: string[]) => {
    await disk(leaver, 'POST', '', { diskType: 1, spaceType: 2, partyBuildingType: -1, name })
    // The id is looked up as the first in the leaver's list, so the two spaces must be made in
    // turn, not in parallel.
    const [{ id }] = (await disk(leaver, 'GET', '/list/member/me?diskType=1&spaceType=2&partyBuildingType=-1')).records
    await disk(
      leaver,
      'PUT',
      `/${id}/member`,
      [leaver, ...members].map(mobile => ({ memberId: idOf(mobile) })),
    )
    await disk(leaver, 'POST', '/file', { cloudDiskId: id, files: [{ name: '往年', parentId: -1, isDir: 1 }] })
    return id
  }
  const [shared, alone] = [await newSpace('两人的', colleague), await newSpace('一人的')]
  const [organizationId, userId] = [office.office.staff.organizationsOf(idOf(leaver))[0].id, idOf(leaver)]
  const shares = kind<{ isCancel: number }>(store, 'disk share')
  // Written straight into the store, with only the fields needed here; `as never` gets past the
  // type of the full record.
  const share = shares.add({
    entryId: 0,
    userId,
    organizationId,
    members: [idOf(colleague)],
    readTimes: {},
    isCancel: 0,
  } as never).id

  await need(boss, 'POST', 'material/distribute', {
    employees: [{ userId }],
    distributeDetails: [{ materialId: item.id, quantity: 1 }],
  })
  // Counts from the quantity read before the goods were handed out: had 3 been waiting then and 4
  // now, this gives 1.
  const waitOut = async () =>
    (await need(boss, 'GET', 'material/list?type=1')).records.find(({ id }: { id: number }) => id === item.id)
      .waitOutQuantity - item.waitOutQuantity

  const trainings = kind<{ startTime: string }>(store, 'training')
  // One began yesterday and one begins in five days. When the clock is later moved by a day, the
  // second is still to come.
  const [begun, toCome] = [-1, 5].map(from => {
    const { id } = trainings.add({
      organizationId,
      partyBuildingType: 1,
      name: '-',
      startTime: `${day(from)} 00:00:00`,
      endTime: `${day(9)} 00:00:00`,
      courses: [],
    } as never)
    store.query('INSERT INTO asked VALUES (?, ?)').run(id, userId)
    return id
  })
  const learns = (id: number) => () =>
    !!store.query('SELECT 1 FROM asked WHERE recordId = ? AND userId = ?').get(id, userId)

  // Far enough ahead that the meeting is still to come after the clock has moved.
  const start = Date.now() + 5 * 86_400_000
  await need(boss, 'POST', 'meeting/invitation', {
    meetingName: '-',
    meetingAddress: '-',
    startTime: start,
    endTime: start + 3_600_000,
    userBaseVos: [{ id: userId }],
  })
  const place = office.office.staff.membership(userId, organizationId)!
  // The role is given before the stranger asks to join, since the table expects the leaver among
  // those who hold that request.
  office.office.staff.memberships.change(place.id, { roles: [...place.roles, 'ROLE_PERSONNEL_MANAGER'] })
  await need(stranger, 'POST', `organization/join?organizationId=${organizationId}`)
  const newest = (name: string) => kind(store, name).first({}, '-id')!.id
  const [invitation, request] = [newest('meeting invitation'), newest('request')]
  const reads = (linkId: number) => () => office.office.notices.holders(linkId).includes(userId)

  const ownerOf = (id: number) => () =>
    office.office.staff.accounts.get(kind<{ ownerId: number }>(store, 'disk space').get(id)!.ownerId)!.mobile

  // Each row gives a name, a function that reads the state, the value until they leave and the
  // value afterwards. A space goes to its other member, or to the boss where there is none, while
  // the shared file isn't cancelled in either case.
  const table: [what: string, state: () => unknown, held: unknown, left: unknown][] = [
    ['what is owed to them', statusOf(owed), [pending], [pending]],
    ['what is for them alone', statusOf(forThemselves), [pending], [ended]],
    ['a space with members', ownerOf(shared), leaver, colleague],
    ['a space without', ownerOf(alone), leaver, boss],
    ['a file that they share', () => shares.get(share)!.isCancel, 0, 0],
    ['goods to collect', waitOut, 1, 0],
    ['an invitation to a meeting', reads(invitation), true, false],
    ['who asks to join their company', reads(request), true, false],
    ['a training that has begun', learns(begun), true, true],
    ['a training to come', learns(toCome), true, false],
  ]
  // Keyed by the row's name, so a failed comparison shows which thing went astray. `await` takes
  // the plain values as well as the one that needs a request.
  const read = async () =>
    Object.fromEntries(await Promise.all(table.map(async ([what, state]) => [what, await state()])))
  const held = Object.fromEntries(table.map(([what, , held]) => [what, held]))
  // Proves the starting point; without it, the comparisons after locking could pass for things
  // that were never held.
  expect(await read()).toEqual(held)
  atomic(() => lockAccounts(office.office, [leaver]))
  expect(await read(), 'locked').toEqual(held)
  // The list names everybody who is to be locked, so an empty one lets the leaver back in.
  atomic(() => lockAccounts(office.office, []))
  expect(await read(), 'back').toEqual(held)
  // Both go in the same night, and something of the first one's fails: it is made up for.
  const { staff, scheduledJobs } = office.office
  const isThere = (mobile: string) => !!staff.memberships.first({ userId: idOf(mobile) })
  let fails = true
  const seenTo: number[] = []
  // Throws before it notes the person, so `seenTo` lists only those for whom this step was
  // completed.
  staff.whenLeaving('what fails', ({ userId }) => {
    if (fails && userId === idOf(unlucky)) throw new Error('on purpose')
    seenTo.push(userId)
  })
  // The one whose step fails is filed first, to show that the failure doesn't keep the leaver from
  // being dealt with.
  for (const who of [unlucky, leaver]) {
    const id = await file(who, 44, { leaveOfficeDate: day(0) })
    await need(boss, 'PUT', 'audit/pass', { applicationId: id })
  }
  // Approval alone ends nothing, even with today as the last day: both are members until the jobs
  // run.
  expect([unlucky, leaver].map(isThere)).toEqual([true, true])
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  // Only `Date` is faked; timers stay real, so that requests and other waiting work still proceed.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 86_400_000 })
  await scheduledJobs.tick()
  // Both memberships are gone although one step threw, and that step is complete for the leaver
  // alone.
  expect([[unlucky, leaver].map(isThere), seenTo]).toEqual([[false, false], [userId]])
  expect(await read()).toEqual(Object.fromEntries(table.map(([what, , , left]) => [what, left])))
  fails = false
  // The faked date stands still, so each tick is told its own time, one and two minutes on.
  for (const minutes of [1, 2]) await scheduledJobs.tick(Date.now() + minutes * 60_000)
  // The failed step is repeated for the unlucky one, and the leaver isn't seen to a second time.
  expect(seenTo).toEqual([userId, idOf(unlucky)])
  logged.mockRestore()
  vi.useRealTimers()

  const told = async (who: string, typeCode: string) =>
    (await need(who, 'GET', `message/notice/list?typeCode=${typeCode}&pageSize=100`)).records.map(
      ({ name }: { name: string }) => name,
    )
  const name = office.account(leaver).name
  expect(await told(boss, 'NOTICE')).toContain(`${name}已离职，共享空间“一人的”由您接管`)
  expect(await told(colleague, 'NOTICE')).toContainEqual(
    expect.stringMatching(`^${name}已离职，共享空间.*“两人的”由您接管$`),
  )
  // A list of exactly one: the seven withdrawn applications are reported to the boss in a single
  // notice, not one by one.
  expect((await told(boss, 'APPROVAL')).filter((it: string) => it.startsWith(`${name}已离职`))).toEqual([
    expect.stringContaining(`等${forThemselves.length}项申请已自动撤销`),
  ])
  const document = 24
  for (const type of owed.filter(type => type !== document))
    await need(boss, 'PUT', 'audit/pass', { applicationId: ids.get(type) })
  // Somebody who has left can still log in to read that their claim was passed.
  expect(await told(leaver, 'APPROVAL')).toContain('海澜演艺有限公司：您的报销已通过')
})
