import type { Asker } from '~/server/core/requests/whoAsks'
import type { Staff } from '~/server/core/people/staff'
import type { Days } from '~/server/features/attendance/workedDays'
import type { Rules } from '~/server/features/attendance/storedRules'

/** Never run: the compiler must refuse each line under its mark, or the types check fails. */
export const refused = ({ user, here, organizationId = here() }: Asker, staff: Staff, days: Days, rules: Rules) => {
  days.of(user.id, organizationId, '2026-01-01')
  // @ts-expect-error the company stands where the person belongs
  days.of(organizationId, user.id, '2026-01-01')
  // @ts-expect-error a plain number fits both, the person doesn't
  staff.membership(1, user.id)
  const [place] = staff.people(here())
  // @ts-expect-error a department is no company
  staff.people(place.departmentId!)
  // @ts-expect-error a company has no account
  staff.accounts.get(here())
  // @ts-expect-error a person is no rule
  rules.rule(here(), user.id)
  // @ts-expect-error what a record says of its person isn't its company
  staff.rolesOf(place.organizationId)
}
