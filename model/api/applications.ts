import type { ApplicationRecord, ApplicationTemplate } from '~/model/records/applications'
import type { applicationBodies } from '~/model/bodies/applications'
import { get, type Page, post, put, remove, service } from './service'

interface Replies {
  getTemplate: ApplicationTemplate[]
  audit: Page<ApplicationRecord>
  copy: Page<ApplicationRecord>
  myApplication: Page<ApplicationRecord>
  auditDetail: ApplicationRecord
  seesign: { url: string }
}

/** Application templates, submission, approval and signing. */
export const applicationApi = service<Replies, typeof applicationBodies>()({
  getTemplate: get('application/template/me', 'query'),
  submit: post('application/submit', 'body'),
  delAttachment: remove('attachment/{id}'),
  audit: get('application/audit/list/me', 'query'),
  copy: get('application/copy/list/me', 'query'),
  myApplication: get('application/list/me', 'query'),
  auditPass: put('audit/pass', 'body'),
  auditReject: put('audit/reject', 'body'),
  applicationRevoke: put('application/{id}/revoke', 'body'),
  expedite: put('application/urging/{id}', 'body'),
  auditDetail: get('audit/detail', 'query'),
  seesign: get('document/gain/sign', 'query', { loading: false, organization: false }),
})
