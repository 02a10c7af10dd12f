import { computed, shallowReactive } from 'vue'
import type { Id } from '~/model/api/service'
import type { ProjectEntry } from '~/model/records/projects'
import { contractStates, projectStates } from '~/model/rules/projectOptions'
import { riskLevels } from '~/model/rules/riskOptions'

/** What narrows a list of projects' records. A keyword and the panel take turns. */
export interface Filter {
  keyword: string
  type?: ProjectEntry
  projects: { id: Id; name: string; /** Under which type it was chosen. */ type: number }[]
  approvals: number[]
  states: number[]
}

/** As the panel words them: lists say "待审批". */
export const approvalNames = ['待审核', '审批通过', '审批驳回']
/** The third group of the panel, and the key by which its choice is asked for. */
export const groups = {
  project: { title: '项目状态', names: projectStates, key: 'status' },
  contract: { title: '合同状态', names: contractStates, key: 'status' },
  risk: { title: '风险类型', names: riskLevels, key: 'riskType' },
}
export type Group = keyof typeof groups

const nothing = (): Filter => ({ keyword: '', type: undefined, projects: [], approvals: [], states: [] })

export const useFilter = (group?: Group) => {
  const filter = shallowReactive(nothing())
  return {
    filter,
    group,
    isSet: computed(() => !!(filter.type || filter.projects.length || filter.approvals.length || filter.states.length)),
    set: (changes: Partial<Filter>) => void Object.assign(filter, nothing(), changes),
    query() {
      const { keyword, type, projects, approvals, states } = filter
      return {
        ...(keyword ? { pmProjectName: keyword } : {}),
        ...(approvals.length ? { auditResult: approvals } : {}),
        ...(projects.length
          ? { pmProjectIds: projects.map(({ id }) => id) }
          : type
            ? { pmProjectType: type.value }
            : {}),
        ...(group && states.length ? { [groups[group].key]: states } : {}),
      }
    },
  }
}
