import type { OrganizationId, UserId } from '~/model/records/ids'
import { nowText } from '~/model/rules/dates'
import type { SectionName } from '~/model/rules/personnelFileFields'
import { isTried } from '~/server/demo/companiesAndPeople'
import { signature } from '~/server/demo/drawings'
import type { Past } from '~/server/core/demoPast'
import type { Office } from '../../core/office'
import { kind } from '../../core/data/records'
import { everybody } from './bulletins'

type Bulletin = [days: number, time: string, title: string, author: string, content: string]
const ofTheatre: Bulletin[] = [
  [
    -21,
    '10:30',
    '年度体检安排',
    '人力资源部',
    '今年体检在市中心医院体检中心进行，请按短信通知的日期空腹前往，当天上午按公假处理。体检报告两周后由本人领取。',
  ],
  [
    -9,
    '16:10',
    '关于启用新版安全检票流程的通知',
    '演出运营部',
    '自下周一起，海澜大剧院所有场次启用新版检票流程。请各班组提前四十五分钟到岗，检查闸机与手持设备，并在值班表上签字。',
  ],
  [
    -2,
    '11:05',
    '音乐会值班安排',
    '总经理办公室',
    '周年音乐会两场演出期间，请各部门按值班表安排人员，遇突发情况先联系当日值班经理。辛苦大家！',
  ],
]
const ofOthers: [company: string, manager: string, texts: Bulletin[]][] = [
  [
    '海澜文化集团',
    '顾怀瑾',
    [
      [
        -6,
        '15:20',
        '季度经营会材料报送',
        '总裁办',
        '请演艺、文旅两家公司在会前三天把经营数据和下季度计划发给总裁办，每家不超过十页。',
      ],
    ],
  ],
  [
    '海澜文旅有限公司',
    '邓丽华',
    [
      [
        -12,
        '09:40',
        '临水步道检修提示',
        '景区运营部',
        '东段临水步道更换护栏，施工期间请引导游客走林间小路，讲解路线同步调整。',
      ],
      [
        -3,
        '16:45',
        '灯光节期间班次安排',
        '总经理办公室',
        '灯光节期间闭园延后一小时，服务台和巡查按新班次到岗，晚班备有热饭。',
      ],
    ],
  ],
]

/** By what they do. */
const basicPay: [position: RegExp, amount: number][] = [
  [/总经理|董事长|总监/, 26_000],
  [/经理|主管|统筹/, 13_500],
  [/师|编导|监督/, 9600],
  [/./, 7400],
]
const money = (value: number) => value.toFixed(2)
const payOf = (position: string, userId: UserId) => {
  const basic = basicPay.find(([of]) => of.test(position))![1] + (userId % 6) * 150
  const merit = Math.round(basic * 0.18)
  const [pension, medical, unemployment, housing] = [0.08, 0.02, 0.005, 0.07].map(part => Math.round(basic * part))
  const taxed = basic + merit - pension - medical - unemployment - housing - 5000
  const tax = Math.max(0, Math.round(taxed * (taxed > 12_000 ? 0.1 : 0.03)))
  const held = pension + medical + unemployment + housing + tax
  return {
    basicSalary: money(basic),
    meritPay: money(merit),
    trafficSubsidy: '300.00',
    payableSalary: money(basic + merit + 300),
    withholdPension: money(pension),
    withholdMedical: money(medical),
    withholdUnemployment: money(unemployment),
    withholdHousingFund: money(housing),
    withholdIncome: money(tax),
    withholdSubtotal: money(held),
    leftAmount: money(basic + merit + 300 - held),
  }
}

/** Somebody's own file: what a form would have asked. */
const filesOf: Record<string, { person: object; post: object } & Partial<Record<SectionName, object[]>>> = {
  陈立远: {
    person: {
      gender: 1,
      birthday: '1976-05-18',
      nativePlace: '浙江省-绍兴市-越城区',
      nation: '汉族',
      maritalStatus: 1,
      politicalLandscape: 1,
      firstTimeWorking: '1998-07-01',
      warkAgeInterval: 5,
      domicileLocationType: 0,
      email: 'chenliyuan@hailan.example',
      currentResidence: '上海市静安区延平路 98 弄 12 号 602 室',
    },
    post: { code: 'HL0001', post: '总经理', levels: 'M5', seatCode: '2F-A01', telephone: '021-5550-8001' },
    Idcard: [{ openingBank: '中国工商银行上海静安支行', bankCardNumber: '6222000000000001234' }],
    education: [
      {
        educationalBackground: '本科',
        graduationInstitution: '上海戏剧学院',
        enrollmentDate: '1994-09-01',
        graduationDate: '1998-06-30',
        major: '艺术管理',
        degree: '文学学士',
      },
    ],
    work: [
      {
        formerCompanyName: '东城剧院',
        formerDepartmentName: '演出部',
        formerCompanyPosition: '演出部主任',
        startDate: '2009-03-01',
        endDate: '2023-02-20',
        jobDescription: '负责年度演出季的策划、签约与执行，每年约一百二十场。',
      },
      {
        formerCompanyName: '江南话剧团',
        formerDepartmentName: '舞台监督组',
        formerCompanyPosition: '舞台监督',
        startDate: '1998-07-01',
        endDate: '2009-02-15',
        jobDescription: '跟随剧团巡演，负责装台、走台和现场调度。',
      },
    ],
    emergencyContact: [
      {
        contactName: '沈慧',
        contactRelationship: '妻子',
        contactMobile: '13800138011',
        contactAddress: '上海市静安区延平路 98 弄 12 号 602 室',
      },
    ],
    family: [
      {
        memberName: '陈思齐',
        memberRelationships: '女儿',
        memberMobile: '13800138012',
        memberAddress: '上海市静安区延平路 98 弄 12 号 602 室',
      },
    ],
  },
  周子昂: {
    person: { gender: 1, birthday: '1993-11-02', nation: '汉族', firstTimeWorking: '2016-07-01', warkAgeInterval: 5 },
    post: { code: 'HL0017', post: '舞台监督', levels: 'P4' },
    education: [
      {
        educationalBackground: '本科',
        graduationInstitution: '中央戏剧学院',
        enrollmentDate: '2012-09-01',
        graduationDate: '2016-06-30',
        major: '舞台灯光设计',
        degree: '文学学士',
      },
    ],
    emergencyContact: [
      {
        contactName: '周建平',
        contactRelationship: '父亲',
        contactMobile: '13800138031',
        contactAddress: '江苏省苏州市姑苏区平江路 41 号',
      },
    ],
  },
}

/** Bulletins, pay by post, leave that everybody is granted, and files that are filled in. */
export const furnishStaff = (
  office: Office,
  { step, workday }: Past,
  { bulletins, readings }: ReturnType<typeof import('./bulletins').serveBulletins>,
) => {
  const { staff, store, notices, files } = office
  const [organizationId, park, holding] = ['海澜演艺有限公司', '海澜文旅有限公司', '海澜文化集团'].map(
    name => staff.organizations.first({ name })!.id,
  )
  const [boss, head] = ['陈立远', '林晓雯'].map(name => staff.accounts.first({ name })!)

  const publish = (
    organizationId: OrganizationId,
    userId: UserId,
    [days, time, title, authorName, content]: Bulletin,
  ) => {
    const people = staff.people(organizationId)
    const readers = people.map(({ userId }) => userId)
    // Visitors open it themselves.
    const others = people.filter(({ account }) => !isTried(account)).map(({ userId }) => userId)
    const bulletin = step(`${workday(days)} ${time}`, () => {
      const { id } = bulletins.add({
        organizationId,
        userId,
        title,
        authorName,
        content,
        createTime: nowText(),
        attachments: [],
        visible: [everybody],
      })
      notices.send(readers, {
        typeCode: 'BULLETIN',
        name: title,
        asks: false,
        linkId: id,
        organizationId,
        params: { title, content, authorName, createTime: Date.now() },
      })
      return id
    })
    step(`${workday(days)} 17:30`, () => {
      readings.read(bulletin(), Math.min(others.length, 16 - days))
      for (const userId of others.slice(0, 8 - days)) readings.like(userId, bulletin())
    })
  }
  for (const bulletin of ofTheatre) publish(organizationId, boss.id, bulletin)
  for (const [name, manager, texts] of ofOthers)
    for (const bulletin of texts)
      publish(staff.organizations.first({ name })!.id, staff.accounts.first({ name: manager })!.id, bulletin)

  const drafts = kind<object>(store, 'wages draft', ['organizationId userId'])
  const slips = kind<Record<string, unknown>>(store, 'payslip', ['userId', 'organizationId title'])
  const payday = workday(-8)
  const title = `${Number(payday.slice(5, 7)) - 1 || 12}月工资条`
  const pay = (organizationId: OrganizationId, by: UserId) => {
    // Of two the figures are still to come.
    const paid = staff.people(organizationId).filter((_, at) => at !== 8 && at !== 9)
    const written = step(`${workday(-9)} 15:20`, () =>
      paid.map(({ userId, position = '' }) => {
        const amounts = payOf(position, userId)
        return drafts.add({ userId, organizationId, amounts, by }).id
      }),
    )
    const sent = step(`${payday} 10:02`, () =>
      paid.map(({ userId, account, departmentId, position = '' }, at) => {
        const { id } = slips.add({
          userId,
          organizationId,
          amounts: payOf(position, userId),
          by,
          title,
          releaseTime: nowText(),
          userName: account.name,
          departmentName: staff.departments.get(departmentId)?.name ?? '',
        })
        drafts.change(written()[at], { released: { slip: id } })
        notices.send([userId], {
          typeCode: 'STAFFASSISTANT',
          name: title,
          asks: true,
          linkId: id,
          organizationId,
          params: { title, name: account.name, status: 0, createTime: Date.now() },
        })
        return id
      }),
    )
    for (const [at, { userId, account }] of paid.entries())
      if (!isTried(account))
        step(`${workday(-7)} ${9 + (at % 8)}:${12 + at}`, async () => {
          const about = { fileName: 'sign.jpg', bizCode: 'sign', bizId: '', organizationId, userId, secret: true }
          const { id } = await files.bring(await signature(userId), about)
          slips.change(sent()[at], { signature: id })
          notices.settle(sent()[at])
        })
  }
  pay(organizationId, head.id)
  pay(park, staff.accounts.first({ name: '邓丽华' })!.id)
  const chairman = staff.accounts.first({ name: '顾怀瑾' })!.id
  pay(holding, chairman)
  // To the companies he comes for meetings: they pay the way.
  const fare = { trafficSubsidy: '300.00', payableSalary: '300.00', leftAmount: '300.00' }
  step(`${workday(-9)} 16:10`, () => {
    for (const company of [organizationId, park])
      drafts.add({ userId: chairman, organizationId: company, amounts: fare, by: chairman })
  })

  const quotas = kind<object>(store, 'leave quota', ['organizationId year', 'userId organizationId year'])
  const [annual, inLieu] = [0, 3]
  step(`${workday(-40)} 14:12`, () => {
    const year = Number(workday(-40).slice(0, 4))
    for (const { id: organizationId } of staff.organizations.find())
      for (const [at, { userId }] of staff.people(organizationId).entries())
        for (const [leaveType, duration] of [
          [annual, at % 4 ? 5 : 10],
          [inLieu, 2 + (at % 3)],
        ])
          quotas.add({ userId, organizationId, year, leaveType, isLimit: 1, leaveUnit: 1, duration })
  })

  const employments = kind<object>(store, 'employment', ['userId organizationId'])
  for (const [at, [name, { person, post, ...sections }]] of Object.entries(filesOf).entries())
    step(`${workday(-35)} ${10 + at}:14`, () => {
      const userId = staff.accounts.first({ name })!.id
      staff.changeFile(userId, { ...person })
      employments.add({ userId, organizationId, ...post })
      for (const [section, entries] of Object.entries(sections))
        for (const entry of entries) kind<object>(store, `staff ${section}`, ['userId']).add({ ...entry, userId })
    })
}
