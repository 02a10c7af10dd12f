import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { formatDate } from '~/model/rules/dates'
import { passed, rejected } from '~/model/rules/decisionStates'
import { paramsOf } from '~/model/rules/templateFields'
import type { Values } from '~/model/rules/formFields'
import type { Application } from '../../core/decisions/applicationEffects'
import type { Office } from '../../core/office'

import type { Applications } from './applicationChains'

/** Applications in every state, as a theatre company has them. */
export const furnishApplications = ({ staff }: Office, chain: Applications) => {
  const person = (name: string) => staff.accounts.first({ name })!
  const [boss, head, tech, brand, planner] = ['陈立远', '林晓雯', '周子昂', '何雨桐', '宋嘉宁'].map(person)
  const organizationId = staff.organizations.first({ name: '海澜演艺有限公司' })!.id
  const day = (days: number) => formatDate(new Date(Date.now() + days * 86_400_000))

  const file = (
    who: typeof boss,
    type: number,
    days: number,
    values: Values,
    approvers: (typeof boss)[],
    more: Partial<Application> = {},
    copies: (typeof boss)[] = [],
  ) => {
    const kind = kindOf(type)!
    const date = day(days)
    return chain.file(
      {
        name: kind.name,
        code: `${date.replaceAll('-', '')}${String(type).padStart(4, '0')}`,
        applicationType: type,
        jobCategory: kind.category,
        projectId: 1,
        createTime: `${date} ${9 + (type % 8)}:${String((type * 7) % 60).padStart(2, '0')}:26`.replace(
          / (\d):/,
          ' 0$1:',
        ),
        params: paramsOf(fieldsOf(kind), values),
        attachments: [],
        ...more,
        userId: who.id,
        organizationId,
      },
      { approvers, copies },
    ).id
  }
  const said = (id: number, who: typeof boss, answer: typeof passed | typeof rejected, auditOpinion = '') =>
    chain.decide(who.id, id, answer, { auditOpinion })

  const expenses = {
    reimbursementDetails: [
      {
        expensType: 2,
        occurrenceDate: day(-6),
        expenseAmount: '438.00',
        expenseDescription: '上海虹桥至杭州东，二等座往返',
      },
      {
        expensType: 4,
        occurrenceDate: day(-5),
        expenseAmount: '876.00',
        expenseDescription: '交流会期间两晚，会务组协议酒店',
      },
    ],
  }
  const travel = file(
    planner,
    31,
    -4,
    { reimbursementType: '1', reimbursementReason: '赴杭州参加剧院联盟春季演出交流会', totaExpenselAmount: '1314' },
    [head, boss],
    expenses,
    [brand],
  )
  said(travel, head, passed, '行程已核对，票据齐全。')

  // Past leave, trips and outings: the statistics of attendance have something to tell.
  const designer = person('钱诗涵')
  const away: [typeof boss, number, number, string, string, number, Values][] = [
    [brand, 11, -20, '09:00', '18:00', 8, { leaveType: '1', reason: '年假' }],
    [designer, 11, -9, '13:00', '18:00', 5, { leaveType: '3', reason: '复查' }],
    [planner, 12, -16, '08:00', '20:00', 9, { location: '南京大剧院', reason: '巡演对接' }],
    [brand, 13, -6, '10:00', '16:00', 6, { location: '上海展览中心', description: '看场地' }],
    [designer, 11, -34, '09:00', '18:00', 8, { leaveType: '2', reason: '搬家' }],
  ]
  for (const [who, type, days, from, to, duration, values] of away)
    said(
      file(
        who,
        type,
        days - 2,
        { startDate: `${day(days)} ${from}:00`, endDate: `${day(days)} ${to}:00`, duration, ...values },
        [head],
      ),
      head,
      passed,
    )

  const trip = file(
    tech,
    12,
    -3,
    {
      location: '苏州大剧院',
      startDate: `${day(2)} 08:00:00`,
      endDate: `${day(2)} 20:30:00`,
      duration: 12.5,
      reason: '勘查舞台吊杆与电力条件',
    },
    [head],
  )
  said(trip, head, passed)
  const car = file(
    tech,
    25,
    -2,
    {
      reason: '运送灯光设备',
      startDate: `${day(1)} 13:00:00`,
      endDate: `${day(1)} 19:00:00`,
      userCarDuration: 6,
      userCarDestination: '浦东国际机场 T2 航站楼',
      carType: '4',
    },
    [boss],
  )
  said(car, boss, rejected, '当天车辆已排满，请改为次日。')
  chain.withdraw(
    brand.id,
    file(brand, 32, -2, { costType: '3', applicationReason: '媒体见面会茶歇', costAmount: '2600' }, [boss]),
  )
  file(brand, 26, -1, { reason: '春季巡演合作协议', fileName: '剧院合作协议', SealType: '2', FileCount: '3' }, [
    head,
    boss,
  ])
  file(
    tech,
    23,
    -1,
    { faultyEquipmentName: '二号升降台', faultyReason: '下降到底时有异响', repairDate: `${day(-1)} 09:20:00` },
    [boss],
  )
  file(planner, 35, -1, { applicationReason: '排练厅地胶更换', hopeReciveDate: day(20) }, [boss], {
    purchaseDetails: [
      { itemName: '舞蹈地胶', modeSpecification: '2m×10m 灰色', quantity: '6', amount: '10800.00', remark: '' },
    ],
  })
}
