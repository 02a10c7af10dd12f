import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { getFormattedDate } from '~/model/rules/dates'
import { ended, passed, pending, rejected } from '~/model/rules/decisionStates'
import { openTestOffice } from '~/tests/office'
import type { Office } from '../office'
import { refuse } from '../refusal'

interface Leave {
  days: number
}
const open = async () => {
  const { office, account, close } = await openTestOffice()
  const [asker, one, two, three, reader, boss] = [
    '13800000004',
    '13800000002',
    '13800000003',
    '13800000005',
    '13900000009',
    '13800000001',
  ].map(mobile => account(mobile).id)
  const organizationId = office.staff.organizationsOf(asker)[0].id
  const granted: number[] = []
  const leaves = office.decisions.chain<Leave>('leave', [], {
    endsWithPlace: () => true,
    says: (_, event, together = 1) => ({ typeCode: 'APPROVAL', name: together > 1 ? `${event}: ${together}` : event }),
    check: ({ days }) => void (days > 30 && refuse('天数不足')),
    passed({ id, days }) {
      granted.push(id)
      if (days !== 13) return
      leaves.records.change(id, { days: 0 })
      refuse('假期已满')
    },
  })
  const file = (approvers: number[], more: { together?: boolean; copies?: number[]; days?: number } = {}) =>
    leaves.file(
      { userId: asker, organizationId, days: more.days ?? 2 },
      { approvers: approvers.map(id => ({ id })), copies: more.copies?.map(id => ({ id })), together: more.together },
    )
  const attempt = (work: () => unknown) => {
    try {
      work()
      return 'ok'
    } catch (error) {
      return (error as Error).message
    }
  }
  const told = (userId: number) =>
    office.notices.page(userId, undefined, 'APPROVAL', {}).records.map(({ name }) => name)
  return { office, close, leaves, file, attempt, told, granted, asker, one, two, three, reader, boss, organizationId }
}

test('who may act, in which order, and what comes of it', async () => {
  const { close, leaves, file, attempt, told, asker, one, two, three, reader } = await open()
  const table: [together: boolean, acts: [who: number, answer: 1 | 2, outcome: string][], status: number][] = [
    [
      false,
      [
        [two, passed, '尚未轮到您审批'],
        [three, passed, '权限不足'],
        [one, passed, 'ok'],
        [one, passed, '您已审批'],
        [two, passed, 'ok'],
        [two, rejected, '该申请已处理'],
      ],
      passed,
    ],
    [
      false,
      [
        [one, rejected, 'ok'],
        [two, passed, '该申请已处理'],
      ],
      rejected,
    ],
    [
      true,
      [
        [two, passed, 'ok'],
        [two, passed, '您已审批'],
        [one, passed, 'ok'],
      ],
      passed,
    ],
    [
      true,
      [
        [asker, passed, '权限不足'],
        [two, rejected, 'ok'],
        [one, passed, '该申请已处理'],
      ],
      rejected,
    ],
  ]
  for (const [together, acts, status] of table) {
    const { id } = file([one, two], { together, copies: [reader] })
    for (const [who, answer, outcome] of acts)
      expect(
        attempt(() => leaves.decide(who, id, answer)),
        `${together} ${who} ${answer}`,
      ).toBe(outcome)
    const record = leaves.records.get(id)!
    expect([record.status, record.turn, record.copied]).toEqual([status, [], status === passed ? [reader] : []])
  }
  expect(leaves.records.page({}, { acted: { has: two } }).total).toBe(3)
  const refused = leaves.records.first({ status: rejected }, '-id')!
  expect(
    [one, two].map(userId => leaves.standing(refused, userId)),
    'only one of those asked together has refused',
  ).toEqual([ended, rejected])
  expect(told(reader)).toEqual(['copied', 'copied'])
  expect(told(asker)).toEqual(Array(4).fill('decided'))
  // In turn the second one hears of it only when it is up to them.
  expect(told(two)).toHaveLength(3)
  await close()
})

test('an effect that refuses leaves nothing behind, and its approver can still reject', async () => {
  const { close, leaves, file, attempt, told, one, asker, granted } = await open()
  expect(attempt(() => file([one], { days: 31 }))).toBe('天数不足')
  const { id } = file([one], { days: 13 })
  expect(attempt(() => leaves.decide(one, id, passed))).toBe('假期已满')
  expect(leaves.records.get(id)).toMatchObject({ days: 13, status: pending, turn: [one], acted: [] })
  expect([granted, told(asker)]).toEqual([[id], []])
  expect(attempt(() => leaves.decide(one, id, rejected))).toBe('ok')
  await close()
})

test('nobody waits for ever for somebody who has left, and a chain names real people once', async () => {
  const { office, close, leaves, file, attempt, one, two, boss, asker, organizationId } = await open()
  const { id } = file([one, two])
  const leave = (userId: number) => office.staff.memberships.remove(office.staff.membership(userId, organizationId)!.id)
  const names = () =>
    leaves.trail(leaves.records.get(id)!, asker).auditProcessDetails.map(({ exectorName }) => exectorName)
  const [first, second] = names()
  leave(one)
  office.staff.changed(one)
  expect(names()).toEqual([`管理员（代${first}）`, second])
  expect(leaves.records.get(id)!.turn).toContain(boss)
  expect(leaves.standing(leaves.records.get(id)!, boss)).toBe(pending)
  expect(attempt(() => leaves.decide(boss, id, passed))).toBe('ok')
  expect(leaves.records.get(id)!.turn).toEqual([two])
  expect(attempt(() => file([two, one]))).toBe(`${first}已不在组织机构中，请重新选择`)
  expect(attempt(() => file([two, two]))).toBe('审批人或抄送人重复')

  leave(asker)
  office.staff.changed(asker)
  expect(leaves.records.get(id)).toMatchObject({ status: ended, turn: [] })
  await close()
})

test('who stands in for somebody agrees once, also where their own turn comes next', async () => {
  const { office, close, leaves, file, attempt, one, two, three, boss, organizationId } = await open()
  const table: [approvers: number[], together: boolean, then: number[]][] = [
    [[one, boss], false, []],
    [[boss, one], false, []],
    [[one, three], false, []],
    [[one, boss, two], false, [two]],
    // They may want to know what the one in between says.
    [[one, two, boss], false, [two]],
    [[one, boss, two], true, [two]],
  ]
  const filed = table.map(([approvers, together]) => file(approvers, { together }).id)
  for (const gone of [one, three]) {
    office.staff.memberships.remove(office.staff.membership(gone, organizationId)!.id)
    office.staff.changed(gone)
  }
  for (const [at, [approvers, , then]] of table.entries()) {
    expect(attempt(() => leaves.decide(boss, filed[at], passed))).toBe('ok')
    const { turn, steps, status } = leaves.records.get(filed[at])!
    expect([turn, steps.length, status], String(at)).toEqual([then, approvers.length, then.length ? pending : passed])
  }
  leaves.decide(two, filed[4], passed)
  expect(leaves.records.get(filed[4])!.turn).toEqual([boss])
  await close()
})

test('all that waits for somebody goes to others, even if the office is killed while it passes on', async () => {
  const root = mkdtempSync(join(tmpdir(), 'decisions-'))
  const open = async (data: string) => {
    let leaves!: ReturnType<typeof chainIn>
    const chainIn = ({ decisions }: Office) => decisions.chain<Leave>('leave', [], { says: () => undefined })
    const settings = { port: 0, data, timeZone: 'Asia/Shanghai', demo: true, demoPassword: 'demo', secret: 'test' }
    const office = await openTestOffice({ settings, rooms: ({ office }) => void (leaves = chainIn(office)) })
    const [asker, one] = ['13800000004', '13800000002'].map(mobile => office.account(mobile).id)
    return { ...office, leaves, asker, one, waiting: () => leaves.records.count({ turn: { has: one } }) }
  }
  const before = await open(join(root, 'before'))
  const { staff, atomic } = before.office
  const organizationId = staff.organizationsOf(before.one)[0].id
  for (let at = 0; at < 25; at++)
    before.leaves.file({ userId: before.asker, organizationId, days: 1 }, { approvers: [{ id: before.one }] })
  atomic(() => {
    staff.memberships.remove(staff.membership(before.one, organizationId)!.id)
    staff.changed(before.one)
  })
  expect(before.waiting(), 'the others have a turn in between').toBeGreaterThan(0)
  cpSync(join(root, 'before'), join(root, 'after'), { recursive: true })
  const after = await open(join(root, 'after'))
  await expect.poll(after.waiting).toBe(0)
  await before.close()
  await after.close()
  rmSync(root, { recursive: true })
})

test('who leaves the company decides nothing there any more, wherever else they work', async () => {
  const { office, close, leaves, file, attempt, told, one, three, boss, organizationId } = await open()
  const { id } = file([three])
  const own = [[boss], [one, boss], [boss]].map(approvers =>
    leaves.file({ userId: three, organizationId, days: 1 }, { approvers: approvers.map(id => ({ id })) }),
  )
  leaves.decide(one, own[1].id, passed)
  office.staff.memberships.remove(office.staff.membership(three, organizationId)!.id)
  office.staff.changed(three)
  expect(office.staff.isActive(three)).toBe(true)
  expect(attempt(() => leaves.decide(three, id, passed))).toBe('权限不足')
  expect([told(boss), told(one)], 'what has ended leaves one notice').toEqual([['asked', 'ended: 3'], []])
  expect(attempt(() => leaves.decide(boss, id, passed))).toBe('ok')
  expect(own.map(({ id }) => leaves.records.get(id)!.status)).toEqual([ended, ended, ended])
  await close()
})

test('an approver from a sister company who leaves that keeps nobody here waiting', async () => {
  const { office, close, leaves, three, boss, organizationId } = await open()
  const { staff } = office
  const guest = staff.accounts.first({ mobile: '13900000022' })!.id
  const { id } = leaves.file({ userId: three, organizationId, days: 1 }, { approvers: [{ id: guest }] })
  expect(leaves.records.get(id)!.turn).toEqual([guest])
  for (const place of staff.memberships.find({ userId: guest })) staff.memberships.remove(place.id)
  staff.changed(guest)
  expect(leaves.records.get(id)!.turn).toContain(boss)
  await close()
})

test('what waits for managers who may not decide it any more is asked anew after an update, once', async () => {
  const { office, close, leaves, file, attempt, told, three, boss, organizationId } = await open()
  const { id } = file([three])
  office.staff.memberships.remove(office.staff.membership(three, organizationId)!.id)
  const stranger = office.staff.accounts.first({ mobile: '13900000022' })!.id
  leaves.records.change(id, { turn: [stranger] })
  expect([stranger, boss].map(who => attempt(() => leaves.decide(who, id, passed)))).toEqual(['权限不足', '权限不足'])
  office.store.query('DELETE FROM step WHERE name LIKE ?').run('managers of the applicant%')
  office.decisions.update()
  // They had been asked when the approver left.
  expect([leaves.records.get(id)!.turn.includes(boss), told(boss)]).toEqual([true, ['asked', 'asked']])
  leaves.records.change(id, { turn: [stranger] })
  office.decisions.update()
  expect(leaves.records.get(id)!.turn).toEqual([stranger])
  await close()
})

test('who has left in the meantime gets no copy', async () => {
  const { office, close, leaves, file, told, one, three, reader, organizationId } = await open()
  const { id } = file([one], { copies: [three, reader] })
  office.staff.memberships.remove(office.staff.membership(three, organizationId)!.id)
  office.staff.changed(three)
  leaves.decide(one, id, passed)
  expect([leaves.records.get(id)!.copied, told(three), told(reader)]).toEqual([[reader], [], ['copied']])
  await close()
})

test('a new trail makes answers to the last one void; what was withdrawn is over', async () => {
  const { close, leaves, file, attempt, one, two, asker } = await open()
  const { id, auditProcessId } = file([one])
  const again = leaves.restart(leaves.records.get(id)!, { approvers: [{ id: two }] }, { days: 5 })
  expect(attempt(() => leaves.decide(one, id, passed, { auditProcessId }))).toBe('该申请已处理')
  expect(attempt(() => leaves.decide(two, id, passed, { auditProcessId: again.auditProcessId }))).toBe('ok')
  const other = file([one])
  expect(attempt(() => leaves.withdraw(one, other.id))).toBe('权限不足')
  expect(attempt(() => leaves.withdraw(asker, other.id))).toBe('ok')
  expect(attempt(() => leaves.decide(one, other.id, passed))).toBe('该申请已处理')
  await close()
})

test('a change waits alone, is applied to what stands then, and leaves a version', async () => {
  const { close, leaves, file, attempt, one, asker, organizationId } = await open()
  const changes = leaves.changes<{ days: number }>('请假', {
    says: () => undefined,
    applied: (_, { days }) => ({ days }),
  })
  const record = file([one])
  const propose = () =>
    changes.propose(
      leaves.records.get(record.id)!,
      { userId: asker, organizationId, days: 9 },
      { approvers: [{ id: one }] },
    )
  expect(attempt(propose)).toBe('尚未通过审批，无法变更')
  leaves.decide(one, record.id, passed)
  const { id } = propose()
  expect(attempt(propose)).toBe('当前请假变更处于审批中状态！')
  changes.decide(one, id, passed)
  expect(leaves.records.get(record.id)).toMatchObject({ days: 9, status: passed })
  expect(changes.versions(record.id).map(({ content }) => content.days)).toEqual([2])
  expect(attempt(propose)).toBe('ok')
  await close()
})

test('who comes back finds what waits for them, and the managers no longer do', async () => {
  const { office, close, leaves, file, attempt, one, boss } = await open()
  const { id } = file([one])
  const place = office.staff.membership(one, office.staff.organizationsOf(one)[0].id)!
  office.staff.memberships.remove(place.id)
  office.staff.changed(one)
  expect(leaves.records.get(id)!.turn).toContain(boss)
  expect(leaves.maySee(leaves.records.get(id)!, one)).toBe(false)
  office.staff.memberships.add(place)
  office.staff.changed(one)
  expect(leaves.records.get(id)!.turn).toEqual([one])
  const standing = () => leaves.standing(leaves.records.get(id)!, boss)
  expect(standing(), 'nothing to press').toBe(ended)
  expect([attempt(() => leaves.decide(boss, id, passed)), attempt(() => leaves.decide(one, id, passed))]).toEqual([
    '权限不足',
    'ok',
  ])
  expect(standing()).toBe(passed)
  await close()
})

test('whose last day is over decides nothing more, also from another company; they find it again if that was a slip', async () => {
  const { office, close, leaves, file, attempt, told, one, boss, organizationId } = await open()
  const { staff } = office
  const { id: _, ...place } = staff.membership(one, organizationId)!
  staff.memberships.add({ ...place, organizationId: staff.organizations.add({ name: '新公司', parentId: null }).id })
  const { id } = file([one, boss], { together: true })
  staff.endPlace(staff.membership(one, organizationId)!, { heldUntil: getFormattedDate() })
  expect([attempt(() => leaves.decide(one, id, passed)), leaves.maySee(leaves.records.get(id)!, one)]).toEqual([
    '权限不足',
    false,
  ])
  staff.reopen(staff.held(one, organizationId)[0])
  expect([told(one), attempt(() => leaves.decide(one, id, passed))]).toEqual([['asked'], 'ok'])
  await close()
})

test('who stands in for another company keeps nothing that they may no longer read', async () => {
  const { office, close, leaves, told, one, three, boss, organizationId } = await open()
  const { staff } = office
  const elsewhere = staff.organizationsOf(three).find(({ id }) => id !== organizationId)!.id
  const lock = (isLocked: boolean) => {
    staff.accounts.change(one, { state: isLocked ? 'disabled' : 'active', isLocked })
    staff.changed(one)
  }
  const lent = leaves.file(
    { userId: three, organizationId: elsewhere, days: 1 },
    { approvers: [{ id: one, organizationId }] },
  )
  lock(true)
  expect(leaves.records.get(lent.id)!.turn, 'of the company that it is about').toEqual(
    staff.deciders(elsewhere).userIds,
  )
  lock(false)
  leaves.withdraw(three, lent.id)

  const below = staff.organizations.add({ name: '新公司', parentId: organizationId }).id
  for (const userId of [one, three]) {
    const { id: _, ...place } = staff.membership(userId, organizationId)!
    staff.memberships.add({ ...place, organizationId: below, roles: [], heads: [] })
  }
  const approvers = [{ id: one, organizationId: below }]
  for (const end of [(id: number) => leaves.withdraw(three, id), (id: number) => leaves.end(leaves.records.get(id)!)]) {
    const { id } = leaves.file({ userId: three, organizationId: below, days: 1 }, { approvers })
    lock(true)
    expect(told(boss)).toEqual(['asked'])
    end(id)
    expect([leaves.maySee(leaves.records.get(id)!, boss), told(boss)]).toEqual([false, []])
    lock(false)
  }
  const { id } = leaves.file({ userId: three, organizationId: below, days: 1 }, { approvers })
  staff.accounts.change(one, { state: 'disabled', isLocked: true })
  staff.changed(one)
  expect(leaves.records.get(id)!.turn, 'a company without managers').toContain(boss)
  leaves.decide(boss, id, passed)
  expect([leaves.maySee(leaves.records.get(id)!, boss), told(boss)], 'what they decided').toEqual([true, ['asked']])

  const { id: _, ...place } = staff.membership(boss, organizationId)!
  const seat = staff.memberships.add({ ...place, organizationId: below, roles: [], heads: [] })
  const own = leaves.file(
    { userId: three, organizationId: below, days: 1 },
    { approvers: [{ id: boss, organizationId: below }] },
  )
  staff.memberships.remove(seat.id)
  staff.changed(boss)
  leaves.decide(boss, own.id, passed)
  expect(leaves.maySee(leaves.records.get(own.id)!, boss), 'asked there, decided from above').toBe(true)

  const alone = staff.organizations.add({ name: '独立公司', parentId: null }).id
  for (const userId of [one, three]) {
    const { id: _, ...place } = staff.membership(userId, organizationId)!
    staff.memberships.add({ ...place, organizationId: alone, roles: [], heads: [] })
  }
  const theirs = leaves.file({ userId: three, organizationId: alone, days: 1 }, { approvers: [] })
  const overseer = theirs.turn[0]
  leaves.decide(overseer, theirs.id, passed)
  const reads = () => leaves.maySee(leaves.records.get(theirs.id)!, overseer)
  expect(reads()).toBe(true)
  for (const { id } of staff.memberships.find({ userId: overseer })) staff.memberships.remove(id)
  expect(reads(), 'who works nowhere any more').toBe(false)
  await close()
})

test("the office's own matters outlive who filed them, and new people answer for them", async () => {
  const { office, close, organizationId, asker, one, two, three } = await open()
  const plans = office.decisions.chain<Leave>('plan', [], { says: () => undefined, outlives: ({ userId }) => [userId] })
  const file = (...people: number[]) =>
    plans.file({ userId: asker, organizationId, days: 1 }, { approvers: people.map(id => ({ id })) })
  const appoint = (id: number, ...people: number[]) =>
    plans.appoint(
      plans.records.get(id)!,
      people.map(id => ({ id })),
    )
  const [fresh, half, all] = [file(one, two), file(one, two), file(one, two)]
  office.staff.memberships.remove(office.staff.membership(asker, organizationId)!.id)
  office.staff.changed(asker)
  expect(plans.records.get(fresh.id)!.status).toBe(pending)
  for (const { id } of [half, all]) plans.decide(one, id, passed)
  expect([appoint(fresh.id, three).turn, appoint(half.id, one, three).turn, appoint(all.id, one).turn]).toEqual([
    [three],
    [three],
    [one],
  ])
  for (const [{ id }, who] of [
    [fresh, three],
    [half, three],
    [all, one],
  ] as const)
    expect(plans.decide(who, id, passed).status).toBe(passed)
  await close()
})

test('nobody grants themselves alone what others may decide', async () => {
  const { office, close, attempt, organizationId, asker, one, boss } = await open()
  const favours = office.decisions.chain<Leave>('favour', [], { says: () => undefined, byOthers: true })
  const file = (userId: number, ...people: number[]) =>
    favours.file({ userId, organizationId, days: 1 }, { approvers: people.map(id => ({ id })) })
  expect(attempt(() => file(asker, asker))).toBe('请至少选择一位本人以外的审批人')
  expect(attempt(() => file(asker, asker, one))).toBe('ok')
  for (const { userId, id } of office.staff.people(organizationId))
    if (userId !== boss) office.staff.memberships.change(id, { roles: [] })
  expect(attempt(() => file(boss, boss))).toBe('ok')
  expect(attempt(() => file(boss))).toBe('ok')
  await close()
})
