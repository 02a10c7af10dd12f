/** How the pages of each kind speak of decisions. */
export interface Words {
  hint: string
  /** Said when somebody rejects without a word; without it that is allowed. */
  needs?: string
  pass: string
  bars: [passed: string, rejected: string]
  /** Said after it; without it what the office says. */
  said?: [passed: string, rejected: string]
  /** ms before the page goes back. */
  after: number
  max?: number
  /** Whose answer the bar tells first: one's own, or that of all. */
  bar: 'own' | 'all' | 'none'
  /** Nothing shows to whoever has no say. */
  ownOnly?: boolean
}

const register = (hint: string, needs: string, after = 500): Words => ({
  hint,
  needs,
  pass: '通过',
  bars: ['已通过审批', '已拒绝审批'],
  after,
  bar: 'own',
})
const hub = (hint: string, needs: string, more: Partial<Words> = {}): Words => ({
  hint,
  needs,
  pass: '同意',
  bars: ['已通过审批', '已驳回审批'],
  said: ['同意成功！', '驳回成功！'],
  after: 500,
  max: 200,
  bar: 'all',
  ...more,
})

const progress = '请输入审批意见(通过可不填写)'
const contract = '请输入审批意见(同意时可不填)'
const plain = '请输入审批意见'
const empty = '请输入审批意见！'

export const words = {
  project: register('请输入审批意见(同意可不填)', '拒绝意见不能为空'),
  projectChange: register('请输入审批意见(同意可不填)', '拒绝意见不能为空', 1000),
  progress: register(progress, '请填写驳回意见'),
  progressChange: register(progress, '请添加驳回意见'),
  progressReport: { ...register(progress, '请填写驳回意见'), ownOnly: true },
  member: register(progress, '请填写驳回意见'),
  archives: register('请填写审批意见(通过可不填)', '请填写驳回意见'),
  finance: hub(plain, empty),
  financeReport: hub(plain, empty, { said: ['通过成功！', '驳回成功！'] }),
  risk: hub(plain, empty),
  contract: hub(contract, empty),
  contractChange: hub(plain, '审批意见不能为空！'),
  log: hub(contract, empty),
  application: {
    hint: '审批意见可为空',
    pass: '同意',
    bars: ['', ''],
    after: 1500,
    max: 20,
    bar: 'none',
    ownOnly: true,
  },
} satisfies Record<string, Words>

export type Spoken = keyof typeof words
