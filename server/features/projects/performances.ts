import type { GivenId, OrganizationId } from '~/model/records/ids'
import { passed, pending } from '~/model/rules/decisionStates'
import { largeRead } from '../../core/jobs/readThread'
import type { Store } from '../../core/data/database'
import { kind } from '../../core/data/records'
import { analysisOf, type Performance } from './performanceSummary'

/** A project's log, as far as it tells of performances. */
interface Told {
  id: number
  pmProjectId: number
  organizationId: OrganizationId | null
  performances: Performance[]
}
interface Played extends Performance {
  logId: number
  pmProjectId: number
  organizationId: OrganizationId | null
}
const recordsOf = (store: Store) =>
  kind<Played>(store, 'pm performance', ['organizationId performDate', 'pmProjectId performDate', 'logId'])

const sameOf = ({ pmProjectId, performName, performDate, rondaCount }: Played) =>
  JSON.stringify([pmProjectId, performName.trim(), performDate, rondaCount.trim()])
/** A log can't be changed: who has made a slip files another one, which counts in its place. */
const corrected = (performances: Played[]) => {
  const newest = new Map<string, number>()
  for (const it of performances) newest.set(sameOf(it), Math.max(it.logId, newest.get(sameOf(it)) ?? 0))
  return performances.filter(it => it.logId === newest.get(sameOf(it)))
}

/** What the performances of a span came to; years of them hold nobody up. */
export const performanceAnalysis = largeRead(
  'performance analysis',
  (store, { organizationId, from, to }: { organizationId: OrganizationId; from: string; to: string }) =>
    analysisOf(corrected(recordsOf(store).find({ organizationId, performDate: { from, to } })), from, to),
)

/** Each performance of the logs that count, to be found by its day. */
export const openPerformances = (store: Store) => {
  const records = recordsOf(store)
  const keep = ({ id: logId, pmProjectId, organizationId, performances }: Told) => {
    for (const performance of performances) records.add({ ...performance, logId, pmProjectId, organizationId })
  }
  return {
    records,
    keep,
    drop({ id: logId }: Pick<Told, 'id'>) {
      for (const { id } of records.find({ logId })) records.remove(id)
    },
    /** Earlier versions kept them in their logs alone. */
    gather: (logs: { table: string; get(id: GivenId): Told | undefined }) =>
      store.steps([
        {
          name: 'performances by day',
          run: sql => {
            const found = sql.prepare(
              `SELECT id FROM ${logs.table} WHERE json_array_length(data, '$.performances') > 0 AND data ->> 'status' IN (${pending}, ${passed})`,
            )
            for (const id of found.pluck().all() as number[]) keep(logs.get(id)!)
          },
        },
      ]),
  }
}
