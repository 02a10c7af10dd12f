import { userApi } from '~/model/api'
import { userBodies } from '~/model/bodies/people'
import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import type { RealNameRecord } from '~/model/records/people'
import { isBorrowedName, lettersOfAll } from '~/model/rules/borrowedNames'
import { passed, pending, rejected } from '~/model/rules/decisionStates'
import { mostOfPage } from '~/model/rules/listLimits'
import { isMadeUp } from '~/model/rules/madeUpNames'
import { noticeTypes, requestTypes } from '~/model/rules/noticeTypes'
import { placedName } from '~/model/rules/placedNames'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { kind, pageOf, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { type Account, nameless, superAdmin } from '../../core/people/staff'
import { receiveOne } from '../files'
import type { JoinRequests } from './joinRequests'

interface RealName {
  userId: UserId
  name: string
  idNo: string
  /** The two pictures, front first. */
  ids: number[]
  /** Whose managers were asked to check it: nobody else's read it, wherever its owner works later. None: those of every company. */
  organizationIds?: OrganizationId[]
  status: number
  reason: string
}

const titles = { [passed]: '您的实名认证已通过', [rejected]: '您的实名认证未通过' }

const hasName = ({ isRealName, isVouched, name }: Account) => !!isRealName && !isVouched && name !== nameless

export const serveRealNames = (
  { uploads, office, serve }: FeatureContext,
  { hasAsked }: Pick<JoinRequests, 'hasAsked'>,
) => {
  const { accounts, memberships, deciders, organizations } = office.staff
  const submissions = kind<RealName>(office.store, 'real name', ['userId', 'status'])

  const whole = ({ id, name, idNo, status, reason, ids }: Stored<RealName>): RealNameRecord => ({
    id,
    name,
    idNo,
    status,
    reason,
    attachments: office.files.attachments
      .some(ids)
      .map(picture => ({ id: picture.id, url: office.files.address(picture) })),
  })

  /** Of somebody who has a name already: a manager reads whose it would be no more. */
  const formerNameOf = ({ userId, name }: Pick<RealName, 'userId' | 'name'>) => {
    const known = accounts.get(userId)
    return known?.isRealName && known.name !== nameless && known.name !== name ? office.staff.nameOf(userId) : undefined
  }

  /** Once it is checked, the card itself is nobody's business. */
  const record = (submission: Stored<RealName>): RealNameRecord =>
    submission.status === pending
      ? { ...whole(submission), formerName: formerNameOf(submission) }
      : whole({ ...submission, idNo: submission.idNo.replace(/^(.{6}).*(.{4})$/, '$1********$2'), ids: [] })

  const placesOf = (userId: UserId) => memberships.find({ userId }).map(place => place.organizationId)

  /** Which company somebody without any wants to join: the one that they have named, or the only one. */
  const wantedBy = ({ userId, organizationIds = [] }: RealName) => {
    if (placesOf(userId).length) return
    const [wanted, ...others] = organizations.find(organizationIds.length ? { id: organizationIds } : {})
    if (!wanted || others.length) return
    return { organizationId: wanted.id, organizationName: wanted.name, hasAsked: hasAsked(userId, wanted.id) }
  }

  /** Which submissions the user audits, if any; whoever belongs nowhere yet is audited by the managers of every organization. */
  const audits = (user: number) => {
    const everywhere = office.staff.rolesOf(user).includes(superAdmin)
    const own = organizations.find().flatMap(({ id }) => (deciders(id).userIds.includes(user) ? id : []))
    if (!own.length && !everywhere) return
    return ({ userId, organizationIds = [] }: RealName) => {
      const asked = organizationIds.length ? organizationIds : placesOf(userId)
      return everywhere || !asked.length || asked.some(id => own.includes(id))
    }
  }

  /** Nobody checks a stated name: who works here takes no colleague's, and their managers hear of each change. */
  const rename = (user: Stored<Account>, name: string) => {
    const places = placesOf(user.id)
    const others = places.flatMap(id =>
      office.staff.people(id).flatMap(it => (it.userId === user.id ? [] : it.account.name)),
    )
    if (isBorrowedName(name, { own: user.name, others: lettersOfAll(others) })) refuse('该姓名与同事相同，请加字区分')
    if (!hasName(user)) return
    for (const organizationId of places)
      office.notices.send(
        deciders(organizationId).userIds.filter(id => id !== user.id),
        {
          typeCode: 'SYSTEMNOTICE',
          name: `${placedName(user.name, user.mobile)}已将姓名改为${name}`,
          approvalType: noticeTypes.news,
          ifInvite: 1,
          organizationId,
          asks: false,
        },
      )
  }

  const open = (asked: Asked, id: GivenId) => {
    const found = submissions.get(id) ?? refuse('认证信息不存在', codes.notFound)
    if (!audits(asked.user.id)?.(found)) refuse('权限不足', codes.noRight)
    return found
  }

  const checks = office.decisions.once(submissions, {
    same: ({ userId }) => ({ userId }),
    waits: {},
    asks({ userId, name, organizationIds = [] }) {
      const formerName = formerNameOf({ userId, name })
      const places = organizationIds.length ? organizationIds : placesOf(userId)
      return {
        userIds: (places.length ? places : organizations.find().map(it => it.id)).flatMap(it => deciders(it).userIds),
        says: {
          typeCode: 'APPLICATION',
          name: formerName ? `${formerName}申请将姓名更改为${name}` : `${name}提交了实名认证`,
          params: { audits: true, applicationNoticeType: requestTypes.realName, name, createTime: Date.now() },
        },
      }
    },
    mayDecide: (submission, who) => !!audits(who)?.(submission),
    passed({ userId, name }) {
      accounts.change(userId, { isRealName: 1, isVouched: undefined, name })
      office.staff.renamed(userId)
    },
    tells: ({ userId, reason }, status) => ({
      userIds: [userId],
      says: {
        typeCode: 'NOTICE',
        name: titles[status],
        params: { applicationNoticeType: requestTypes.realName, status, reason, createTime: Date.now() },
      },
    }),
  })

  office.notices.withState(notice =>
    notice.typeCode === 'APPLICATION' && notice.params.applicationNoticeType === requestTypes.realName
      ? { status: submissions.get(notice.linkId)?.status ?? rejected }
      : undefined,
  )

  uploads.post('/api/v1/real/idcard/upload', async request => {
    const saved = await receiveOne({ office }, request, (_, { mimetype }) => {
      if (!mimetype.startsWith('image/')) refuse('请上传图片')
      return { bizCode: 'idcard', secret: true }
    })
    return { code: 0, msg: '上传成功', data: { id: saved.id } }
  })

  serve(userApi, userBodies, {
    getReal: {
      anybody: true,
      run({ user }) {
        const latest = submissions.first({ userId: user.id }, '-id')
        if (latest) office.notices.readElsewhere(user.id, latest.id)
        const joins = latest && wantedBy(latest)
        if (!hasName(user) || latest?.status === pending) return latest ? { ...whole(latest), ...joins } : null
        const checked = submissions.first({ userId: user.id, status: passed }, '-id')
        // The demo's staff and the first administrator never handed in a card.
        const own = checked ? whole(checked) : { id: user.id, idNo: user.idNo ?? '', attachments: [] }
        // Another name was refused: theirs still holds.
        return {
          ...own,
          ...joins,
          name: user.name,
          status: passed,
          reason: latest?.status === rejected ? latest.reason : '',
        }
      },
    },

    addReal: {
      anybody: true,
      run: ({ body: { organizationId, ...body }, user }) => {
        const latest = submissions.first({ userId: user.id }, '-id')
        if (latest?.status === pending) refuse('信息正在人工审核中请稍后')
        for (const id of body.ids) {
          const picture = office.files.attachments.get(id)
          if (picture?.userId !== user.id || !picture.secret) refuse('请上传身份证正反面照片')
        }
        const own = placesOf(user.id)
        const wanted = organizations.get(organizationId ?? 0)
        const organizationIds = own.length || !wanted ? own : [wanted.id]
        checks.ask({ ...body, userId: user.id, organizationIds, status: pending, reason: '' })
        return done('提交成功')
      },
    },

    addprojectuser: {
      anybody: true,
      run: ({ body, user }) => {
        if (!office.settings.statesNames) refuse('请先进行实名')
        if (isMadeUp(body.name)) refuse('请输入姓名')
        if (body.name !== user.name) rename(user, body.name)
        accounts.change(user.id, { ...body, isRealName: 1 })
        office.staff.renamed(user.id)
        return done('提交成功')
      },
    },

    queryreallist(asked) {
      const { query } = asked
      const mayAudit = audits(asked.user.id) ?? refuse('权限不足', codes.noRight)
      const found = submissions
        .find({ status: Number(query.status ?? 0), name: { like: query.name ?? '' } }, '-id')
        .filter(mayAudit)
      const { records, total } = pageOf(found, query, mostOfPage)
      // All their pictures are read at once.
      office.files.attachments.some(records.flatMap(({ ids }) => ids))
      return { records: records.map(record), total }
    },
    queryrealdetail: asked => record(open(asked, asked.params.id)),
    passIdcard: ({ params, user }) => (checks.decide(user.id, params.id, passed), done('认证已通过')),
    failIdcard: ({ body, user }) => (
      checks.decide(user.id, body.id, rejected, { reason: body.reason }),
      done('认证已驳回')
    ),
  })
}
