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
import { get, type Page, post, put, remove, service } from './service'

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
export const inspectionApi = service<Replies, typeof inspectionBodies>()({
  getPointList: get('py/points/admin', 'query', { loading: false }),
  addPoint: post('py/points/admin', 'body'),
  putPoint: put('py/points/admin/{id}', 'body'),
  delPoint: remove('py/points/admin/{id}'),
  getLineList: get('py/routes/admin', 'query'),
  addLine: post('py/routes/admin', 'body'),
  putLine: put('py/routes/admin/{id}', 'body'),
  delLine: remove('py/routes/admin/{id}'),
  getTasksPoints: get('py/inspect-tasks/user/tasks/{id}/points', { loading: false, toast: false }),
  getTaskList: get('py/inspect-tasks/admin', 'query'),
  addTask: post('py/inspect-tasks/admin', 'body'),
  putTask: put('py/inspect-tasks/admin/{id}', 'body'),
  delTask: remove('py/inspect-tasks/admin/{id}'),
  getTaskListMe: get('py/inspect-tasks/user/my-tasks', 'query'),
  getFaultsListMe: get('py/inspect-faults', 'query'),
  getRecordListMe: get('py/inspect-logs/user', 'query'),
  getPointsCheckItems: get('py/points/user/check-items', 'query', { loading: false, toast: false }),
  sumbitPointLogs: post('py/inspect-point-logs/user', 'body'),
  reportPointLogs: post('py/inspect-logs/user', 'body'),
  sumbitFaults: post('py/inspect-faults', 'body'),
  sumbitRepairs: post('py/inspect-repairs', 'body'),
  getRepairsList: get('py/inspect-repairs', 'query'),
  checkPoint: get('py/inspect-tasks/user/check-code', 'query', { loading: false, toast: false }),
  getCopyMe: get('py/inspect-logs/user/copy', 'query'),
  getTaskHistoryPointAll: get('py/inspect-tasks/user/tasks/{id}/points/history', 'query'),
  getCopyMeDetail: get('py/inspect-point-logs/user/detail', 'query'),
  getTasklistALL: get('py/inspect-logs/admin', 'query'),
  getHistoryList: get('py/inspect-point-logs/user/history', 'query'),
})
