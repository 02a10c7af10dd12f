import type { AddressInfo } from 'node:net'
import type { FastifyInstance } from 'fastify'
import { type Envelope, type Line, type Query, sendWith } from '~/model/api/service'
import { queryText } from '~/model/rules/queryText'
import { buildServer } from '~/server/app'
import { blockedThread } from '~/server/core/jobs/blockedThread'
import { openOffice } from '~/server/core/office'
import type { PushSettings } from '~/server/core/notices/pushDelivery'
import type { FeatureContext } from '~/server/core/featureContext'
import type { Settings } from '~/server/core/settings'
import { explainQueries, refuseWalks } from './queryPlans'
import { furnish, playScenes } from '~/server/demo'

/** Carries a request out as the app's own sender does. */
export const injectLine = (
  app: FastifyInstance,
  { token, company, once }: { token: string; company: number | null; once?: string },
  line: Line,
  path: string,
  data: Query | undefined,
) => {
  const query = line.takes === 'query' && data ? queryText(data) : ''
  return app.inject({
    method: line.method,
    url: `/${path}${query && (path.includes('?') ? '&' : '?')}${query}`,
    headers: {
      ...(line.bearer ? { authorization: `Bearer ${token}` } : {}),
      ...(line.organization && company ? { id: String(company) } : {}),
      ...(once ? { once } : {}),
    },
    payload: line.takes === 'body' ? (data ?? {}) : undefined,
  })
}
/** What the office answers; where it refuses, the test fails with its reason. */
export const granted = async <Answer extends Envelope>(asked: Promise<Answer>): Promise<Answer['data']> => {
  const { code, msg, data } = await asked
  if (code) throw new Error(`${code} ${msg}`)
  return data
}
const nobody = () => Promise.reject(new Error('who asks?'))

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
  /** With all that a first start shows, or with these parts of it. */ scenes?: boolean | string[]
} = {}) => {
  // On a busy machine everything blocks the thread, and tests compare what else stands on the terminal.
  blockedThread.noticeable = Infinity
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
  office.demo.isFresh = scenes === true
  const app = await buildServer(office)
  if (Array.isArray(scenes)) await playScenes(office, scenes)
  rooms?.({ app, office })
  await app.listen({ port: 0, host: '127.0.0.1' })
  const address = `http://127.0.0.1:${(app.server.address() as AddressInfo).port}`
  const account = (mobile: string) => office.staff.accounts.first({ mobile })!

  const placeOf = (mobile: string) => office.staff.organizationsOf(account(mobile).id)[0]?.id ?? null
  const token = (mobile: string, organizationId = placeOf(mobile)) =>
    office.sessions.open({
      userId: account(mobile).id,
      organizationId,
      deviceToken: null,
      clientId: null,
    })

  /** Asks as a page of theirs does: `ask(boss, () => attendanceApi.clockIn(body))`; their phone stands in their first company, or in another one. */
  const ask = <T>(mobile: string, request: () => T, company = placeOf(mobile)): T => {
    const asker = { token: token(mobile, company), company }
    sendWith(async (...asked) => (await injectLine(app, asker, ...asked)).json<Envelope>())
    try {
      return request()
    } finally {
      sendWith(nobody)
    }
  }

  /** Sends whatever somebody else's phone might, with their first organization. */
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
  return { office, app, address, account, token, ask, as, pass, close: () => app.close().then(refuseWalks) }
}
