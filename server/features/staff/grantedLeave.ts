import { personnelProfileApi } from '~/model/api'
import { profileBodies } from '~/model/bodies/staff'
import type { OrganizationId, UserId } from '~/model/records/ids'
import type { LeaveQuota } from '~/model/records/staff'
import { options } from '~/model/rules/applicationForms'
import { quotaState } from '~/model/rules/personnelFileFields'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { derivedCache } from '../../core/data/derivedCache'
import { kind } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import { inTurns } from '../../core/jobs/inTurns'

interface Quota {
  userId: UserId
  organizationId: OrganizationId
  year: number
  /** Its place among the kinds of leave. */
  leaveType: number
  isLimit: number
  /** 0 hours, 1 days */
  leaveUnit: number
  duration: number
}
const manager = 'ROLE_HUMAN_MANAGER'
const names = options['请假类型']
const yearOf = ({ query }: Pick<Asked, 'query'>) =>
  Number((query.startDate ?? '').slice(0, 4)) || new Date().getFullYear()

/** How much leave of each kind somebody has in a year: what was set last holds on, and without an entry there is no limit. */
export const serveGrantedLeave = ({ office, serve }: FeatureContext) => {
  const { staff, store } = office
  const quotas = kind<Quota>(store, 'leave quota', ['organizationId year', 'userId organizationId year'])

  const keep = derivedCache(quotas, staff.accounts, staff.memberships, staff.departments)

  const rowsOf = (known: Quota[]) =>
    names.map((name, type) => {
      const { isLimit = 0, leaveUnit = 1, duration = 0 } = known.findLast(({ leaveType }) => leaveType === type) ?? {}
      return { name, isLimit, leaveUnit, duration }
    })
  /** Beside each limit what is gone of it. */
  const withTaken = (userId: UserId, rows: LeaveQuota[], takenBy: ReturnType<typeof staff.leaveTaken>) =>
    rows.map((row, leaveType) =>
      row.isLimit ? { ...row, taken: takenBy(userId, { leaveType, inDays: row.leaveUnit === 1 }) } : row,
    )

  /** What each of them is granted. */
  const grantedTo = keep((organizationId: OrganizationId, year: number) => {
    const known = new Map<number, Quota[]>()
    for (const quota of quotas.find({ organizationId, year: { to: year } }, 'year'))
      known.set(quota.userId, [...(known.get(quota.userId) ?? []), quota])
    const people = staff.people(organizationId)
    const placeName = staff.placeNames(people)
    const unset = rowsOf([])
    const rows = inTurns('everybody’s leave', [...people], 300, some =>
      some.map(person => ({
        employeeVo: {
          id: person.userId,
          name: person.account.name,
          avatar: person.account.avatar,
          departmentName: placeName(person),
        },
        year,
        leaveMembers: known.has(person.userId) ? rowsOf(known.get(person.userId)!) : unset,
      })),
    )
    // Thousands of rows are written and packed once for all who ask.
    return rows.then(found => Object.freeze(found) as typeof found)
  })

  serve(personnelProfileApi, profileBodies, {
    getLeaveMemberList: {
      role: manager,
      async run(asked) {
        const [organizationId, year] = [asked.here(), yearOf(asked)]
        const everybody = await grantedTo(organizationId, year)
        if (!everybody.some(({ leaveMembers }) => leaveMembers.some(({ isLimit }) => isLimit))) return everybody
        return inTurns('leave that everybody has taken', [...everybody], 10, some => {
          const isLimited = some.filter(({ leaveMembers }) => leaveMembers.some(({ isLimit }) => isLimit))
          const ids = isLimited.map(({ employeeVo }) => employeeVo.id)
          const takenBy = staff.leaveTaken(ids, organizationId, year)
          return some.map(row => ({ ...row, leaveMembers: withTaken(row.employeeVo.id, row.leaveMembers, takenBy) }))
        })
      },
    },
    getLeaveMemberMe(asked) {
      const [organizationId, year] = [asked.here(), yearOf(asked)]
      const rows = rowsOf(quotas.find({ userId: asked.user.id, organizationId, year: { to: year } }, 'year'))
      return withTaken(asked.user.id, rows, staff.leaveTaken([asked.user.id], organizationId, year))
    },
    setLeaveMemberList: {
      role: manager,
      sets: true,
      run: ({ body, here }) => {
        const organizationId = here()
        for (const { userId, year, leaveType, seen, ...limits } of body.members) {
          if (!staff.membership(userId, organizationId)) refuse('该员工不在组织机构中')
          if (limits.isLimit && limits.duration === undefined) refuse(`请填写${names[leaveType]}的时长`)
          const own = { userId, organizationId, year, leaveType }
          const values = { ...limits, duration: limits.duration ?? 0 }
          // All kinds travel together: what somebody else has set meanwhile stays.
          if (seen === quotaState(values)) continue
          const known = quotas.first(own)
          if (known) quotas.change(known.id, values)
          else quotas.add({ ...own, ...values })
        }
        return done('设置成功')
      },
    },
  })
}
