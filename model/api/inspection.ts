import type { inspectionBodies } from '~/model/bodies/inspection'
import type {
  CheckItem,
  InspectionFault,
  InspectionLog,
  InspectionPoint,
  InspectionRepair,
  InspectionRoute,
  InspectionTask,
  PointLog,
  PointLogDetail,
  TaskPoint,
  TaskPoints,
} from '~/model/records/inspection'
import { type Page, service } from './service'

interface Replies {
  getPointList: Page<InspectionPoint>
  getLineList: Page<InspectionRoute>
  getTaskList: Page<InspectionTask>
  getTasklistALL: Page<InspectionLog>
  getTaskListMe: Page<InspectionTask>
  getRecordListMe: Page<InspectionLog>
  getCopyMe: Page<InspectionLog>
  getTasksPoints: TaskPoints
  /** Of a run by its `count`, else of the last one reported. */
  getTaskHistoryPointAll: Page<TaskPoint>
  getPointsCheckItems: CheckItem[]
  getHistoryList: Page<PointLog>
  getCopyMeDetail: PointLogDetail
  getFaultsListMe: Page<InspectionFault>
  getRepairsList: Page<InspectionRepair>
}

/** Points, routes, tasks, patrol logs, faults and repairs. */
export const inspectionApi = service<Replies, typeof inspectionBodies>()('', {
  getPointList: 'L: GET py/points/admin ?',
  addPoint: 'POST py/points/admin body',
  putPoint: 'PUT py/points/admin/{id} body',
  delPoint: 'DELETE py/points/admin/{id}',
  getLineList: 'GET py/routes/admin ?',
  addLine: 'POST py/routes/admin body',
  putLine: 'PUT py/routes/admin/{id} body',
  delLine: 'DELETE py/routes/admin/{id}',
  getTasksPoints: 'LT: GET py/inspect-tasks/user/tasks/{id}/points',
  getTaskList: 'GET py/inspect-tasks/admin ?',
  addTask: 'POST py/inspect-tasks/admin body',
  putTask: 'PUT py/inspect-tasks/admin/{id} body',
  delTask: 'DELETE py/inspect-tasks/admin/{id}',
  getTaskListMe: 'GET py/inspect-tasks/user/my-tasks ?',
  getFaultsListMe: 'GET py/inspect-faults ?',
  getRecordListMe: 'GET py/inspect-logs/user ?',
  getPointsCheckItems: 'LT: GET py/points/user/check-items ?',
  sumbitPointLogs: 'POST py/inspect-point-logs/user body',
  reportPointLogs: 'POST py/inspect-logs/user body',
  sumbitFaults: 'POST py/inspect-faults body',
  sumbitRepairs: 'POST py/inspect-repairs body',
  getRepairsList: 'GET py/inspect-repairs ?',
  checkPoint: 'LT: GET py/inspect-tasks/user/check-code ?',
  getCopyMe: 'GET py/inspect-logs/user/copy ?',
  getTaskHistoryPointAll: 'GET py/inspect-tasks/user/tasks/{id}/points/history ?',
  getCopyMeDetail: 'GET py/inspect-point-logs/user/detail ?',
  getTasklistALL: 'GET py/inspect-logs/admin ?',
  getHistoryList: 'GET py/inspect-point-logs/user/history ?',
})
