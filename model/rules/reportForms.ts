/*
 * Holds the table of report kinds and turns templates into forms, checks and cards. Entries of a
 * template become form fields in `reportFields`, and `reportRefusal` judges the values. A report
 * that was sent goes to `reportLines`, which finds its kind by number and picks values by their
 * place. The performance kind leaves this path: its entries are rows, described by
 * `performanceRows` and read from `performDetails`. Type numbers and the order of fields therefore
 * tie the parts together.
 */
import { formatDate, readShown } from './dates'
import { type Field, refusalOf, type Values } from './formFields'
import { moneyText } from './moneyText'
import { fieldTypes as asks, fieldOf, type Param, type TemplateField } from './templateFields'

/** Work reports: what each kind asks, and by which rules. */

export interface ReportKind {
  /**
   * The number a report carries as `reportType`; `reportKindOf` finds the kind by it, so it has to
   * be unique.
   */
  type: number
  code: string
  name: string
  picture: string
  /**
   * Places count here: `lines` points into this list by index, and `reportLines` uses the same
   * index for the values sent.
   */
  fields: TemplateField[]
  /** The lines of a card below its period: places among the fields, with labels of their own. */
  lines: [at: number, label?: string, unit?: string][]
  /** One of `cycles`. */
  every: 1 | 2 | 3
  skips?: boolean
  /** Until when on the next day, where people write of an evening that ends late. */
  dueNextDay?: string
  /** Who is missing without it, if not everybody who may write it: those who were chosen to, or nobody. */
  missedFrom?: 'chosen' | 'nobody'
  /** The company adds up its figures: a wrong one can be put right for as long as a missing one can be written. */
  isSummedUp?: true
}

/**
 * The numbers that `every` of a kind may take.
 */
export const cycles = { day: 1, week: 2, month: 3 } as const

/**
 * Without options the key is left out altogether, not set to undefined.
 */
const field = (code: string, type: number, name: string, options?: string[]): TemplateField => ({
  code,
  type,
  name,
  ...(options ? { options } : {}),
})
/**
 * This object and the two after it stand in several kinds at once, so a change to one shows in
 * each of them.
 */
const pictures = field('pictures', asks.pictures, '图片')
/**
 * Left empty it isn't sent, which can move later values up a place. The `lines` of the kinds point
 * only to fields ahead of it.
 */
const other = field('otherMatter', asks.lines, '其他事项')
const progress = field('progress', asks.choice, '完成情况', ['全部完成', '大部分完成', '部分完成', '未完成'])
/**
 * The first two fields, under their own names: done work and next plan.
 */
const both: ReportKind['lines'] = [[0], [1]]

export const reportKinds: ReportKind[] = [
  {
    type: 1,
    code: 'dailyReport',
    name: '日报',
    picture: 'report/baogao',
    every: cycles.day,
    skips: true,
    lines: both,
    fields: [
      field('doneWork', asks.lines, '今日完成工作'),
      field('nextPlan', asks.lines, '明日工作计划'),
      other,
      pictures,
    ],
  },
  {
    type: 2,
    code: 'weeklyReport',
    name: '周报',
    picture: 'report/baogao',
    every: cycles.week,
    lines: both,
    fields: [
      field('doneWork', asks.lines, '本周完成工作'),
      field('nextPlan', asks.lines, '下周工作计划'),
      progress,
      other,
      pictures,
    ],
  },
  {
    type: 3,
    code: 'monthlyReport',
    name: '月报',
    picture: 'report/baogao',
    every: cycles.month,
    lines: both,
    fields: [
      field('doneWork', asks.lines, '本月完成工作'),
      field('nextPlan', asks.lines, '下月工作计划'),
      progress,
      other,
      pictures,
    ],
  },
  {
    type: 4,
    code: 'freeReport',
    name: '自主汇报',
    picture: 'report/caigou',
    every: cycles.day,
    missedFrom: 'nobody',
    lines: [[0, '汇报内容']],
    fields: [field('content', asks.lines, '汇报内容'), pictures],
  },
  {
    type: 5,
    code: 'businessReport',
    name: '营业报告',
    picture: 'report/yybg',
    every: cycles.day,
    missedFrom: 'chosen',
    lines: [
      [0, '今日销售额', '(元)'],
      [1, '今日销量'],
    ],
    fields: [field('daySales', asks.money, '今日销售额'), field('dayVolume', asks.figure, '今日销量'), other, pictures],
  },
  {
    type: 6,
    code: 'visitRecord',
    name: '拜访记录',
    picture: 'report/baifang',
    every: cycles.day,
    missedFrom: 'nobody',
    lines: [
      [0, '拜访客户名称'],
      [2, '拜访内容'],
    ],
    fields: [
      field('customerName', asks.text, '拜访客户名称'),
      field('visitWay', asks.choice, '拜访方式', ['上门', '电话', '视频', '来访']),
      field('visitContent', asks.lines, '拜访内容'),
      field('visitGoal', asks.several, '拜访目的', ['建立联系', '了解需求', '方案沟通', '签约回款', '售后回访']),
      pictures,
    ],
  },
  {
    type: 7,
    code: 'visitorApply',
    name: '访客申请',
    picture: 'report/dengluxingxi',
    every: cycles.day,
    missedFrom: 'nobody',
    lines: [
      [0, '客户名称'],
      [2, '到访时间'],
    ],
    fields: [
      field('customerName', asks.text, '客户名称'),
      field('visitReason', asks.choice, '来访事由', ['商务洽谈', '参观考察', '面试', '设备维护', '其他']),
      field('arriveTime', asks.moment, '到访时间'),
      field('visitorCount', asks.figure, '来访人数'),
      field('mobile', asks.phone, '手机号'),
    ],
  },
  {
    type: 8,
    code: 'salesReport',
    name: '销售业绩',
    picture: 'report/xiaoshouqushi',
    every: cycles.day,
    missedFrom: 'chosen',
    lines: [
      [0, '今日销售(元)'],
      [1, '月累计销售'],
    ],
    fields: [
      field('daySales', asks.money, '今日销售(元)'),
      field('monthSales', asks.money, '月累计销售'),
      other,
      pictures,
    ],
  },
  {
    type: 9,
    code: 'performWeeklyReport',
    name: '演出周报',
    picture: 'report/yanchu',
    every: cycles.week,
    missedFrom: 'chosen',
    isSummedUp: true,
    lines: [],
    fields: [
      field('performName', asks.text, '演出名称'),
      field('rondaName', asks.text, '场次名称'),
      field('performTime', asks.moment, '演出时间'),
    ],
  },
  {
    type: 10,
    code: 'boxOfficeReport',
    name: '票房日报',
    picture: 'report/piaofang',
    every: cycles.day,
    dueNextDay: '10:00',
    missedFrom: 'chosen',
    isSummedUp: true,
    lines: [
      [0, '今日增加订单'],
      [1, '今日销售额'],
      [2, '今日总结'],
    ],
    fields: [
      field('newOrders', asks.figure, '今日增加订单'),
      field('daySales', asks.money, '今日销售额'),
      field('summary', asks.lines, '今日总结'),
    ],
  },
]
/**
 * 全部模板 takes place 0, so a name's place equals its type as long as the kinds are numbered from 1
 * without gaps: 周报 stands at 2.
 */
export const reportNames = ['全部模板', ...reportKinds.map(({ name }) => name)]
/**
 * `Number` lets a type that arrives as text match too: '5' finds 营业报告. An unknown type gives
 * undefined.
 */
export const reportKindOf = (type: number) => reportKinds.find(kind => kind.type === Number(type))
/**
 * Must stay the `type` of 演出周报 in `reportKinds`, since `reportLines` branches on it.
 */
export const performance = 9
/**
 * Likewise the `type` of 票房日报.
 */
export const boxOffice = 10

/** Only the last matter may stay empty; an empty one isn't sent. */
export const reportFields = (template: TemplateField[]): Field[] =>
  template.map(it =>
    fieldOf(it, {
      ...(it.code === 'otherMatter' ? { need: undefined, spare: true } : {}),
      // More may be given back on a day than was sold.
      ...(it.type === asks.money ? { isSigned: true } : {}),
      ...(it.type === asks.pictures ? { label: '', hint: `${it.name} 数量至多9个` } : {}),
    }),
  )
/**
 * Stands for the three fields of 演出周报 as a table of rows. Its key and those of its columns are the
 * names that `reportLines` reads from `performDetails`, so they have to change together.
 */
export const performanceRows: Field = {
  key: 'performDetails',
  label: '演出',
  kind: 'rows',
  heading: '明细',
  need: '汇报明细不能为空',
  adds: '添加明细',
  columns: [
    { key: 'performName', label: '演出名称', kind: 'text', hint: '请填写', need: '汇报明细不能为空', max: 100 },
    { key: 'rondaName', label: '场次名称', kind: 'text', hint: '请填写', need: '汇报明细不能为空', max: 100 },
    { key: 'performTime', label: '演出时间', kind: 'moment', need: '汇报明细不能为空' },
  ],
}
/** Of a form or of what was sent. */
export const reportRefusal = (fields: Field[], values: Values) => refusalOf(fields, values)

/**
 * What `reportLines` needs of a report; the other properties of one don't matter to it.
 */
export interface ReportCard {
  reportType: number
  reportDateInterval: string
  /**
   * In the order of the kind's fields, because values are looked up by index.
   */
  reportParams: Param[]
  /**
   * Read for the performance kind alone; when absent it counts as an empty list.
   */
  performDetails?: { performName: string; rondaName: string; performTime: string }[]
}
/**
 * Twelve or more digits are taken for a point in time and shown as day, hour and minute, in local
 * time. Other text, such as '2024-05-01 19:30', stays as it is.
 */
const momentText = (value: string) =>
  /^\d{12,}$/.test(value) ? `${formatDate(readShown(value))} ${readShown(value).toTimeString().slice(0, 5)}` : value
/** What a card says of a report. */
export const reportLines = ({
  reportType,
  reportDateInterval,
  reportParams,
  performDetails = [],
}: ReportCard): [label: string, value: string][] => {
  const kind = reportKindOf(reportType)
  // A kind that isn't in the table gives a card without lines, not an error.
  if (!kind) return []
  if (reportType === performance) {
    // The card shows the first row alone. Without rows the three labels stay, with empty values.
    const [first] = performDetails
    return [
      ['演出名称', first?.performName ?? ''],
      ['场次名称', first?.rondaName ?? ''],
      ['演出时间', first?.performTime ?? ''],
    ]
  }
  // For 拜访记录 the places 0 and 2 give the customer's name and the content of the visit, passing
  // over the way of visiting at 1.
  const lines = kind.lines.map(([at, label, unit = '']): [string, string] => {
    // The type comes from the table, not from the report, so the table decides how a value is
    // written.
    const { type } = kind.fields[at]
    // A value that is missing becomes empty text, and then no unit is put behind it.
    const value = reportParams[at]?.value ?? ''
    // A label set in `lines` goes first, then the name sent with the report, then the one in the
    // table. So 日报 shows the name it was sent with, and 自主汇报 its own label.
    return [
      label ?? reportParams[at]?.name ?? kind.fields[at].name,
      value &&
        (type === asks.money ? moneyText(value, unit) : `${type === asks.moment ? momentText(value) : value}${unit}`),
    ]
  })
  // The period goes on top, except for 票房日报, whose card has its three lines only.
  return reportType === boxOffice ? lines : [['汇报周期', reportDateInterval], ...lines]
}
