import type { FastifyRequest } from 'fastify'
import type { OrganizationId } from '~/model/records/ids'
import { versionOf } from '../data/derivedCache'
import type { Stored } from '../data/records'
import type { Office } from '../office'
import { type Account, superAdmin } from '../people/staff'
import { codes, Refusal, refuse, refuseWithout } from '../refusal'
import type { Session } from './sessions'

/** Texts; an absent, empty, "null" or "undefined" value is undefined. */
export type Texts = Record<string, string | undefined>
const textOf = (given: unknown) => {
  const value = String(Array.isArray(given) ? given.at(-1) : (given ?? ''))
  return value === '' || value === 'null' || value === 'undefined' ? undefined : value
}
export const textsOf = (query: unknown) => {
  const found: Texts = {}
  for (const key in query as object) found[key] = textOf((query as Record<string, unknown>)[key])
  return found
}

export const bearer = ({ headers: { authorization = '' } }: Pick<FastifyRequest, 'headers'>) =>
  authorization.startsWith('Bearer ') ? authorization.slice(7) : ''

interface Standing {
  version: number | undefined
  named: OrganizationId | undefined
  user: Stored<Account>
  organizationId: OrganizationId | undefined
  roles: string[]
}
const standings = new WeakMap<Session, Standing>()

/** Who a session's user is in an organization; worked out anew when anybody's account or place has changed. */
const standing = ({ staff }: Office, session: Session, named: OrganizationId | undefined): Standing => {
  const version = versionOf(staff.accounts, staff.memberships)
  const known = standings.get(session)
  if (known && known.version === version && known.named === named) return known
  const user = staff.accounts.get(session.userId) ?? refuse('登录过期，请重新登录', codes.ended)
  if (user.state === 'disabled') refuse('账号已被禁用', codes.disabled)
  const places = staff.memberships.find({ userId: user.id })
  const isEverywhere = staff.rolesOf(user.id, undefined, places).includes(superAdmin)
  const worksFor = (id: OrganizationId | null | undefined) =>
    isEverywhere || places.some(place => place.organizationId === id)
  const organizationId = worksFor(named) ? named : undefined
  // Whoever has left one of their companies would find every page of it empty: the app goes on in another one.
  if (!organizationId && session.organizationId && !worksFor(session.organizationId))
    throw new Refusal('您已离职请重新登录', codes.left, places[0] && { organizationId: places[0].organizationId })
  const found = { version, named, user, organizationId, roles: staff.rolesOf(user.id, organizationId, places) }
  if (version !== undefined) standings.set(session, found)
  return found
}

const sessionOf = (office: Office, request: FastifyRequest) =>
  office.sessions.find(bearer(request)) ?? refuse('登录过期，请重新登录', codes.ended)

export interface Asker {
  user: Stored<Account>
  session: Session
  token: string
  /** The organization that the request is for: only ever one that the user belongs to. */
  organizationId: OrganizationId | undefined
  /** The user's roles in that organization. */
  roles: string[]
  /** Refuses everybody who holds none of the roles. */
  needs(...roles: string[]): void
  /** The organization, refused when there is none or a foreign one was named. */
  here(): OrganizationId
  /** The same for an organization named in the body or the path. */
  belongs(organizationId: unknown): OrganizationId
}

export interface Doorway {
  /** Also who belongs to no company: a newcomer, or somebody who has left. */
  anybody?: boolean
  /** Only who holds one of these in the organization that the request is for. */
  role?: string | string[]
}

/** Who asks, for what organization, with what rights; refused when the session or the membership has ended. */
export const whoAsks = (
  office: Office,
  request: FastifyRequest,
  { role, anybody }: Doorway = {},
): Asker & { query: Texts } => {
  const token = bearer(request)
  const session = sessionOf(office, request)
  office.knownNetworks.works(session.userId, request.ip)
  const query = textsOf(request.query)
  const header = textOf(request.headers.id)
  const named = Number(header ?? query.organizationId ?? session.organizationId) || undefined
  const { user, organizationId, roles } = standing(office, session, named)
  if (!anybody && !office.staff.worksHere(user.id)) refuse('当前账号没有组织机构', codes.noRight)
  const isMember = (id: OrganizationId) =>
    office.staff.memberships.find({ userId: user.id }).some(place => place.organizationId === id) ||
    office.staff.rolesOf(user.id).includes(superAdmin)
  const belongs = (id: unknown) => (isMember(Number(id)) ? Number(id) : refuse('您不属于该组织机构', codes.noRight))
  const needs = (...wanted: string[]) => {
    if (!wanted.some(role => roles.includes(role))) refuseWithout(...wanted)
  }
  if (role) needs(...[role].flat())
  return {
    token,
    session,
    user,
    query,
    organizationId,
    roles,
    needs,
    belongs,
    here: () => (named ? belongs(named) : refuse('请先选择组织机构')),
  }
}
