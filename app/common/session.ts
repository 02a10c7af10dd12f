import { ownId, storage } from '~/app/frame/storage'
import { relaunch } from '~/app/frame/pages'
import { dropDrafts } from './form/drafts'
import type { Id } from '~/model/api/service'
import type { LoginReply, OrganizationRecord } from '~/model/records/people'

/** The session keys are written and cleared here alone; only `refreshToken` changes the token. */

/** The message client comes after the first screen; whoever needs it waits for it. */
export const messaging = () => import('~/app/im').then(it => it.client)

export const isLoggedIn = () => !!storage.get('token')

/** Until one is entered or chosen anew. */
export const forgetOrganization = () => {
  for (const key of ['OrganizingId', 'Organizing']) storage.remove(key)
}

/** After a login; answers whether somebody else was here before. */
export const loggedIn = (reply: LoginReply): boolean => {
  const before = storage.get('userId')
  const other = before !== undefined && String(before) !== String(reply.userId)
  if (other) {
    forgetOrganization()
    for (const key of ['userdata', 'chats']) storage.remove(key)
    dropDrafts()
  }
  storage.set('imLoginResponse', reply.imLoginResponse)
  storage.set('token', reply.token)
  storage.set('isRealName', reply.isRealName)
  storage.set('ifBelongToEnterprise', reply.ifBelongToEnterprise)
  storage.set('roles', reply.roles)
  // Under it pushes reach this phone.
  storage.set('deviceToken', ownId('pushId'))
  return other
}

/** After the token was refreshed for an organization. */
export const refreshed = (
  reply: { roles: string[]; organization?: OrganizationRecord },
  organization = reply.organization,
) => {
  storage.set('roles', reply.roles)
  if (!organization) return
  storage.set('OrganizingId', organization.id)
  storage.set('Organizing', organization)
  storage.set('ifBelongToEnterprise', true)
}

/** The user works for another organization from now on: of the earlier one only what they have half typed waits for their return. */
export const switched = (
  reply: { roles: string[]; userId: Id },
  organizationId: Id,
  organization?: OrganizationRecord,
) => {
  const kept = ['token', 'imLoginResponse', 'deviceToken'].map(key => [key, storage.get(key)] as const)
  storage.clear()
  for (const [key, value] of kept) storage.set(key, value)
  storage.set('userId', reply.userId)
  storage.set('isRealName', true)
  storage.set('ifBelongToEnterprise', true)
  storage.set('OrganizingId', organizationId)
  refreshed(reply, organization)
}

export const connectMessages = () => {
  const login = storage.get<LoginReply['imLoginResponse']>('imLoginResponse')
  if (login) void messaging().then(client => client.connect(login.userId, login.token))
}

/** Ends everything of this user: nothing of the earlier pages or chats survives. */
export const endSession = () => {
  void messaging().then(client => client.disconnect())
  storage.clear()
  dropDrafts()
  void relaunch('/pages/login/login')
}
