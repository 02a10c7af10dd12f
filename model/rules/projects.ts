/** What projects are made of: page and office read the same lists. */

interface Entry {
  value: number
  name: string
  code?: string
}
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
export const businessTypes = [{ code: 1, name: '自主策划运营' }, { code: 2, name: '场地租赁' }]

export const projectStates = ['项目立项', '项目进行中', '项目暂停', '项目终止', '项目结项']
/** Of a record or a change. */
export const auditStates = ['待审批', '审批通过', '审批驳回']
export const contractStates = ['合同签订', '合同履行', '合同暂停', '合同解除', '合同完成']
/** How urgent a risk is. */
export const riskLevels = ['特急', '紧急', '普通']
/** Of a stage of the progress, and of a row of the finance baseline. */
export const stageStates = ['未开始', '进行中', '已完成']

/** What a document of an archive is. */
export const archiveTypes: Entry[] = ['立项文件', '合同文件', '设计图纸', '会议纪要', '过程资料', '验收资料', '其他资料'].map((name, at) => ({ value: at + 1, name }))
