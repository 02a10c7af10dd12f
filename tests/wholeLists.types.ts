import type { EmployeeRecord } from '~/model/records/people'
import type { PagedListOf } from '~/app/common/lists/pagedList'
import type { useSelection } from '~/app/common/lists/selection'
import { toggleAll } from '~/app/common/people/pickedMembers'

/** Never run: the compiler must refuse each line under its mark, or the types check fails. */
export const refused = (
  { items, whole }: PagedListOf<EmployeeRecord>,
  ticked: ReturnType<typeof useSelection<EmployeeRecord>>,
) => {
  if (whole.value) ticked.all(whole.value)
  // @ts-expect-error others may be still to come
  ticked.all(items.value)
  // @ts-expect-error the same
  toggleAll([], items.value, { ownerId: 1 })
}
