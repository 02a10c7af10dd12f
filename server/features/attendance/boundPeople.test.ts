/*
 * Checks whom a rule or a white list binds while people join, move, leave and come back. Some
 * tests call openMembers directly on the staff records, others go through the attendance routes as
 * a given account. All of them share one office that is opened once, so what a test changes in the
 * staff is still there for the next one, and their order matters.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { attendanceApi } from '~/model/api'
import { getFormattedDate } from '~/model/rules/dates'
import { clockRule } from '~/tests/clocking'
import { openTestOffice } from '~/tests/office'
import { peopleAt } from '../../core/people/whoWorksWhere'
import { openMembers } from './boundPeople'

const boss = '13800000001'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

test('a white list follows its departments until somebody of them has to clock again', () => {
  const { staff } = office.office
  const { id: organizationId } = staff.organizations.first({ name: '海澜演艺有限公司' })!
  const members = openMembers(staff)
  const department = staff.departments.first({ organizationId, name: '票务组' })!
  // The last expectation of this test holds only while these two are all the people of the
  // department.
  const [ann, ben] = staff.people(organizationId).filter(({ departmentId }) => departmentId === department.id)
  // The name is left empty, since from looks it up in the staff records by id.
  const entry = (id: number, objectType = 4) => ({ objectType, objectId: id, objectName: '' })
  const keys = (list: { objectId: unknown }[]) => list.map(({ objectId }) => objectId)

  // With everybody of the department named, nothing breaks it up. settled then drops both personal
  // entries, as the department already covers them.
  const whole = members.spared(
    [],
    { came: [entry(department.id, 3), entry(ann.userId), entry(ben.userId)] },
    organizationId,
  )
  expect(keys(whole)).toEqual([department.id])
  // whole first spells the department out as its people, then ann is taken away. She is now
  // somebody there without an entry, so the department is dropped and ben has to stand by himself.
  const rest = members.spared(whole, { went: [entry(ann.userId)] }, organizationId)
  expect(keys(rest)).toEqual([ben.userId])
})

test('the list of rules names nobody who has left, until they come back', async () => {
  const { staff } = office.office
  const { id: organizationId } = staff.organizations.first({ name: '海澜演艺有限公司' })!
  const [, ann, ben] = staff.people(organizationId).map(({ userId }) => userId)
  const ask = <T>(request: () => Promise<T>) => office.ask('13800000001', request)
  const both = [ann, ben].map(objectId => ({ objectType: 4, objectId }))
  const { data: made } = await ask(() => attendanceApi.addRule(clockRule('两人', both) as never))
  // Asks for the list anew at each call, so that it shows the memberships of that moment.
  const named = async () => {
    const { data } = await ask(() => attendanceApi.getClockList())
    return data.records.find(({ id }) => id === (made as { id: number }).id)?.ruleMembers?.map(it => it.objectId)
  }
  expect(await named()).toEqual([ann, ben])
  // Kept before the removal, so that the very same membership can be put back below.
  const place = staff.membership(ben, organizationId)!
  staff.memberships.remove(place.id)
  expect(await named()).toEqual([ann])
  staff.memberships.add(place)
  // No request has touched the rule in between: its entry for ben outlasted his absence, and only
  // the listing passed over it.
  expect(await named()).toEqual([ann, ben])
})

test('who joins a department of a rule is covered, also after the rule was changed', async () => {
  const [head, joining] = ['13900000008', '13800000005'].map(mobile => office.account(mobile))
  const { memberships, departments, membership } = office.office.staff
  const { organizationId } = membership(head.id, office.office.staff.organizationsOf(head.id)[0].id)!
  const { id: objectId } = departments.first({ organizationId, name: '票务组' })!
  // Naming head beside their own department narrows the rule to head: bound keeps the department
  // and notes its other people of that moment in leftOut.
  const ruleMembers = [
    { objectType: 3, objectId },
    { objectType: 4, objectId: head.id },
  ]
  const { data: made } = await office.ask(boss, () => attendanceApi.addRule({ ...clockRule('票务', []), ruleMembers }))
  const rulesOf = async (mobile: string) =>
    (await office.ask(mobile, () => attendanceApi.getCommuting())).data.map(({ name }) => name)
  const colleague = '13900000009'
  expect(await rulesOf(colleague), 'left out of the list').not.toContain('票务')

  // joining wasn't in the department when the rule was made, so they aren't among those left out
  // and the department brings them in.
  memberships.change(membership(joining.id, organizationId)!.id, { departmentId: objectId })
  expect(await rulesOf(joining.mobile)).toContain('票务')
  // Sorted, as the order of the members isn't what is tested.
  const listed = async () =>
    (await office.ask(boss, () => attendanceApi.getClockList({ ruleId: made.id }))).data.records[0]
      .ruleMembers!.map(member => member.objectName)
      .sort()
  expect(await listed(), 'the schedule has a row for them').toEqual(['票务组', head.name, joining.name].sort())
  // Two managers had the rule open: each sends the list as they saw it, with their own change.
  const [ann, ben] = ['13900000005', '13900000006'].map(mobile => ({
    objectType: 4,
    objectId: office.account(mobile).id,
  }))
  // The second request doesn't list ann, whom the first one added, and neither lists joining. Both
  // must still be covered afterwards, so only what stands under changed may count, not what is
  // absent from ruleMembers.
  for (const came of [[ann], [ben]])
    expect(
      await office.ask(boss, () =>
        attendanceApi.putClockAll(made.id, {
          name: '票务考勤',
          ruleMembers: [...ruleMembers, ...came],
          changed: { ruleMembers: { came, went: [] } },
        }),
      ),
    ).toMatchObject({ code: 0 })
  for (const mobile of [joining.mobile, '13900000005', '13900000006'])
    expect(await rulesOf(mobile), mobile).toContain('票务考勤')
  expect(await rulesOf(colleague)).not.toContain('票务考勤')
  // Sent without a name or a list. colleague has to come off leftOut to be covered again, while
  // joining, who still belongs to the department, has to go onto it.
  await office.ask(boss, () =>
    attendanceApi.putClockAll(made.id, {
      changed: {
        ruleMembers: {
          came: [{ objectType: 4, objectId: office.account(colleague).id }],
          went: [ann, { objectType: 4, objectId: joining.id }],
        },
      },
    }),
  )
  expect(await rulesOf(colleague)).toContain('票务考勤')
  for (const mobile of [joining.mobile, '13900000005']) expect(await rulesOf(mobile)).not.toContain('票务考勤')

  // Whoever goes to another department leaves its rule, though the list once named them.
  memberships.change(membership(head.id, organizationId)!.id, {
    departmentId: departments.first({ organizationId, name: '舞台技术组' })!.id,
  })
  expect(await rulesOf(head.mobile)).not.toContain('票务考勤')
  memberships.remove(membership(office.account(colleague).id, organizationId)!.id)
  const { name } = office.account('13900000006')
  // head has moved and colleague's membership is gone, so beside the department only the person
  // added by the second manager is left.
  expect(await listed()).toEqual(['票务组', name].sort())
  // The message names those who lose their last rule, here that one person.
  expect((await office.ask(boss, () => attendanceApi.delRule(made.id))).msg).toBe(`删除成功，${name}现在没有打卡规则`)
})

test('who needn’t clock still needn’t after their account was locked for a while, or a departure was a slip', () => {
  const { staff } = office.office
  const { id: organizationId } = staff.organizations.first({ name: '海澜演艺有限公司' })!
  const members = openMembers(staff)
  const [team, other] = ['票务组', '舞台技术组'].map(name => staff.departments.first({ organizationId, name })!.id)
  const [ann] = staff
    .people(organizationId)
    .filter(({ departmentId }) => departmentId === team)
    .map(({ userId }) => userId)
  const entry = (id: number, objectType = 3) => ({ objectType, objectId: id, objectName: '' })
  // A department alone means all its people. Taking ann out then leaves her inside it without an
  // entry, which is how settled gets to leftOut.
  const known = members.rebound(members.bound([entry(team)], organizationId), { went: [entry(ann, 4)] }, organizationId)
  expect(known.leftOut).toEqual([ann])
  staff.accounts.change(ann, { state: 'disabled' })
  expect(members.leftOf(known, organizationId)).toEqual([ann])
  // Adding a department settles the whole list anew. ann has to come through exactly once, whether
  // settled finds her or isAway carries her over.
  expect(members.rebound(known, { came: [entry(other)] }, organizationId).leftOut).toEqual([ann])
  staff.accounts.change(ann, { state: 'active' })
  // Ends the membership but holds the place, so that she counts as away and not as gone.
  staff.endPlace(staff.membership(ann, organizationId)!, { heldUntil: getFormattedDate() })
  expect(members.leftOf(known, organizationId)).toEqual([ann])
  expect(peopleAt(staff, organizationId).meant([], [ann]), 'nor does any form leave them out').toEqual([ann])
  staff.reopen(staff.held(ann, organizationId)[0])
  // Removed outright, with no place held: she is neither below the department nor away, and leftOf
  // lets her go.
  staff.memberships.remove(staff.membership(ann, organizationId)!.id)
  expect(members.leftOf(known, organizationId), 'gone for good').toEqual([])
})
