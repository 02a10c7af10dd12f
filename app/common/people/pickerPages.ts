import type { Id } from '~/model/api/service'
import type { AddressBookNode, OrganizationRecord } from '~/model/records/people'
import { type ForPage, pageWork, take } from '~/app/frame/pageWork'
import { storage } from '~/app/frame/storage'
import type { Person } from './person'

const people = '/subpkgApprove/pages/selectPeople/selectPeople'
const fields = '/subpkgApprove/pages/selectPeople/selectAll'
const directory = '/subpkg2/pages/directory/directory'
const rules = '/subpkg2/pages/clock/clock'
export const members = '/subpkg1/pages/microdisk/micPeople'
const projectPeople = '/subpkgProject/pages/selectPeople/selectPeople'
const projectFields = '/subpkgProject/pages/selectPeople/selectAll'

type Picker =
  | typeof people
  | typeof fields
  | typeof directory
  | typeof rules
  | typeof members
  | typeof projectPeople
  | typeof projectFields

/** What told the choices of a page from each other before they were named: addresses from then still open. */
interface Marks {
  type?: number | string
  newType?: number
  isReport?: number
  micPermission?: number
  isShowCheck?: boolean
  ismeet?: boolean
  issingle?: boolean
  issetrespon?: boolean
  isrole?: boolean
}
/** What the pages of a picker hand on to each other. */
export interface PickerQuery extends Marks, ForPage {
  picker?: PickName
  /** 0 leads to the address book of the chosen organization instead. */
  origin?: 0 | 1
  /** Shows this organization's people; opened through the choice of organizations. */
  organizationItem?: OrganizationRecord
  /** Those of all companies that take part in this project. */
  pmProjectId?: Id
  /** What the person is to answer for. */
  projectPrincipal?: { name: string; value: unknown }
  /** Who is ticked at the start. */
  meetiddata?: Id[]
  /** A level of the tree below the first. */
  count?: number
  title?: string
  data?: AddressBookNode[]
}

export interface Pick {
  /** The page where it is picked. */
  on: Picker
  query?: Marks
  /** Under which the choice lies, when it isn't the name. */
  key?: 'dirselectPeople'
  /** A tap picks one: it joins those there, or takes their place. */
  tap?: 'adds' | 'replaces'
  /** The refusal of somebody who is there already. */
  twice?: string | ((name: string) => string)
  /** The next new form begins with it. */
  stays?: boolean
  /** A tree shows these alone. */
  only?: 'people' | 'departments'
  /** One mark at a time. */
  single?: boolean
  /** A level can be ticked whole. */
  all?: boolean
  /** Departments can be seen there, but not taken. */
  refusesDepartments?: boolean
}

const there = '当前人已被选择'

/** Every choice of people and departments: pickers and those who open them read the same line. */
export const pickerPages = {
  approver: { on: people, query: { type: 1 }, tap: 'adds', stays: true, twice: '当前审批人已存在' },
  copyList: { on: people, query: { type: 2 }, tap: 'adds', stays: true, twice: '当前抄送人已存在' },
  applicant: { on: people, query: { type: 3, isShowCheck: true } },
  lookReport: { on: people, query: { type: 4, isShowCheck: true } },
  reportPeople: { on: people, query: { isReport: 1 }, stays: true },
  meetPeople: { on: people, query: { ismeet: true, isShowCheck: true, isReport: -1 }, stays: true, all: true },
  selectPeople: { on: fields, query: { type: 1, newType: 1 }, only: 'people', single: true },
  nowSelectPeople: { on: fields, query: { type: 1, newType: 2 }, only: 'people', single: true },
  selectSection: { on: fields, query: { type: 2, newType: 1 }, only: 'departments', single: true },
  nowSelectSection: { on: fields, query: { type: 2, newType: 2 }, only: 'departments', single: true },
  selectRulePeople: { on: rules, query: { type: 'people' } },
  whiteList: { on: rules, query: { type: 'white' } },
  goutList: { on: rules, query: { type: 'gout' } },
  responPeople: {
    on: directory,
    query: { issingle: true, issetrespon: true },
    only: 'people',
    single: true,
    refusesDepartments: true,
  },
  onePerson: {
    on: directory,
    query: { issingle: true },
    key: 'dirselectPeople',
    single: true,
    refusesDepartments: true,
  },
  rolePeople: { on: directory, query: { isrole: true }, only: 'people' },
  dirselectPeople: { on: directory, all: true },
  clockEXLMember: { on: members, query: { micPermission: 5 } },
  distributionMember: { on: members, query: { micPermission: 6 } },
  inspectionMember: { on: members, query: { micPermission: 7 }, stays: true },
  inspectionReportMember: { on: members, query: { micPermission: 8 }, stays: true },
  inspectionMaintenanceMember: { on: members, query: { micPermission: 9 }, stays: true },
  establishTrainingMember: { on: members, query: { micPermission: 10 }, stays: true },
  reportRulePeople: { on: members, query: { micPermission: 11 } },
  projectLead: { on: projectPeople, query: { type: 1, isShowCheck: true } },
  projectManager: { on: projectPeople, query: { type: 2 }, tap: 'replaces', twice: name => `已选择${name}为项目经理` },
  projectPrincipal: { on: projectPeople, query: { type: 3 }, tap: 'adds', twice: there },
  projectDepartment: { on: projectFields, query: { type: 4 }, only: 'departments', single: true },
  projectMember: { on: projectPeople, query: { type: 9, isShowCheck: true } },
  archivesManagementCopy: { on: projectPeople, query: { type: 13 }, tap: 'adds', twice: there },
} satisfies Record<string, Pick>

export type PickName = keyof typeof pickerPages
export type Picked = Person & Record<string, unknown>
type Choices = Record<PickName, Picked[]>
export const lineOf = (name: PickName): Pick => pickerPages[name]
export const queryOf = (name: PickName): PickerQuery => ({ ...lineOf(name).query, picker: name })
const keyOf = (name: PickName) => lineOf(name).key ?? name

/** The choice that this address means. One from before names none: there the first line that fits is meant. */
export const pickerAt = (path: string, query: Record<string, unknown>): PickName => {
  const here = (Object.keys(pickerPages) as PickName[]).filter(name => lineOf(name).on === path)
  const fits = (name: PickName) =>
    Object.entries(lineOf(name).query ?? {}).every(([key, value]) => String(query[key]) === String(value))
  return here.find(name => name === query.picker) ?? here.find(fits) ?? here[0]
}

/** Those that the next new form begins with. */
type Staying = {
  [Name in PickName as (typeof pickerPages)[Name] extends { stays: true } ? Name : never]: Picked[]
}
declare module '~/app/frame/storage' {
  interface StorageKeys extends Staying {}
}
declare module '~/app/frame/pageWork' {
  interface PageWork extends Choices {
    /** Ticked in an open picker. */
    dirselectList: Picked[]
    clcokRule: Picked[]
  }
}

/** What was chosen last on this phone. */
export const last = {
  get: (name: PickName) => (lineOf(name).stays ? storage.get(name as keyof Staying) : undefined) ?? [],
  set: (name: PickName, chosen: Picked[]) => lineOf(name).stays && storage.set(name as keyof Staying, chosen),
}

/** A choice for one page: what is ticked on the levels of its picker, and what was confirmed there. */
export const picking = (name: PickName, asker: number) => {
  const ticked = pageWork(lineOf(name).on === directory ? 'dirselectList' : 'clcokRule', asker)
  const chosen = pageWork(keyOf(name), asker)
  return {
    ticked: () => ticked.value ?? last.get(name),
    tick: (now: Person[]) => void (ticked.value = now as Picked[]),
    done(people: Person[]) {
      chosen.value = people as Picked[]
      last.set(name, people as Picked[])
      ticked.value = undefined
    },
    /** Confirmed, and not yet taken: without it a caller changes nothing, wherever the user comes back from. */
    awaits: () => !!chosen.value,
    take: () => take(chosen),
  }
}
