/*
 * Asks as various users for things that their login alone doesn't decide: the answer hangs on
 * whose record it is, which company holds it and what the body names. Both tests share one office,
 * write records straight into its store, then go through a table of requests that must all be
 * refused. The first expects the code for a missing right, the second the exact message. Roles
 * changed by one test stay for the next, and the account disabled at the very end can't be used
 * after that.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { wageFields } from '~/model/rules/payslipFields'
import { openTestOffice } from '~/tests/office'
import { kind } from '../data/records'
import { codes } from '../refusal'

let office: Awaited<ReturnType<typeof openTestOffice>>
// `void` keeps the office from becoming the hook's result, as vitest takes a returned function for
// a cleanup. The tests copy records found by `first`, so these must exist from the start.
beforeAll(async () => void (office = await openTestOffice({ scenes: true })))
afterAll(() => office.close())

test('what depends on the record or the question is refused, too, to whoever has no right to it', async () => {
  const { staff, store } = office.office
  const idOf = (mobile: string) => office.account(mobile).id
  const [boss, head, employee, another] = ['13800000001', '13800000002', '13800000003', '13800000004']
  // This account is in two companies. The order matters to all that follows: the first is `home`,
  // where the tests' colleagues are, the second is `other`.
  const [home, other] = staff.organizationsOf(idOf('13800000005')).map(({ id }) => id)
  const first = (name: string, where: object = {}) => kind<Record<string, unknown>>(store, name).first(where)!
  const made = (name: string, fields: object) => kind(store, name).add(fields).id

  // The copy goes without the old id and gets one of its own. With both lists empty it names
  // nobody, so the employee can't claim a right from being in it.
  const { id: _, ...rule } = first('clockRule', { organizationId: home })
  const foreign = made('clockRule', { ...rule, ruleMembers: [], ruleWhiteList: [] })
  const submission = made('real name', { userId: idOf(boss), status: 0 })
  // The boss's own customer, but kept by the other company: following a customer isn't enough to
  // hand it on.
  const customer = made('customer', { organizationId: other, userId: idOf(boss), name: '甲', phone: '1' })
  const invitation = made('meeting invitation', {
    userId: idOf(boss),
    organizationId: home,
    invitees: [],
    meetingName: '甲',
    status: 0,
  })
  // The employee is among those who may see it, so the refusal below is about deleting alone.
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
  // The role is given for `home` only, while the wages sent below are for `other`: a right in one
  // company must not count in the next.
  staff.memberships.change(both.id, { roles: ['ROLE_HUMAN_MANAGER'] })
  // Bodies are filled in, down to a `1` for each wage field, so that a request gets as far as the
  // question of rights and isn't refused for its form. `expect.soft` goes on after a miss, so one
  // run shows all rows that fail.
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

// Compares texts, since the code alone wouldn't tell the reasons apart: a colleague's punch in
// `home` gives 权限不足, while the employee's own punch in `other` is said not to exist.
test('a company’s records are closed to others and to whoever has left, though they are named in them', async () => {
  const { staff, store } = office.office
  const idOf = (mobile: string) => office.account(mobile).id
  const [boss, employee, nameless, both] = ['13800000001', '13800000003', '13800000006', '13800000005']
  const foreigner = '13900000030'
  const [home, other] = staff.organizationsOf(idOf('13800000005')).map(({ id }) => id)
  const made = (name: string, fields: object) => kind(store, name).add(fields).id
  const first = (name: string) => kind<{ organizationId: number }>(store, name).first({ organizationId: home })!
  /** As one of here, in the other company. */
  const elsewhere = (name: string, fields: object = {}) => {
    const { id: _, ...record } = first(name)
    // `fields` comes last and wins over the copied record, so a row can put the employee into it,
    // as `visible: [me]` does for the bulletin.
    return made(name, { ...record, organizationId: other, ...fields })
  }
  const files = {
    bizCode: '10201',
    bizId: '',
    organizationId: null,
    contentType: 'image/png',
    size: 3,
    fileName: '图.png',
  }
  // The key is fixed so that the avatar row can write the file's path by hand: knowing the path of
  // another's picture must not make it one's own.
  const theirFile = made('attachment', { ...files, key: 'a'.repeat(24), userId: idOf(boss) })
  const myFile = made('attachment', { ...files, key: 'c'.repeat(24), userId: idOf(employee) })
  // The boss's, and given by someone else for both sides of an identity card.
  const theirCard = made('attachment', { ...files, key: 'b'.repeat(24), userId: idOf(boss), secret: true })

  const me = idOf(employee)
  const punch = (userId: number, organizationId: number) =>
    store
      .query<{ id: number }>(
        'INSERT INTO punch (organizationId, userId, date, time, side, clockType) VALUES (?, ?, ?, 1, 0, 1) RETURNING id',
      )
      .get(organizationId, userId, '2026-12-01')!.id
  // The employee is named as patrolman, and in the run below as well, but the task is the other
  // company's. `count: 1` in the run is what the row for the point log asks for.
  const task = elsewhere('inspection task', { patrolman: [me] })
  const run = { taskId: task, organizationId: other, count: 1, people: [me], copyUsers: [me], visits: [], points: [] }
  const space = (ownerId: number, fields: object = {}) =>
    made('disk space', { organizationId: home, ownerId, members: [ownerId], spaceType: 2, diskType: 1, ...fields })
  // The employee is the creator unless a row says otherwise, even in the boss's space:
  // `theirEntry` is thus the employee's own work, and still closed to them. It is a file by
  // default, so `parentId: entry(mine)` names a parent that is no folder.
  const entry = (spaceId: number, fields: object = {}) =>
    made('disk entry', { spaceId, creatorId: me, parentId: -1, path: [], isDir: 0, name: '甲', ...fields })
  const [mine, theirs] = [space(me), space(idOf(boss))]
  const theirEntry = entry(theirs)
  // Not cancelled, but without members: the employee is told that it is closed when reading, and
  // that it doesn't exist when cancelling.
  const share = made('disk share', { entryId: theirEntry, userId: idOf(boss), members: [], readTimes: {}, isCancel: 0 })
  const branch = { organizationId: other, partyBuildingType: 1 }
  // Released, so when the boss picks it for a training in `home`, the company is what stands in
  // the way.
  const course = made('course', { ...branch, name: '甲', isRelease: 1 })
  // They have worked there, and have been asked to learn.
  staff.left.add({ ...staff.membership(me, home)!, organizationId: other, time: 1 })
  // The employee is a member of this space and made the folder, but the entry put into it next is
  // the boss's. Deleting the folder would take that along, so it is refused.
  const folder = entry(space(idOf(boss), { members: [idOf(boss), me] }), { isDir: 1 })
  entry(kind<{ spaceId: number }>(store, 'disk entry').get(folder)!.spaceId, {
    parentId: folder,
    path: [folder],
    creatorId: idOf(boss),
  })
  // Lies in 2099, so the meeting is still to come whenever the test runs. Nobody takes part, not
  // even the boss who booked it, so neither of the two can accept.
  const booking = made('meeting room booking', {
    ...first('meeting room booking'),
    userId: idOf(boss),
    participants: [],
    meetingStartTime: '2099-01-01 09:00:00',
    meetingEndTime: '2099-01-01 10:00:00',
  })
  const department = kind<{ organizationId: number }>(store, 'department').first({ organizationId: home })!.id
  // Runs from 2020 to 2099, so its dates can't be the reason for a refusal.
  const training = made('training', {
    ...branch,
    name: '甲',
    courses: [course],
    startTime: '2020-01-01 00:00:00',
    endTime: '2099-01-01 00:00:00',
  })
  store.query('INSERT INTO asked VALUES (?, ?)').run(training, me)
  const point = 'P1'
  const pointId = elsewhere('inspection point', { code: point })
  made('patrol run', run)
  const day = 'startDate=2026-12-01&endDate=2026-12-02'
  const person = { name: '甲', id: idOf(foreigner) }

  // Replaces the role from the first test, and in all of this account's companies. So no missing
  // role explains the refusal of `device/join`: the area is in `home` and the device in `other`,
  // and the two must not be joined.
  for (const place of staff.memberships.find({ userId: idOf(both) }))
    staff.memberships.change(place.id, { roles: ['ROLE_OPERATION_MANAGER'] })
  // The whole table is built before the first request goes out, so records made inside a path or
  // body are all there by then. The text comes before the body here, as many rows have none.
  for (const [who, method, path, msg, body] of [
    [employee, 'GET', `clock/record/${punch(idOf(boss), home)}`, '权限不足'],
    [employee, 'GET', `clock/record/${punch(me, other)}`, '打卡记录不存在'],
    [employee, 'GET', `clock/record/list/me?userId=${idOf(boss)}&${day}`, '权限不足'],
    [boss, 'DELETE', `clock/rule/${elsewhere('clockRule')}`, '打卡规则不存在', {}],
    [
      boss,
      'POST',
      'leave/member',
      '该员工不在组织机构中',
      { members: [{ userId: idOf(foreigner), year: 2026, leaveType: 0, isLimit: 1, leaveUnit: 1, duration: 5 }] },
    ],
    [
      boss,
      'DELETE',
      `person/wages/release/${made('payslip', { organizationId: other, userId: me, userName: '-' })}`,
      '工资条不存在',
    ],
    [
      boss,
      'POST',
      'department/invite/join',
      '邀请的成员不在本组织机构',
      { departmentId: department, userIds: [idOf(foreigner)] },
    ],
    [
      boss,
      'POST',
      'department/made/head',
      '该成员不在本组织机构',
      { departmentId: department, headUserId: idOf(foreigner) },
    ],
    [employee, 'POST', 'department/made/head', '仅部门负责人可以操作', { departmentId: department, headUserId: me }],
    [
      boss,
      'PUT',
      `organization/join/${made('request', { what: 'application', organizationId: home, userId: me, departmentId: department, status: 0 })}/audit:pass`,
      '申请不存在',
    ],
    [
      nameless,
      'POST',
      'real',
      '请上传身份证正反面照片',
      { name: '甲', idNo: '110101199003078515', ids: [theirCard, theirCard] },
    ],
    [employee, 'PUT', 'user/avatar', '请重新上传图片', { avarter: `/files/${'a'.repeat(24)}/a.png` }],
    [
      employee,
      'DELETE',
      `custom/own/${made('customer', { organizationId: other, userId: me, name: '甲', phone: '1' })}`,
      '权限不足',
    ],
    [
      boss,
      'POST',
      'custom/own/inherit',
      '所选客户已由他人跟进，请重新选择',
      {
        customIds: [made('customer', { organizationId: home, userId: me, name: '甲', phone: '1' })],
        inheritUserId: idOf(boss),
      },
    ],
    [employee, 'GET', `release/bulletin/detail/${elsewhere('bulletin', { visible: [me], userId: me })}`, '公告不存在'],
    [employee, 'GET', `cloud/disk/detail/${theirs}`, '权限不足'],
    [employee, 'GET', `cloud/disk/file/detail/${theirEntry}`, '权限不足'],
    [
      employee,
      'POST',
      'cloud/disk/file',
      '文件夹不存在',
      { cloudDiskId: mine, files: [{ id: myFile, name: '甲', parentId: entry(mine), isDir: 0 }] },
    ],
    [employee, 'DELETE', `cloud/disk/${space(me, { spaceType: 1 })}`, '该空间不能解散'],
    [
      employee,
      'POST',
      'cloud/disk/file/share',
      '甲已不在组织机构中，请重新选择',
      { cloudDiskFileId: entry(mine), members: [person] },
    ],
    [employee, 'PUT', `cloud/disk/file/share/${share}/member/me/Read`, '分享已关闭'],
    [employee, 'PUT', `cloud/disk/file/share/${share}/cancel`, '分享不存在'],
    [employee, 'DELETE', `cloud/disk/file/${folder}`, '文件夹内有他人的文件，无法移除'],
    [
      boss,
      'PUT',
      `meeting/room/schedule/partake/user/${booking}`,
      '所选人员已不在该组织机构，请重新选择',
      [idOf(foreigner)],
    ],
    [employee, 'PUT', `meeting/room/schedule/accepted/${booking}`, '您不是该会议的参与人'],
    [boss, 'PUT', `meeting/room/schedule/accepted/${booking}`, '您不是该会议的参与人'],

    [
      boss,
      'PUT',
      `meeting/room/schedule/${booking}`,
      '附件不存在，请重新上传',
      { title: '甲', partakeUserIds: [me], annexs: [{ id: myFile }] },
    ],
    [
      boss,
      'POST',
      'py/trainings/admin',
      '所选课程不存在或未发布，请重新选择',
      {
        name: '甲',
        partyBuildingType: 1,
        startTime: '2026-01-01 00:00:00',
        endTime: '2099-01-01 00:00:00',
        courses: [{ courseId: course }],
        users: [{ memberId: me }],
      },
    ],
    [
      employee,
      'POST',
      'py/inspect-repairs',
      '附件不存在，请重新上传',
      {
        faultId: made('inspection fault', { organizationId: home, repairmen: [me] }),
        picture: [{ id: theirFile }],
        repairTime: '1',
        description: '-',
        repairName: '-',
        repairPhone: '-',
      },
    ],
    [employee, 'GET', `device/detail/${elsewhere('device')}`, '您不属于该组织机构'],
    [
      employee,
      'GET',
      `device/group/optioned/${made('device area', { organizationId: other, name: '甲' })}`,
      '您不属于该组织机构',
    ],
    [
      both,
      'PUT',
      `device/join/${made('device area', { organizationId: home, name: '甲' })}?deviceIds=${elsewhere('device')}`,
      '设备不存在或已删除',
    ],
    [employee, 'GET', `py/inspect-tasks/user/check-code?taskId=${task}`, '您不是该任务的巡检人员'],
    [employee, 'GET', `py/inspect-point-logs/user/detail?taskId=${task}&pointId=1&count=1`, '权限不足'],
    [employee, 'GET', `py/points/user/check-items?pointCode=${point}`, '点位不存在或已删除'],
    [
      employee,
      'POST',
      'py/inspect-repairs',
      '只有维修负责人可以登记维修',
      {
        faultId: made('inspection fault', { organizationId: other, repairmen: [me] }),
        picture: [],
        repairTime: '1',
        description: '-',
        repairName: '-',
        repairPhone: '-',
      },
    ],
    [boss, 'POST', 'py/routes/admin', '所选点位不存在，请重新选择', { name: '甲', points: [{ id: pointId }] }],
    [
      boss,
      'POST',
      'py/inspect-tasks/admin',
      '所选路线不存在或已删除，请重新选择',
      { name: '甲', routeId: elsewhere('inspection route') },
    ],
    [boss, 'DELETE', `material/distribute/${elsewhere('material distribution')}`, '分发记录不存在'],
    [
      boss,
      'POST',
      'material/distribute',
      '所选人员已不在组织机构中，请重新选择',
      { employees: [idOf(foreigner)], distributeDetails: [{ materialId: 1, quantity: 1 }] },
    ],
    [employee, 'GET', `py/trainings/user/${training}/courses`, '您不在该培训中'],
    [employee, 'GET', `py/trainings/user/courses/${course}/chapters`, '权限不足'],
    [
      boss,
      'PUT',
      `report/template/${elsewhere('report template')}/rule`,
      '汇报模板不存在',
      { reportTemplateRules: [], members: [] },
    ],
    // Sent while they still worked there.
    [
      employee,
      'GET',
      `report/${elsewhere('report', { receivers: [me], createTime: '1970-01-01 00:00:00' })}/detail`,
      '权限不足',
    ],
  ] as const)
    expect.soft((await office.as(who)(method, path, body)).msg, `${method} ${path}`).toBe(msg)

  // Got before the account is disabled, to show that an earlier caller is turned away too. This
  // has to stay last: the employee's rows above need the account in use.
  const before = office.as(employee)
  staff.accounts.change(me, { state: 'disabled' })
  expect(await before('GET', 'user/person')).toMatchObject({ code: codes.disabled })
})
