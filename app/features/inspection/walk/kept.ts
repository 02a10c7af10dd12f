import type { Id } from '~/model/api/service'
import type { InspectionTask, TaskPoint } from '~/model/records/inspection'
import { readMoment } from '~/model/rules/days'
import { isOneWalk, isPast, type Plan } from '~/model/rules/patrols'
import { outbox, type Waiting } from '~/app/common/outbox'
import { officeTime } from '~/app/common/officeTime'
import { storage } from '~/app/frame/storage'

/** What a patrolman needs where there is no network: his tasks and their points, as they were last seen. */
interface Kept {
  task: InspectionTask
  points: TaskPoint[]
}
const most = 20
const list = 'patrols'
const keyOf = (taskId: Id) => `patrol ${storage.get('userId')} ${taskId}`

export const keptOf = (taskId: Id) => storage.get<Kept>(keyOf(taskId))
export const keptPoint = (taskId: Id, code: unknown) => keptOf(taskId)?.points.find(point => point.code === code)
export const keep = (task: InspectionTask, points: TaskPoint[]) => {
  const key = keyOf(task.id)
  const keys = [key, ...(storage.get<string[]>(list) ?? []).filter(other => other !== key)]
  for (const old of keys.splice(most)) storage.remove(old)
  storage.set(list, keys)
  storage.set(key, { task, points })
}

const tasks = 'patrolTasks'
/** Each company has its own. */
const place = () => `${storage.get('userId')} ${storage.get('OrganizingId')}`
export const keptTasks = () => {
  const kept = storage.get<{ place: string; rows: InspectionTask[] }>(tasks)
  return kept?.place === place() ? kept.rows : undefined
}
export const keepTasks = (rows: InspectionTask[]) => storage.set(tasks, { place: place(), rows })

export const planOf = (task: InspectionTask): Plan => ({ ...task, duration: Number(task.route.duration) || undefined })

const ahead = () => officeTime.now() - Date.now()
/** A walk that is over leaves no ticks for the next one; a finished one keeps them until it is reported, or the next has begun. */
export const standing = (task: InspectionTask, points: TaskPoint[], [next]: Waiting[] = []) => {
  const plan = planOf(task)
  const momentOf = ({ time }: TaskPoint) => readMoment(time).getTime()
  const seen = points.filter(({ check }) => check)
  const isFinished = seen.length === points.length
  if (isFinished && !next) return points
  const isLeft = isFinished || (!!next && !seen.some(point => isOneWalk(plan, momentOf(point), next.at + ahead())))
  return points.map(point => (point.check && isPast(plan, momentOf(point), officeTime.now(), isLeft) ? cleared(point) : point))
}
export const cleared = (point: TaskPoint): TaskPoint => ({ ...point, check: false, name: '', time: '' })

/** What this patrolman has found on the present walk, and the office doesn't know yet. */
export const waitingOf = (task: InspectionTask) => {
  const plan = planOf(task)
  const own = outbox.mine().filter(({ body, refused }) => !refused && String(body.taskId) === String(task.id))
  const begins = own.findLastIndex(({ at }, turn) => turn > 0 && !isOneWalk(plan, own[turn - 1].at, at))
  return own.filter(({ at }, turn) => !isPast(plan, at + ahead(), officeTime.now(), turn < begins))
}
