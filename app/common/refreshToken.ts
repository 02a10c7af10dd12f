import { loginApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import { storage } from '~/app/frame/storage'

/** A new token for an organization, that of the session when none is named. */
export const refreshToken = (organizationId?: Id | null, joinMessageId?: Id) =>
  loginApi.refreshToken({
    organizationId: organizationId || storage.get('OrganizingId'),
    deviceToken: storage.get('deviceToken') ?? '',
    projectId: 1,
    ...(joinMessageId ? { joinMessageId } : {}),
  })
