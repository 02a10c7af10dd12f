/*
 * Holds one table of application kinds and derives from it what forms, cards, detail views and
 * notices show. A kind is found by its `type` or, for notices, by its `notice` number. Its fields
 * pass through `templateFields` and `formFields` to become form fields, and `shownAs` then turns a
 * sent value into text with the help of such a field. Lists read the params by place, while
 * details and notices read them by code, so the order of the table matters as much as its codes.
 * `noticeParamsOf` writes the flat params that `noticeLinesOf` reads back, and the two have to
 * change together.
 */
import * as types from './applicationTypes'
import { readShown, readMoment, dayOf, formatDate } from './dates'
import { type Field, type Option, sumOf, textOf, type Values } from './formFields'
import { moneyText, ungrouped } from './moneyText'
import { fieldTypes as asks, fieldOf, type Param, type TemplateField, valuesOf } from './templateFields'

/**
 * Every kind of application: its fields in the order of form, wire and detail, and the three lines that cards show.
 * The order is part of the wire: new fields come behind all others that are sent.
 */
export interface ApplicationKind {
  /** `applicationType` */
  type: number
  /** `jobCategory` */
  category: 1 | 2 | 3 | 4 | 5
  /** Its `approvalType` among the notices. */
  notice: number
  name: string
  picture: string
  /** Codes of the card's lines. */
  lines: string[]
  /**
   * `linesOf` finds a value by the place of its field here, so moving an entry shifts what cards
   * show for records already sent. For a choice the title is also the key into `options`: a title
   * changed in one place only leaves the field without options.
   */
  fields: [code: string, type: number, title: string][]
}

/**
 * These codes are what `category` holds, so 3 groups 报销 with 采购. A further code needs the union
 * type of `category` widened as well.
 */
export const categories: Option[] = [
  { code: 1, name: '假勤' },
  { code: 2, name: '行政' },
  { code: 3, name: '财务' },
  { code: 4, name: '人事' },
  { code: 5, name: '其他' },
]

export const statuses = ['待处理', '已通过', '驳回', '手动撤销', '自动撤销']

// prettier-ignore
export const applications: ApplicationKind[] = [
  {
    type: types.leave, category: 1, notice: 11, name: '请假', picture: 'second/leave/qingjia', lines: ['leaveType', 'startDate', 'endDate'],
    fields: [['leaveType', asks.choice, '请假类型'], ['startDate', asks.moment, '开始时间'], ['endDate', asks.moment, '结束时间'], ['duration', asks.hours, '请假时长'], ['reason', asks.lines, '请假事由'], ['pictures', asks.pictures, '图片']],
  },
  {
    type: types.trip, category: 1, notice: 12, name: '出差', picture: 'second/leave/chuchai', lines: ['reason', 'location', 'startDate'],
    fields: [['location', asks.text, '出差地点'], ['startDate', asks.moment, '开始时间'], ['endDate', asks.moment, '结束时间'], ['duration', asks.hours, '出差时长'], ['reason', asks.lines, '出差事由']],
  },
  {
    type: types.outing, category: 1, notice: 13, name: '外出', picture: 'second/leave/waichu', lines: ['description', 'location', 'startDate'],
    fields: [['location', asks.place, '外出地点'], ['startDate', asks.moment, '开始时间'], ['endDate', asks.moment, '结束时间'], ['duration', asks.hours, '外出时长'], ['description', asks.lines, '外出事由']],
  },
  {
    type: types.overtime, category: 1, notice: 14, name: '加班', picture: 'second/leave/jiaban', lines: ['reason', 'startDate', 'endDate'],
    fields: [['reason', asks.lines, '加班事由'], ['startDate', asks.moment, '开始时间'], ['endDate', asks.moment, '结束时间'], ['duration', asks.hours, '加班时长']],
  },
  {
    type: types.meetingRoom, category: 2, notice: 15, name: '会议室预定', picture: 'entranceIcon/hys', lines: ['meetingRoom', 'scheduleDate', 'scheduleTime'],
    fields: [['meetingRoom', asks.room, '会议室名称'], ['note', asks.note, '提示：'], ['scheduleDate', asks.day, '预定日期'], ['scheduleTime', asks.roomTime, '预定时间'], ['pepoleCount', asks.figure, '参会人数']],
  },
  {
    type: types.requisition, category: 2, notice: 16, name: '仓库物品领用', picture: 'other/cangku', lines: [],
    fields: [['purpose', asks.lines, '用途']],
  },
  {
    type: types.repair, category: 2, notice: 17, name: '物品维修', picture: 'other/guzhangbaoxiu', lines: ['faultyEquipmentName', 'faultyReason', 'repairDate'],
    fields: [['faultyEquipmentName', asks.text, '故障设备名称'], ['faultyReason', asks.lines, '故障描述'], ['repairDate', asks.moment, '报修日期'], ['pictures', asks.pictures, '图片']],
  },
  {
    type: types.signedDocument, category: 2, notice: 18, name: '公文流转', picture: 'second/apply/gongwen', lines: ['fileName', 'urgencyLevel', 'fileFromCompany'],
    fields: [['fileName', asks.text, '文件名称'], ['urgencyLevel', asks.choice, '紧急程度'], ['fileFromCompany', asks.text, '来文单位'], ['note', asks.note, '说明'], ['files', asks.files, '附件']],
  },
  {
    type: types.car, category: 2, notice: 52, name: '用车', picture: 'second/apply/yongche', lines: ['carType', 'userCarDestination', 'userCarDuration'],
    fields: [['reason', asks.lines, '用车事由'], ['startDate', asks.moment, '开始时间'], ['endDate', asks.moment, '结束时间'], ['userCarDuration', asks.hours, '用车时长'], ['userCarDestination', asks.text, '用车目的地'], ['carType', asks.choice, '车辆类型']],
  },
  {
    type: types.seal, category: 2, notice: 53, name: '用章', picture: 'second/apply/yongzhang', lines: ['fileName', 'SealType', 'FileCount'],
    fields: [['reason', asks.lines, '用章事由'], ['fileName', asks.text, '文件名'], ['SealType', asks.choice, '印章类型'], ['FileCount', asks.figure, '文件份数'], ['files', asks.files, '附件']],
  },
  {
    type: types.supplies, category: 2, notice: 54, name: '物品领用', picture: 'second/apply/lingyong', lines: [],
    fields: [['purpose', asks.lines, '用途']],
  },
  {
    type: types.carAccess, category: 2, notice: 55, name: '车辆出入管理', picture: 'second/apply/churu', lines: [],
    fields: [['purpose', asks.lines, '用途']],
  },
  {
    type: types.reimbursement, category: 3, notice: 19, name: '报销', picture: 'second/apply/baoxiao', lines: ['reimbursementType', 'reimbursementReason', 'totaExpenselAmount'],
    fields: [['reimbursementType', asks.choice, '报销类型'], ['reimbursementReason', asks.lines, '报销事由'], ['totaExpenselAmount', asks.money, '费用总金额'], ['pictures', asks.pictures, '图片'], ['files', asks.files, '附件']],
  },
  {
    type: types.expense, category: 3, notice: 20, name: '费用', picture: 'second/apply/feiyong', lines: ['costType', 'applicationReason', 'costAmount'],
    fields: [['costType', asks.choice, '费用类型'], ['applicationReason', asks.lines, '申请事由'], ['costAmount', asks.money, '费用金额'], ['pictures', asks.pictures, '图片'], ['files', asks.files, '附件']],
  },
  {
    type: types.payment, category: 3, notice: 21, name: '付款', picture: 'second/apply/fukuan', lines: ['payReason', 'payAmount', 'payType'],
    fields: [['payReason', asks.lines, '付款事由'], ['payAmount', asks.money, '付款金额'], ['payType', asks.choice, '付款方式'], ['payee', asks.text, '收款方'], ['files', asks.files, '附件']],
  },
  {
    type: types.contract, category: 3, notice: 22, name: '合同审批', picture: 'second/apply/hetong', lines: ['contractName', 'contractCode', 'SignDate'],
    fields: [['contractName', asks.text, '合同名称'], ['contractCode', asks.text, '合同编号'], ['SignDate', asks.day, '签约日期'], ['partner', asks.text, '对方单位'], ['contractAmount', asks.money, '合同金额'], ['files', asks.files, '附件']],
  },
  {
    type: types.purchase, category: 3, notice: 23, name: '采购', picture: 'second/apply/caigou', lines: ['applicationReason', 'hopeReciveDate'],
    fields: [['applicationReason', asks.lines, '申请事由'], ['hopeReciveDate', asks.day, '期望交付日期'], ['files', asks.files, '附件']],
  },
  {
    type: types.eventBudget, category: 3, notice: 24, name: '活动经费', picture: 'second/apply/huodong', lines: ['activityName', 'activityDescription', 'startDate'],
    fields: [['activityName', asks.text, '活动名称'], ['activityDescription', asks.lines, '活动说明'], ['startDate', asks.moment, '开始时间'], ['endDate', asks.moment, '结束时间'], ['files', asks.files, '附件']],
  },
  {
    type: types.entry, category: 4, notice: 25, name: '入职申请', picture: 'other/ruzhi', lines: ['employeeName', 'gender', 'mobile'],
    fields: [['employeeName', asks.text, '姓名'], ['gender', asks.choice, '性别'], ['mobile', asks.phone, '手机号'], ['employeeType', asks.choice, '员工类型'], ['department', asks.choiceFromZero, '部门'], ['directSuperior', asks.choiceFromZero, '直属上级'], ['position', asks.text, '职位'], ['joinDate', asks.day, '入职日期'], ['files', asks.files, '附件']],
  },
  {
    type: types.regular, category: 4, notice: 26, name: '转正申请', picture: 'other/zhuanzhen', lines: ['department', 'joinDate', 'toRegularWorker'],
    fields: [['department', asks.choiceFromZero, '部门'], ['joinDate', asks.day, '入职日期'], ['toRegularWorker', asks.day, '转正日期'], ['summary', asks.lines, '试用期总结']],
  },
  {
    type: types.transfer, category: 4, notice: 27, name: '调动申请', picture: 'second/apply/diaodong', lines: ['TransferType', 'oldDepartment', 'oldDirectSuperior'],
    fields: [['TransferType', asks.choice, '调动类型'], ['oldDepartment', asks.choiceFromZero, '原部门'], ['oldDirectSuperior', asks.choiceFromZero, '原直属上级'], ['newDepartment', asks.choiceFromZero, '新部门'], ['newDirectSuperior', asks.choiceFromZero, '新直属上级'], ['position', asks.text, '新职位'], ['transferDate', asks.day, '调动日期'], ['reason', asks.lines, '调动原因']],
  },
  {
    type: types.departure, category: 4, notice: 28, name: '离职申请', picture: 'other/lizhi', lines: ['department', 'leaveOfficeDate', 'leaveOfficeReason'],
    fields: [['department', asks.choiceFromZero, '部门'], ['leaveOfficeDate', asks.day, '离职日期'], ['leaveOfficeReason', asks.choice, '离职原因'], ['handover', asks.lines, '工作交接']],
  },
  {
    type: types.recruitment, category: 4, notice: 29, name: '招聘需求', picture: 'second/apply/zhaopin', lines: ['recruitmentDepartment', 'applicant', 'hopeJoinDate'],
    fields: [['recruitmentDepartment', asks.choiceFromZero, '招聘部门'], ['applicant', asks.choiceFromZero, '申请人'], ['position', asks.text, '招聘岗位'], ['headcount', asks.figure, '招聘人数'], ['hopeJoinDate', asks.day, '期望到岗日期'], ['requirement', asks.lines, '岗位要求']],
  },
  {
    type: types.performance, category: 4, notice: 30, name: '绩效', picture: 'second/apply/jixiao', lines: ['lastMonthWorkContent', 'lastMonthCompletionContent', 'completeRate'],
    fields: [['lastMonthWorkContent', asks.lines, '上月工作情况'], ['lastMonthCompletionContent', asks.lines, '上月完成情况'], ['completeRate', asks.text, '完成率']],
  },
  {
    type: types.reclock, category: 5, notice: 31, name: '补卡', picture: 'second/leave/buka', lines: ['repairType', 'clockAgainDate', 'reason'],
    fields: [['repairType', asks.choice, '补卡类型'], ['clockAgainDate', asks.moment, '补卡时间'], ['reason', asks.lines, '补卡事由'], ['pictures', asks.pictures, '图片']],
  },
]

/**
 * Both maps are built once, when the module loads, and don't see entries pushed into
 * `applications` later. If two kinds had the same number, the later one would win without an
 * error.
 */
const byType = new Map(applications.map(kind => [kind.type, kind]))
/**
 * The two numberings overlap and must not be mixed: 22 is the `type` of 仓库物品领用, but the `notice`
 * of 合同审批.
 */
const byNotice = new Map(applications.map(kind => [kind.notice, kind]))
/**
 * `Number` lets a type that arrives as the text "31" find its kind, too. An unknown type gives
 * undefined, which callers have to handle.
 */
export const kindOf = (type: number) => byType.get(Number(type))
/** Notices count the kinds in an order of their own. */
export const kindOfNotice = (approvalType: number | null) => byNotice.get(Number(approvalType))

/** Options by the title of their field; a choice travels by its position from 1. */
export const options: Record<string, string[]> = {
  请假类型: ['年假', '事假', '病假', '调休假', '婚假', '产假', '陪产假', '其他'],
  紧急程度: ['普通', '紧急', '特急'],
  车辆类型: ['轿车', '商务车', '客车', '货车'],
  印章类型: ['公章', '合同章', '法人章', '支部章', '项目章'],
  报销类型: ['差旅费', '交通费', '招待费', '其他'],
  费用类型: ['差旅费', '办公费', '招待费', '市内交通费', '通讯费', '采购付款', '其他'],
  付款方式: ['银行卡', '现金', '汇票', '电汇', '贷记', '支票', '其他'],
  员工类型: ['全职', '实习', '其他'],
  性别: ['男', '女'],
  调动类型: ['调岗', '晋升', '降级'],
  离职原因: [
    '家庭、个人原因',
    '职业发展原因',
    '薪资福利不满意',
    '合同到期不续签',
    '试用期未通过',
    '无法胜任工作',
    '业务调整和岗位优化',
    '违法公司条例',
    '其他原因',
  ],
}
/**
 * The code of an expense is its place from 1: 飞机票 is 1 and 其他 is 10. A name put in between would
 * change the meaning of every code behind it, so new ones belong at the end.
 */
const expenses = ['飞机票', '火车票', '的士费', '住宿费', '餐饮费', '礼品费', '活动费', '通讯费', '补助', '其他']
/**
 * The order is tied to `codes` in `formFields`, which are '1' and '0': the first entry goes with
 * '1', the second with '0'. These don't follow the count from 1 that other choices use.
 */
const repairs = ['上班补卡', '下班补卡']

/**
 * `more` is spread last, so it replaces any default. Giving `need: undefined` takes the message
 * for an empty field away again, as 备注 of a purchase does; leaving `need` out keeps the message.
 */
const text = (key: string, label: string, more: Partial<Field> = {}): Field => ({
  key,
  label,
  kind: 'text',
  hint: '请填写',
  need: `${label}不能为空`,
  max: 100,
  ...more,
})
/**
 * Spread into `text`, this turns a column into one of several lines and raises its limit from 100
 * to 200. Without `as const` the kind would widen to a plain string and no longer fit `Field`.
 */
const note = { kind: 'lines', max: 200 } as const

/** Small records that some kinds bring along; their values stay as typed. */
export const rows: Record<number, Field> = {
  // Chosen from the stock, by a control of its own.
  [types.requisition]: {
    key: 'itemDetails',
    label: '领用物品',
    kind: 'rows',
    need: '物品领用明细不能为空',
    columns: [
      { key: 'materialId', label: '', kind: 'digits', sent: 'number' },
      text('name', '物品名称'),
      { key: 'quantity', label: '领取数量', kind: 'stepper' },
      { key: 'url', label: '', kind: 'text' },
      { key: 'stockQuantity', label: '剩余库存', kind: 'digits', sent: 'number' },
    ],
  },
  [types.supplies]: {
    key: 'itemDetails',
    label: '领用物品',
    kind: 'rows',
    need: '物品领用明细不能为空',
    columns: [text('name', '物品名称'), text('quantity', '物品数量', { max: 20 })],
  },
  [types.carAccess]: {
    key: 'carAccessDetails',
    label: '车辆',
    kind: 'rows',
    need: '车辆明细不能为空',
    columns: [
      text('licensePlate', '车牌号', { max: 20 }),
      text('carOwner', '车主信息'),
      { key: 'arriveDate', label: '到达时间', kind: 'moment', need: '到达时间不能为空' },
      {
        key: 'leaveDate',
        label: '离开时间',
        kind: 'moment',
        need: '离开时间不能为空',
        after: 'arriveDate',
      },
    ],
  },
  [types.reimbursement]: {
    key: 'reimbursementDetails',
    label: '报销明细',
    kind: 'rows',
    need: '报销明细不能为空',
    columns: [
      {
        key: 'expensType',
        label: '费用类型',
        kind: 'choice',
        need: '费用类型不能为空',
        options: expenses.map((name, at) => ({ code: at + 1, name })),
      },
      { key: 'occurrenceDate', label: '发生时间', kind: 'day' },
      { key: 'expenseAmount', label: '费用金额', kind: 'money', unit: '元', hint: '请填写', need: '费用金额不能为空' },
      text('expenseDescription', '费用说明', note),
    ],
  },
  [types.purchase]: {
    key: 'purchaseDetails',
    label: '采购明细',
    kind: 'rows',
    need: '采购明细不能为空',
    columns: [
      text('itemName', '物品名称'),
      text('modeSpecification', '型号或规格'),
      text('quantity', '数量', { max: 20 }),
      { key: 'amount', label: '金额', kind: 'money', unit: '元', hint: '请填写', need: '金额不能为空' },
      text('remark', '备注', { ...note, need: undefined }),
    ],
  },
  [types.eventBudget]: {
    key: 'eventBudgetDetails',
    label: '活动经费',
    kind: 'rows',
    need: '活动经费不能为空',
    columns: [
      text('budgetItemName', '项目'),
      { key: 'budgetCast', label: '费用', kind: 'money', unit: '元', hint: '请填写', need: '费用不能为空' },
    ],
  },
}

/**
 * Keyed by the code of a field, not by its title, and spelled exactly as in `applications`. A code
 * that isn't listed gets no `unit` at all.
 */
const units: Record<string, string> = { pepoleCount: '人', headcount: '人', FileCount: '份' }
/**
 * Says in words what `formFields` sets as `format` for a signed document. Both need the same
 * change if another format is to be accepted.
 */
const signNote = '请上传需要签批的文件，仅支持pdf格式'

/** The fields as a template hands them out. */
export const templateFields = ({ type, fields }: ApplicationKind): TemplateField[] =>
  fields.map(([code, kind, name]) => ({
    code,
    name,
    type: kind,
    ...(kind === asks.note && type === types.signedDocument ? { description: signNote } : {}),
    ...(code === 'repairType' ? { options: repairs } : kind === asks.choice ? { options: options[name] } : {}),
  }))

/** The fields of a form, by its template; those of kind 51 come filled. */
export const formFields = (type: number, template: TemplateField[]): Field[] =>
  template.map(field =>
    fieldOf(field, {
      ...(units[field.code] ? { unit: units[field.code] } : {}),
      ...(field.code === 'repairType' ? { codes: ['1', '0'], need: undefined } : {}),
      ...(field.type === asks.files
        ? {
            format:
              type === types.signedDocument ? ['pdf'] : ['doc', 'xls', 'ppt', 'pdf', 'docx', 'xlsx', 'pptx', 'zip'],
          }
        : {}),
    }),
  )
/**
 * Takes the template from the table above instead of one that came with a record, so labels and
 * options are the built-in ones. `linesOf` and `noticeLinesOf` rely on this to find the codes in
 * `kind.lines`.
 */
export const fieldsOf = (kind: ApplicationKind) => formFields(kind.type, templateFields(kind))

// ——— What cards say of an application

type Line = [label: string, value: string]

/** What lists hand out of an application. */
export interface Summed {
  /**
   * Decides how the params are read. With a number that `applications` doesn't hold, `linesOf`
   * returns no lines.
   */
  applicationType: number
  createTime?: string
  params: Param[]
  itemDetails?: Values[]
  carAccessDetails?: Values[]
  reimbursementDetails?: Values[]
  purchaseDetails?: Values[]
}

/** Typed above the items of a reimbursement, or filled in from them. */
export const typedTotal = 'totaExpenselAmount'
/** What they come to, if the total says something else. */
const otherTotal = ({ params, reimbursementDetails = [] }: Summed) => {
  // The columns tell `sumOf` how to read the rows, so this depends on the reimbursement entry in
  // `rows` keeping its columns. A record without details is summed as an empty list.
  const sum = sumOf(rows[types.reimbursement].columns!, reimbursementDetails)
  // Looked up by code, although `linesOf` goes by place: a template that names the total
  // differently gets no remark about its sum.
  const typed = params.find(({ code }) => code === typedTotal)?.value
  // Compared as numbers, so a typed 1200.00 and a sum of 1200 are the same and give ''. A total or
  // a sum that is missing gives '' as well. Text that isn't a number counts as different, since
  // NaN equals nothing.
  return typed && sum && Number(ungrouped(typed)) !== Number(sum) ? sum : ''
}
/**
 * Takes unknown because `noticeLinesOf` hands in `params.itemsTotal`, which is absent when the
 * totals agree; then nothing is added to the line.
 */
const besideTotal = (sum: unknown) => (sum ? `，明细合计${moneyText(sum, '元')}` : '')

/**
 * Tells a moment in ms from other text. Nine digits is the least, so a date written as 20240501,
 * with eight, is not taken for one.
 */
const digits = (value: unknown) => /^\d{9,}$/.test(String(value))
/**
 * Cuts the seconds off instead of rounding: 08:30:59 reads 08:30. The hours are those of the time
 * zone this runs in, as `toTimeString` gives local time. An empty value gives '' before anything
 * tries to read it.
 */
const minute = (value: unknown) =>
  value
    ? `${dayOf(value as string)} ${readMoment(value as string)
        .toTimeString()
        .slice(0, 5)}`
    : ''

/** Days that travel as ms are days in UTC; a position shows its label, any other text itself. */
const shownAs = (field: Field, value: string, seconds = false) => {
  // `valuesOf` reads whole lists, so the single value goes in as a list of one param and is taken
  // out again under the key of its field.
  const held = valuesOf([field], [{ code: field.key, value, name: field.label }])[field.key]
  // Only ms or text that begins like "2024-" is formatted; other words typed for a moment are
  // shown as they came. `seconds` is set for notices, which show the held value whole, while cards
  // and details stop at the minute.
  if (field.kind === 'moment')
    return !held ? '' : digits(value) || /^\d{4}-/.test(value) ? (seconds ? String(held) : minute(held)) : value
  // A choice without a matching label falls back to its value only if that isn't a bare number: 年假
  // stays readable, but an unknown code 12 shows nothing rather than a number that means nothing
  // to the reader.
  return textOf(field, held) || (field.kind === 'choice' && !/^\d+$/.test(value) ? value : '')
}

/** How many pieces are asked for; where somebody wrote "两箱", their own words: boxes are no pieces. */
const piecesOf = (items: Values[]) => {
  // A quantity that is null or undefined becomes '' here, so that it can be told from a real 0
  // below.
  const typed = items.map(({ quantity }) => ungrouped(quantity ?? ''))
  // An empty quantity has to become NaN by hand, because `Number('')` is 0 and the row would be
  // left out without notice. One row that can't be read makes the whole sum NaN: 2 and 3 give 5,
  // but 2 and 两箱 give NaN.
  const sum = typed.reduce((sum, quantity) => sum + (quantity ? Number(quantity) : NaN), 0)
  // After NaN the words are joined, so 2 and 两箱 read "2、两箱", cut at 200 characters; if no row has
  // a quantity, the number of rows stands in. `toFixed` removes the noise of fractions: 0.1 and
  // 0.2 come to 0.3. An empty list gives 0, not NaN.
  return Number.isNaN(sum) ? typed.filter(Boolean).join('、').slice(0, 200) || items.length : Number(sum.toFixed(2))
}

/** The three lines of the list's card, by the places of the params: templates of other servers have other codes. */
export const linesOf = (record: Summed): Line[] => {
  const kind = kindOf(record.applicationType)
  if (!kind) return []
  const [items, cars, purchases] = [
    record.itemDetails ?? [],
    record.carAccessDetails ?? [],
    record.purchaseDetails ?? [],
  ]
  // The three kinds that use this have 用途 as their only field, so it is the first param whatever
  // code a template gives it.
  const purpose: Line = ['用途', record.params[0]?.value ?? '']
  // This kind and the next two have empty `lines` in the table. They must return before the
  // general way below, which would give them an empty card.
  if (kind.type === types.requisition) {
    // With three items, the first of them 纸, the line reads "纸等3个物品"; a single item is shown by
    // its name alone. Without items the name is ''.
    const first = String(items[0]?.name ?? '')
    return [
      purpose,
      ['物品名称', items.length > 1 ? `${first}等${items.length}个物品` : first],
      ['物品数量', String(piecesOf(items))],
    ]
  }
  // Unlike the requisition above, this card names no goods and puts the count first. `createTime`
  // is shown just as it came.
  if (kind.type === types.supplies)
    return [['领取物品数量', String(piecesOf(items))], purpose, ['申请时间', record.createTime ?? '']]
  if (kind.type === types.carAccess)
    return [['申请车辆数量', String(cars.length)], purpose, ['申请时间', record.createTime ?? '']]
  // Places must be counted without pictures, files and notes. In 会议室预定 the note stands second: if
  // it stayed, 预定日期 would be looked for at place 2 instead of 1, and each line after it would show
  // its neighbour's value.
  const sent = fieldsOf(kind).filter(field => !['pictures', 'files', 'note'].includes(field.kind))
  // A code in `kind.lines` has to name a field that is left in `sent`. Otherwise `at` is -1 and
  // reading the label throws, so a line can't point to a picture, a file or a note.
  const lines = kind.lines.map((code): Line => {
    // The order of the lines is free, as each looks up its own place: 用车 begins its card with
    // `carType`, which is the sixth field, so the value comes from `params[5]`.
    const at = sent.findIndex(({ key }) => key === code)
    // Only the list's card renames this field; the form and the notice keep the title 补卡类型 from
    // the table.
    const label = kind.type === types.reclock && code === 'repairType' ? '补卡原因' : sent[at].label
    return [
      label,
      shownAs(sent[at], record.params[at]?.value ?? '') + (code === typedTotal ? besideTotal(otherTotal(record)) : ''),
    ]
  })
  // The table gives a purchase just two lines. The third comes from its first row, which is no
  // param and so can't be named in `lines`.
  return kind.type === types.purchase ? [...lines, ['物品名称', String(purchases[0]?.itemName ?? '')]] : lines
}

/** All that was filled in, by the codes of its template; those of other servers name no options. */
export const factsOf = (record: Summed, template: TemplateField[]) =>
  record.params.map(({ code, name, value }) => {
    // A template of one field is enough for `formFields`. The options found by title come first,
    // so those that the template brings replace them, and they remain where it brings none. A
    // param whose code the template doesn't know is read as type 1.
    const [field] = formFields(record.applicationType, [
      {
        options: code === 'repairType' ? repairs : options[name],
        ...(template.find(field => field.code === code) ?? { code, name, type: 1 }),
      },
    ])
    // The same text as on the list's card, so a total that differs from its details is remarked on
    // in both places. What is empty stays '' here and doesn't become "无".
    const text = shownAs(field, value) + (code === typedTotal ? besideTotal(otherTotal(record)) : '')
    return { code, label: name, kind: field.kind, text }
  })

/** The same on the notice's card, by the codes of its params; what isn't there reads "无". */
export const noticeLinesOf = (approvalType: number | null, params: Values): Line[] => {
  const kind = kindOfNotice(approvalType)
  // A null `approvalType` ends here as well: `Number(null)` is 0, and no kind has that number.
  if (!kind) return []
  // The number 0 counts as nothing given, so a requisition without items reads "无" instead of 0.
  // The text "0" is kept.
  const given = (value: unknown) =>
    value === undefined || value === null || value === '' || value === 0 ? '无' : String(value)
  // Expects ms and shows the date without its time. NaN is falsy, so a moment that couldn't be
  // read when the notice was written also gives "无".
  const day = (value: unknown) => (value ? formatDate(readShown(Number(value))) : '无')
  // These kinds have no `lines` in the table. Their cards live on `number` and `applicationDate`,
  // which `noticeParamsOf` adds beside the fields.
  if ([types.requisition, types.supplies, types.carAccess].includes(kind.type))
    return [
      [kind.type === types.carAccess ? '申请车辆数量' : '领取物品数量', given(params.number)],
      ['用途', given(params.purpose)],
      ['申请时间', day(params.applicationDate)],
    ]
  // Nothing is filtered out here, unlike in `linesOf`, because values are taken by code and places
  // don't matter.
  const fields = fieldsOf(kind)
  const renamed: Record<string, string> =
    kind.type === types.regular ? { joinDate: '入职时间', toRegularWorker: '转正时间' } : {}
  const lines = kind.lines.map((code): Line => {
    // The `!` holds as long as each code in `kind.lines` is also among the kind's `fields`; a
    // misspelled one would fail at `field.label`.
    const field = fields.find(({ key }) => key === code)!
    // May be a number, since `noticeParamsOf` turns plain digits into one. `shownAs` works on
    // text, hence the `String` around it below.
    const value = params[code]
    // Both are moments in the form, but the notice shows only their day. Other moments go through
    // `shownAs` and keep their seconds.
    const isDay = code === 'repairDate' || code === 'clockAgainDate'
    return [
      renamed[code] ?? field.label,
      given(isDay ? (value ? day(value) : '') : shownAs(field, String(value ?? ''), true)) +
        (code === typedTotal ? besideTotal(params.itemsTotal) : ''),
    ]
  })
  return kind.type === types.purchase ? [...lines, ['物品名称', given(params.name)]] : lines
}

/** What a notice's params hold of an application: the fields by code, days and choices as numbers. */
export const noticeParamsOf = (record: Summed): Values => {
  // An empty `itemDetails` still counts as present and gives 0, which is kept in the params. For
  // kinds with neither list this is undefined, and `number` and `applicationDate` are both left
  // out.
  const number = record.itemDetails ? piecesOf(record.itemDetails) : record.carAccessDetails?.length
  // Worked out now, because the rows themselves don't travel with the notice: `noticeLinesOf` has
  // nothing left to add up.
  const itemsTotal = otherTotal(record)
  // Digits become numbers only up to 15 places, which a double holds exactly, and only without a
  // leading zero: "1" becomes 1, while "007" and "12.50" stay text. Phone numbers and contract
  // codes are exempt because they are names, not amounts. The additions are spread after the
  // fields, so a field whose code is `number` or `name` would be overwritten by them.
  return {
    ...Object.fromEntries(
      record.params.map(({ code, value }) => [
        code,
        value !== '' && /^(0|[1-9]\d{0,14})$/.test(value) && !['mobile', 'contractCode'].includes(code)
          ? Number(value)
          : // Cards have two lines for it.
            value.slice(0, 200),
      ]),
    ),
    ...(number !== undefined ? { number, applicationDate: readMoment(record.createTime ?? '').getTime() } : {}),
    ...(itemsTotal ? { itemsTotal } : {}),
    ...(record.purchaseDetails ? { name: record.purchaseDetails[0]?.itemName } : {}),
  }
}
