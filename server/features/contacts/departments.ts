import { z } from 'zod'
import { addressBookApi, userApi } from '~/model/api'
import type { Rooms } from '../../app'
import { type Asked, checked, done } from '../../core/http'
import type { Stored } from '../../core/records'
import { codes, refuse } from '../../core/refusal'
import type { Department } from '../../core/staff'
import { passed, pending, refused, type Request, type Requests } from './requests'

const id = z.coerce.number().int()

export const serveDepartments = ({ office, serve }: Rooms, { requests, decideByNotice }: Requests) => {
  const { departments, memberships, membership, accounts } = office.staff

  const department = (wanted: unknown) => departments.get(wanted) ?? refuse('部门不存在', codes.notFound)

  const mayRun = ({ user }: Pick<Asked, 'user'>, { id, organizationId }: Stored<Department>) => {
    if (!office.staff.runs(user.id, organizationId)(id)) refuse('仅部门负责人可以操作', codes.noRight)
  }

  const nameOf = (id: number | null | undefined) => (id ? (departments.get(id)?.name ?? '') : '')

  const ask = (what: Request['what'], userId: number, place: Stored<Department>, receivers: number[], title: string, readIn: number | null = place.organizationId) => {
    const { departmentId } = membership(userId, place.organizationId) ?? { departmentId: null }
    const request = requests.add({
      what,
      userId,
      organizationId: place.organizationId,
      departmentId: place.id,
      originalName: nameOf(departmentId),
      nowName: place.name,
      status: pending,
      created: Date.now(),
    })
    office.notices.send(receivers, {
      typeCode: 'NOTICE',
      name: title,
      linkId: request.id,
      approvalType: what === 'head' ? 39 : 0,
      organizationId: readIn,
      params: {
        request: true,
        applicationNoticeType: 2,
        joinType: what === 'invitation' ? 1 : what === 'application' ? 2 : 0,
        departmentName: place.name,
        originalName: request.originalName,
        nowName: place.name,
        createTime: request.created,
      },
    })
  }

  /** A person stands in one department per organization: a new place ends the old one. */
  const move = ({ userId, organizationId, departmentId }: Request) => {
    const member = membership(userId, organizationId) ?? refuse('该成员已不在组织机构中')
    if (!departmentId || !departments.get(departmentId)) refuse('部门不存在', codes.notFound)
    if (member.departmentId !== departmentId) memberships.change(member.id, { departmentId, heads: [] })
    office.after(() => office.staff.changed(userId))
  }

  const makeHead = (request: Request) => {
    const { organizationId, departmentId, userId } = request
    for (const member of memberships.find({ organizationId }))
      if (departmentId && member.heads?.includes(departmentId))
        memberships.change(member.id, { heads: member.heads.filter(id => id !== departmentId) })
    move(request)
    memberships.change(membership(userId, organizationId)!.id, { heads: [departmentId!] })
  }

  serve(addressBookApi, {
    addepartment: checked(
      z.object({ name: z.string().trim().min(1, '部门中文名称不能为空').max(50, '部门名称过长'), parentId: id.nullish(), organizationId: id.nullish() }),
      ({ body, user, here, belongs }) => {
        const organizationId = body.organizationId ? belongs(body.organizationId) : here()
        const above = body.parentId && body.parentId !== organizationId ? department(body.parentId) : undefined
        if (above) mayRun({ user }, above)
        else if (!office.staff.runs(user.id, organizationId)(organizationId))
          refuse('仅组织机构或人事管理员可以添加部门', codes.noRight)
        if (above && above.organizationId !== organizationId) refuse('部门不存在', codes.notFound)
        const parentId = above?.id ?? organizationId
        if (departments.first({ parentId, name: body.name })) refuse('已有同名部门')
        return done('添加成功', departments.add({ name: body.name, organizationId, parentId }).id)
      },
    ),

    deldepartment({ params, user }) {
      const gone = department(params.id)
      mayRun({ user }, gone)
      const remove = (id: number) => {
        for (const below of departments.find({ parentId: id })) remove(below.id)
        for (const member of memberships.find({ departmentId: id })) memberships.change(member.id, { departmentId: null, heads: [] })
        departments.remove(id)
      }
      remove(gone.id)
      return done('删除成功')
    },
  })

  serve(userApi, {
    joindepartment: checked(
      z.object({ departmentId: id, userIds: z.array(id).min(1, '邀请成员不能为空！').max(5000) }),
      ({ body, user }) => {
        const place = department(body.departmentId)
        mayRun({ user }, place)
        for (const userId of new Set(body.userIds)) {
          const member = membership(userId, place.organizationId) ?? refuse('邀请的成员不在本组织机构')
          const asked = requests.first({ what: 'invitation', userId, departmentId: place.id, status: pending })
          if (member.departmentId !== place.id && !asked) ask('invitation', userId, place, [userId], `${user.name}邀请您加入${place.name}`)
        }
        return done('邀请发送成功')
      },
    ),

    applydepartment({ params, user }) {
      const place = department(params.departmentId)
      const member = membership(user.id, place.organizationId) ?? refuse('您不属于该组织机构', codes.noRight)
      if (member.departmentId === place.id) refuse('您已在该部门')
      if (requests.first({ what: 'application', userId: user.id, departmentId: place.id, status: pending })) refuse('申请正在审核中，请勿重复提交')
      const heads = memberships.find({ organizationId: place.organizationId }).filter(it => it.heads?.includes(place.id) && office.staff.isActive(it.userId))
      const { organizationId, userIds } = heads.length ? { ...place, userIds: heads.map(it => it.userId) } : office.staff.deciders(place.organizationId)
      if (!userIds.length) refuse('该部门暂无负责人，请联系管理员')
      ask('application', user.id, place, userIds, `${user.name}申请加入${place.name}`, organizationId)
      return done('申请成功')
    },

    setdepartmenthead: checked(z.object({ departmentId: id, headUserId: id }), ({ body, user }) => {
      const place = department(body.departmentId)
      mayRun({ user }, place)
      const candidate = membership(body.headUserId, place.organizationId) ?? refuse('该成员不在本组织机构')
      if (candidate.heads?.includes(place.id)) refuse(`${accounts.get(candidate.userId)?.name}已是该部门负责人`)
      ask('head', candidate.userId, place, [candidate.userId], `${user.name}邀请您担任${place.name}负责人`)
      return done('邀请发送成功')
    }),

    passdepartment: ({ params, user }) => (move(decideByNotice(params.id, user.id, 'invitation', passed)), done('已同意')),
    refusedepartment: ({ params, user }) => (decideByNotice(params.id, user.id, 'invitation', refused), done('已拒绝')),
    applypassdepartment({ params, user }) {
      const request = decideByNotice(params.id, user.id, 'application', passed)
      // Whoever was asked may have lost the department since.
      mayRun({ user }, department(request.departmentId))
      move(request)
      return done('已同意')
    },
    applyrefusedepartment: ({ params, user }) => (decideByNotice(params.id, user.id, 'application', refused), done('已拒绝')),
    passdepartmenthead: ({ params, user }) => (makeHead(decideByNotice(params.id, user.id, 'head', passed)), done('已同意')),
    refusedepartmenthead: ({ params, user }) => (decideByNotice(params.id, user.id, 'head', refused), done('已拒绝')),
  })
}
