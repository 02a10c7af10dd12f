import { addressBookApi, userApi } from '~/model/api'
import { addressBookBodies, userBodies } from '~/model/bodies/people'
import type { DepartmentId, Given, OrganizationId, UserId } from '~/model/records/ids'
import { ended, passed, pending, rejected } from '~/model/rules/decisionStates'
import { noticeTypes } from '~/model/rules/noticeTypes'
import { mayAddNone } from '~/model/rules/departmentTree'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { nextId, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import type { Department } from '../../core/people/staff'
import type { JoinRequest, JoinRequests } from './joinRequests'

/** The address book names each with all above it. */
const mostLevels = 20

export const serveDepartments = (
  { office, serve }: FeatureContext,
  { requests, invitations, applications, heads, placeOf, byNotice }: JoinRequests,
) => {
  const { departments, memberships, membership, accounts, isActive } = office.staff

  const department = (wanted: Given<DepartmentId>) => departments.get(wanted) ?? refuse('部门不存在', codes.notFound)

  const levelOf = (place: Stored<Department> | undefined): number =>
    place ? 1 + levelOf(departments.get(place.parentId as DepartmentId)) : 0

  const mayRun = ({ user }: Pick<Asked, 'user'>, { id, organizationId }: Stored<Department>) => {
    if (!office.staff.runs(user.id, organizationId)(id)) refuse('仅部门负责人可以操作', codes.noRight)
  }

  const about = (what: JoinRequest['what'], userId: UserId, place: Stored<Department>): JoinRequest => ({
    what,
    userId,
    organizationId: place.organizationId,
    departmentId: place.id,
    originalName: placeOf(userId, place.organizationId),
    nowName: place.name,
    status: pending,
    created: Date.now(),
  })
  const employee = (userId: UserId, { organizationId }: Department, refusal: string) => {
    const member = membership(userId, organizationId)
    return member && isActive(userId) ? member : refuse(refusal)
  }

  /** Decisions on departments come by the id of the notice that asked for them. */
  const answer =
    (what: JoinRequest['what'], { decide }: JoinRequests['heads'], status: typeof passed | typeof rejected) =>
    ({ params, user }: Asked) => {
      decide(user.id, byNotice(user.id, params.id, what), status)
      return done(status === passed ? '已同意' : '已拒绝')
    }

  /** Whoever asked last is named, and hears the answer. */
  const askFor = (by: UserId, { waiting, ask }: JoinRequests['heads'], request: JoinRequest) => {
    const known = waiting(request)
    if (known) requests.change(known.id, { by })
    ask({ ...request, by })
  }

  const invite = office.resumableWork(
    'invitations to a department',
    15,
    (userIds: UserId[], { departmentId, by }: { departmentId: DepartmentId; by: UserId }) => {
      const place = departments.get(departmentId)
      for (const userId of place ? userIds : []) {
        const member = membership(userId, place!.organizationId)
        // Whoever has left or come there meanwhile needs none.
        if (!member || !isActive(userId) || member.departmentId === departmentId) continue
        askFor(by, invitations, about('invitation', userId, place!))
      }
    },
  )

  const tellDissolved = (userIds: UserId[], organizationId: OrganizationId, name: string) =>
    office.notices.send(userIds, {
      typeCode: 'NOTICE',
      approvalType: noticeTypes.news,
      name,
      asks: false,
      organizationId,
      params: { createTime: Date.now() },
    })

  /** Nobody could agree to what still asks for a place in a department that is gone. */
  const end = office.resumableWork('requests of a department that is gone', 20, (ids: number[]) => {
    for (const id of ids) {
      if (requests.get(id)?.status !== pending) continue
      const { what, userId, organizationId, nowName } = requests.change(id, { status: ended })
      office.notices.settle(id)
      if (what === 'application') tellDissolved([userId], organizationId, `“${nowName}”已解散，您的加入申请已失效`)
    }
  })

  /** Meanwhile some of them are in a department that nobody sees any more. */
  const release = office.resumableWork(
    'people of a department that is gone',
    200,
    (some: number[], gone: DepartmentId[]) => {
      const members = memberships.some(some).filter(({ departmentId }) => gone.includes(departmentId!))
      for (const { id } of members) memberships.change(id, { departmentId: null, heads: [] })
      for (const place of gone) {
        const theirs = members.filter(({ departmentId }) => departmentId === place)
        if (theirs.length)
          tellDissolved(
            theirs.map(({ userId }) => userId),
            theirs[0].organizationId,
            `“${departments.nameOf(place)}”已解散，您暂无部门`,
          )
      }
      office.signalChange(
        members.map(({ userId }) => userId),
        'me',
      )
    },
  )

  serve(addressBookApi, addressBookBodies, {
    addepartment: ({ body, user, here, belongs }) => {
      const organizationId = body.organizationId ? belongs(body.organizationId) : here()
      const above = body.parentId && body.parentId !== organizationId ? department(body.parentId) : undefined
      if (above) mayRun({ user }, above)
      else if (!office.staff.runs(user.id, organizationId)(organizationId)) refuse(mayAddNone, codes.noRight)
      if (above && above.organizationId !== organizationId) refuse('部门不存在', codes.notFound)
      const parentId = above?.id ?? organizationId
      if (levelOf(above) >= mostLevels) refuse(`部门最多${mostLevels}层`)
      if (departments.first({ parentId, name: body.name })) refuse('已有同名部门')
      return done('添加成功', departments.add({ name: body.name, organizationId, parentId }).id)
    },

    deldepartment({ params, user }) {
      const gone = department(params.id)
      mayRun({ user }, gone)
      const withThoseBelow = (place: Stored<Department>): Stored<Department>[] => [
        place,
        ...departments.find({ parentId: place.id }).flatMap(withThoseBelow),
      ]
      const all = withThoseBelow(gone)
      const departmentId = all.map(({ id }) => id)
      // While everybody is still there: who works where is read once, not for each of them.
      office.staff.dissolve(all)
      release(gone.id, memberships.ids({ departmentId }), departmentId)
      end(gone.id, requests.ids({ departmentId, status: pending }), {})
      for (const id of departmentId) departments.remove(id)
      return done('删除成功')
    },
  })

  serve(userApi, userBodies, {
    joindepartment: ({ body, user }) => {
      const place = department(body.departmentId)
      mayRun({ user }, place)
      const here = new Set(office.staff.people(place.organizationId).map(({ userId }) => userId))
      if (body.userIds.some(userId => !here.has(userId))) refuse('邀请的成员不在本组织机构')
      invite(nextId(office.store), [...new Set(body.userIds)], { departmentId: place.id, by: user.id })
      return done('邀请发送成功')
    },

    applydepartment({ params, user }) {
      const place = department(params.departmentId)
      const member = membership(user.id, place.organizationId) ?? refuse('您不属于该组织机构', codes.noRight)
      if (member.departmentId === place.id) refuse('您已在该部门')
      const request = about('application', user.id, place)
      const isWaiting = applications.waiting(request)
      applications.ask(request)
      if (isWaiting) return done('申请正在审核中，已再次提醒')
      return done('申请成功')
    },

    setdepartmenthead: ({ body, user }) => {
      const place = department(body.departmentId)
      mayRun({ user }, place)
      const candidate = employee(body.headUserId, place, '该成员不在本组织机构')
      if (candidate.heads?.includes(place.id)) refuse(`${accounts.get(candidate.userId)?.name}已是该部门负责人`)
      // A new proposal ends the one before: two heads can't both agree.
      for (const earlier of requests.find({ what: 'head', departmentId: place.id, status: pending }))
        if (earlier.userId !== candidate.userId) heads.end(earlier)
      askFor(user.id, heads, about('head', candidate.userId, place))
      return done('邀请发送成功')
    },

    passdepartment: answer('invitation', invitations, passed),
    refusedepartment: answer('invitation', invitations, rejected),
    applypassdepartment: answer('application', applications, passed),
    applyrefusedepartment: answer('application', applications, rejected),
    passdepartmenthead: answer('head', heads, passed),
    refusedepartmenthead: answer('head', heads, rejected),
  })
}
