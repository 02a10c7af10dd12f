/*
 * Declares the requests for roster, HR lists and wages in one table and for the personal profile,
 * payslips and leave quotas in another. Both start with the loading indicator and the organization
 * off; the three leave rows turn the indicator back on. `service` makes a function of each row and
 * takes the type of its `data` from the interfaces here.
 */
import type { personnelBodies, profileBodies } from '~/model/bodies/staff'
import type { EmployeeRecord, PersonRecord } from '~/model/records/people'
import type {
  EmployeeLeaveQuotas,
  LeaveQuota,
  Payslip,
  PayslipEntry,
  RosterCounts,
  StaffApplication,
  WageUser,
} from '~/model/records/staff'
import { type Elsewhere, get, type Page, post, put, remove, service } from './service'

/**
 * The four rows that write wages have no key, so their `data` is `unknown`.
 */
interface PersonnelReplies {
  /**
   * Both tables have a `queryperson`. This one reads `user/person` and is typed; the one in
   * `personnelProfileApi` reads `personnel/profile` and answers `unknown`, so they can't be
   * swapped.
   */
  queryperson: PersonRecord
  queryroster: RosterCounts
  queryrosterlist: Page<EmployeeRecord>
  queryentry: Page<StaffApplication>
  querybecome: Page<StaffApplication>
  querydepart: Page<StaffApplication>
  queryuser: WageUser[]
  queryownwageslist: PayslipEntry[]
  /**
   * Takes the payslip's id for the path, then an optional query.
   */
  queryownwagesdetail: Payslip
}
/**
 * Types two of the leave rows. `qrpayslin` and `becomehead` pass the compiler's demand for a body
 * schema through `Elsewhere`, which leaves the fields of their bodies unchecked.
 */
interface ProfileReplies {
  getLeaveMemberList: EmployeeLeaveQuotas[]
  getLeaveMemberMe: LeaveQuota[]
}

/** Personal data, roster, HR lists and wages. */
export const personnelApi = service<PersonnelReplies, typeof personnelBodies>({
  loading: false,
  organization: false,
})({
  queryperson: get('user/person'),
  queryroster: get('employee/roster', 'query'),
  queryrosterlist: get('employee/list', 'query'),
  queryentry: get('application/manager/entry/list', 'query'),
  querybecome: get('application/manager/become/list', 'query'),
  querydepart: get('application/manager/depart/list', 'query'),
  queryuser: get('person/wages/manager/user', 'query'),
  addwages: post('person/wages', 'body'),
  putwages: put('person/wages/{id}', 'body'),
  sendwages: post('person/wages/release', 'body'),
  delwages: remove('person/wages/release/{id}'),
  queryownwageslist: get('person/wages/own/list'),
  queryownwagesdetail: get('person/wages/detail/{id}', 'query'),
})

/** Personnel profile, payslips and leave quotas. */
export const personnelProfileApi = service<
  ProfileReplies,
  typeof profileBodies & Elsewhere<'qrpayslin' | 'becomehead'>
>({
  loading: false,
  organization: false,
})({
  queryperson: get('personnel/profile'),
  querypayslin: get('personnel/payslip/list'),
  querypayslinlist: get('personnel/payslip/detail/{id}'),
  qrpayslin: put('personnel/confirm/{id}', 'body'),
  queryapply: get('personnel/apply/templates'),
  becomehead: put('personnel/apply/become/head', 'body'),
  queryvacation: get('person/vacation/list'),
  getLeaveMemberList: get('leave/member/list', 'query', { loading: true }),
  getLeaveMemberMe: get('leave/member/list/me', 'query', { loading: true }),
  setLeaveMemberList: post('leave/member', 'body', { loading: true }),
})
