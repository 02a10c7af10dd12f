import { meetingApi } from '~/model/api'
import { meetingBodies } from '~/model/bodies/meetings'
import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import type { InvitationDetail, InvitationRecord } from '~/model/records/meetings'
import { nowText, spokenTime, readMoment } from '~/model/rules/dates'
import { agreed, declined, invitationStates, unanswered } from '~/model/rules/meetingStates'
import { noticeTypes } from '~/model/rules/noticeTypes'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import type { Office } from '../../core/office'
import { workplaces } from '../../core/people/whoWorksWhere'
import { kind, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'

interface Invitation {
  userId: UserId
  organizationId: OrganizationId
  meetingName: string
  meetingAddress: string
  meetingAbstract: string
  startTime: string
  endTime: string
  /** One of `invitationStates`. */
  status: number
  invitees: { userId: UserId; status: number; reason: string }[]
}

/** The last thing that the invited read. */
const revoked = 3

/** Meetings that people are invited to, wherever they take place. */
export const openInvitations = ({
  store,
  staff,
  notices,
  signalChange,
}: Pick<Office, 'store' | 'staff' | 'notices' | 'signalChange'>) => {
  const records = kind<Invitation>(store, 'meeting invitation', [
    'userId organizationId',
    'organizationId',
    'invitees[].userId',
  ])
  const { nameOf } = staff
  const ms = (moment: string) => readMoment(moment).getTime()
  const find = (id: GivenId) => records.get(id) ?? refuse('会议邀请不存在', codes.notFound)
  const checkOpen = ({ status, endTime }: Invitation) => {
    if (!status) refuse('会议已撤销')
    if (endTime < nowText()) refuse('会议已结束')
  }

  /** Of thousands who are invited only these see who answers: the inviter, and whoever does. */
  const changeInvitees = (
    { id, userId: inviter }: Stored<Invitation>,
    invitees: Invitation['invitees'],
    who: UserId,
  ) => {
    records.change(id, { invitees })
    signalChange([inviter, who], 'notices')
  }

  const said = ({ meetingName, startTime }: Invitation) => `${meetingName}，${spokenTime(readMoment(startTime))}`
  /** The invited read why; the inviter knows. */
  const end = (invitation: Stored<Invitation>, event: string, how?: { canWait: boolean }) => {
    records.change(invitation.id, { status: invitationStates.revoked })
    notices.touch(invitation.id, invitation.userId)
    const invitees = invitation.invitees.map(it => it.userId).filter(id => id !== invitation.userId)
    notices.send(invitees, {
      typeCode: 'MEETINGINVITATION',
      name: `${event}：${said(invitation)}`,
      linkId: invitation.id,
      ifInvite: 1,
      asks: true,
      until: ms(invitation.endTime),
      ...how,
    })
  }

  /** Nobody else can call off what somebody leaves behind, and nobody waits for the answer of who has gone. */
  staff.whenLeaving('meetings to come', ({ userId, organizationId }) => {
    const toCome = { status: invitationStates.valid, endTime: { from: nowText() } }
    for (const invitation of records.find({ ...toCome, userId, organizationId }))
      end(invitation, `${nameOf(userId)}已离职，会议已取消`, { canWait: true })
    for (const invitation of records.find({ ...toCome, invitees: { has: userId } })) {
      if (staff.colleagues(invitation.userId)(userId)) continue
      notices.withdraw(invitation.id, [userId])
      const staying = invitation.invitees.filter(it => it.userId !== userId)
      changeInvitees(invitation, staying, userId)
    }
  })

  notices.withState(({ typeCode, linkId }) =>
    typeCode === 'MEETINGINVITATION' && records.get(linkId)?.status === invitationStates.revoked
      ? { isCancelled: true }
      : undefined,
  )

  return {
    records,
    find,
    send(invitation: Omit<Invitation, 'status' | 'invitees'>, userIds: UserId[]) {
      const made = records.add({
        ...invitation,
        status: invitationStates.valid,
        invitees: userIds.map(userId => ({ userId, status: unanswered, reason: '' })),
      })
      const { id, userId, meetingName, meetingAddress, startTime, endTime } = made
      notices.send(userIds, {
        typeCode: 'MEETINGINVITATION',
        name: `${nameOf(userId)}邀请您参加会议：${said(made)}`,
        linkId: id,
        asks: true,
        until: ms(endTime),
        params: {
          meetingInvitationId: id,
          meetingName,
          meetingAddress,
          startTime: ms(startTime),
          endTime: ms(endTime),
        },
      })
      return made
    },

    /** Each answers once. */
    answer(userId: UserId, id: GivenId, status: typeof agreed | typeof declined, { reason }: { reason: string }) {
      const invitation = find(id)
      const own =
        invitation.invitees.find(it => it.userId === userId) ?? refuse('您不在该会议的邀请名单中', codes.noRight)
      checkOpen(invitation)
      if (own.status !== unanswered) refuse('您已答复过该会议邀请')
      if (status === declined && !reason) refuse('理由不能为空')
      const answered = invitation.invitees.map(it => (it === own ? { userId, status, reason } : it))
      changeInvitees(invitation, answered, userId)
      notices.settle(invitation.id, [userId])
      const { userId: inviter, organizationId } = invitation
      if (status === declined && inviter !== userId && staff.membership(inviter, organizationId))
        notices.send([inviter], {
          typeCode: 'NOTICE',
          approvalType: noticeTypes.invitation,
          name: `${nameOf(userId)}无法参加会议：${said(invitation)}，原因：${reason}`,
          asks: false,
          organizationId,
          params: { meetingInvitationId: invitation.id, createTime: Date.now() },
        })
    },

    revoke(userId: UserId, id: GivenId) {
      const invitation = find(id)
      if (invitation.userId !== userId) refuse('只有邀请人可以撤销', codes.noRight)
      checkOpen(invitation)
      end(invitation, `${nameOf(userId)}撤销了会议邀请`)
    },
  }
}
export type Invitations = ReturnType<typeof openInvitations>

export const serveInvitations = (
  { office, serve }: Pick<FeatureContext, 'office' | 'serve'>,
  { records, find, send, answer, revoke }: Invitations,
) => {
  const { staff } = office
  const manager = 'ROLE_ORGANIZATION_MANAGER'

  const shown = (invitation: Stored<Invitation>, userId: UserId): InvitationRecord => {
    const { id, meetingName, meetingAddress, startTime, endTime, status } = invitation
    const own = invitation.invitees.find(it => it.userId === userId)
    return {
      id,
      meetingName,
      meetingAddress,
      startTime,
      endTime,
      status,
      ...(own ? { invitationUserStatus: status ? own.status : revoked } : {}),
    }
  }
  const page = (asked: Asked<unknown, object>, where: Parameters<typeof records.page>[1]) => {
    const found = records.page(asked.query, where, '-id')
    return { records: found.records.map(invitation => shown(invitation, asked.user.id)), total: found.total }
  }

  serve(meetingApi, meetingBodies, {
    addInvitation({ body, here, belongs, user }) {
      const { organizationId, userBaseVos, startTime, endTime, meetingName, meetingAddress, meetingAbstract } = body
      if (!startTime) return refuse('开始时间不能为空')
      if (!endTime) return refuse('结束时间不能为空')
      if (startTime >= endTime) refuse('开始时间必须小于结束时间')
      // Nobody could answer it, nor call it off.
      if (endTime < nowText()) refuse('会议时间已过，请重新选择')
      if (!userBaseVos.length) refuse('会议室邀请人员不能为空')
      staff.refuseGone(
        user.id,
        userBaseVos.map(id => ({ id })),
      )
      send(
        {
          userId: user.id,
          organizationId: organizationId ? belongs(organizationId) : here(),
          meetingName,
          meetingAddress,
          meetingAbstract,
          startTime,
          endTime,
        },
        userBaseVos,
      )
      return done('会议邀请成功')
    },

    /** Colleagues of other organizations invite, too. */
    myJoinInvitation({ query, user }) {
      const { records: found, total } = records.page(query, { invitees: { has: user.id } }, '-id')
      const companyOf = ({ organizationId }: Invitation) => staff.companyFor(user.id, organizationId)
      return { records: found.map(it => ({ ...shown(it, user.id), organizationName: companyOf(it) })), total }
    },
    myInvitation: asked => page(asked, { userId: asked.user.id, organizationId: asked.query.organizationId }),
    invitationAll: {
      role: manager,
      run(asked) {
        return page(asked, { organizationId: asked.here() })
      },
    },

    invitationDetail({ params, user }): InvitationDetail {
      const invitation = find(params.id)
      const own = invitation.invitees.find(it => it.userId === user.id)
      const maySee =
        own || invitation.userId === user.id || staff.rolesOf(user.id, invitation.organizationId).includes(manager)
      if (!maySee) refuse('权限不足', codes.noRight)
      const placeOf = workplaces(
        staff,
        invitation.organizationId,
        invitation.invitees.map(({ userId }) => userId),
      )
      return {
        ...shown(invitation, user.id),
        meetingAbstract: invitation.meetingAbstract,
        reason: own?.reason ?? '',
        isInviter: invitation.userId === user.id,
        userBaseVos: invitation.invitees.map(({ userId, status, reason }) => {
          const account = staff.accounts.get(userId)
          return {
            id: userId,
            name: account?.name ?? '',
            avatar: account?.avatar ?? '',
            invitationStatus: status,
            invitationReason: reason,
            ...placeOf(userId),
          }
        }),
      }
    },

    invitationPass({ body, user }) {
      answer(user.id, body.meetingInvitationId, agreed, { reason: body.reason })
      return done('已同意参加会议')
    },
    invitationRefuse({ body, user }) {
      answer(user.id, body.meetingInvitationId, declined, { reason: body.reason })
      return done('已拒绝参加会议')
    },
    invitationRevoke({ params, user }) {
      revoke(user.id, params.id)
      return done('会议邀请已撤销')
    },
  })
}
