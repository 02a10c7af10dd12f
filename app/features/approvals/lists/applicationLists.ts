import { applicationApi } from '~/model/api'
import type { Envelope, Id, Page } from '~/model/api/service'
import type { ApplicationRecord } from '~/model/records/applications'
import { applications, categories } from '~/model/rules/applicationForms'
import { calculateDateRange } from '~/model/rules/dates'
import type { Option } from '~/model/rules/formFields'
import { ended, inTurn, passed, pending, rejected, withdrawn } from '~/model/rules/decisionStates'
import { companyOfRequest } from '~/app/common/companyOfRequest'
import type { PageAsked } from '~/app/common/lists/pagedList'
import { openPage } from '~/app/frame/pages'

const whole = '全部'

/** Each choice of a filter with what it asks the office for; nothing chosen asks for everything. */
export const statuses: Option[] = [
  { code: 0, name: whole },
  { code: passed, name: '已通过' },
  { code: rejected, name: '已驳回' },
  { code: withdrawn, name: '手动撤销' },
]
export const spans: Option[] = [
  { code: 0, name: whole },
  { code: 1, name: '近7日' },
  { code: 2, name: '近30日' },
]

/** The kinds of applications by category; 10 means all of category 1. */
export const types = [
  { code: 0, name: whole, kinds: [] as Option[] },
  ...categories.map(({ code, name }) => {
    const kinds = applications
      .filter(({ category }) => category === code)
      .map(kind => ({ code: kind.type, name: kind.name }))
    return {
      code: Number(code),
      name,
      kinds: kinds.length > 1 ? [{ code: Number(code) * 10, name: whole }, ...kinds] : kinds,
    }
  }),
]
export const nameOfType = (type: number) =>
  types.flatMap(({ kinds }) => kinds).find(({ code }) => code === type && type % 10)?.name ?? types[type / 10].name

export interface Filter {
  status?: number
  type?: number
  span?: number
  applicants: Id[]
  /** A part of the applicant's name or the kind's. */
  text: string
}

interface ListOf {
  /** In which role its rows open: 1 decides, 2 reads along, 3 has filed it. */
  role: 1 | 2 | 3
  ask(query: object): Promise<Envelope<Page<ApplicationRecord>>>
  /** What it always asks for, and its states where they can be chosen. */
  always: { status?: number[]; result?: number[] }
  states?: number[]
}

const decided = [passed, rejected, withdrawn, ended]
export const lists = {
  submitted: {
    role: 3,
    ask: applicationApi.myApplication,
    always: { status: [pending, ...decided] },
    states: [pending, ...decided],
  },
  waiting: { role: 1, ask: applicationApi.audit, always: { status: [pending], result: [pending, inTurn] } },
  decided: { role: 1, ask: applicationApi.audit, always: { result: [passed, rejected] }, states: decided },
  copied: { role: 2, ask: applicationApi.copy, always: { status: [passed] } },
} satisfies Record<string, ListOf>
export type ListName = keyof typeof lists
export const listOf = (name: ListName): ListOf => lists[name]

export const askFor = (name: ListName, { status, type = 0, span = 0, applicants, text }: Filter, page: PageAsked) => {
  const { ask, always, states } = listOf(name)
  return ask({
    ...(type % 10 ? { applicationType: type } : {}),
    ...(type ? { jobCategory: Math.floor(type / 10) } : {}),
    ...(applicants.length ? { applicationUserIds: applicants } : {}),
    ...(text ? { keyword: text } : {}),
    ...(span ? (calculateDateRange(span) as object) : {}),
    ...always,
    ...(status === undefined ? {} : { status: status ? [status] : states }),
    ...companyOfRequest(),
    ...page,
  })
}

/** Its page says so, with what has become of it; without that it waits for them no longer. */
export const settled = 'settled'
export const openApplication = (
  { id, auditProcess, jobCategory, applicationType, organizationId, projectId }: ApplicationRecord,
  isApprover: ListOf['role'],
) =>
  openPage('/subpkgApprove/pages/exaMine/exaMineDetail', {
    applicationId: id,
    auditId: auditProcess?.id,
    jobCategory,
    applicationType,
    isApprover,
    OrganizingId: organizationId,
    projectId,
  })
