import type { Pages } from '~/app/pages'
import { path } from './names'

export default {
  [`${path}index`]: () => import('./admin/PortalPage.vue'),
  [`${path}pointManagement/index`]: () => import('./admin/PointsPage.vue'),
  [`${path}pointManagement/addpoint`]: () => import('./admin/PointForm.vue'),
  [`${path}lineManagement/index`]: () => import('./admin/RoutesPage.vue'),
  [`${path}lineManagement/addline`]: () => import('./admin/RouteForm.vue'),
  [`${path}inspectionTask/index`]: () => import('./admin/TasksPage.vue'),
  [`${path}inspectionTask/addtask`]: () => import('./admin/TaskForm.vue'),
  [`${path}inspectionRecord/index`]: () => import('./admin/RecordsPage.vue'),
  [`${path}malfunctionrRepair/index`]: () => import('./faults/ListPage.vue'),
  [`${path}malfunctionrRepair/malfunctionDetail`]: () => import('./faults/FaultPage.vue'),
  [`${path}malfunctionrRepair/maintenanceDetail`]: () => import('./faults/RepairPage.vue'),
} satisfies Pages
