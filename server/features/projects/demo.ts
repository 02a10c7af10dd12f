import type { UserId } from '~/model/records/ids'
import { dayAfter } from '~/model/rules/dayMinutes'
import { getFormattedDate, nowText, readMoment } from '~/model/rules/dates'
import { passed } from '~/model/rules/decisionStates'
import { roles, states } from '~/model/rules/projectOptions'
import { paper, uploads } from '~/server/demo/papers'
import { seasonBegins, showsOn } from '~/server/demo/shows'
import type { Past } from '~/server/core/demoPast'
import type { Office } from '../../core/office'
import { nextId } from '../../core/data/records'
import type { serveArchives } from './archives'
import type { serveContracts } from './contracts'
import type { serveFinance } from './finance'
import type { serveLogs } from './dailyLogs'
import type { serveMembers } from './members'
import type { serveProgress } from './progress'
import type { serveRisks } from './risks'
import type { Projects } from './storedProjects'

interface Kinds {
  progress: ReturnType<typeof serveProgress>
  members: ReturnType<typeof serveMembers>
  archives: ReturnType<typeof serveArchives>
  contracts: ReturnType<typeof serveContracts>
  finance: ReturnType<typeof serveFinance>
  risks: ReturnType<typeof serveRisks>['risks']
  logs: ReturnType<typeof serveLogs>
}

/** `filed`: so many working days ago. */
const plans: [
  name: string,
  type: number,
  state: number,
  filed: number,
  from: number,
  to: number,
  description: string,
  isPassed?: boolean,
][] = [
  ['票务系统升级', 4, 4, 150, -200, -20, '选座、会员与分销三个模块换新。', true],
  ['老仓库外立面更新', 5, 3, 115, -150, 30, '因规划调整不再进行。', true],
  ['海风艺术节', 3, 2, 72, -90, 120, '与文旅部门共办的户外艺术节，等待场地批复。', true],
  ['驻场演出季', 1, 1, 45, -48, 90, '每周五场：音乐会、戏曲和亲子场。', true],
  ['周年音乐会', 1, 1, 37, -40, 50, '两场周年音乐会的策划、排演与执行，含直播转播。', true],
  ['小剧场灯光改造', 2, 0, 8, 10, 80, '更换小剧场面光与侧光，重做回路与控制台。', true],
  ['校园巡演', 1, 0, 1, 60, 140, '八所学校、十二场演出的巡演计划。'],
]
const papers: [name: string, type: number, title: string, text: string[]][] = [
  [
    '周年音乐会立项书.pdf',
    1,
    '周年音乐会立项书',
    [
      '一、项目：周年音乐会两场，大剧场，八百二十座，同步直播。',
      '二、目的：做成剧院每年的固定节目，带动年卡销售。',
      '三、主创：江畔交响乐团，指挥一人，独唱两人，合唱三十二人。',
      '四、预算：八十七万元，其中演出费六十八万元；票房目标一百一十万元。',
      '五、进度：立项后两周定曲目，一个月内开票，演出前一周装台。',
    ],
  ],
  [
    '舞台平面说明.pdf',
    3,
    '舞台平面说明',
    [
      '一、台口宽十六米，深十四米，乐队坐席七十二个，指挥台居中。',
      '二、弦乐在前，木管第三排，铜管与打击乐升高四十厘米。',
      '三、合唱站台三层，设在天幕前一米，左右留出逃生通道。',
      '四、钢琴在下场口候场，中场休息时由四人推至台前。',
      '五、反声板吊挂三块，离地九米，装台第一天完成。',
    ],
  ],
]
const contractText = [
  '甲方：海澜演艺有限公司　乙方：江畔交响乐团',
  '一、乙方为甲方演出周年音乐会两场，并参加一次公开彩排；曲目以双方确认的节目单为准。',
  '二、演出费共计人民币六十八万元（680000.00 元），含差旅、食宿与乐器运输。',
  '三、签约后七日内付百分之三十，演出结束后十日内付清；乙方开具增值税发票。',
  '四、甲方提供场地、灯光、音响和化妆间，并可将演出用于直播一次。',
  '五、一方无故取消演出的，按演出费的百分之二十赔偿对方。本合同一式两份，签字盖章后生效。',
]

const evenings = ['董婉清', '冯海燕']
const remarks = [
  '演出顺利，谢幕两次，散场后复位灯杆和话筒。',
  '观众反响好，开场前迟到的观众分两批入场。',
  '演出正常，二楼追光更换灯泡一只。',
]

/** A project in each state, the running one with all that belongs to it. */
export const furnishProjects = (
  office: Office,
  { step, now, day, workday, isFree, shiftOn }: Past,
  projects: Projects,
  { progress, members, archives, contracts, finance, risks, logs }: Kinds,
) => {
  const { staff, store, files } = office
  const organizationId = staff.organizations.first({ name: '海澜演艺有限公司' })!.id
  const somebody = (name: string, id: number) => ({ id, userId: staff.accounts.first({ name })!.id, organizationId })
  const [boss, tech, brand, stage, money] = ['陈立远', '周子昂', '何雨桐', '宋嘉宁', '曹雪晴']
  const department = (name: string) => staff.departments.first({ organizationId, name })!.id
  const authors = [brand, tech, tech, stage, stage, tech, stage]
  const leader = somebody(boss, 1).userId
  const by = (name: string) => ({ user: staff.accounts.first({ name })!, here: () => organizationId })

  const made = plans.map(([name, projectType, state, filed, from, to, description, isPassed], at) => {
    const id = step(`${workday(-filed)} 1${at % 2}:${14 + at * 6}`, () => {
      const leaders = [somebody(boss, 1)]
      return projects.chain.file(
        {
          name,
          projectType,
          state,
          description,
          leaders,
          userId: somebody(authors[at], 0).userId,
          organizationId,
          ...(projectType === 1 ? { businessType: 1 } : {}),
          managers: [
            { ...somebody(tech, 2), managerType: roles.manager },
            ...[roles.progress, roles.members, roles.archives, roles.finance, roles.contract].map(
              (managerType, at) => ({ ...somebody([stage, brand, stage, money, stage][at], at + 3), managerType }),
            ),
          ],
          departmentId: department(projectType === 2 ? '工程设备部' : '演出运营部'),
          applicationDate: workday(-filed),
          startDate: day(from),
          endDate: day(to),
          attachments: [],
          createTime: nowText(),
        },
        projects.approvers({ leaders }),
      ).id
    })
    if (isPassed)
      step(
        `${workday(-filed)} 16:${10 + at * 5}`,
        () => void projects.chain.decide(leader, id(), passed, { auditOpinion: '同意立项' }),
      )
    return id
  })
  // The second company's, of which its people speak in their chats.
  const park = staff.organizations.first({ name: '海澜文旅有限公司' })!.id
  const atLake = (name: string, id: number) => ({ ...somebody(name, id), organizationId: park })
  const festival = step(`${workday(-44)} 10:35`, () => {
    const leaders = [atLake('邓丽华', 1)]
    return projects.chain.file(
      {
        name: '海澜湖灯光节',
        projectType: 3,
        state: states.running,
        description: '湖心舞台、环湖灯光与夜游，演艺公司出一台节目。',
        leaders,
        userId: atLake('段誉铭', 0).userId,
        organizationId: park,
        managers: Object.values(roles).map((managerType, at) => ({
          ...atLake(at % 2 ? '侯佳怡' : '段誉铭', at + 2),
          managerType,
        })),
        departmentId: staff.departments.first({ organizationId: park, name: '项目管理部' })!.id,
        applicationDate: workday(-44),
        startDate: day(-60),
        endDate: day(25),
        attachments: [],
        createTime: nowText(),
      },
      projects.approvers({ leaders }),
    ).id
  })
  step(`${workday(-44)} 15:20`, () => {
    projects.chain.decide(atLake('邓丽华', 1).userId, festival(), passed, { auditOpinion: '同意立项' })
  })
  const [season, running] = ['驻场演出季', '周年音乐会'].map(
    wanted => made[plans.findIndex(([name]) => name === wanted)],
  )

  /** Filed in the morning, agreed to in the afternoon. */
  const agreed = (
    days: number,
    file: () => { id: number } | Promise<{ id: number }>,
    chain: { decide(userId: UserId, id: number, answer: typeof passed, more?: { auditOpinion: string }): unknown },
    auditOpinion?: string,
  ) => {
    const id = step(`${workday(-days)} 10:${10 + days}`, async () => (await file()).id)
    step(`${workday(-days)} 15:${12 + days}`, () => {
      chain.decide(leader, id(), passed, auditOpinion ? { auditOpinion } : undefined)
    })
    return id
  }
  const upload = async (title: string, fileName: string, text: string[]) => {
    const file = await uploads(office, organizationId)(somebody(stage, 0).userId, fileName, paper(title, text))
    const { id, contentType, size } = file
    return { id, url: files.address(file), name: fileName, fileName, contentType, size }
  }

  const steps: [name: string, progress: number, from: number, to: number, status: number, what: string][] = [
    ['策划立项', 10, -40, -25, 2, '确定曲目、主创与预算。'],
    ['排练与制作', 55, -24, 5, 1, '乐团排练、舞美制作和票务预售。'],
    ['装台与彩排', 80, 6, 15, 0, '灯光音响进场，两次带妆彩排。'],
    ['演出与收尾', 100, 16, 50, 0, '两场演出、撤场与结算。'],
  ]
  const baseline = agreed(
    27,
    () =>
      progress.baselines.file(by(stage), running(), {
        stages: steps.map(([name, projectStage, from, to, status, description], at) => ({
          id: nextId(store),
          title: `进度基准${at + 1}`,
          name,
          orderNumber: at + 1,
          projectStage,
          description,
          startDate: day(from),
          endDate: day(to),
          isMilestone: at % 2,
          status,
        })),
      }),
    progress.baselines.chain,
    '安排合理',
  )
  const stages = () => progress.baselines.records.get(baseline())!.stages

  const group = (name: string, duty: string, ...people: string[]) => ({
    id: nextId(store),
    name,
    duty,
    leader: somebody(people[0], nextId(store)),
    members: people.map(person => somebody(person, nextId(store))),
  })
  agreed(
    28,
    () => members.file(by(brand), season(), { groups: [group('演出组', '灯光、音响与日报', tech, ...evenings)] }),
    members.chain,
  )
  agreed(
    26,
    () =>
      members.file(by(brand), running(), {
        groups: [
          group('舞台组', '灯光、音响与装台', tech, stage, ...evenings),
          group('宣传组', '海报、售票与媒体', brand),
        ],
      }),
    members.chain,
  )
  const reader = { id: somebody(brand, 0).userId, organizationId }
  agreed(
    25,
    async () => {
      const documents = []
      for (const [name, type, title, text] of papers)
        documents.push({ ...(await upload(title, name, text)), type, rowId: nextId(store) })
      return archives.file(
        by(stage),
        running(),
        { description: '立项与舞台资料', documents, readers: [reader] },
        { copies: [reader] },
      )
    },
    archives.chain,
  )
  const funds = [80_000, 460_000, 120_000, 210_000]
  agreed(
    24,
    () =>
      finance.file(by(money), running(), {
        name: '周年音乐会预算',
        attachments: [],
        rows: stages().map(({ id, name, orderNumber, status, description }, at) => ({
          id: nextId(store),
          name,
          stages: [{ id, name, orderNumber }],
          projectFund: funds[at],
          description,
          status,
        })),
      }),
    finance.chain,
  )
  agreed(
    22,
    async () =>
      contracts.file(by(stage), running(), {
        name: '周年音乐会演出合同',
        pmContractType: 1,
        signedByPartyA: '海澜演艺有限公司',
        signedByPartyB: '江畔交响乐团',
        amount: '680000.00',
        startDate: day(-30),
        endDate: day(50),
        description: '含两场演出与一次公开彩排。',
        state: states.running,
        attachments: [await upload('演出合同', '周年音乐会演出合同.pdf', contractText)],
      }),
    contracts.chain,
  )

  const risk = (
    who: string,
    name: string,
    pmUrgencyLevel: number,
    riskType: number,
    description: string,
    next?: { assignUserId: UserId },
  ) =>
    risks.file(by(who), running(), {
      name,
      pmUrgencyLevel,
      riskType,
      reportTime: getFormattedDate(),
      description,
      attachments: [],
      next,
    })
  agreed(
    3,
    () =>
      risk(tech, '升降台异响', 0, 1, '二号升降台偶有异响，装台前要检修。', { assignUserId: somebody(brand, 0).userId }),
    risks.chain,
  )
  step(`${workday(-2)} 11:36`, () => void risk(brand, '节目单印刷延期', 2, 2, '印厂排期紧，可能晚两天交付。'))
  // Whoever has the evening tells of the day's shows once they are over; the boss reads it on the next working day.
  for (let date = seasonBegins({ workday }); date <= day(0); date = dayAfter(date)) {
    const shows = showsOn(date)
    if (!shows.length || readMoment(`${date} 22:20`).getTime() > now) continue
    const author = evenings.find(name => shiftOn(name, date) === 'night')!
    const log = step(
      `${date} 22:14`,
      () =>
        logs.file(by(author), season(), {
          type: 1,
          reportDate: date,
          description: remarks[Number(date.slice(8)) % remarks.length],
          attachments: [],
          performances: shows.map(({ name, type, guests }) => ({
            performName: name,
            performSponsor: '海澜演艺有限公司',
            rondaCount: '1',
            seatCount: '820',
            // At those for children they only estimate.
            peopleCount: `${type === 4 ? '约' : ''}${guests}`,
            performDate: date,
            businessType: 1,
            performType: type,
          })),
        }).id,
    )
    let next = dayAfter(date)
    while (isFree(next)) next = dayAfter(next)
    if (next <= workday(-1)) step(`${next} 09:24`, () => void logs.chain.decide(leader, log(), passed))
  }
  step(`${workday(-1)} 16:41`, () => {
    progress.reports.file(by(stage), stages()[1].id, {
      state: states.running,
      content: '乐团已排练六次，舞美制作完成七成，票已售出八成。',
      attachments: [],
    })
  })
}
