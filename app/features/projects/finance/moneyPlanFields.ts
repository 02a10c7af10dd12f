/*
 * Carries a financial plan between its stored, shown, written and sent shapes. planOf opens a
 * stored or proposed plan for reading with planFields, while planForm builds the form for writing,
 * in which a row holds the numeric ids of its stages. planChecks judges those rows and rowsBody
 * turns them into what is sent, both finding the full stages again through stagesOf. The list of
 * stages given to the form, the checks and the body must therefore be the same.
 */
import type { PmFinancial } from '~/model/records/finance'
import type { PmStage } from '~/model/records/projects'
import type { Id } from '~/model/api/service'
import { type Check, type Field, type Values } from '~/model/rules/formFields'
import { isAmount, ungrouped } from '~/model/rules/moneyText'
import { areStagesInOrder, finished, stageLabel, type StageOf, stageStates } from '~/model/rules/projectStages'
import { projectFiles } from '../common/commonFields'

export const path = '/subpkgProject2/pages/FinanceManagement/'

/**
 * The index of a state's name is its code, so the order in stageStates matters.
 */
const states = stageStates.map((name, code) => ({ code, name }))
const heading = { kind: 'rows', label: '财务基准信息', heading: '财务基准信息.' } as const

/** A stored plan, or a proposed one, with its rows in words. */
export const planOf = (given: object) => {
  const record = given as PmFinancial & {
    financialDetailDtos?: {
      id: number
      progressDetails: StageOf[]
      projectFund: number
      description: string
      status: number
    }[]
  }
  // A proposal has its stages as objects in financialDetailDtos, a stored plan as JSON text in
  // projectDatum. An empty financialDetailDtos still counts as a proposal, since ?? passes over
  // null and undefined only.
  const rows =
    record.financialDetailDtos?.map(({ progressDetails, ...row }) => ({ ...row, stages: progressDetails })) ??
    record.financialDetails.map(({ projectDatum, ...row }) => ({
      ...row,
      stages: JSON.parse(projectDatum) as StageOf[],
    }))
  return { ...record, rows: rows.map(row => ({ ...row, start: stageLabel(row.stages) })) }
}

/** As it is read and compared. */
export const planFields: Field[] = [
  { key: 'name', label: '基准名称', kind: 'text' },
  {
    ...heading,
    key: 'rows',
    columns: [
      { key: 'start', label: '项目阶段', kind: 'text' },
      { key: 'projectFund', label: '项目资金', kind: 'money', unit: '元' },
      { key: 'status', label: '阶段状态', kind: 'choice', options: states },
      { key: 'description', label: '详细描述', kind: 'text' },
      // Versions match their rows by it.
      { key: 'id', label: '', kind: 'text', when: () => false },
    ],
  },
  projectFiles('附件'),
]

/**
 * A spread copies this one level deep, so new rows share the empty stages array: a choice has to
 * replace it, not push into it.
 */
export const emptyRow = { id: '', status: '', stages: [], projectFund: '', description: '' }
/** As it is written, along the stages of the project's progress. */
export const planForm = (stages: (PmStage | StageOf)[], today: PmStage[]): Field[] => {
  // One that was replaced often has the name of the one in its place.
  const isGone = (id: unknown) => today.length > 0 && !today.some(stage => String(stage.id) === String(id))
  // Filtering the stages, not the chosen ids, keeps the label in the order of the stages,
  // whichever was tapped first.
  const named = (values: Values) =>
    stageLabel(stages.filter(({ id }) => (values.stages as number[]).includes(Number(id))) as StageOf[])
  // Without stages a row would have nothing to choose, so the form is then the name alone.
  return [
    {
      key: 'name',
      label: '基准名称',
      kind: 'text',
      hint: '请输入财务基准名称',
      max: 100,
      need: '请输入财务基准名称！',
    },
    ...(stages.length
      ? ([
          {
            ...heading,
            key: 'rows',
            adds: '添加财务基准信息',
            fromEnd: 'unlocked',
            // The status may be text or a number, hence the conversion before the strict
            // comparison.
            locks: ({ status }) => Number(status) === finished,
            next: () => ({ ...emptyRow }),
            columns: [
              {
                key: 'stages',
                label: '项目阶段(可多选)',
                kind: 'several',
                most: 2,
                need: '请选择项目阶段！',
                options: stages.map(({ id, name }) => ({
                  code: Number(id),
                  name: isGone(id) ? `${name}（已取消）` : name,
                })),
                says: named,
              },
              {
                key: 'projectFund',
                label: '项目资金',
                kind: 'money',
                max: 8,
                unit: '元',
                hint: '请输入项目资金',
                need: '请输入项目资金！',
              },
              { key: 'status', label: '阶段状态', kind: 'choice', options: states, still: true, when: row => !!row.id },
              { key: 'description', label: '详细描述(选填)', kind: 'lines', hint: '请输入详细描述', max: 200 },
              { key: 'id', label: '', kind: 'text', when: () => false },
            ],
          },
          projectFiles('附件上传'),
        ] satisfies Field[])
      : []),
  ]
}

/**
 * Ids are compared as numbers because the form's options hold them so. With stages 7, 8 and 9, a
 * row holding [9, 7] gives stages 7 and 9, in that order; an id that is not among the stages drops
 * out.
 */
const stagesOf = (row: Values, stages: (PmStage | StageOf)[]) =>
  stages
    .filter(({ id }) => (row.stages as number[]).includes(Number(id)))
    .map(({ id, name, orderNumber }) => ({ id: Number(id), name, orderNumber }))

/**
 * Both lists come as functions, so that each check reads them as they are when it runs, not as
 * they were when the checks were made.
 */
export const planChecks = (stages: () => (PmStage | StageOf)[], today: () => PmStage[]): Check[] => [
  'name',
  ({ rows }) => {
    // Stops at the first row with a problem. Keys count from 0 and texts from 1: a second row
    // without money is marked at rows.1.projectFund and called 2 in the text.
    for (const [at, row] of ((rows ?? []) as Values[]).entries()) {
      if (!(row.stages as number[]).length)
        return { key: `rows.${at}.stages`, text: `请选择财务基准信息.${at + 1}的项目阶段！` }
      if (row.projectFund === '')
        return { key: `rows.${at}.projectFund`, text: `请输入财务基准信息.${at + 1}的项目资金！` }
      // Zero is accepted, a negative amount is not.
      if (!isAmount(row.projectFund) || Number(ungrouped(row.projectFund)) < 0)
        return { key: `rows.${at}.projectFund`, text: '请输入正确的金额' }
    }
  },
  ({ rows }) =>
    areStagesInOrder(
      ((rows ?? []) as Values[]).map(row => ({ stages: stagesOf(row, stages()), status: row.status })),
      today(),
    )
      ? undefined
      : { key: 'rows', text: '选择项目阶段应依次递增且不可重复！' },
]

/**
 * Expects rows that passed the checks, as an amount that is no number would become NaN. The
 * position gives orderNumber, so moving a row renumbers it. Only changes send a status, where an
 * empty one becomes 0; a new row has no id to send.
 */
export const rowsBody = (rows: Values[], stages: (PmStage | StageOf)[], changes: boolean) =>
  rows.map((row, at) => {
    const covered = stagesOf(row, stages)
    return {
      financialDetailName: stageLabel(covered),
      orderNumber: at + 1,
      projectFund: Number(ungrouped(row.projectFund)),
      progressDetails: covered,
      ...(row.description ? { description: row.description as string } : {}),
      ...(changes ? { status: Number(row.status) || 0 } : {}),
      ...(row.id ? { id: row.id as Id } : {}),
    }
  })
