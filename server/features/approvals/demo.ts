import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import type { OrganizationId } from '~/model/records/ids'
import * as types from '~/model/rules/applicationTypes'
import { dayAfter } from '~/model/rules/dayMinutes'
import { nowText } from '~/model/rules/dates'
import { passed, rejected } from '~/model/rules/decisionStates'
import { paramsOf } from '~/model/rules/templateFields'
import type { Values } from '~/model/rules/formFields'
import type { Past } from '~/server/core/demoPast'
import { absences, firstDayOf } from '~/server/demo/shiftsAndAbsences'
import type { Application } from '../../core/decisions/applicationEffects'
import type { Office } from '../../core/office'
import type { Applications } from './applicationChains'

/** Applications in every state, as a theatre company has them. */
export const furnishApplications = ({ staff }: Office, { step, day, workday }: Past, chain: Applications) => {
  const person = (name: string) => staff.accounts.first({ name })!
  const [boss, head, tech, brand, planner] = ['陈立远', '林晓雯', '周子昂', '何雨桐', '宋嘉宁'].map(person)
  const [manager, seller] = ['郑浩然', '曹雪晴'].map(person)
  const organizationId = staff.organizations.first({ name: '海澜演艺有限公司' })!.id

  const file = (
    when: string,
    who: typeof boss,
    type: number,
    values: Values,
    approvers: (typeof boss)[],
    more: Partial<Application> & { organizationId?: OrganizationId } = {},
    copies: (typeof boss)[] = [],
  ) =>
    step(when, () => {
      const kind = kindOf(type)!
      return chain.file(
        {
          name: kind.name,
          code: chain.nextCode(),
          applicationType: type,
          jobCategory: kind.category,
          projectId: 1,
          createTime: nowText(),
          params: paramsOf(fieldsOf(kind), values),
          attachments: [],
          organizationId,
          ...more,
          userId: who.id,
        },
        { approvers, copies },
      ).id
    })
  const said = (
    when: string,
    id: () => number,
    who: typeof boss,
    answer: typeof passed | typeof rejected,
    auditOpinion = '',
  ) => step(when, () => void chain.decide(who.id, id(), answer, { auditOpinion }))

  const expenses = {
    reimbursementDetails: [
      {
        expensType: 2,
        occurrenceDate: dayAfter(workday(-7), -2),
        expenseAmount: '438.00',
        expenseDescription: '上海虹桥至杭州东，二等座往返',
      },
      {
        expensType: 4,
        occurrenceDate: workday(-7),
        expenseAmount: '876.00',
        expenseDescription: '交流会期间两晚，会务组协议酒店',
      },
    ],
  }
  const travel = file(
    `${workday(-5)} 10:26`,
    planner,
    types.reimbursement,
    { reimbursementType: '1', reimbursementReason: '赴杭州参加剧院联盟演出交流会', totaExpenselAmount: '1314' },
    [head, boss],
    expenses,
    [brand],
  )
  said(`${workday(-5)} 15:42`, travel, head, passed, '行程已核对，票据齐全。')

  // Past leave, trips and outings: the statistics of attendance have something to tell.
  for (const [at, absence] of absences.entries()) {
    const { name, type, days, from, to, duration, values } = absence
    const [who, asked] = [person(name), name === head.name ? boss : head]
    const startDate = `${firstDayOf(absence, workday)} ${from}:00`
    const paper = file(
      `${workday(days - 3)} ${10 + (at % 3)}:${17 + at * 6}`,
      who,
      type,
      { startDate, endDate: `${workday(days)} ${to}:00`, duration, ...values },
      [asked],
    )
    said(`${workday(days - 3)} ${14 + (at % 4)}:${12 + at * 7}`, paper, asked, passed)
  }

  const trip = file(
    `${workday(-3)} 09:48`,
    tech,
    types.trip,
    {
      location: '苏州大剧院',
      startDate: `${workday(2)} 08:00:00`,
      endDate: `${workday(2)} 20:30:00`,
      duration: 12.5,
      reason: '勘查舞台吊杆与电力条件',
    },
    [head],
  )
  said(`${workday(-3)} 11:05`, trip, head, passed)
  const car = file(
    `${workday(-2)} 10:11`,
    tech,
    types.car,
    {
      reason: '运送灯光设备',
      startDate: `${workday(1)} 13:00:00`,
      endDate: `${workday(1)} 19:00:00`,
      userCarDuration: 6,
      userCarDestination: '浦东国际机场 T2 航站楼',
      carType: '4',
    },
    [boss],
  )
  said(`${workday(-2)} 13:37`, car, boss, rejected, '当天车辆已排满，请改为次日。')
  const tea = file(
    `${workday(-2)} 14:20`,
    brand,
    types.expense,
    { costType: '3', applicationReason: '媒体见面会茶歇', costAmount: '2600' },
    [boss],
  )
  step(`${workday(-2)} 14:52`, () => void chain.withdraw(brand.id, tea()))
  const banquet = file(
    `${workday(-2)} 15:08`,
    boss,
    types.expense,
    { costType: '3', applicationReason: '江畔交响乐团来访工作餐，八人', costAmount: '1280' },
    [head],
  )
  said(`${workday(-2)} 16:25`, banquet, head, passed, '标准之内，发票抬头请写演艺公司。')
  const hall = file(
    `${workday(-2)} 16:40`,
    manager,
    types.overtime,
    {
      reason: '音乐会首次合成，陪乐团走台',
      startDate: `${workday(-2)} 19:00:00`,
      endDate: `${workday(-2)} 22:00:00`,
      duration: 3,
    },
    [head],
    {},
    [boss],
  )
  said(`${workday(-2)} 17:02`, hall, head, passed, '辛苦了，结束后早点回家。')

  const newcomer = person("Sean O'Neill")
  const [lights, channels, singing] = ['灯光班', '渠道组', '艺术教育部'].map(name => {
    const { id } = staff.departments.first({ organizationId, name })!
    return [{ id, name }]
  })
  file(
    `${workday(-2)} 14:41`,
    person('唐一鸣'),
    types.entry,
    {
      employeeName: '贺子墨',
      gender: '1',
      mobile: '13800138077',
      employeeType: '1',
      department: lights,
      directSuperior: [{ id: tech.id, name: tech.name }],
      position: '灯光师',
      joinDate: workday(10),
    },
    [head],
  )
  file(
    `${workday(-2)} 15:33`,
    newcomer,
    types.regular,
    {
      department: singing,
      joinDate: day(-84),
      toRegularWorker: workday(6),
      summary: '带完两期声乐班，学员汇报演出顺利；中文备课还在进步，谢谢大家的耐心。',
    },
    [head],
  )
  file(
    `${workday(-1)} 09:11`,
    person('丁晨曦'),
    types.departure,
    {
      department: channels,
      leaveOfficeDate: workday(21),
      leaveOfficeReason: '1',
      handover: '渠道名单和报价表已整理给吕志远，手上三家旅行社这周一起拜访一遍。',
    },
    [head, boss],
  )
  file(
    `${workday(-1)} 09:34`,
    brand,
    types.seal,
    { reason: '校园巡演合作协议', fileName: '剧院合作协议', SealType: '2', FileCount: '3' },
    [head, boss],
  )
  file(
    `${workday(-1)} 09:52`,
    tech,
    types.repair,
    { faultyEquipmentName: '二号升降台', faultyReason: '下降到底时有异响', repairDate: `${workday(-1)} 09:20:00` },
    [boss],
  )
  file(
    `${workday(-1)} 14:16`,
    planner,
    types.purchase,
    { applicationReason: '排练厅地胶更换', hopeReciveDate: workday(14) },
    [boss],
    {
      purchaseDetails: [
        { itemName: '舞蹈地胶', modeSpecification: '2m×10m 灰色', quantity: '6', amount: '10800.00', remark: '' },
      ],
    },
  )
  file(
    `${workday(-1)} 16:03`,
    seller,
    types.payment,
    { payReason: '票务系统短信服务费（季度）', payAmount: '3600', payType: '1', payee: '云信数据服务有限公司' },
    [boss],
  )
  const [holding, park] = ['海澜文化集团', '海澜文旅有限公司'].map(name => ({
    organizationId: staff.organizations.first({ name })!.id,
  }))
  const [chairman, assistant, finances] = ['顾怀瑾', '沈佩兰', '罗振华'].map(person)
  const [parkBoss, parkHead, builder] = ['邓丽华', '梁宏伟', '段誉铭'].map(person)
  const dinner = file(
    `${workday(-4)} 10:52`,
    finances,
    types.expense,
    { costType: '3', applicationReason: '审计进场工作餐，六人', costAmount: '720' },
    [chairman],
    holding,
  )
  said(`${workday(-4)} 14:06`, dinner, chairman, passed)
  file(
    `${workday(-1)} 10:36`,
    assistant,
    types.seal,
    { reason: '董事会决议归档', fileName: '季度董事会决议', SealType: '1', FileCount: '2' },
    [chairman],
    holding,
  )
  file(
    `${workday(-1)} 15:20`,
    person('江映月'),
    types.purchase,
    { applicationReason: '灯光节补充雨具', hopeReciveDate: workday(5) },
    [parkBoss],
    {
      ...park,
      purchaseDetails: [
        { itemName: '一次性雨衣', modeSpecification: '成人款，加厚', quantity: '500', amount: '2450.00', remark: '' },
      ],
    },
  )
  const rails = file(
    `${workday(-3)} 14:25`,
    builder,
    types.expense,
    { costType: '3', applicationReason: '湖心舞台搭建现场餐饮', costAmount: '960' },
    [parkHead],
    park,
    [planner],
  )
  said(`${workday(-3)} 16:18`, rails, parkHead, passed)
  const visit = file(
    `${workday(-4)} 16:33`,
    planner,
    types.outing,
    {
      startDate: `${workday(-2)} 17:00:00`,
      endDate: `${workday(-2)} 20:00:00`,
      duration: 3,
      location: '海澜湖景区',
      description: '到湖心舞台走台',
    },
    [parkHead],
    park,
  )
  said(`${workday(-3)} 09:27`, visit, parkHead, passed)
}
