/*
 * Checks the lines that the cards of lists and notices show for applications. `sample` makes a raw
 * value for each field of a type, `paramsOf` turns these into params, and together with the items
 * in `details` they form a record for `linesOf` and `noticeLinesOf`, whose texts have to match a
 * table. A second test sets the total of a reimbursement against the sum of its items on both
 * cards.
 */
import { expect, test } from 'vitest'
import { applications, fieldsOf, linesOf, noticeLinesOf, noticeParamsOf } from './applicationForms'
import type { Field } from './formFields'
import { paramsOf } from './templateFields'

const sample = ({ kind, label, options }: Field): unknown => {
  // Raw values, so that the formatting shows: money "7" has to appear as 7.00元.
  const samples: Partial<Record<Field['kind'], unknown>> = {
    pictures: [],
    files: [],
    day: '2026-12-24',
    moment: '2026-12-24 09:30:00',
    people: [{ name: '某人' }],
    digits: '7',
    money: '7',
    computed: '9',
    phone: '13800000001',
  }
  // Choices take their second option, so they need at least two. Kinds without a sample take the
  // first two characters of their label, which tells in the expected text whose value it is, as in
  // "出差地点 出差".
  return kind === 'choice' ? options![1].code : (samples[kind] ?? label.slice(0, 2))
}
/**
 * Items lie beside the params on the record. Numbers are added up, 10 and 2 to 12, while a text
 * such as 两箱 can't be, so type 28 lists its quantities. The amounts of type 31 make 7.00, just
 * like the sampled total; otherwise its line would name both sums.
 */
const details: Record<number, object> = {
  22: {
    itemDetails: [
      { name: '水', quantity: 10 },
      { name: '纸', quantity: 2 },
    ],
  },
  28: {
    itemDetails: [
      { name: '水', quantity: '两箱' },
      { name: '纸', quantity: '3' },
    ],
  },
  29: { carAccessDetails: [{}] },
  31: { reimbursementDetails: [{ expenseAmount: '3' }, { expenseAmount: '4.00' }] },
  35: { purchaseDetails: [{ itemName: '灯' }] },
}

test('what the cards of lists and notices say of each kind', () => {
  const said = (lines: [string, string][]) => lines.map(line => line.join(' ')).join(' | ')
  // "=" stands for a notice that says the same as the list.
  const expected: [type: number, list: string, notice: string][] = [
    [
      11,
      '请假类型 事假 | 开始时间 2026-12-24 09:30 | 结束时间 2026-12-24 09:30',
      '请假类型 事假 | 开始时间 2026-12-24 09:30:00 | 结束时间 2026-12-24 09:30:00',
    ],
    [
      12,
      '出差事由 出差 | 出差地点 出差 | 开始时间 2026-12-24 09:30',
      '出差事由 出差 | 出差地点 出差 | 开始时间 2026-12-24 09:30:00',
    ],
    [
      13,
      '外出事由 外出 | 外出地点 外出 | 开始时间 2026-12-24 09:30',
      '外出事由 外出 | 外出地点 外出 | 开始时间 2026-12-24 09:30:00',
    ],
    [
      14,
      '加班事由 加班 | 开始时间 2026-12-24 09:30 | 结束时间 2026-12-24 09:30',
      '加班事由 加班 | 开始时间 2026-12-24 09:30:00 | 结束时间 2026-12-24 09:30:00',
    ],
    [21, '会议室名称 会议 | 预定日期 2026-12-24 | 预定时间 预定', '='],
    [22, '用途 用途 | 物品名称 水等2个物品 | 物品数量 12', '领取物品数量 12 | 用途 用途 | 申请时间 2026-12-23'],
    [
      23,
      '故障设备名称 故障 | 故障描述 故障 | 报修日期 2026-12-24 09:30',
      '故障设备名称 故障 | 故障描述 故障 | 报修日期 2026-12-24',
    ],
    [24, '文件名称 文件 | 紧急程度 紧急 | 来文单位 来文', '='],
    [25, '车辆类型 商务车 | 用车目的地 用车 | 用车时长 9小时', '='],
    [26, '文件名 文件 | 印章类型 合同章 | 文件份数 7份', '='],
    [
      28,
      '领取物品数量 两箱、3 | 用途 用途 | 申请时间 2026-12-23 17:08:26',
      '领取物品数量 两箱、3 | 用途 用途 | 申请时间 2026-12-23',
    ],
    [
      29,
      '申请车辆数量 1 | 用途 用途 | 申请时间 2026-12-23 17:08:26',
      '申请车辆数量 1 | 用途 用途 | 申请时间 2026-12-23',
    ],
    [31, '报销类型 交通费 | 报销事由 报销 | 费用总金额 7.00元', '='],
    [32, '费用类型 办公费 | 申请事由 申请 | 费用金额 7.00元', '='],
    [33, '付款事由 付款 | 付款金额 7.00元 | 付款方式 现金', '='],
    [34, '合同名称 合同 | 合同编号 合同 | 签约日期 2026-12-24', '='],
    [35, '申请事由 申请 | 期望交付日期 2026-12-24 | 物品名称 灯', '='],
    [
      36,
      '活动名称 活动 | 活动说明 活动 | 开始时间 2026-12-24 09:30',
      '活动名称 活动 | 活动说明 活动 | 开始时间 2026-12-24 09:30:00',
    ],
    [41, '姓名 姓名 | 性别 女 | 手机号 13800000001', '='],
    [
      42,
      '部门 某人 | 入职日期 2026-12-24 | 转正日期 2026-12-24',
      '部门 某人 | 入职时间 2026-12-24 | 转正时间 2026-12-24',
    ],
    [43, '调动类型 晋升 | 原部门 某人 | 原直属上级 某人', '='],
    [44, '部门 某人 | 离职日期 2026-12-24 | 离职原因 职业发展原因', '='],
    [45, '招聘部门 某人 | 申请人 某人 | 期望到岗日期 2026-12-24', '='],
    [46, '上月工作情况 上月 | 上月完成情况 上月 | 完成率 完成', '='],
    [
      51,
      '补卡原因 下班补卡 | 补卡时间 2026-12-24 09:30 | 补卡事由 补卡',
      '补卡类型 下班补卡 | 补卡时间 2026-12-24 | 补卡事由 补卡',
    ],
  ]
  // A type without a row, or in another order, fails here, so the search below finds each one.
  expect(applications.map(({ type }) => type)).toEqual(expected.map(([type]) => type))
  for (const [type, list, notice] of expected) {
    const kind = applications.find(it => it.type === type)!
    const fields = fieldsOf(kind)
    const params = paramsOf(fields, Object.fromEntries(fields.map(field => [field.key, sample(field)])))
    // The time has seconds, which shows where a card cuts it: for type 28 the list keeps them and
    // the notice has the day alone. Types without items add nothing.
    const record = { applicationType: type, createTime: '2026-12-23 17:08:26', params, ...details[type] }
    expect(said(linesOf(record))).toBe(list)
    expect(said(noticeLinesOf(kind.notice, noticeParamsOf(record)))).toBe(notice === '=' ? list : notice)
    // Shorter records of older templates are drawn all the same.
    expect(linesOf({ ...record, params: params.slice(0, 1) })).toHaveLength(3)
  }
})

test('a total that isn’t that of its items stands beside theirs', () => {
  // Values and codes are paired by position, so the total has to come third.
  const record = (total: string, ...amounts: string[]) => ({
    applicationType: 31,
    params: ['1', '出差', total].map((value, at) => ({
      code: ['reimbursementType', 'reimbursementReason', 'totaExpenselAmount'][at],
      value,
      name: '',
    })),
    reimbursementDetails: amounts.map(expenseAmount => ({ expenseAmount })),
  })
  // Takes the value of the third line, the total, from the list and from the notice.
  const said = (it: ReturnType<typeof record>) => [linesOf(it)[2][1], noticeLinesOf(19, noticeParamsOf(it))[2][1]]
  const other = '1,000.00元，明细合计900.30元'
  // 400.10 and 500.20 make 900.30, which differs from 1000, so both sums are named. "1,000" equals
  // "1000": separators have to be ignored in items as well as in the total, as the third case
  // shows.
  expect([
    said(record('1000', '400.10', '500.20')),
    said(record('1000', '1,000')),
    said(record('1,000', '900.30')),
  ]).toEqual([
    [other, other],
    ['1,000.00元', '1,000.00元'],
    [other, other],
  ])
})
