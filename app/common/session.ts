import { ask, type Question } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/appFaults'
import { fetchCode } from '~/app/frame/appVersion'
import { dropUnnamed } from '~/app/frame/files'
import { lasting, ownId, storage, type StorageKeys, tabStorage } from '~/app/frame/storage'
import { relaunch } from '~/app/frame/pages'
import { dropAlarms } from './alarms'
import { dropDrafts } from './form/dropDrafts'
import { forgetNotices } from './unreadNotices'
import type { Id } from '~/model/api/service'
import type { LoginReply, OrganizationRecord } from '~/model/records/people'

declare module '~/app/frame/storage' {
  interface StorageKeys {
    token: string
    imLoginResponse: LoginReply['imLoginResponse']
    /** Under it pushes reach this phone. */
    deviceToken: string
    userId: Id
    /** The office tells it as 0 or 1. */
    isRealName: boolean | number
    ifBelongToEnterprise: boolean
    roles: string[]
    OrganizingId: Id
    Organizing: OrganizationRecord
  }
  interface LastingKeys {
    userId: Id
  }
}

/** How a session begins on this phone, goes on for another company, and ends; `refreshToken` renews its token. */

/** The message client comes after the first screen; whoever needs it waits for it. */
export const messaging = () => fetchCode(() => import('~/app/im')).then(it => it.client)

/** For whom a page is, and what is asked: a person in a company. */
export const whose = () => [storage.get('userId'), storage.get('OrganizingId')]
/** Who has just logged in, or entered a first company, is nobody else. */
export const isForOthers = (before: unknown) => {
  const now = whose()
  return Array.isArray(before) && before.some((it, at) => it !== undefined && String(it) !== String(now[at]))
}

export const isLoggedIn = () => !!storage.get('token')

/** Until one is entered or chosen anew. */
export const forgetOrganization = () => storage.remove('OrganizingId', 'Organizing')

/** Whose drafts and chats lie here, also while another phone has logged them out. */
export const lastUser = 'userId'
export const seenFilms = 'courseSeen'

/** Messages, patrols and the like that the office doesn't have yet. */
const unsent = () => [...lasting.keys('unsent '), ...lasting.keys('outbox ')]

/** What has been made is never lost without a word: whoever says no stays. */
export const mayDropUnsent = async (question: Question) => {
  const { length } = unsent()
  return !length || ask({ title: `还有${length}条内容未发送`, ...question })
}

/** Of whoever was here only what still waits to be sent for them stays, with what is in `kept` and the files that it names. */
const forgetUser = (kept: (keyof StorageKeys)[]) => {
  storage.clear({ except: kept })
  lasting.remove(lastUser)
  dropDrafts()
  dropAlarms()
  forgetNotices()
  tabStorage.clear()
  dropUnnamed().catch(reportFault)
}

/** They have left this phone for good, or to somebody else: nothing waits for them any more. */
export const forgetAll = (kept: (keyof StorageKeys)[]) => {
  lasting.remove(...unsent(), seenFilms)
  forgetUser(kept)
}

export const isSomebodyElse = ({ userId }: Pick<LoginReply, 'userId'>) => {
  const before = storage.get('userId') ?? lasting.get(lastUser)
  return before !== undefined && String(before) !== String(userId)
}

/** The phone's, whoever uses it. */
const theme = ['primarycolor', 'primarytype'] as const

/** After a login; answers whether somebody else was here before. */
export const loggedIn = (reply: LoginReply): boolean => {
  const other = isSomebodyElse(reply)
  if (other) {
    // It was opened after their session had ended.
    const link = tabStorage.get('link')
    forgetAll(['micFileList', ...theme])
    if (link) tabStorage.set('link', link)
  }
  lasting.set(lastUser, reply.userId)
  storage.set('imLoginResponse', reply.imLoginResponse)
  storage.set('token', reply.token)
  storage.set('isRealName', reply.isRealName)
  storage.set('ifBelongToEnterprise', reply.ifBelongToEnterprise)
  storage.set('roles', reply.roles)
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

/** The user works for another organization from now on: its messages show, and of the earlier one only what they have half typed waits for their return. */
export const switched = (
  reply: { roles: string[]; userId: Id },
  organizationId: Id,
  organization?: OrganizationRecord,
) => {
  storage.clear({ except: ['token', 'imLoginResponse', 'deviceToken', ...theme] })
  forgetNotices()
  storage.set('userId', reply.userId)
  storage.set('isRealName', true)
  storage.set('ifBelongToEnterprise', true)
  storage.set('OrganizingId', organizationId)
  refreshed(reply, organization)
  return relaunch('/pages/index/index')
}

export const connectMessages = () => {
  const login = storage.get('imLoginResponse')
  if (login) void messaging().then(client => client.connect(login.userId, login.token))
}

/** Ends everything of this user: nothing of the earlier pages or chats survives. */
export const endSession = () => {
  void messaging().then(client => client.disconnect())
  forgetUser([])
  void relaunch('/pages/login/login')
}
