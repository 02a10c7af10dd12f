import type { Field } from './formFields'

const amounts: [key: string, label: string, need?: string][] = [
  ['basicSalary', '基本工资', '请输入员工基本工资！'],
  ['meritPay', '绩效工资'],
  ['trafficSubsidy', '交通补贴'],
  ['buttonUpPerformanceAppraisal', '扣绩效考核'],
  ['probationPeriod', '试用期'],
  ['buttonUpReissue', '扣补发（请假、补贴等）'],
  ['payableSalary', '应发工资', '请输入员工应发工资！'],
  ['withholdPension', '代扣养老'],
  ['withholdMedical', '代扣医疗'],
  ['withholdLargeMedical', '代扣大额医疗'],
  ['withholdUnemployment', '代扣失业'],
  ['withholdHousingFund', '代扣住房公积金'],
  ['withholdIncome', '代扣个税'],
  ['withholdSubtotal', '代扣小计'],
  ['leftAmount', '实发金额', '请输入员工实发金额！'],
]
/** What is held back one month is given back in another, and may be more than somebody has earned. */
const isSigned = (key: string) => /^(buttonUp|withhold|payableSalary|leftAmount)/.test(key)
export const wageFields: Field[] = amounts.map(([key, label, need]) => ({
  key,
  label,
  kind: 'money',
  unit: '元',
  need,
  isSigned: isSigned(key),
}))
