import { type Id, service } from './service'
import type { LoginReply, OrganizationRecord } from '~/model/records/people'

interface Replies {
  /** The ticket that goes back with the code. */
  getMobile: string
  getToken: LoginReply
  refreshToken: { token: string; roles: string[]; userId: Id; organization?: OrganizationRecord }
  getImtoken: { token: string }
}

/** SMS ticket, login, token refresh, logout and the message token. */
export const loginApi = service<Replies>()('LO', {
  getMobile: 'OB: POST common/sms/ticket ?',
  getToken: 'OB: POST oauth/sms body',
  updateOpenld: 'POST wx/openId/uphold ?',
  refreshToken: 'POST common/token/refresh ?',
  quitlogin: 'PUT wx/quit/login',
  // The message list says by itself that it isn't connected.
  getImtoken: 'LT: POST im/login ?',
})
