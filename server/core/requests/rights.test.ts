import { afterAll, beforeAll, expect, test } from 'vitest'
import { wageFields } from '~/model/rules/personnelFile'
import { openTestOffice } from '~/tests/office'
import { kind } from '../data/records'
import { codes } from '../refusal'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice({ scenes: true })))
afterAll(() => office.close())

test('what depends on the record or the question is refused, too, to whoever has no right to it', async () => {
  const { staff, store } = office.office
  const idOf = (mobile: string) => office.account(mobile).id
  const [boss, head, employee, another] = ['13800000001', '13800000002', '13800000003', '13800000004']
  const [home, other] = staff.organizationsOf(idOf('13800000005')).map(({ id }) => id)
  const first = (name: string, where: object = {}) => kind<Record<string, unknown>>(store, name).first(where)!
  const made = (name: string, fields: object) => kind(store, name).add(fields).id

  const { id: _, ...rule } = first('clockRule', { organizationId: home })
  const foreign = made('clockRule', { ...rule, ruleMembers: [], ruleWhiteList: [] })
  const submission = made('real name', { userId: idOf(boss), status: 0 })
  const customer = made('customer', { organizationId: other, userId: idOf(boss), name: '甲', phone: '1' })
  const invitation = made('meeting invitation', {
    userId: idOf(boss),
    organizationId: home,
    invitees: [],
    meetingName: '甲',
    status: 0,
  })
  const bulletin = made('bulletin', {
    organizationId: home,
    userId: idOf(boss),
    title: '甲',
    attachments: [],
    visible: [idOf(employee)],
  })
  const course = made('course', { organizationId: home, partyBuildingType: 1, name: '甲' })
  const area = made('device area', { organizationId: home, name: '甲' })
  const [archive] = first('pm archives').documents as { rowId: number }[]
  const stage = (first('pm progress').stages as { id: number }[])[0].id
  // Looks after the pay of one company, and works for another one.
  const both = staff.membership(idOf('13800000005'), home)!
  staff.memberships.change(both.id, { roles: ['ROLE_HUMAN_MANAGER'] })
  for (const [who, method, path, body] of [
    [employee, 'GET', `rule/clock/position/list?ruleId=${foreign}`],
    [employee, 'GET', 'organization/join/list'],
    [employee, 'GET', 'material/list'],
    [employee, 'GET', `real/detail/${submission}`],
    [employee, 'GET', `meeting/invitation/detail/${invitation}`],
    [employee, 'DELETE', `release/bulletin/${bulletin}`],
    [employee, 'DELETE', `py/resources/admin/${first('learning resource').id}`],
    [employee, 'GET', `py/trainings/user/courses/${course}/chapters`],
    [another, 'DELETE', `pm/archives/file?archivesDetailIds=${archive.rowId}`],
    [
      another,
      'POST',
      `pm/progress/detail/${stage}/report`,
      { progressDetailStatus: 1, content: '甲', attachments: [] },
    ],
    [employee, 'PUT', `device/join/${area}?deviceIds=1`],
    [employee, 'POST', `department/apply/join/${first('department', { organizationId: other }).id}`],
    [
      '13800000005',
      'POST',
      'person/wages',
      {
        userId: idOf('13800000005'),
        organizationId: other,
        ...Object.fromEntries(wageFields.map(({ key }) => [key, '1'])),
      },
    ],
    // She heads a department, and follows its people alone.
    [head, 'GET', `attendance/export?userIds=${idOf(employee)}&startDate=2026-12-01&endDate=2026-12-02`],
    [boss, 'POST', 'custom/own/inherit', { customIds: [customer], inheritUserId: idOf(employee) }],
  ] as const)
    expect.soft(await office.as(who)(method, path, body), `${method} ${path}`).toMatchObject({ code: codes.noRight })
})
