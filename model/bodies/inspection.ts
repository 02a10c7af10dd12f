/*
 * Checks what the `inspectionApi` requests send about points, routes, tasks, visits and repairs.
 * Creating and changing a point, route or task share a schema, so both obey the same limits.
 * Reports of a visit and of a fault are built on the same fields, and answers to check items are
 * cut down to name and value. Times and route points are brought into one form here, so handlers
 * needn't know the variants.
 */
import { z } from 'zod'
import {
  count,
  day,
  figure,
  files,
  id,
  json,
  many,
  maybeId,
  people,
  peopleUpTo,
  scanned,
  text,
} from '~/model/records/wire'
import { longestWait } from '~/model/rules/offlineDays'

const place = { organizationId: maybeId, projectId: maybeId }
const list = z.object(place)
/**
 * Checked before it is padded, so an hour of one digit may come: '9:05' becomes '09:05', and
 * '24:00' fails. Padding makes times of equal length, which then sort as text. Empty stays empty,
 * as it is padded to 0.
 */
const time = text(5)
  .refine(value => !value || /^([01]?\d|2[0-3]):[0-5]\d$/.test(value))
  .transform(value => value.padStart(value ? 5 : 0, '0'))

/** Of all check items of a point together; each has at least a letter and an end. */
const longestItems = 5000

const point = z.object({
  ...place,
  name: text(6, '请输入点位名称'),
  location: text(200),
  distance: count(0, 100_000),
  pointType: text(20),
  checkItems: text(longestItems),
  picture: json(files),
})
/**
 * Points may come with `pointId` or with `id`, and leave as a plain list of numbers in the order
 * sent. `pointId` wins: 7 beside an `id` of 3 gives 7. An entry with neither becomes 0 and keeps
 * its place.
 */
const route = z.object({
  ...place,
  name: text(100, '线路名称不能为空'),
  duration: figure(0, 10_000, '路线时长应为0至10000分钟'),
  description: text(1000),
  points: many(
    z.looseObject({ pointId: maybeId, id: maybeId }).transform(({ pointId, id }) => pointId ?? id ?? 0),
    500,
  ),
})
/**
 * The range of `method` leaves 0 as its one value.
 */
const task = z.object({
  ...place,
  name: text(100, '任务名称不能为空'),
  routeId: maybeId,
  frequency: figure(-1e9, 100_000, '巡更次数应为1至100000'),
  timeInterval: figure(0, 100_000, '间隔时长应为0至100000'),
  timeUnit: count(1, 5),
  method: count(0, 0),
  checkType: count(0, 1),
  startDate: day,
  endDate: day,
  startTime: time,
  endTime: time,
  patrolman: people,
})

/** Every item has its answer. */
const answers = json(
  many(
    z.looseObject({ name: z.string().max(longestItems), value: z.boolean('检查项不能为空') }),
    longestItems / 2,
  ).nullish(),
).transform(items => (items ?? []).map(({ name, value }) => ({ name, value })))
/**
 * Plain fields rather than a schema, to be spread into `sumbitPointLogs` and `sumbitFaults`, which
 * add a time or the repairmen. Without check items `checkCategory` is an empty list; an item whose
 * value isn't true or false fails the whole body.
 */
const visit = {
  ...place,
  taskId: id,
  pointCode: scanned,
  description: text(150),
  status: count(-1, 1),
  picture: files,
  checkCategory: answers,
  /** By which a phone sends it again when the answer was lost, and the ms that it waited for a network. */
  key: text(50),
  waited: figure(0, longestWait),
}

/** What the requests of `inspectionApi` take. */
export const inspectionBodies = {
  getPointList: list,
  addPoint: point,
  putPoint: point,
  getLineList: list,
  addLine: route,
  putLine: route,
  getTaskList: list,
  addTask: task,
  putTask: task,
  getTasklistALL: list,
  getFaultsListMe: list,
  getRepairsList: list,
  getTaskListMe: list,
  getRecordListMe: list,
  getCopyMe: list,
  checkPoint: z.object({ ...place, taskId: id, pointCode: scanned }),
  getPointsCheckItems: z.object({ pointCode: scanned }),
  sumbitPointLogs: z.object({ ...visit, inspectDatetime: text(30, '日期不能为空') }),
  sumbitFaults: z.object({ ...visit, repairmen: peopleUpTo(100) }),
  sumbitRepairs: z.object({
    ...place,
    faultId: id,
    repairTime: text(20, '作业工时不能为空'),
    description: text(150, '故障维修内容不能为空'),
    picture: files,
    repairName: text(50, '维修人员姓名不能为空'),
    repairPhone: text(20, '维修人员手机不能为空'),
    status: count(0, 1),
  }),
  reportPointLogs: z.object({ ...place, taskId: id, copyUsers: peopleUpTo(500) }),
  getTaskHistoryPointAll: z.object({ count: count(1) }),
  getHistoryList: z.object({ ...place, taskId: id, pointCode: scanned }),
  getCopyMeDetail: z.object({ taskId: id, pointId: id, count: count(1) }),
}
