import type { Id } from '~/model/api/service'
import type { ApplicationTemplate } from '~/model/records/applications'
import type { MeetingRoom } from '~/model/records/meetings'
import type { Values } from '~/model/rules/formFields'
import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf, Tool } from '~/app/pages'
import type { AbnormalDay } from './apply/openForm'

interface Application {
  applicationId: Id
  auditId?: Id
  jobCategory: number
  applicationType: number
  /** 1 decides, 2 reads along, 3 has filed it. */
  isApprover?: 1 | 2 | 3
  OrganizingId: Id
  projectId: Id
}
interface Form {
  item: Pick<ApplicationTemplate, 'jobCategory' | 'applicationType' | 'name'> & Partial<ApplicationTemplate>
  meetList?: MeetingRoom[]
  /** What a re-clock mends, and which side of it. */
  selectItem?: AbnormalDay
  id?: number
  /** What was looked at before is filled in. */
  known?: Values
}

interface Queries {
  '/subpkgApprove/pages/exaMine/exaMine': Tool & { value?: number }
  '/subpkgApprove/pages/exaMine/exaMineDetail': Application
  '/subpkg1/pages/applyFor/applyFor': Form
  '/subpkg1/pages/clockIn/applyFor': NoQuery
  /** Those who decide, or those who get a copy. */
  '/subpkg1/pages/applyFor/contacts': { type: 1 | 2 }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/subpkgApprove/pages/exaMine/exaMine': ['审批', () => import('./home/ApprovalsPage.vue')],
  '/subpkgApprove/pages/exaMine/exaMineDetail': ['', () => import('./detail/ApplicationPage.vue')],
  '/subpkg1/pages/applyFor/applyFor': ['', () => import('./apply/ApplicationForm.vue'), { leadsOn: true }],
  '/subpkg1/pages/clockIn/applyFor': ['', () => import('./apply/AttendanceTypesGrid.vue')],
  '/subpkg1/pages/applyFor/contacts': ['选择联系人', () => import('./apply/OldContactsLinkPage.vue')],
} satisfies PagesOf<Queries>
