import type { Id } from '~/model/api/service'
import type { InspectionTask, PatrolState, TaskPoint, TaskPoints } from '~/model/records/inspection'
import { timestampToDateTimeString as said } from '~/model/rules/dates'
import { after, hintFor } from '~/model/rules/acceptedCheckIns'
import { extraTime, type Patrol, roundAt, runFor, type Visit } from '~/model/rules/patrolRounds'
import { offlineOutbox, type Waiting } from '~/app/common/offlineOutbox'
import { officeTime } from '~/app/common/officeTime'
import { storage } from '~/app/frame/storage'

/** What a patrolman needs where there is no network: his tasks and their points, as they were last seen. */
export interface Kept {
  points: TaskPoint[]
  patrol: Patrol
}
declare module '~/app/frame/storage' {
  interface StorageKeys {
    /** The second is of an earlier version: its points are known, not how the walk stands. */
    [each: `patrol ${string}`]: Kept | { task: InspectionTask; points: TaskPoint[] }
    /** The keys of those, the newest first. */
    patrols: `patrol ${string}`[]
    patrolTasks: { place: string; rows: InspectionTask[] }
  }
}
const most = 20
const list = 'patrols'
const keyOf = (taskId: Id) => `patrol ${storage.get('userId')} ${taskId}` as const

/** Moments as the office's clock shows them, wherever the phone thinks that it is. */
const shown = ({ runs, ...more }: PatrolState): PatrolState => {
  const at = officeTime.shown
  const seen = (visit: Visit): Visit => ({ ...visit, at: at(visit.at), arrived: visit.arrived && at(visit.arrived) })
  return {
    ...more,
    runs: runs.map(run => ({
      ...run,
      from: at(run.from),
      to: at(run.to),
      until: at(run.until),
      visits: run.visits.map(seen),
    })),
  }
}
export const toKeep = (
  task: InspectionTask,
  { records, next = [], patrol = { points: records.map(({ id }) => id), runs: [], reported: 0 } }: TaskPoints,
): Kept => ({
  points: [...records, ...next],
  // Pages may have been opened before the task was changed.
  patrol: { ...shown(patrol), plan: patrol.plan ?? { ...task, duration: Number(task.route.duration) || undefined } },
})
export const keep = (taskId: Id, kept: Kept) => {
  const key = keyOf(taskId)
  const keys = [key, ...(storage.get(list) ?? []).filter(other => other !== key)]
  storage.remove(...keys.splice(most))
  storage.set(list, keys)
  storage.set(key, kept)
}

export const keptOf = (taskId: Id) => {
  const kept = storage.get(keyOf(taskId))
  return kept && ('patrol' in kept ? kept : toKeep(kept.task, { records: kept.points }))
}
export const keptPoint = (taskId: Id, code: unknown) => keptOf(taskId)?.points.find(point => point.code === code)

const tasks = 'patrolTasks'
/** Each company has its own. */
const place = () => `${storage.get('userId')} ${storage.get('OrganizingId')}`
export const keptTasks = () => {
  const kept = storage.get(tasks)
  return kept?.place === place() ? kept.rows : undefined
}
export const keepTasks = (rows: InspectionTask[]) => storage.set(tasks, { place: place(), rows })

const visitOf = ({ at, userId }: Waiting, { id }: TaskPoint): Visit => ({
  userId,
  pointId: id,
  at: officeTime.now() - Date.now() + at,
})
offlineOutbox.onSent(sent => {
  const { taskId, pointCode } = sent.body as { taskId: Id; pointCode?: string }
  const [kept, point] = [keptOf(taskId), keptPoint(taskId, pointCode)]
  if (kept && point) storage.set(keyOf(taskId), { ...kept, patrol: after(kept.patrol, visitOf(sent, point)) })
})

/** With what waits here, placed as the office will place it. */
const asItStands = (taskId: Id, { points, patrol }: Kept) => {
  const waiting = new Set<Visit | undefined>()
  /** Points with a fault that the office doesn't know yet; it may belong to no run. */
  const broken = new Set<string>()
  for (const own of offlineOutbox.mine()) {
    const point =
      !own.refused &&
      String(own.body.taskId) === String(taskId) &&
      points.find(({ code }) => code === own.body.pointCode)
    if (!point) continue
    const visit = visitOf(own, point)
    waiting.add(visit)
    if (own.kind === 'fault') broken.add(String(point.id))
    patrol = after(patrol, visit)
  }
  return { patrol, waiting, broken }
}

/** The run under way, or that a check-in would begin now: what is half filled in for it says nothing about the next one. */
export const runNow = (taskId: Id): { run?: object; until?: number } => {
  const kept = keptOf(taskId)
  if (!kept) return {}
  const { patrol } = asItStands(taskId, kept)
  const now = officeTime.now()
  const run = runFor(patrol, storage.get('userId')!, now)
  const { from, to } = run ?? roundAt(patrol.plan, now) ?? {}
  // One round may take several.
  const reported = patrol.runs.filter(run => run.from === from && run.count !== undefined).length
  const ends = run?.until ?? (to && to + extraTime(patrol.plan))
  // Complete, it waits for its report.
  return { run: { from, reported }, until: ends && ends > now ? Date.now() + ends - now : undefined }
}

/** A patrolman's points as the office told them last, with what waits here. */
export const walkOf = (task: InspectionTask, kept: Kept) => {
  const { points } = kept
  const { patrol, waiting, broken } = asItStands(task.id, kept)
  const [me, now] = [storage.get('userId')!, officeTime.now()]
  const run = runFor(patrol, me, now)
  const last = new Map(run?.visits.map(visit => [String(visit.pointId), visit]))
  const known = new Map(points.map(point => [String(point.id), point]))
  const nameOf = (id: Id) => task.patrolman.find(({ userId }) => String(userId) === String(id))?.name
  const rows = (run ?? patrol).points.flatMap(id => {
    const [point, visit] = [known.get(String(id)), last.get(String(id))]
    if (!point) return []
    const isBroken = broken.has(String(id))
    const seen = visit
      ? {
          check: true,
          name: nameOf(visit.userId) ?? point.name,
          time: said(visit.at),
          arrivedTime: visit.arrived ? said(visit.arrived) : undefined,
        }
      : { check: false, name: '', time: '', arrivedTime: undefined }
    return [{ point: { ...point, ...seen, ...(isBroken ? { status: 1 } : {}) }, waits: isBroken || waiting.has(visit) }]
  })
  return { rows, hint: hintFor(patrol, me, now), waiting: run?.visits.filter(visit => waiting.has(visit)).length ?? 0 }
}
