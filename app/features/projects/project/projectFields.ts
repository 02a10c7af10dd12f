/*
 * Moves a project between its record and its form. valuesOf spreads a loaded project into form
 * values, projectFields describes how they are edited, projectChecks judges them, and bodyOf folds
 * them back into the record's keys. People are the difficult part: the record keeps the manager
 * and all other responsibilities in one list, the form in two fields, and the id of each stored
 * row has to survive the way there and back.
 */
import { computed } from 'vue'
import { pmProjectApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import type { PmProject, ProjectEntry } from '~/model/records/projects'
import type { Check, Field, Values } from '~/model/rules/formFields'
import { businessTypes, projectStates, roles, states } from '~/model/rules/projectOptions'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import { companyOfRequest } from '~/app/common/companyOfRequest'
import type { Picked } from '~/app/common/people/pickerPages'
import { useReply } from '~/app/common/useReply'
import { fact, projectFiles } from '../common/commonFields'

/** The lists that a project's form chooses from; `responsibilities` are all but the manager. */
export const useReferences = () => {
  const [types, managers] = [useReply(pmProjectApi.getProjectList), useReply(pmProjectApi.getProjectManager)]
  // responsibilities stays undefined until the managers have loaded, and projectChecks then leaves
  // out its count of principals. The manager is filtered out because the form has a separate field
  // for that role.
  return {
    lists: [types, managers],
    types: types.data,
    responsibilities: computed(() => managers.data.value?.filter(({ value }) => value !== roles.manager)),
  }
}

/**
 * The label also makes the hint: 申请日期 gives 请选择申请日期.
 */
const day = (key: string, label: string, need: string): Field => ({
  key,
  label,
  kind: 'day',
  sent: 'utc',
  hint: `请选择${label}`,
  need,
})

/**
 * With changes set, principals become required, a status is added, the description loses its limit
 * of 200, and the business type is no longer required.
 */
export const projectFields = (types: ProjectEntry[] = [], changes = false): Field[] => {
  // The type is found by its exact name, so renaming it in the list hides the business type field.
  const performance = types.find(({ name }) => name === '演出类项目')?.value
  return [
    { key: 'name', label: '项目名称', kind: 'text', hint: '请输入项目名称', max: 100, need: '项目名称不能为空' },
    { key: 'leaders', label: '项目领导', kind: 'people', pick: 'projectLead', need: '项目领导不能为空', apart: true },
    { key: 'manager', label: '项目经理', kind: 'people', pick: 'projectManager', need: '项目经理不能为空' },
    {
      key: 'principals',
      label: '项目负责人',
      kind: 'people',
      pick: 'projectPrincipal',
      need: changes ? '项目负责人请填写完整' : undefined,
    },
    {
      key: 'projectType',
      label: '项目类型',
      kind: 'choice',
      hint: '请选择项目类型',
      options: types.map(({ value, name }) => ({ code: value, name })),
      need: '项目类型不能为空',
      apart: true,
    },
    {
      key: 'businessType',
      label: '运营类型',
      kind: 'choice',
      hint: '请选择运营类型',
      options: businessTypes,
      // Without the first test, a missing performance type and a project without a type would both
      // be undefined, count as equal and show the field.
      when: ({ projectType }) => !!performance && projectType === performance,
      need: changes ? undefined : '运营类型不能为空',
    },
    {
      key: 'department',
      label: '申请部门',
      kind: 'people',
      pick: 'projectDepartment',
      hint: '请选择申请部门',
      need: '项目申请部门不能为空',
    },
    day('applicationDate', '申请日期', '项目申请时间不能为空'),
    ...(changes
      ? [
          {
            key: 'status',
            label: '项目状态',
            kind: 'choice',
            options: projectStates.map((name, code) => ({ code, name })),
            need: '项目状态不能为空',
          } as Field,
        ]
      : []),
    day('startDate', '项目开始时间', '项目开始时间不能为空'),
    { ...day('endDate', '项目结束时间', '项目结束时间不能为空'), near: 'startDate' },
    {
      key: 'description',
      label: '项目说明',
      kind: 'lines',
      hint: changes ? '请输入项目说明' : '请输入项目说明(最多200个字符)',
      max: changes ? undefined : 200,
      need: '项目说明不能为空',
    },
    projectFiles(),
  ]
}
/** What is said before a change that nobody can set back. */
export const lastChange = (status: unknown) =>
  Number(status) > states.paused ? `${projectStates[Number(status)]}后，除档案外，所有内容不能再变更` : undefined
/** All that is read of it beside its people. */
export const projectSays = (types?: ProjectEntry[]) => [
  fact('departmentName', '申请部门'),
  ...projectFields(types, true).filter(({ kind }) => kind !== 'people'),
]

/**
 * An empty day is left to the checks by key. Equal days pass here, so a project may last a single
 * day.
 */
const inOrder: Check = ({ startDate, endDate }) =>
  startDate && endDate && String(startDate) > String(endDate)
    ? { key: 'endDate', with: 'startDate', text: '项目结束时间不能小于开始时间' }
    : undefined
/** A change needs somebody for every responsibility. */
export const projectChecks = (responsibilities?: ProjectEntry[]): Check[] => [
  'name',
  'leaders',
  'manager',
  'projectType',
  'businessType',
  ({ principals }) =>
    responsibilities && (principals as unknown[]).length !== responsibilities.length
      ? { key: 'principals', text: '项目负责人请填写完整' }
      : undefined,
  'department',
  'applicationDate',
  'startDate',
  'endDate',
  inOrder,
  'description',
]

/** A loaded project, or the text of a proposal, as its form holds it. */
export const valuesOf = (project: PmProject, responsibilities: ProjectEntry[] = []): Values => {
  // id is the user's, as the picker needs it, while the stored row's id waits in leaderId. value
  // keeps the responsibility's code, by which the list is split below; managerType becomes its
  // name, or empty text if the responsibilities were not given.
  const managers = project.projectManagers.map(row => ({
    id: row.managerUserId,
    name: row.managerName,
    avatar: row.managerAvatar,
    organizationId: row.managerOrganizationId,
    leaderId: row.id,
    type: nodeTypes.person,
    value: row.managerType,
    managerType: responsibilities.find(({ value }) => value === row.managerType)?.name ?? '',
  }))
  // The spread also leaves the record's own projectLeaders, projectManagers and department keys in
  // the values; bodyOf writes over them. A file without fileName is shown under its annexName.
  return {
    ...project,
    leaders: project.projectLeaders.map(row => ({
      id: row.leaderUserId,
      name: row.leaderName,
      avatar: row.leaderAvatar,
      organizationId: row.leaderOrganizationId,
      leaderId: row.id,
      type: nodeTypes.person,
    })),
    manager: managers.filter(({ value }) => value === roles.manager),
    principals: managers.filter(({ value }) => value !== roles.manager),
    department: [{ id: project.departmentId, name: project.departmentName || '无', type: nodeTypes.department }],
    attachments: project.attachments.map(file => ({
      ...file,
      name: file.fileName ?? (file as { annexName?: string }).annexName,
    })),
  }
}

type Person = Picked & { id: Id; organizationId?: Id; leaderId?: Id; value?: number }
/**
 * The part prefixes the keys: leader gives leaderUserId, leaderName and so on. Somebody newly
 * picked has no leaderId, so that row is sent without an id.
 */
const rowOf = <Part extends 'leader' | 'manager'>(part: Part, { id, name, avatar, organizationId, leaderId }: Person) =>
  ({
    [`${part}UserId`]: id,
    [`${part}Name`]: name,
    [`${part}Avatar`]: avatar,
    [`${part}OrganizationId`]: organizationId,
    ...(leaderId ? { id: leaderId } : {}),
  }) as Record<`${Part}UserId`, Id> & { id?: Id }
/** What travels: people under the keys of their part in it. */
export const bodyOf = (values: Values) => {
  // Taken out by name so that the form's own people fields and the audit process don't travel with
  // the rest.
  const {
    leaders,
    manager,
    principals,
    department,
    auditProcess: _,
    ...more
  } = values as Values & Record<'leaders' | 'manager' | 'principals' | 'department', Person[]>
  // Order matters: what follows the spread replaces the loaded lists still in it, and the
  // company's keys come last. The manager is given the manager's role here, whereas principals
  // must already carry their value. One manager and two principals become three rows, the manager
  // first. Without a department its id and name are undefined.
  return {
    ...more,
    projectLeaders: leaders.map(person => rowOf('leader', person)),
    projectManagers: [...manager.map(person => ({ ...person, value: roles.manager })), ...principals].map(person => ({
      ...rowOf('manager', person),
      managerType: person.value,
    })),
    departmentId: department[0]?.id,
    departmentName: department[0]?.name,
    ...companyOfRequest(),
  }
}
