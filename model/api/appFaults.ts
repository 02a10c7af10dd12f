import type { faultBodies } from '~/model/bodies/appFaults'
import { post, service } from './service'

/** What goes wrong in the app itself, for whoever keeps the office. */
export const faultApi = service<object, typeof faultBodies>({
  loading: false,
  organization: false,
  bearer: false,
  toast: false,
})({
  tell: post('common/fault', 'body'),
})
