/*
 * Answers the requests with which managers keep points, routes and tasks, and the one with which
 * patrolmen list their own tasks. A request for change first settles which organization it
 * concerns and whether the user manages it, then passes through a checker (placed, drawn or
 * planned) that yields just the fields to be stored. Changes to routes and tasks go through the
 * shared book instead of the plain tables, because the book keeps the former terms by which late
 * check-ins are judged. Deleting only marks a record as removed, so older records can still look
 * up its name.
 */
import { inspectionApi } from '~/model/api'
import { inspectionBodies } from '~/model/bodies/inspection'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { nowText } from '~/model/rules/dates'
import { roundsOf } from '~/model/rules/patrolRounds'
import { runStates, units } from '~/model/rules/patrolCodes'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { pageOf, type Stored } from '../../core/data/records'
import { refuse, refuseWithout } from '../../core/refusal'
import type { FeatureContext } from '../../core/featureContext'
import { type Made, manager, newCode, type Patrols, type Point, type Route, type Task } from './storedPatrols'

const pointRow = ({
  id,
  code,
  name,
  location,
  distance,
  pointType,
  checkItems,
  picture,
  createTime,
}: Stored<Point>) => ({
  id,
  code,
  name,
  location,
  distance: distance ?? '',
  pointType,
  checkItems,
  picture: JSON.stringify(picture),
  createdTime: createTime,
})

/** First what is on, then what has just ended and may still be reported, what comes next, and what is done or long over. */
const byUrgency = <T extends Task>(tasks: T[], isDone: (task: T) => boolean) => {
  // Taken once, so that all tasks of one sort are measured against the same moment.
  const now = Date.now()
  const rank = (task: T) => {
    // The order of the tests matters: a task still to open lands in group 2 before isDone is
    // asked, and a done one goes to group 3 even while its window is open. An undone task that
    // ended two hours ago is in group 1, one that ended 25 hours ago in group 3. The negated end
    // puts the latest first; tasks of group 0 tie and keep the order they came in.
    const { opens, ends } = task
    if (opens > now) return [2, opens]
    return ends <= now - 86_400_000 || isDone(task) ? [3, -ends] : ends > now ? [0, 0] : [1, -ends]
  }
  // Ranks are worked out once per task and not inside the comparison, since isDone may have to
  // read the walks of the task.
  return tasks
    .map(task => ({ task, rank: rank(task) }))
    .sort(({ rank: [group, at] }, { rank: [otherGroup, otherAt] }) => group - otherGroup || at - otherAt)
    .map(({ task }) => task)
}

/** What patrols are made of: points, routes and tasks. */
export const serveRoutesAndTasks = ({ office, serve }: Pick<FeatureContext, 'office' | 'serve'>, book: Patrols) => {
  const { staff, files } = office
  const { points, routes, tasks, personOf, worksIn } = book

  type Who = Pick<Asked, 'user' | 'here' | 'belongs'>
  // Hands back the organization it was asked about, so the check can stand where the id is needed.
  const manages = (userId: UserId, organizationId: OrganizationId) =>
    staff.rolesOf(userId, organizationId).includes(manager) ? organizationId : refuseWithout(manager)
  // An organization named in the request has to pass belongs; without one, or with 0, the current
  // one from here() counts.
  const managed = ({ user, here, belongs }: Who, named?: number) => manages(user.id, named ? belongs(named) : here())
  // The role is looked up in the organization of the record itself, not in the one the user is
  // working in now. Missing and removed records get the same answer.
  const own = <T extends Made>({ user }: Pick<Who, 'user'>, found: Stored<T> | undefined, what: string) => {
    if (!found || found.removed) return refuse(`${what}不存在或已删除`)
    manages(user.id, found.organizationId)
    return found
  }

  // The lookup of points relies on two rules: removed points stay stored, and delPoint refuses a
  // point that a current route still uses.
  const routeRow = ({ id, name, duration, description, points: ids, createTime }: Stored<Route>) => ({
    id,
    name,
    duration: duration ?? '',
    description,
    points: ids.map(id => pointRow(points.get(id)!)),
    createdTime: createTime,
  })
  // People who no longer work in the organization are left out of the row only; the stored task
  // still names them.
  const taskRow = (task: Stored<Task>) => {
    const {
      id,
      name,
      routeId,
      frequency,
      timeInterval,
      timeUnit,
      method,
      checkType,
      startDate,
      endDate,
      startTime,
      endTime,
      patrolman,
      organizationId,
      createTime,
    } = task
    // The route may be marked as removed by now, as delLine allows for tasks that are over, but
    // its record is still there to give the name.
    const { name: route, duration } = routes.get(routeId)!
    return {
      id,
      name,
      routeId,
      route: { name: route, duration: duration ?? '' },
      frequency,
      timeInterval,
      timeUnit,
      method,
      checkType,
      startDate,
      endDate,
      startTime,
      endTime,
      patrolman: patrolman.filter(userId => worksIn(userId, organizationId)).map(personOf),
      createdTime: createTime,
    }
  }

  type SentRoute = { name: string; duration?: number; description: string; points: number[] }
  // Doubles and removed points drop out silently, while ids that are unknown or of another
  // organization refuse the whole route. With 9 removed, [4, 4, 9] becomes [4]; an unknown 7
  // survives the filter and fails the check of the organization.
  const drawn = ({ name, duration, description, points: wanted }: SentRoute, organizationId: OrganizationId) => {
    // What was deleted since it was chosen is on no list any more where it could be taken out.
    const ids = [...new Set(wanted)].filter(id => !points.get(id)?.removed)
    if (!ids.length) refuse('点位不能为空')
    if (ids.some(id => points.get(id)?.organizationId !== organizationId)) refuse('所选点位不存在，请重新选择')
    return { name, duration, description, points: ids }
  }

  // The numbers and dates are optional here so that planned can answer each missing one with its
  // own text.
  type SentTask = {
    [Key in 'frequency' | 'timeInterval' | 'timeUnit' | 'method' | 'checkType' | 'routeId']?: number
  } & { name: string; startDate?: string; endDate?: string; startTime: string; endTime: string; patrolman: number[] }
  const planned = (sent: SentTask, organizationId: OrganizationId) => {
    const {
      name,
      routeId,
      frequency,
      timeInterval,
      timeUnit = units.minute,
      method,
      checkType,
      startDate,
      endDate,
      startTime,
      endTime,
      patrolman,
    } = sent
    const route = routes.get(routeId)
    if (!routeId) return refuse('线路不能为空')
    if (route?.organizationId !== organizationId || route.removed) return refuse('所选路线不存在或已删除，请重新选择')
    if (frequency === undefined) return refuse('巡更次数不能为空')
    // Stands before the test for whole numbers, so 0.5 is called too small and 2.5 not whole.
    if (frequency < 1) return refuse('巡更次数不能小于1')
    if (!Number.isInteger(frequency)) return refuse('巡更次数应为整数')
    if (timeInterval === undefined) return refuse('间隔时长不能为空')
    if (method === undefined) return refuse('打卡方式不能为空')
    if (checkType === undefined) return refuse('打卡类型不能为空')
    if (!startDate) return refuse('开始日期不能为空')
    if (!endDate) return refuse('结束日期不能为空')
    if (!startTime) return refuse('开始时间不能为空')
    if (!endTime) return refuse('结束时间不能为空')
    // Compared as text, which follows the calendar for dates written like 2021-06-02. Equal dates
    // pass: a task may last one day.
    if (endDate < startDate) return refuse('结束日期不能早于开始日期')
    if (!patrolman.length) return refuse('巡检人员不能为空')
    const stranger = patrolman.find(userId => !worksIn(userId, organizationId))
    if (stranger) refuse(staff.goneText([stranger], organizationId))
    const plan = { frequency, timeInterval, timeUnit, startDate, endDate, startTime, endTime }
    // Needs the complete plan, so it comes after the checks for missing fields. The same plan is
    // then stored, so what was measured is what is kept.
    const most = roundsOf(plan)
    if (frequency > most) refuse(`该周期内最多巡更${most}次`)
    return { name, routeId: route.id, method, checkType, patrolman, organizationId, ...plan }
  }

  /** Who joins a task that has already begun has missed its reminder; who is left out has had it, and would go in vain. */
  const inform = (task: Stored<Task>, before?: Task) => {
    const isOn = ({ opens, ends }: Task) => opens <= Date.now() && Date.now() < ends
    // Whoever was on a task already open has had its opening notice. Say 1 and 2 were told, and
    // the new list is 2 and 3 with another start time: 2 hears of the change, 1 that it stops, 3
    // that it opens. Before the opening nobody was told, so neither changes nor stops reach
    // anyone.
    const told = before && isOn(before) ? before.patrolman : []
    const terms = ['startDate', 'endDate', 'startTime', 'endTime', 'routeId'] as const
    if (before && terms.some(key => task[key] !== before[key]))
      book.remind(
        task,
        'changes',
        task.patrolman.filter(userId => told.includes(userId)),
      )
    book.remind(
      task,
      'stops',
      told.filter(userId => !task.patrolman.includes(userId)),
    )
    if (isOn(task))
      book.remind(
        task,
        'opens',
        task.patrolman.filter(userId => !told.includes(userId)),
      )
  }

  type SentPoint = {
    name: string
    location: string
    distance?: number
    pointType: string
    checkItems: string
    picture: { id: number; name?: string }[]
  }
  // Passing the former point lets files.taken see which pictures it had already; a new point has
  // none to pass.
  const placed = (
    { name, location, distance, pointType, checkItems, picture }: SentPoint,
    userId: UserId,
    before?: Point,
  ) => ({
    name,
    location,
    distance,
    pointType,
    checkItems,
    picture: files.taken(picture, userId, before?.picture),
  })

  serve(inspectionApi, inspectionBodies, {
    getPointList(asked) {
      const { records, total } = points.page(
        asked.query,
        { organizationId: managed(asked, asked.query.organizationId), removed: null },
        '-id',
      )
      return { records: records.map(pointRow), total }
    },
    addPoint(asked) {
      const organizationId = managed(asked, asked.body.organizationId)
      const { name, location } = asked.body
      // Its label hangs there already. A name alone says of no place which one it is.
      const before = location.trim() ? points.first({ organizationId, name, location, removed: 1 }, '-id') : undefined
      // The old code is taken up again only while no current point carries it, otherwise two
      // places would answer to one label.
      const isFree = before && !points.first({ code: before.code, removed: null })
      points.add({
        organizationId,
        code: isFree ? before.code : newCode(),
        createTime: nowText(),
        ...placed(asked.body, asked.user.id),
      })
      return done('添加成功')
    },
    putPoint(asked) {
      const point = own(asked, points.get(asked.params.id), '点位')
      // The code is not among the fields placed returns, so a label that hangs already stays valid
      // after an edit.
      points.change(point.id, placed({ ...point, ...asked.changes(point) }, asked.user.id, point))
      return done('修改成功')
    },
    delPoint(asked) {
      const { id } = own(asked, points.get(asked.params.id), '点位')
      const route = routes.first({ points: { has: id }, removed: null })
      if (route) refuse(`该点位已用于路线“${route.name}”，不能删除`)
      // Goes through the book because open walks have to give up the point as well, or they could
      // never become complete.
      book.removePoint(id)
      return done('删除成功')
    },

    getLineList(asked) {
      const { records, total } = routes.page(
        asked.query,
        { organizationId: managed(asked, asked.query.organizationId), removed: null },
        '-id',
      )
      return { records: records.map(routeRow), total }
    },
    addLine(asked) {
      const organizationId = managed(asked, asked.body.organizationId)
      routes.add({ organizationId, createTime: nowText(), ...drawn(asked.body, organizationId) })
      return done('添加成功')
    },
    putLine(asked) {
      const route = own(asked, routes.get(asked.params.id), '路线')
      // The book keeps the former points and duration, so a check-in made before this change but
      // told after it is still judged by the old route.
      book.changeRoute(
        route.id,
        drawn({ ...route, ...asked.changes(route, () => routeRow(route)) }, route.organizationId),
      )
      return done('修改成功')
    },
    delLine(asked) {
      const { id } = own(asked, routes.get(asked.params.id), '路线')
      // Those that are over keep its name.
      const task = tasks.first({ routeId: id, removed: null, ends: { from: Date.now() } })
      if (task) refuse(`该路线已用于任务“${task.name}”，不能删除`)
      routes.change(id, { removed: 1 })
      return done('删除成功')
    },

    getTaskList(asked) {
      const { records, total } = tasks.page(
        asked.query,
        { organizationId: managed(asked, asked.query.organizationId), removed: null },
        '-id',
      )
      return { records: records.map(task => ({ ...taskRow(task), ...book.stateOf(task) })), total }
    },
    addTask(asked) {
      // Without a former task nobody counts as told, so if the window is open already, all its
      // patrolmen get the opening notice.
      inform(book.addTask(planned(asked.body, managed(asked, asked.body.organizationId))))
      return done('添加成功')
    },
    putTask(asked) {
      const task = own(asked, tasks.get(asked.params.id), '任务')
      // Those who have left are taken out first; otherwise planned would refuse any edit of the
      // task, even one that has nothing to do with them.
      const stands = { ...task, patrolman: task.patrolman.filter(userId => worksIn(userId, task.organizationId)) }
      const plan = planned({ ...stands, ...asked.changes(stands, () => taskRow(task)) }, task.organizationId)
      // These are added after planned has run, so its check that everybody works here does not
      // touch them.
      const away = task.patrolman.filter(userId => staff.isAway(userId, task.organizationId))
      inform(book.changeTask(task.id, { ...plan, patrolman: [...plan.patrolman, ...away] }), task)
      return done('修改成功')
    },
    delTask(asked) {
      // Emptying the list through changeTask keeps the former patrolmen among the earlier terms,
      // and makes inform send the stop notice to those who had been told of the opening.
      const task = own(asked, tasks.get(asked.params.id), '任务')
      // What its patrolmen have found by now may still be on its way.
      inform(book.changeTask(task.id, { ...task, patrolman: [], removed: 1 }), task)
      return done('删除成功')
    },

    // Asks for no manager role: being on the task is enough. Sorting comes before paging, so the
    // most urgent tasks are on the first page.
    getTaskListMe({ query, user, here }) {
      const { records, total } = pageOf(
        byUrgency(
          tasks.find({ patrolman: { has: user.id }, organizationId: here(), removed: null }, '-id'),
          task => book.stateOf(task).status === runStates.done,
        ),
        query,
      )
      return { records: records.map(task => ({ ...taskRow(task), ...book.stateOf(task) })), total }
    },
  })
}
