/*
 * Checks what the finance, contract, risk and daily record requests send, in one group of schemas
 * for each. Approvals and rejections mostly share `pmDecision`, and the lists start from
 * `pmFilter`. A change of a baseline or contract extends the schema of its creation with
 * `written`, so a new rule for the one holds for the other. Several fields are reshaped on the
 * way, so handlers get other types than were sent.
 */
import { z } from 'zod'
import { count, day, files, id, ids, many, maybeId, money, text, withOthers } from '~/model/records/wire'
import { pmDecision, pmFilter, written } from './projects'

/**
 * Gives each name the same decision schema. `Object.fromEntries` forgets the literal names, so the
 * cast restores them for the types of the groups that spread this in.
 */
const decisions = <Name extends string>(...names: Name[]) =>
  Object.fromEntries(names.map(name => [name, pmDecision])) as Record<Name, typeof pmDecision>

const stage = z.object({ id })
/**
 * An amount left out passes the range check as 0 but stays undefined in the result. The upper
 * bound is excluded: 99999999.99 passes, 100000000 doesn't. A row names one or two stages, of
 * which only the `id` is kept.
 */
const row = z.object({
  id: maybeId,
  projectFund: money
    .transform(value => (value === undefined ? undefined : Number(value)))
    .refine((value = 0) => value >= 0 && value < 100_000_000, '请输入正确的金额'),
  progressDetails: many(stage, 2, { least: 1, need: '请选择项目阶段！' }),
  description: text(200),
})
const baseline = z.object({
  pmProjectId: id,
  name: text(100, '请输入财务基准名称！'),
  financialDetailDtos: many(row, 60, { least: 1 }),
  attachmentDtos: files,
})

/** What the requests of `pmFinancialApi`, `pmContractApi`, `pmRiskApi` and `pmDailyRecordApi` take. */
export const financeBodies = {
  queryfinancelist: z.object(pmFilter),
  addfinance: baseline,
  addfinancechange: withOthers(baseline.extend(written), 'projectType', 'projectName'),
  addfinancereport: withOthers(
    z.object({ status: count(0, 2), content: text(200, '请输入实际财务情况!'), attachmentDtos: files }),
    'pmProjectId',
  ),
  ...decisions(
    'passfinance',
    'rejectfinance',
    'passfinancechange',
    'rejectfinancechange',
    'passfinancereport',
    'rejectfinancereport',
  ),
}

/**
 * The check has to precede `String`: a missing day would turn into the text 'undefined', which
 * isn't empty and would pass.
 */
const needed = day.refine(value => !!value, '合同的开始时间或结束时间不能为空！').transform(String)
const contract = z.object({
  pmProjectId: id,
  name: text(100, '请输入合同名称！'),
  pmContractType: count(1, 100),
  signedByPartyA: text(100, '请输入签署甲方！'),
  signedByPartyB: text(100, '请输入签署乙方！'),
  amount: money,
  startDate: needed,
  endDate: needed,
  description: text(200),
  status: count(0, 4),
  attachmentDtos: files,
})
export const contractBodies = {
  getcontractlist: z.object(pmFilter),
  addcontract: contract,
  changecontract: withOthers(contract.extend(written), 'projectType', 'projectName'),
  changeapproval: withOthers(z.object({ pmObjectId: id, pmObjectType: count(1, 4) }), 'pmProjectId', 'auditResult'),
  ...decisions('passcontract', 'rejectcontract', 'passchangecontract', 'rejectchangecontract'),
}

/**
 * Sent as a list of at most one, handed on as the entry itself. Null, an empty list and no list
 * all give undefined, so a handler has one case of nobody chosen.
 */
const assignee = many(z.object({ assignUserId: id, assignOrganizationId: maybeId }), 1)
  .nullish()
  .transform(value => value?.[0])
/**
 * Only the two passing requests, `riskpass` and `riskassignpass`, carry an assignee; the
 * rejections have no place for one.
 */
export const riskBodies = {
  risklist: z.object({ ...pmFilter, riskType: ids }),
  addrisk: z.object({
    pmProjectId: id,
    name: text(100, '风险名称不能为空！'),
    pmUrgencyLevel: count(0, 2),
    riskType: count(1, 100),
    reportTime: day.refine(value => !!value, '请选择汇报时间！').transform(String),
    description: text(200),
    attachmentDtos: files,
  }),
  riskpass: pmDecision.extend({ riskAssignUserDtos: assignee }),
  riskreject: pmDecision,
  riskassignhandle: z.object({
    riskAssignId: id,
    auditProcessId: maybeId,
    isSolve: count(0, 1),
    description: text(200),
    attachmentDtos: files,
  }),
  riskassignpass: z.object({
    riskAssignId: id,
    auditProcessId: maybeId,
    auditOpinion: text(200),
    riskAssignUserDtos: assignee,
  }),
  riskassignreject: z.object({ riskAssignId: id, auditProcessId: maybeId, auditOpinion: text(200) }),
}

/** As typed: blanks count, too. */
const words = (what: string) =>
  z
    .union([z.string(), z.number()])
    .transform(String)
    .pipe(z.string().min(1, `${what}不能为空`).max(100))
/**
 * The counts that go through `words` come out as text even when sent as numbers: 120 becomes
 * '120'. `showTotal` and `peopleTotal` stay numeric and have no upper bound.
 */
const performance = z.object({
  performName: words('演出名称'),
  performSponsor: words('演出主办单位'),
  rondaCount: words('演出场次数'),
  seatCount: words('本场座位数'),
  peopleCount: words('本场观众人数'),
  performDate: day.refine(value => !!value, '演出时间不能为空').transform(String),
  businessType: count(1, 2),
  performType: count(1, 7),
  showTotal: count(1, Infinity),
  peopleTotal: count(0, Infinity),
  corrects: maybeId,
})
/**
 * A daily record without performances gets an empty list, whether the key was null or left out, so
 * handlers can loop without asking.
 */
export const dailyBodies = {
  querydailylist: z.object(pmFilter),
  adddaily: z.object({
    pmProjectId: id,
    pmDailyRecordType: count(1, 100),
    reportDate: day.refine(value => !!value, '请选择汇报日期！').transform(String),
    description: text(200),
    attachmentDtos: files,
    dailyRecordPerformDetails: many(performance, 100)
      .nullish()
      .transform(value => value ?? []),
  }),
  /** With days: those that count. */
  getPerformList: z.object({ dailyRecordIds: ids, pmProjectIds: ids, startDate: day, endDate: day }),
  getPerformAnalysis: z.object({ startDate: day, endDate: day }),
  ...decisions('passdaily', 'rejectdaily'),
}
