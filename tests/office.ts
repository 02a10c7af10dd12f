import type { AddressInfo } from 'node:net'
import { buildServer } from '~/server/app'
import { openOffice } from '~/server/core/office'
import type { PushSettings } from '~/server/core/notices/push'
import type { FeatureContext } from '~/server/core/featureContext'
import type { Settings } from '~/server/core/settings'
import { explainQueries, refuseWalks } from './queryPlans'
import { furnish } from '~/server/demo'

/** An office in memory with its demo staff, listening on a free port. */
export const openTestOffice = async ({
  rooms,
  push,
  mqtt,
  cameras,
  settings,
  scenes = false,
}: {
  /** Others than those of the demo. */ settings?: Settings
  push?: PushSettings
  mqtt?: Settings['mqtt']
  cameras?: Settings['cameras']
  rooms?: (rooms: Pick<FeatureContext, 'app' | 'office'>) => void
  /** With all that a first start shows. */ scenes?: boolean
} = {}) => {
  const office = openOffice(
    settings ?? {
      port: 0,
      data: ':memory:',
      timeZone: 'Asia/Shanghai',
      demo: true,
      demoPassword: 'halvo-demo',
      secret: 'test',
      push,
      mqtt,
      cameras,
    },
  )
  explainQueries(office.store)
  await furnish(office)
  office.demo.isFresh = scenes
  const app = await buildServer(office)
  rooms?.({ app, office })
  await app.listen({ port: 0, host: '127.0.0.1' })
  const address = `http://127.0.0.1:${(app.server.address() as AddressInfo).port}`
  const account = (mobile: string) => office.staff.accounts.first({ mobile })!

  const placeOf = (mobile: string) => office.staff.organizationsOf(account(mobile).id)[0]?.id ?? null
  const token = (mobile: string) =>
    office.sessions.open({
      userId: account(mobile).id,
      organizationId: placeOf(mobile),
      deviceToken: null,
      clientId: null,
    })

  /** Sends a request as somebody, with their first organization. */
  const as = (mobile: string) => {
    const organizationId = placeOf(mobile)
    const own = token(mobile)
    return async (method: string, path: string, body?: object) => {
      const reply = await app.inject({
        method: method as 'GET',
        url: `/api/v1/${path}`,
        headers: { authorization: `Bearer ${own}`, ...(organizationId ? { id: String(organizationId) } : {}) },
        payload: body,
      })
      return reply.json()
    }
  }
  /** What a browser sends along for files once its user's messages are open. */
  const pass = (mobile: string) => ({ cookie: `im=${office.im.tokens.issue(account(mobile).id, 'phone', 2)}` })
  return { office, app, address, account, token, as, pass, close: () => app.close().then(refuseWalks) }
}
