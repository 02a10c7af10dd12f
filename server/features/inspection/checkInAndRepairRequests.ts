import { inspectionApi } from '~/model/api'
import { inspectionBodies } from '~/model/bodies/inspection'
import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import type {
  InspectionFault,
  InspectionLog,
  InspectionRepair,
  PatrolState,
  PointLog,
  TaskPoint,
} from '~/model/records/inspection'
import { nowText, timestampToDateTimeString } from '~/model/rules/dates'
import { checkItemsOf, findings } from '~/model/rules/patrolCodes'
import { hintFor } from '~/model/rules/acceptedCheckIns'
import { counts, missingIn, type Patrol, runFor, type Visit } from '~/model/rules/patrolRounds'
import { noticeTypes } from '~/model/rules/noticeTypes'
import { done } from '../../core/requests/replies'
import { partOf, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import type { FeatureContext } from '../../core/featureContext'
import { type Fault, type Log, manager, type Patrols, type Repair, type Task, type Walk } from './storedPatrols'

/** What has waited longer for a network is late. */
const late = 60_000

/** Check-ins, reports, faults and repairs. */
export const serveCheckInsAndRepairs = ({ office, serve }: Pick<FeatureContext, 'office' | 'serve'>, book: Patrols) => {
  const { staff, files, notices } = office
  const { points, tasks, walks, logs, faults, repairs, personOf, worksIn } = book
  const manages = (userId: UserId, organizationId: OrganizationId) =>
    staff.rolesOf(userId, organizationId).includes(manager)
  const { nameOf } = staff

  /** As it was at that moment: what was found by then may come late. */
  const taskOf = (userId: UserId, id: GivenId, at = Date.now()) => {
    const task = book.taskAt(id, at)
    const walks = task?.patrolman.includes(userId)
    if (!task || (task.removed && !walks)) return refuse('任务不存在或已删除')
    return walks && worksIn(userId, task.organizationId) ? task : refuse('您不是该任务的巡检人员', codes.noRight)
  }
  /** On the route, or on that of a walk under way. */
  const pointOf = (task: Stored<Task>, code: string, at = Date.now()) => {
    const patrol = book.patrolOf(task, at)
    const walked = new Set([patrol, ...patrol.runs].flatMap(({ points: ids }) => ids.map(Number)))
    // One that was deleted and made anew has the same label.
    const found = code ? points.find({ code }, '-id') : []
    return found.find(({ id }) => walked.has(id)) ?? refuse('该点位不属于当前任务')
  }

  const arrivalOf = ({ arrived }: { arrived?: number }) =>
    arrived ? { arrivedTime: timestampToDateTimeString(arrived) } : {}
  const logRow = (log: Stored<Log>, index = 1): PointLog => {
    const { name, mobile } = personOf(log.userId)
    return {
      id: log.id,
      pointName: log.pointName,
      creatorName: name,
      index,
      createdTime: timestampToDateTimeString(log.at),
      ...arrivalOf(log),
      description: log.description,
      picture: log.picture,
      inspectDatetime: log.inspectDatetime,
      checkCategory: JSON.stringify(log.checkCategory),
      user: { name, mobile },
    }
  }
  const faultRow = (fault: Stored<Fault>): InspectionFault => {
    const repairmen = book.keepersOf(fault).map(personOf)
    const { name = '', mobile = '' } = repairmen[0] ?? {}
    return {
      id: fault.id,
      taskId: fault.taskId,
      task: { name: fault.taskName },
      point: { name: fault.pointName, location: fault.location ?? points.get(fault.pointId)?.location ?? '' },
      createUser: { name: nameOf(fault.userId) },
      createdTime: timestampToDateTimeString(fault.at),
      ...arrivalOf(fault),
      description: fault.description,
      picture: fault.picture,
      repairmen,
      user: { name, mobile },
      checkCategory: JSON.stringify(fault.checkCategory),
    }
  }
  const repairRow = ({
    id,
    taskName,
    pointName,
    repairTime,
    description,
    picture,
    repairName,
    repairPhone,
    createTime,
  }: Stored<Repair>): InspectionRepair => ({
    id,
    task: { name: taskName },
    point: { name: pointName },
    repairTime,
    description,
    picture,
    repairName,
    repairPhone,
    status: 1,
    createdTime: createTime,
  })
  const walkRow = ({
    id,
    taskId,
    taskName = '',
    routeName = '',
    count = 0,
    reporterId = 0,
    copyUsers,
    status = 1,
    reportTime = '',
  }: Stored<Walk>): InspectionLog => ({
    id,
    taskId,
    name: taskName,
    task: { name: taskName },
    route: { name: routeName },
    count,
    createUser: { name: nameOf(reporterId) },
    copyUsers: copyUsers.map(id => ({ name: nameOf(id) })),
    status,
    createdTime: reportTime,
  })
  const pageOfWalks = (asked: Parameters<typeof walks.page>[0], where: Parameters<typeof walks.page>[1]) => {
    const { records, total } = walks.page(asked, { ...where, reportTime: { from: '0' } }, '-reportTime')
    return { records: records.map(walkRow), total }
  }
  const mayRead = ({ people, copyUsers, organizationId }: Walk, userId: UserId) =>
    ((people.includes(userId) || copyUsers.includes(userId)) && worksIn(userId, organizationId)) ||
    manages(userId, organizationId)
  /** A reported run, for those who walked it, were told of it, or manage patrols. */
  const reported = (userId: UserId, taskId: GivenId, count?: number) => {
    const run = count
      ? walks.first({ taskId: Number(taskId), count })
      : walks.find({ taskId: Number(taskId), count: { from: 1 } }, '-count', 1)[0]
    if (!run) return refuse('巡检记录不存在')
    return mayRead(run, userId) ? run : refuse('权限不足', codes.noRight)
  }
  files.readers.push((userId, id) => {
    const log = logs.get(id)
    const run = walks.get(log?.runId)
    if (log)
      return (
        manages(userId, log.organizationId) ||
        (worksIn(userId, log.organizationId) && !!tasks.get(log.taskId)?.patrolman.includes(userId)) ||
        (!!run?.count && mayRead(run, userId))
      )
    const found = faults.get(id) ?? repairs.get(id)
    return found && worksIn(userId, found.organizationId)
  })

  /** Earlier versions also filed here what came after the report. */
  const foundOn = <T extends Log | Fault>({ visits }: Walk, found: T[]) =>
    found.filter(({ userId, at }) => visits.some(visit => visit.at === at && visit.userId === userId))
  const seen = (visit?: Visit) => ({
    check: !!visit,
    name: visit ? nameOf(Number(visit.userId)) : '',
    time: visit ? timestampToDateTimeString(visit.at) : '',
    ...arrivalOf(visit ?? {}),
  })
  /** All that a phone needs to go on alone: of what is over, only that it was. */
  const told = ({ plan, points, runs, reported, owed = 0 }: Patrol<Stored<Walk>>, shown?: Walk): PatrolState => {
    const [near, past] = [true, false].map(isNear =>
      runs.filter(run => (run === shown || run.until > Date.now()) === isNear),
    )
    return {
      plan,
      points: [...points],
      runs: near.map(({ day, from, to, until, hours, points, visits, count }) => ({
        day,
        from,
        to,
        until,
        hours,
        points,
        visits: count ? [] : visits,
        count,
      })),
      reported,
      owed: owed + past.filter(run => run.awaits && counts(plan, run)).length,
    }
  }

  type Sent = {
    taskId: number
    pointCode: string
    description: string
    picture: { id: number; name?: string }[]
    checkCategory: { name: string; value: boolean }[]
    waited?: number
  }
  /** What somebody found at a point, at the moment when they were there. */
  const found = (
    { taskId, pointCode, description, picture, checkCategory, waited = 0 }: Sent,
    userId: UserId,
    key: string,
  ) => {
    const [now, isLate] = [Date.now(), waited > late]
    const at = now - waited
    const task = taskOf(userId, taskId, at)
    const point = pointOf(task, pointCode, at)
    const visit = { userId, pointId: point.id, at, ...(isLate ? { arrived: now } : {}) }
    return {
      task,
      location: point.location,
      place: book.visit(task, visit, isLate),
      fields: {
        ...visit,
        taskId: task.id,
        pointName: point.name,
        organizationId: task.organizationId,
        key,
        description,
        picture: files.taken(picture, userId),
        checkCategory,
      },
    }
  }

  serve(inspectionApi, inspectionBodies, {
    getTasksPoints({ params, user }) {
      const task = taskOf(user.id, params.id)
      const patrol = book.patrolOf(task)
      const now = Date.now()
      const run = runFor(patrol, user.id, now)
      const last = new Map(run?.visits.map(visit => [visit.pointId, visit]))
      const rowOf = (id: number | string): TaskPoint => {
        const { code, name, checkItems } = points.get(id)!
        const [visit, fault] = [last.get(id), book.openFaultAt(Number(id))]
        const keepers = fault ? book.keepersOf(fault) : []
        return {
          id: Number(id),
          code,
          pointName: name,
          status: fault ? 1 : 0,
          ...seen(visit),
          checkItems: checkItemsOf(checkItems),
          ...(fault
            ? {
                faultTime: timestampToDateTimeString(fault.at),
                inGroup: keepers.includes(user.id),
                faultUser: { name: nameOf(keepers[0]) },
              }
            : {}),
        }
      }
      const walked = (run ?? patrol).points.map(Number)
      return {
        records: walked.map(rowOf),
        next: patrol.points.filter(id => !walked.includes(Number(id))).map(rowOf),
        total: walked.length,
        hint: hintFor(patrol, user.id, now),
        patrol: told(patrol, run),
      }
    },
    checkPoint({ query, user }) {
      pointOf(taskOf(user.id, query.taskId), query.pointCode)
    },
    getPointsCheckItems({ query, user }) {
      const point = query.pointCode ? points.first({ code: query.pointCode }, '-id') : undefined
      return point && worksIn(user.id, point.organizationId)
        ? checkItemsOf(point.checkItems)
        : refuse('点位不存在或已删除')
    },

    sumbitPointLogs({ body, user }) {
      const { key, inspectDatetime, status } = body
      if (key && logs.first({ key, userId: user.id })) return done('打卡成功')
      if (status !== findings.fine) refuse('巡检结果不能为空')
      const { place, fields } = found(body, user.id, key)
      if ('refused' in place) return refuse(place.refused)
      logs.add({ ...fields, ...place, inspectDatetime })
      return done('打卡成功')
    },
    /** What is broken can't wait for the next round: it may belong to no run. */
    sumbitFaults({ body, user }) {
      const { key, repairmen, waited = 0 } = body
      if (key && faults.first({ key, userId: user.id })) return done('提交成功')
      if (!repairmen.length) refuse('维修负责人不能为空')
      const { task, location, place, fields } = found(body, user.id, key)
      const stranger = repairmen.find(id => !worksIn(id, task.organizationId))
      // On its way somebody may have left: the managers look after it then.
      if (stranger && waited <= late) refuse(staff.goneText([stranger], task.organizationId))
      book.reportFault({ ...fields, ...('refused' in place ? {} : place), taskName: task.name, location, repairmen })
      return done('提交成功')
    },
    reportPointLogs({ body, user }) {
      const task = taskOf(user.id, body.taskId)
      const run = book.runFor(task, user.id) ?? refuse('没有待汇报的巡检')
      const missing = missingIn(run).length
      if (missing) refuse(`还有${missing}个点位未打卡`)
      const stranger = body.copyUsers.find(id => !worksIn(id, task.organizationId))
      if (stranger) refuse(staff.goneText([stranger], task.organizationId))
      const { id, reportTime } = book.report(task, run, user.id, { copyUsers: body.copyUsers })
      notices.send(body.copyUsers, {
        typeCode: 'NOTICE',
        approvalType: noticeTypes.patrolReport,
        name: `${nameOf(user.id)}提交了巡检汇报：${task.name}`,
        asks: false,
        linkId: id,
        organizationId: task.organizationId,
        params: { taskName: task.name, creatorName: nameOf(user.id), createTime: reportTime },
      })
      return done('汇报成功')
    },

    getRecordListMe: ({ query, user, here }) =>
      pageOfWalks(query, { people: { has: user.id }, organizationId: here() }),
    getCopyMe: ({ query, user, here }) => pageOfWalks(query, { copyUsers: { has: user.id }, organizationId: here() }),
    getTasklistALL: {
      role: manager,
      run({ query, here }) {
        return pageOfWalks(query, { organizationId: here() })
      },
    },
    getTaskHistoryPointAll({ params, query, user }) {
      const run = reported(user.id, params.id, query.count)
      const last = new Map(run.visits.map(visit => [visit.pointId, visit]))
      const broken = new Set(foundOn(run, faults.find({ runId: run.id })).map(({ pointId }) => pointId))
      const records = run.points.map((id, at) => ({
        id,
        pointName: run.pointNames![at],
        status: broken.has(id) ? 1 : 0,
        ...seen(last.get(id)),
      }))
      return { records, total: records.length }
    },
    getCopyMeDetail({ query, user }) {
      const run = reported(user.id, query.taskId, query.count)
      const there = { runId: run.id, pointId: query.pointId }
      const [log] = foundOn(run, logs.find(there, '-at'))
      const broken = foundOn(run, faults.find(there, '-at'))
      // Two may have found something: what is still broken comes first.
      const fault = broken.find(({ repairId }) => !repairId) ?? broken[0]
      const repair = repairs.get(fault?.repairId)
      return {
        task: { name: run.taskName },
        route: { name: run.routeName },
        ...(log ? { log: logRow(log) } : {}),
        ...(fault ? { fault: faultRow(fault) } : {}),
        ...(repair ? { repair: repairRow(repair) } : {}),
      }
    },
    getHistoryList({ query, user }) {
      const task = tasks.get(query.taskId) ?? refuse('任务不存在或已删除')
      if (!manages(user.id, task.organizationId)) taskOf(user.id, task.id)
      const pointId = query.pointCode ? points.ids({ code: query.pointCode }) : []
      if (!pointId.length) refuse('点位不存在或已删除')
      const { records, total } = logs.page(query, { taskId: task.id, pointId }, '-at')
      const { from } = partOf(query)
      return { records: records.map((log, at) => logRow(log, total - from - at)), total }
    },

    getFaultsListMe({ query, here }) {
      const { records, total } = faults.page(query, { organizationId: here(), repairId: null }, '-id')
      return { records: records.map(faultRow), total }
    },
    getRepairsList({ query, here }) {
      const { records, total } = repairs.page(query, { organizationId: here() }, '-id')
      return { records: records.map(repairRow), total }
    },
    sumbitRepairs({ body, user }) {
      const fault = faults.get(body.faultId) ?? refuse('故障不存在')
      if (!book.keepersOf(fault).includes(user.id) && !manages(user.id, fault.organizationId))
        refuse('只有维修负责人可以登记维修', codes.noRight)
      if (fault.repairId) refuse('该故障已维修')
      if (!body.picture.length) refuse('现场照片不能为空')
      const { repairTime, description, repairName, repairPhone } = body
      book.mend(fault, {
        faultId: fault.id,
        organizationId: fault.organizationId,
        userId: user.id,
        taskName: fault.taskName,
        pointName: fault.pointName,
        repairTime,
        description,
        picture: files.taken(body.picture, user.id),
        repairName,
        repairPhone,
        createTime: nowText(),
      })
      return done('提交成功')
    },
  })
}
