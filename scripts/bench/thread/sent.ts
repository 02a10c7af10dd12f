import { formatDate } from '~/model/rules/dates'
import { commands } from '~/model/rules/devices'

/** What the pages send, as far as it can't be read off the records and the schemas. */

/** By their numbers: people who have just come. */
export const firstNewcomer = 13_300_000_000
/** And somebody who has left their customers behind. */
export const leaver = firstNewcomer - 1

/** Whose id stands in a path, and whose fields a form sends: the longest beginning counts. The third is a list within it. */
export const subjects: [path: string, kind: string, within?: string][] = [
  ['address/book', 'organization'],
  ['application', 'application'],
  ['attachment', 'attachment'],
  ['audit', 'application'],
  ['clock/record', 'punch'],
  ['clock/rule', 'clockRule'],
  ['cloud/disk', 'disk space'],
  ['cloud/disk/file', 'disk entry'],
  ['cloud/disk/file/share', 'disk share'],
  ['custom/own', 'customer'],
  ['custom/own/inherit', 'customer'],
  ['department', 'department'],
  ['department/apply/join/{id}', 'request notice'],
  ['department/invite/join/{id}', 'request notice'],
  ['department/made/head/{id}', 'request notice'],
  ['department/mead/head', 'request notice'],
  ['device', 'device'],
  ['document', 'application'],
  ['device/group', 'device area'],
  ['device/region', 'device area'],
  ['device/join', 'device area'],
  ['device/detach', 'device area'],
  ['employee', 'account'],
  ['employee/educational', 'staff education'],
  ['employee/emergency', 'staff emergencyContact'],
  ['employee/family', 'staff family'],
  ['employee/work', 'staff work'],
  ['employee/bank', 'staff Idcard'],
  ['form/template', 'form template'],
  ['form/record', 'form record'],
  ['material', 'material'],
  ['material/distribute', 'material distribution'],
  ['material/stock', 'stock movement'],
  ['meeting/room', 'meeting room'],
  ['meeting/room/schedule', 'meeting room booking'],
  ['meeting', 'meeting invitation'],
  ['message/notice', 'notice'],
  ['message/notice/batch', 'notice category'],
  ['organization', 'organization'],
  ['organization/join', 'request'],
  ['organization/project/join', 'request'],
  ['person/wages', 'wages draft'],
  ['person/wages/detail', 'payslip'],
  ['person/wages/release/{id}', 'payslip'],
  ...['project', 'progress', 'member', 'archives', 'contract', 'financial', 'daily/record', 'risk'].flatMap(
    (path): [string, string][] => {
      const kind = `pm ${path.replace('/', ' ')}`
      return [
        [`pm/${path}`, kind],
        [`pm/${path}/check`, 'pm project'],
        [`pm/${path}/change`, `${kind} change`],
        [`pm/${path}/report`, `${kind} report`],
      ]
    },
  ),
  ['pm/member/{id}/organization', 'pm project'],
  ['pm/member/{id}/people', 'pm project'],
  ['pm/contract/change/history', 'pm contract'],
  ['pm/financial/change/{id}/history', 'pm financial'],
  ['pm/risk/assign', 'pm risk assignment'],
  ['pm/risk/assign/handle', 'pm risk'],
  ['pm/risk/assign/handle/audit', 'pm risk assignment'],
  ['py/courses/admin/courses', 'course'],
  ['py/courses/admin/sections', 'course section'],
  ['py/inspect-faults', 'inspection fault'],
  ['py/inspect-repairs', 'inspection fault'],
  ['py/inspect-tasks', 'inspection task'],
  ['py/inspect-logs', 'inspection task'],
  ['py/inspect-point-logs', 'inspection task'],
  ['py/points', 'inspection point'],
  ['py/resources', 'learning resource'],
  ['py/routes', 'inspection route'],
  ['py/trainings', 'training'],
  ['py/trainings/user/courses', 'course'],
  ['POST py/inspect-faults', 'inspection task'],
  ['POST form/record', 'form template'],
  ['POST cloud/disk/file/share', 'disk entry'],
  ['DELETE pm/archives/file', 'pm archives'],
  ...['progress', 'member', 'archives', 'financial', 'contract'].map((path): [string, string] => [
    `POST pm/${path}`,
    'pm project',
  ]),
  ['POST pm/progress/{', 'pm progress'],
  ['POST pm/progress/detail', 'pm progress', 'stages'],
  ['POST pm/member/{', 'pm member'],
  ['POST pm/archives/{', 'pm archives'],
  ['POST pm/financial/{', 'pm financial'],
  ['POST pm/financial/{id}/report', 'pm financial', 'rows'],
  ['POST pm/contract/{', 'pm contract'],
  ['real', 'real name'],
  ['release/bulletin', 'bulletin'],
  ['report', 'report'],
  ['report/template', 'report template'],
  ['rule', 'clockRule'],
  ['rule/clock/shift', 'clockRule', 'clockShifts'],
  ['rule/clock/shift/cycle', 'clockRule', 'clockShiftCycles'],
]

interface Sender {
  company: number
  boss: number
  /** Of no company. */
  free: number
  leaver: number
  /** Nor with a name that anybody was asked to check. */
  newcomers(): number[]
  people: number[]
  /** Records of a kind, old and new. */
  some(kind: string): ({ id: number } & Record<string, unknown>)[]
  /** What somebody has of a kind. */
  get(kind: string, id: unknown): ({ id: number } & Record<string, unknown>) | undefined
  own(userId: number, kind: string): ({ id: number } & Record<string, unknown>)[]
  of(userId: number, kind: string): number[]
  /** Those of which a field says so. */
  related(kind: string, field: string, value: unknown): ({ id: number } & Record<string, unknown>)[]
  ownersOf(kind: string): number[]
  /** The one that the request is about. */
  record?: { id: number } & Record<string, unknown>
  userId: number
  /** Of a list's entry. */
  at: number
}

const dayIn = (days: number) => formatDate(new Date(Date.now() + days * 86_400_000))
const newName = () => `新的${Math.random().toString(36).slice(2, 6)}`
const person = ({ people, at }: Sender) => people[at % people.length]
const subject = ({ record }: Sender) => record?.id
const one = (kind: string) => (it: Sender) => it.some(kind)[0]?.id
/** Of the record itself where a request is about such a one. */
const own = (kind: string, sign: string) => (it: Sender) =>
  it.record && sign in it.record ? it.record.id : it.some(kind)[0]?.id
const listed = (it: Sender, list: string) => (it.record?.[list] as { id: number }[] | undefined)?.[0]
const month = { from: `${dayIn(-30)} 00:00:00`, to: `${dayIn(0)} 23:59:59` }
const uploads = (it: Pick<Sender, 'of' | 'userId'>) => [
  it
    .of(it.userId, 'attachment')
    .slice(0, 1)
    .map(id => ({ annexId: id, id, annexName: '方案.pdf', pmDoucmentType: 3 })),
]
const pointOf = (it: Sender) => {
  const route = it.get('inspection route', it.record?.routeId)
  return it.get('inspection point', (route?.points as number[] | undefined)?.[0])
}

/** What a field holds, whatever the request; several values are tried in turn. */
export const fields: Record<string, (it: Sender) => unknown> = {
  organizationId: it => it.company,
  projectId: () => 1,
  pmProjectId: it => it.record?.pmProjectId ?? own('pm project', 'leaders')(it),
  pmAuditObjectId: subject,
  applicationId: subject,
  meetingInvitationId: subject,
  riskAssignId: subject,
  archivesId: subject,
  faultId: subject,
  taskId: subject,
  materialId: own('material', 'shelves'),
  formTemplateId: own('form template', 'creatorId'),
  reportTemplateId: own('report template', 'reportTemplateRules'),
  templateId: own('report template', 'reportTemplateRules'),
  trainingId: own('training', 'courses'),
  cloudDiskId: own('disk space', 'spaceType'),
  cloudDiskFileId: subject,
  deviceId: own('device', 'deviceType'),
  together: it => it.record?.together,
  groupId: own('device area', 'regionX'),
  roomId: one('meeting room'),
  resourceId: one('learning resource'),
  sectionId: one('course section'),
  ruleId: own('clockRule', 'clockShifts'),
  shiftId: it => listed(it, 'clockShifts')?.id,
  positionId: it => listed(it, 'clockPositions')?.id,
  dateId: it => listed(it, 'specialDates')?.id,
  departmentId: one('department'),
  deviceIds: it => [[own('device', 'deviceType')(it)]],
  pointCode: it => pointOf(it)?.code ?? it.record?.code ?? it.some('inspection point')[0]?.code,
  pointId: it => pointOf(it)?.id,
  code: it => (it.record?.code as string) ?? 'ROLE_REPORT_MANAGER',
  userId: person,
  headUserId: person,
  inheritUserId: person,
  userIds: it => [it.people.slice(1, 4)],
  users: it => [it.people.slice(0, 40)],
  patrolman: it => [[it.userId, ...it.people.slice(1, 4)]],
  employees: it => [it.people.slice(1, 4)],
  userBaseVos: it => [it.people.slice(1, 4)],
  recipientUsers: it => [it.people.slice(2, 4)],
  partakeUserIds: it => [it.people.slice(1, 6)],
  visibleUserIds: it => [it.people],
  members: it => [
    it.people.slice(1, 20),
    it.people.slice(1, 20).map(memberId => ({ memberId, userId: memberId, name: '同事' })),
  ],
  auditUser: it => [[{ id: it.boss, organizationId: it.company }]],
  attachments: uploads,
  attachmentDtos: uploads,
  files: uploads,
  picture: uploads,
  resource: uploads,
  auditOpinion: () => '请补充说明',
  reason: () => '设备检修',
  startDate: () => month.from,
  endDate: () => month.to,
  startTime: () => month.from,
  endTime: () => month.to,
  lat: () => 31.2343,
  lon: () => 121.4847,
  lng: () => 121.4847,
  reportTime: () => dayIn(0),
  reportDate: () => dayIn(0),
  inspectDatetime: () => `${dayIn(0)} 09:00:00`,
}

const shift = (it: Body) => {
  const { id: _, clockShiftTimeIntervals, ...rest } = (it.record?.clockShifts as Record<string, unknown>[])[0]
  return {
    ...rest,
    ruleId: it.record?.id,
    clockShiftTimeIntervals: (clockShiftTimeIntervals as { id: number }[]).map(({ id: _, ...time }) => time),
  }
}
const baseline = (it: Body) => ({
  name: '预算',
  financialDetailDtos: (
    (it.related('pm progress', 'pmProjectId', it.record?.pmProjectId ?? it.record?.id)[0]?.stages ?? []) as {
      id: number
    }[]
  ).map(({ id }) => ({ projectFund: 5000, progressDetails: [{ id }] })),
})
const groups = (it: Body) => ({
  memberGroups: [
    {
      name: '舞台组',
      duty: '装台',
      groupLeaders: [{ userId: it.people[1] }],
      groupMembers: it.people.slice(1, 5).map(userId => ({ userId })),
    },
  ],
})
const contract = (it: Body) => ({
  name: newName(),
  pmContractType: 1,
  amount: '680000',
  startDate: dayIn(1),
  endDate: dayIn(30),
  attachmentDtos: uploads(it)[0],
})
const archive = (it: Body) => ({
  projectCopyRecipients: [{ copyRecipientId: it.people[3] }],
  arichivesDetais: uploads(it)[0],
})
const stages = ({ record }: Body) => ({
  progressDetails: [
    { name: '筹备', startDate: record?.startDate, endDate: record?.startDate, projectStage: 50 },
    { name: '演出', startDate: record?.startDate, endDate: record?.endDate, projectStage: 100 },
  ],
})
const project = (it: Body) => ({
  name: newName(),
  projectType: 3,
  departmentId: -1,
  applicationDate: dayIn(0),
  startDate: dayIn(1),
  endDate: dayIn(90),
  description: '后台参观与讲座',
  projectLeaders: [{ leaderUserId: it.boss }],
  projectManagers: [{ managerUserId: it.people[1], managerType: 1 }],
})
const special = () => ({
  isNeedClock: 0,
  isTimeInterval: 0,
  isRepeat: 0,
  specialDate: dayIn(40 + Math.floor(Math.random() * 300)),
  specialDateClockTimes: [{ clockInTime: '09:00', clockOutTime: '17:00' }],
  reason: '设备检修',
})
const assigned = (it: Body) => ({ riskAssignUserDtos: [{ assignUserId: it.people[2] }] })
const point = (it: Body) => ({
  taskId: it.record?.id,
  status: 1,
  checkCategory: String(pointOf({ ...it, at: 0 })?.checkItems ?? '')
    .split(/[\n；;,，]/)
    .filter(Boolean)
    .map(name => ({ name, value: true })),
})
const training = (it: Body) => ({
  users: it.people.map(memberId => ({ memberId })),
  courses: it
    .related('course', 'isRelease', 1)
    .filter(({ partyBuildingType }) => partyBuildingType === (it.record?.partyBuildingType ?? 1))
    .map(({ id }) => ({ courseId: id })),
  startTime: `${dayIn(0)} 00:00:00`,
  endTime: `${dayIn(30)} 00:00:00`,
})
const route = (it: Body) => ({ points: it.some('inspection point').map(({ id }) => ({ id })) })
type Body = Omit<Sender, 'at'>
/** A rule for one person, who takes a shift each day. */
const chosen = (it: Pick<Sender, 'some'>) =>
  it.some('clockRule').find(({ selfChooseShift, ruleMembers }) => {
    const [{ objectType }] = ruleMembers as { objectType: number }[]
    return selfChooseShift && objectType === 4
  })

/** Who asks it, if neither a manager nor whom the record names. */
export const senders: Record<string, (it: Omit<Sender, 'userId' | 'at'>) => number | undefined> = {
  'POST pm/daily/record': it => it.get('pm project', it.some('pm performance')[0]?.pmProjectId)?.userId as number,
  'POST real': ({ newcomers }) => newcomers()[0],
  'PUT user/revise/person': ({ newcomers }) => newcomers()[0],
  'POST organization/join': ({ free }) => free,
  'POST organization/project/join': ({ free }) => free,
  'POST rule/clock/shift/schedule/choose/me': it =>
    (chosen(it)?.ruleMembers as { objectId: number }[] | undefined)?.[0].objectId,
}

/** What can't be measured, and why. */
export const unmeasured: Record<string, string> = {
  'modifyMe name': 'names and pictures are changed in the office, never over the line',
}

/** What neither the schema nor the record tells. */
export const bodies: Record<string, (it: Body) => object> = {
  'GET message/notice/list': () => ({ typeCode: 'NOTICE' }),
  'POST common/sms/ticket': () => ({ mobile: '13712345678' }),
  'POST oauth/sms': () => ({ mobile: '13800000002', code: 'halvo-demo', clientId: 'phone', platform: 2 }),
  'GET user/role': () => ({ code: 'ROLE_REPORT_MANAGER' }),
  'GET employee/list': () => ({ pageSize: -1, enable: 1 }),
  'GET audit/detail': it => ({ applicationId: it.record?.id }),
  'GET document/gain/sign': it => ({ applicationId: it.record?.id }),
  'GET attendance/export': it => ({ userIds: it.people }),
  'GET report/export': it => ({ reportType: 1, reportUserIds: it.people.slice(0, 100) }),
  'GET statistics/report/type/list': () => ({ brief: 1 }),
  'GET py/inspect-point-logs/user/detail': () => ({ count: 1 }),
  'POST department': it => ({ name: newName(), parentId: it.company, organizationId: it.company }),
  'POST department/invite/join': it => ({ departmentId: it.some('department')[0].id, userIds: it.people.slice(2, 5) }),
  'POST department/made/head': it => ({ departmentId: it.some('department')[0].id, headUserId: it.people[4] }),
  'POST real': it => ({
    name: '沈小满',
    idNo: '110101199003078515',
    ids: it
      .related('attachment', 'userId', it.userId)
      .flatMap(({ id, secret }) => (secret ? id : []))
      .slice(0, 2),
  }),
  'POST authorize/organize': it => ({ code: 'ROLE_REPORT_MANAGER', userIds: [it.boss, it.people[3]], seen: [it.boss] }),
  'POST application/submit': it => ({ params: it.record?.params, name: it.record?.name }),
  'POST clock/rule/': it => {
    const record = it.some('clockRule').find(({ selfChooseShift }) => selfChooseShift) ?? it.record
    return {
      ...record,
      name: newName(),
      ruleMembers: [{ objectType: 4, objectId: it.people[Math.floor(Math.random() * it.people.length)] }],
      ruleWhiteList: [],
      clockShifts: [shift({ ...it, record })],
    }
  },
  'POST rule/{}/clock/date/special': special,
  'PUT rule/{}/clock/date/special/{}': special,
  'POST rule/clock/shift': shift,
  'PUT rule/clock/shift/{}': shift,
  'POST rule/clock/shift/cycle': it => ({
    name: '早夜休',
    clockShiftCycleDays: (it.record?.clockShifts as { id: number }[]).map(({ id }) => ({ shiftId: id })),
  }),
  'PUT rule/clock/shift/cycle/{}': it => ({
    name: '早夜休',
    clockShiftCycleDays: (it.record?.clockShifts as { id: number }[]).map(({ id }) => ({ shiftId: id })),
  }),
  'POST rule/clock/shift/schedule': it => ({
    startDate: `${dayIn(1)} 00:00:00`,
    endDate: `${dayIn(30)} 23:59:59`,
    userClockShiftSchedules: it.people.slice(0, 50).map(userId => ({
      userId,
      clockShiftSchedules: Array.from({ length: 30 }, (_, day) => ({
        shiftDate: dayIn(day + 1),
        shiftId: (it.record?.clockShifts as { id: number }[])[0]?.id,
      })),
    })),
  }),
  'POST rule/clock/shift/schedule/choose/me': it => {
    const rule = chosen(it) ?? it.record
    return { ruleId: rule?.id, shiftDate: dayIn(0), shiftId: (rule?.clockShifts as { id: number }[])[0]?.id }
  },
  'PUT rule/{}/overtime': it => it.record?.overtimes as object,
  'POST clock/in': () => ({ clockType: 2, method: 0, address: '上海市黄浦区人民大道300号' }),
  'POST face/add': () => ({ images: ['AAAA'], faceMeasure: Array.from({ length: 128 }, (_, at) => Math.sin(at) / 10) }),
  'POST custom/own/inherit': it => ({
    customIds: it
      .related('customer', 'userId', it.leaver)
      .map(({ id }) => id)
      .slice(0, 3),
    inheritUserId: it.people[4],
  }),
  'POST employee/person/change': () => ({ socialSecurityAccount: '622202110000234567' }),
  'POST employee/change': () => ({ seatCode: 'B-12' }),
  'POST person/wages': it => ({
    userId: it.people[5],
    basicSalary: '8000',
    payableSalary: '8000',
    leftAmount: '6500.5',
  }),
  'PUT person/wages/{}': it => ({
    userId: it.record?.userId,
    basicSalary: '8000',
    payableSalary: '8000',
    leftAmount: '6500.5',
  }),
  'POST person/wages/release': it => ({
    title: newName(),
    personWagesDtos: it.ownersOf('wages draft').map(userId => ({ userId, organizationId: it.company })),
  }),
  'POST leave/member': it => ({
    members: it.people.slice(0, 20).map(userId => ({
      userId,
      year: new Date().getFullYear(),
      leaveType: 1,
      isLimit: 1,
      leaveUnit: 0,
      duration: 12,
      seen: '',
    })),
  }),
  'POST report/submit': it => ({
    reportTemplateId: it.record?.reportTemplateId,
    reportParams: it.record?.reportParams,
    performDetails: it.record?.performDetails,
  }),
  'PUT report/template/{}/rule': it => ({
    reportTemplateRules: (it.record?.plans as { rules: object[] }[] | undefined)?.at(-1)?.rules,
  }),
  'POST report/remind': it => ({ remindUserIds: it.people }),
  'POST material/distribute/writeOff': it => ({ code: it.record?.code }),
  'POST pm/project': project,
  'POST pm/project/{}/change': project,
  'POST pm/progress': stages,
  'POST pm/progress/{}/change': it => stages({ ...it, record: it.get('pm project', it.record?.pmProjectId) }),
  'POST pm/progress/detail/{}/report': () => ({ progressDetailStatus: 1, content: '完成', attachments: [] }),
  'POST pm/financial/{}/report': () => ({ status: 1, content: '已付', attachmentDtos: [] }),
  'POST pm/contract': contract,
  'POST pm/contract/{}/change': contract,
  'POST pm/member': groups,
  'POST pm/member/{}/change': groups,
  'POST pm/archives': archive,
  'POST pm/archives/{}/change': archive,
  'POST pm/financial': baseline,
  'POST pm/financial/{}/change': baseline,
  // A hundred shows that were wrong.
  'POST pm/daily/record': it => {
    const { logId, pmProjectId } = it.some('pm performance')[0]
    const shows = it.related('pm performance', 'logId', logId).slice(-100)
    const dailyRecordPerformDetails = shows.map(({ id, ...show }) => ({ ...show, corrects: id }))
    return { pmProjectId, pmDailyRecordType: 1, dailyRecordPerformDetails }
  },
  'PUT pm/risk/create/audit:pass': assigned,
  'POST pm/risk/assign/change/audit:pass': assigned,
  // Who agrees gives it to somebody else, so there is always one to deal with.
  'POST pm/risk/assign/handle/audit': () => ({ isSolve: 0 }),
  'POST device/rule': () => ({ name: '积水', content: '{"waterLevelUpperValue":"100","waterLevelLowerValue":80}' }),
  'POST device/operate': it => ({
    type: Number(Object.keys(commands).find(type => commands[Number(type)].deviceType === it.record?.deviceType) ?? 0),
  }),
  'PUT meeting/room/schedule/partake/user/{}': it => it.people.slice(1, 4),
  'POST device': it => ({ ...it.record, number: newName(), pubTopic: newName(), subTopic: newName() }),
  'POST device/group': () => ({ name: newName(), regionX: '0', regionY: '0', regionZ: '0', orderNo: 1 }),
  'POST cloud/disk/file': it => ({
    cloudDiskId: it.related('disk space', 'ownerId', it.userId)[0]?.id,
    name: newName(),
    files: [
      {
        id: it.own(it.userId, 'attachment').find(({ bizCode }) => bizCode === '10201')?.id,
        name: newName(),
        parentId: -1,
        isDir: 0,
      },
    ],
  }),
  'POST form/record': it => ({
    content: (it.record?.questions as Record<string, unknown>[] | undefined)?.map(question => ({
      ...question,
      value: question.popupList ? (question.popupList as object[])[0] : question.type === 13 ? [] : '好的',
    })),
  }),
  'POST py/courses/admin/courses/upsert': () => ({ name: newName(), isRelease: 0, id: '' }),
  'POST py/courses/admin/courses/{}/chapter-section-resource': it => ({
    sectionId: null,
    chapterIndex: 1,
    sectionIndex: 1,
    resourceId: it.related('learning resource', 'partyBuildingType', it.record?.partyBuildingType)[0]?.id,
  }),
  'POST py/inspect-tasks/admin': it => ({ routeId: it.some('inspection route')[0]?.id }),
  'POST py/trainings/admin': training,
  'PUT py/trainings/admin/{}': training,
  'POST py/trainings/user/progress': it => ({
    trainingId: it.record?.id,
    sectionId: it.related('course section', 'courseId', (it.record?.courses as number[] | undefined)?.[0])[0]?.id,
  }),
  // Short enough to be walked and reported.
  'POST py/routes/admin': it => ({ points: route(it).points.slice(0, 1) }),
  'PUT py/routes/admin/{}': route,
  'POST py/inspect-point-logs/user': point,
  'POST py/inspect-faults': it => ({ ...point(it), status: -1, repairmen: it.people.slice(2, 4) }),
  'PUT user/avatar': it => ({
    avarter: it
      .own(it.userId, 'attachment')
      .filter(({ contentType }) => String(contentType).startsWith('image/'))
      .map(({ key }) => `/files/${String(key)}/照片.jpg`)[0],
  }),
  'DELETE pm/archives/file': it => ({
    archivesDetailIds: (it.record?.documents as { rowId: number }[] | undefined)?.[0]?.rowId,
  }),
  'PUT form/template/{}/member': it => ({ members: it.people }),
  'PUT form/template/{}/remind': it => ({ members: it.people }),
}

/** What stands in one's own file. */
const sections = {
  'bank/card': { openingBank: '工商银行', bankCardNumber: '6222021100002345' },
  'educational/experience': {
    educationalBackground: '本科',
    graduationInstitution: '上海戏剧学院',
    enrollmentDate: '2012-09-01',
    graduationDate: '2016-06-30',
    major: '舞台美术',
    degree: '学士',
  },
  'work/experience': {
    formerCompanyName: '大剧院',
    formerDepartmentName: '舞台部',
    formerCompanyPosition: '灯光师',
    startDate: '2016-07-01',
    endDate: '2020-06-30',
    jobDescription: '灯光',
  },
  'emergency/contact': {
    contactName: '沈小满',
    contactRelationship: '姐姐',
    contactMobile: '13812345678',
    contactAddress: '上海市',
  },
  'family/members': {
    memberName: '沈小满',
    memberRelationships: '姐姐',
    memberMobile: '13812345678',
    memberAddress: '上海市',
  },
}
for (const [path, body] of Object.entries(sections))
  bodies[`POST employee/${path}`] = bodies[`PUT employee/${path}/{}`] = () => body

/** What the reading thread gathers for minutes is asked as its page does, no worse. */
export const long = ['GET api/v1/attendance/export', 'GET api/v1/report/export', 'GET api/v1/material/export']

/** These end the sender's session or take away what others need. */
export const last = ['PUT api/v1/wx/quit/login']

/** What a phone asks from the start of the app until its owner has clocked in. */
export const arrival = (company: number): [method: string, path: string, body?: object][] => {
  const here = `projectId=1&organizationId=${company}`
  const today = `startDate=${dayIn(0)}%2000:00:00&endDate=${dayIn(0)}%2023:59:59`
  return [
    ['GET', 'organization/own/list'],
    ['GET', 'user/person'],
    ['GET', `message/type/list?pageSize=-1&type=0,1&organizationId=${company}`],
    ['GET', `message/notice/unread/count?${here}`],
    ['GET', `message/notice/list?pageNumber=1&pageSize=10&typeCode=NOTICE&organizationId=${company}`],
    ['GET', 'clock/rule/match/me'],
    ['GET', `attendance/area/me?${today}&clockType=1&${here}`],
    ['GET', 'clock/rule/match/me?clockType=2'],
    ['GET', `clock/record/list/me?${today}&clockType=2`],
    [
      'POST',
      'clock/in',
      {
        lat: 31.2343,
        lon: 121.4847,
        address: '上海市黄浦区人民大道300号',
        projectId: 1,
        organizationId: company,
        method: 0,
        clockType: 2,
      },
    ],
  ]
}
