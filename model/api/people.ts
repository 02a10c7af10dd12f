/*
 * Builds four tables of request functions: the user's own file and joins, the address book,
 * editing an organization, and roles. At load `service` turns a row into a function that fills the
 * path's marks from its arguments, picks out the query or body the row names and hands both to the
 * current sender. The reply interfaces only type `data` in the answering envelope; nothing checks
 * an answer against them at run time. A row that sends a body needs a key in the matching `Bodies`
 * type, or the table doesn't compile. The calls need no order among themselves, but `sendWith`
 * must have set a sender before the first.
 */
import type { addressBookBodies, organizationBodies, roleBodies, userBodies } from '~/model/bodies/people'
import type {
  AddressBookNode,
  EmployeeRecord,
  Gone,
  JoinRequest,
  OrganizationRecord,
  RealNameRecord,
} from '~/model/records/people'
import type { DepartmentId } from '~/model/records/ids'
import type { Option } from '~/model/rules/formFields'
import { type Elsewhere, get, type Id, type Page, post, put, remove, service } from './service'

/** One of a list in somebody's file. */
export type StaffEntry = { id: Id } & Record<string, unknown>

/**
 * Matched to the rows of `userApi` by exact name. A row without a key here, such as `getUserInfo`
 * or `addbankcard`, still works but answers `unknown`, so its caller has to narrow the value.
 * `service` looks names up from the rows' side, so a key that fits no row raises no error: rename
 * both together.
 */
interface UserReplies {
  getOrganization: OrganizationRecord[]
  searchOrganization: Page<OrganizationRecord>
  /**
   * The row's path ends in `?projectId=1`. `lineOf` cuts that off at the question mark and
   * `request` puts it back behind the finished path, so the call takes no argument.
   */
  checkjoinorganization: boolean
  /**
   * Null is an answer like any other here, so callers test `data` before they read a field.
   */
  getLastJoin: JoinRequest | null
  getReal: RealNameRecord | null
  queryreallist: Page<RealNameRecord>
  queryrealdetail: RealNameRecord
  queryorganizelist: Page<JoinRequest>
  /** The person's fields and those of the post. */
  queryIncumbency: Record<string, unknown> | null
  /**
   * This and the next four lists type nothing but `id`; other fields are `unknown` until narrowed.
   * The `id` is what the matching put and delete rows take first: `putbankcard(7, body)` goes to
   * `api/v1/employee/bank/card/7`.
   */
  querybankcard: StaffEntry[]
  queryeducational: StaffEntry[]
  querywork: StaffEntry[]
  queryemergency: StaffEntry[]
  queryfamily: StaffEntry[]
}

/**
 * `getdepartment` and `deldepartment` have no key and answer `unknown`. Their table passes no
 * common switches, so, unlike in `userApi`, the loading indicator and the organization are on
 * wherever a row doesn't turn them off.
 */
interface AddressBookReplies {
  addepartment: DepartmentId
  /**
   * The path holds `{.id}`, so the call takes a record and not a bare id: `getAddressBook({ id: 9
   * })` asks for `api/v1/address/book/list/tree/9`. The row names neither query nor body, so the
   * record's other fields are not sent.
   */
  getAddressBook: AddressBookNode[]
  searchPeople: Page<AddressBookNode>
  belongList: OrganizationRecord[]
  getPeopleAll: Page<EmployeeRecord>
  /**
   * The row turns off both the loading indicator and the failure notice, so a caller who cares
   * about a failure has to handle it.
   */
  getGone: Gone[]
  getPeopleOrganizationIm: { imId: string; organizations: { name: string }[] }[]
}

/** Real-name check, organizations and joins, department membership, the own employee file. */
export const userApi = service<UserReplies, typeof userBodies & Elsewhere<'uploadImg'>>({
  loading: false,
  organization: false,
})({
  uploadImg: post('real/idcard/upload', 'body', { loading: true }),
  addReal: post('real', 'body', { loading: true }),
  getReal: get('real/own/detail', { loading: true }),
  getOrganization: get('organization/own/list', { loading: true }),
  getAllOrganization: get('organization/tree', 'query', { loading: true }),
  searchOrganization: get('organization/list', 'query', { loading: true }),
  joinOrganization: post('organization/join', 'query', { loading: true }),
  uphold: post('attachment/upload', 'query', { loading: true, organization: true }),
  getUserInfo: get('employee/person/{.id}', { loading: true, organization: true }),
  putUserInfo: put('employee/person/{.id}', { loading: true, organization: true }),
  putImage: put('user/avatar', 'body', { loading: true, organization: true }),
  queryreallist: get('real/list', 'query'),
  queryrealdetail: get('real/detail/{id}'),
  passIdcard: put('real/idcard/{id}/audit:pass'),
  failIdcard: put('real/idcard/audit:fail', 'body'),
  queryorganizelist: get('organization/join/list', 'query', { organization: true }),
  passOrganize: put('organization/join/{id}/audit:pass'),
  failOrganize: put('organization/join/{id}/audit:fail'),
  joindepartment: post('department/invite/join', 'body'),
  passdepartment: put('department/invite/join/{id}/audit:pass'),
  refusedepartment: put('department/invite/join/{id}/audit:refuse'),
  applydepartment: post('department/apply/join/{departmentId}'),
  applypassdepartment: put('department/apply/join/{id}/audit:pass'),
  applyrefusedepartment: put('department/apply/join/{id}/audit:refuse'),
  setdepartmenthead: post('department/made/head', 'body'),
  passdepartmenthead: put('department/made/head/{id}/audit:pass'),
  refusedepartmenthead: put('department/mead/head/{id}/audit:refuse'),
  changeemployee: post('employee/person/change', 'body'),
  queryIncumbency: get('employee/own'),
  changeIncumbency: post('employee/change', 'body'),
  addprojectuser: put('user/revise/person', 'body'),
  checkjoinorganization: get('organization/check/apply/join?projectId=1'),
  getLastJoin: get('organization/join/own'),
  projectjoinpass: put('organization/project/join/{id}/audit:pass'),
  projectjoinfail: put('organization/project/join/{id}/audit:fail'),
  querybankcard: get('employee/bank/card/own'),
  addbankcard: post('employee/bank/card', 'body'),
  putbankcard: put('employee/bank/card/{id}', 'body'),
  delbankcard: remove('employee/bank/card/{id}'),
  queryeducational: get('employee/educational/experience/own'),
  addeducational: post('employee/educational/experience', 'body'),
  puteducational: put('employee/educational/experience/{id}', 'body'),
  deleducational: remove('employee/educational/experience/{id}'),
  querywork: get('employee/work/experience/own'),
  addwork: post('employee/work/experience', 'body'),
  putwork: put('employee/work/experience/{id}', 'body'),
  delwork: remove('employee/work/experience/{id}'),
  queryemergency: get('employee/emergency/contact/own'),
  addemergency: post('employee/emergency/contact', 'body'),
  putemergency: put('employee/emergency/contact/{id}', 'body'),
  delemergency: remove('employee/emergency/contact/{id}'),
  queryfamily: get('employee/family/members/own'),
  addfamily: post('employee/family/members', 'body'),
  putfamily: put('employee/family/members/{id}', 'body'),
  delfamily: remove('employee/family/members/{id}'),
})

/** The address-book tree, people search, departments, and who belongs where. */
export const addressBookApi = service<AddressBookReplies, typeof addressBookBodies>()({
  getAddressBook: get('address/book/list/tree/{.id}'),
  getdepartment: get('department/list', 'query', { loading: false }),
  searchPeople: get('address/book/list', 'query'),
  addepartment: post('department', 'body'),
  deldepartment: remove('department/{.id}'),
  belongList: get('organization/own/belong/list', 'query'),
  getPeopleAll: get('employee/list', 'query', { loading: false }),
  getGone: get('employee/gone', 'query', { loading: false, toast: false }),
  getPeopleOrganizationIm: get('user/im/organization', { loading: false }),
})

/** Creating and editing an organization. */
export const organizationAdminApi = service<object, typeof organizationBodies>({ organization: false })({
  addOrganization: post('organization', 'body'),
  putOrganization: put('organization/{.id}', 'body'),
})

/**
 * `addrole` and `delrole` answer `unknown`. The mark in `delrole` is called `code`, but marks
 * without a dot are filled by position, so the call takes the bare value as its first argument.
 */
interface RoleReplies {
  querymanager: Option[]
  roleallocation: AddressBookNode[]
}

/** Function roles and their holders. */
export const roleManagerApi = service<RoleReplies, typeof roleBodies>({ loading: false, organization: false })({
  querymanager: get('role/manager/list'),
  roleallocation: get('user/role', 'query'),
  addrole: post('authorize/organize', 'body'),
  delrole: remove('authorize/organize/{code}'),
})
