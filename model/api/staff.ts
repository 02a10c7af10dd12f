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
import { type Page, service } from './service'

interface PersonnelReplies {
  queryperson: PersonRecord
  queryroster: RosterCounts
  queryrosterlist: Page<EmployeeRecord>
  queryentry: Page<StaffApplication>
  querybecome: Page<StaffApplication>
  querydepart: Page<StaffApplication>
  queryuser: WageUser[]
  queryownwageslist: PayslipEntry[]
  queryownwagesdetail: Payslip
}
interface ProfileReplies {
  getLeaveMemberList: EmployeeLeaveQuotas[]
  getLeaveMemberMe: LeaveQuota[]
}

/** Personal data, roster, HR lists and wages. */
export const personnelApi = service<PersonnelReplies>()('LO', {
  queryperson: 'GET user/person',
  queryroster: 'GET employee/roster ?',
  queryrosterlist: 'GET employee/list ?',
  queryentry: 'GET application/manager/entry/list ?',
  querybecome: 'GET application/manager/become/list ?',
  querydepart: 'GET application/manager/depart/list ?',
  queryuser: 'GET person/wages/manager/user ?',
  addwages: 'POST person/wages body',
  putwages: 'PUT person/wages/{id} body',
  sendwages: 'POST person/wages/release body',
  delwages: 'DELETE person/wages/release/{id}',
  queryownwageslist: 'GET person/wages/own/list',
  queryownwagesdetail: 'GET person/wages/detail/{id} ?',
})

/** Personnel profile, payslips and leave quotas. */
export const personnelProfileApi = service<ProfileReplies>()('LO', {
  queryperson: 'GET personnel/profile',
  querypayslin: 'GET personnel/payslip/list',
  querypayslinlist: 'GET personnel/payslip/detail/{id}',
  qrpayslin: 'PUT personnel/confirm/{id} body',
  queryapply: 'GET personnel/apply/templates',
  becomehead: 'PUT personnel/apply/become/head body',
  queryvacation: 'GET person/vacation/list',
  getLeaveMemberList: 'O: GET leave/member/list ?',
  getLeaveMemberMe: 'O: GET leave/member/list/me ?',
  setLeaveMemberList: 'O: POST leave/member body',
})
