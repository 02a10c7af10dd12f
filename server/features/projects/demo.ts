import type { UserId } from '~/model/records/ids'
import { formatDate, timestampToDateTimeString } from '~/model/rules/dates'
import { passed } from '~/model/rules/decisionStates'
import { roles, states } from '~/model/rules/projectOptions'
import type { Office } from '../../core/office'
import { nextId } from '../../core/data/records'
import { pageWith } from '~/server/demo/scannedPage'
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
const dayFrom = (offset: number) => formatDate(new Date(Date.now() + offset * 86_400_000))

/** A project in each state, the running one with all that belongs to it. */
export const furnishProjects = async (
  { staff, store, files }: Office,
  projects: Projects,
  { progress, members, archives, contracts, finance, risks, logs }: Kinds,
) => {
  const organizationId = staff.organizations.first({ name: '海澜演艺有限公司' })!.id
  const somebody = (name: string, id: number) => ({ id, userId: staff.accounts.first({ name })!.id, organizationId })
  const [boss, tech, brand, stage] = ['陈立远', '周子昂', '何雨桐', '宋嘉宁']
  const department = (name: string) => staff.departments.first({ organizationId, name })!.id

  const plans: [
    name: string,
    type: number,
    state: number,
    from: number,
    to: number,
    description: string,
    isPassed?: boolean,
  ][] = [
    ['新年音乐会', 1, 1, -40, 50, '两场新年音乐会的策划、排演与执行，含直播转播。', true],
    ['小剧场灯光改造', 2, 0, 10, 80, '更换小剧场面光与侧光，重做回路与控制台。', true],
    ['海风艺术节', 3, 2, -90, 120, '与文旅部门共办的户外艺术节，等待场地批复。', true],
    ['票务系统升级', 4, 4, -200, -20, '选座、会员与分销三个模块换新。', true],
    ['老仓库外立面更新', 5, 3, -150, 30, '因规划调整不再进行。', true],
    ['春季校园巡演', 1, 0, 60, 140, '八所学校、十二场演出的巡演计划。'],
  ]
  const keeper = somebody(tech, 0)
  const papers: [name: string, type: number, line: string][] = [
    ['新年音乐会立项书.pdf', 1, 'New Year Concert - Proposal'],
    ['舞台平面图.pdf', 3, 'Stage Plan 1:100'],
  ]
  const documents = await Promise.all(
    papers.map(async ([fileName, type, line], at) => {
      const { id, contentType, size, ...file } = await files.bring(Buffer.from(pageWith(line)), {
        fileName,
        bizCode: '',
        bizId: '',
        organizationId,
        userId: keeper.userId,
      })
      return {
        id,
        url: files.address({ ...file, fileName }),
        name: fileName,
        fileName,
        contentType,
        size,
        type,
        rowId: at + 1,
      }
    }),
  )
  store.atomic(() => {
    for (const [name, projectType, state, from, to, description, isPassed] of plans) {
      const leaders = [somebody(boss, 1)]
      const userId = somebody(tech, 0).userId
      const project = projects.chain.file(
        {
          name,
          projectType,
          state,
          description,
          leaders,
          userId,
          organizationId,
          ...(projectType === 1 ? { businessType: 1 } : {}),
          managers: [
            { ...somebody(tech, 2), managerType: roles.manager },
            ...[roles.progress, roles.members, roles.archives, roles.finance, roles.contract].map(
              (managerType, at) => ({ ...somebody(at % 2 ? brand : stage, at + 3), managerType }),
            ),
          ],
          departmentId: department(projectType === 2 ? '工程设备部' : '演出运营部'),
          applicationDate: dayFrom(Math.min(from - 12, -2)),
          startDate: dayFrom(from),
          endDate: dayFrom(to),
          attachments: [],
          createTime: timestampToDateTimeString(Date.now() + Math.min(from - 12, -2) * 86_400_000),
        },
        projects.approvers({ leaders }),
      )
      if (isPassed) projects.chain.decide(leaders[0].userId, project.id, passed, { auditOpinion: '同意立项' })
    }
    const running = projects.records.first({ organizationId, name: '新年音乐会' })!
    const asked = { user: staff.accounts.first({ name: tech })!, here: () => organizationId }
    const steps: [name: string, progress: number, from: number, to: number, status: number, what: string][] = [
      ['策划立项', 10, -40, -25, 2, '确定曲目、主创与预算。'],
      ['排练与制作', 55, -24, 5, 1, '乐团排练、舞美制作和票务预售。'],
      ['装台与彩排', 80, 6, 15, 0, '灯光音响进场，两次带妆彩排。'],
      ['演出与收尾', 100, 16, 50, 0, '两场演出、撤场与结算。'],
    ]
    const baseline = progress.baselines.file(asked, running.id, {
      stages: steps.map(([name, projectStage, from, to, status, description], at) => ({
        id: nextId(store),
        title: `进度基准${at + 1}`,
        name,
        orderNumber: at + 1,
        projectStage,
        description,
        startDate: dayFrom(from),
        endDate: dayFrom(to),
        isMilestone: at % 2,
        status,
      })),
    })
    progress.baselines.chain.decide(running.leaders[0].userId, baseline.id, passed, { auditOpinion: '安排合理' })
    const group = (name: string, duty: string, ...people: string[]) => ({
      id: nextId(store),
      name,
      duty,
      leader: somebody(people[0], nextId(store)),
      members: people.map(person => somebody(person, nextId(store))),
    })
    const groups = members.file(asked, running.id, {
      groups: [group('舞台组', '灯光、音响与装台', tech, stage), group('宣传组', '海报、售票与媒体', brand)],
    })
    members.chain.decide(running.leaders[0].userId, groups.id, passed)
    const reader = { id: somebody(brand, 0).userId, organizationId }
    const archive = archives.file(
      asked,
      running.id,
      {
        description: '立项与舞台资料',
        documents: documents.map(document => ({ ...document, rowId: nextId(store) })),
        readers: [reader],
      },
      { copies: [reader] },
    )
    archives.chain.decide(running.leaders[0].userId, archive.id, passed)
    const funds = [80_000, 460_000, 120_000, 210_000]
    const plan = finance.file(asked, running.id, {
      name: '新年音乐会预算',
      attachments: [],
      rows: baseline.stages.map(({ id, name, orderNumber, status, description }, at) => ({
        id: nextId(store),
        name,
        stages: [{ id, name, orderNumber }],
        projectFund: funds[at],
        description,
        status,
      })),
    })
    finance.chain.decide(running.leaders[0].userId, plan.id, passed)
    const { type: _, rowId: __, ...paper } = documents[0]
    const contract = contracts.file(asked, running.id, {
      name: '新年音乐会演出合同',
      pmContractType: 1,
      signedByPartyA: '海澜演艺有限公司',
      signedByPartyB: '江畔交响乐团',
      amount: '680000.00',
      startDate: dayFrom(-30),
      endDate: dayFrom(50),
      description: '含两场演出与一次公开彩排。',
      state: states.running,
      attachments: [paper],
    })
    contracts.chain.decide(running.leaders[0].userId, contract.id, passed)
    const risk = (
      name: string,
      pmUrgencyLevel: number,
      riskType: number,
      description: string,
      next?: { assignUserId: UserId },
    ) =>
      risks.file(asked, running.id, {
        name,
        pmUrgencyLevel,
        riskType,
        reportTime: dayFrom(-3),
        description,
        attachments: [],
        next,
      })
    const given = risk('升降台异响', 0, 1, '三号升降台下降时有异响，需停用检修。', {
      assignUserId: somebody(brand, 0).userId,
    })
    risks.chain.decide(running.leaders[0].userId, given.id, passed)
    risk('节目单印刷延期', 2, 2, '印厂排期紧，可能晚两天交付。')
    const show = (performName: string, performType: number, back: number, peopleCount: string) => ({
      performName,
      performSponsor: '海澜演艺有限公司',
      rondaCount: '1',
      seatCount: '820',
      peopleCount,
      performDate: dayFrom(-back),
      businessType: 1,
      performType,
    })
    const log = logs.file(asked, running.id, {
      type: 1,
      reportDate: dayFrom(-1),
      description: '两场预热演出顺利，观众反响好。',
      attachments: [],
      performances: [show('冬日序曲', 3, 9, '764'), show('小号与星空', 3, 2, '约590人')],
    })
    logs.chain.decide(running.leaders[0].userId, log.id, passed)
    progress.reports.file(asked, baseline.stages[1].id, {
      state: states.running,
      content: '乐团已排练六次，舞美制作完成七成，预售过半。',
      attachments: [],
    })
  })
}
