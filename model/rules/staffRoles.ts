/** What people may be trusted with in their organization; two codes are misspelt everywhere and stay so. */
export const functions: Record<string, string> = {
  ROLE_ORGANIZATION_MANAGER: '组织机构管理员',
  ROLE_GENERAL_MANAGER: '总经理（团队统计）',
  ROLE_PERSONNEL_MANAGER: '人事管理员（考勤）',
  ROLE_HUMAN_MANAGER: '人事助手管理员',
  ROLE_GOVERNING_MANAGER: '行政管理员（公告、会议室）',
  ROLE_REPORT_MANAGER: '汇报管理员',
  ROLE_LOGISTICS_SUPEWRVISOR_MANAGER: '物品管理员',
  ROLE_OPERATION_MANAGER: '巡检管理员',
  ROLE_PARTYBUILDING_MANAGER: '党建管理员',
  ROLE_DISCIPLINE_INSPECTION_MANAGER: '纪检管理员',
  ROLE_TRADE_UNION_MANAGER: '工会管理员',
}
/** Whom somebody asks who may not do what these may. */
export const whoMay = (...roles: string[]) => roles.flatMap(role => functions[role]?.split('（')[0] ?? []).join('或')
