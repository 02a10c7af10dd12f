import { expect, test } from 'vitest'
import { applicationApi } from '~/model/api'
import { applications, fieldsOf } from '~/model/rules/applicationForms'
import { applicationOffice, boss, brand, head, planner, trip } from '~/tests/applicationOffice'

const { office, id, body, submit } = applicationOffice()

test('what no form of ours would send is refused, and nothing is stored', async () => {
  const count = async () => (await office().ask(brand, () => applicationApi.myApplication({ pageSize: 10 }))).data.total
  const before = await count()
  const upload = (fileName: string) =>
    office().office.files.attachments.add({
      fileName,
      key: fileName,
      contentType: '',
      size: 1,
      bizCode: '2',
      bizId: '',
      organizationId: null,
      userId: id(brand),
    }).id
  const good = body(12, trip, [head])
  for (const [sent, msg] of [
    [{ ...good, params: good.params.slice(1) }, '申请模板已变更，请核对后重新提交'],
    [body(12, { ...trip, reason: '' }, [head]), '出差事由不能为空'],
    [body(12, { ...trip, endDate: '2027-01-03 08:00:00' }, [head]), '开始时间必须小于结束时间'],
    [body(12, { ...trip, duration: 99 }, [head]), '出差时长填写有误'],
    [body(32, { costType: '1', applicationReason: 'a', costAmount: '1.234' }, [head]), '请输入正确的金额'],
    [body(32, { costType: '1', applicationReason: 'a', costAmount: '-1' }, [head]), '费用金额填写有误'],
    [body(12, trip, []), '审批人不能为空'],
    [body(12, trip, [head, head]), '审批人或抄送人重复'],
    [{ ...good, attchments: [{ annexId: 1 }] }, '附件不存在，请重新上传'],
    [{ ...good, attchments: Array.from({ length: 31 }, (_, at) => ({ annexId: at })) }, '最多上传30个文件'],
    [
      {
        ...good,
        params: Array.from({ length: 60 }, (_, at) => ({ code: `${at}`, value: '字'.repeat(4000), name: '' })),
      },
      '提交的内容过大，请精简或压缩后重试',
    ],
    [body(32, { costType: '9', applicationReason: 'a', costAmount: '1' }, [head]), '费用类型填写有误'],
    [
      body(31, { reimbursementType: '1', reimbursementReason: 'a', totaExpenselAmount: '1' }, [head], {
        reimbursementDetails: [{ expensType: 2 }],
      }),
      '报销明细不能为空',
    ],
    [
      body(
        36,
        { activityName: 'a', activityDescription: 'a', startDate: trip.startDate, endDate: trip.endDate },
        [head],
        { eventBudgetDetails: [{ budgetItemName: 'a', budgetCast: '3,5' }] },
      ),
      '请输入正确的金额',
    ],
    [
      body(29, { purpose: 'a' }, [head], {
        carAccessDetails: [
          { licensePlate: '沪A1', carOwner: '张', arriveDate: trip.endDate, leaveDate: trip.startDate },
        ],
      }),
      '离开时间不能早于到达时间',
    ],
    [
      body(24, { fileName: 'a', urgencyLevel: '1', fileFromCompany: 'a' }, [head], {
        attchments: [{ annexId: upload('合同.txt'), annexName: '合同.pdf' }],
      }),
      '暂不支持txt类型文件上传',
    ],
    [
      body(32, { costType: '1', applicationReason: 'a', costAmount: '1' }, [head], {
        attchments: [{ annexId: upload('票据.PNG') }, { annexId: upload('票据.exe') }],
      }),
      '暂不支持exe类型文件上传',
    ],
    [{ applicationType: 99, params: [], auditUser: [] }, '申请类型不存在'],
  ] as const)
    expect((await office().as(brand)('POST', 'application/submit', sent)).msg).toBe(msg)
  expect(await count()).toBe(before)
})

test('every kind can be filed as its form sends it', async () => {
  // Those of other features get as far as what they need of them.
  const needs: Record<number, string> = {
    21: '会议室不存在，请重新选择',
    22: '物品不存在',
    51: '管理员未设置可补卡功能',
  }
  for (const kind of applications) {
    const fields = fieldsOf(kind)
    // Nobody is on leave and on a trip at once.
    const day = `2027-01-${10 + (kind.type % 10)}`
    const value: Record<string, unknown> = {
      text: '甲',
      lines: '甲',
      digits: '3',
      money: '3',
      day: '2027-01-04',
      moment: `${day} 08:00:00`,
      endDate: `${day} 18:00:00`,
      computed: '9.0',
      phone: '13911112222',
      place: '苏州',
      part: '一号会议室',
      people: [{ name: '林晓雯' }],
    }
    const values = Object.fromEntries(
      fields.map(field => [
        field.key,
        field.kind === 'choice' ? field.options![0].code : (value[field.key] ?? value[field.kind]),
      ]),
    )
    const rows = [
      {
        name: '水',
        quantity: '2',
        licensePlate: '沪A12345',
        carOwner: '张',
        arriveDate: '2027-01-04 08:00:00',
        leaveDate: '2027-01-04 09:00:00',
        expensType: 1,
        expenseAmount: '3',
        expenseDescription: '票',
        itemName: '灯',
        modeSpecification: 'L',
        amount: '5',
        budgetItemName: '茶歇',
        budgetCast: '8',
      },
    ]
    const details = Object.fromEntries(
      ['itemDetails', 'carAccessDetails', 'reimbursementDetails', 'purchaseDetails', 'eventBudgetDetails'].map(key => [
        key,
        rows,
      ]),
    )
    expect((await submit(planner, kind.type, values, [boss], details)).msg, kind.name).toBe(
      needs[kind.type] ?? '提交成功',
    )
  }
})
