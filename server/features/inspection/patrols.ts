import { randomInt } from 'node:crypto'
import { getDate, timestampToDateTimeString } from '~/model/rules/days'
import { nearFrom, type Patrol, placeOf, type Plan, type Run, runFor, spanOf, statusOf } from '~/model/rules/patrols'
import type { Taken } from '~/model/records/files'
import type { CheckItem, PatrolPerson } from '~/model/records/inspection'
import type { Office } from '../../core/office'
import { kind, type Stored } from '../../core/records'
import type { Turned } from '../../core/turns'

export interface Made extends Turned {
  organizationId: number
  createTime: string
  /** Taken out of all lists, and kept for the runs that name it. */
  removed?: 1
}
export interface Point extends Made {
  code: string
  name: string
  location: string
  distance?: number
  pointType: string
  checkItems: string
  picture: Taken[]
}
export interface Route extends Made {
  name: string
  duration?: number
  description: string
  points: number[]
}
export interface Task extends Made, Omit<Plan, 'duration'> {
  name: string
  routeId: number
  method: number
  checkType: number
  patrolman: number[]
  /** Who no longer walks it: what they did before may still be on its way. */
  former?: { userId: number; until: number }[]
  /** When its first window opens and its last one ends, in ms. */
  opens: number
  ends: number
}
/** A walk; once reported it is what everybody reads of it, with the names of that day. */
export interface Walk extends Run {
  taskId: number
  /** The task may have another one by now. */
  routeId?: number
  organizationId: number
  points: number[]
  /** Complete, and not reported. */
  awaits?: 1
  people: number[]
  copyUsers: number[]
  reporterId?: number
  reportTime?: string
  taskName?: string
  routeName?: string
  pointNames?: string[]
  status?: number
}
interface Found {
  taskId: number
  pointId: number
  pointName: string
  runId?: number
  organizationId: number
  userId: number
  /** ms */
  at: number
  key: string
  description: string
  picture: Taken[]
  checkCategory: CheckItem[]
}
export interface Log extends Found {
  inspectDatetime: string
}
export interface Fault extends Found {
  taskName: string
  repairmen: number[]
  repairId?: number
}
export interface Repair {
  faultId: number
  organizationId: number
  userId: number
  taskName: string
  pointName: string
  repairTime: string
  description: string
  picture: Taken[]
  repairName: string
  repairPhone: string
  createTime: string
}

export const manager = 'ROLE_OPERATION_MANAGER'

const taskNotice = 91

/** Late check-ins may still belong to runs of this time. */
const recent = 8 * 86_400_000

/** Long enough that nobody guesses it, short enough for a small label. */
export const newCode = () => {
  const signs = 'ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnpqrstuvwxyz23456789'
  return Array.from({ length: 12 }, () => signs[randomInt(signs.length)]).join('')
}

/** Points, routes and tasks, with the runs that patrolmen make of them. */
export const openPatrols = ({ store, staff, notices }: Pick<Office, 'store' | 'staff' | 'notices'>) => {
  const points = kind<Point>(store, 'inspection point', ['organizationId', 'code'])
  const routes = kind<Route>(store, 'inspection route', ['organizationId', 'points[]'])
  const tasks = kind<Task>(store, 'inspection task', ['organizationId', 'routeId', 'patrolman[]', 'opens', 'ends'])
  const walks = kind<Walk>(store, 'patrol run', ['taskId to count', 'taskId awaits', 'taskId count', 'organizationId reportTime', 'people[]', 'copyUsers[]'])
  const logs = kind<Log>(store, 'point log', ['taskId pointId', 'userId key', 'runId pointId'])
  const faults = kind<Fault>(store, 'inspection fault', ['organizationId repairId', 'userId key', 'runId pointId'])
  const repairs = kind<Repair>(store, 'inspection repair', ['organizationId'])

  const worksIn = (userId: number, organizationId: number) => staff.isActive(userId) && !!staff.membership(userId, organizationId)
  const planOf = (task: Task): Plan => ({ ...task, duration: routes.get(task.routeId)?.duration })
  /** Nobody can visit a point that is no more. */
  const without = (walk: Stored<Walk>) => {
    const left = walk.points.filter(id => !points.get(id)!.removed || walk.visits.some(({ pointId }) => pointId === id))
    return left.length < walk.points.length ? { ...walk, points: left } : walk
  }
  /** Reported runs are numbered through, and none goes: the last one says how many there are. */
  const lastCount = (taskId: number) => walks.find({ taskId, count: { from: 1 } }, '-count', 1)[0]?.count ?? 0
  /** A task that is given new days begins anew: what was walked before them is done. */
  const reportedIn = ({ id: taskId, opens }: Stored<Task>) => lastCount(taskId) - walks.count({ taskId, to: { to: opens }, count: { from: 1 } })
  const patrolOf = (task: Stored<Task>, isLate = false): Patrol<Stored<Walk>> => {
    const plan = planOf(task)
    const near = walks.find({ taskId: task.id, to: { from: isLate ? Date.now() - recent : nearFrom(plan, Date.now()) } })
    const waiting = walks.find({ taskId: task.id, awaits: 1 }).filter(({ id }) => !near.some(walk => walk.id === id))
    const runs = [...waiting, ...near].sort((one, other) => one.from - other.from || one.id - other.id).map(walk => (walk.count ? walk : without(walk)))
    return { plan, runs, reported: reportedIn(task), isVisited: !!walks.first({ taskId: task.id, to: { from: task.opens + 1 } }, 'to') }
  }

  return {
    points,
    routes,
    tasks,
    walks,
    logs,
    faults,
    repairs,
    planOf,
    patrolOf,

    personOf(userId: number): PatrolPerson {
      const { name = '', avatar = '', mobile = '' } = staff.accounts.get(userId) ?? {}
      return { userId, memberId: userId, name, avatar, mobile }
    },
    worksIn,
    /** Who looks after a fault: when all its repairers have left, the managers. */
    keepersOf({ repairmen, organizationId, repairId }: Fault) {
      const there = repairmen.filter(userId => repairId || worksIn(userId, organizationId))
      return there.length ? there : staff.holders(organizationId, manager)
    },

    /** Patrolmen hear when the first window of a task opens, and when the last one has ended. */
    remind({ id, name, organizationId, patrolman, opens, ends }: Stored<Task>, when: 'opens' | 'ends', whom = patrolman) {
      const said = (at: number) => timestampToDateTimeString(at).slice(0, 16)
      notices.send(
        whom.filter(userId => worksIn(userId, organizationId)),
        {
          typeCode: 'NOTICE', approvalType: taskNotice, name: '巡检任务提醒', linkId: id, organizationId, asks: when === 'opens',
          params: { taskName: name, ...(when === 'opens' ? { isStart: 1, startTime: said(opens) } : { endTime: said(ends) }) },
        },
      )
    },

    addTask: (task: Omit<Task, 'opens' | 'ends' | 'createTime'>) => tasks.add({ ...task, createTime: getDate(), ...spanFields(task) }),
    changeTask(id: number, task: Omit<Task, 'opens' | 'ends' | 'createTime'>) {
      const { patrolman, former = [] } = tasks.get(id)!
      const now = Date.now()
      const gone = patrolman.filter(userId => !task.patrolman.includes(userId)).map(userId => ({ userId, until: now }))
      return tasks.change(id, { ...task, ...spanFields(task), former: [...former.filter(({ until }) => until > now - recent), ...gone] })
    },

    /** Where a check-in of this moment is written down; undefined with the reason when there is no such run. */
    visit(task: Stored<Task>, visit: { userId: number; pointId: number; at: number }, isLate: boolean): { runId: number } | { refused: string } {
      const place = placeOf(patrolOf(task, isLate), visit, isLate)
      if ('refused' in place) return place
      if ('begins' in place) {
        const { id: routeId, points: own } = routes.get(task.routeId)!
        const walk = { ...place.begins, taskId: task.id, routeId, organizationId: task.organizationId, points: own, visits: [visit], people: [visit.userId], copyUsers: [] }
        return { runId: walks.add({ ...walk, ...(own.length === 1 ? { awaits: 1 } : {}) }).id }
      }
      const { run, isOver } = place
      if (!isOver) {
        // What waited for a network comes after what others saw later.
        const visits = [...run.visits, visit].sort((one, other) => one.at - other.at)
        const isComplete = run.points.every(id => visits.some(({ pointId }) => pointId === id))
        walks.change(run.id, { visits, people: [...new Set([...run.people, visit.userId])], awaits: isComplete ? 1 : undefined })
      }
      return { runId: run.id }
    },

    runFor: (task: Stored<Task>, userId: number) => runFor(patrolOf(task), userId, Date.now()),
    stateOf(task: Stored<Task>) {
      const patrol = patrolOf(task)
      return { status: statusOf(patrol, Date.now()), count: patrol.reported }
    },

    /** The run is done: it keeps the names of today. */
    report(task: Stored<Task>, run: Stored<Walk>, reporterId: number, copyUsers: number[]) {
      const count = lastCount(task.id) + 1
      return walks.change(run.id, {
        count,
        points: run.points,
        awaits: undefined,
        reporterId,
        copyUsers,
        people: [...new Set([...run.people, reporterId])],
        reportTime: getDate(),
        taskName: task.name,
        routeName: routes.get(run.routeId ?? task.routeId)!.name,
        pointNames: run.points.map(id => points.get(id)!.name),
        status: run.to > task.opens && reportedIn(task) + 1 >= task.frequency ? 3 : 1,
      })
    },

    openFaults: (organizationId: number) => faults.find({ organizationId, repairId: null }),
  }
}
const spanFields = (task: Omit<Plan, 'duration'>) => {
  const { from, to } = spanOf(task)
  return { opens: from, ends: to }
}

export type Patrols = ReturnType<typeof openPatrols>
