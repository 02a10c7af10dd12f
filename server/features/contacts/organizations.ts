import { organizationAdminApi, pmProjectApi, userApi } from '~/model/api'
import { organizationBodies } from '~/model/bodies/people'
import type { UserId } from '~/model/records/ids'
import { passed, pending, rejected } from '~/model/rules/decisionStates'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { pageOf, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { peopleManagers, superAdmin } from '../../core/people/staff'
import type { JoinRequest, JoinRequests } from './joinRequests'

/** What the app sends for an organization that stands alone. */
const none = -1

export const serveOrganizations = ({ office, serve }: FeatureContext, asked: JoinRequests) => {
  const { requests, joins, applicant } = asked
  const { organizations, organizationsOf, membership, people, deciders, leads, manage, changed, runs } = office.staff

  /** The organization above; never the organization itself or one below it. */
  const above = (parentId: number | null | undefined, id?: number) => {
    if (parentId == null || parentId === none) return null
    for (let at: number | null = parentId; at !== null; at = organizations.get(at)?.parentId ?? null)
      if (at === id) refuse('父组织机构不能是本机构或其下级')
    return organizations.get(parentId)?.id ?? refuse('父组织机构不存在', codes.notFound)
  }

  const join =
    (isProject = false) =>
    ({ query, user }: Asked) => {
      const organization = organizations.get(query.organizationId) ?? refuse('组织机构不存在', codes.notFound)
      if (!user.isRealName) refuse('请先进行实名')
      if (membership(user.id, organization.id)) refuse('您已在该组织机构')
      if (office.staff.held(user.id, organization.id).some(it => it.heldUntil)) refuse('您今日刚离职，请明天再申请加入')
      const request: JoinRequest = {
        what: 'organization',
        userId: user.id,
        organizationId: organization.id,
        departmentId: null,
        originalName: organizations.get(query.nowOrganizationId)?.name ?? '',
        nowName: organization.name,
        status: pending,
        created: Date.now(),
        ...(isProject ? { isProject } : {}),
      }
      const enter = asked.offers(request)
      if (enter) {
        const from = enter()
        return done(from ? `您将于${from}加入${organization.name}` : `您已加入${organization.name}`)
      }
      const isWaiting = joins.waiting(request)
      // From now on it is their own.
      requests.change(joins.ask(request).id, { entryId: undefined })
      return done(isWaiting ? '申请正在审核中，已再次提醒管理员' : '提交成功，请等待管理员审核')
    }

  /** How somebody is put out again whom a manager had let in by this request; whom an entry has placed since, that one takes back. */
  const afterwards = ({ status, userId, organizationId }: JoinRequest, by: UserId) =>
    status === passed && runs(by, organizationId)(organizationId) && !membership(userId, organizationId)?.firstDay
      ? asked.putOut(userId, organizationId)
      : undefined
  const decision =
    (status: typeof passed | typeof rejected) =>
    ({ params, user }: Asked) => {
      const request = requests.get(params.id)
      if (request?.what !== 'organization') return refuse('申请不存在', codes.notFound)
      const takeOut = status === rejected && afterwards(request, user.id)
      if (takeOut) {
        takeOut()
        requests.change(request.id, { status })
      } else joins.decide(user.id, request.id, status)
      return done(status === passed ? '同意成功' : '驳回成功')
    }

  const record = ({ id, userId, nowName, status }: Stored<JoinRequest>) => ({
    organizationUserId: id,
    userName: applicant(userId),
    organizationName: nowName,
    status,
  })

  serve(userApi, {
    getOrganization: {
      anybody: true,
      run({ user }) {
        const counted = office.notices.counted(user.id)
        const own = organizationsOf(user.id)
        return own.map(it => ({ ...it, isOneOfSeveral: own.length > 1, waits: counted.get(it.id) }))
      },
    },
    searchOrganization: {
      anybody: true,
      run({ query }) {
        const where = { name: { like: query.name ?? '' } }
        const found = organizations.find(where).filter(it => query.unlisted !== '1' || !it.unlisted)
        return pageOf(found, query)
      },
    },
    joinOrganization: { anybody: true, run: join() },
    checkjoinorganization: {
      anybody: true,
      run: ({ user }) => requests.count({ what: 'organization', userId: user.id, status: pending }) > 0,
    },
    getLastJoin: {
      anybody: true,
      run({ user }) {
        const last = requests.first({ what: 'organization', userId: user.id }, '-id')
        return last ? record(last) : null
      },
    },

    queryorganizelist({ query, needs, roles, user }) {
      // Of all companies that they decide for, wherever they are at work now.
      const own = organizations.find().flatMap(({ id }) => (deciders(id).userIds.includes(user.id) ? id : []))
      if (!own.length) needs(...peopleManagers)
      const organizationId = roles.includes(superAdmin) ? undefined : own
      const { records, total } = requests.page(
        query,
        {
          what: 'organization',
          organizationId,
          status: Number(query.status ?? 0),
          nowName: { like: query.name ?? '' },
        },
        '-id',
      )
      return {
        records: records.map(request => ({
          ...record(request),
          ...(afterwards(request, user.id) ? { mayReject: true } : {}),
        })),
        total,
      }
    },
    passOrganize: decision(passed),
    failOrganize: decision(rejected),
    projectjoinpass: decision(passed),
    projectjoinfail: decision(rejected),
  })
  serve(pmProjectApi, { joinOrganizingId: { anybody: true, run: join(true) } })

  serve(organizationAdminApi, organizationBodies, {
    addOrganization: ({ body, user, roles, here }) => {
      const isEverywhere = roles.includes(superAdmin)
      // A holding's managers found its members, and manage them until they name others.
      const parentId = above(body.parentId) ?? (isEverywhere ? null : here())
      if (!isEverywhere && !leads(user.id, parentId!)) refuse('权限不足', codes.noRight)
      const { id } = organizations.add({ name: body.name, parentId })
      if (!isEverywhere) manage(user.id, [id])
      changed(user.id)
      return done('添加成功', id)
    },
    putOrganization({ changes, params, user }) {
      const organization = organizations.get(params.id) ?? refuse('组织机构不存在', codes.notFound)
      const { name = organization.name, parentId: chosen } = changes({
        ...organization,
        parentId: organization.parentId ?? none,
      })
      const parentId = chosen == null ? organization.parentId : above(chosen, organization.id)
      const roles = office.staff.rolesOf(user.id, organization.id)
      const mayMove =
        roles.includes(superAdmin) || (parentId && leads(user.id, organization.id) && leads(user.id, parentId))
      const mayRename = roles.includes('ROLE_ORGANIZATION_MANAGER') && parentId === organization.parentId
      if (!mayRename && !mayMove) refuse('权限不足', codes.noRight)
      organizations.change(organization.id, { name, parentId })
      office.signalChange(
        people(organization.id).map(({ userId }) => userId),
        'me',
      )
      return done('修改成功')
    },
  })
}
