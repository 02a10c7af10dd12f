import type {
  AddressBookNode,
  EmployeeRecord,
  JoinRequest,
  OrganizationRecord,
  RealNameRecord,
} from '~/model/records/people'
import type { Option } from '~/model/rules/formFields'
import { type Id, type Page, service } from './service'

/** One of a list in somebody's file. */
export type StaffEntry = { id: Id } & Record<string, unknown>

interface UserReplies {
  getOrganization: OrganizationRecord[]
  searchOrganization: Page<OrganizationRecord>
  checkjoinorganization: boolean
  getLastJoin: JoinRequest | null
  getReal: RealNameRecord | null
  queryreallist: Page<RealNameRecord>
  queryrealdetail: RealNameRecord
  queryorganizelist: Page<JoinRequest>
  /** The person's fields and those of the post. */
  queryIncumbency: Record<string, unknown> | null
  querybankcard: StaffEntry[]
  queryeducational: StaffEntry[]
  querywork: StaffEntry[]
  queryemergency: StaffEntry[]
  queryfamily: StaffEntry[]
}

interface AddressBookReplies {
  getAddressBook: AddressBookNode[]
  searchPeople: Page<AddressBookNode>
  belongList: OrganizationRecord[]
  getPeopleAll: Page<EmployeeRecord>
  getPeopleOrganizationIm: { imId: string; organizations: { name: string }[] }[]
}

/** Real-name check, organizations and joins, department membership, the own employee file. */
export const userApi = service<UserReplies>()('LO', {
  uploadImg: 'O: POST real/idcard/upload body',
  addReal: 'O: POST real body',
  getReal: 'O: GET real/own/detail',
  getOrganization: 'O: GET organization/own/list',
  getAllOrganization: 'O: GET organization/tree ?',
  searchOrganization: 'O: GET organization/list ?',
  joinOrganization: 'O: POST organization/join ?',
  uphold: '-: POST attachment/upload ?',
  getUserInfo: '-: GET employee/person/{.id}',
  putUserInfo: '-: PUT employee/person/{.id}',
  putImage: '-: PUT user/avatar body',
  queryreallist: 'GET real/list ?',
  queryrealdetail: 'GET real/detail/{id}',
  passIdcard: 'PUT real/idcard/{id}/audit:pass',
  failIdcard: 'PUT real/idcard/audit:fail body',
  queryorganizelist: 'L: GET organization/join/list ?',
  passOrganize: 'PUT organization/join/{id}/audit:pass',
  failOrganize: 'PUT organization/join/{id}/audit:fail',
  joindepartment: 'POST department/invite/join body',
  passdepartment: 'PUT department/invite/join/{id}/audit:pass',
  refusedepartment: 'PUT department/invite/join/{id}/audit:refuse',
  applydepartment: 'POST department/apply/join/{departmentId}',
  applypassdepartment: 'PUT department/apply/join/{id}/audit:pass',
  applyrefusedepartment: 'PUT department/apply/join/{id}/audit:refuse',
  setdepartmenthead: 'POST department/made/head body',
  passdepartmenthead: 'PUT department/made/head/{id}/audit:pass',
  refusedepartmenthead: 'PUT department/mead/head/{id}/audit:refuse',
  changeemployee: 'POST employee/person/change body',
  queryIncumbency: 'GET employee/own',
  changeIncumbency: 'POST employee/change body',
  addprojectuser: 'PUT user/revise/person body',
  checkjoinorganization: 'GET organization/check/apply/join?projectId=1',
  getLastJoin: 'GET organization/join/own',
  projectjoinpass: 'PUT organization/project/join/{id}/audit:pass',
  projectjoinfail: 'PUT organization/project/join/{id}/audit:fail',
  querybankcard: 'GET employee/bank/card/own',
  addbankcard: 'POST employee/bank/card body',
  putbankcard: 'PUT employee/bank/card/{id} body',
  delbankcard: 'DELETE employee/bank/card/{id}',
  queryeducational: 'GET employee/educational/experience/own',
  addeducational: 'POST employee/educational/experience body',
  puteducational: 'PUT employee/educational/experience/{id} body',
  deleducational: 'DELETE employee/educational/experience/{id}',
  querywork: 'GET employee/work/experience/own',
  addwork: 'POST employee/work/experience body',
  putwork: 'PUT employee/work/experience/{id} body',
  delwork: 'DELETE employee/work/experience/{id}',
  queryemergency: 'GET employee/emergency/contact/own',
  addemergency: 'POST employee/emergency/contact body',
  putemergency: 'PUT employee/emergency/contact/{id} body',
  delemergency: 'DELETE employee/emergency/contact/{id}',
  queryfamily: 'GET employee/family/members/own',
  addfamily: 'POST employee/family/members body',
  putfamily: 'PUT employee/family/members/{id} body',
  delfamily: 'DELETE employee/family/members/{id}',
})

/** The address-book tree, people search, departments, and who belongs where. */
export const addressBookApi = service<AddressBookReplies>()('', {
  getAddressBook: 'GET address/book/list/tree/{.id}',
  getdepartment: 'L: GET department/list ?',
  searchPeople: 'GET address/book/list ?',
  addepartment: 'POST department body',
  deldepartment: 'DELETE department/{.id}',
  belongList: 'GET organization/own/belong/list ?',
  getPeopleAll: 'L: GET employee/list ?',
  getPeopleOrganizationIm: 'L: GET user/im/organization',
})

/** Creating and editing an organization. */
export const organizationAdminApi = service()('O', {
  addOrganization: 'POST organization body',
  putOrganization: 'PUT organization/{.id} body',
})

interface RoleReplies {
  querymanager: Option[]
  roleallocation: AddressBookNode[]
}

/** Function roles and their holders. */
export const roleManagerApi = service<RoleReplies>()('LO', {
  querymanager: 'GET role/manager/list',
  roleallocation: 'GET user/role ?',
  addrole: 'POST authorize/organize body',
  delrole: 'DELETE authorize/organize/{code}',
})
