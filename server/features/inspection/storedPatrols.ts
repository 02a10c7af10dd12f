import { randomInt } from 'node:crypto'
import { dayAfter } from '~/model/rules/dayMinutes'
import { nowText, timestampToDateTimeString, spokenDay, readMoment, spokenTime } from '~/model/rules/dates'
import { placeOf, withVisit } from '~/model/rules/acceptedCheckIns'
import {
  changedBy,
  counts,
  missingIn,
  nearOf,
  type Patrol,
  type Plan,
  type Run,
  runFor,
  spanOf,
  statusOf,
  type Visit,
} from '~/model/rules/patrolRounds'
import type { Taken } from '~/model/records/files'
import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import type { CheckItem, PatrolPerson } from '~/model/records/inspection'
import { noticeTypes } from '~/model/rules/noticeTypes'
import { runStates } from '~/model/rules/patrolCodes'
import type { Office } from '../../core/office'
import { kind, type Stored } from '../../core/data/records'

export interface Made {
  organizationId: OrganizationId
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
/** What held until a change: whatever happened before is judged by it, however late the office hears of it. */
interface Kept<T> {
  earlier?: ({ until: number } & Partial<T>)[]
}
export interface Route extends Made, Kept<Pick<Route, 'points' | 'duration'>> {
  name: string
  duration?: number
  description: string
  points: number[]
}
type Terms = Omit<Plan, 'duration'> & { routeId: number; patrolman: number[] }
export interface Task extends Made, Terms, Kept<Terms> {
  name: string
  method: number
  checkType: number
  /** When its first window opens and its last one ends, in ms. */
  opens: number
  ends: number
}
/** A walk; once reported it is what everybody reads of it, with the names of that day. */
export interface Walk extends Run {
  taskId: number
  /** The task may have another one by now. */
  routeId?: number
  organizationId: OrganizationId
  points: number[]
  /** Complete, and not reported. */
  awaits?: 1
  people: number[]
  copyUsers: number[]
  reporterId?: UserId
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
  organizationId: OrganizationId
  userId: UserId
  /** ms */
  at: number
  /** When the office heard of it, if that was later. */
  arrived?: number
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
  /** Where the point was then: labels move. Earlier versions didn't write it down. */
  location?: string
  repairmen: number[]
  repairId?: number
}
export interface Repair {
  faultId: number
  organizationId: OrganizationId
  userId: UserId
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

/** Late check-ins may still tell of this time. */
export const recent = 8 * 86_400_000
const asOf = <T extends Kept<object>>(record: T, at: number): T => ({
  ...record,
  ...record.earlier?.find(({ until }) => at < until),
})
const mostKept = 30
/** With what held until now. */
const keeping = <T extends object>({ earlier = [] }: Kept<T>, was: T) => {
  const now = Date.now()
  return { earlier: [...earlier.filter(({ until }) => until > now - recent), { ...was, until: now }].slice(-mostKept) }
}
const changesSince = (task: Task, at: number) => {
  const since = (task.earlier ?? []).filter(({ until }) => at < until)
  return since.map(({ until, ...was }, index): [before: Task, after: Task, at: number] => [
    { ...task, ...was },
    { ...task, ...since[index + 1] },
    until,
  ])
}
const planOf = ({ frequency, timeInterval, timeUnit, startDate, endDate, startTime, endTime }: Terms) => ({
  frequency,
  timeInterval,
  timeUnit,
  startDate,
  endDate,
  startTime,
  endTime,
})
const termsOf = (task: Terms): Terms => ({ ...planOf(task), routeId: task.routeId, patrolman: task.patrolman })

/** Of finished walks without a report: whoever reports the last ones finds the others. */
const mostOwed = 3

export const completeness = (run: Run) => ({ awaits: missingIn(run).length ? undefined : (1 as const) })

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
  const walks = kind<Walk>(store, 'patrol run', [
    'taskId until',
    'taskId day count',
    'taskId awaits day',
    'taskId count',
    'organizationId count until',
    'organizationId reportTime',
    'people[]',
    'copyUsers[]',
  ])
  const logs = kind<Log>(store, 'point log', ['taskId pointId', 'userId key', 'runId pointId'])
  const faults = kind<Fault>(store, 'inspection fault', [
    'organizationId repairId',
    'pointId repairId',
    'repairmen[]',
    'userId key',
    'runId pointId',
  ])
  const repairs = kind<Repair>(store, 'inspection repair', ['organizationId'])

  const worksIn = (userId: UserId, organizationId: OrganizationId) =>
    staff.isActive(userId) && !!staff.membership(userId, organizationId)
  /** Reported runs are numbered through, and none goes: the last one says how many there are. */
  const lastCount = (taskId: number) => walks.find({ taskId, count: { from: 1 } }, '-count', 1)[0]?.count ?? 0
  const patrolOf = (task: Stored<Task>, at = Date.now()): Patrol<Stored<Walk>> => {
    const { id: taskId } = task
    const route = asOf(routes.get(task.routeId)!, at)
    const plan: Plan = { ...planOf(task), duration: route.duration }
    const near = nearOf(plan, at)
    const day = { from: task.startDate }
    const runs = walks.find({ taskId, until: { from: near.from } }).filter(({ from }) => from <= near.to)
    const owed = walks
      .find({ taskId, awaits: 1 }, '-day', mostOwed)
      .filter(({ id }) => !runs.some(run => run.id === id))
    runs.push(...owed)
    const known = runs.filter(run => run.awaits && counts(task, run)).length
    return {
      plan,
      points: route.points,
      runs: runs.sort((one, other) => one.from - other.from || one.id - other.id),
      reported:
        lastCount(taskId) - walks.count({ taskId, day: { to: dayAfter(task.startDate, -1) }, count: { from: 1 } }),
      owed: walks.count({ taskId, awaits: 1, day }) - known,
    }
  }

  /** Who looks after a fault: when all its repairers have left, the managers. */
  const keepersOf = ({ repairmen, organizationId, repairId }: Fault) => {
    const there = repairmen.filter(userId => repairId || worksIn(userId, organizationId))
    return there.length ? there : staff.inCharge(organizationId, manager)
  }
  const tellOf = (fault: Stored<Fault>, userIds: UserId[], { canWait = false } = {}) => {
    const { id, organizationId, userId, pointName, description, taskName } = fault
    notices.send(userIds, {
      typeCode: 'NOTICE',
      approvalType: noticeTypes.fault,
      name: `${pointName}的故障等待您的处理`,
      linkId: id,
      organizationId,
      asks: true,
      canWait,
      params: { taskName, description, creatorName: staff.nameOf(userId) },
    })
  }

  return {
    points,
    routes,
    tasks,
    walks,
    logs,
    faults,
    repairs,
    patrolOf,
    /** As it was when something happened that the office hears of now. */
    taskAt: (id: GivenId, at: number) => {
      const task = tasks.get(id)
      return task && asOf(task, at)
    },

    personOf(userId: UserId): PatrolPerson {
      const { avatar = '', mobile = '' } = staff.accounts.get(userId) ?? {}
      return { userId, memberId: userId, name: staff.nameOf(userId), avatar, mobile }
    },
    worksIn,
    keepersOf,

    /** Patrolmen hear when the first window of a task opens, and when the last one has ended. */
    remind(
      {
        id,
        name,
        organizationId,
        patrolman,
        opens,
        ends,
        startDate,
        endDate,
        startTime,
        endTime,
        routeId,
      }: Stored<Task>,
      when: 'opens' | 'ends' | 'changes' | 'stops',
      whom = patrolman,
    ) {
      const said = (at: number) => timestampToDateTimeString(at).slice(0, 16)
      const days = [...new Set([startDate, endDate])].map(date => spokenDay(readMoment(date))).join('至')
      const news = {
        opens: `巡检任务提醒：${name}，${spokenTime(new Date(opens))}开始`,
        ends: `巡检任务提醒：${name}，${spokenTime(new Date(ends))}结束`,
        changes: `巡检任务有变更：${name}，${days} ${startTime}-${endTime}，${routes.get(routeId)!.name}`,
        stops: `您不再负责巡检任务：${name}`,
      }
      notices.send(
        whom.filter(userId => worksIn(userId, organizationId)),
        {
          typeCode: 'NOTICE',
          approvalType: noticeTypes.patrol,
          name: news[when],
          linkId: id,
          organizationId,
          asks: when !== 'ends',
          until: when === 'ends' ? undefined : ends,
          params: {
            taskName: name,
            ...(when === 'ends' && { endTime: said(ends) }),
            ...((when === 'opens' || when === 'changes') && { isStart: 1, startTime: said(opens) }),
          },
        },
      )
    },

    /** A round that nobody makes any more stops without a word. */
    tellVacant({ id, name, organizationId }: Stored<Task>) {
      notices.send(staff.inCharge(organizationId, manager), {
        typeCode: 'NOTICE',
        approvalType: noticeTypes.patrol,
        name: `巡检任务“${name}”的巡检人员均已离职，请重新选择`,
        linkId: id,
        organizationId,
        asks: true,
        until: Date.now() + 7 * 86_400_000,
        canWait: true,
        params: { taskName: name, isVacant: 1 },
      })
    },

    addTask: (task: Omit<Task, 'opens' | 'ends' | 'createTime'>) =>
      tasks.add({ ...task, createTime: nowText(), ...spanFields(task) }),
    changeTask(id: number, task: Omit<Task, 'opens' | 'ends' | 'createTime'>) {
      const before = tasks.get(id)!
      const now = Date.now()
      for (const run of walks.find({ taskId: id, until: { from: now } }))
        walks.change(run.id, changedBy(before, task, run, now))
      return tasks.change(id, { ...task, ...spanFields(task), ...keeping(before, termsOf(before)) })
    },
    changeRoute(id: number, route: Partial<Route>) {
      const { earlier, points, duration = 0 } = routes.get(id)!
      return routes.change(id, { ...route, ...keeping({ earlier }, { points, duration }) })
    },
    /** Nobody can visit a point that is no more: walks that lack nothing else are complete. */
    removePoint(id: number) {
      const { organizationId } = points.change(id, { removed: 1 })
      for (const run of walks.find({ organizationId, count: null, until: { from: Date.now() - recent } })) {
        if (!missingIn(run).includes(id)) continue
        const left = { ...run, points: run.points.filter(other => other !== id) }
        walks.change(run.id, { points: left.points, ...completeness(left) })
      }
    },

    /** Where a check-in is written down, judged by its own moment, or why there is no such run. */
    visit(
      task: Stored<Task>,
      visit: Visit & { userId: UserId; pointId: number },
      isLate = false,
    ): { runId?: number } | { refused: string } {
      const place = placeOf(patrolOf(task, visit.at), visit, isLate)
      if ('refused' in place) return place
      if ('isOver' in place) return {}
      if ('begins' in place) {
        const { id: taskId, routeId, organizationId } = task
        // Told late, it is what the changes since have left of it.
        const begins = changesSince(tasks.get(taskId)!, visit.at).reduce(
          (run, [before, plan, at]) => ({ ...run, ...changedBy(before, plan, run, at) }),
          place.begins,
        )
        return {
          runId: walks.add({
            ...begins,
            points: begins.points.map(Number),
            ...completeness(begins),
            taskId,
            routeId,
            organizationId,
            people: [visit.userId],
            copyUsers: [],
          }).id,
        }
      }
      const { run } = place
      const visits = withVisit(run, visit)
      walks.change(run.id, {
        visits,
        people: [...new Set([...run.people, visit.userId])],
        ...completeness({ ...run, visits }),
      })
      return { runId: run.id }
    },

    runFor: (task: Stored<Task>, userId: UserId) => runFor(patrolOf(task), userId, Date.now()),
    stateOf(task: Stored<Task>) {
      const patrol = patrolOf(task)
      const isVisited = !!walks.first({ taskId: task.id, day: { from: task.startDate } }, 'day')
      return { status: statusOf(patrol, Date.now(), isVisited), count: patrol.reported }
    },

    /** The run is done: it keeps the names of today. */
    report(task: Stored<Task>, run: Stored<Walk>, reporterId: UserId, { copyUsers }: { copyUsers: number[] }) {
      const isLast = counts(task, run) && patrolOf(task).reported + 1 >= task.frequency
      return walks.change(run.id, {
        count: lastCount(task.id) + 1,
        awaits: undefined,
        reporterId,
        copyUsers,
        people: [...new Set([...run.people, reporterId])],
        reportTime: nowText(),
        taskName: task.name,
        routeName: routes.get(run.routeId ?? task.routeId)!.name,
        pointNames: run.points.map(id => points.get(id)!.name),
        status: isLast ? runStates.done : runStates.reported,
      })
    },

    /** The oldest one at a point: over the years thousands may stay open. */
    openFaultAt: (pointId: number) => faults.first({ pointId, repairId: null }, 'id'),
    /** Its keepers hear of it, but for whoever has just found it. */
    reportFault(fault: Fault) {
      const found = faults.add(fault)
      tellOf(
        found,
        keepersOf(found).filter(keeper => keeper !== found.userId),
      )
    },
    /** Who was to mend it has left. */
    passOnFault: (fault: Stored<Fault>) => tellOf(fault, keepersOf(fault), { canWait: true }),
    mend(fault: Stored<Fault>, repair: Repair) {
      faults.change(fault.id, { repairId: repairs.add(repair).id })
      notices.settle(fault.id)
    },
  }
}
const spanFields = (task: Omit<Plan, 'duration'>) => {
  const { from, to } = spanOf(task)
  return { opens: from, ends: to }
}

export type Patrols = ReturnType<typeof openPatrols>
