import type { DepartmentId, OrganizationId, RecordId, UserId } from '~/model/records/ids'
import { ended, passed, pending } from '~/model/rules/decisionStates'
import { getFormattedDate } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import { joinTypes, noticeTypes, requestTypes } from '~/model/rules/noticeTypes'
import { placedName } from '~/model/rules/placedNames'
import { fullTime, onTrial, permanent } from '~/model/rules/personnelFileFields'
import type { FeatureContext } from '../../core/featureContext'
import { kind, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import type { Membership } from '../../core/people/membership'

/** Something that one person asks and another decides, once. */
export interface JoinRequest {
  what: 'organization' | 'invitation' | 'application' | 'head'
  /** Whose place changes when it is passed. */
  userId: UserId
  organizationId: OrganizationId
  departmentId: DepartmentId | null
  /** Who asked last. */
  by?: UserId
  /** Names as they were when it was asked. */
  originalName: string
  nowName: string
  status: number
  created: number
  /** Settled by an approved entry before they were let in. */
  place?: Partial<Membership>
  /** The entry for which colleagues asked in their name. */
  entryId?: number
  /** The edition for projects lists no applications: there they come as system notices. */
  isProject?: boolean
}

/** Nobody is on trial for longer than half a year. */
export const maybeOnTrial = (firstDay: string) => firstDay > dayAfter(getFormattedDate(), -183)

/** Four questions of who works where; each is asked once at a time, and answered once. */
export const openJoinRequests = ({ office }: FeatureContext) => {
  const { staff, notices, decisions } = office
  const { departments, memberships, membership, nameOf } = staff
  const requests = kind<JoinRequest>(office.store, 'request', [
    'organizationId status',
    'status what',
    'userId organizationId status',
    'departmentId status',
  ])
  /** What whoever agrees gives up; others may have moved them since they were asked. */
  const givesUp = ({ userId, organizationId }: JoinRequest) => ({
    originalName: it.placeOf(userId, organizationId),
    headed: (membership(userId, organizationId)?.heads ?? []).flatMap(id => departments.get(id)?.name ?? []).join('、'),
  })

  /** Where people state their names themselves, their number tells who they are. */
  const applicant = (userId: UserId) => {
    const { name = '', mobile } = staff.accounts.get(userId) ?? {}
    return office.settings.statesNames ? placedName(name, mobile) : staff.nameAmongAll(userId)
  }

  notices.withState(notice => {
    const request = notice.params.request ? requests.get(notice.linkId) : undefined
    if (!request?.departmentId) return request && { status: request.status }
    const { status, originalName } = request
    return { status, originalName, ...(status === pending ? givesUp(request) : {}) }
  })

  notices.staysWhile(({ linkId, userId, params }) => {
    const request = params.request ? requests.get(linkId) : undefined
    const isTheirs = request?.what === 'invitation' || request?.what === 'head'
    return isTheirs && request.userId === userId && request.status === pending
  })

  const same = ({ what, userId, organizationId, departmentId }: JoinRequest) => ({
    what,
    userId,
    organizationId,
    departmentId,
  })

  /** A person stands in one department per organization: a new place ends the old one. */
  const move = ({ id, userId, organizationId, departmentId }: Stored<JoinRequest>, heads: number[] = []) => {
    const member = membership(userId, organizationId) ?? refuse('该成员已不在组织机构中')
    if (!departmentId || !departments.get(departmentId)) refuse('部门不存在', codes.notFound)
    requests.change(id, { originalName: it.placeOf(userId, organizationId) })
    if (member.departmentId !== departmentId || heads.length) memberships.change(member.id, { departmentId, heads })
    it.settle(member)
    it.passOn([...heads, ...(member.heads ?? [])])
    staff.changed(userId)
  }

  /** By an entry people get their place, also those who are here already: it may put right what an earlier one said. Answers which of their requests it has ended. */
  const letIn = (userId: UserId, organizationId: OrganizationId, settled: Partial<Membership> = {}) => {
    let asked: RecordId[] = []
    const known = membership(userId, organizationId)
    const { firstDay } = settled
    // Who joins without one may have worked here for long.
    const first = firstDay && maybeOnTrial(firstDay) ? onTrial : permanent
    // Who was taken on for good before half a year was over stays so.
    const isSettled = firstDay === known?.firstDay || (first === onTrial && maybeOnTrial(known?.firstDay ?? ''))
    const status = known && isSettled ? known.status : first
    // The department may have gone since.
    const departmentId = departments.get(settled.departmentId)?.id ?? known?.departmentId ?? null
    if (!known)
      memberships.add({
        userId,
        organizationId,
        roles: [],
        employeeType: fullTime,
        joined: Date.now(),
        ...settled,
        departmentId,
        status,
      })
    else if (departmentId === known.departmentId) memberships.change(known.id, { ...settled, departmentId, status })
    else {
      memberships.change(known.id, { ...settled, departmentId, status, heads: [] })
      asked = it.settle(known)
      it.passOn(known.heads ?? [])
    }
    // An entry answers what they had asked for themselves.
    for (const { id } of requests.find({ what: 'organization', userId, organizationId, status: pending })) {
      requests.change(id, { status: passed })
      notices.settle(id)
    }
    staff.changed(userId)
    return asked
  }

  /** From such a notice its reader goes to work there. */
  const leadsTo = (joinOrganizationId: OrganizationId) => ({
    applicationNoticeType: requestTypes.company,
    ifJoinApply: 0,
    joinOrganizationId,
    ifJoinOrganization: 0,
    createTime: Date.now(),
  })

  const card = (request: Stored<JoinRequest>, name: string, joinType: number, more: object = {}) => ({
    typeCode: 'NOTICE' as const,
    name,
    approvalType: noticeTypes.request,
    organizationId: request.organizationId,
    ...more,
    params: {
      request: true,
      applicationNoticeType: requestTypes.department,
      joinType,
      departmentName: request.nowName,
      originalName: request.originalName,
      nowName: request.nowName,
      createTime: request.created,
    },
  })
  const isAsked = ({ userId, organizationId }: JoinRequest, who: UserId) =>
    userId === who && !!staff.membership(userId, organizationId)
  /** What has come of it, for those who work there. */
  const news = (userIds: (UserId | undefined)[], { organizationId }: JoinRequest, name: string) => ({
    userIds: userIds.flatMap(userId => (userId && membership(userId, organizationId) ? userId : [])),
    says: { typeCode: 'NOTICE' as const, name, approvalType: noticeTypes.news, ifInvite: 1, organizationId },
  })

  const newHead = ({ userId, nowName }: JoinRequest) => `${nameOf(userId)}已担任${nowName}负责人`

  const it = {
    requests,
    applicant,
    letIn,

    /** Not only their colleagues have asked. */
    hasAsked: (userId: UserId, organizationId: OrganizationId) =>
      requests.find({ what: 'organization', userId, organizationId, status: pending }).some(({ entryId }) => !entryId),
    /** Whether a company may let somebody in: nobody is taken from another one unasked. */
    isFree: (userId: UserId, organizationId: OrganizationId) =>
      !!membership(userId, organizationId) || !staff.worksHere(userId) || it.hasAsked(userId, organizationId),
    /** An entry to which a manager agreed; this and the next two are the work of whoever keeps entries. */
    enter(_entryId: RecordId) {},
    /** One that waits for this request; answers the day when it is still to come. */
    offers: (_request: JoinRequest): (() => string | void) | undefined => undefined,
    /** How a company takes out whom it has let in; undefined for who works there. */
    putOut: (_userId: UserId, _organizationId: OrganizationId): (() => void) | undefined => undefined,

    /** They may work elsewhere, and read it there. */
    welcome: (userId: UserId, organizationId: OrganizationId) =>
      notices.send([userId], {
        typeCode: 'NOTICE',
        name: `您已加入${staff.organizations.get(organizationId)!.name}`,
        asks: false,
        isAnswer: true,
        params: { status: passed, ...leadsTo(organizationId) },
      }),

    /** They have got another place since they applied: an old card must not take them away from it. Answers what has ended. */
    settle({ userId, organizationId }: Pick<Membership, 'userId' | 'organizationId'>): RecordId[] {
      const waiting = requests.find({ what: 'application', userId, organizationId, status: pending })
      for (const request of waiting) it.applications.end(request)
      return waiting.map(({ id }) => id)
    },

    /** That place was a slip: what it has ended is asked anew. */
    resume(ids: RecordId[]) {
      for (const request of requests.some(ids)) {
        const { id, status, departmentId } = request
        if (status !== ended || !departments.get(departmentId) || it.applications.waiting(request)) continue
        requests.change(id, { status: pending })
        notices.withdraw(id)
        it.applications.passOn({ departmentId, userId: request.userId })
      }
    },

    /** What waited for somebody in an organization that they have left ends; what they had to decide goes to others. */
    leave({ userId, organizationId, heads = [] }: Membership) {
      for (const waiting of requests.find({ userId, organizationId, status: pending }))
        if (waiting.what !== 'organization') it.heads.end(waiting)
      it.passOn(heads)
    },

    /** These departments have another head, or none: what waits there is asked anew. */
    passOn(departmentIds: DepartmentId[]) {
      if (departmentIds.length) it.applications.passOn({ departmentId: departmentIds })
    },

    /** One's own department, for the card and the request. */
    placeOf(userId: UserId, organizationId: OrganizationId) {
      const id = membership(userId, organizationId)?.departmentId
      return (id && departments.get(id)?.name) || ''
    },

    invitations: decisions.once(requests, {
      same,
      asks: it => ({
        userIds: [it.userId],
        says: card(it, `${it.by ? `${nameOf(it.by)}邀请您` : '您被邀请'}加入${it.nowName}`, joinTypes.invited),
      }),
      mayDecide: isAsked,
      passed: it => move(it),
      tells: (it, status) =>
        news(
          [it.by],
          it,
          status === passed ? `${nameOf(it.userId)}已加入${it.nowName}` : `${nameOf(it.userId)}未同意加入${it.nowName}`,
        ),
    }),

    applications: decisions.once(requests, {
      same,
      waits: { what: 'application' },
      asks(it) {
        const heads = memberships.find({ heads: { has: it.departmentId! } }).filter(it => staff.isActive(it.userId))
        return {
          userIds: heads.length ? heads.map(({ userId }) => userId) : staff.deciders(it.organizationId).userIds,
          says: card(it, `${nameOf(it.userId)}申请加入${it.nowName}`, joinTypes.applied),
        }
      },
      nobody: '该部门暂无负责人，请联系管理员',
      mayDecide: (it, who) => staff.runs(who, it.organizationId)(it.departmentId!),
      passed: it => move(it),
      tells: (it, status) =>
        news([it.userId], it, status === passed ? `您已加入${it.nowName}` : `您加入${it.nowName}的申请未通过`),
    }),

    /** Whoever agrees moves there and gives up what they head now; the card says so. */
    heads: decisions.once(requests, {
      // One proposal for a department at a time: see where it is made.
      same,
      asks: it => ({
        userIds: [it.userId],
        says: card(it, `您被邀请担任${it.nowName}负责人`, 0, { approvalType: noticeTypes.departmentHead }),
      }),
      mayDecide: isAsked,
      passed(it) {
        const before = memberships.find({ heads: { has: it.departmentId! } })
        for (const { id, userId, heads } of before) {
          memberships.change(id, { heads: heads!.filter(id => id !== it.departmentId) })
          staff.changed(userId)
        }
        move(it, [it.departmentId!])
        const replaced = before.map(({ userId }) => userId).filter(userId => userId !== it.by)
        const { userIds, says } = news(replaced, it, newHead(it))
        notices.send(userIds, { linkId: it.id, ...says, asks: false })
      },
      tells: (it, status) =>
        news([it.by], it, status === passed ? newHead(it) : `${nameOf(it.userId)}未同意担任${it.nowName}负责人`),
    }),

    joins: decisions.once(requests, {
      same,
      waits: { what: 'organization' },
      asks(it) {
        return {
          userIds: staff.deciders(it.organizationId).userIds,
          // Of no organization: whoever manages several mustn't be at work in the right one to hear of it.
          says: {
            typeCode: it.isProject ? 'SYSTEMNOTICE' : 'APPLICATION',
            name: `${applicant(it.userId)}申请加入${it.nowName}`,
            params: {
              request: true,
              audits: true,
              applicationNoticeType: requestTypes.company,
              ifJoinApply: 1,
              name: applicant(it.userId),
              createTime: it.created,
            },
          },
        }
      },
      nobody: '该组织机构暂无管理员，无法审核申请',
      mayDecide: (it, who) => staff.runs(who, it.organizationId)(it.organizationId),
      passed: ({ userId, organizationId, place, entryId }) =>
        entryId ? it.enter(entryId) : letIn(userId, organizationId, place),
      // An entry welcomes them itself.
      tells: (it, status) =>
        status === passed && it.entryId
          ? undefined
          : {
              userIds: [it.userId],
              says: {
                typeCode: it.isProject ? 'SYSTEMNOTICE' : 'NOTICE',
                name: status === passed ? `您已加入${it.nowName}` : `您加入${it.nowName}的申请未通过`,
                params: { request: true, ...leadsTo(it.organizationId) },
              },
            },
    }),

    /** Decisions on departments come by the id of the notice that asked for them. */
    byNotice(userId: UserId, noticeId: string, what: JoinRequest['what']) {
      const notice = notices.get(userId, noticeId)
      const request = notice?.params.request ? requests.get(notice.linkId) : undefined
      return request?.what === what ? request.id : refuse('通知不存在', codes.notFound)
    },
  }
  return it
}

export type JoinRequests = ReturnType<typeof openJoinRequests>
