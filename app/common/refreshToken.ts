import { loginApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import { storage } from '~/app/frame/storage'

let last: Promise<unknown> = Promise.resolve()

/**
 * A new token for an organization, that of the session when none is named. A replaced one buys no other: who asks
 * meanwhile waits, until the first has said for which organization the user is here.
 */
export const refreshToken = (organizationId?: Id | null, joinMessageId?: Id) => {
  const next = last.then(async () => {
    const token = storage.get('token')
    const reply = await loginApi.refreshToken({
      organizationId: organizationId || storage.get('OrganizingId'),
      deviceToken: storage.get('deviceToken') ?? '',
      projectId: 1,
      ...(joinMessageId ? { joinMessageId } : {}),
    })
    // After a logout it is for nobody.
    if (!reply.code && storage.get('token') === token) storage.set('token', reply.data.token)
    return reply
  })
  // Whoever asked hears of a failure.
  // eslint-disable-next-line no-restricted-syntax
  last = next.catch(() => {}).then(() => new Promise(resolve => setTimeout(resolve)))
  return next
}
