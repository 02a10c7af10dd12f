/** By their `typeCode`. Their places stand in the data: new ones come last. */
export const noticeCategories = {
  APPROVAL: '审批',
  APPLICATION: '申请',
  NOTICE: '通知',
  SYSTEMNOTICE: '系统通知',
  BULLETIN: '公告',
  STAFFASSISTANT: '人事助手',
  MEETINGINVITATION: '会议邀请',
  MEETINGROOM: '会议室',
  ITINERARY: '行程',
  CLOCKED: '打卡',
  PROJECTAPPROVAL: '项目审批',
  PROGRESSAPPROVAL: '进度审批',
  PERSONNELAPPROVAL: '人员审批',
  ARCHIVESAPPROVAL: '档案审批',
  FINANCIALAPPROVAL: '财务审批',
  CONTRACTAPPROVAL: '合同审批',
  RISKAPPROVAL: '风险审批',
  DAILYAPPROVAL: '日志审批',
}

/** `approvalType` of general notices; those of applications stand in `applications`. */
export const noticeTypes = {
  /** See `requestTypes`. */
  request: 0,
  clock: 31,
  reportDue: 38,
  departmentHead: 39,
  report: 40,
  form: 61,
  /** Its title says it all. */
  news: 64,
  courseForm: 71,
  training: 72,
  patrol: 91,
  patrolReport: 92,
  alarm: 100,
  customers: 110,
  goods: 111,
  space: 112,
  calendar: 113,
  fault: 114,
  invitation: 115,
} as const

/** `operateType` of clock reminders: each replaces the last one of its own kind, unless it tells of another day. */
export const reminderKinds = {
  in: 1,
  out: 2,
  mend: 3,
  outside: 4,
  alone: 5,
  closure: 6,
  ending: 7,
  unplanned: 8,
  shifts: 9,
} as const

/** Of a notice that asked for something, once nobody is waited for any more. */
export const settledTitle = (name: string) => name.replace(/(等待您的(审批|处理)|，提交加入申请后生效)$/, '')

/** `applicationNoticeType`: what somebody applies for. */
export const requestTypes = { realName: 0, company: 1, department: 2 } as const

/** `joinType` of the last one: which side has asked. */
export const joinTypes = { invited: 1, applied: 2 } as const

/** `targetType`: what of a project is to be decided. */
export const targetTypes = { record: 1, change: 2, report: 3 } as const

/** `operateType` of archives: their notices ask for a decision, or bring a copy. */
export const operateTypes = { asks: 1, copies: 2 } as const
