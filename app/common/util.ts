import { loginApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import { checkCurrentTimeStatus } from '~/model/rules/clockWindow'
import * as coordinates from '~/model/rules/coordinates'
import * as days from '~/model/rules/days'
import { serialize } from '~/model/rules/serialize'
import * as tree from '~/model/rules/tree'
import { storage } from '~/app/frame/storage'

const { VITE_BASE_URL, VITE_PICTURE_URL, VITE_EDITION } = import.meta.env

/** What pages of all features share: this build's addresses and edition, the rules, and the session's rights. */
export const util = {
  ...days,
  ...tree,
  ...coordinates,
  checkCurrentTimeStatus,
  serialize,

  BASE_URL: (VITE_BASE_URL as string) || '/',
  BASEImage_URL: (VITE_PICTURE_URL as string) || '/static/',
  projectId: 1,
  currentProject: (VITE_EDITION === 'PROJECT' ? 'PROJECT' : 'OA') as 'OA' | 'PROJECT',

  /** Holds the user one of these roles, where they are now? */
  accessControl: (roles: string[]) => (storage.get<string[]>('roles') ?? []).some(role => roles.includes(role)),

  /** A new token for an organization, that of the session when none is named. */
  refresh: (organizationId?: Id | null, joinMessageId?: Id) =>
    loginApi.refreshToken({
      organizationId: organizationId || storage.get('OrganizingId'),
      deviceToken: storage.get('deviceToken') ?? '',
      projectId: 1,
      ...(joinMessageId ? { joinMessageId } : {}),
    }),
}
