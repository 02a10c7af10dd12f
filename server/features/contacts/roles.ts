import { roleManagerApi } from '~/model/api'
import type { OrganizationId } from '~/model/records/ids'
import { roleBodies } from '~/model/bodies/people'
import { mergeChanges } from '~/model/rules/mergeChanges'
import { noticeTypes } from '~/model/rules/noticeTypes'
import { functions } from '~/model/rules/staffRoles'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import type { Stored } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import { peopleManagers } from '../../core/people/staff'
import type { Membership } from '../../core/people/membership'

const manager = 'ROLE_ORGANIZATION_MANAGER'

/** Organization managers say who else may do what. */
export const serveRoles = ({ office, serve }: FeatureContext) => {
  const { people, memberships, accounts, deciders, inCharge, holders, goneText, whenPostEnds, othersLeaving } =
    office.staff

  interface Given {
    code: string
    organizationId: OrganizationId
    /** Who decided until then. */
    before: number[]
  }
  const order = office.resumableWork(
    'functions of many',
    100,
    (places: [id: number, holds: boolean][], { code, organizationId, before }: Given, isLast) => {
      const others = places.flatMap(([id, holds]) => {
        const place = memberships.get(id)
        if (!place || place.roles.includes(code) === holds) return []
        memberships.change(id, { roles: holds ? [...place.roles, code] : place.roles.filter(role => role !== code) })
        return place.userId
      })
      office.signalChange(others, 'me')
      if (isLast && peopleManagers.includes(code)) office.decisions.handOver(organizationId, before)
    },
  )
  const give = (
    organizationId: OrganizationId,
    staff: readonly Stored<Membership>[],
    code: string,
    holders: Set<number>,
  ) => {
    const others = staff
      .filter(({ userId, roles }) => roles.includes(code) !== holders.has(userId))
      .map(({ id, userId }): [number, boolean] => [id, holders.has(userId)])
    // The new ones first: somebody holds it at any moment.
    order(
      `${organizationId} ${code}`,
      others.sort(([, one], [, other]) => Number(other) - Number(one)),
      { code, organizationId, before: deciders(organizationId).userIds },
    )
  }
  // Its entries are gone from all phones, and nobody hears any more of what it looks after.
  whenPostEnds('functions', ({ userId, organizationId, roles }) => {
    const isVacant = (code: string) =>
      roles.includes(code) &&
      !holders(organizationId, code).length &&
      !othersLeaving(userId, organizationId).some(other => other.roles.includes(code))
    const vacant = Object.keys(functions).flatMap(code => (isVacant(code) ? functions[code] : []))
    const some = `${vacant.slice(0, 3).join('、')}${vacant.length > 3 ? `等${vacant.length}项职能` : ''}`
    if (vacant.length)
      office.notices.send(inCharge(organizationId, manager), {
        typeCode: 'NOTICE',
        approvalType: noticeTypes.news,
        name: `${accounts.get(userId)?.name}已离职，${some}暂无人员，请在职能分配中指定`,
        asks: false,
        organizationId,
        params: { createTime: Date.now() },
      })
  })

  serve(roleManagerApi, roleBodies, {
    querymanager: () => Object.entries(functions).map(([code, name]) => ({ code, name })),
    roleallocation: {
      role: manager,
      run({ query, here }) {
        return people(here())
          .filter(({ roles }) => roles.includes(query.code))
          .map(({ userId, account: { name, avatar } }) => ({ id: userId, type: nodeTypes.person, name, avatar }))
      },
    },
    addrole: {
      role: manager,
      run({ body: { code, userIds, seen }, here }) {
        const organizationId = here()
        const staff = people(organizationId)
        const now = staff.flatMap(({ userId, roles }) => (roles.includes(code) ? userId : []))
        // Whom another manager has named or taken out meanwhile stays so.
        const { ids = now } = seen
          ? mergeChanges({ ids: now }, { ids: userIds }, { ids: seen }).changes
          : { ids: userIds }
        if (!ids.length) refuse('分配对象不能为空!')
        const holders = new Set<number>(ids)
        // Who leaves soon would leave the company without any.
        if (code === manager && staff.every(({ userId, lastDay }) => !holders.has(userId) || lastDay))
          refuse('所选人员即将离职，请再选择一人')
        const there = new Set(staff.map(({ userId }) => userId))
        const gone = userIds.filter(userId => !there.has(userId))
        if (gone.length) refuse(goneText(gone, organizationId))
        give(organizationId, staff, code, holders)
        return done('分配成功')
      },
    },
    /** Nobody does it any more. */
    delrole: {
      role: manager,
      run({ params, here }) {
        if (!Object.hasOwn(functions, params.code)) refuse('职能不存在')
        if (params.code === manager) refuse('组织机构管理员不能为空')
        // Nor does who is locked out, once they are back.
        give(here(), memberships.find({ organizationId: here() }), params.code, new Set())
        return done('撤销成功')
      },
    },
  })
}
