/*
 * Describes the stages of a progress baseline as rows of a form, checks them against each other
 * and against the project's days, and builds the body that is sent. A stage with an empty id is
 * new, which decides both whether its status is shown and whether id and status travel. ofProject
 * supplies the project's part of that body when only the project is at hand.
 */
import type { PmProgress, PmProject, PmStage } from '~/model/records/projects'
import type { Check, Field, Values } from '~/model/rules/formFields'
import { areDone, stageStates } from '~/model/rules/projectStages'

const isKnown = (row: Values) => !!row.id
/** The stages of a baseline; those that are done can't be changed any more. */
export const stagesField: Field = {
  key: 'progressDetails',
  label: '基准信息',
  kind: 'rows',
  heading: '基准信息.',
  adds: '添加阶段',
  fromEnd: true,
  locks: row => areDone(row),
  need: '卡片信息不能为空',
  // The name follows the number of rows: after two stages the next is 阶段3.
  next: rows => ({
    id: '',
    status: '',
    name: `阶段${rows.length + 1}`,
    isMilestone: false,
    startDate: '',
    endDate: '',
    description: '',
    projectStage: 25,
  }),
  columns: [
    { key: 'name', label: '项目进度阶段', kind: 'text', max: 10, need: '卡片信息不能为空' },
    { key: 'isMilestone', label: '里程碑', kind: 'switch' },
    { key: 'startDate', label: '开始时间', kind: 'day', sent: 'utc', hint: '请选择日期', need: '卡片信息不能为空' },
    {
      key: 'endDate',
      label: '结束时间',
      kind: 'day',
      sent: 'utc',
      hint: '请选择日期',
      need: '卡片信息不能为空',
      near: 'startDate',
    },
    {
      key: 'status',
      label: '当前进度状态',
      kind: 'choice',
      options: stageStates.map((name, code) => ({ code, name })),
      still: true,
      when: isKnown,
    },
    {
      key: 'projectStage',
      label: '项目进度',
      kind: 'slider',
      unit: '%',
      options: [25, 50, 75, 100].map(code => ({ code, name: `${code}%` })),
    },
    { key: 'description', label: '任务详情', kind: 'lines', hint: '请输入项目说明', max: 2000 },
    // Versions match their stages by it.
    { key: 'id', label: '', kind: 'text', when: () => false },
  ],
}
/**
 * Has the same values that next gives for an empty list, so a change to one belongs in the other.
 */
export const firstStage = {
  name: '阶段1',
  isMilestone: false,
  startDate: '',
  endDate: '',
  description: '',
  projectStage: 25,
  id: '',
  status: '',
}

/** Days and progress run on from stage to stage, within the project. */
export const stageChecks = (daysOf: () => { startDate: string; endDate: string } | undefined): Check[] => [
  'progressDetails',
  ({ progressDetails }) => {
    // The three searches below run in turn, and the first that finds a stage ends the check, so
    // one problem is told at a time.
    const stages = progressDetails as PmStage[]
    const wrong = (at: number, key: string, text: string) => ({ key: `progressDetails.${at}.${key}`, text })
    // Days are compared as text. A stage may begin on the day the one before it ends, but if the
    // first ends on 2024-03-10 and the second starts on 2024-03-09, the first is marked. The last
    // stage has no neighbour and is held to its own days only.
    const disorder = stages.findIndex(
      ({ startDate, endDate }, at) =>
        startDate > endDate ||
        (stages[at + 1] && !areDone(stages[at], stages[at + 1]) && endDate > stages[at + 1].startDate),
    )
    if (disorder >= 0) return wrong(disorder, 'endDate', '基准时间格式错误')
    // Without project days both bounds are empty text; every filled end date is greater than that,
    // so a stage that is not done is refused.
    const { startDate: from, endDate: until } = daysOf() ?? { startDate: '', endDate: '' }
    // The project may have been moved since a stage was finished.
    const outside = stages.findIndex(
      ({ status, startDate, endDate }) =>
        !areDone({ status }) && (startDate < from.slice(0, 10) || endDate > until.slice(0, 10)),
    )
    if (outside >= 0) return wrong(outside, 'startDate', `第${outside + 1}阶段时间未在项目规定时间内`)
    // Equal progress may follow, less may not: 50 then 50 passes, 50 then 25 marks the first of
    // the two.
    const back = stages.findIndex(
      ({ projectStage }, at) =>
        stages[at + 1] &&
        !areDone(stages[at], stages[at + 1]) &&
        Number(projectStage) > Number(stages[at + 1].projectStage),
    )
    if (back >= 0) return wrong(back, 'projectStage', '基准项目进度格式错误')
  },
]

/**
 * title and orderNumber come after the spread, so they replace loaded ones and follow the present
 * order of the rows.
 */
export const progressBody = (
  body: Values,
  of: Pick<PmProgress, 'pmProjectId' | 'pmProjectType' | 'pmProjectName' | 'projectId'>,
) => ({
  projectId: of.projectId,
  pmProjectId: of.pmProjectId,
  pmProjectType: of.pmProjectType,
  pmProjectName: of.pmProjectName,
  progressDetails: (body.progressDetails as Values[]).map(({ id, status, ...stage }, at) => ({
    ...stage,
    title: `进度基准${at + 1}`,
    orderNumber: at + 1,
    ...(id ? { id, status } : {}),
  })),
})
/**
 * The record's own id becomes pmProjectId; its projectId is a different value and keeps its name.
 */
export const ofProject = ({ id, projectType, name, projectId }: PmProject) => ({
  pmProjectId: id,
  pmProjectType: projectType,
  pmProjectName: name,
  projectId,
})
