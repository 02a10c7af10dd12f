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
  data?: T
  isput?: 1
}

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
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/subpkg1/pages/inspection/index': () => import('./admin/InspectionHomePage.vue'),
  '/subpkg1/pages/inspection/pointManagement/index': () => import('./admin/PointsPage.vue'),
  '/subpkg1/pages/inspection/pointManagement/addpoint': () => import('./admin/PointForm.vue'),
  '/subpkg1/pages/inspection/lineManagement/index': () => import('./admin/RoutesPage.vue'),
  '/subpkg1/pages/inspection/lineManagement/addline': () => import('./admin/RouteForm.vue'),
  '/subpkg1/pages/inspection/inspectionTask/index': () => import('./admin/TasksPage.vue'),
  '/subpkg1/pages/inspection/inspectionTask/addtask': () => import('./admin/TaskForm.vue'),
  '/subpkg1/pages/inspection/inspectionRecord/index': () => import('./admin/ReportedPatrolsPage.vue'),
  '/subpkg1/pages/inspection/malfunctionrRepair/index': () => import('./faults/FaultsPage.vue'),
  '/subpkg1/pages/inspection/malfunctionrRepair/malfunctionDetail': () => import('./faults/FaultPage.vue'),
  '/subpkg1/pages/inspection/malfunctionrRepair/maintenanceDetail': () => import('./faults/RepairPage.vue'),
} satisfies PagesOf<Queries>
