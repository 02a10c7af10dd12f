import { z } from 'zod'
import { many } from '~/model/records/wire'
import { roleManagerApi } from '~/model/api'
import type { Rooms } from '../../core/rooms'
import { done } from '../../core/http'
import { refuse } from '../../core/refusal'
import { inSlices } from '../../core/slices'
import { type Employee, functions } from '../../core/staff'

const manager = 'ROLE_ORGANIZATION_MANAGER'
const id = z.coerce.number().int()
/** Each of them hears of all that the function answers for. */
const most = 200
const code = z.string().refine(role => role in functions, '职能不存在')
const bodies = {
  roleallocation: z.object({ code }),
  /** `seen` are the holders from whom the choice began. */
  addrole: z.object({ code, userIds: many(id, most, { least: 1, need: '分配对象不能为空!', tooMany: `最多分配${most}人` }), seen: many(id, 5000).optional() }),
}

/** Organization managers say who else may do what. */
export const serveRoles = ({ office, serve }: Rooms) => {
  const { people, memberships, accounts, changed } = office.staff

  const give = (staff: readonly Employee[], code: string, holders: Set<number>) => {
    const others = staff.filter(({ userId, roles }) => roles.includes(code) !== holders.has(userId))
    for (const { id, userId, roles } of others) memberships.change(id, { roles: holders.has(userId) ? [...roles, code] : roles.filter(role => role !== code) })
    office.after(() => inSlices(others, 5, ({ userId }) => changed(userId)))
  }

  serve(roleManagerApi, bodies, {
    querymanager: () => Object.entries(functions).map(([code, name]) => ({ code, name })),
    roleallocation({ query, needs, here }) {
      needs(manager)
      return people(here())
        .filter(({ roles }) => roles.includes(query.code))
        .map(({ userId, account: { name, avatar } }) => ({ id: userId, type: 4, name, avatar }))
    },
    addrole({ body: { code, userIds, seen }, needs, here }) {
      needs(manager)
      const staff = people(here())
      // Whom another manager has named meanwhile stays.
      const others = seen ? staff.filter(({ userId, roles }) => roles.includes(code) && !seen.includes(userId)) : []
      const holders = new Set([...userIds, ...others.map(({ userId }) => userId)])
      // Who leaves soon would leave the company without any.
      if (code === manager && staff.every(({ userId, lastDay }) => !holders.has(userId) || lastDay)) refuse('所选人员即将离职，请再选择一人')
      const gone = userIds.filter(userId => !staff.some(person => person.userId === userId))
      if (gone.length) refuse(`${gone.map(userId => accounts.get(userId)?.name ?? '所选人员').join('、')}已不在组织机构中，请重新选择`)
      give(staff, code, holders)
      return done('分配成功')
    },
    /** Nobody does it any more. */
    delrole({ params, needs, here }) {
      needs(manager)
      if (!Object.hasOwn(functions, params.code)) refuse('职能不存在')
      if (params.code === manager) refuse('组织机构管理员不能为空')
      give(people(here()), params.code, new Set())
      return done('撤销成功')
    },
  })
}
