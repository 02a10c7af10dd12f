import type { Id } from '~/model/api/service'
import type { Values } from '~/model/rules/formFields'
import { leaveFor } from '~/app/common/form/drafts'
import { type Address, type QueryOf, replacePage } from '~/app/frame/pages'

/** Of a record, as a new form holds the project that was chosen in it. */
export const chosenIn = (record: {
  pmProjectId: Id
  pmProjectName: string
  pmProjectType: number
  pmStartDate?: string
  pmEndDate?: string
}) => ({
  id: record.pmProjectId,
  projectId: 1,
  name: record.pmProjectName,
  projectType: record.pmProjectType,
  startDate: record.pmStartDate ?? '',
  endDate: record.pmEndDate ?? '',
})

/** A new form in place of the refused record, with all that this one says. */
export const fileAgain = <A extends Address>(address: A, values: Values, ...[query]: QueryOf<A>) => {
  leaveFor(address, query ?? {}, { typed: values, then: {} })
  return replacePage(address, ...([query] as QueryOf<A>))
}
