export interface Branch {
  name: string
  /** Where the way to its files begins. */
  root: string
  /** Who runs its forms, courses and trainings. */
  managers: string[]
}

const managers = ['ROLE_TRADE_UNION_MANAGER', 'ROLE_DISCIPLINE_INSPECTION_MANAGER']
/** By `partyBuildingType`. */
export const branches: Record<number, Branch> = {
  1: { name: '党建', root: '党委', managers: ['ROLE_PARTYBUILDING_MANAGER'] },
  2: { name: '纪检', root: '纪检', managers },
  3: { name: '工会', root: '工会', managers },
}
