import type { GivenId, OrganizationId } from '~/model/records/ids'
import { productionOf } from '~/model/rules/audience'
import { passed, pending } from '~/model/rules/decisionStates'
import { largeRead } from '../../core/jobs/readThread'
import type { Store } from '../../core/data/database'
import { kind, type Stored } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import { analysisOf, type Performance } from './performanceSummary'

/** As a log tells of it. */
export interface Told extends Performance {
  /** Those in whose place it counts; earlier versions asked nobody, and have none. */
  replaces?: number[]
}
/** A project's log, as far as it tells of performances. */
interface Telling {
  id: number
  pmProjectId: number
  organizationId: OrganizationId | null
  performances: Told[]
}
interface Played extends Told {
  logId: number
  pmProjectId: number
  organizationId: OrganizationId | null
}
const recordsOf = (store: Store) =>
  kind<Played>(store, 'pm performance', ['organizationId performDate', 'pmProjectId performDate', 'logId'])

/** By which earlier versions took a later log for a correction. */
const sameOf = ({ pmProjectId, performName, performDate, rondaCount }: Played) =>
  JSON.stringify([pmProjectId, performName.trim(), performDate, rondaCount.trim()])
/** Each counts unless a later one was filed in its place; of what earlier versions took for the same, the last log's. */
const standing = (performances: Stored<Played>[]) => {
  const newest = new Map<string, number>()
  for (const it of performances)
    if (!it.replaces) newest.set(sameOf(it), Math.max(it.logId, newest.get(sameOf(it)) ?? 0))
  const replaced = new Set(performances.flatMap(({ replaces = [] }) => replaces))
  return performances.filter(it => !replaced.has(it.id) && (it.replaces || it.logId === newest.get(sameOf(it))))
}

/** What the performances of a span came to; years of them hold nobody up. */
export const performanceAnalysis = largeRead(
  'performance analysis',
  (store, { organizationId, from, to }: { organizationId: OrganizationId; from: string; to: string }) =>
    analysisOf(standing(recordsOf(store).find({ organizationId, performDate: { from, to } })), from, to),
)

/** Each performance of the logs that count, to be found by its day. */
export const openPerformances = (store: Store) => {
  const records = recordsOf(store)
  const keep = ({ id: logId, pmProjectId, organizationId, performances }: Telling) => {
    for (const performance of performances) records.add({ ...performance, logId, pmProjectId, organizationId })
  }
  return {
    records,
    keep,
    drop({ id: logId }: Pick<Telling, 'id'>) {
      for (const { id } of records.find({ logId })) records.remove(id)
    },
    /** Those of projects that count. */
    standing: (pmProjectId: number[], from: string, to: string) =>
      standing(records.find({ pmProjectId, performDate: { from, to } })),
    /** What counts no more once a show of these days is put right: it, and what it had taken the place of, which mustn't come back. */
    replacing(pmProjectId: number, days: string[]) {
      // A log may put right a hundred: the days are read once for all of them.
      const all = records.find({ pmProjectId, performDate: days })
      const [counting, same] = [standing(all), all.map(sameOf)]
      return ({ performName, performDate }: Performance, id: number) => {
        const isMeant = (it: Performance) =>
          it.performDate === performDate && productionOf(it.performName) === productionOf(performName)
        const wrong = counting.find(it => it.id === id && isMeant(it)) ?? refuse('原演出明细已更正或被驳回，请重新提交')
        const sameAsWrong = sameOf(wrong)
        const former = all.filter((it, at) => !it.replaces && it.logId < wrong.logId && same[at] === sameAsWrong)
        return [wrong.id, ...(wrong.replaces ?? former.map(it => it.id))]
      }
    },
    /** Earlier versions kept them in their logs alone. */
    gather: (logs: { table: string; get(id: GivenId): Telling | undefined }) =>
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
