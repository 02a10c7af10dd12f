/*
 * Turns a notice into the content of its card: rows, title, a task or an action, and sometimes the
 * page it opens. readParams unpacks the notice's JSON, and cardOf picks a builder by typeCode.
 * NOTICE has the widest range, so its builder `general` looks further, by approvalType and then by
 * applicationNoticeType, in the tables of rows, modules and reminders. Builders return plain data
 * and open nothing themselves; a target is just an address with its query, made by `to`.
 */
import type { NoticeRecord } from '~/model/records/notices'
import { kindOfNotice, noticeLinesOf } from '~/model/rules/applicationForms'
import { readShown, spokenTime } from '~/model/rules/dates'
import { type Booked, bookingTime } from '~/model/rules/meetingTimes'
import { inTurn, passed, pending, rejected } from '~/model/rules/decisionStates'
import { signedDocument } from '~/model/rules/applicationTypes'
import { noticeTypes, reminderKinds, requestTypes, settledTitle } from '~/model/rules/noticeTypes'
import type { Address, Addresses, QueryOf } from '~/app/frame/pages'
import { entrance, projectIcon } from './noticeIcons'
import { projectKinds, projectRows } from './projectCardRows'

/**
 * The values are unknown because they come from JSON; plain, given and noticeTime turn them into
 * text.
 */
export type Params = Record<string, unknown>
/**
 * The order matters: noticeTargets spreads this pair into the arguments that open a page.
 */
export type Target = [address: Address, query?: object]
/** A page with all that it asks for by name; the values are the office's own. */
export const to = <A extends Address>(
  address: A,
  ...[query]: QueryOf<A, { [Key in keyof Addresses[A]]: unknown }>
): Target => [address, query]
type Row = [label: string, value: string]

/** What the one card shows of a notice. */
export interface Card {
  /** Title and rows; without them there is no frame. */
  rows?: Row[]
  /** Instead of the notice's own name. */
  title?: string
  /** The rows say it all. */
  untitled?: boolean
  /** A line under a small title, with a picture. */
  subject?: string
  /** What is to be done on the page behind the card, or has been. */
  task?: [text: string, isDone: boolean]
  /** A line that leads on: the list knows where, unless the card does. */
  details?: string
  /**
   * Set for notices of other modules and for reminders that list days. A reminder shown as a
   * bubble carries its target inside `bubble` instead.
   */
  opens?: Target
  /** What the receiver may do on the card itself. */
  action?: 'answer' | 'switch'
  /** The notice as a picture that speaks. */
  bubble?: { picture: string; opens?: Target }
}

/**
 * Gives an object for params that are missing, empty or malformed, so that the builders can read
 * fields without checking first.
 */
export const readParams = ({ paramsJSON }: NoticeRecord): Params => {
  try {
    // The text "null" is valid JSON and parses to null, on which reading a field would throw.
    return (JSON.parse(paramsJSON) as Params | null) ?? {}
  } catch {
    return {}
  }
}

/**
 * Only null and undefined become empty text; 0 reads "0".
 */
const plain = (value: unknown) => String(value ?? '')
/**
 * Tests for truth, unlike plain, so 0 and empty text also read as `none`.
 */
const given = (value: unknown, none = '无') => plain(value || none)

/**
 * A missing time gives empty text rather than a date made of nothing; wrap it in given where a
 * word should stand there.
 */
const noticeTime = (time: unknown) => (time ? spokenTime(readShown(time as string | number)) : '')

/**
 * The status is the place in the list: 0 waits, 1 has passed, 2 was rejected. Any other, such as
 * 3, finds nothing and reads as `none`. The reason has a row only if there is one.
 */
const decision = (it: Params, none = '无'): Row[] => [
  ['状态', given(['待处理', '已通过', '已驳回'][it.status as number], none)],
  ['时间', noticeTime(it.createTime)],
  ...(it.reason ? [['原因', plain(it.reason)] satisfies Row] : []),
]
const form = (it: Params): Row[] => [
  ['表单名称', plain(it.formTemplateName)],
  ['创建人', plain(it.creatorName)],
]

/** Rows of general notices by their `approvalType`. */
const subjects: Record<number, (it: Params) => Row[]> = {
  // The sentence about the other department is added only if `headed` names one that the receiver
  // would give up.
  [noticeTypes.departmentHead]: it => [
    ['部门', given(it.departmentName)],
    ['注意', `若同意成为此部门负责人，则将负责管理本部门员工！${it.headed ? `同时不再负责${plain(it.headed)}。` : ''}`],
  ],
  [noticeTypes.report]: it => [
    ['提交时间', noticeTime(it.createTime)],
    // Older notices name the moment.
    ['汇报时间', typeof it.reportTime === 'number' ? noticeTime(it.reportTime) : given(it.reportTime)],
  ],
  [noticeTypes.form]: form,
  [noticeTypes.courseForm]: form,
  // Types count from 1, so the empty first entry keeps the places right: 2 gives 纪检. An unknown
  // type reads as empty text.
  [noticeTypes.training]: it => [
    ['类型', plain(['', '党建', '纪检', '工会'][it.partyBuildingType as number])],
    ['时间', plain(it.createTime)],
  ],
  // Start and end have a row only where they are set, so the card has one to three rows.
  [noticeTypes.patrol]: it => [
    ['任务名称', plain(it.taskName)],
    ...(it.startTime ? [['开始时间', plain(it.startTime)] satisfies Row] : []),
    ...(it.endTime ? [['结束时间', plain(it.endTime)] satisfies Row] : []),
  ],
  [noticeTypes.patrolReport]: it => [
    ['任务名称', plain(it.taskName)],
    ['汇报人', plain(it.creatorName)],
    ['汇报时间', plain(it.createTime)],
  ],
  [noticeTypes.fault]: it => [
    ['巡检任务', plain(it.taskName)],
    ['故障描述', given(it.description)],
    ['提交人', plain(it.creatorName)],
  ],
  // The wording is fixed; nothing is read from the params.
  [noticeTypes.calendar]: () => [
    ['影响', '录入前仅法定节假日当天免打卡，调休放假日和补班日按平时考勤'],
    ['处理方法', '打开打卡规则，在“节假日与特殊日期”中添加放假和上班的日期；也可请运维人员为全公司录入'],
  ],
}

/** The others by their `applicationNoticeType`. */
const requests: Record<number, (it: Params) => Row[]> = {
  [requestTypes.realName]: decision,
  [requestTypes.company]: decision,
  [requestTypes.department]: it => [
    ['原部门', given(it.originalName)],
    ['现部门', given(it.nowName)],
    ['注意', '若同意加入当前部门，将会从原部门退出，这可能会导致部分业务受到影响！'],
  ],
}

/**
 * By deviceType, the name and value that the page of an alarm is opened with. Types 8, 10 and 11
 * share one name and one list, so an alarm of type 10 passes [11, 10, 8].
 */
const devices: Record<number, [name: string, value: number | number[]]> = {
  1: ['智慧热力', 1],
  2: ['智慧消防', 2],
  3: ['智慧压力', 3],
  4: ['智慧温控', 4],
  5: ['智慧空调', 5],
  6: ['智慧监控', 6],
  7: ['智慧门禁', 7],
  8: ['智慧电力', [11, 10, 8]],
  9: ['智慧水位', 9],
  10: ['智慧电力', [11, 10, 8]],
  11: ['智慧电力', [11, 10, 8]],
}

/** Notices of other modules know their page themselves. */
const modules: Record<number, (it: Params) => Target> = {
  [noticeTypes.form]: it => to('/subpkg1/pages/Partybuilding/partyCommittee/index', { type: it.partyBuildingType }),
  [noticeTypes.courseForm]: it =>
    to('/subpkg1/pages/Partybuilding/courseStudy/index', { Index: 2, type: it.partyBuildingType }),
  [noticeTypes.training]: it => to('/subpkg1/pages/Partybuilding/courseStudy/index', { type: it.partyBuildingType }),
  // A vacant task opens the list of tasks, any other the ordinary inspection page.
  [noticeTypes.patrol]: it =>
    to(it.isVacant ? '/subpkg1/pages/inspection/inspectionTask/index' : '/subpkg1/pages/inspection/ordinary/index'),
  [noticeTypes.patrolReport]: () => to('/subpkg1/pages/inspection/ordinary/index', { copyIndex: 3 }),
  [noticeTypes.alarm]: it => {
    // A type that the table lacks still opens the page, with an empty name and value.
    const [name, value] = devices[it.deviceType as number] ?? ['', '']
    return to('/pages/EquipmentIntegration/index', { data: { name, img: '', value, code: '' } })
  },
  // isBack is asked first; only without it does `inherits` choose between the two pages of
  // inheritance.
  [noticeTypes.customers]: it =>
    it.isBack
      ? to('/subpkgRoomClient/pages/customerContact/myclient')
      : to(`/subpkgRoomClient/pages/resignInheritance/${it.inherits ? 'InheritDetail' : 'resignInheritance'}`),
  [noticeTypes.goods]: () => to('/subpkgApprove/pages/writeOff/index'),
  [noticeTypes.space]: it =>
    to('/subpkg1/pages/microdisk/index', { tab: it.isShare ? 4 : 2, foot: it.isAlbum ? 1 : 0 }),
  // Among those that they have sent themselves.
  [noticeTypes.invitation]: it =>
    to('/subpkgRoomClient/pages/invitmeet/invitmeet', { isDetail: 1, type: 2, id: it.meetingInvitationId }),
  [noticeTypes.calendar]: () => to('/subpkg2/pages/clock/ruleList'),
  [noticeTypes.fault]: () => to('/subpkg1/pages/inspection/malfunctionrRepair/index'),
}
/**
 * A key here does more than give a target: general asks `kind in reminders` to decide that a
 * notice speaks, so a new entry also turns its card into a bubble, unless the notice lists days or
 * its kind is in modules.
 */
const reminders: Record<number, (it: Params) => Target> = {
  // The operateType is the notice's own; general puts it over the params before it calls this.
  [noticeTypes.clock]: ({ operateType }) => {
    // Typed as unknown[] so that includes accepts an operateType that has not been checked.
    const rules: unknown[] = [reminderKinds.alone, reminderKinds.ending, reminderKinds.unplanned]
    if (rules.includes(operateType)) return to('/subpkg2/pages/clock/ruleList')
    // Both of these lead to the statistics; whatever is left leads to the page for clocking in.
    const isFigures = operateType === reminderKinds.outside || operateType === reminderKinds.closure
    return to(isFigures ? '/subpkg1/pages/clockIn/statistics' : '/subpkg1/pages/clockIn/clockIn')
  },
  // With a template the report can be written at once; without one the receiver starts from the
  // page of reports.
  [noticeTypes.reportDue]: ({ reportTemplateId: id, title, period }) =>
    id
      ? to('/subpkgApprove/pages/report/reportWrite', { id, title, period })
      : to('/subpkgApprove/pages/report/report'),
}
/** Those of other offices, too. */
const speaking: number[] = [noticeTypes.news, 73, 81]

/**
 * True for a request to join a company that has passed; then the card may offer to switch there.
 */
const isJoined = (it: Params) => it.applicationNoticeType === requestTypes.company && it.status === passed
/**
 * Either value, 0 or 1, offers the switch. Without the field there is nothing to offer.
 */
const joined = (it: Params): Card =>
  it.ifJoinOrganization === 0 || it.ifJoinOrganization === 1 ? { action: 'switch' } : {}

/** Nobody is waited for any more. */
const settled = (notice: NoticeRecord, { state }: Params): Card | undefined =>
  state ? { title: settledTitle(notice.name), task: [plain(state), true] } : undefined

/**
 * The order of the checks decides: modules come first, then reminders that list days, then what
 * speaks, then other invitations, and last the requests and offers. A kind in both modules and
 * reminders is therefore built as a module's card.
 */
const general = (notice: NoticeRecord, it: Params): Card => {
  // A notice without a kind counts as 0, so that the tables can be asked with a number.
  const kind = notice.approvalType ?? 0
  // Rows by approvalType win over those by applicationNoticeType; a notice that fits neither table
  // has an empty list, which still gives it a frame.
  const rows = notice.paramsJSON ? ((subjects[kind] ?? requests[it.applicationNoticeType as number])?.(it) ?? []) : []
  // With ifInvite 1 the bubble leads nowhere, even if its kind has a reminder.
  const bubble = {
    picture: entrance('xxtongzhi'),
    opens: notice.ifInvite === 1 ? undefined : reminders[kind]?.({ ...it, operateType: notice.operateType }),
  }
  const speaks = notice.ifInvite === 1 || kind in reminders
  // A module's card keeps its target after it is settled; only the line that leads on is replaced
  // by the finished task. An alarm has no bubble even when it speaks.
  if (kind in modules)
    return {
      rows,
      ...(settled(notice, it) ?? { details: '查看详情' }),
      opens: modules[kind](it),
      bubble: speaks && kind !== noticeTypes.alarm ? bubble : undefined,
    }
  // Its name has the first of them.
  if (speaks && Array.isArray(it.days))
    return {
      title: notice.name.slice(0, notice.name.lastIndexOf('：')),
      rows: it.days as Row[],
      details: '查看详情',
      opens: bubble.opens,
    }
  if (speaks) return { bubble }
  // What arrives here has an ifInvite other than 0 and 1. An empty card has no rows and so no
  // frame.
  if (notice.ifInvite) return speaking.includes(kind) ? { bubble } : {}
  if (isJoined(it)) return { rows, ...joined(it) }
  if (it.applicationNoticeType === requestTypes.department) return { rows, action: 'answer' }
  // An offer invites the receiver to apply until a `state` settles it; then the task shows that
  // state as done.
  if (it.isOffer) return { rows, ...(settled(notice, it) ?? { details: '申请加入' }) }
  return {
    rows,
    details:
      kind === noticeTypes.report ||
      it.applicationNoticeType === requestTypes.realName ||
      it.applicationNoticeType === requestTypes.company
        ? '查看详情'
        : undefined,
  }
}

/** Invitations are plain cards before they are answered and speak afterwards. */
const invitation = (notice: NoticeRecord, picture: string, card: () => Card): Card =>
  notice.ifInvite === 0 ? card() : notice.ifInvite === 1 ? { bubble: { picture } } : {}

/**
 * Goes from the least to the most that may be done: an urging shows its rows alone, somebody who
 * does not decide gets a link, and whoever decides gets an answer or, for a signed document, a
 * task. personType 1 marks the one who decides.
 */
const approval = (notice: NoticeRecord, it: Params): Card => {
  const rows = noticeLinesOf(notice.approvalType, it)
  if (notice.ifUrging === 1) return { rows }
  if (it.personType !== 1) return { rows, details: '查看详情' }
  // Both count as open. A title is set only after that, so an open application keeps the notice's
  // own name.
  const waits = it.status === pending || it.status === inTurn
  const title = waits ? undefined : settledTitle(notice.name)
  // A document is signed before it is decided.
  if (kindOfNotice(notice.approvalType)?.type !== signedDocument) return { rows, title, action: 'answer' }
  const isDone = it.status === passed || it.status === rejected
  // Status 3 waits and gives 前往确认, not done; status 1 gives 已确认, done. Status 4 is neither, so the
  // task is left out.
  return { rows, title, task: isDone || waits ? [isDone ? '已确认' : '前往确认', isDone] : undefined }
}

/**
 * A list of one row or none, so that it can be spread among other rows.
 */
const cancelled = (it: Params): Row[] => (it.isCancelled ? [['状态', '已取消']] : [])

/** A booked room, for whoever booked it and for whoever takes part: its name says on a locked phone what the rows do here. */
const booking = ({ name }: NoticeRecord, it: Params): Card => ({
  title: it.meetingStartTime ? name.split('：')[0] : undefined,
  rows: it.meetingStartTime
    ? [
        ['会议', given(it.title)],
        ...(it.roomName ? [['会议室', plain(it.roomName)] satisfies Row] : []),
        ...(it.location ? [['地点', plain(it.location)] satisfies Row] : []),
        ['时间', bookingTime(it as unknown as Booked)],
        ...cancelled(it),
      ]
    : [],
  details: it.isCancelled ? undefined : '查看详情',
})

/**
 * The theme's icon is looked up for each card, so a card built after a change of theme has the new
 * picture.
 */
const project = (notice: NoticeRecord, it: Params): Card =>
  invitation(notice, projectIcon().picture, () => ({
    rows: projectRows(notice, it),
    ...(settled(notice, it) ?? { details: '查看详情' }),
  }))

/**
 * One builder for each typeCode. The project kinds are spread in first, so an entry written out
 * below would win over a project kind of the same name.
 */
const cards: Record<string, (notice: NoticeRecord, it: Params) => Card> = {
  ...Object.fromEntries(projectKinds.map(kind => [kind, project])),
  APPROVAL: approval,
  // Only status 0 still waits; any other, and a missing one, counts as confirmed.
  STAFFASSISTANT: (_, it) => ({
    subject: `${plain(it.title)}-${plain(it.name)}`,
    rows: [],
    task: it.status === 0 ? ['去确认', false] : ['已确认', true],
  }),
  BULLETIN: (_, it) => ({
    untitled: true,
    rows: [
      ['标题', given(it.title)],
      ['内容', given(it.content)],
      ['作者', given(it.authorName)],
    ],
    details: '查看详情',
  }),
  NOTICE: general,
  // The rows and checks stand in a function because invitation needs them only while ifInvite is
  // 0.
  SYSTEMNOTICE: (notice, it) =>
    invitation(notice, projectIcon().picture, () => {
      // An unknown status reads "-" here instead of 无.
      const rows = decision(it, '-')
      if (isJoined(it)) return { rows, ...joined(it) }
      return {
        rows,
        details:
          it.applicationNoticeType === requestTypes.company && (it.status === pending || it.status === rejected)
            ? '查看详情'
            : undefined,
      }
    }),
  MEETINGROOM: booking,
  ITINERARY: booking,
  // A missing time is empty text after noticeTime, which given turns into 无. Without params there
  // are no rows, rather than four that all say 无.
  MEETINGINVITATION: (notice, it) =>
    invitation(notice, entrance('huiyiyaoqing'), () => ({
      rows: notice.paramsJSON
        ? [
            ['会议名称', given(it.meetingName)],
            ['会议地点', given(it.meetingAddress)],
            ['开始时间', given(noticeTime(it.startTime))],
            ['结束时间', given(noticeTime(it.endTime))],
            ...cancelled(it),
          ]
        : [],
      details: '查看详情',
    })),
  // A rejected real name leads its owner to try again. Somebody with `audits` set is sent to the
  // details instead, as targetOf leads them to the list of requests.
  APPLICATION: (_, it) => ({
    rows: decision(it),
    details:
      it.applicationNoticeType === requestTypes.realName && it.status === rejected && !it.audits
        ? '前往实名'
        : it.applicationNoticeType === requestTypes.realName || it.applicationNoticeType === requestTypes.company
          ? '查看详情'
          : undefined,
  }),
}

/**
 * An unknown typeCode gives an empty list of rows, so the card keeps its frame and the notice's
 * name.
 */
export const cardOf = (notice: NoticeRecord, params: Params): Card =>
  cards[notice.typeCode]?.(notice, params) ?? { rows: [] }

/** Rows of these are read to their end; others have two lines at most. */
export const whole = ['APPLICATION', 'NOTICE', 'MEETINGINVITATION']

/** Of these the list shows the times alone. */
export const bare = ['CLOCKED']
