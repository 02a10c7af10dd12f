import type { loginBodies } from '~/model/bodies/login'
import { type Id, post, put, service } from './service'
import type { LoginReply, OrganizationRecord } from '~/model/records/people'

interface Replies {
  /** The ticket that goes back with the code. */
  getMobile: string
  getToken: LoginReply
  refreshToken: { token: string; roles: string[]; userId: Id; organization?: OrganizationRecord }
  getImtoken: { token: string }
}

/** SMS ticket, login, token refresh, logout and the message token. */
export const loginApi = service<Replies, typeof loginBodies>({ loading: false, organization: false })({
  getMobile: post('common/sms/ticket', 'query', { loading: true, bearer: false }),
  getToken: post('oauth/sms', 'body', { loading: true, bearer: false }),
  updateOpenld: post('wx/openId/uphold', 'query'),
  refreshToken: post('common/token/refresh', 'query'),
  quitlogin: put('wx/quit/login'),
  // The message list says by itself that it isn't connected.
  getImtoken: post('im/login', 'query', { organization: true, toast: false }),
})
