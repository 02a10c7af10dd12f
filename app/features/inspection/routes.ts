/*
 * Lists the pages for managing points, routes and tasks, for reported patrols and for faults, each
 * with its title and a loader. Queries holds what every address takes, and satisfies checks the
 * table against it when compiling. Through the merged Addresses interface the same types reach the
 * pages module.
 */
import type {
  InspectionFault,
  InspectionPoint,
  InspectionRepair,
  InspectionRoute,
  InspectionTask,
} from '~/model/records/inspection'
import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf, Tool } from '~/app/pages'

/** Without data a new one. */
interface Edited<T> {
  /**
   * One address and one form thus serve both cases: addpoint opens PointForm with a point to
   * change it, or without one to add it.
   */
  data?: T
  /**
   * Either 1 or left out; the type admits neither 0 nor true.
   */
  isput?: 1
}

/**
 * NoQuery marks the lists that are opened with nothing, while the detail pages require their
 * record as data.
 */
interface Queries {
  '/subpkg1/pages/inspection/index': Tool
  '/subpkg1/pages/inspection/pointManagement/index': NoQuery
  '/subpkg1/pages/inspection/pointManagement/addpoint': Edited<InspectionPoint>
  '/subpkg1/pages/inspection/lineManagement/index': NoQuery
  '/subpkg1/pages/inspection/lineManagement/addline': Edited<InspectionRoute>
  '/subpkg1/pages/inspection/inspectionTask/index': NoQuery
  '/subpkg1/pages/inspection/inspectionTask/addtask': Edited<InspectionTask>
  '/subpkg1/pages/inspection/inspectionRecord/index': NoQuery
  '/subpkg1/pages/inspection/malfunctionrRepair/index': Tool
  '/subpkg1/pages/inspection/malfunctionrRepair/malfunctionDetail': { data: InspectionFault }
  '/subpkg1/pages/inspection/malfunctionrRepair/maintenanceDetail': { data: InspectionRepair }
}
/**
 * Only types are merged here, so nothing of this block remains at run time.
 */
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

/**
 * Keys must match those in Queries letter for letter, malfunctionrRepair included. The imports run
 * only when a page's loader is called, so that listing a page does not load it.
 */
export default {
  '/subpkg1/pages/inspection/index': ['巡检', () => import('./admin/InspectionHomePage.vue')],
  '/subpkg1/pages/inspection/pointManagement/index': ['点位管理', () => import('./admin/PointsPage.vue')],
  '/subpkg1/pages/inspection/pointManagement/addpoint': ['点位添加', () => import('./admin/PointForm.vue')],
  '/subpkg1/pages/inspection/lineManagement/index': ['路线管理', () => import('./admin/RoutesPage.vue')],
  '/subpkg1/pages/inspection/lineManagement/addline': ['路线添加', () => import('./admin/RouteForm.vue')],
  '/subpkg1/pages/inspection/inspectionTask/index': ['巡检任务', () => import('./admin/TasksPage.vue')],
  '/subpkg1/pages/inspection/inspectionTask/addtask': ['巡检任务', () => import('./admin/TaskForm.vue')],
  '/subpkg1/pages/inspection/inspectionRecord/index': ['巡检记录', () => import('./admin/ReportedPatrolsPage.vue')],
  '/subpkg1/pages/inspection/malfunctionrRepair/index': ['故障报修', () => import('./faults/FaultsPage.vue')],
  '/subpkg1/pages/inspection/malfunctionrRepair/malfunctionDetail': [
    '故障详情',
    () => import('./faults/FaultPage.vue'),
    { button: 'settings' },
  ],
  '/subpkg1/pages/inspection/malfunctionrRepair/maintenanceDetail': [
    '维修详情',
    () => import('./faults/RepairPage.vue'),
  ],
} satisfies PagesOf<Queries>
