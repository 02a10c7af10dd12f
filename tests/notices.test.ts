import { readdirSync, readFileSync } from 'node:fs'
import { Readable } from 'node:stream'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import {
  addressBookApi,
  applicationApi,
  attendanceApi,
  cloudDiskApi,
  inspectionApi,
  materialApi,
  meetingApi,
  partyCourseApi,
  pmRiskApi,
  userApi,
} from '~/model/api'
import type { NoticeRecord } from '~/model/records/notices'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { departure, entry, leave as leaveType, meetingRoom, trip } from '~/model/rules/applicationTypes'
import { byShifts } from '~/model/rules/attendance/clockTypes'
import { dayAfter } from '~/model/rules/dayMinutes'
import { getFormattedDate, spokenTime } from '~/model/rules/dates'
import { functions } from '~/model/rules/staffRoles'
import { paramsOf } from '~/model/rules/templateFields'
import { cardOf, readParams, type Target } from '~/app/features/notices/noticeCards'
import { targetOf } from '~/app/features/notices/noticeTargets'
import type { Said, Telling } from '~/server/core/notices/notices'
import { openAlarms } from '~/server/features/equipment/alarms'
import { type Device, openDevices } from '~/server/features/equipment/storedDevices'
import { clockRule, inside, shifts } from './clocking'
import { openTestOffice } from './office'
import { playScenes } from '~/server/demo'

// Where a notice leads is data; the pages themselves want a browser.
vi.mock('~/app/frame/pages', () => ({ openFromOutside: () => {}, topPage: () => {}, usePage: () => {} }))

/** Whom the office tells what: each notice, by what brings it about. */
const cast = {
  manager: '13800000001',
  head: '13800000002',
  worker: '13800000003',
  colleague: '13800000004',
  partner: '13800000005',
  newcomer: '13800000006',
}
type Who = keyof typeof cast

interface Sent {
  userIds: number[]
  said: Telling
  replaces: boolean
  /** A red number tells of it. */
  isCounted?: boolean
}
let sent: Sent[] = []
/** Those that the demo's projects have brought about. */
let projects: Sent[] = []
/** Places in the code that have told somebody something. */
const heard = new Set<string>()
const list: string[] = []
/** What asks for something, and no number on the tabs says so. */
const silent: string[] = []

let office: Awaited<ReturnType<typeof openTestOffice>>
let company: number
beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2027-03-01T10:00:00+08:00') })
  office = await openTestOffice()
  const { staff, notices, store } = office.office
  for (const [who, mobile] of Object.entries(cast)) people.set(who as Who, office.account(mobile).id)
  company = staff.organizationsOf(idOf('manager'))[0].id
  // Each function has a holder of its own.
  const others = staff.people(company).filter(({ account }) => !Object.values(cast).includes(account.mobile))
  for (const { id } of staff.memberships.find({ organizationId: company })) staff.memberships.change(id, { roles: [] })
  for (const [at, code] of Object.keys(functions).entries())
    staff.memberships.change(at ? others[at].id : staff.membership(idOf('manager'), company)!.id, { roles: [code] })

  const send = notices.send.bind(notices)
  notices.send = (userIds, said, replaces = false) => {
    const [, , caller = '', above = ''] = new Error().stack!.split('\n')
    const place = caller.includes('notices.ts') ? above : caller
    heard.add(/server\/[\w/.]+:\d+/.exec(place)?.[0] ?? place)
    const all = [...new Set(userIds)]
    store.query('UPDATE notice SET unread = 0, counts = 0').run()
    send(all, said, replaces)
    // Whoever looks at another page learns of it there.
    const unnoticed = all.filter(id => !notices.counted(id).size)
    if (all.length) sent.push({ userIds: all, said, replaces, isCounted: !unnoticed.length })
    if (said.asks && unnoticed.length) silent.push(said.name)
  }
  // Each kind of record once.
  const kinds = new Map<string, Sent>()
  for (const name of ['materials', 'forms', 'learning', 'inspection', 'projects']) {
    sent = []
    await playScenes(office.office, [name])
  }
  for (const one of sent) {
    const { typeCode, targetType, operateType, ifInvite, linkId } = { ifInvite: 0, ...one.said }
    const key = [typeCode, targetType, operateType, ifInvite, one.said.params?.ifAssign].join()
    if (linkId && !kinds.has(key)) kinds.set(key, one)
  }
  projects = [...kinds.values()]
})
afterAll(async () => {
  await office.close()
  vi.useRealTimers()
})

/** Numbers of leavers go to others. */
const people = new Map<Who, number>()
const idOf = (who: Who) => people.get(who)!
const nameOf = (userId: number) => {
  const found = [...people].find(([, id]) => id === userId)
  const roles = office.office.staff.rolesOf(userId, company).filter(role => role !== 'ROLE_EMPLOYEE')
  return found?.[0] ?? (roles.join('+') || 'others')
}
/** Who has left reads first which company it is about. */
const noticeOf = ([userId]: number[], { typeCode, name }: Telling) =>
  office.office.notices
    .page(userId, null, typeCode, { pageSize: 200 })
    .records.find(it => it.name === name || it.name.endsWith(`：${name}`)) as NoticeRecord
const leadsTo = async ([userId]: number[], notice: NoticeRecord) => {
  const params = readParams(notice)
  const card = cardOf(notice, params)
  if (card.action && !params.status) return 'answered on its card'
  if (card.action === 'switch') return 'leads to that company'
  const mobile = office.office.staff.accounts.get(userId)!.mobile
  const own = card.opens ?? card.bubble?.opens
  const target =
    own ?? (await office.ask(mobile, async (): Promise<Target | void> => targetOf(notice)?.[1]?.(notice, params)))
  return target ? `opens ${target[0]}` : 'opens nothing'
}
/** What somebody learns of it whose phone stands in another of their companies. */
const seenElsewhere = ({ organizationId }: NoticeRecord, isCounted = false) =>
  !organizationId ? 'the same' : isCounted ? 'a number' : 'nothing'
const lineOf = async ({ userIds, said, replaces, isCounted }: Sent) => {
  const { asks, alarm, canWait, until, name, linkId } = said as Said
  const way = alarm ? `an alarm: ${alarm}` : asks ? 'rings' : 'silent'
  const notice = noticeOf(userIds, said)
  const facts = [
    canWait ? `${way}, at night in the morning` : way,
    await leadsTo(userIds, notice),
    `from another company: ${seenElsewhere(notice, isCounted)}`,
    ...(replaces ? ['replaces the last one'] : []),
    ...(until ? [`until ${spokenTime(new Date(until))}`] : asks ? [linkId ? 'until it is done' : 'for a day'] : []),
  ]
  return `  ${[...new Set(userIds.map(nameOf))].sort().join(', ')}: ${name} (${facts.join('; ')})`
}
/** Something happens, and these hear of it. */
const when = async (cause: string, happens: () => unknown) => {
  sent = []
  await happens()
  // What concerns many is done in turns.
  while (office.office.store.query('SELECT 1 FROM portion').get()) await new Promise(setImmediate)
  const lines = []
  for (const one of sent) lines.push(await lineOf(one))
  expect.soft(lines.length, `nobody hears that ${cause}`).toBeGreaterThan(0)
  list.push([cause, ...new Set(lines)].join('\n'))
}
/** One of the cast, whoever holds a function, or somebody by their id. */
type Asker = Who | `ROLE_${string}` | number
const mobileOf = (who: Asker) => {
  const { holders, accounts } = office.office.staff
  const id = typeof who === 'number' ? who : who in cast ? idOf(who as Who) : holders(company, who)[0]
  return accounts.get(id)!.mobile
}
const as = (who: Asker) => office.as(mobileOf(who))
const ok = async (answer: Promise<{ code: number; msg: string }>) => {
  const { code, msg } = await answer
  expect(code ? msg : '').toBe('')
}
/** To a time of today, or of a day to come. */
const at = async (time: string, days = 0) => {
  vi.setSystemTime(new Date(`${dayAfter(getFormattedDate(), days)}T${time}:05+08:00`))
  await office.office.scheduledJobs.tick()
}

const apply = (who: Asker, applicationType: number, values: object, more: object = {}) => {
  const params = paramsOf(fieldsOf(kindOf(applicationType)!), { reason: '-', summary: '-', handover: '-', ...values })
  return ok(
    as(who)('POST', 'application/submit', { applicationType, params, auditUser: [{ id: idOf('manager') }], ...more }),
  )
}
const decide = async (how: 'pass' | 'reject' = 'pass') => {
  const { records } = (await as('manager')('GET', 'application/audit/list/me?result=0,3&pageSize=500')).data
  const { id } = records.at(-1)
  await ok(as('manager')('PUT', `audit/${how}`, { applicationId: id, auditOpinion: '-' }))
}

test('everybody hears of what concerns them, as it is written down', async () => {
  const { staff, files, store, scheduledJobs } = office.office
  const ids = (...who: Who[]) => who.map(idOf)
  const ask = <T>(who: Asker, request: () => T) => office.ask(mobileOf(who), request)
  const page = { pageSize: 50 }

  // ——— Applications
  await when('a project is filed and decided, and all that belongs to it', () => void sent.push(...projects))
  const [risk] = (await ask('worker', () => pmRiskApi.riskassignlist())).data.records
  const handling = { riskAssignId: risk.id, auditProcessId: risk.auditProcess.id, isSolve: 1, description: '已修好' }
  await when('a risk is dealt with', () =>
    ok(ask(Number(risk.assignUserId), () => pmRiskApi.riskassignhandle(handling))),
  )
  await when('and that is agreed to', async () => {
    const [{ id, auditProcess }] = (await ask('manager', () => pmRiskApi.riskassignlist())).data.records
    await ok(ask('manager', () => pmRiskApi.riskassignpass({ riskAssignId: id, auditProcessId: auditProcess.id })))
  })

  const day = { startDate: '2027-03-04 08:00:00', endDate: '2027-03-04 20:30:00', duration: 12.5, location: '苏州' }
  const copyUser = [{ id: idOf('colleague') }]
  await when('somebody files an application', () => apply('worker', trip, day, { copyUser }))
  await when('they urge', async () => {
    const [{ id }] = (await as('worker')('GET', 'application/list/me?pageSize=1')).data.records
    await ok(ask('worker', () => applicationApi.expedite(id)))
  })
  await when('it is agreed to', () => decide())

  // ——— Meetings
  const place = { name: '小会议室', containNumber: 9, position: '一层', deviceType: '4' }
  await ok(ask('ROLE_GOVERNING_MANAGER', () => meetingApi.createmeet(place)))
  const { data: rooms } = await ask('worker', () => meetingApi.getmeetList())
  const room = rooms.find(({ name }) => name === place.name)!
  const book = (scheduleTime: string, scheduleDate = '2027-03-05', who: Who = 'worker') =>
    apply(
      who,
      meetingRoom,
      { meetingRoom: room.name, scheduleDate, scheduleTime, pepoleCount: '3' },
      { meetingRoomId: room.id },
    )
  await book('09:00-10:00')
  await when('a meeting room is granted', () => decide())
  const booking = (await ask('worker', () => meetingApi.queryschedule(page))).data.records.find(
    ({ meetingStartTime }) => meetingStartTime.startsWith('2027-03-05'),
  )!
  const change = (more: object) =>
    ok(
      ask('worker', () =>
        meetingApi.putschedule(booking.id, {
          title: '排练会',
          partakeUserIds: ids('worker', 'colleague', 'head'),
          meetingStartTime: booking.meetingStartTime,
          meetingEndTime: booking.meetingEndTime,
          ...more,
        }),
      ),
    )
  await when('colleagues are invited to it', () => change({}))
  await when('one of them won’t come', () => ok(ask('colleague', () => meetingApi.refuseschedule(booking.id))))
  await when('one of them is left out', () => change({ partakeUserIds: ids('worker', 'colleague') }))
  await when('the meeting gets another place', () =>
    change({ partakeUserIds: ids('worker', 'colleague'), location: '二层' }),
  )
  const later = { meetingStartTime: '2027-03-05 14:00:00', meetingEndTime: '2027-03-05 15:00:00' }
  await when('it begins at another time', () =>
    change({ partakeUserIds: ids('worker', 'colleague'), location: '二层', ...later }),
  )
  await book('11:00-12:00')
  await when('its room is closed', () => ok(ask('ROLE_GOVERNING_MANAGER', () => meetingApi.disablemeet(room.id))))
  await when('and opened again', () => ok(ask('ROLE_GOVERNING_MANAGER', () => meetingApi.enablemeet(room.id))))
  await when('the meeting is cancelled', () => ok(ask('worker', () => meetingApi.delschedule(booking.id))))
  for (const who of ['colleague', 'worker'] as const) await book('16:00-17:00', '2027-03-07', who)
  await when('somebody else gets the room for the same time', () => decide())
  await when('and gives it up', async () => {
    const { records } = (await ask('worker', () => meetingApi.queryschedule(page))).data
    const given = records.find(({ meetingStartTime }) => meetingStartTime.startsWith('2027-03-07'))!
    await ok(ask('worker', () => meetingApi.delschedule(given.id)))
  })
  const invite = () =>
    ok(
      ask('worker', () =>
        meetingApi.addInvitation({
          meetingName: '合练',
          meetingAddress: '小厅',
          startTime: '2027-03-05 09:00:00',
          endTime: '2027-03-05 10:00:00',
          userBaseVos: ids('colleague').map(id => ({ id })),
        }),
      ),
    )
  await when('colleagues are invited to a meeting elsewhere', invite)
  await when('one of them can’t come', async () => {
    const [{ id: meetingInvitationId }] = (await ask('colleague', () => meetingApi.myJoinInvitation())).data.records
    await ok(ask('colleague', () => meetingApi.invitationRefuse({ meetingInvitationId, reason: '出差' })))
  })
  await when('that is revoked', async () => {
    const [{ id }] = (await ask('worker', () => meetingApi.myInvitation())).data.records
    await ok(ask('worker', () => meetingApi.invitationRevoke(id)))
  })

  // ——— Who works where
  await book('20:00-21:00', '2027-03-01')
  await when('nobody decides on a room until its time is over', () => at('21:00'))

  await when('somebody hands in their ID card', async () => {
    const picture = (name: string) =>
      files.attachments.add({
        ...{ key: name, fileName: name, contentType: 'image/png', size: 1, bizCode: 'idcard', bizId: '' },
        ...{ organizationId: null, userId: idOf('newcomer'), secret: true },
      }).id
    const card = { name: '林小满', idNo: '110101199003078515', ids: ['front', 'back'].map(picture) }
    await ok(as('newcomer')('POST', 'real', card))
  })
  await when('it is found right', async () => {
    const [{ id }] = (await as('manager')('GET', 'real/list?status=0')).data.records
    await ok(as('manager')('PUT', `real/idcard/${id}/audit:pass`))
  })
  const join = () => ok(as('newcomer')('POST', `organization/join?organizationId=${company}`))
  const answerJoin = async (how: string) => {
    const [{ organizationUserId: id }] = (await as('manager')('GET', 'organization/join/list?status=0')).data.records
    await ok(as('manager')('PUT', `organization/join/${id}/audit:${how}`))
  }
  await when('somebody wants to join the company', join)
  await when('they are refused', () => answerJoin('fail'))
  await join()
  await when('or let in', () => answerJoin('pass'))
  const group = (name: string) => staff.departments.first({ name, organizationId: company })!.id
  const answerCard = async (who: Who, path: string, how: string) => {
    const [notice] = office.office.notices.page(idOf(who), null, 'NOTICE', page).records
    await ok(as(who)('PUT', `department/${path}/${notice.id}/audit:${how}`))
  }
  await when('a head invites somebody to a department', () =>
    ok(ask('manager', () => userApi.joindepartment({ departmentId: group('人力资源部'), userIds: ids('newcomer') }))),
  )
  await when('somebody wants to join a department', () =>
    ok(ask('newcomer', () => userApi.applydepartment(group('人力资源部')))),
  )
  await when('they are let in', () => answerCard('head', 'apply/join', 'pass'))
  await when('somebody is to head a department', () =>
    ok(
      ask('manager', () => userApi.setdepartmenthead({ departmentId: group('票务组'), headUserId: idOf('newcomer') })),
    ),
  )
  await when('they agree', () => answerCard('newcomer', 'made/head', 'pass'))
  await ok(
    ask('manager', () => userApi.setdepartmenthead({ departmentId: group('票务组'), headUserId: idOf('worker') })),
  )
  await when('somebody else takes their place', () => answerCard('worker', 'made/head', 'pass'))
  const enters = { gender: '1', employeeType: '1', department: [], directSuperior: [], position: '-' }
  const joinDate = getFormattedDate()
  await when('the entry of somebody new is agreed to', async () => {
    await apply('head', entry, { ...enters, employeeName: '秦朗', mobile: '13700000001', joinDate })
    await decide()
  })
  await when('or of somebody whose department is gone', async () => {
    const department = { name: '旧部门', organizationId: company }
    const { data: id } = await ask('manager', () => addressBookApi.addepartment(department))
    const place = { ...enters, department: [{ id, name: department.name }] }
    await apply('head', entry, { ...place, employeeName: '秦川', mobile: '13700000002', joinDate })
    await ok(ask('manager', () => addressBookApi.deldepartment({ id })))
    await decide()
  })
  const elsewhere = staff.accounts.first({ mobile: '13900000022' })!
  const enterIn = async (days: number) => {
    const { name: employeeName, mobile } = elsewhere
    await apply('head', entry, { ...enters, employeeName, mobile, joinDate: dayAfter(joinDate, days) })
    await decide()
  }
  await when('or of somebody who works elsewhere', () => enterIn(30))
  await ok(ask(elsewhere.id, () => userApi.joinOrganization({ organizationId: company })))
  await when('who has said yes, and comes on another day', () => enterIn(20))

  // ——— Staff
  await when('a bulletin is published', () =>
    ok(
      as('ROLE_GOVERNING_MANAGER')('POST', 'release/bulletin', {
        ...{ title: '周五停水', authorName: '行政部', content: '十点至十二点', annexs: [] },
        visibleUserIds: ids('worker', 'colleague'),
      }),
    ),
  )
  const pay = async (who: Who) => {
    const userId = idOf(who)
    const wages = { userId, basicSalary: '1', payableSalary: '1', leftAmount: '1' }
    await as('ROLE_HUMAN_MANAGER')('POST', 'person/wages', wages)
    const release = { title: '二月工资条', personWagesDtos: [{ userId }] }
    await ok(as('ROLE_HUMAN_MANAGER')('POST', 'person/wages/release', release))
  }
  await when('payslips go out', () => pay('worker'))

  // ——— Goods and customers
  await when('goods are handed out', async () => {
    const [{ id: materialId }] = (
      await ask('ROLE_LOGISTICS_SUPEWRVISOR_MANAGER', () => materialApi.getWriteList({ type: 2, name: '矿泉水' }))
    ).data.records
    const hand = { employees: [{ userId: idOf('colleague') }], distributeDetails: [{ materialId, quantity: 1 }] }
    await ok(ask('ROLE_LOGISTICS_SUPEWRVISOR_MANAGER', () => materialApi.addDistribute(hand)))
  })
  await when('and taken back', async () => {
    const [{ id }] = (await ask('colleague', () => materialApi.getDistributeOwnerList({ status: 0 }))).data.records
    await ok(ask('ROLE_LOGISTICS_SUPEWRVISOR_MANAGER', () => materialApi.delDistribute(id)))
  })

  // ——— Files
  const spaceOf = async (name: string, ...members: Who[]) => {
    const kind = { diskType: 1, spaceType: 2, partyBuildingType: -1 }
    await ok(ask('worker', () => cloudDiskApi.createShareSpace({ ...kind, name })))
    const [{ id }] = (await ask('worker', () => cloudDiskApi.getSpaceList(kind))).data.records
    await ok(
      ask('worker', () => cloudDiskApi.setSpaceMember(id, members.map(who => ({ memberId: idOf(who) })) as never)),
    )
    const sent = await files.receive(Readable.from(['bytes']), {
      ...{ fileName: `${name}.pdf`, bizCode: '10102', bizId: '' },
      ...{ organizationId: company, userId: idOf('worker') },
    })
    await ok(ask('worker', () => cloudDiskApi.addSpaceFile({ cloudDiskId: id, files: [{ id: sent.id }] } as never)))
    const [file] = (await ask('worker', () => cloudDiskApi.getSpaceFileListMe({ cloudDiskId: id }))).data.records
    return { id, file: file.id }
  }
  const shots = await spaceOf('剧照', 'worker', 'colleague')
  await when('a file is shared with somebody', () =>
    ok(
      ask('worker', () =>
        cloudDiskApi.fileShare({ cloudDiskFileId: shots.file, members: [{ memberId: idOf('head') }] } as never),
      ),
    ),
  )
  await when('a shared space is dissolved', () => ok(ask('worker', () => cloudDiskApi.delShareSpace(shots.id))))

  // ——— Reports
  const { data: templates } = await as('worker')('GET', 'report/template/me')
  const [{ id: reportTemplateId }] = templates
  await when('a report is written', () =>
    ok(
      as('worker')('POST', 'report/submit', {
        reportTemplateId,
        recipientUsers: [{ id: idOf('head') }],
        reportParams: ['doneWork', 'nextPlan'].map(code => ({ code, value: '-', name: code })),
      }),
    ),
  )
  await when('somebody is reminded of theirs', () =>
    ok(as('ROLE_REPORT_MANAGER')('POST', 'report/remind', { reportTemplateId, remindUserIds: ids('colleague') })),
  )

  // ——— Party
  const branch = { projectId: 1, partyBuildingType: 1, organizationId: company }
  const [form] = (await as('ROLE_PARTYBUILDING_MANAGER')('GET', 'form/template/list/me?partyBuildingType=1&type=1'))
    .data.records
  const askFor = (...members: Who[]) =>
    ok(as('ROLE_PARTYBUILDING_MANAGER')('PUT', `form/template/${form.id}/member`, { members: ids(...members) }))
  await askFor('head')
  await when('a form is to be filled in', () => askFor('head', 'partner'))
  await when('and somebody is reminded of it', () =>
    ok(as('ROLE_PARTYBUILDING_MANAGER')('PUT', `form/template/${form.id}/remind`, { members: ids('partner') })),
  )
  const [course] = (
    await ask('ROLE_PARTYBUILDING_MANAGER', () =>
      partyCourseApi.getCourseList({ ...page, ...branch, isRelease: 1 } as never),
    )
  ).data.records
  await when('a training is planned', () =>
    ok(
      ask('ROLE_PARTYBUILDING_MANAGER', () =>
        partyCourseApi.addTraining({
          ...{ ...branch, name: '集中学习', startTime: '2027-03-02 09:00:00', endTime: '2027-03-09 18:00:00' },
          courses: [{ courseId: course.id }],
          users: [{ memberId: idOf('colleague') }],
        } as never),
      ),
    ),
  )

  // ——— Patrols and devices
  const [route] = (await ask('ROLE_OPERATION_MANAGER', () => inspectionApi.getLineList({ page: 1 }))).data.records
  const patrol = {
    ...{ name: '夜巡', routeId: route.id, frequency: '1', timeInterval: '0', timeUnit: 2, method: 0, checkType: 1 },
    ...{ startDate: '2027-03-01', endDate: '2027-03-01', startTime: '21:30', endTime: '23:00' },
    patrolman: [{ memberId: idOf('colleague') }],
  }
  await ok(ask('ROLE_OPERATION_MANAGER', () => inspectionApi.addTask(patrol)))
  await when('a patrol begins', () => at('21:30'))
  const [task] = (await ask('colleague', () => inspectionApi.getTaskListMe({ page: 1 }))).data.records
  const { records: points } = (await ask('colleague', () => inspectionApi.getTasksPoints(task.id))).data
  await when('somebody finds something broken', async () => {
    await ok(
      ask('colleague', () =>
        inspectionApi.sumbitFaults({
          ...{ taskId: task.id, pointCode: points[0].code, description: '灯不亮', picture: [], checkCategory: '[]' },
          repairmen: [{ memberId: idOf('worker') }],
        } as never),
      ),
    )
  })
  await when('the patrol is reported', async () => {
    const seen = { description: '', status: 1, picture: [], inspectDatetime: '2027-03-01 21:31', checkCategory: [] }
    for (const { code } of points)
      await ok(ask('colleague', () => inspectionApi.sumbitPointLogs({ ...seen, taskId: task.id, pointCode: code })))
    const copyUsers = [{ memberId: idOf('head') }]
    await ok(ask('colleague', () => inspectionApi.reportPointLogs({ taskId: task.id, copyUsers })))
  })
  const book2 = openDevices(store)
  const alarms = openAlarms(office.office, book2)
  const detector = book2.devices.add({
    ...{ organizationId: company, deviceType: 2, name: '展厅', mountAddress: '一层', agreementType: 1, groups: [] },
    isHaveRule: 0,
  } as Partial<Device> as Device)
  await when('there is a fire', () => alarms.hear(detector, { address: '东侧', command: '火警' }))

  await when('the gateway of all devices is away', () => alarms.tell(company, '设备网关已断开'))
  await when('it gets other hours', () =>
    ok(ask('ROLE_OPERATION_MANAGER', () => inspectionApi.putTask(task.id, { ...patrol, endTime: '22:30' }))),
  )
  const alone = [{ memberId: idOf('colleague') }]
  const several = [...alone, { memberId: idOf('worker') }]
  const people = (patrolman: object[]) =>
    ok(
      ask('ROLE_OPERATION_MANAGER', () =>
        inspectionApi.putTask(task.id, { ...patrol, endTime: '22:30', patrolman } as never),
      ),
    )
  await when('somebody else walks along', () => people(several))
  await when('and is left out again', () => people(alone))
  await when('the patrol ends', () => at('22:30'))

  // ——— Attendance
  const ruleFor = async (who: Who) => {
    const rule = clockRule('办公', [{ objectType: 4, objectId: idOf(who) }])
    return (await as('ROLE_PERSONNEL_MANAGER')('POST', 'clock/rule/', rule)).data.id as number
  }
  const [rule] = [await ruleFor('colleague'), await ruleFor('head')]
  const days = [getFormattedDate(), dayAfter(getFormattedDate(), 4)]
  const away = { startDate: `${days[0]} 09:00:00`, endDate: `${days[1]} 18:00:00`, duration: '40', leaveType: '1' }
  await apply('partner', leaveType, away)
  await decide()
  await at('08:50', 1)
  await when('somebody is back early from a leave', async () => {
    const [{ id }] = (await as('partner')('GET', 'application/list/me?pageSize=1')).data.records
    await ok(ask('ROLE_PERSONNEL_MANAGER', () => applicationApi.applicationRevoke(id)))
  })
  for (const who of ['colleague', 'head'] as const) await ok(ask(who, () => attendanceApi.clockIn(inside)))
  await when('nobody has named the public holidays', () => at('09:00'))
  await when('work ends, and somebody hasn’t clocked out', () => at('18:00'))
  await when('work begins, and they haven’t clocked in', () => at('09:00', 1))
  await when('somebody has no clock rule any more', async () => {
    await ok(as('ROLE_PERSONNEL_MANAGER')('DELETE', `clock/rule/${rule}`))
    await at('17:00')
  })
  await when('the office was closed while people would have clocked in', async () => {
    const [from, to] = ['08:50', '17:01'].map(time => Date.parse(`${getFormattedDate()}T${time}:00+08:00`))
    vi.spyOn(scheduledJobs, 'closedBetween').mockReturnValueOnce([{ from, to }])
    await at('17:02')
  })

  const team = (['colleague', 'partner'] as const).map(who => ({ objectType: 4, objectId: idOf(who) }))
  const shiftRule = clockRule('车间', team, { clockType: 3, clockShifts: [shifts.day] })
  let ruleId = 0
  await when('somebody comes to a team that works by shifts', async () => {
    ruleId = Number((await as('ROLE_PERSONNEL_MANAGER')('POST', 'clock/rule/', shiftRule)).data.id)
  })
  await at('17:30')
  await when('somebody’s shifts end in three days, and another one has none', async () => {
    const [{ id: shiftId }] = (await ask('ROLE_PERSONNEL_MANAGER', () => attendanceApi.inquireTime({ ruleId }))).data
      .records
    const shiftDate = dayAfter(getFormattedDate(), 4)
    const planned = { userId: idOf('colleague'), days: [shiftDate], clockShiftSchedules: [{ shiftDate, shiftId }] }
    const [startDate, endDate] = [dayAfter(getFormattedDate()), shiftDate]
    const body = { ruleId, startDate, endDate, userClockShiftSchedules: [planned] }
    await ok(as('ROLE_PERSONNEL_MANAGER')('POST', 'rule/clock/shift/schedule', body))
    await at('09:00', 1)
  })

  const byTurns = { clockType: byShifts, clockShifts: [shifts.day, shifts.night] }
  const partners = [{ objectType: 4, objectId: idOf('newcomer') }]
  const { data: turns } = await as('ROLE_PERSONNEL_MANAGER')(
    'POST',
    'clock/rule/',
    clockRule('轮班', partners, byTurns),
  )
  const plan = (shiftId: number) => {
    const shiftDate = dayAfter(getFormattedDate())
    const days = { userId: idOf('newcomer'), days: [shiftDate], clockShiftSchedules: [{ shiftDate, shiftId }] }
    return ask('ROLE_PERSONNEL_MANAGER', () =>
      attendanceApi.saveShiftSchedule({
        ...{ ruleId: turns.id, startDate: shiftDate, endDate: shiftDate },
        userClockShiftSchedules: [days],
      }),
    )
  }
  const [early, late] = (
    await ask('ROLE_PERSONNEL_MANAGER', () => attendanceApi.inquireTime({ ruleId: turns.id }))
  ).data.records.map(({ id }) => Number(id))
  await when('somebody’s shift for tomorrow is planned', () => ok(plan(early)))
  await at('09:15')
  await when('it becomes another one', () => ok(plan(late)))
  await at('09:30')
  await when('that shift gets other hours', async () => {
    const manager = 'ROLE_PERSONNEL_MANAGER'
    const { records } = (await ask(manager, () => attendanceApi.inquireTime({ ruleId: turns.id }))).data
    const { clockShiftTimeIntervals = [], ...shift } = records.find(({ id }) => Number(id) === late)!
    const earlier = clockShiftTimeIntervals.map(it => ({ ...it, clockInTime: '21:30' }))
    await ok(ask(manager, () => attendanceApi.putTime(late, { ...shift, clockShiftTimeIntervals: earlier } as never)))
  })

  await ok(ask('newcomer', () => userApi.applydepartment(group('品牌组'))))
  await when('a department is dissolved', () =>
    ok(ask('manager', () => addressBookApi.deldepartment({ id: group('品牌组') }))),
  )

  // ——— Somebody leaves, and holds all sorts of things
  const rounds = {
    ...patrol,
    startDate: '2027-03-03',
    endDate: '2027-03-30',
    patrolman: [{ memberId: idOf('worker') }],
  }
  await ok(ask('ROLE_OPERATION_MANAGER', () => inspectionApi.addTask(rounds)))
  const customer = { name: '周海宁', phone: '13505712088', belongCompany: '云栖旅行社', position: '', comment: '' }
  await ok(as('worker')('POST', 'custom/own/add', { ...customer, projectId: 1, organizationId: company }))
  await spaceOf('图纸', 'worker')
  const contracts = await spaceOf('合同', 'worker', 'partner', 'head')
  await ok(ask('worker', () => cloudDiskApi.delShareSpace(contracts.id)))
  await invite()
  await book('15:00-16:00')
  await decide()
  const [{ id: taken }] = (await ask('worker', () => meetingApi.queryschedule(page))).data.records
  await ok(ask('worker', () => meetingApi.putscheduleuser(taken, ids('worker', 'colleague'))))
  await apply(
    'worker',
    meetingRoom,
    { meetingRoom: room.name, scheduleDate: '2027-03-06', scheduleTime: '09:00-10:00', pepoleCount: '3' },
    { meetingRoomId: room.id },
  )
  const leave = async (...who: Asker[]) => {
    for (const one of who) {
      const last = { leaveOfficeDate: getFormattedDate(), leaveOfficeReason: '1', department: [{ name: '-' }] }
      await apply(one, departure, last)
      await decide()
    }
  }
  await leave('colleague')
  await when('what was agreed to is taken back', async () => {
    const [{ id }] = (await as('colleague')('GET', 'application/list/me?pageSize=1')).data.records
    await ok(ask('colleague', () => applicationApi.applicationRevoke(id)))
  })
  await leave('worker')
  await when('somebody leaves', () => at('00:00', 1))
  await ok(ask('colleague', () => userApi.applydepartment(group('人力资源部'))))
  await leave('head', 'ROLE_OPERATION_MANAGER')
  await when('a head leaves before they have decided who may join, and the only one who runs the patrols', () =>
    at('00:00', 1),
  )
  await when('customers get somebody new', async () => {
    const { records } = (await as('manager')('GET', 'custom/own/list?origin=0&isOffice=1')).data
    const customIds = [records.find(({ name }: { name: string }) => name === customer.name).id]
    const heir = { projectId: 1, organizationId: company, customIds, inheritUserId: idOf('colleague') }
    await ok(as('manager')('POST', 'custom/own/inherit', heir))
  })

  await when('where people state their names themselves, somebody is called otherwise', async () => {
    const { settings, staff } = office.office
    settings.statesNames = true
    const { name } = staff.accounts.get(idOf('partner'))!
    await ok(ask('partner', () => userApi.addprojectuser({ name: '顾北' })))
    settings.statesNames = undefined
    staff.accounts.change(idOf('partner'), { name })
  })

  // ——— The office itself
  await when('the disk is nearly full', async () => {
    vi.spyOn(files, 'freeShare').mockReturnValue(0.1)
    await at('09:00', 1)
  })

  // After a change that is meant: -u writes it anew.
  await expect(`${list.join('\n\n')}\n`).toMatchFileSnapshot('../server/core/requests/notices.snapshot.txt')
  expect(silent).toEqual([])
  const root = fileURLToPath(new URL('../server', import.meta.url))
  const senders = readdirSync(root, { recursive: true, encoding: 'utf8' })
    .filter(path => /^(?!.*(\.test|[dD]emo)\.ts$).*\.ts$/.test(path))
    .flatMap(path =>
      readFileSync(`${root}/${path}`, 'utf8')
        .split('\n')
        .flatMap((line, at) => (/notices(\.(send|remind)|\[way\])\(/.test(line) ? `server/${path}:${at + 1}` : [])),
    )
  expect(
    senders.filter(place => !heard.has(place)),
    'these tell somebody something that isn’t on the list yet',
  ).toEqual([])
})
