import type { ApplicationRecord, ApplicationTemplate } from '~/model/records/applications'
import type { applicationBodies } from '~/model/bodies/applications'
import { type Page, service } from './service'

interface Replies {
  getTemplate: ApplicationTemplate[]
  audit: Page<ApplicationRecord>
  copy: Page<ApplicationRecord>
  myApplication: Page<ApplicationRecord>
  auditDetail: ApplicationRecord
  seesign: { url: string }
}

/** Application templates, submission, approval and signing. */
export const applicationApi = service<Replies, typeof applicationBodies>()('', {
  getTemplate: 'GET application/template/me ?',
  submit: 'POST application/submit body',
  delAttachment: 'DELETE attachment/{id}',
  audit: 'GET application/audit/list/me ?',
  copy: 'GET application/copy/list/me ?',
  myApplication: 'GET application/list/me ?',
  auditPass: 'PUT audit/pass body',
  auditReject: 'PUT audit/reject body',
  applicationRevoke: 'PUT application/{id}/revoke body',
  expedite: 'PUT application/urging/{id} body',
  auditDetail: 'GET audit/detail ?',
  seesign: 'LO: GET document/gain/sign ?',
})
