import { entries } from './projectOptions'

/** How urgent a risk is. */
export const riskLevels = ['特急', '紧急', '普通']
export const riskTypes = entries('安全风险', '进度风险', '质量风险', '资金风险', '其他风险')
export const solvedStates = ['未解决', '已解决']
