/** What projects are made of: page and office read the same lists. */

interface Entry {
  value: number
  name: string
  code?: string
}
/** Numbered in their order. */
export const entries = (...names: string[]): Entry[] => names.map((name, at) => ({ value: at + 1, name }))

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
/** What a document of an archive is. */
export const archiveTypes = entries('立项文件', '合同文件', '设计图纸', '会议纪要', '过程资料', '验收资料', '其他资料')

export const contractTypes = entries('演出合同', '场地租赁合同', '采购合同', '服务合同', '合作协议', '其他合同')

export const dailyTypes = entries('演出日报', '施工日报', '活动日报', '筹备日报', '其他')
export const performTypes = entries('话剧', '音乐剧', '音乐会', '儿童剧', '戏曲', '舞蹈', '其他')
