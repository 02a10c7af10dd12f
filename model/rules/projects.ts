/** What projects are made of: page and office read the same lists. */

interface Entry {
  value: number
  name: string
  code?: string
}
/** Numbered in their order. */
const entries = (...names: string[]): Entry[] => names.map((name, at) => ({ value: at + 1, name }))

export const performanceType = 1
export const projectTypes: Entry[] = [
  { value: performanceType, name: '演出类项目', code: 'PROJECT_TYPE_PERFORMANCE' },
  { value: 2, name: '工程类项目', code: 'PROJECT_TYPE_ENGINEERING' },
  { value: 3, name: '文旅活动类项目', code: 'PROJECT_TYPE_EVENT' },
  { value: 4, name: '信息化项目', code: 'PROJECT_TYPE_IT' },
  { value: 5, name: '其他项目', code: 'PROJECT_TYPE_OTHER' },
]

/** Who answers for a part of a project; 1 for all of it. */
export const roles = { manager: 1, progress: 2, members: 3, archives: 4, finance: 5, contract: 6 }
export const managerTypes: Entry[] = [
  { value: roles.manager, name: '项目经理' },
  { value: roles.progress, name: '进度负责人' },
  { value: roles.members, name: '人员负责人' },
  { value: roles.archives, name: '档案负责人' },
  { value: roles.finance, name: '财务负责人' },
  { value: roles.contract, name: '合同负责人' },
]
export const businessTypes = [
  { code: 1, name: '自主策划运营' },
  { code: 2, name: '场地租赁' },
]

/** `state` of projects and contracts, as these name it. */
export const states = { begun: 0, running: 1, paused: 2, stopped: 3, closed: 4 } as const
export const projectStates = ['项目立项', '项目进行中', '项目暂停', '项目终止', '项目结项']
/** Of a record or a change. */
export const contractStates = ['合同签订', '合同履行', '合同暂停', '合同解除', '合同完成']
/** How urgent a risk is. */
export const riskLevels = ['特急', '紧急', '普通']
/** Of a stage of the progress, and of a row of the finance baseline. */
export const stageStates = ['未开始', '进行中', '已完成']
export const finished = stageStates.indexOf('已完成')

/** What a document of an archive is. */
export const archiveTypes = entries('立项文件', '合同文件', '设计图纸', '会议纪要', '过程资料', '验收资料', '其他资料')

export const contractTypes = entries('演出合同', '场地租赁合同', '采购合同', '服务合同', '合作协议', '其他合同')

/** Finished neighbours stand as they are: a change that waited meanwhile may have moved one across the other. */
export const areDone = (...rows: ({ status?: unknown } | undefined)[]) =>
  rows.every(row => Number(row?.status) === finished)

export interface StageOf {
  id: number
  name: string
  orderNumber: number
}
/** What a row of the money plan is called: its stage, or the first and the last of them. */
export const stageLabel = (stages: StageOf[]) =>
  stages
    .toSorted((one, other) => one.orderNumber - other.orderNumber)
    .slice(0, 2)
    .map(({ name }) => name)
    .join('-')
type Stages = { stages: { id: number }[] }
const placesAmong = (today: { id?: unknown }[]) => {
  const places = new Map(today.map(({ id }, at) => [Number(id), at]))
  return ({ stages }: Stages) => stages.flatMap(({ id }) => places.get(Number(id)) ?? [])
}
/** Do two rows pay for the same stage? A span may begin where the last one ended. */
export const payTwice = (one: Stages, other: Stages, today: { id?: unknown }[]) => {
  const [first, second] = [one, other].map(placesAmong(today))
  if (!first.length || !second.length) return one.stages.some(({ id }) => other.stages.some(stage => stage.id === id))
  const [from, to] = [
    Math.max(Math.min(...first), Math.min(...second)),
    Math.min(Math.max(...first), Math.max(...second)),
  ]
  return from < to || (from === to && (one.stages.length === 1 || other.stages.length === 1))
}
/** Rows follow today's stages, and those of stages that are gone don't count: a span may begin where the last one ended, a single stage stands once. */
export const areStagesInOrder = (rows: (Stages & { status?: unknown })[], today: { id?: unknown }[]) => {
  const placesOf = placesAmong(today)
  const planned = rows
    .map(row => ({ status: row.status, at: placesOf(row), isSingle: row.stages.length === 1 }))
    .filter(({ at }) => at.length)
  return planned.every((row, at) => {
    const next = planned[at + 1]
    if (!next || areDone(row, next)) return true
    const [last, first] = [Math.max(...row.at), Math.min(...next.at)]
    return row.isSingle && next.isSingle ? first > last : first >= last
  })
}

export const riskTypes = entries('安全风险', '进度风险', '质量风险', '资金风险', '其他风险')
export const solvedStates = ['未解决', '已解决']
export const dailyTypes = entries('演出日报', '施工日报', '活动日报', '筹备日报', '其他')
export const performTypes = entries('话剧', '音乐剧', '音乐会', '儿童剧', '戏曲', '舞蹈', '其他')
