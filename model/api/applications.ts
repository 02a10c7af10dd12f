import { service } from './service'

/** Application templates, submission, approval and signing. */
export const applicationApi = service()('', {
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
