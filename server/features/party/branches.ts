import type { OrganizationId, UserId } from '~/model/records/ids'
import { branches } from '~/model/rules/partyBranches'
import type { Asked } from '../../core/requests/http'
import type { Office } from '../../core/office'
import { refuseWithout } from '../../core/refusal'

/** What the pages name when they say nothing: 党建. */
export const first = 1

export const guard = ({ staff }: Pick<Office, 'staff'>) => {
  const manages = (userId: UserId, organizationId: OrganizationId, branch: number) =>
    staff.isActive(userId) &&
    staff.rolesOf(userId, organizationId).some(role => branches[branch]?.managers.includes(role))
  const deny = (branch: number) => refuseWithout(...(branches[branch]?.managers ?? []))
  return {
    manages,
    deny,
    /** Refuses whoever doesn't run this branch; the organization for which they do. */
    managed({ user, here, belongs }: Pick<Asked, 'user' | 'here' | 'belongs'>, branch: number, named?: number) {
      const organizationId = named ? belongs(named) : here()
      return manages(user.id, organizationId, branch) ? organizationId : deny(branch)
    },
  }
}
